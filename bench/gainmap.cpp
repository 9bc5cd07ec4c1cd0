// A 12-megapixel pair's gain map beside reading both images once.

#include "Beside.h"

#include <pictral/companion/quilluhdr.h>

#include <dlfcn.h>

#include <cstdlib>
#include <filesystem>

namespace {

// Times the companion library's gain map generator on one SDR and one HDR image, beside a sum over
// all bytes of both as the least that reading them can cost. The library is loaded at run time,
// and the images are made once before the measurement. Without the library or its function the
// benchmark is skipped.
constexpr uint64_t kWidth = 4000, kHeight = 3000, kStride = 4032;

void GainMapOfAPair(benchmark::State& state) {
    // Two levels up from the program: /out/bench/gainmap leads to /out, and the library is looked
    // for in /out/companions.
    const auto build = std::filesystem::canonical("/proc/self/exe").parent_path().parent_path();
    void* const library = dlopen((build / "companions/libquilluhdr.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    const auto generate = reinterpret_cast<decltype(&generateGainMapExternalAPI2)>(
        library ? dlsym(library, "generateGainMapExternalAPI2") : nullptr);
    if (!generate) return state.SkipWithError("the companion library is missing");

    std::vector<uint8_t> sdr = benchPixels(kStride * kHeight * 3 / 2), hdr = benchPixels(2 * sdr.size());
    UhdrImage nv21, p010;
    nv21.data = sdr.data();
    nv21.chromaData = sdr.data() + kStride * kHeight;
    p010.data = hdr.data();
    // P010 has two bytes per sample, so its chroma starts twice as far in as that of NV21: at
    // 24,192,000 instead of 12,096,000. The strides below are equal because they count samples,
    // not bytes.
    p010.chromaData = hdr.data() + 2 * kStride * kHeight;
    nv21.width = p010.width = kWidth;
    nv21.height = p010.height = kHeight;
    nv21.lumaStride = nv21.chromaStride = p010.lumaStride = p010.chromaStride = kStride;

    runBeside(
        state,
        [&] {
            UhdrAuxData none;
            UhdrMetadata metadata;
            UhdrImage map;
            if (generate(&p010, &nv21, &none, 1, &metadata, &map) != 0) state.SkipWithError("no gain map");
            // The generator hands out new memory for the map on each run; without this the runs
            // would add up.
            free(map.data);
        },
        [&] {
            uint64_t sum = 0;
            for (const auto* image : {&sdr, &hdr}) {
                const auto* const words = reinterpret_cast<const uint64_t*>(image->data());
                for (size_t i = 0; i < image->size() / sizeof(*words); ++i) sum += words[i];
            }
            // Keeps the compiler from dropping a sum that nobody reads.
            benchmark::DoNotOptimize(sum);
        });
}
BENCHMARK(GainMapOfAPair)->Apply(fortyTimes);

}  // namespace

BENCHMARK_MAIN();
