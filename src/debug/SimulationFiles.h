#pragma once

// The files of a recorded case. Numbers have the machine's order; a text has its length before it. What a file lacks
// at its end is dropped, since shared storage may hold anything.

#include <pictral/VYNRecords.h>
#include <pictral/VynBuffer.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace android {

inline constexpr char kSimulationRoot[] = "/sdcard/Download/com.kelmar.camera/simulation/";

// A file's content while it is built, and read.
class CaseWriter {
public:
    template <class T>
    void number(const T& value) {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
    }
    void text(std::string_view value);
    void list(const KV& pairs);

    std::string bytes;
};

class CaseReader {
public:
    explicit CaseReader(std::string_view content) : mRest(content) {}

    // False, with the value unchanged, when the rest of the file is too short; nothing can be read then any more.
    template <class T>
    bool number(T& value) {
        std::string_view field;
        if (!take(sizeof(value), field)) return false;
        field.copy(reinterpret_cast<char*>(&value), sizeof(value));
        return true;
    }
    bool text(std::string& value);  // up to its first zero
    bool list(KV& pairs);           // false: only the pairs before the end

private:
    bool take(size_t size, std::string_view& field);

    std::string_view mRest;
};

bool saveCaseFile(const std::string& path, std::string_view bytes, bool append = false);
bool loadCaseFile(const std::string& path, std::string& bytes);

// The files of each capture of a case, by their names behind the folder.
using CaseNames = std::vector<std::string>;
void saveNames(const std::string& caseDir, const CaseNames& names, int capture);  // 0: the only one
std::vector<CaseNames> loadNames(const std::string& caseDir, bool isMultiple);

void saveVendorTags(const std::string& caseDir, const VYNVendorTagMap& tags);
VYNVendorTagMap loadVendorTags(const std::string& caseDir);

void savePreviewResult(const std::string& path, const ProcessDataResult& result);
bool loadPreviewResult(const std::string& path, ProcessDataResult& result);

void saveImage(const std::string& path, const VynBufferPlanes& image);
BufferRef loadImage(const std::string& path);  // of the recorded size, whatever this phone's padding; null: none

}  // namespace android
