// Damaged pictures and gain maps that are to become one file, and images of any size. Needs the packages clang and
// libclang-rt-dev. Build and run at the project's root, after `cmake --preset dev`:
//   clang++ -std=gnu++20 -g -O1 -funsigned-char -fsanitize=fuzzer,address,undefined -Iinclude -Icompanions
//       tests/fuzz/GainMapFuzzer.cc companions/ultrahdr/*.cpp -ljpeg -o build/gain_map_fuzzer
//   build/gain_map_fuzzer -close_fd_mask=3 -max_len=4096 tests/data/gainmap

#include <pictral/companion/quilluhdr.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <vector>

#ifndef UHDR_ENTRY
#define UHDR_ENTRY(name) name
#endif

namespace {

using Bytes = std::vector<uint8_t>;  // of the exact size, for the sanitiser

UhdrCompressedImage streamOf(Bytes& bytes) {
    return {bytes.data(), static_cast<int32_t>(bytes.size()), static_cast<int32_t>(bytes.size()), 0};
}

// What was joined once can be joined again, in exactly the room that it takes.
void join(Bytes picture, Bytes map, float boost) {
    UhdrMetadata metadata{"1.0", boost, 1, 1, 0, 0, 1, boost, boost};
    UhdrCompressedImage first = streamOf(picture), second = streamOf(map);
    Bytes room(picture.size() + map.size() + 4096);
    UhdrCompressedImage out = streamOf(room);
    if (UHDR_ENTRY(encodeJPEGRExternalAPI4)(&first, &second, &metadata, &out) != 0) return;
    if (out.length < 4 || out.length > out.maxLength) abort();
    Bytes exact(out.length), joined(room.begin(), room.begin() + out.length);
    UhdrCompressedImage tight = streamOf(exact);
    if (UHDR_ENTRY(encodeJPEGRExternalAPI4)(&first, &second, &metadata, &tight) != 0 || exact != joined) abort();
    --tight.maxLength;
    if (UHDR_ENTRY(encodeJPEGRExternalAPI4)(&first, &second, &metadata, &tight) == 0) abort();
    first = streamOf(joined);
    Bytes again(joined.size() + map.size() + 4096);
    out = streamOf(again);
    if (UHDR_ENTRY(encodeJPEGRExternalAPI4)(&first, &second, &metadata, &out) != 0) abort();
}

// The gain map of two small images with the given pixels, joined to a JPEG.
void make(Bytes jpeg, const Bytes& pixels, int width, int height) {
    const size_t luma = size_t(width) * height, chroma = size_t((width + 1) & ~1) * ((height + 1) / 2);
    Bytes sdr(luma + chroma), hdr(2 * sdr.size());
    for (size_t i = 0; i < hdr.size() && !pixels.empty(); ++i) hdr[i] = sdr[i / 2] = pixels[i % pixels.size()];
    UhdrImage nv21, p010;
    nv21.data = sdr.data();
    nv21.chromaData = sdr.data() + luma;
    p010.data = hdr.data();
    p010.chromaData = hdr.data() + 2 * luma;
    nv21.width = p010.width = width;
    nv21.height = p010.height = height;
    UhdrCompressedImage picture = streamOf(jpeg);
    UhdrInfo info{90, width, 0};
    Bytes room(jpeg.size() + 8192);
    UhdrCompressedImage out = streamOf(room);
    UHDR_ENTRY(encodeJPEGRExternalAPI2)(&p010, &nv21, &picture, &info, 0, &out);
}

}  // namespace

// The first three bytes say how long the first JPEG is, and what is done.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 3) return 0;
    const size_t length = std::min<size_t>(data[0] | data[1] << 8, size - 3);
    const Bytes first(data + 3, data + 3 + length), second(data + 3 + length, data + size);
    if (data[2] & 0x80)
        make(first, second, 1 + data[2] % 11, 1 + data[2] % 13);
    else
        join(first, second, 1.5f + data[2]);
    return 0;
}
