// Initialisations that a client gave ahead of its captures.

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>

#include "client/ClientState.h"

#include <map>
#include <mutex>

namespace android {
namespace {

std::mutex g_mutex;                      // over the list
// The address of an entry serves as its handle. Whoever erases it from the map owns the object and
// has to release it.
std::map<InitParamters*, bool> g_saved;  // false: abandoned
constexpr uint32_t kSavedCaptureInit = 1;

void release(InitParamters* saved) {
    VYN_FREE(saved->staticMetadata);
    VYN_DELETE(saved);
}

}  // namespace

// The metadata is copied, so the caller keeps its own. The entry is listed only once it is filled,
// as run may look for it from then on.
InitParamters* SavedInits::add(const KV& params, const KV& vendorTags, camera_metadata* staticMetadata) {
    InitParamters* saved = VYN_NEW(InitParamters);
    saved->type = kSavedCaptureInit;
    saved->staticMetadata = staticMetadata ? VYNMetadata::copyMetadata(staticMetadata) : nullptr;
    saved->params = params;
    saved->vendorTags = vendorTags;
    std::lock_guard lock(g_mutex);
    g_saved[saved] = true;
    return saved;
}

void SavedInits::remove(InitParamters* saved) {
    {
        std::lock_guard lock(g_mutex);
        // An unknown or already used handle ends here without being dereferenced, which keeps a
        // second removal from freeing twice.
        if (g_saved.erase(saved) == 0) return;
    }
    release(saved);
}

void SavedInits::abandonAll() {
    std::lock_guard lock(g_mutex);
    // Entries stay listed, so that a later run or remove still frees them.
    for (auto& [saved, wanted] : g_saved) wanted = false;
}

void SavedInits::run(const KV& notice) {
    auto* saved = reinterpret_cast<InitParamters*>(VYNParamsHolder::get<long>(notice, "init_parameters"));
    bool wanted;
    {
        std::lock_guard lock(g_mutex);
        const auto entry = g_saved.find(saved);
        if (entry == g_saved.end()) return;
        wanted = entry->second;
        g_saved.erase(entry);
    }
    // An abandoned entry skips the initialisation but is released all the same.
    if (wanted) {
        const std::shared_lock use(g_managerUse);  // the client may destroy the capture side meanwhile
        camVynInit(nullptr, saved->params, saved->vendorTags, saved->staticMetadata);
    }
    release(saved);
}

}  // namespace android
