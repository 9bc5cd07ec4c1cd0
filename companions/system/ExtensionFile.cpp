#include <pictral/companion/quillextfile.h>

#include <cstring>
#include <memory>
#include <string>
#include <string_view>

namespace {

constexpr std::string_view kMagic = "QEXT0001";
constexpr uint32_t kTrailerSize = 16;

void putNumber(std::string& out, uint32_t number) {
    for (int shift = 0; shift < 32; shift += 8) out += static_cast<char>(number >> shift);
}

uint32_t number(const unsigned char* at) {
    return at[0] | at[1] << 8 | at[2] << 16 | static_cast<uint32_t>(at[3]) << 24;
}

struct Block {
    std::string tag, key;
    uint32_t offset = 0, size = 0;
};

// Reads an index, which may be anything: the picture comes from outside.
class IndexReader {
public:
    IndexReader(const unsigned char* begin, const unsigned char* end) : mAt(begin), mEnd(end) {}

    bool next(Block& block) {
        if (!text(block.tag) || !text(block.key) || mEnd - mAt < 8) return false;
        block.offset = number(mAt);
        block.size = number(mAt + 4);
        mAt += 8;
        return true;
    }

private:
    bool text(std::string& out) {
        if (mAt == mEnd || mEnd - mAt - 1 < *mAt) return false;
        out.assign(reinterpret_cast<const char*>(mAt + 1), *mAt);
        mAt += 1 + *mAt;
        return true;
    }

    const unsigned char* mAt;
    const unsigned char* mEnd;
};

}  // namespace

struct QuillExtWriter {
    unsigned char* data;
    uint32_t capacity, pictureLength, position;
    uint32_t blocks = 0;
    std::string tag, index;
    bool ended = false;  // the memory may serve others from now on
};

struct QuillExtFile {
    unsigned char* data = nullptr;
    uint32_t capacity = 0, length = 0;
    bool findMore = false;
    std::unique_ptr<QuillExtWriter> writer;
};

QuillExtFile* quillExtCreate() { return new QuillExtFile; }

void quillExtDestroy(QuillExtFile* file) {
    if (!file) return;
    if (file->writer && !file->writer->ended) quillExtEndWrite(file->writer.get());
    delete file;
}

void quillExtSetFindMore(QuillExtFile* file, bool more) { file->findMore = more; }

int quillExtSetSource(QuillExtFile* file, unsigned char* data, int32_t capacity, int32_t length) {
    if (!data || length < 0 || capacity < length) return -1;
    file->data = data;
    file->capacity = capacity;
    file->length = length;
    return 0;
}

QuillExtWriter* quillExtBeginWrite(QuillExtFile* file) {
    if (!file->data) return nullptr;
    file->writer.reset(new QuillExtWriter{file->data, file->capacity, file->length, file->length, 0, {}, {}});
    return file->writer.get();
}

int quillExtSetTag(QuillExtWriter* writer, const char* tag) {
    if (!tag || strlen(tag) > 255) return -1;
    writer->tag = tag;
    return 0;
}

int quillExtAdd(QuillExtWriter* writer, const char* key, const void* data, uint32_t size) {
    if (writer->ended || !key || strlen(key) > 255 || (!data && size)) return -1;
    std::string entry;
    for (const std::string_view text : {std::string_view(writer->tag), std::string_view(key)}) {
        entry += static_cast<char>(text.size());
        entry += text;
    }
    putNumber(entry, writer->position);
    putNumber(entry, size);
    const uint64_t end = uint64_t{writer->position} + size + writer->index.size() + entry.size() + kTrailerSize;
    if (end > writer->capacity) return -1;
    if (size) memcpy(writer->data + writer->position, data, size);
    writer->position += size;
    writer->index += entry;
    ++writer->blocks;
    return 0;
}

int32_t quillExtEndWrite(QuillExtWriter* writer) {
    writer->ended = true;
    std::string end = writer->index;
    end += kMagic;
    putNumber(end, static_cast<uint32_t>(writer->index.size()));
    putNumber(end, writer->blocks);
    if (writer->position + end.size() > writer->capacity) return static_cast<int32_t>(writer->pictureLength);
    memcpy(writer->data + writer->position, end.data(), end.size());
    return static_cast<int32_t>(writer->position + end.size());
}

void quillExtForEach(QuillExtFile* file, QuillExtVisitor visit, void* context) {
    uint32_t length = file->length;
    while (length >= kTrailerSize) {
        const unsigned char* trailer = file->data + length - kTrailerSize;
        const uint32_t indexSize = number(trailer + 8);
        if (memcmp(trailer, kMagic.data(), kMagic.size()) || indexSize > length - kTrailerSize) return;
        const uint32_t blocksEnd = length - kTrailerSize - indexSize;
        uint32_t first = blocksEnd;
        IndexReader index(trailer - indexSize, trailer);
        for (Block block; index.next(block);) {
            if (block.offset > blocksEnd || block.size > blocksEnd - block.offset) return;
            first = std::min(first, block.offset);
            if (!visit(block.tag.c_str(), block.key.c_str(), file->data + block.offset, block.size, context)) return;
        }
        if (!file->findMore) return;
        length = first;
    }
}

int quillExtFind(QuillExtFile* file, const char* tag, const char* key, const void** data, uint32_t* size) {
    struct Search {
        std::string_view tag, key;
        const void* data = nullptr;
        uint32_t size = 0;
    } search{tag, key};
    quillExtForEach(
        file,
        [](const char* tag, const char* key, const void* data, uint32_t size, void* context) {
            auto& search = *static_cast<Search*>(context);
            if (search.tag != tag || search.key != key) return true;
            search.data = data;
            search.size = size;
            return false;
        },
        &search);
    if (!search.data) return -1;
    *data = search.data;
    *size = search.size;
    return 0;
}
