// Task files back into items. A file is believed only as far as its own bounds: what doesn't fit makes it bad.

#include "storage/VYNFileStorage.h"

#include "base/AppMessages.h"
#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferPool.h"
#include "storage/TaskFormat.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <utility>

namespace android {
namespace {

// What the planes of an image take, each behind the rows of those before it.
uint64_t bytesOfPlanes(const ImageHead& head) {
    // Each product is widened to 64 bits before it is added. Two planes with a stride of 4096 and
    // 3000 and 1500 rows take 12,288,000 + 6,144,000 = 18,432,000 bytes.
    uint64_t total = 0;
    for (uint32_t i = 0; i < head.planeCount; ++i) total += uint64_t{head.rowStride[i]} * head.rows[i];
    return total;
}

// The rows of each plane are as long and as many as the image needs.
bool holdsImage(const ImageHead& head) {
    const PixelLayout& layout = pixelLayout(head.bufferFormat);
    // Packed raw10 keeps four samples in five bytes, so a width of 4000 needs 5000 bytes a row;
    // other formats need the width times their sample size.
    const uint64_t row =
        head.bufferFormat == kRaw10 ? uint64_t{head.width} * 5 / 4 : uint64_t{head.width} * layout.sampleBytes;
    for (uint32_t i = 0; i < head.planeCount; ++i) {
        // The shifts by a bool halve or keep a value. With one byte a sample and 4000 by 3000
        // pixels, plane 0 needs rows of 4000 bytes and 3000 of them. Each later plane needs 1500
        // rows, of 2000 bytes when chroma stands in separate planes and of 4000 otherwise.
        const bool isChroma = i > 0, isNarrow = isChroma && layout.chroma == Chroma::Planes;
        if (head.rowStride[i] < row >> isNarrow || head.rows[i] < head.height >> isChroma) return false;
    }
    return true;
}

// The buffer is to hold 16-bit samples while the file has them in a narrower format, so the bytes
// must be unpacked after reading.
bool isPacked(const ImageHead& head) { return head.bufferFormat == kRaw16 && head.format != kRaw16; }

// The pixels fill the rest of the entry, at most the padding of the last row is missing, and there is half a byte at
// least for each: no buffer is made for less.
bool isSound(const ImageHead& head, uint64_t left) {
    // The order matters: planeCount is checked before it bounds the loops and before 1 is taken
    // from it. For planes of 18,432,000 bytes with a last stride of 4096, an entry of 18,427,905
    // bytes passes and one of 18,427,904 does not. Packed images skip that last test, as their
    // strides are those of the unpacked buffer.
    return head.width > 0 && head.height > 0 && head.planeCount > 0 && head.planeCount <= 4 && head.size == left &&
           uint64_t{head.width} * head.height / 2 <= left && holdsImage(head) &&
           (isPacked(head) || bytesOfPlanes(head) < left + head.rowStride[head.planeCount - 1]);
}

bool isSameLayout(const ImageHead& head, const VynBufferPlanes& planes) {
    // Equal strides and row counts in each plane let the image be copied in one piece; any
    // difference sends readImg to the copy by rows.
    for (uint32_t i = 0; i < head.planeCount; ++i)
        if (head.rowStride[i] != planes.planes[i].rowStride || head.rows[i] != planes.planes[i].scanline) return false;
    return head.planeCount == planes.planeCount;
}

void readSamePlanes(TaskSource& source, const VynBufferPlanes& planes) {
    // One read from the start of plane 0 fills the later planes too, as they follow each other in
    // the buffer. The limit is the buffer's size, so a longer entry can't write past its end.
    source.read(planes.planes[0].data, std::min<uint64_t>(source.left(), planes.size));
    // What the buffer didn't take is skipped, because readData treats bytes left in an entry as an
    // error.
    source.skip(source.left());
}

// Another phone or a newer system pads its rows differently.
void readOtherPlanes(TaskSource& source, const ImageHead& head, const VynBufferPlanes& planes) {
    VYN_LOGI(LOGIC, "stride diff src: %s, dst: %s", VYNFileStorage::getStr(head).c_str(), planes.toStr().c_str());
    // Planes are matched by their index, so a different number of them leaves no way to tell which
    // belongs where.
    if (head.planeCount != planes.planeCount) return source.fail(IO_INVALID_DATA);
    for (uint32_t i = 0; i < planes.planeCount; ++i) {
        const VynBufferPlane& plane = planes.planes[i];
        // Rows and bytes are limited by the smaller side: the source must not run into the next
        // row, nor the buffer past its own.
        const uint32_t rows = std::min(head.rows[i], plane.scanline);
        const uint32_t bytes = std::min(head.rowStride[i], plane.rowStride);
        // The last rows of the image may end before their padding.
        for (uint32_t y = 0; y < rows && source.good() && source.left() > 0; ++y) {
            // With a stored stride of 4096 and a buffer stride of 4032, each row reads 4032 bytes
            // and skips 64. The other way round it reads 4032, skips nothing, and leaves the last
            // 64 bytes of the buffer's row as they are.
            source.read(plane.data + size_t{y} * plane.rowStride, std::min<uint64_t>(bytes, source.left()));
            source.skip(std::min<uint64_t>(head.rowStride[i] - bytes, source.left()));
        }
        // Rows that the buffer has no place for are passed over, so that the next plane begins at
        // its own first row: 3008 stored rows for 3000 in the buffer skip 8 strides.
        source.skip(std::min(uint64_t{head.rows[i] - rows} * head.rowStride[i], source.left()));
    }
    source.skip(source.left());
}

// Packed samples stand without gaps between the rows.
void readPacked(TaskSource& source, const ImageHead& head, const VynBufferPlanes& planes) {
    VYN_LOGI(LOGIC, "formatconverter --- src width*height: %d*%d, format: %d", head.width, head.height, head.format);
    // 0 stands for a format that can't be unpacked here; it is refused below, before anything is
    // read.
    const int bits = head.format == kRaw10 ? 10 : head.format == kStoredRaw12 ? 12 : 0;
    const VynBufferPlane& plane = planes.planes[0];
    // The entry's size must lie between two limits. For 1002 samples of 10 bits these are 1002 / 8
    // * 10 = 1250 and 1002 * 10 / 8 = 1252 bytes, in whole-number division.
    const uint64_t samples = uint64_t{head.width} * head.height;
    // Older files lack what doesn't fill eight samples.
    if (bits == 0 || source.left() > samples * bits / 8 || source.left() < samples / 8 * bits)
        return source.fail(IO_INVALID_DATA);
    // The packed bytes go to the start of the buffer and are widened there, which saves a second
    // buffer.
    if (!source.read(plane.data, source.left())) return;
    const auto unpackInPlace =
        bits == 10 ? VYNFormatConverter::raw10to16NEONInplace : VYNFormatConverter::raw12to16NEONInplace;
    unpackInPlace(plane.data, head.width, head.height, 0);
    // After unpacking, the rows stand close together, two bytes a sample, whatever the buffer's
    // stride is.
    const size_t row = size_t{head.width} * 2;
    // Rows move to their stride from the last to the second; row 0 is in place already. With rows
    // of 8000 bytes and a stride of 8192, row 2 goes from 16000 to 16384 before row 1 goes from
    // 8000 to 8192. In the other order row 1 would end at 16192 and overwrite the start of row 2.
    // Source and target can overlap, hence memmove.
    if (plane.rowStride > row)
        for (size_t y = head.height; y-- > 1;) memmove(plane.data + y * plane.rowStride, plane.data + y * row, row);
    VYN_LOGI(LOGIC, "formatconverter --- dst width*height: %d*%d, format: %d, imageBuffer: %p", planes.width,
             planes.height, planes.format, plane.data);
}

// Rows of the camera's packed raw frames, unpacked on their way into the buffer.
void readUnpacking(TaskSource& source, const ImageHead& head, const VynBufferPlanes& planes) {
    const VynBufferPlane& plane = planes.planes[0];
    VYN_LOGI(LOGIC, "preunpack raw10 to raw16 during data loading, srcStride=%d dstStride=%d width=%d height=%d",
             head.rowStride[0], plane.rowStride, head.width, head.height);
    const uint64_t bytes = uint64_t{head.rowStride[0]} * head.height;
    // The converter reads from the FILE itself, past the bounds that the source keeps, so the
    // whole amount is compared with what the entry has left beforehand.
    if (head.rowStride[0] > INT32_MAX || bytes > source.left()) return source.fail(IO_INVALID_DATA);
    FILE* file = source.file();
    // Cleared so that an older error isn't taken for one of the converter's, when lack of
    // resources is told from bad data.
    errno = 0;
    if (VYNFormatConverter::swRaw10ToRaw16NeonFp(file, plane.data, head.rowStride[0], plane.rowStride, head.width,
                                                 head.height) != 0)
        return source.fail(isOutOfResources() ? IO_NO_MEMORY : IO_INVALID_DATA);
    // The source didn't see the converter's reading and must be told, or the skip that follows
    // would count the same bytes again.
    source.wasRead(bytes);
    source.skip(source.left());
}

BufferRef bufferFor(const ImageHead& head, bool unpacks) {
    // The BufferRef owns the buffer from here on, so readImg can return early without releasing it
    // by hand.
    void* buffer = nullptr;
    if (unpacks)
        VYNBufferPool::getInstance().allocate(head.width, head.height, kRaw16, &buffer, kImageUsage, "");
    else
        VYNMemTrace::HardwareBuff::allocate(head.width, head.height, head.bufferFormat, &buffer, kImageUsage,
                                            __FILE_NAME__, __LINE__);
    return BufferRef(static_cast<AHardwareBuffer*>(buffer));
}

AHardwareBuffer* readImg(TaskSource& source) {
    const auto head = source.get<ImageHead>();
    // The head comes from the file and decides how much is allocated and where rows are written,
    // so nothing in it is used before this check.
    if (!source.good() || !isSound(head, source.left())) {
        source.fail(IO_INVALID_DATA);
        return nullptr;
    }
    // Three things must agree: a raw10 buffer format, the mark in the head, and the setting, which
    // is off by default. Without them the image stays packed in a raw10 buffer and is read like
    // other planes.
    const bool unpacks = head.bufferFormat == kRaw10 && head.preUnpack != 0 &&
                         VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.storage.preunpack.enable", false, "");
    BufferRef buffer = bufferFor(head, unpacks);
    // Declared after the buffer and therefore undone before it: the planes are unlocked before a
    // failed buffer is released.
    const PlaneLock lock(buffer.get(), kLockReadWrite);
    if (!lock) {
        source.fail(IO_NO_MEMORY);
        return nullptr;
    }
    if (unpacks)
        readUnpacking(source, head, lock.planes);
    else if (isPacked(head))
        readPacked(source, head, lock.planes);
    else if (isSameLayout(head, lock.planes))
        readSamePlanes(source, lock.planes);
    else
        readOtherPlanes(source, head, lock.planes);
    // Ownership passes to the caller after a complete read; otherwise the BufferRef releases the
    // buffer on return.
    return source.good() ? buffer.release() : nullptr;
}

// What the source gives stays with the item also after a failure, so that it is released with the item.
void readData(TaskSource& source, uint32_t type, CacheItem& item) {
    image_info_t& image = item.imageInfo;
    switch (type) {
        case DATA_PARAMS:
            item.params = VYN_NEW(KV);
            source.getList(*item.params);
            break;
        case DATA_IMAGE_INFO:
            source.getImageInfo(image);
            break;
        case DATA_IMAGE:
            image.imageBuffer = readImg(source);
            break;
        case DATA_SECOND_IMAGE:
            image.tdataBuffer = readImg(source);
            break;
        case DATA_LOGIC_META:
            image.logicMetadata = source.getMetadata();
            break;
        case DATA_PHYSIC_META:
            image.physicMetadata = source.getMetadata();
            break;
        case DATA_PROCESS_RESULT:
            item.processDataResult = VYN_NEW(ProcessDataResult);
            source.getProcessResult(*item.processDataResult);
            break;
        case DATA_SLOGAN:
            item.sloganInfo = VYN_NEW(slogan_info_v);
            source.getSlogan(*item.sloganInfo);
            VYN_LOGD(LOGIC, "read slogan: %s", item.sloganInfo->toStr().c_str());
            break;
        case DATA_VENDOR_TAGS:
            item.vendorTags = VYN_NEW(KV);
            source.getList(*item.vendorTags);
            break;
        case DATA_STATIC_META:
            item.staticMeta = source.getMetadata();
            break;
        case DATA_DEPTH_MAP:
            item.depthMap = VYN_NEW(depth_map_data);
            source.getDepthMap(*item.depthMap);
            VYN_LOGD(LOGIC, "read depthmap: %s", item.depthMap->toStr().c_str());
            break;
        default:
            source.skip(source.left());
    }
    // An entry must be used up exactly. A reader that stops early, even without an error of its
    // own, has met data of another shape.
    if (source.left() > 0) source.fail(IO_INVALID_DATA);
}

bool hasMarks(FILE* file) {
    uint8_t head[2], tail[2];
    // The tail is read first and the head last, which leaves the file position right behind the
    // head mark.
    return fseek(file, -2, SEEK_END) == 0 && fread(tail, 1, 2, file) == 2 && fseek(file, 0, SEEK_SET) == 0 &&
           fread(head, 1, 2, file) == 2 && std::equal(head, head + 2, kHeadMark) &&
           std::equal(tail, tail + 2, kTailMark);
}

// The list's pairs whose keys are asked for; it ends with the second of them.
void selectPairs(TaskSource& source, KV& out, const std::string& key1, const std::string& key2) {
    bool found1 = false, found2 = false;
    // A count of 0 or less reads nothing. If both keys are equal, found2 stays false and the list
    // is read to its end.
    for (auto rest = source.get<int32_t>(); rest > 0 && source.good() && !(found1 && found2); --rest) {
        const auto length = source.get<uint32_t>();
        // A key is read as text when its length fits one of the two wanted keys. For keys of 5 and
        // 9 bytes, a stored key of 17 bytes is skipped without making a string.
        const bool mayMatch = length == key1.size() || length == key2.size();
        std::string key;
        if (mayMatch)
            key = source.getText(length);
        else
            source.skip(length);
        const bool is1 = mayMatch && key == key1, is2 = mayMatch && !is1 && key == key2;
        // The value's length follows the key whether that was read or skipped, and the value must
        // be passed either way to reach the next pair.
        const auto valueLength = source.get<uint32_t>();
        if (is1 || is2)
            out.push_back({key, source.getText(valueLength)});
        else
            source.skip(valueLength);
        found1 |= is1;
        found2 |= is2;
    }
}

}  // namespace

IOResultType VYNFileStorage::loadAddFrameGroup(const char* path, CacheItem* item, int mask) {
    if (!item) {
        VYN_LOGE(LOGIC, "CacheItem is NULL");
        return IO_INVALID_DATA;
    }
    const TaskFile file(path);
    if (file.state() != IO_OK) return file.state();
    for (uint32_t i = 0; i < file.head().count; ++i) {
        const GroupHead::Entry& entry = file.head().entries[i];
        // The type is the number of a bit in the mask: type 3 is read when the mask contains 8.
        // Unknown types are sorted out first, since a shift by the width of an int or more is
        // undefined.
        if (entry.type >= DATA_TYPE_COUNT || !(mask >> entry.type & 1)) continue;
        TaskSource source = file.source(entry);
        readData(source, entry.type, *item);
        // The first failure ends the reading; what earlier entries gave stays in the item for the
        // caller to release.
        if (!source.good()) {
            VYN_LOGE(LOGIC, "%s: data type %d cannot be read, %d", path, entry.type, source.state());
            return source.state();
        }
    }
    return IO_OK;
}

void VYNFileStorage::readOneTask(const JobInfo& job, const Task& task, std::vector<CacheItem>* out, std::mutex* outLock,
                                 const std::shared_ptr<ReadLeft>& left, VYNDataCallback callback,
                                 const ItemFunction& onItem, const std::string& root) {
    VYN_TRACE("readOneTask");
    // The tasks of a job run on several threads; the first to arrive sets the start time for all
    // of them.
    std::call_once(left->startOnce, [&] { getClockTimeMs(left->startMs); });
    CacheItem item;
    const std::string path = findJobDirectory(job, root) + "/" + getStr(task);
    IOResultType result = loadAddFrameGroup(path.c_str(), &item, kReadAll);
    if (result == IO_OK && !item.params) result = IO_INVALID_DATA;  // every call has them
    item.jobType = job.jobType;
    item.groupId = job.groupId;
    item.jobId = job.jobId;
    item.task = task;
    if (result == IO_OK) {
        // The function sees the item before it is in the list, so its changes go into the copy.
        // The pointer is to a local and ends with this call.
        if (onItem) onItem(&item);
        const std::lock_guard lock(*outLock);
        out->push_back(item);
    } else {
        releaseOneTask(item, nullptr);
        // The exchange succeeds only while the result is still IO_OK, so the first failure is kept
        // when several tasks fail.
        int32_t none = IO_OK;
        left->result.compare_exchange_strong(none, result);
    }
    // Counted down last, when the item or the failure is already in place: whoever brings the
    // count to 0 knows that the others are done.
    decAndCheck(*left, callback);
}

void VYNFileStorage::decAndCheck(ReadLeft& left, VYNDataCallback callback) {
    // The decrement and the test are one step, so a single thread sees 0: three tasks get 2, 1 and
    // 0, and the last one reports.
    if (--left.count != 0) return;
    VYN_LOGI(LOGIC, "jobId(%lld) finished reading", (long long)left.jobId);
    int32_t now = 0;
    getClockTimeMs(now);
    const int32_t cost = now - left.startMs;
    // A clock that was set back or ran over gives a negative time, which is not reported.
    if (cost < 0) return;
    std::vector<std::string> report = {"identity", std::to_string(left.jobId), "tracking_read_cost",
                                       std::to_string(cost)};
    callbackToApp(callback, CALLBACK_MSG_REPORT_TRACKING, &report);
    VYN_LOGI(LOGIC, "jobId(%lld) readCost %d ms", (long long)left.jobId, cost);
}

bool VYNFileStorage::isValidHeadTail(const std::string& path) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "re"), fclose);
    // Two marks of two bytes need four bytes; in a shorter file they would share some.
    if (!file || fseek(file.get(), 0, SEEK_END) != 0 || ftell(file.get()) < 4) return false;
    return hasMarks(file.get());
}

bool VYNFileStorage::isValidVersion(const std::string& path) {
    const TaskFile file(path.c_str());
    if (file.state() != IO_OK) return false;
    const GroupHead& head = file.head();
    return std::all_of(head.entries, head.entries + head.count, [](const GroupHead::Entry& entry) {
        VYN_LOGD(LOGIC, "[version check] look for data type:%d , version: %d", entry.type, entry.version);
        // An unknown type makes the file invalid here, while loadAddFrameGroup passes over it. The
        // type is tested first, so dataVersion is asked about known types alone.
        return entry.type < DATA_TYPE_COUNT && entry.version == dataVersion(entry.type);
    });
}

std::vector<CacheItem> VYNFileStorage::getItem(const JobInfo& job, int taskType, int mask, const std::string& root,
                                               bool* isUnknown) {
    std::vector<CacheItem> items;
    if (taskType < DEFER_INIT || taskType > DEFER_DEINIT) return items;
    const std::string directory = findJobDirectory(job, root);
    // listFiles returns an empty list on failure too, so errno is what tells a failed listing from
    // an empty directory; it must hold nothing older.
    errno = 0;
    const std::vector<Task> tasks = filterTask(listFiles(directory.c_str()));
    if (isUnknown && isOutOfResources()) *isUnknown = true;
    for (const Task& task : tasks) {
        if (task.type != taskType) continue;
        CacheItem item;
        // Only the id and the task are filled in; unlike in readOneTask, the item doesn't get the
        // job's type and group.
        item.jobId = job.jobId;
        item.task = task;
        const IOResultType result = loadAddFrameGroup((directory + "/" + getStr(task)).c_str(), &item, mask);
        if (isUnknown && result == IO_NO_MEMORY) *isUnknown = true;
        if (result == IO_OK)
            items.push_back(item);
        else
            releaseOneTask(item, nullptr);
    }
    return items;
}

int VYNFileStorage::loadKVSelect(const char* path, KV& out, const std::string& key1, const std::string& key2) {
    const TaskFile file(path);
    if (!file.file()) VYN_LOGE(LOGIC, "open %s failed errno=%d %s", path, errno, strerror(errno));
    for (uint32_t i = 0; i < file.head().count; ++i) {
        if (file.head().entries[i].type != DATA_PARAMS) continue;
        TaskSource source = file.source(file.head().entries[i]);
        selectPairs(source, out, key1, key2);
    }
    // A key that isn't found is no failure: the caller has to look into the list, to which pairs
    // are added without clearing it.
    return file.state() == IO_OK ? 0 : -1;
}

int VYNFileStorage::loadKVOnly(const char* path, KV& out) {
    CacheItem item;
    const IOResultType result = loadAddFrameGroup(path, &item, kReadParams);
    // The pairs are moved out before the item is released with its list. Pairs read before a
    // failure reach the caller too; without a parameter entry, the list stays as it was.
    if (item.params) out = std::move(*item.params);
    releaseOneTask(item, nullptr);
    return result == IO_OK ? 0 : -1;
}

KV VYNFileStorage::readKVOffset(const char* path, int offset) {
    KV list;
    const TaskFile file(path);
    // The sign is tested before the cast. An offset equal to the file's size is accepted and
    // leaves a source of 0 bytes.
    if (!file.file() || offset < 0 || static_cast<uint64_t>(offset) > file.size()) {
        VYN_LOGE(LOGIC, "load file fail, file path:%s", path);
        return list;
    }
    TaskSource source(file.file(), offset, file.size() - offset);
    source.getList(list);
    return list;
}

bool VYNFileStorage::searchByKey(const KV& list, const std::string& key, std::string& value) {
    // The first pair with the key counts when there are several. Without one the value is left
    // alone, so a default set by the caller survives.
    const auto found = std::find_if(list.begin(), list.end(), [&](const auto& param) { return param.key == key; });
    if (found == list.end()) return false;
    value = found->value;
    return true;
}

}  // namespace android
