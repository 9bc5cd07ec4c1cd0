// Which physical camera took a frame, and what its metadata say of the sensor.

#include "model/CameraMap.h"
#include "base/VYNJsonParser.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

namespace android {
namespace {

// Means no camera in the results of the lookups, and in logic2Physic also a master pipeline that
// the caller does not know.
constexpr int kNone = -1;

struct CameraMap {
    std::mutex mutex;             // over physical
    std::map<int, int> physical;  // by logical id; filled on first use
};

CameraMap& cameraMap() {
    static auto* map = new CameraMap;
    return *map;
}

// The configuration is a flat list of logical and physical ids in turn: 0, 2, 1, 3 maps 0 to 2 and
// 1 to 3. A last number without a partner is dropped, and a repeated logical id takes its last
// pair. An empty list maps the ids 0 to 63 to themselves.
std::map<int, int> readCameraMap() {
    constexpr int kIdentityCameras = 64;
    std::map<int, int> physical;
    const auto pairs = VYNJsonParser::getInts("com.kelmar.vyn.parse.logic2physic", "");
    for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
        physical[pairs[i]] = pairs[i + 1];
        VYN_LOGI(LOGIC, "parseLogic2PhysicMap[%d]: %d", pairs[i], pairs[i + 1]);
    }
    for (int id = 0; pairs.empty() && id < kIdentityCameras; ++id) physical[id] = id;
    return physical;
}

// Runs the search under the mutex, so that initUtilsConfig cannot replace the map in the middle of
// it. The search must not call searchCameraMap again, as std::mutex is not recursive.
template <class Search>
int searchCameraMap(Search search) {
    CameraMap& map = cameraMap();
    std::lock_guard lock(map.mutex);
    if (map.physical.empty()) map.physical = readCameraMap();
    return search(map.physical);
}

int cameraOfPipeline(int masterPipeline) {
    // Indexed by the pipeline number, so pipeline 0 gives camera 2 and pipeline 1 gives camera 0.
    constexpr int cameras[] = {2, 0, 3, 4};
    return masterPipeline >= 0 && masterPipeline < 4 ? cameras[masterPipeline] : kNone;
}

// The configuration lists the sensors in the order of the physical cameras.
int cameraOfSensor(const std::string& sensor) {
    // An empty name could otherwise match an empty entry of the list.
    if (sensor.empty()) return kNone;
    const auto sensors = VYNJsonParser::getTexts("com.kelmar.vyn.turbohdr.sensorName", "");
    const auto found = std::find(sensors.begin(), sensors.end(), sensor);
    // The position is the camera id: the third sensor in the list belongs to camera 2.
    return found == sensors.end() ? kNone : static_cast<int>(found - sensors.begin());
}

}  // namespace

// Lets callers pass a null map on as a reference. The shared empty map is not freed, so the
// reference cannot dangle.
const VYNVendorTagMap& vendorTags(const VYNVendorTagMap* map) {
    static const auto* none = new VYNVendorTagMap;
    return map ? *map : *none;
}

std::string getSensorName(const camera_metadata* metadata, const VYNVendorTagMap* map) {
    // Zeroed, and the last byte is not offered to getRecord, so the text is terminated even when a
    // record fills all 31 bytes.
    char name[32] = {};
    VYNMetadata::getRecord(metadata, vendorTags(map), "com.kelmar.SensorName", name, sizeof(name) - 1);
    return name;
}

camera_metadata* getMetadataAddr(PictralData* data, int i) {
    if (!data || i < 0 || i >= kMaxInputFrames) return nullptr;
    // Only portrait captures prefer the physical camera's metadata, and they fall back to the
    // logical one for a frame without it. The result may still be null.
    const bool ofCamera = data->capMode == CAP_MODE_PORTRAIT && data->physicMetadata[i];
    return ofCamera ? data->physicMetadata[i] : data->logicMetadata[i];
}

bool isPslFrame(PictralData* data, camera_metadata* metadata) {
    return data && VYNMetadata::getValue<int32_t>(metadata, vendorTags(data->pVendorTAG),
                                                  "com.kelmar.feature.frame.type", 0) == 1;
}

int getQCFAFactor(PictralData* data, int i) {
    constexpr int kQuadBayer = 2;
    const std::string sensor = data ? getSensorName(getMetadataAddr(data, i), data->pVendorTAG) : "";
    // Without a sensor name there is nothing to look up in the overrides, so the factor is 2, the
    // same default as for a sensor without an entry.
    if (sensor.empty()) return kQuadBayer;
    return VYNJsonParser::getJsonValue<int>("com.kelmar.qcfafactor.override", kQuadBayer, sensor);
}

void initUtilsConfig(VYNCapMode, VYNParamsHolder*) {
    // Read before the lock is taken, so that searches in other threads wait only for the move and
    // not for the parsing.
    std::map<int, int> physical = readCameraMap();
    CameraMap& map = cameraMap();
    std::lock_guard lock(map.mutex);
    map.physical = std::move(physical);
}

int logic2Physic(camera_metadata* metadata, const VYNVendorTagMap* map, int logicalId, VYNParamsHolder*, VYNCapMode,
                 int masterPipeline, bool) {
    // The sources are tried from the most to the least specific: the caller's pipeline, the one in
    // the metadata, the sensor name, then the configured map. A pipeline outside 0 to 3 falls
    // through to the sensor name. When everything fails the logical id is returned unchanged, so
    // the result is not kNone unless the id or the map says so.
    if (masterPipeline == kNone)
        masterPipeline = VYNMetadata::getValue<int32_t>(metadata, vendorTags(map),
                                                        "com.kelmar.vyn.sat.snapshot.master.pipeline", kNone);
    if (const int id = cameraOfPipeline(masterPipeline); id != kNone) return id;
    if (const int id = cameraOfSensor(getSensorName(metadata, map)); id != kNone) return id;
    return searchCameraMap([logicalId](const auto& physical) {
        const auto found = physical.find(logicalId);
        return found == physical.end() ? logicalId : found->second;
    });
}

int physic2Logic(int physicalId) {
    return searchCameraMap([physicalId](const auto& physical) {
        // The map is ordered, so the lowest logical id wins where several share a camera: with 0
        // and 2 both mapped to 3, asking for 3 gives 0. Unlike logic2Physic, an unknown id gives
        // kNone.
        for (const auto& [logical, camera] : physical)
            if (camera == physicalId) return logical;
        return kNone;
    });
}

void overrideThermalLevel(std::vector<params_key_value_t>& params, camera_metadata* metadata,
                          const VYNVendorTagMap* map) {
    int32_t level = 0;
    // A missing or shorter record leaves the caller's parameters as they were.
    if (VYNMetadata::getRecord(metadata, vendorTags(map), "com.kelmar.thermal.level", &level, sizeof(level)) !=
        sizeof(level))
        return;
    const auto isLevel = [](const auto& pair) { return pair.key == "thermal_level"; };
    // Adds an empty pair when the key is missing, so that the set below has one to fill.
    if (std::none_of(params.begin(), params.end(), isLevel)) params.push_back({"thermal_level", ""});
    VYNParamsHolder::set(params, "thermal_level", level);
}

}  // namespace android
