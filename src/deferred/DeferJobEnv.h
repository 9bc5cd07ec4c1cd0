#pragma once

#include <pictral/VYNRecords.h>
#include <pictral/VynBuffer.h>

#include <list>
#include <memory>
#include <mutex>

namespace android {

class VYNCaptureManager;

// The initialisations behind deferred jobs: what the client sent last, which goes along with each recorded job, and the
// algorithms that the capture manager keeps for replays.
class DeferJobEnv {
public:
    // The client's initialisation with static metadata of its own.
    struct ClientInit {
        init_info info;  // vendorTags: those of the first initialisation
        MetaRef staticMetadata;
    };

    explicit DeferJobEnv(VYNCaptureManager* manager) : mpCaptureManager(manager), mClientInit(new ClientInit) {}

    void keep(const init_info& info);
    std::shared_ptr<const ClientInit> clientInit();
    void saveInitParams(const KV& params);  // the manager is initialised for them
    void dropInitParams();

    // Before a replay: initialises the manager for the scene unless it is. -1 without a manager.
    int initDeferJobEnv(const KV& params, const KV& vendorTags, camera_metadata* staticMetadata);
    // After it. The manager gives the algorithms up some seconds later, unless another job comes.
    void deinitDeferJobEnv();
    bool isInited();

    // The candidate asks for nothing that the reference has otherwise.
    static bool isSameSence(const KV& reference, const KV& candidate);

private:
    VYNCaptureManager* const mpCaptureManager;
    void deinitLocked();

    std::mutex mInitMutex;  // over the other members; the manager locks it, too, when it empties a list below
    std::shared_ptr<const ClientInit> mClientInit;
    KV mvInitInfo;               // of the client's initialisations, the newest first
    std::list<KV> mvDJInitInfo;  // one for each scene that was initialised for jobs; empty once its algorithms are gone
    bool mIsInited = false;      // the last of them has not been given up yet
};

}  // namespace android
using android::DeferJobEnv;
