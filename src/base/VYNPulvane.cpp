#include <pictral/VYNPulvane.h>

#include "base/VYNLibrary.h"

#include <pictral/companion/quillboostclient.h>

namespace android {
namespace {

struct BoostClient {
    decltype(&quillBoostStart) start = nullptr;
    decltype(&quillBoostStop) stop = nullptr;
    bool complete = false;

    BoostClient() {
        void* library = vynOpenClient("libquillboostclient.so");
        complete =
            library && vynFindEntry(library, "quillBoostStart", start) && vynFindEntry(library, "quillBoostStop", stop);
    }
};

const BoostClient& boostClient() {
    static const BoostClient client;
    return client;
}

}  // namespace

VYNPulvane::VYNPulvane(const char* tag) : mTag(tag ? tag : "") {}

VYNPulvane::~VYNPulvane() = default;

int64_t VYNPulvane::boost(const char* action, int32_t timeoutMs) {
    const BoostClient& client = boostClient();
    return client.complete && action ? client.start(mTag.c_str(), action, timeoutMs) : -1;
}

void VYNPulvane::cancel(int64_t handle) {
    const BoostClient& client = boostClient();
    if (client.complete && handle != -1) client.stop(handle);
}

}  // namespace android
