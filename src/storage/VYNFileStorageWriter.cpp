// One item on its way to its file, and the end of a job's writing.

#include "storage/VYNFileStorage.h"

#include "base/AppMessages.h"
#include "base/VYNDeferJobBoostMgr.h"
#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"
#include "storage/TaskFormat.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <fcntl.h>
#include <sys/resource.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <memory>
#include <numeric>

namespace android {
namespace {

// Other work may go before writing.
class WriterPriority {
public:
    // With PRIO_PROCESS and 0, Linux changes the calling thread alone, so create and destroy the
    // object on the thread that writes. A policy value of 0 leaves the priority alone.
    WriterPriority() : mNice(VYNDeferJobThreadPolicy::getDeferWriteIOPriority()) {
        if (mNice != 0) setpriority(PRIO_PROCESS, 0, mNice);
    }
    // Goes back to nice 0, not to a remembered value, so it suits threads that normally run at 0.
    ~WriterPriority() {
        if (mNice != 0) setpriority(PRIO_PROCESS, 0, 0);
    }
    WriterPriority(const WriterPriority&) = delete;
    WriterPriority& operator=(const WriterPriority&) = delete;

private:
    const int mNice;
};

// 0: stored as it is.
int packedBits(const CacheItem& item, const VynBufferPlanes& planes) {
    // The setting defaults to false, so without it raw frames are stored unpacked.
    if (planes.format != kRaw16 ||
        !VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.deferjob.raw16.compression", false, ""))
        return 0;
    // An item without a tag counts as 10 bits, and 10 is also handed to the lookup as its default.
    const int bits =
        item.rawBppTag == 0 ? 10 : VYNMetadata::getValue<int32_t>(item.imageInfo.logicMetadata, item.rawBppTag, 10);
    // Widened before multiplying, so that large frames don't overflow 32 bits.
    const uint64_t samples = uint64_t{planes.width} * planes.height;
    // Packed data must end on a whole byte: four 10-bit samples fill 5 bytes, two 12-bit samples
    // fill 3. Other depths or sample counts give 0.
    return (bits == 10 && samples % 4 == 0) || (bits == 12 && samples % 2 == 0) ? bits : 0;
}

// The locked image of an item, or a packed copy of it: others may still read the frame itself.
class StoredImage {
public:
    // Locks the buffer for reading. If that fails, mData stays null and the object tests false,
    // which storeItem() takes as a failed write.
    StoredImage(const CacheItem& item) : mLock(item.imageInfo.imageBuffer, kLockRead) {
        if (!mLock) return;
        const VynBufferPlanes& planes = mLock.planes;
        // write() sends size bytes in one run from here, so further planes are covered only by
        // lying behind the first one.
        mData = planes.planes[0].data;
        mHead.size = planes.size;
        mHead.format = planes.format;
        mHead.width = planes.width;
        mHead.height = planes.height;
        mHead.planeCount = planes.planeCount;
        for (uint32_t i = 0; i < planes.planeCount && i < 4; ++i) {
            mHead.rowStride[i] = planes.planes[i].rowStride;
            mHead.rows[i] = planes.planes[i].scanline;
        }
        // Keeps the frame's own format, because pack() may change mHead.format to a packed one.
        mHead.bufferFormat = planes.format;
        mHead.preUnpack = VYNFileStorage::isAllowedPreUnpack(item.params);
        // Has to come last: pack() replaces the data pointer, size and format set above.
        if (const int bits = packedBits(item, planes)) pack(bits);
    }
    explicit operator bool() const { return mData != nullptr; }
    // The head goes first and carries the size of the bytes that follow it.
    void write(TaskSink& sink) const {
        sink.put(mHead);
        sink.write(mData, mHead.size);
    }

private:
    // Without memory for the copy, or with samples of more bits than the camera tells, the image is stored as it is.
    void pack(int bits) {
        const VynBufferPlane& plane = mLock.planes.planes[0];
        // Bytes of one row without padding, at two bytes a sample: a width of 4000 gives 8000,
        // whatever the stride is.
        const size_t row = size_t{mHead.width} * 2;
        mPacked.reset(static_cast<uint8_t*>(VYN_MALLOC(row * mHead.height)));
        if (!mPacked) return;
        // Copying row by row drops the stride padding. The check below walks the samples as one
        // gapless array.
        for (size_t y = 0; y < mHead.height; ++y)
            memcpy(mPacked.get() + y * row, plane.data + y * plane.rowStride, row);
        const auto* const samples = reinterpret_cast<const uint16_t*>(mPacked.get());
        // The OR of the samples keeps every bit set in at least one of them. For 10 bits, a
        // largest sample of 1023 shifts to 0, while a single 1024 leaves 1; then the copy is freed
        // and mData still points at the frame.
        if (std::accumulate(samples, samples + row / 2 * mHead.height, 0u, std::bit_or<>()) >> bits != 0)
            return mPacked.reset();
        VYN_LOGI(LOGIC,
                 "formatconverter before --- width*height: %d*%d, sizeNoPadding: %d, format: %d, imageBuffer: %p",
                 mHead.width, mHead.height, mHead.size, mHead.format, plane.data);
        const auto packInPlace =
            bits == 10 ? VYNFormatConverter::raw16to10NEONInPlace : VYNFormatConverter::raw16to12NEONInplace;
        // Overwrites the copy with the packed samples, which is why the check had to be done
        // before.
        packInPlace(mPacked.get(), mHead.width, mHead.height, 0);
        mData = mPacked.get();
        // For 4000 x 3000 at 10 bits: 12,000,000 * 10 / 8 = 15,000,000 bytes instead of
        // 24,000,000. rowStride and rows keep the values of the unpacked frame.
        mHead.size = static_cast<uint32_t>(uint64_t{mHead.width} * mHead.height * bits / 8);
        mHead.format = bits == 10 ? kRaw10 : kStoredRaw12;
        VYN_LOGI(LOGIC, "formatconverter after --- imgPlanes.size: %d, writeToDiskSize: %zu", mLock.planes.size,
                 mHead.size + sizeof(mHead));
    }

    // Held as long as the object lives, because mData may point into the mapping until the file is
    // written.
    const PlaneLock mLock;
    ImageHead mHead{};
    // Null unless the image was packed; mData then points into it.
    std::unique_ptr<uint8_t, NativeFree> mPacked;
    const uint8_t* mData = nullptr;
};

void addMetadata(TaskEncoder& encoder, TaskDataType type, const camera_metadata* metadata) {
    // Captures the pointer by value, since the parameter is gone once this returns. The metadata
    // itself must outlive the encoder. Null metadata adds no section.
    if (metadata) encoder.add(type, [=](TaskSink& sink) { sink.write(metadata, get_camera_metadata_size(metadata)); });
}

// False when the item's image cannot be read. The encoder borrows item and image.
void encode(TaskEncoder& encoder, const CacheItem& item, const StoredImage* image) {
    // Missing params are written as an empty list, so this section and the next are there for each
    // item; the others depend on the data being present.
    encoder.add(DATA_PARAMS, [&](TaskSink& sink) { sink.putList(item.params ? *item.params : KV()); });
    encoder.add(DATA_IMAGE_INFO, [&](TaskSink& sink) { sink.putImageInfo(item.imageInfo); });
    if (image) encoder.add(DATA_IMAGE, [=](TaskSink& sink) { image->write(sink); });
    addMetadata(encoder, DATA_LOGIC_META, item.imageInfo.logicMetadata);
    addMetadata(encoder, DATA_PHYSIC_META, item.imageInfo.physicMetadata);
    if (item.processDataResult)
        encoder.add(DATA_PROCESS_RESULT, [&](TaskSink& sink) { sink.putProcessResult(*item.processDataResult); });
    if (item.sloganInfo) {
        VYN_LOGD(LOGIC, "write slogan: %s", item.sloganInfo->toStr().c_str());
        encoder.add(DATA_SLOGAN, [&](TaskSink& sink) { sink.putSlogan(*item.sloganInfo); });
    }
    if (item.vendorTags) encoder.add(DATA_VENDOR_TAGS, [&](TaskSink& sink) { sink.putList(*item.vendorTags); });
    addMetadata(encoder, DATA_STATIC_META, item.staticMeta);
    if (item.depthMap) {
        VYN_LOGD(LOGIC, "write depthmap data: %s", item.depthMap->toStr().c_str());
        encoder.add(DATA_DEPTH_MAP, [&](TaskSink& sink) { sink.putDepthMap(*item.depthMap); });
    }
}

bool writeFile(const TaskEncoder& encoder, const std::string& path, bool direct) {
    // The callee returns null on success and otherwise a text naming what failed. The sink learns
    // the total size and the direct mode before the first byte, and finish() gives the verdict on
    // the whole write.
    const char* failure = writeWholeFile(path, direct ? O_DIRECT : 0, [&](int fd) {
        FileSink sink(fd, direct, encoder.size());
        encoder.write(sink);
        return sink.finish();
    });
    // errno is read here for the log, so put no call before this line that could change it.
    if (failure) VYN_LOGE(LOGIC, "%s %s.tmp failed errno=%d %s", failure, path.c_str(), errno, strerror(errno));
    if (direct) VYN_LOGI(LOGIC, "dio write %s finished writeRet=%d", path.c_str(), !failure);
    return !failure;
}

// Stores one item in the job's directory, which must exist already. An item without an image
// buffer is stored without an image section; one whose image can't be read isn't stored at all.
bool storeItem(const CacheItem& item, const JobInfo& job, const std::string& root, bool direct) {
    // Declared before the encoder, which borrows it, so that it is destroyed after it.
    std::unique_ptr<const StoredImage> image;
    if (item.imageInfo.imageBuffer) {
        image = std::make_unique<const StoredImage>(item);
        if (!*image) {
            VYN_LOGE(LOGIC, "jobId(%lld): the image of frame %lld can't be read", (long long)job.jobId,
                     (long long)item.imageInfo.frameId);
            return false;
        }
    }
    TaskEncoder encoder;
    encode(encoder, item, image.get());
    const std::string path = VYNFileStorage::getJobDirectory(job, root) + "/" + VYNFileStorage::getStr(item.task);
    // A failed direct write is followed by an ordinary one from the same encoder, as some file
    // systems refuse O_DIRECT. Without direct, only the second call runs.
    return (direct && writeFile(encoder, path, true)) || writeFile(encoder, path, false);
}

// A second try for what failed; the client hears of what is lost. On the last task's thread.
void finishFailedItems(Leftover& left, VYNDataCallback callback, const std::string& root) {
    // No lock is needed for the list: the count has reached 0, and each task adds its item before
    // it counts down.
    if (left.failedItems.empty()) return;
    // Tries to make the directory again, as its absence may be why the items failed.
    bool isComplete = VYNFileStorage::createDirectory(VYNFileStorage::getJobDirectory(left.job, root)) == 0;
    for (const CacheItem& item : left.failedItems) {
        // After one failure the rest aren't tried, because the job is incomplete anyway, but they
        // are still released. Of three items with the second failing, the third is only released.
        isComplete = isComplete && storeItem(item, left.job, root, false);
        VYNFileStorage::releaseOneTask(item, callback);
    }
    if (isComplete) return;
    std::vector<std::string> report = {"identity", std::to_string(left.job.jobId), "failed_reason",
                                       VYNFileStorage::getFailReasonStr(REASON_FILE_INVALID)};
    // One report for the whole job, however many of its items were lost.
    callbackToApp(callback, CALLBACK_MSG_NOTIFY_ERROR, &report);
}

bool isWritingSwitchedOff() {
    std::string value;
    // A property that isn't set leaves writing on; one that reads as 0 turns it off.
    return vynGetDebugProp("vendor.vyn.defer.writeio", value) && parseNumber<int>(value, 0) == 0;
}

}  // namespace

bool VYNFileStorage::isAllowedPreUnpack(const KV* params) {
    std::string algorithms;
    // Without params or without an algorithm list the answer is false.
    return params && searchByKey(*params, "capture_algo_list", algorithms) &&
           isAlgoEnabled(algorithms, ALGO_TYPE_TURBO_HDR);
}

bool VYNFileStorage::isWriteByDirectIO(EnvParams* env) {
    // Both figures are taken from one reading, so the checks, the log and the decision agree.
    const EnvData now = env->get();
    VYN_LOGI(LOGIC, "EnvParams: availMemory=%lld ioLevel=%d", (long long)now.availMemory, now.ioLevel);
    // -1 and ~0u mark figures that aren't known. Without both, the ordinary write is chosen.
    if (now.availMemory == -1 || now.ioLevel == ~0u) {
        VYN_LOGE(LOGIC, "some information is lost, decided to write by write");
        return false;
    }
    const int memoryLimit = VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.storage.availmemory", 2048, "");
    const int levelLimit = VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.storage.pressure.io.level", 3, "");
    VYN_LOGI(LOGIC, "Threshold: availMemory=%d ioLevel=%d", memoryLimit, levelLimit);
    // The shift turns bytes into MiB. With the defaults, 1,610,612,736 bytes give 1536, below
    // 2048, and an ioLevel of 1 is below 3, so the write is direct; at ioLevel 3 it is ordinary.
    const bool isDirect = memoryLimit > now.availMemory >> 20 && levelLimit > static_cast<int32_t>(now.ioLevel);
    VYN_LOGI(LOGIC, "%s",
             isDirect ? "lowmemory condition, decided to write by dio" : "normal condition, decided to write by write");
    return isDirect;
}

// Must run once for each item counted in left->count, since the last call finishes the job. Tasks
// of one job may run side by side and share left.
void VYNFileStorage::writeOneTask(const CacheItem& item, VYNDataCallback callback,
                                  const std::shared_ptr<Leftover>& left, EnvParams* env, const std::string& root) {
    VYN_TRACE("writeOneTask");
    if (!left || !env) {
        VYN_LOGE(LOGIC, "invalid param, task=%p left=%p env=%p", &item, left.get(), env);
        return;
    }
    const bool direct = isWriteByDirectIO(env);
    // The first task starts the job's clock and trace; others arriving meanwhile wait until
    // startMs is set. The trace name follows the first task's choice, even if later ones decide
    // otherwise.
    std::call_once(left->startOnce, [&] {
        if (direct) left->traceName = "directIO_writeOneTask";
        VYN_TRACE_ASYNC_BEGIN(left->traceName, left->job.jobId);
        getClockTimeMs(left->startMs);
    });
    if (isWritingSwitchedOff()) {
        VYN_LOGI(LOGIC, "writeio:%d", 0);
        // Nothing is stored, but the item is released and counted as done, so the job still comes
        // to its end.
        releaseOneTask(item, callback);
    } else {
        // Lives only in this block, so the job's finish below runs at normal priority again.
        const WriterPriority priority;
        if (storeItem(item, left->job, root, direct)) {
            releaseOneTask(item, callback);
        } else {
            const std::lock_guard lock(left->failedMutex);
            // Not released here: finishFailedItems() still needs its data and releases it after
            // the second try.
            left->failedItems.push_back(item);
        }
    }
    decrementAndCheck(*left, callback, root);
}

void VYNFileStorage::decrementAndCheck(Leftover& left, VYNDataCallback callback, const std::string& root) {
    // Only the task that brings the count to 0 goes on. With three items the count goes 2, 1, 0,
    // and the third task finishes the job.
    if (--left.count != 0) return;
    const JobInfo& job = left.job;
    const auto id = static_cast<long long>(job.jobId);
    const std::string directory = getJobDirectory(job, root);
    // Before the syncs, so that they cover files written at the second try too.
    finishFailedItems(left, callback, root);
    // The job's directory first, then the root, so that new file names and the job's own entry
    // both reach the disk.
    syncDirectory(directory);
    syncDirectory(root);
    VYN_LOGI(LOGIC, "jobId(%lld) finished writing", id);

    int32_t now = 0;
    getClockTimeMs(now);
    // Until here the job counts as held in memory, so hasCache() stays true while its files are
    // being written.
    left.memMap->erase(job.jobId);
    left.bufMap->dec(left.hashes);
    const uint64_t size = getFileSize(job, listFiles(directory.c_str()), root);
    // Runs from the first task's start to here, so it includes the second try and the syncs.
    const int32_t cost = now - left.startMs;
    // Small jobs aren't reported, nor is a negative cost, which a clock that wrapped or went back
    // would give.
    if (size >= kLeastReportedSize && cost >= 0) {
        std::vector<std::string> report = {"identity",
                                           std::to_string(id),
                                           "tracking_io_write_size",
                                           std::to_string(size >> 20),
                                           "tracking_write_cost",
                                           std::to_string(cost)};
        callbackToApp(callback, CALLBACK_MSG_REPORT_TRACKING, &report);
        VYN_LOGI(LOGIC, "jobId(%lld) writeSize %u MB cost %d ms", id, static_cast<unsigned>(size >> 20), cost);
    }
    // Done for jobs of every size. The controller makes the same call with false when it deletes a
    // directory.
    writeJobFileSizeToFile(static_cast<int64_t>(size), true);
    // Name and id must equal those of the begin in writeOneTask(), or the trace stays open.
    VYN_TRACE_ASYNC_END(left.traceName, job.jobId);
}

}  // namespace android
