#pragma once

#include <cstdint>

struct jpeg_compress_struct;

namespace android {

// A colour profile as the program has it: numbers in the machine's order, byte arrays in the profile's. A signature is
// the number that its four characters make when the first is the highest.
struct VYNIccData {
    struct Tag {
        uint32_t signature, offset, size;
    };
    static constexpr uint32_t kTags = 10;

    uint32_t size, preferredCmm, version, deviceClass, colorSpace, connectionSpace;
    uint8_t created[12];
    uint32_t fileSignature, platform, flags, manufacturer, model;
    uint8_t attributes[8];
    uint32_t renderingIntent;
    uint8_t illuminant[12];
    uint32_t creator;
    uint8_t id[16], reserved[28];
    uint32_t tagCount;
    Tag tags[kTags];
    uint8_t tagData[296];
};
static_assert(sizeof(VYNIccData) == 548);

extern const VYNIccData kDisplayP3Profile;

// Between jpeg_start_compress and the first row. The table of the tags becomes that of the profile above.
int writeICCProfile(jpeg_compress_struct* cinfo, VYNIccData* profile);

}  // namespace android
using android::kDisplayP3Profile;
using android::VYNIccData;
using android::writeICCProfile;
