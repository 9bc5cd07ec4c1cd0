#pragma once

#include <android/binder_auto_utils.h>

#include <memory>
#include <utility>

namespace ndk {

// Objects that calls reach from outside. They are shared between whoever serves and whoever calls them.
class SharedRefBase : public std::enable_shared_from_this<SharedRefBase> {
public:
    virtual ~SharedRefBase() = default;
    template <class T, class... Args>
    static std::shared_ptr<T> make(Args&&... args) {
        return std::make_shared<T>(std::forward<Args>(args)...);
    }
};

class ICInterface : public SharedRefBase {
public:
    SpAIBinder asBinder();  // a new binder, which holds the object
};

}  // namespace ndk
