/*
 * Cuts the middle out of a raw input when both the operation mode and the configuration ask for
 * it, then brings slot, dataspace and metadata into line with the smaller image.
 */
#include "image/RawInput.h"

#include "base/VYNJsonParser.h"

#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <utility>

namespace android {
namespace {

constexpr int kOperationModeDefault = 0x8011, kOperationModeCropped = 0x8030;
constexpr float kRawCrop = 0.5f;

}  // namespace

AHardwareBuffer* cropRawInput(const PictralData& data, VYNBufferInfo& slot, camera_metadata* logicMetadata,
                              camera_metadata* physicMetadata) {
    if (data.param("operation_mode", kOperationModeDefault) != kOperationModeCropped ||
        !VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.raw.input.crop.support", false, ""))
        return nullptr;
    void* made = nullptr;
    CropedInfo info;
    // Nothing has been changed up to here, so a failed cut leaves slot and metadata as they were.
    if (VYNFormatConverter::cropRaw(slot.imageBuffer, kRawCrop, &made, &info, nullptr) != 0 || !made) return nullptr;
    AHardwareBuffer* const whole = std::exchange(slot.imageBuffer, static_cast<AHardwareBuffer*>(made));
    slot.cropInfo = info;
    int dataspace = 0;
    // The new buffer gets the old one's dataspace when that can be read.
    if (camVynBufferGetDataspace(whole, &dataspace) == 0) camVynBufferSetDataspace(slot.imageBuffer, dataspace);
    // The same ratio as for the pixels, or faces and shading would no longer match the picture.
    for (camera_metadata* metadata : {logicMetadata, physicMetadata})
        if (metadata && data.pVendorTAG) VYNFormatConverter::cropMetadata(metadata, *data.pVendorTAG, kRawCrop);
    return whole;
}

}  // namespace android
