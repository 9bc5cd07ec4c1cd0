#pragma once

// What the camera and the application say about the crop of a frame, as several crop functions read it. A record in the
// metadata that is too short counts as missing.

#include <pictral/PictralData.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace android {

// A rectangle by its edges, right and bottom exclusive. Sums and differences of 32-bit numbers never wrap in it.
struct CropEdges {
    int64_t left = 0, top = 0, right = 0, bottom = 0;

    int64_t width() const { return right - left; }
    int64_t height() const { return bottom - top; }
    VYNRECT rect() const;  // without what lies left of or above the origin
};
CropEdges edgesOf(const VYNRECT& rect);
CropEdges edgesOf(const RECT& rect);
CropEdges edgesOf(const __tag_rect& rect);

constexpr const char* kCropRegionsTag = "com.qti.cropregions.crop_regions";
struct CropRegions {
    RECT crop, activeArray;

    // Of the sensor's full array, which has the same margin on all sides.
    int64_t fullWidth() const { return activeArray.width + 2 * int64_t{activeArray.left}; }
    int64_t fullHeight() const { return activeArray.height + 2 * int64_t{activeArray.top}; }
};
std::optional<CropRegions> readCropRegions(const camera_metadata* metadata, const VYNVendorTagMap& tags);

// One camera of a capture with several of them.
struct CameraCrop {
    int32_t cameraId, masterCameraId;
    RECT crop, fov, activeArray;
    RECT userCrop;
    RECT snapshotCrop;  // zero where the record has none

    bool isMaster() const { return cameraId == masterCameraId; }
};
struct CameraCrops {
    int32_t frameId;
    int inputs;  // cameras in use; not more than there are
    int32_t shiftX, shiftY;
    size_t bytes;
    std::vector<CameraCrop> cameras;

    const CameraCrop* lastMaster() const;  // of those in use; null for none
    const CameraCrop* firstMaster(size_t most) const;
};
constexpr const char* kOpticalZoomTag = "com.kelmar.InputMetadataOpticalZoomVYN";
constexpr const char* kBokehTag = "com.kelmar.InputMetadataBokehVYN";
constexpr const char* kZoomParamTag = "com.kelmar.vyn.optical.zoom.param";  // without a shift
std::optional<CameraCrops> readCameraCrops(const camera_metadata* metadata, const VYNVendorTagMap& tags,
                                           const char* name);

// Two numbers of a tag, as shifts and sizes have them.
struct IntPair {
    int32_t first, second;
};
std::optional<IntPair> readPair(const camera_metadata* metadata, const VYNVendorTagMap& tags, const char* name);

// Puts a stabilised picture where it lies: beside the middle of the active array, and inside of it.
void centreShifted(CropEdges& crop, const RECT& active, const IntPair& shift, const char* function);

// Takes over the size of the night snapshot when it lies within the given one. False when the tag is missing.
bool readSnapshotSize(const camera_metadata* metadata, const VYNVendorTagMap& tags, PictureSize& size);

// Cuts the crop to the part that the application's composition names; false when it names none.
bool cropToComposition(const PictralData& data, CropEdges& crop);

float zoomRatio(const PictralData& data);  // 1 unless it is above 0

int foundFaces(const PictralData& data);  // that the companion library has found, 10 at most

// The image of an input; all zero for an input without one.
VynBufferDesc inputDesc(const PictralData& data, int index);
camera_metadata* logicMetadataOf(const PictralData& data, int index);

// What a width or height times a ratio of integers gives; 0 for a divisor of 0.
uint32_t scaled(uint32_t value, uint32_t factor, uint32_t divisor);

}  // namespace android
