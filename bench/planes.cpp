// What it costs to reach the pixels of a hardware buffer.

#include <pictral/VynBuffer.h>

#include <benchmark/benchmark.h>

namespace {

void LockAndUnlock(benchmark::State& state) {
    AHardwareBuffer* made = nullptr;
    if (camVynBufferAllocate(4000, 3000, static_cast<uint32_t>(state.range(0)), &made, 0x33, nullptr) != 0) {
        state.SkipWithError("no buffer");
        return;
    }
    const BufferRef buffer(made);
    for (auto _ : state) {
        const PlaneLock lock(made, kLockReadWrite);
        benchmark::DoNotOptimize(lock.planes.planes[1].data);
    }
}
BENCHMARK(LockAndUnlock)->Arg(17)->Arg(54)->Arg(32);

}  // namespace

BENCHMARK_MAIN();
