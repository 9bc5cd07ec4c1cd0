// Metadata of a captured frame: a look-up by name beside a walk over all entries, and a copy.

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <benchmark/benchmark.h>
#include <system/camera_metadata.h>

#include "standin.h"

#include <string>

namespace {

// Compares ways to read one value from a block of 600 vendor entries: by name through the tag map,
// by id, and by walking the entries until the id turns up. A fourth benchmark copies the whole
// block. Each of them builds its own Frame before its loop starts.
constexpr uint32_t kEntries = 600, kFirst = 0x80000000;

std::string nameOf(uint32_t i) { return "com.kelmar.some.longer.section.tag" + std::to_string(i); }

struct Frame {
    Frame() {
        camera_metadata* made = allocate_camera_metadata(kEntries, kEntries * 8);
        for (uint32_t i = 0; i < kEntries; ++i) {
            // 7919 and 600 have no common divisor, so every tag comes up exactly once: offsets 0,
            // 119, 238 and so on.
            const uint32_t tag = kFirst + i * 7919 % kEntries;  // in no order
            const int64_t value = i;
            // The type has to be known before the entry is added, because adding looks it up by
            // the tag.
            standin::tagTypes({{tag, TYPE_INT64}});
            add_camera_metadata_entry(made, tag, &value, 1);
            // Names follow i and not the shuffled tag; after the loop both cover the same 600 ids.
            tags[nameOf(i)] = kFirst + i;
        }
        // The benchmarks read the library's own copy, so the original can go at once.
        block.reset(VYNMetadata::copyMetadata(made));
        free_camera_metadata(made);
    }
    MetaRef block;
    VYNVendorTagMap tags;
};

void LookUpByName(benchmark::State& state) {
    const Frame frame;
    const std::string name = nameOf(kEntries / 2);
    for (auto _ : state)
        benchmark::DoNotOptimize(VYNMetadata::getValue<int64_t>(frame.block.get(), frame.tags, name.c_str(), 0));
}
BENCHMARK(LookUpByName);

void LookUpById(benchmark::State& state) {
    const Frame frame;
    for (auto _ : state)
        benchmark::DoNotOptimize(VYNMetadata::getValue<int64_t>(frame.block.get(), kFirst + kEntries / 2, 0));
}
BENCHMARK(LookUpById);

void LinearWalk(benchmark::State& state) {
    const Frame frame;
    for (auto _ : state) {
        camera_metadata_ro_entry_t entry{};
        // Ends at the tag, or with an error code once the index is past the last entry. The tag is
        // in the block, so the entry is valid below.
        for (size_t i = 0; get_camera_metadata_ro_entry(frame.block.get(), i, &entry) == 0; ++i)
            if (entry.tag == kFirst + kEntries / 2) break;
        benchmark::DoNotOptimize(*entry.data.i64);
    }
}
BENCHMARK(LinearWalk);

void Copy(benchmark::State& state) {
    const Frame frame;
    // The temporary reference gives the copy back in the same round, so releasing it is part of
    // the time.
    for (auto _ : state) benchmark::DoNotOptimize(MetaRef(VYNMetadata::copyMetadata(frame.block.get())));
}
BENCHMARK(Copy);

}  // namespace

BENCHMARK_MAIN();
