#pragma once

#include <pictral/Export.h>
#include <pictral/VYNAlgoError.h>
#include <pictral/VYNRecords.h>

#include <atomic>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace android {

class AlgoPreviewProcessData;

// Writes images, metadata and parameters below the dump root, for those algorithms that are selected.
class PICTRAL_API VYNDump : public VYNAlgoError {
public:
    static void setDumpPath(const std::string& root);
    static bool isDumpPropEnable();
    static int createDumpDirectory(std::string path);  // absolute, with "/" at its end; "": the root
    static const char* getDumpPath() { return mDumpPath; }
    static const char* getPreviewDumpPath() { return mPreviewDumpPath; }
    static int setDumpFlag(const std::vector<int32_t>& ids, int32_t previewOrCapture);

    static const char* fileExtension(uint32_t format);  // "yuv", "y" or "raw", by pixel format
    static void dumpImage(const char* path, const void* data, size_t size);
    static void dumpTxT(const char* path, const char* text, size_t size);
    static void dumpBitmap(const char* path, const void* pixels, int32_t width, int32_t height);
    static void dumpImage(const VynBufferPlanes* planes, int32_t a, int32_t b, const std::string& title,
                          const std::string& subdirectory);
    static void loadDataFromFile(void* buffer);
    static bool loadDataFromFile(VynBufferPlanes& planes, const char* path);  // false: nothing was read
    static void dumpParam(const char* name, const char* text, const std::string& subdirectory);
    static void saveString2File(const std::string& path, const std::string& text, bool overwrite);

    // The images before ("before") and after ("after") an algorithm call, when it is selected. index: its place in its
    // chain. -1: no algorithm.
    static int dumpProcess(unsigned algo, const char* stage, PictralData* data, unsigned index);
    // What a preview node reads (kind 3) or wrote (kind 4), when it is selected or force is set.
    static void dumpPreviewFrame(const AlgoPreviewProcessData* item, const std::string& nodeName, int32_t kind,
                                 bool force, int32_t sequence);

    // A capture manager's initialisation and preview decisions, written and read back. Negative: a file could not be
    // written, or there is none to read. Metadata that take the place of the live ones belong to the caller.
    static int dumpInitParam(PictralData* data, VYNCapMode mode);
    static int replaceInitParam(PictralData* data, VYNCapMode& mode);
    static int dumpInputInfo(const void* metadata, const KV& params);
    static int replaceInputInfo(const void*& metadata, KV& params);
    static int dumpResultInfo(const decisionResult_info_t& result);
    static int replaceResultInfo(decisionResult_info_t& result);

    // This object's error record: its images and a text, in a folder named after the algorithm.
    void dumpAlgoError();

    static std::atomic<bool> mDumpEnable;
    static std::atomic<bool> mDumpLogkitEnable;
    static std::atomic<bool> mDebugUIPreviewDumpOpen;
    static char mDumpPath[256];  // ends with "/"
    static char mPreviewDumpPath[256];
    static std::bitset<128> mDumpEnableFlag[4];  // nodes, algorithms, steps, sub-algorithms
    static std::mutex mSelectionMutex;           // over mDumpEnableFlag
};

}  // namespace android
using android::VYNDump;
