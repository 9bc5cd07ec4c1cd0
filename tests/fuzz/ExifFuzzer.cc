// Damaged JPEGs whose EXIF data is replaced or extended. Build and run as in JpegFuzzer.cc, with -lexif behind -lplatform
// and the corpus in tests/data/exif.

#include "encode/JpegExif.h"

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

namespace {

// What stands behind the head of the first scan; nothing in a JPEG that ends before.
std::vector<uint8_t> pictureOf(const std::vector<uint8_t>& bytes) {
    unsigned exifSize = 0;
    JPEGData jpeg;
    jpeg_data_load_data_and_get_app1_size(&jpeg, bytes.data(), bytes.size(), &exifSize);
    return jpeg.picture;
}

void expect(bool condition) {
    if (!condition) abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::vector<uint8_t> before(data, data + size);  // of the exact size, for the sanitiser
    const std::vector<uint8_t> picture = pictureOf(before);

    // An orientation, in the room that it asks for.
    int exifSize = 0;
    getSrcImageExifLen(exifSize, 90);
    std::vector<uint8_t> turned = before;
    turned.resize(size + exifSize + 4);
    unsigned length = size;
    writeSrcImageExif(turned.data(), &length, 90);
    expect(length <= turned.size());
    turned.resize(length);
    expect(pictureOf(turned) == picture);

    // New values in the EXIF data that is there, with debug data and without room for anything more.
    unsigned oldExifSize = 0;
    const std::unique_ptr<JPEGData> jpeg(
        jpeg_data_new_from_data_and_get_app1_size(before.data(), before.size(), &oldExifSize));
    VYNExifData exif;
    exif.debugData = const_cast<uint8_t*>(data);
    exif.debugDataSize = size;
    if (jpeg->exif()) writeExifData(jpeg->exif(), &exif, false);
    for (const size_t room : {size_t{0}, size, size + 3000}) {
        std::vector<uint8_t> after(room);
        unsigned char* to = after.data();
        length = 0;
        jpeg_data_save(jpeg.get(), &to, &length, &exif, room, STATUS_DEBUG_INSERT, room ? oldExifSize : 0);
        expect(length <= room);
        after.resize(length);
        expect(length == 0 || pictureOf(after) == picture);
    }
    return 0;
}
