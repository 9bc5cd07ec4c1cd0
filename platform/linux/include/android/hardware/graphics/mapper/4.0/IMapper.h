#pragma once

#include <cutils/native_handle.h>
#include <utils/RefBase.h>

#include <cstdint>
#include <functional>
#include <string>

namespace android::hardware::graphics::mapper::V4_0 {

enum class Error : int32_t { NONE = 0, BAD_BUFFER, NO_RESOURCES };

class IMapper : public virtual RefBase {
public:
    static sp<IMapper> getService(const std::string& name = "default");  // null when the phone has another mapper

    // A handle of the importer's own, as native_handle_t*, until it is freed.
    virtual void importBuffer(const native_handle_t* handle, std::function<void(Error, void* buffer)> done) = 0;
    virtual Error freeBuffer(void* buffer) = 0;
};

}  // namespace android::hardware::graphics::mapper::V4_0
