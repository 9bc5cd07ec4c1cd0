/*
 * Scales the face rectangles of the first frame's metadata from the sensor's active area to the
 * pixels of the given luma plane.
 */
#include "algos/Faces.h"

#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>

namespace algos {

// The camera tells the faces in places of its sensor.
std::vector<Face> facesOf(const PictralData& record, const Plane& luma) {
    void* places = nullptr;
    size_t count = 0;
    int32_t sensor[4];  // left, top, width, height
    // Without the sensor's size the image's own takes its place, and the rectangles are only
    // clamped.
    if (VYNMetadata::getRecord(record.staticMetadata, ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, sensor, sizeof(sensor)) !=
        sizeof(sensor)) {
        sensor[2] = luma.width;
        sensor[3] = luma.height;
    }
    // Without faces the pointer stays null, and the list is empty.
    VYNMetadata::getMetadata(record.logicMetadata[0], ANDROID_STATISTICS_FACE_RECTANGLES, &places, &count);
    std::vector<Face> faces;
    const auto* place = static_cast<const int32_t*>(places);
    // In 64 bits the product can't overflow: 2000 of 4000 in a width of 1000 gives 500.
    const auto scaled = [](int64_t value, int length, int32_t of) {
        return static_cast<int>(std::clamp<int64_t>(value * length / std::max(of, 1), 0, length));
    };
    // Four numbers make a face; an incomplete group at the end is left out.
    for (size_t i = 0; place && i + 4 <= count; i += 4)
        faces.push_back({scaled(place[i], luma.width, sensor[2]), scaled(place[i + 1], luma.height, sensor[3]),
                         scaled(place[i + 2], luma.width, sensor[2]), scaled(place[i + 3], luma.height, sensor[3])});
    return faces;
}

}  // namespace algos
