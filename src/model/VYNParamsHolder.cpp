/*
 * Keeps string pairs in a map that is read and changed only under the holder's mutex. Each call
 * locks for its own duration, so single calls are atomic but a contains() followed by a get() is
 * not. Copying and merging go through getParamsMap(), which returns a snapshot that can be used
 * without the lock.
 */
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>

namespace android {

VYNParamsHolder* VYNParamsHolderImpl::copy() const {
    auto* other = VYN_NEW(VYNParamsHolderImpl);
    other->mParams = getParamsMap();
    other->ownsBlocks = false;
    return other;
}

void VYNParamsHolderImpl::set(const std::string& key, const std::string& text) {
    std::lock_guard lock(mMutex);
    mParams.insert_or_assign(key, text);
}

std::string VYNParamsHolderImpl::get(const std::string& key) const {
    std::lock_guard lock(mMutex);
    const auto found = mParams.find(key);
    return found == mParams.end() ? std::string() : found->second;
}

bool VYNParamsHolderImpl::contains(const std::string& key) const {
    std::lock_guard lock(mMutex);
    return mParams.count(key) != 0;
}

void VYNParamsHolderImpl::remove(const std::string& key) {
    std::lock_guard lock(mMutex);
    mParams.erase(key);
}

void VYNParamsHolderImpl::clear() {
    std::lock_guard lock(mMutex);
    mParams.clear();
}

void VYNParamsHolderImpl::update(const VYNParamsHolder& other) {
    // The snapshot comes before this holder's lock. Two holders updating from each other therefore
    // never wait with one mutex held, and passing a holder to itself does not lock its mutex
    // twice.
    auto params = other.getParamsMap();
    std::lock_guard lock(mMutex);
    params.merge(mParams);  // keeps what it has, so the other's pairs win
    mParams.swap(params);
}

void VYNParamsHolderImpl::addNewParams(const VYNParamsHolder& other) {
    auto params = other.getParamsMap();
    std::lock_guard lock(mMutex);
    // Moves over only the keys missing here: a=1 merged with a=2 and b=3 gives a=1 and b=3.
    mParams.merge(params);
}

std::map<std::string, std::string> VYNParamsHolderImpl::getParamsMap() const {
    std::lock_guard lock(mMutex);
    return mParams;
}

std::string VYNParamsHolderImpl::toString() const {
    std::lock_guard lock(mMutex);
    std::string text;
    for (const auto& [key, value] : mParams) {
        if (!text.empty()) text += ", ";
        text += key + ":" + value;
    }
    return text;
}

}  // namespace android
