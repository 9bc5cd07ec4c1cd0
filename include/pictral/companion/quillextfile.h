#pragma once

// Entries of libquillextfile.so: tagged data blocks behind a picture, in the picture's own buffer.
//
// Layout: picture, blocks, index, trailer. Index: for each block the tag and the key (each a length byte and that many
// characters), then offset from the picture's start and size as 32-bit numbers. Trailer, 16 bytes: "QEXT0001", length
// of the index, number of blocks. All numbers are little-endian. Viewers ignore what follows the picture.

#include <pictral/Export.h>

#include <cstdint>

struct QuillExtFile;
struct QuillExtWriter;

PICTRAL_COMPANION_API QuillExtFile* quillExtCreate();
PICTRAL_COMPANION_API void quillExtDestroy(QuillExtFile* file);  // also ends an unfinished write
// When reading: also look into the containers that an earlier writer left in front of the last one.
PICTRAL_COMPANION_API void quillExtSetFindMore(QuillExtFile* file, bool more);
// 0, or -1 for an impossible length. The memory stays the caller's and must outlive the container.
PICTRAL_COMPANION_API int quillExtSetSource(QuillExtFile* file, unsigned char* data, int32_t capacity, int32_t length);

PICTRAL_COMPANION_API QuillExtWriter* quillExtBeginWrite(QuillExtFile* file);       // null without a source
PICTRAL_COMPANION_API int quillExtSetTag(QuillExtWriter* writer, const char* tag);  // for the blocks that follow
// 0, or -1 when the block does not fit; it is then left out. A null block of size 0 is stored as an empty one.
PICTRAL_COMPANION_API int quillExtAdd(QuillExtWriter* writer, const char* key, const void* data, uint32_t size);
PICTRAL_COMPANION_API int32_t quillExtEndWrite(QuillExtWriter* writer);  // end position, at least the picture's length

// 0 and the block, which lies in the source's memory; -1 when there is none.
PICTRAL_COMPANION_API int quillExtFind(QuillExtFile* file, const char* tag, const char* key, const void** data,
                                       uint32_t* size);

// Calls visit for every block until it gives false.
using QuillExtVisitor = bool (*)(const char* tag, const char* key, const void* data, uint32_t size, void* context);
PICTRAL_COMPANION_API void quillExtForEach(QuillExtFile* file, QuillExtVisitor visit, void* context);
