/*
 * Answers a buffer request for one stream with either the buffers or an error, held in a variant
 * that is read and written by tag.
 */
#pragma once

#include <aidl/android/hardware/camera/device/Stream.h>
#include <aidl/android/hardware/camera/device/StreamBuffer.h>
#include <aidl/android/hardware/camera/device/StreamBufferRequestError.h>

#include <utility>
#include <variant>
#include <vector>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

struct OfflineStreamBufferRet {
    // Buffers, or why there are none.
    class Val {
    public:
        // The order must match the alternatives of mValue, because getTag casts the variant's
        // index: 0 is error, 1 is buffers.
        enum Tag { error, buffers };

        Tag getTag() const { return static_cast<Tag>(mValue.index()); }
        template <Tag tag>
        const auto& get() const {
            // Throws std::bad_variant_access when the other alternative is held, so check getTag
            // first.
            return std::get<tag>(mValue);
        }
        template <Tag tag, class Value>
        void set(Value&& value) {
            mValue.template emplace<tag>(std::forward<Value>(value));
        }

    private:
        using Error = ::aidl::android::hardware::camera::device::StreamBufferRequestError;
        // Starts as an error, so an answer that nobody filled in doesn't pass for an empty list of
        // buffers.
        std::variant<Error, std::vector<::aidl::android::hardware::camera::device::StreamBuffer>> mValue =
            Error::UNKNOWN_ERROR;
    };

    ::aidl::android::hardware::camera::device::Stream stream;
    Val val;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
