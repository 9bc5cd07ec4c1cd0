#include "debug/SimulationFiles.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

namespace android {
namespace {

constexpr size_t kLongestName = 300;

struct FileClose {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, FileClose>;

}  // namespace

// ---- fields

void CaseWriter::text(std::string_view value) {
    number(static_cast<uint32_t>(value.size()));
    bytes.append(value);
}

void CaseWriter::list(const KV& pairs) {
    number(static_cast<uint32_t>(pairs.size()));
    for (const auto& [key, value] : pairs) {
        text(key);
        text(value);
    }
}

bool CaseReader::take(size_t size, std::string_view& field) {
    if (size > mRest.size()) {
        mRest = {};
        return false;
    }
    field = mRest.substr(0, size);
    mRest.remove_prefix(size);
    return true;
}

bool CaseReader::text(std::string& value) {
    uint32_t length = 0;
    std::string_view field;
    if (!number(length) || !take(length, field)) return false;
    value = field.substr(0, field.find('\0'));
    return true;
}

bool CaseReader::list(KV& pairs) {
    uint32_t count = 0;
    pairs.clear();
    if (!number(count)) return false;
    for (params_key_value_t pair; count > 0; --count) {
        if (!text(pair.key) || !text(pair.value)) return false;
        pairs.push_back(pair);
    }
    return true;
}

// ---- whole files

bool saveCaseFile(const std::string& path, std::string_view bytes, bool append) {
    File file(fopen(path.c_str(), append ? "abe" : "wbe"));
    const bool isWritten = file && fwrite(bytes.data(), 1, bytes.size(), file.get()) == bytes.size();
    if (isWritten && fclose(file.release()) == 0) return true;
    VYN_LOGE(LOGIC, "[SMULT_ERROR] file open failed, filePath:%s", path.c_str());
    return false;
}

bool loadCaseFile(const std::string& path, std::string& bytes) {
    const File file(fopen(path.c_str(), "rbe"));
    if (!file) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR] open file fail, %s filePath:%s", strerror(errno), path.c_str());
        return false;
    }
    char part[16 << 10];
    bytes.clear();
    for (size_t size; (size = fread(part, 1, sizeof(part), file.get())) > 0;) bytes.append(part, size);
    return true;
}

// ---- names: the last one first, and behind those of one of several captures its number

void saveNames(const std::string& caseDir, const CaseNames& names, int capture) {
    CaseWriter writer;
    writer.number(static_cast<uint32_t>(names.size()));
    for (auto name = names.rbegin(); name != names.rend(); ++name) {
        if (name->size() > kLongestName)
            VYN_LOGE(LOGIC, "[SMULT_ERROR] fileNameLength:%zu is too long, more than SIMULATION_MAX_PATH_LENGTH:%zu",
                     name->size(), kLongestName);
        writer.text(std::string_view(*name).substr(0, kLongestName));
    }
    if (capture > 0) writer.number(static_cast<uint32_t>(capture));
    saveCaseFile(caseDir + "FilesNameVector", writer.bytes, capture > 1);
}

std::vector<CaseNames> loadNames(const std::string& caseDir, bool isMultiple) {
    std::vector<CaseNames> captures;
    std::string bytes;
    if (!loadCaseFile(caseDir + "FilesNameVector", bytes)) return captures;
    CaseReader reader(bytes);
    for (uint32_t count = 0; reader.number(count);) {
        CaseNames names;
        for (std::string name; count > 0 && reader.text(name); --count) names.push_back(name);
        uint32_t capture = 0;
        if (count > 0 || (isMultiple && !reader.number(capture))) break;
        captures.push_back(std::move(names));
        if (!isMultiple) break;
    }
    return captures;
}

// ---- vendor tags

void saveVendorTags(const std::string& caseDir, const VYNVendorTagMap& tags) {
    KV list;
    for (const auto& [name, id] : tags) list.push_back({name, std::to_string(id)});
    CaseWriter writer;
    writer.list(list);
    saveCaseFile(caseDir + "VendorTAG", writer.bytes);
}

VYNVendorTagMap loadVendorTags(const std::string& caseDir) {
    VYNVendorTagMap tags;
    std::string bytes;
    if (!loadCaseFile(caseDir + "VendorTAG", bytes)) return tags;
    KV list;
    CaseReader(bytes).list(list);
    for (const auto& [name, id] : list) tags[name] = static_cast<uint32_t>(strtoll(id.c_str(), nullptr, 10));
    return tags;
}

// ---- preview results

namespace {

constexpr uint32_t kEndMark = 0xFEFEFEFE;

// The same for writing and reading, so that both have one order.
template <class Field, class Result>
bool eachField(Field&& field, Result& r) {
    constexpr uint8_t kGap[3]{};
    auto& [icon, scenes, hdrScope, hdrScene, iconList] = r.asd.asdResult;
    return field(icon) && field(scenes) && field(hdrScope) && field(hdrScene) && field(iconList) &&
           field(r.asd.updateIcon) && field(r.asd.asdText) && field(r.asd.extraList) && field(r.videoLastFrame) &&
           field(r.videoPipelineEnabled) && field(kGap) && field(r.videoStartInterpolation) &&
           field(r.videoMotionDetected) && field(r.needDetach) && field(r.videoList) && field(r.preview.rtbOutputMsg) &&
           field(r.preview.satResult.masterCameraId) && field(r.preview.satResult.activeMap) &&
           field(r.preview.satResult.resultList) && field(r.preview.lsdDirty) && field(r.preview.videoEisOn) &&
           field(r.preview.bufferTimestamp) && field(r.preview.compositionList) && field(r.resultList);
}

struct FieldWriter {
    CaseWriter& out;
    bool operator()(const KV& list) const { return out.list(list), true; }
    bool operator()(const std::string& text) const { return out.text(text), true; }
    template <class T>
    bool operator()(const T& value) const {
        return out.number(value), true;
    }
};

struct FieldReader {
    CaseReader& in;
    bool operator()(KV& list) const { return in.list(list); }
    bool operator()(std::string& text) const { return in.text(text); }
    template <class T>
    bool operator()(T& value) const {
        return in.number(value);
    }
    bool operator()(const uint8_t (&)[3]) const {
        uint8_t gap[3];
        return in.number(gap);
    }
};

}  // namespace

void savePreviewResult(const std::string& path, const ProcessDataResult& result) {
    CaseWriter writer;
    eachField(FieldWriter{writer}, result);
    writer.number(kEndMark);
    saveCaseFile(path, writer.bytes);
}

bool loadPreviewResult(const std::string& path, ProcessDataResult& result) {
    std::string bytes;
    if (!loadCaseFile(path, bytes)) return false;
    CaseReader reader(bytes);
    ProcessDataResult read;
    if (!eachField(FieldReader{reader}, read)) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR], strlen err");
        return false;
    }
    uint32_t end = 0;
    reader.number(end);
    if (end != kEndMark)
        VYN_LOGE(LOGIC, "[SMULT_ERROR] ,loadPreviewDataResult ERR, data mess (should be 0xfefefefe)endFlag:%#x", end);
    result = std::move(read);
    return true;
}

}  // namespace android
