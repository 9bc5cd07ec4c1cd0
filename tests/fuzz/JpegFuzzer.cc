// Damaged JPEGs of other applications: pixels and EXIF data. Needs the packages clang and libclang-rt-dev. Build and run at
// the project's root:
//   cmake -B build/fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++ -DCMAKE_BUILD_TYPE=RelWithDebInfo
//       -DPICTRAL_SANITIZE=address -DCMAKE_CXX_FLAGS=-fsanitize=fuzzer-no-link
//   cmake --build build/fuzz --target Pictral
//   clang++ -std=gnu++20 -g -O1 -funsigned-char -fsanitize=fuzzer,address,undefined -fno-sanitize=vptr -Iinclude -Isrc
//       -Iplatform/linux/include tests/fuzz/JpegFuzzer.cc -Lbuild/fuzz/lib -lPictral -lplatform
//       -Wl,-rpath,build/fuzz/lib:build/fuzz/companions -o build/fuzz/jpeg_fuzzer
//   build/fuzz/jpeg_fuzzer -close_fd_mask=3 -max_len=2048 tests/data/jpeg

#include "encode/JpegDecode.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace {

// Frame headers may claim any size; filling great pictures with nothing only takes time.
bool claimsMuch(const std::vector<uint8_t>& jpeg) {
    for (size_t i = 0; i + 8 < jpeg.size(); ++i) {
        const uint8_t* at = jpeg.data() + i;
        if (at[0] == 0xff && at[1] >= 0xc0 && at[1] <= 0xcf &&
            (at[5] << 8 | at[6]) * uint64_t(at[7] << 8 | at[8]) > 1 << 18)
            return true;
    }
    return false;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::vector<uint8_t> jpeg(data, data + size);  // of the exact size, for the sanitiser
    getOrientationFromExifRaw(jpeg.data(), static_cast<unsigned>(size));
    if (!claimsMuch(jpeg)) decodeJpeg(jpeg.data(), size);
    return 0;
}
