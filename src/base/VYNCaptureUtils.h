#pragma once

// Small functions that several rooms ask of a capture's record, names and metadata.

#include <pictral/PictralData.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

// names and numbers
std::string algoTypeToString(AlgoType type);  // "vyn_algo_none" for a number without a name
AlgoType algoStringToType(const std::string& name);
AlgoType algoStrToEnum(const std::string& name);  // the same, and logs an unknown name
std::vector<AlgoType> algoListStringToAlgoTypeVec(const std::string& names);
std::string subAlgoType2String(SubAlgoType type);
SubAlgoType subAlgoName2Type(const std::string& name);
std::string processType2String(int type);
std::string funcType2String(AlgoFuncType type);
std::string dataType2String(DataType type);
VYNCapMode getVYNCapMode(const std::string& name, int variant);  // variant 1: the front camera's mode of that name
std::string getVYNCapModeString(VYNCapMode mode);
int nodeNameToIdx(const std::string& name);
std::string pipelineIdxToString(int index);
int pipelineStringToIdx(const std::string& name);
void getDumpAlgoList(std::vector<std::string>& out, int kind);
std::string getRoleStr(int role);
std::string generateBufName(int width, int height, int format, const std::string& name);

// what a capture is
bool isParallelMode(VYNCapMode mode);
// Identities count from 1; calls and captures without one go with any.
constexpr bool isSameCapture(int64_t a, int64_t b) { return a < 1 || b < 1 || a == b; }
bool isAlgoEnabled(PictralData* data, AlgoType type);
bool isAlgoEnabled(const std::string& list, AlgoType type);
bool is2DolCapture(int featureType);
bool isPortrait3xFallback(VYNParamsHolder* params);
bool isPortrait6xFallback(VYNParamsHolder* params);
int getCropType(PictralData* data);

// formats and exposures
DataType getDataType(uint32_t format);
EVType getEVType(int64_t ev);
int64_t getEVValue(PictralData* data);
int getEvStep(const void* metadata);
float adjustEvValue(float value);
void adjustEvValue(VYNParamsHolder* params);

// metadata and cameras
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
void convertAsdResult(const ASDPipelineResultOld& from, ASDPipelineResult& to);

// images
int getImageBufferDesc(PictralData* data, VynBufferDesc& desc, int i);
void updateToRealBufSize(PictralData* data, VynBufferDesc& desc);
void updateToRealBufSize(PictralData* data, int& width, int& height);
int doYuvCrop(AHardwareBuffer** image, const VYNRECT& rect);
bool mapPixels(RawImage& image);  // for reading and writing, until its record releases it
// A client's block may be shorter than its numbers say: the rest of the copy is zeros. Null for null and no size.
void* copyTracedBlock(const void* source, int64_t size);
void copySloganComponent(const slogan_info_t& src, slogan_info_t& dst);  // copies of all three blocks
void releaseSloganBlocks(slogan_info_v& watermark);                      // frees them and empties the description

}  // namespace android
using android::adjustEvValue;
using android::algoListStringToAlgoTypeVec;
using android::algoStringToType;
using android::algoStrToEnum;
using android::algoTypeToString;
using android::convertAsdResult;
using android::copySloganComponent;
using android::copyTracedBlock;
using android::dataType2String;
using android::doYuvCrop;
using android::funcType2String;
using android::generateBufName;
using android::getCropType;
using android::getDataType;
using android::getDumpAlgoList;
using android::getEvStep;
using android::getEVType;
using android::getEVValue;
using android::getImageBufferDesc;
using android::getMetadataAddr;
using android::getQCFAFactor;
using android::getRoleStr;
using android::getSensorName;
using android::getVYNCapMode;
using android::getVYNCapModeString;
using android::initUtilsConfig;
using android::is2DolCapture;
using android::isAlgoEnabled;
using android::isParallelMode;
using android::isPortrait3xFallback;
using android::isPortrait6xFallback;
using android::isPslFrame;
using android::logic2Physic;
using android::mapPixels;
using android::nodeNameToIdx;
using android::overrideThermalLevel;
using android::physic2Logic;
using android::pipelineIdxToString;
using android::pipelineStringToIdx;
using android::processType2String;
using android::releaseSloganBlocks;
using android::subAlgoName2Type;
using android::subAlgoType2String;
using android::updateToRealBufSize;
using android::vendorTags;
