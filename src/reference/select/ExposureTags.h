#pragma once

// How a frame was exposed, from its metadata.

#include <pictral/VYNMetadata.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <type_traits>

namespace android {

// The two exposures of a sensor that takes them together, under "com.kelmar.DolExposureInfo". Times in ns.
struct DolExposureInfo {
    float sensorGain, middleSensorGain, shortSensorGain;
    float ispGain, middleIspGain, shortIspGain;
    uint64_t exposureTime, middleExposureTime, shortExposureTime;

    float ratio() const;  // of the long exposure to the short one; 1 when one of them is not known
    std::string toString() const;
};
static_assert(sizeof(DolExposureInfo) == 48 && offsetof(DolExposureInfo, exposureTime) == 24);

// How a library is told that a frame was exposed.
struct FrameExposure {
    float sensorGain, ispGain, shutterMs, drcGain;
    int32_t ev;

    // The metadata of a pair tell both of its exposures. Which one a frame has: in a burst with a picture of each frame
    // its own kind says it, else its place and its EV.
    void takeByKind(const DolExposureInfo& pair, int hdrType);
    void takeByPlace(const DolExposureInfo& pair, bool isLong, bool isShortWhenDarker);

private:
    void takeLong(const DolExposureInfo& pair);
    void takeShort(const DolExposureInfo& pair);
};

struct FrameTags {
    const camera_metadata* metadata;
    const VYNVendorTagMap& tags;

    // The first number of a tag, which has a name or, as a standard one, a number. Nothing when the tag is missing.
    template <class T, class Tag>
    std::optional<T> find(Tag tag) const {
        T value;
        size_t bytes;
        if constexpr (std::is_convertible_v<Tag, uint32_t>)
            bytes = VYNMetadata::getRecord(metadata, tag, &value, sizeof(value));
        else
            bytes = VYNMetadata::getRecord(metadata, tags, tag, &value, sizeof(value));
        return bytes == sizeof(value) ? std::optional(value) : std::nullopt;
    }
    std::optional<float> sensorGain() const;
    std::optional<float> ispGain() const;
    std::optional<float> shutterMs() const;
    std::optional<int> luxIndex() const;
    float evZeroGain() const;            // 1 when the tag is missing, as is the next one
    float drcGain(int faceCount) const;  // frames with faces are made brighter
    std::optional<DolExposureInfo> dolExposure() const;
};

}  // namespace android
using android::DolExposureInfo;
using android::FrameExposure;
using android::FrameTags;
