#pragma once

// The bytes of a task file:
//
//   0    2    0xFF 0xD8
//   2    520  GroupHead
//   522       the data of its entries, back to back
//   end  2    0xFF 0xD9, the last two bytes of the file; anything may stand before them
//
// Numbers are little-endian; texts, lists and blocks stand behind their lengths.

#include "storage/JobRecords.h"

#include <pictral/VynBuffer.h>

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

namespace android {

inline constexpr uint8_t kHeadMark[2] = {0xFF, 0xD8}, kTailMark[2] = {0xFF, 0xD9};
constexpr uint32_t kStoredRaw12 = 38;  // the format of raw pixels packed to 12 bits
constexpr uint64_t kDataStart = sizeof(kHeadMark) + sizeof(GroupHead);

// The version that each type of data has; 0 for a type without one.
uint32_t dataVersion(uint32_t type);

// ---- writing

class TaskSink {
public:
    virtual ~TaskSink() = default;
    virtual void write(const void* data, size_t size) = 0;

    template <class T>
    void put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        write(&value, sizeof(value));
    }
    void putList(const KV& list);  // without the addresses that mean nothing to another process
    void putText(const std::string& text);
    // A block behind its 64-bit length; no block counts as length 0. What it holds less than that is zeros: clients'
    // blocks may be shorter than their numbers say.
    void putBlock(const void* block, uint64_t length);
    void putImageInfo(const image_info_t& image);
    void putProcessResult(const ProcessDataResult& result);
    void putSloganElement(const slogan_info_t& element);
    void putSlogan(const slogan_info_v& watermark);
    void putDepthMap(const depth_map_data& depth);
};

// Measures what another sink would get.
class SizeSink : public TaskSink {
public:
    void write(const void*, size_t size) override { total += size; }
    uint64_t total = 0;
};

// Memory that is large enough; each call moves the cursor behind what it wrote.
class CursorSink : public TaskSink {
public:
    explicit CursorSink(char*& cursor) : mCursor(cursor) {}
    void write(const void* data, size_t size) override;

private:
    char*& mCursor;
};

struct Block {
    uint64_t length;
    const void* data;
};
inline void linearKV(char*& cursor, const KV& list) { CursorSink(cursor).putList(list); }
inline void linearPDR(char*& cursor, const ProcessDataResult& result) { CursorSink(cursor).putProcessResult(result); }
inline void linearSLOComponent(char*& cursor, const slogan_info_t& element) {
    CursorSink(cursor).putSloganElement(element);
}
inline void linearSLO(char*& cursor, const slogan_info_v& watermark) { CursorSink(cursor).putSlogan(watermark); }
inline void linearDepth(char*& cursor, const depth_map_data& depth) { CursorSink(cursor).putDepthMap(depth); }
inline void linearBLO(char*& cursor, const Block& block) { CursorSink(cursor).putBlock(block.data, block.length); }

// A file, written in large pieces whose way to the disk starts at once. Small writes are collected.
class FileSink : public TaskSink {
public:
    // direct: the file was opened with O_DIRECT and gets a length in whole pages, at least `length`.
    FileSink(int fd, bool direct, uint64_t length);
    void write(const void* data, size_t size) override;
    bool finish();  // the last bytes; false when any of all bytes could not be written

private:
    void send(const void* data, size_t size);
    void flush();

    const int mFd;
    const bool mDirect;
    const size_t mCapacity;                             // of the piece
    const std::unique_ptr<uint8_t, NativeFree> mPiece;  // null: nothing can be written
    size_t mUsed = 0;
    uint64_t mSent = 0;
    bool mGood;
};

// Writes a file that has its final name only when its bytes are on the disk; until then it stands under its name and
// ".tmp", of which nothing is left after a failure. Gives what failed, with errno set, or null.
const char* writeWholeFile(const std::string& path, int flags, const std::function<bool(int fd)>& write);

// The table and the data of one task.
class TaskEncoder {
public:
    using Encode = std::function<void(TaskSink&)>;
    void add(TaskDataType type, Encode encode);
    uint64_t size() const;             // of the file without filler
    void write(TaskSink& sink) const;  // without the tail mark

private:
    GroupHead mHead{};
    std::vector<Encode> mData;
};

// ---- reading

// One entry of a task file. Nothing is read beyond its end or allocated beyond its size. After the first failure every
// read gives zeros and nothing else happens, so that a record may be read to its end before anybody asks.
class TaskSource {
public:
    TaskSource(FILE* file, uint64_t offset, uint64_t size);
    // Memory that this process wrote, which is trusted; each call moves the cursor behind what it read.
    explicit TaskSource(char*& cursor) : mFile(nullptr), mCursor(&cursor), mLeft(INT64_MAX) {}

    bool read(void* out, uint64_t size);
    void skip(uint64_t size);
    template <class T>
    T get() {
        static_assert(std::is_trivially_copyable_v<T>);
        T value{};
        read(&value, sizeof(value));
        return value;
    }
    std::string getText(uint64_t length);
    void getList(KV& list);         // appends, without stale addresses
    void* getBlock(uint64_t size);  // traced; null for size 0
    void* getBlockWithLength() { return getBlock(get<uint64_t>()); }
    camera_metadata* getMetadata();  // all that is left, checked
    void getImageInfo(image_info_t& image);
    void getProcessResult(ProcessDataResult& result);
    slogan_info_t getSloganElement();
    void getSlogan(slogan_info_v& watermark);
    void getDepthMap(depth_map_data& depth);

    void fail(IOResultType why);  // the first reason stays
    IOResultType state() const { return mState; }
    bool good() const { return mState == IO_OK; }
    uint64_t left() const { return mLeft; }
    FILE* file() const { return mFile; }
    void wasRead(uint64_t size) { mLeft -= size; }  // by somebody else, from the file

private:
    FILE* const mFile;
    char** const mCursor = nullptr;  // in place of a file
    uint64_t mLeft;
    IOResultType mState = IO_OK;
};

inline void delineKV(char*& cursor, KV* list) { TaskSource(cursor).getList(*list); }
inline void delinePDR(char*& cursor, ProcessDataResult* result) { TaskSource(cursor).getProcessResult(*result); }
inline void delineSLO(char*& cursor, slogan_info_t* element) { *element = TaskSource(cursor).getSloganElement(); }
inline void delineBLO(char*& cursor, Block* block) {  // whose data are the caller's
    TaskSource source(cursor);
    block->length = source.get<uint64_t>();
    block->data = source.getBlock(block->length);
}

// The last call failed for want of descriptors or memory, or since the disk could not be read: that says nothing
// against the files.
bool isOutOfResources();

// A task file with a sound table: every entry lies inside the file.
class TaskFile {
public:
    explicit TaskFile(const char* path);
    // IO_OK; else what is wrong, and the table is empty.
    IOResultType state() const { return mState; }
    const GroupHead& head() const { return mHead; }
    TaskSource source(const GroupHead::Entry& entry) const { return {mFile.get(), entry.offset, entry.size}; }
    FILE* file() const { return mFile.get(); }
    uint64_t size() const { return mSize; }

private:
    struct Close {
        void operator()(FILE* file) const { fclose(file); }
    };
    IOResultType readTable();

    std::unique_ptr<FILE, Close> mFile;
    uint64_t mSize = 0;
    GroupHead mHead{};
    IOResultType mState;
};

}  // namespace android
