/*
 * Turns the crop data of metadata records and application parameters into plain structures that
 * crops can be computed with. A record that is too short gives an empty optional or false, so
 * callers can fall back to another source. CropEdges carries a crop through shifts, centring and
 * composition in 64-bit edges, and rect() brings it back to unsigned 32-bit numbers at the end.
 * Nothing is kept between calls.
 */
#include "image/CropTags.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace android {
namespace {

// Where the cameras stand in a record: distances of their fields from the record's start, for the first of them.
struct CameraLayout {
    // The stride leads from one camera's fields to the next one's. activeArray has to be the
    // furthest field apart from snapshotCrop, because its end decides whether a camera is
    // complete.
    size_t stride, cameraId, masterCameraId, userCrop, crop, fov, activeArray;
    size_t snapshotCrop;  // 0: none
    int most;             // cameras
};
constexpr CameraLayout kCameraRecord{13896, 20, 24, 28, 44, 76, 176, 396, 8};
constexpr CameraLayout kZoomParam{136, 12, 20, 24, 40, 56, 92, 0, 255};

// Copies the bytes, since a position in a byte vector need not be aligned for T. The caller checks
// that the whole value lies within the record.
template <class T>
T fieldAt(const std::vector<uint8_t>& record, size_t offset) {
    T value;
    memcpy(&value, &record[offset], sizeof(value));
    return value;
}

uint32_t length32(int64_t length) { return uint32_t(std::clamp<int64_t>(length, 0, UINT32_MAX)); }

}  // namespace

// The length is measured from the clamped start, so edges of -10 and 90 give a start of 0 and a
// length of 90. Edges in the wrong order give a length of 0.
VYNRECT CropEdges::rect() const {
    const uint32_t x = length32(left), y = length32(top);
    return {x, y, length32(right - x), length32(bottom - y)};
}

// Widened before the sum, as left plus width can exceed 32 bits.
CropEdges edgesOf(const VYNRECT& rect) {
    return {rect.left, rect.top, int64_t{rect.left} + rect.width, int64_t{rect.top} + rect.height};
}
CropEdges edgesOf(const RECT& rect) {
    return {rect.left, rect.top, int64_t{rect.left} + rect.width, int64_t{rect.top} + rect.height};
}
CropEdges edgesOf(const __tag_rect& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

std::optional<CropRegions> readCropRegions(const camera_metadata* metadata, const VYNVendorTagMap& tags) {
    // Four rectangles in a row, of which the second is the crop and the fourth the active array.
    RECT words[4];
    if (VYNMetadata::getRecord(metadata, tags, kCropRegionsTag, words, sizeof(words)) < sizeof(words)) return {};
    return CropRegions{words[1], words[3]};
}

const CameraCrop* CameraCrops::lastMaster() const {
    for (int i = inputs; i-- > 0;)
        if (cameras[i].isMaster()) return &cameras[i];
    return nullptr;
}

// Looks at the first cameras of the record whether they are in use or not, unlike lastMaster.
const CameraCrop* CameraCrops::firstMaster(size_t most) const {
    for (size_t i = 0; i < std::min(most, cameras.size()); ++i)
        if (cameras[i].isMaster()) return &cameras[i];
    return nullptr;
}

std::optional<CameraCrops> readCameraCrops(const camera_metadata* metadata, const VYNVendorTagMap& tags,
                                           const char* name) {
    // Compared by content, so the caller need not pass the constant itself. Names other than the
    // zoom parameter's get the large layout.
    const CameraLayout& layout = std::string_view(name) == kZoomParamTag ? kZoomParam : kCameraRecord;
    const size_t lastField = layout.activeArray + sizeof(RECT);
    std::vector<uint8_t> record(layout.most * layout.stride + lastField);
    const size_t bytes = VYNMetadata::getRecord(metadata, tags, name, record.data(), record.size());
    // The head takes 16 bytes: the frame, the number of inputs and the two shifts.
    if (bytes < 4 * sizeof(int32_t)) return {};

    // In the zoom parameter the first cameraId lies at 12, where shiftY is read, so the shifts
    // mean nothing for that tag.
    CameraCrops crops{fieldAt<int32_t>(record, 0),  0,     fieldAt<int32_t>(record, 8),
                      fieldAt<int32_t>(record, 12), bytes, {}};
    // A camera counts when its active array has arrived whole. 14000 bytes of the large layout
    // hold one camera, as a second would need 13896 + 192.
    for (size_t at = 0; at + lastField <= bytes; at += layout.stride) {
        const size_t snapshot = at + layout.snapshotCrop;
        // The snapshot crop lies behind the active array, so the last camera of a short record can
        // be there without it.
        const bool hasSnapshot = layout.snapshotCrop != 0 && snapshot + sizeof(RECT) <= bytes;
        crops.cameras.push_back(
            {fieldAt<int32_t>(record, at + layout.cameraId), fieldAt<int32_t>(record, at + layout.masterCameraId),
             fieldAt<RECT>(record, at + layout.crop), fieldAt<RECT>(record, at + layout.fov),
             fieldAt<RECT>(record, at + layout.activeArray), fieldAt<RECT>(record, at + layout.userCrop),
             hasSnapshot ? fieldAt<RECT>(record, snapshot) : RECT{}});
    }
    // The number in use is a single byte of the record. The bound lets callers index cameras by
    // anything below inputs.
    crops.inputs = std::min<int>(record[4], int(crops.cameras.size()));
    return crops;
}

std::optional<IntPair> readPair(const camera_metadata* metadata, const VYNVendorTagMap& tags, const char* name) {
    IntPair pair;
    if (VYNMetadata::getRecord(metadata, tags, name, &pair, sizeof(pair)) < sizeof(pair)) return {};
    return pair;
}

// Keeps the crop's size and drops its position. A length of 3000 in an array of 4000 with a shift
// of 100 goes from 600 to 3600; a shift of 800 is held at 1000, the last start that fits.
void centreShifted(CropEdges& crop, const RECT& active, const IntPair& shift, const char* function) {
    auto place = [](int64_t& start, int64_t& end, int32_t whole, int32_t by) {
        const int64_t length = end - start, room = whole - length;
        // A crop longer than the array has negative room and starts at 0.
        start = std::max<int64_t>(0, std::min(room, by + room / 2));
        end = start + length;
    };
    const int width = int(crop.width()), height = int(crop.height());
    place(crop.left, crop.right, active.width, shift.first);
    place(crop.top, crop.bottom, active.height, shift.second);
    VYN_LOG_AS(INFO, ALGO_ISPDEVICE, function,
               "adjust cropRegion with shift: [%d, %d], cropRegion after adjust: [%d, %d, %d, %d], activeArray: [%d, "
               "%d], pipepineCropRegion: [%d, %d]",
               shift.first, shift.second, int(crop.left), int(crop.top), width, height, active.width, active.height,
               width, height);
}

bool readSnapshotSize(const camera_metadata* metadata, const VYNVendorTagMap& tags, PictureSize& size) {
    const auto found = readPair(metadata, tags, "com.kelmar.ainight.snapshot.size");
    // Values below 1 are sorted out before the conversion to unsigned. A size too large in one
    // direction is ignored in both, yet the tag counts as found.
    if (found && found->first >= 1 && found->second >= 1 && uint32_t(found->first) <= size.width &&
        uint32_t(found->second) <= size.height)
        size = {uint32_t(found->first), uint32_t(found->second)};
    return found.has_value();
}

bool cropToComposition(const PictralData& data, CropEdges& crop) {
    auto ratio = [&](const char* side) {
        return data.param<float>("composition_crop_" + std::string(side) + "_ratio", 0.0f);
    };
    auto cut = [](int64_t& start, int64_t& end, float first, float second) {
        // Written as a negation so that NaN is refused too. A refused axis keeps its edges.
        if (!(first >= 0 && first < second && second <= 1)) return;
        const auto length = float(end - start);
        // The end comes first, as it needs the old start: 100 to 1100 with 0.25 and 0.75 becomes
        // 350 to 850.
        end = start + int64_t(second * length);
        start += int64_t(first * length);
    };
    const float left = ratio("left"), top = ratio("top"), right = ratio("right"), bottom = ratio("bottom");
    // Absent parameters read as 0, so four zeros stand for no composition.
    if (left == 0 && top == 0 && right == 0 && bottom == 0) return false;
    cut(crop.left, crop.right, left, right);
    cut(crop.top, crop.bottom, top, bottom);
    return true;
}

float zoomRatio(const PictralData& data) {
    const auto ratio = float(data.param<double>("zoom_ratio", 1.0));
    // NaN fails the comparison as well and gives 1.
    return ratio > 0 ? ratio : 1;
}

VynBufferDesc inputDesc(const PictralData& data, int index) {
    VynBufferDesc desc;
    if (index >= 0 && index < kMaxInputFrames) camVynBufferDesc(data.vynInputBuff[index].imageBuffer, &desc);
    return desc;
}

camera_metadata* logicMetadataOf(const PictralData& data, int index) {
    return index >= 0 && index < kMaxInputFrames ? data.logicMetadata[index] : nullptr;
}

uint32_t scaled(uint32_t value, uint32_t factor, uint32_t divisor) {
    return uint32_t(std::min<uint64_t>(divOrZero<uint64_t>(uint64_t{value} * factor, divisor), UINT32_MAX));
}

}  // namespace android
