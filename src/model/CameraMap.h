#pragma once

// Which physical camera took a frame, and what its metadata say of the sensor.

#include <pictral/PictralData.h>

#include <string>
#include <vector>

namespace android {

const VYNVendorTagMap& vendorTags(const VYNVendorTagMap* map);                           // an empty one for null
std::string getSensorName(const camera_metadata* metadata, const VYNVendorTagMap* map);  // "" when absent
camera_metadata* getMetadataAddr(PictralData* data, int i);
bool isPslFrame(PictralData* data, camera_metadata* metadata);
int getQCFAFactor(PictralData* data, int i);
void initUtilsConfig(VYNCapMode mode, VYNParamsHolder* params);
int logic2Physic(camera_metadata* metadata, const VYNVendorTagMap* map, int logicalId, VYNParamsHolder* params,
                 VYNCapMode mode, int masterPipeline, bool unused);
int physic2Logic(int physicalId);
void overrideThermalLevel(std::vector<params_key_value_t>& params, camera_metadata* metadata,
                          const VYNVendorTagMap* map);

}  // namespace android
using android::getMetadataAddr;
using android::getQCFAFactor;
using android::getSensorName;
using android::initUtilsConfig;
using android::isPslFrame;
using android::logic2Physic;
using android::overrideThermalLevel;
using android::physic2Logic;
using android::vendorTags;
