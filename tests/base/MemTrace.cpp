/*
 * Exercises the tracing allocator and compares its running total of bytes with what is still
 * allocated. The allocation macros record each block by address, and the tests also call the steps
 * below them directly: insert or delete a record, then raise or lower the total. The switch and
 * the total are static, so they carry over from one test to the next within a process.
 */
#include <pictral/VYNMemTrace.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

// The sanitisers' heaps answer as the real one does.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }
extern "C" const char* __tsan_default_options() { return "allocator_may_return_null=1"; }

namespace {

struct Base {
    virtual ~Base() = default;
    int number = 0;
};
struct Derived : Base {
    explicit Derived(int n) { number = n; }
    char more[100]{};
};

// Takes plain blocks, an aligned one and an object, and gives them all back. The sizes grow with
// the round: in round 0 each plain block has 1 byte, in round 199 the largest has 1 + 15 * 199 =
// 2986.
void use(int round) {
    void* blocks[16];
    for (int i = 0; i < 16; ++i) blocks[i] = VYN_MALLOC(1 + i * round);
    void* aligned = VYNMemTrace::Native::posix_memalign(64, 1000, "MemTrace.cpp", 1);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(aligned) % 64, 0u);
    auto* object = VYN_NEW(Derived, round);
    EXPECT_EQ(object->number, round);
    VYN_DELETE(object);
    EXPECT_EQ(object, nullptr);
    VYN_FREE(aligned);
    for (void* block : blocks) VYN_FREE(block);
}

TEST(MemTrace, TotalsReturnToTheStart) {
    // Tracing starts by this property, so it has to be set before memTraceInit().
    standin::property("vendor.kelmar.camera.debug.memtrace.enable", "1");
    VYNMemTrace::memTraceInit();
    // Stays allocated while four threads take and free blocks. The total must come back to exactly
    // 1234, so it counts the requested bytes and loses no update.
    void* kept = VYN_MALLOC(1234);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([] {
            for (int round = 0; round < 200; ++round) use(round);
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 1234u);
    VYN_FREE(kept);
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);
}

TEST(MemTrace, RecordsAreReplacedAndUnknownOnesReported) {
    std::atomic<int> errors{0};
    standin::logTo([&](int, const char*, const char* text) {
        errors += std::string(text).find("not in map!") != std::string::npos;
    });
    VYNMemTrace::s_dumpEnable = true;
    int place;
    // The second record for the same address replaces the first: the total ends at 30, not at 40.
    for (const size_t size : {10, 30}) VYNMemTrace::nativeMemAdd(VYNMemTrace::mapInsert(&place, size, "a.cpp", 1));
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 30u);
    EXPECT_EQ(VYNMemTrace::mapDelete(&place, "a.cpp", 2), 30u);
    EXPECT_EQ(errors, 0);
    EXPECT_EQ(VYNMemTrace::mapDelete(&place, "a.cpp", 3), 0u);
    EXPECT_EQ(errors, 1);
    // More than is recorded: the total stops at 0 instead of wrapping around to a huge unsigned
    // number.
    VYNMemTrace::nativeMemDec(1000);
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);
    standin::logTo(nullptr);
}

TEST(MemTrace, RefusesSizesOfNothingAndBeyondMemory) {
    for (const bool tracing : {false, true}) {
        VYNMemTrace::s_dumpEnable = tracing;
        // The second size is far more than an address space offers, so the heap refuses it. Such
        // failures must leave no bytes in the total.
        for (const size_t size : {size_t{0}, SIZE_MAX / 4}) {
            EXPECT_EQ(VYN_MALLOC(size), nullptr) << size;
            EXPECT_EQ(VYNMemTrace::Native::posix_memalign(64, size, "a.cpp", 1), nullptr) << size;
        }
        EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);
    }
}

TEST(MemTrace, ChangesNothingWhileOff) {
    use(3);
    int place;
    EXPECT_EQ(VYNMemTrace::mapInsert(&place, 10, "a.cpp", 1), 0u);
    EXPECT_EQ(VYNMemTrace::mapDelete(&place, "a.cpp", 1), 0u);
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);

    // Taken while tracing is off and freed while it is on, so no record exists for it. Freeing it,
    // a block of plain malloc or a null pointer must not change the total.
    void* early = VYN_MALLOC(10);
    VYNMemTrace::s_dumpEnable = true;
    VYN_FREE(early);
    VYN_FREE(malloc(10));
    VYN_FREE(nullptr);
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);
}

}  // namespace
