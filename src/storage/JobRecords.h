#pragma once

// The records of stored captures. A deferred capture is a list of items, one for each call of the client; stored, each
// item is one task file in the job's directory.

#include <pictral/VYNRecords.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace android {

// Identity of one job; its directory is named after it.
struct JobInfo {
    int32_t jobType = 0;
    int64_t groupId = 0, jobId = 0;
    bool valid = false;  // the store holds all of its task files
};

enum TaskType : int32_t { DEFER_INIT = 0, DEFER_START = 1, DEFER_ADD = 2, DEFER_END = 3, DEFER_DEINIT = 4 };

// Key of one item; its file is named after it.
struct Task {
    int32_t type = DEFER_INIT;
    int32_t role = 0;
    int64_t queueTiming = 0;  // clock when the call was recorded, ns
    int64_t frameIndex = 0;
    uint64_t cnt = 0;  // items of the whole job
};

// One recorded call. Copies share what the pointers name; whoever drops the last one gives it back with
// VYNFileStorage::releaseOneTask, or with releaseParams when the frame has gone elsewhere. Lists and records come from
// VYN_NEW, blocks and metadata from VYN_MALLOC.
struct CacheItem {
    int32_t jobType = 0;
    int64_t groupId = 0, jobId = 0;
    int32_t rawBppTag = 0;  // vendor tag with the raw frames' bits per sample; 0: none
    Task task;
    KV* params = nullptr;
    image_info_t imageInfo;
    ProcessDataResult* processDataResult = nullptr;
    slogan_info_v* sloganInfo = nullptr;
    KV* vendorTags = nullptr;
    camera_metadata* staticMeta = nullptr;
    depth_map_data* depthMap = nullptr;
};

// What a task file holds, by the number that stands in it. Bit n of a read mask selects type n.
enum TaskDataType : uint32_t {
    DATA_PARAMS = 0,
    DATA_IMAGE_INFO = 1,
    DATA_IMAGE = 2,
    DATA_SECOND_IMAGE = 3,  // read, never written
    DATA_LOGIC_META = 4,
    DATA_PHYSIC_META = 5,
    DATA_PROCESS_RESULT = 6,
    DATA_SLOGAN = 7,
    DATA_VENDOR_TAGS = 8,
    DATA_STATIC_META = 9,
    DATA_DEPTH_MAP = 10,
    DATA_TYPE_COUNT
};
constexpr int kReadParams = 1 << DATA_PARAMS, kReadAll = 0x7FF;

// The table of a task file, behind its first two bytes.
struct GroupHead {
    static constexpr uint32_t kMaxEntries = 16;
    struct Entry {
        uint32_t type, pad;
        uint64_t offset, size;  // from the start of the file; bytes
        uint32_t version, pad2;
    };
    uint32_t count, pad;
    Entry entries[kMaxEntries];
};
static_assert(sizeof(GroupHead) == 520);

// Stands in front of the pixels of an image.
struct ImageHead {
    uint32_t size;    // of the pixels that follow
    uint32_t format;  // of these pixels
    uint32_t width, height, planeCount;
    uint32_t rowStride[4], rows[4];
    uint32_t bufferFormat;  // of the buffer that they came from and go back to
    uint32_t preUnpack;     // packed raw pixels may be unpacked while they are read
};
static_assert(sizeof(ImageHead) == 60);

// Why a stored job is of no use; the client gets the names.
enum DeferJobFailedReason : int32_t {
    REASON_UNKWON = 0,
    REASON_FILE_INVALID = 1,
    REASON_WRONG_SUFFIX = 2,
    REASON_WRONG_CNT = 3,
    REASON_WRONG_HEADTAIL = 4,
    REASON_WRONG_VERSION = 5,
    REASON_TIMEOUT = 6,
    REASON_PROCESS_DEFERJOB_FAILED = 7,
    REASON_DISK_FILE_INVALID_AFTER_OTA = 8
};

// How a fetch went.
enum IOResultType : int32_t {
    IO_OK = 0,
    IO_NOT_FOUND = 1,
    IO_INVALID_DATA = 2,  // a task file is damaged
    IO_UNFINISHED = 3,    // a task was never written to its end
    IO_WRONG_COUNT = 4,   // task files are missing, or there are too many
    IO_WRONG_HEADTAIL = 5,
    IO_WRONG_VERSION = 6,
    IO_NO_MEMORY = 7,  // the files may be good: try again later
    IO_NONE = 8
};

// Where the items of a loaded job came from.
enum DeferDataSource : int32_t {
    DEFER_DATA_FROM_CACHE = 0,
    DEFER_DATA_FROM_DISK = 1,
    DEFER_DATA_FROM_COLLECTOR = 2,  // recorded, and not yet given to the store
    DEFER_DATA_NONE = 3
};

constexpr int kStorePriority = 2;                 // of all disk work in its pool: the lowest
constexpr uint64_t kLeastReportedSize = 1 << 20;  // bytes of a job whose times the client hears

struct EnvData {
    int64_t availMemory = -1;  // bytes; -1: not reported
    uint32_t ioLevel = ~0u;    // pressure on the disk; all bits: not reported
};

// What the client last said of memory and disk. Any thread.
class EnvParams {
public:
    void update(const EnvData& data);  // takes only what was reported
    EnvData get() const;

private:
    mutable std::mutex mMutex;  // over mData
    EnvData mData;
};

// Logs how long its scope took.
class AutoTimer {
public:
    explicit AutoTimer(std::string name);
    ~AutoTimer();
    AutoTimer(const AutoTimer&) = delete;
    AutoTimer& operator=(const AutoTimer&) = delete;

private:
    const std::string mName;
    int32_t mStartMs = 0;
};

// Bytes that jobs hold in memory. Any thread; each call takes the table's own mutex once.
class MemMap {
public:
    void insert(int64_t jobId, int64_t bytes);
    void erase(int64_t jobId);
    int64_t fetch(int64_t jobId);  // and forgets it; 0 when unknown
    int64_t sum() const;
    bool hasOther(int64_t jobId) const;  // than this one
    void show() const;

private:
    mutable std::mutex mMutex;
    std::map<int64_t, int64_t> mBytes;
};

// How many frames in memory hold a buffer of the client, by the buffer's hash; 0 is no hash. Counts may go below 0.
class BufMap {
public:
    void update(const std::vector<CacheItem>& items, int32_t delta, int32_t initial);
    void inc(const std::vector<CacheItem>& items) { update(items, 1, 1); }
    void dec(const std::vector<CacheItem>& items) { update(items, -1, 0); }
    void dec(const std::vector<int32_t>& hashes);
    int32_t get(int32_t hash) const;
    void show() const;

private:
    void change(int32_t hash, int32_t delta, int32_t initial);

    mutable std::mutex mMutex;
    std::map<int32_t, int32_t> mHolds;
};

// One job on its way to the disk, shared by its write tasks; the one that takes count to 0 ends the job.
struct Leftover {
    std::atomic<uint32_t> count = 0;  // items still to be written
    BufMap* bufMap = nullptr;
    MemMap* memMap = nullptr;
    std::vector<int32_t> hashes;
    JobInfo job;               // the writers derive directory and names from it
    std::once_flag startOnce;  // over the next two
    int32_t startMs = 0;
    const char* traceName = "write_writeOneTask";
    std::mutex failedMutex;  // over failedItems
    std::vector<CacheItem> failedItems;
};

// One job on its way from the disk, shared by its read tasks and by whoever waits for them.
struct ReadLeft {
    std::atomic<uint32_t> count = 0;  // items still to be read
    int64_t jobId = 0;
    std::once_flag startOnce;  // over startMs
    int32_t startMs = 0;
    std::atomic<int32_t> result = IO_OK;  // the first failure
};

}  // namespace android
using android::AutoTimer;
using android::BufMap;
using android::CacheItem;
using android::DeferDataSource;
using android::DeferJobFailedReason;
using android::EnvData;
using android::EnvParams;
using android::GroupHead;
using android::ImageHead;
using android::IOResultType;
using android::JobInfo;
using android::kReadAll;
using android::kReadParams;
using android::Leftover;
using android::MemMap;
using android::ReadLeft;
using android::Task;
using android::TaskDataType;
using android::TaskType;
using enum android::DeferDataSource;
using enum android::DeferJobFailedReason;
using enum android::IOResultType;
using enum android::TaskDataType;
using enum android::TaskType;
