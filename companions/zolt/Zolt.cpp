// A runtime that runs no networks: it counts the users of its skeleton and hands out memory for tensors.
// ZOLT_PERMANENT=1 in the environment makes the skeleton one that stays loaded.

#include <pictral/companion/zolt.h>

#include <android/log.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace {

// One count for both kinds of loading, atomic because calls may come from several threads.
std::atomic<int> g_users;

// Answers 0, or -1 once there were more unloads than loads. The count is not reset then: after an
// unload at 0 it stays at -1 until the next load.
int changeUsers(const char* what, int by) {
    // The sum is taken from the addition itself, so the number logged and tested belongs to this
    // call even when another thread changes the count.
    const int users = g_users += by;
    __android_log_print(ANDROID_LOG_INFO, "ZOLT", "%s, users of the skeleton: %d", what, users);
    return users >= 0 ? 0 : -1;
}

// The vector fills its bytes with 0 and frees them with the tensor.
struct Tensor : ZOLT::ITensor {
    explicit Tensor(unsigned long bytes) : memory(bytes) {}
    std::vector<unsigned char> memory;
};

}  // namespace

PICTRAL_COMPANION_API int InitSkelNoPermanent() { return changeUsers("load", 1); }
PICTRAL_COMPANION_API int UInitSkelNoPermanent() { return changeUsers("unload", -1); }
// Only the exact text 1 makes this 0; an unset variable or any other text gives 1.
PICTRAL_COMPANION_API int CheckNoPermanentState() {
    const char* permanent = getenv("ZOLT_PERMANENT");
    return !permanent || strcmp(permanent, "1") != 0;
}
// The address of the counter serves as a handle that is not null; UInitSkel clears it again.
PICTRAL_COMPANION_API int InitSkel(void** skel) {
    *skel = &g_users;
    return changeUsers("load for good", 1);
}
PICTRAL_COMPANION_API int UInitSkel(void** skel) {
    *skel = nullptr;
    return changeUsers("unload for good", -1);
}

PICTRAL_COMPANION_API ZOLT::Interpreter* CreateInterpreter() { return new ZOLT::Interpreter; }
// Of all the arguments only the size in bytes matters, here and in the three functions below.
// Nothing here keeps the new tensor.
PICTRAL_COMPANION_API ZOLT::ITensor* CreateInputTensor(void*, unsigned long bytes, int, ZOLT::HalideBackend_t,
                                                       ZOLT::HalideTypeCode_t, void*, int, bool) {
    return new Tensor(bytes);
}
PICTRAL_COMPANION_API ZOLT::ITensor* CreateOutputTensor(void*, unsigned long bytes, int, ZOLT::HalideBackend_t,
                                                        ZOLT::HalideTypeCode_t, void*, int, bool) {
    return new Tensor(bytes);
}
PICTRAL_COMPANION_API ZOLT::ITensor* CreateQuantizationInputTensor(void*, unsigned long bytes, int,
                                                                   ZOLT::HalideBackend_t, ZOLT::HalideTypeCode_t,
                                                                   unsigned long, float, void*, int, bool) {
    return new Tensor(bytes);
}
PICTRAL_COMPANION_API ZOLT::ITensor* CreateQuantizationOutputTensor(void*, unsigned long bytes, int,
                                                                    ZOLT::HalideBackend_t, ZOLT::HalideTypeCode_t,
                                                                    unsigned long, float, void*, int, bool) {
    return new Tensor(bytes);
}
