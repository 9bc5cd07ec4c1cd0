/*
 * Turns captured tasks into files and back: a head mark, a table of entries, the data back to back
 * and a tail mark. TaskEncoder runs each encode function once to measure it and again to write it,
 * so both runs must give the same bytes. A sink either counts, copies to memory or writes to a
 * file, and writeWholeFile puts the finished file in place by renaming. For reading, TaskFile
 * checks the table first, and a TaskSource then reads one range and keeps its first failure. Every
 * put method has a get method that must match it field for field.
 */
#include "storage/TaskFormat.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <utility>

namespace android {
namespace {

// Both are multiples of the page size, so full pieces keep memory, length and file offset aligned
// as direct writing needs. The direct piece is exactly two huge pages of 2 MiB.
constexpr size_t kCachedPiece = 1 << 20, kDirectPiece = 4 << 20;  // written at once
constexpr size_t kHugePage = 2 << 20;                             // what the piece is aligned to
constexpr uint32_t kLeastPair = 8;                                // two lengths
constexpr size_t kImageInfoSize = 32;
const char* const kBitmapKey = "waterwarkbmpobj";
const char* const kElementsKey = "watermark_elements";

// Values that are addresses in the process that recorded the capture.
bool isAddress(const std::string& key) {
    // Used when writing and when reading, so a listed key found in a file is dropped as well. The
    // bitmap and elements keys are absent on purpose of the format: they stay in the stored list
    // so that getSloganElement finds a parameter to put the new address into.
    static constexpr const char* keys[] = {
        "aicutparambmpobj",
        "aihd_telephoto_addr",
        "aihd_downscale_addr",
        "vash_ptr",
        "jni_custom_data_callback_ptr",
        "reference_frame_selector_ptr",
        "reference_frame_processor_ptr",
        "watermark.device.addr",
        "watermark.params.addr",
        "watermark.custominfo.addr",
        "watermark.filter.addr",
        "watermark.director.addr",
        "watermark.festival.addr",
    };
    return std::any_of(std::begin(keys), std::end(keys), [&](const char* other) { return key == other; });
}

size_t pageSize() {
    static const size_t size = sysconf(_SC_PAGESIZE);
    return size;
}

void* namedBlock(const slogan_info_t& element, const char* key) {
    // A missing parameter gives 0 and so a null pointer, which putBlock stores as an empty block.
    return reinterpret_cast<void*>(VYNParamsHolder::get<int64_t>(element.reserveValue, key, 0));
}

}  // namespace

uint32_t dataVersion(uint32_t type) {
    switch (type) {
        case DATA_IMAGE:
        case DATA_SECOND_IMAGE:
            return 2;
        case DATA_PROCESS_RESULT:
            return parseNumber<uint32_t>(ProcessDataResult::getVersion(), 0);
        case DATA_SLOGAN:
            return parseNumber<uint32_t>(slogan_info_v::getVersion(), 0);
        case DATA_DEPTH_MAP:
            return parseNumber<uint32_t>(depth_map_data::getVersion(), 0);
        default:
            // Known types without a version of their own have 1, and a number outside the known
            // types gives 0.
            return type < DATA_TYPE_COUNT ? 1 : 0;
    }
}

// ---- writing

void TaskSink::putList(const KV& list) {
    // The count goes first and must use the same filter as the loop below, or the reader would
    // take the wrong number of pairs.
    put(static_cast<uint32_t>(
        std::count_if(list.begin(), list.end(), [](const auto& p) { return !isAddress(p.key); })));
    for (const auto& [key, value] : list) {
        if (isAddress(key)) continue;
        for (const std::string* text : {&key, &value}) {
            // Lengths in a list have 32 bits, those from putText 64. The pair a and 12 takes 4 + 1
            // + 4 + 2 = 11 bytes.
            put(static_cast<uint32_t>(text->size()));
            write(text->data(), text->size());
        }
    }
}

void TaskSink::putText(const std::string& text) {
    put(uint64_t{text.size()});
    write(text.data(), text.size());
}

void TaskSink::putBlock(const void* block, uint64_t length) {
    // A null block is stored as length 0 whatever length was asked for, so the reader gets null
    // back.
    if (!block) length = 0;
    put(length);
    if (length == 0) return;
    // Only what the allocation holds is read and zeros make up the rest, so the stored length
    // stays true. A length of 20000 with 9000 bytes held leaves 11000 zeros, written as 4096, 4096
    // and 2808.
    const uint64_t held = std::min<uint64_t>(length, malloc_usable_size(const_cast<void*>(block)));
    write(block, held);
    static constexpr uint8_t zeros[4096]{};
    for (uint64_t rest = length - held; rest > 0;) {
        const uint64_t part = std::min<uint64_t>(rest, sizeof(zeros));
        write(zeros, part);
        rest -= part;
    }
}

void TaskSink::putImageInfo(const image_info_t& image) {
    put(image.frameId);
    put(image.timestamp);
    put(image.role);
    put(image.physicCameraId);
    // Widened to 64 bits, which makes the record 8 + 8 + 4 + 4 + 8 = 32 bytes, the kImageInfoSize
    // that getImageInfo accepts at most.
    put(uint64_t{image.holdBuffer});
}

// The order here is the file format. The width of each field comes from its declared type, while
// getProcessResult names the types itself, so a changed type has to be followed there.
void TaskSink::putProcessResult(const ProcessDataResult& result) {
    const ASDResultData& asd = result.asd.asdResult;
    put(asd.currASDIcon);
    put(asd.aiSceneOut);
    put(asd.hdrScope);
    put(asd.curHDRScene);
    putList(asd.resultList);
    put(result.asd.updateIcon);
    putText(result.asd.asdText);
    putList(result.asd.extraList);
    const PreviewPipelineResult& preview = result.preview;
    put(preview.rtbOutputMsg);
    put(preview.satResult.masterCameraId);
    put(preview.satResult.activeMap);
    putList(preview.satResult.resultList);
    put(preview.lsdDirty);
    put(preview.videoEisOn);
    put(preview.bufferTimestamp);
    putList(preview.compositionList);
    putList(result.resultList);
}

void TaskSink::putSloganElement(const slogan_info_t& element) {
    const uint32_t width = element.sloganWidth, height = element.sloganHeight;
    put(element.refWidth);
    // Height goes before width, and getSloganElement reads them in that order.
    put(height);
    put(width);
    putBlock(element.sloganAddr, height * width * 5 / 2);
    putBlock(namedBlock(element, kBitmapKey), height * width * 4);
    // A negative length becomes 0; converted to the unsigned length of putBlock it would turn into
    // an enormous one.
    putBlock(namedBlock(element, kElementsKey),
             std::max(VYNParamsHolder::get<int32_t>(element.reserveValue, "watermark_elements_len", 0), 0));
    // The list comes after the blocks, so on reading the new addresses are known when the
    // parameters that name them arrive.
    putList(element.reserveValue);
}

void TaskSink::putSlogan(const slogan_info_v& watermark) {
    for (const int32_t value : {watermark.makeupWidth, watermark.makeupHeight, watermark.backgroundType,
                                watermark.makeupX, watermark.makeupY})
        put(value);
    put(uint64_t{watermark.sloganInfos.size()});
    for (const slogan_info_t& element : watermark.sloganInfos) putSloganElement(element);
    putList(watermark.reserveValue);
}

void TaskSink::putDepthMap(const depth_map_data& depth) {
    put(depth.depthWidth);
    put(depth.depthHeight);
    put(depth.depthBufferLen);
    // Stores the length a second time, as 0 if there is no buffer, and getDepthMap accepts just
    // these two cases.
    putBlock(depth.depthBuffer, depth.depthBufferLen);
    putList(depth.reserveValue);
}

void CursorSink::write(const void* data, size_t size) {
    // Leaves early because memcpy must not be given a null pointer even for no bytes. The memory
    // behind the cursor must have room for all that is written.
    if (size == 0) return;
    memcpy(mCursor, data, size);
    mCursor += size;
}

FileSink::FileSink(int fd, bool direct, uint64_t length)
    : mFd(fd),
      mDirect(direct),
      mCapacity(direct ? kDirectPiece : kCachedPiece),
      mPiece(static_cast<uint8_t*>(VYNMemTrace::Native::posix_memalign(kHugePage, mCapacity, __FILE_NAME__, __LINE__))),
      mGood(mPiece != nullptr) {
    if (!mPiece) VYN_LOGE(LOGIC, "VYN_MEM_MALLOC fail");
    // The disk takes memory in one stretch much faster.
    if (mPiece && direct && length >= mCapacity) madvise(mPiece.get(), mCapacity, MADV_HUGEPAGE);
    // The disk then writes in one go, and a full one is known before the work.
    const uint64_t page = pageSize();
    // Reserves whole pages, the size that finish pads the file to: with 4096-byte pages a length
    // of 10000 reserves 12288. Only a full disk or a file too large counts as failure, since a
    // file system that cannot reserve may still be written.
    if (direct && fallocate(fd, 0, 0, static_cast<off_t>((length + page - 1) / page * page)) != 0)
        mGood = mGood && errno != ENOSPC && errno != EFBIG;
}

void FileSink::write(const void* data, size_t size) {
    const auto* rest = static_cast<const uint8_t*>(data);
    while (size > 0 && mGood) {
        // Large data in a cached file skips the copy. What is already in the piece must go out
        // first, or the bytes would change order. Direct writing stays with the copy because it
        // needs the aligned memory.
        if (!mDirect && size >= mCapacity) {
            flush();
            send(rest, size);
            return;
        }
        const size_t part = std::min(size, mCapacity - mUsed);
        memcpy(mPiece.get() + mUsed, rest, part);
        mUsed += part;
        rest += part;
        size -= part;
        if (mUsed == mCapacity) flush();
    }
}

void FileSink::flush() {
    send(mPiece.get(), mUsed);
    mUsed = 0;
}

void FileSink::send(const void* data, size_t size) {
    const auto* rest = static_cast<const uint8_t*>(data);
    while (size > 0 && mGood) {
        // Sent in parts so that writing to disk is started after each one, not once for all the
        // data.
        const size_t part = std::min(size, mCapacity);
        mGood = writeAll(mFd, rest, part);
        // Otherwise all of it would wait for the sync at the end.
        if (!mDirect) sync_file_range(mFd, mSent, part, SYNC_FILE_RANGE_WRITE);
        mSent += part;
        rest += part;
        size -= part;
    }
}

bool FileSink::finish() {
    if (mDirect) {
        // The filler stands before the tail mark, so that the mark still ends the file, where
        // readTable counts it off. With 4096-byte pages and 10000 bytes including the mark, 2288
        // are added to reach 12288; the outer remainder makes it 0 for a size that already fits.
        const uint64_t size = mSent + mUsed + sizeof(kTailMark), page = pageSize();
        const std::vector<uint8_t> filler((page - size % page) % page);
        write(filler.data(), filler.size());
    }
    write(kTailMark, sizeof(kTailMark));
    flush();
    return mGood;
}

// The data go to a temporary file that takes the real name only once complete, so a failure leaves
// an existing file as it was. Returns null on success, otherwise the name of the failed step with
// errno set to its cause.
const char* writeWholeFile(const std::string& path, int flags, const std::function<bool(int fd)>& write) {
    const std::string temporary = path + ".tmp";
    const int fd = open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | flags, 0644);
    if (fd < 0) return "open";
    // The data must be on the disk before the rename, or a power loss could leave the real name on
    // an incomplete file. A failed sync is reported as write too.
    const char* failure = write(fd) && fdatasync(fd) == 0 ? nullptr : "write";
    // Kept because close and unlink may overwrite errno before the caller reads it.
    int error = errno;
    if (close(fd) != 0 && !failure) {
        failure = "close";
        error = errno;
    }
    if (!failure) {
        if (rename(temporary.c_str(), path.c_str()) == 0) return nullptr;
        failure = "rename";
        error = errno;
    }
    unlink(temporary.c_str());
    errno = error;
    return failure;
}

void TaskEncoder::add(TaskDataType type, Encode encode) {
    // A trial run that only counts bytes. The function is kept and runs again in write, so what it
    // refers to must live on unchanged until then.
    SizeSink size;
    encode(size);
    // New data begin where the tail mark would have stood. After a first entry of 100 bytes at
    // kDataStart, the second begins at kDataStart + 100.
    const uint64_t offset = this->size() - sizeof(kTailMark);
    mHead.entries[mHead.count++] = {type, 0, offset, size.total, dataVersion(type), 0};
    mData.push_back(std::move(encode));
}

uint64_t TaskEncoder::size() const {
    if (mHead.count == 0) return kDataStart + sizeof(kTailMark);
    const GroupHead::Entry& last = mHead.entries[mHead.count - 1];
    return last.offset + last.size + sizeof(kTailMark);
}

// The data follow in the order they were added, which is what the offsets in the table assume. The
// tail mark that size counts is not written here; FileSink::finish adds it after the filler.
void TaskEncoder::write(TaskSink& sink) const {
    sink.put(kHeadMark);
    sink.put(mHead);
    for (const Encode& encode : mData) encode(sink);
}

// ---- reading

TaskSource::TaskSource(FILE* file, uint64_t offset, uint64_t size) : mFile(file), mLeft(size) {
    // The position is set once, here, and belongs to the shared FILE, so one source has to be
    // finished with before the next is made on the same file.
    if (fseeko(file, static_cast<off_t>(offset), SEEK_SET) == 0) return;
    VYN_LOGE(LOGIC, "fssek failed: %s", strerror(errno));
    fail(isOutOfResources() ? IO_NO_MEMORY : IO_INVALID_DATA);
}

void TaskSource::fail(IOResultType why) {
    // The first failure stays, so a shortage of memory is not hidden by the invalid data reported
    // after it.
    if (good()) mState = why;
}

bool TaskSource::read(void* out, uint64_t size) {
    if (mCursor && good()) {
        memcpy(out, *mCursor, size);
        *mCursor += size;
        return true;
    }
    if (good() && size <= mLeft) {
        // Cleared because reaching the end of the file does not set errno, and an old value would
        // pass for a shortage below.
        errno = 0;
        const size_t count = fread(out, 1, size, mFile);
        mLeft -= count;
        if (count == size) return true;
        if (isOutOfResources()) fail(IO_NO_MEMORY);
        VYN_LOGE(LOGIC, "fread read error: readCount(%zu) < count(%zu)", count, size_t{size});
    }
    fail(IO_INVALID_DATA);
    return false;
}

void TaskSource::skip(uint64_t size) {
    if (!good()) return;
    // Tested here because seeking past the end of a file succeeds.
    if (size > mLeft) return fail(IO_INVALID_DATA);
    if (fseeko(mFile, static_cast<off_t>(size), SEEK_CUR) != 0)
        return fail(isOutOfResources() ? IO_NO_MEMORY : IO_INVALID_DATA);
    mLeft -= size;
}

std::string TaskSource::getText(uint64_t length) {
    // Tested before the string is made, so a damaged length does not lead to a huge allocation.
    if (!good() || length > mLeft) {
        fail(IO_INVALID_DATA);
        return "";
    }
    std::string text(length, '\0');
    return read(text.data(), length) ? text : "";
}

void TaskSource::getList(KV& list) {
    const auto count = get<int32_t>();
    // Even a pair of empty texts takes 8 bytes, so with 80 bytes left a count above 10 cannot be
    // true. A negative count reads as an empty list.
    if (count > 0 && static_cast<uint64_t>(count) > mLeft / kLeastPair) return fail(IO_INVALID_DATA);
    for (int32_t i = 0; i < count && good(); ++i) {
        // Key and value are read in separate statements because C++ does not fix the order in
        // which function arguments are evaluated.
        std::string key = getText(get<uint32_t>());
        std::string value = getText(get<uint32_t>());
        if (good() && !isAddress(key)) list.push_back({std::move(key), std::move(value)});
    }
}

// The caller owns the block. Null comes back for size 0 as well, which is no failure, so only the
// state tells the two apart.
void* TaskSource::getBlock(uint64_t size) {
    if (!good() || size == 0) return nullptr;
    if (size > mLeft) {
        fail(IO_INVALID_DATA);
        return nullptr;
    }
    std::unique_ptr<void, NativeFree> block(VYN_MALLOC(size));
    if (!block) fail(IO_NO_MEMORY);
    return block && read(block.get(), size) ? block.release() : nullptr;
}

camera_metadata* TaskSource::getMetadata() {
    const size_t size = mLeft;
    MetaRef block(static_cast<camera_metadata*>(getBlock(size)));
    // Metadata finds its entries through offsets inside the block, so the structure is checked
    // before anyone follows them. On failure the block is freed and the caller gets null.
    if (block && validate_camera_metadata_structure(block.get(), &size) == 0) return block.release();
    fail(IO_INVALID_DATA);
    return nullptr;
}

void TaskSource::getImageInfo(image_info_t& image) {
    // A shorter record is accepted and its missing fields stay zero: one of 24 bytes ends before
    // holdBuffer, which then reads as 0.
    if (mLeft > kImageInfoSize) return fail(IO_INVALID_DATA);
    struct {
        int64_t frameId, timestamp;
        int32_t role, physicCameraId;
        uint64_t holdBuffer;
    } stored{};
    static_assert(sizeof(stored) == kImageInfoSize);
    if (!read(&stored, mLeft)) return;
    image.frameId = stored.frameId;
    image.timestamp = stored.timestamp;
    image.role = stored.role;
    image.physicCameraId = stored.physicCameraId;
    image.holdBuffer = static_cast<uint8_t>(stored.holdBuffer);
}

// Reads in the order putProcessResult writes. The text has a 64-bit length, unlike the texts
// within the lists.
void TaskSource::getProcessResult(ProcessDataResult& result) {
    ASDResultData& asd = result.asd.asdResult;
    asd.currASDIcon = get<int32_t>();
    asd.aiSceneOut = get<AiSceneOut>();
    asd.hdrScope = get<int32_t>();
    asd.curHDRScene = get<int32_t>();
    getList(asd.resultList);
    result.asd.updateIcon = get<uint8_t>();
    result.asd.asdText = getText(get<uint64_t>());
    getList(result.asd.extraList);
    PreviewPipelineResult& preview = result.preview;
    preview.rtbOutputMsg = get<int32_t>();
    preview.satResult.masterCameraId = get<int32_t>();
    preview.satResult.activeMap = get<int32_t>();
    getList(preview.satResult.resultList);
    preview.lsdDirty = get<int32_t>();
    preview.videoEisOn = get<int32_t>();
    preview.bufferTimestamp = get<int64_t>();
    getList(preview.compositionList);
    getList(result.resultList);
}

slogan_info_t TaskSource::getSloganElement() {
    slogan_info_t element;
    element.refWidth = get<int32_t>();
    element.sloganHeight = get<int32_t>();
    element.sloganWidth = get<int32_t>();
    element.sloganAddr = getBlockWithLength();
    // The blocks are held here until a parameter takes their address. From then on the number in
    // the list is what refers to the block, and whoever receives the element has to free it.
    std::unique_ptr<void, NativeFree> bitmap(getBlockWithLength()), elements(getBlockWithLength());
    getList(element.reserveValue);
    // Those in the list are of the process that wrote it. A block that no parameter names is freed.
    for (auto& [key, value] : element.reserveValue)
        for (const auto& [name, block] : {std::pair(kBitmapKey, &bitmap), std::pair(kElementsKey, &elements)})
            if (key == name) value = addressText(block->release());
    return element;
}

void TaskSource::getSlogan(slogan_info_v& watermark) {
    for (int32_t* value : {&watermark.makeupWidth, &watermark.makeupHeight, &watermark.backgroundType,
                           &watermark.makeupX, &watermark.makeupY})
        *value = get<int32_t>();
    // Cleared here because elements are appended, while getList adds to whatever its list already
    // holds.
    watermark.sloganInfos.clear();
    // A count that is too large ends at the first read that fails, since the state is tested
    // before each element.
    for (auto count = get<uint64_t>(); count > 0 && good(); --count)
        watermark.sloganInfos.push_back(getSloganElement());
    getList(watermark.reserveValue);
}

void TaskSource::getDepthMap(depth_map_data& depth) {
    depth.depthWidth = get<uint32_t>();
    depth.depthHeight = get<uint32_t>();
    depth.depthBufferLen = get<uint32_t>();
    const auto length = get<uint64_t>();
    // A length of 0 stands for a missing buffer; any other must equal the field before it. After a
    // failure getBlock returns null, and the length is then set to 0 to agree with it.
    if (length != 0 && length != depth.depthBufferLen) fail(IO_INVALID_DATA);
    depth.depthBuffer = static_cast<uint8_t*>(getBlock(length));
    if (!depth.depthBuffer) depth.depthBufferLen = 0;
    getList(depth.reserveValue);
}

// Tells trouble of the process or device from a bad file, so the callers can answer IO_NO_MEMORY
// instead of IO_INVALID_DATA. It must run before another call changes errno.
bool isOutOfResources() { return errno == EMFILE || errno == ENFILE || errno == ENOMEM || errno == EIO; }

TaskFile::TaskFile(const char* path) : mFile(fopen(path, "re")) {
    mState = mFile ? readTable() : isOutOfResources() ? IO_NO_MEMORY : IO_INVALID_DATA;
    // A table that failed its checks is emptied, so no entry of it can be used.
    if (mState != IO_OK) mHead = {};
}

IOResultType TaskFile::readTable() {
    struct stat status;
    if (fstat(fileno(mFile.get()), &status) != 0) return isOutOfResources() ? IO_NO_MEMORY : IO_INVALID_DATA;
    mSize = status.st_size;
    // Also keeps the subtraction of the tail mark further down from going below zero.
    if (mSize < kDataStart + sizeof(kTailMark)) return IO_INVALID_DATA;
    TaskSource source(mFile.get(), sizeof(kHeadMark), sizeof(GroupHead));
    mHead = source.get<GroupHead>();
    if (!source.good()) return source.state();
    // Must come before the loop, which uses the count to index the entries.
    if (mHead.count > GroupHead::kMaxEntries) return IO_INVALID_DATA;

    // The data stand back to back, each type at most once and no second image alone; the rest of the table is empty.
    uint32_t seen = 0;
    uint64_t next = kDataStart;
    const uint64_t end = mSize - sizeof(kTailMark);
    for (uint32_t i = 0; i < mHead.count; ++i) {
        const GroupHead::Entry& entry = mHead.entries[i];
        // A type not known here gets no bit and is let through, even twice. The test also keeps
        // the shift below the width of the number.
        const uint32_t bit = entry.type < DATA_TYPE_COUNT ? 1u << entry.type : 0;
        // Compares with the room left instead of adding, as offset plus size could overflow. Since
        // next never passes end, the subtraction cannot.
        if (entry.offset != next || entry.size > end - next || seen & bit) return IO_INVALID_DATA;
        next += entry.size;
        seen |= bit;
    }
    // The shift binds tighter than the single ampersand, so each side tests one type's bit.
    if (seen & 1u << DATA_SECOND_IMAGE && !(seen & 1u << DATA_IMAGE)) return IO_INVALID_DATA;
    const auto* const rest = reinterpret_cast<const uint8_t*>(mHead.entries + mHead.count);
    const auto* const tableEnd = reinterpret_cast<const uint8_t*>(std::end(mHead.entries));
    if (std::any_of(rest, tableEnd, [](uint8_t byte) { return byte != 0; })) return IO_INVALID_DATA;
    return IO_OK;
}

}  // namespace android
