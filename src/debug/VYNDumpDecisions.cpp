// Initialisations and preview decisions in files below the dump root. A property says whether they are written or take
// the place of live ones; it is read at every call. The folders must exist.

#include "base/VYNJsonFile.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "debug/JsonMembers.h"
#include "model/Names.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <unistd.h>

#include <cstdio>
#include <iterator>
#include <type_traits>
#include <utility>
#include <variant>

namespace android {

namespace {

constexpr int kReplayNumbered = 3, kSearchResults = 4, kOneResult = 5;
constexpr uint32_t kLastNumber = 10000;
constexpr char kCaptureMode[] = "previewdecision_capture_mode";

// The capture manager of the process calls one function at a time, under its lock.
uint32_t dumpIdx = 0;  // of the next decision; its files share the number
bool dumpResultFlag = true;

int dumpMode() { return vynGetDebugPropInt("vendor.kelmar.preview.decision.dump"); }
std::string pathOf(const std::string& name) { return VYNDump::getDumpPath() + ("dump_dir/" + name); }
std::string numbered(const char* name) {
    char number[16];
    snprintf(number, sizeof number, "%.4u_", dumpIdx);
    return number + std::string(name);
}
std::string resultFolder(int mode) { return "result" + std::to_string(mode) + "/"; }

bool exists(const std::string& path) {
    if (access(path.c_str(), R_OK) == 0) return true;
    VYN_LOGE(ALGO_DUMP, "%s is not exist!", path.c_str());
    return false;
}

// ---- the members of a result

using Result = decisionResult_info_t;
using Field = std::variant<int32_t Result::*, bool Result::*, std::string Result::*, KV Result::*,
                           std::vector<std::string> Result::*, int32_t (Result::*)[20], int64_t (Result::*)[20],
                           int32_t (Result::*)[3]>;
#define MEMBER(name) \
    { #name, &Result::name }
const struct {
    const char* name;
    Field field;
} kMembers[] = {
    MEMBER(mVynAlgoFlag),
    MEMBER(mVynBurstAlgoFlag),
    MEMBER(mVynDecisionFeatureType),
    MEMBER(mVynDecisionSceneMode),
    MEMBER(mCameraId),
    MEMBER(mMultiFrameCount),
    MEMBER(mMFSRFrameCount),
    MEMBER(mPreCollectFrameCount),
    MEMBER(mSuperNightScene),
    MEMBER(mTurboRwScene),
    MEMBER(mMetaIndex),
    MEMBER(mThumbnailIndex),
    MEMBER(mNightTotalExpTime),
    MEMBER(mTurboFusionNightTotalExpTime),
    MEMBER(mRequestFormat),
    MEMBER(mVynBracketMode),
    MEMBER(mMasterPipeline),
    MEMBER(mSupportCaptureZoomFeature),
    MEMBER(mCaptureNoNeedMatchMeta),
    MEMBER(mAiShutterEnable),
    MEMBER(mHighDynamicRangeScene),
    MEMBER(mIsNeedFlash),
    MEMBER(mRequestMixedFormat),
    MEMBER(brackeMode),
    MEMBER(decisionSceneMode),
    MEMBER(bokehDecision),
    MEMBER(superNightHdr),
    MEMBER(superNightBlurless),
    MEMBER(superNightMode),
    MEMBER(superNightSuperPhoto),
    MEMBER(mBrightenFrameIndex),
    MEMBER(mHdrExtendtionType),
    MEMBER(mTurboRawShutterWaitTime),
    MEMBER(portraitHDRType),
    MEMBER(resultVector),
    MEMBER(reserveValue),
    MEMBER(mCaptureEVList),
    MEMBER(mCaptureETList),
    MEMBER(mRequestFormatList),
    MEMBER(mRequestSensorModeList),
    MEMBER(mSensorMask),
};
#undef MEMBER

struct Writer {
    json_object* object;
    const char* name;
    void operator()(int32_t value) const { addNoStringValue2Json(object, name, value); }
    void operator()(bool value) const { addString2Json(object, name, value ? "true" : "false"); }
    void operator()(const std::string& value) const { addString2Json(object, name, value); }
    void operator()(const KV& value) const { addMapVector2Json(object, name, value); }
    void operator()(const std::vector<std::string>& value) const { addStringVector2Json(object, name, value); }
    template <class T, size_t N>
    void operator()(const T (&values)[N]) const {
        addArray2Json(object, name, values, N);
    }
};

struct Reader {
    json_object* object;
    const char* name;
    void operator()(int32_t& value) const { getNoStringValueFromJson(object, name, value); }
    void operator()(bool& value) const {
        if (!findMember(object, name)) return;
        const std::string text = getStringFromJson(object, name);
        value = text == "true" || parseNumber<int64_t>(text, 0) != 0;
    }
    void operator()(std::string& value) const {
        if (findMember(object, name)) value = getStringFromJson(object, name);
    }
    void operator()(KV& value) const { getMapVectorFromJson(object, name, value); }
    void operator()(std::vector<std::string>& value) const { getStringVectorFromJson(object, name, value); }
    template <class T, size_t N>
    void operator()(T (&values)[N]) const {
        getArrayFromJson(object, name, values, N);
    }
};

std::string captureModeOf(const Result& result) {
    std::string mode;
    for (const auto& [key, value] : result.resultVector)
        if (key == kCaptureMode) mode = value;
    return mode;
}

}  // namespace

int dumpResultInfoToJson(const std::string& path, const Result& result) {
    const JsonRef object(json_object_new_object());
    addString2Json(object.get(), "capmodeName", captureModeOf(result));
    for (const auto& [name, field] : kMembers)
        std::visit([&, name = name](auto member) { Writer{object.get(), name}(result.*member); }, field);
    if (writeJson(path, object.get()) == 0) return 0;
    VYN_LOGE(ALGO_DUMP, "resultInfo -> json fail !");
    return -1;
}

int replaceResultInfoFromJson(const std::string& path, Result& result) {
    const JsonRef object(vynJsonFromFile(path.c_str()));
    if (!object) {
        VYN_LOGE(ALGO_DUMP, "get resultInfoFromJson:%s fail !", path.c_str());
        return -1;
    }
    const std::string liveMode = captureModeOf(result), mode = getStringFromJson(object.get(), "capmodeName");
    int32_t cameraId = 0;
    getNoStringValueFromJson(object.get(), "mCameraId", cameraId);
    if (mode != liveMode || cameraId != result.mCameraId) {
        VYN_LOGE(ALGO_DUMP, "Skip replace, cameraMode: %s != %s or cameraId: %d != %d", mode.c_str(), liveMode.c_str(),
                 cameraId, result.mCameraId);
        return -2;
    }
    for (const auto& [name, field] : kMembers)
        std::visit([&, name = name](auto member) { Reader{object.get(), name}(result.*member); }, field);
    return 0;
}

// ---- initialisation

int dumpInitParamToJson(const std::string& latest, const std::string& history, const PictralData& data,
                        VYNCapMode mode) {
    const JsonRef object(json_object_new_object());
    addString2Json(object.get(), "capmode", getVYNCapModeString(mode));
    addNoStringValue2Json(object.get(), "cameraId", data.cameraId);
    addMap2Json(object.get(), "vynInitParamData->pParamsHolder",
                data.pParamsHolder ? data.pParamsHolder->getParamsMap() : std::map<std::string, std::string>());
    const std::vector<uint32_t> algos(data.algoFlag.begin(), data.algoFlag.end());
    addArray2Json(object.get(), "algoFlag", algos.data(), algos.size());
    if (writeJson(latest, object.get()) != 0) VYN_LOGE(ALGO_DUMP, "InitParam -> latestJson fail !");
    if (writeJson(history, object.get()) == 0) return 0;
    VYN_LOGE(ALGO_DUMP, "InitParam -> historyJson fail !");
    return -1;
}

int replaceInitParamFromJson(const std::string& path, PictralData& data, VYNCapMode& mode) {
    const JsonRef object(vynJsonFromFile(path.c_str()));
    if (!object) {
        VYN_LOGE(ALGO_DUMP, "%s", vynJsonLastError());
        return -1;
    }
    getNoStringValueFromJson(object.get(), "cameraId", data.cameraId);
    mode = data.capMode = getVYNCapMode(getStringFromJson(object.get(), "capmode"), data.cameraId);
    if (data.pParamsHolder) getMapFromJson(object.get(), "vynInitParamData->pParamsHolder", data.pParamsHolder);
    std::vector<std::string> algos;
    if (!getStringVectorFromJson(object.get(), "algoFlag", algos)) return 0;
    data.algoFlag.clear();
    for (const std::string& algo : algos)
        data.algoFlag.push_back(static_cast<AlgoType>(parseNumber<uint32_t>(algo, 0)));
    return 0;
}

// ---- inputs

int dumpInputInfoToJson(const std::string& path, const KV& params) {
    const JsonRef object(json_object_new_object());
    addMapVector2Json(object.get(), "processParams", params);
    if (writeJson(path, object.get()) == 0) return 0;
    VYN_LOGE(ALGO_DUMP, "inputInfo -> json fail !");
    return -1;
}

int replaceInputInfoFromJson(const std::string& path, KV& params) {
    const JsonRef object(vynJsonFromFile(path.c_str()));
    if (!object) {
        VYN_LOGE(ALGO_DUMP, "%s", vynJsonLastError());
        return -1;
    }
    getMapVectorFromJson(object.get(), "processParams", params);
    return 0;
}

// ---- files

namespace {

// The block of a replay; null when a file is missing or damaged, and the live data then stay.
MetaRef readReplay(const std::string& metadata, const std::string& json) {
    if (!exists(metadata) || !exists(json)) return nullptr;
    return MetaRef(VYNMetadata::readMetafromFile(metadata.c_str()));
}

}  // namespace

int VYNDump::dumpInitParam(PictralData* data, VYNCapMode mode) {
    if (!data) return -1;
    dumpResultFlag = true;
    if (data->staticMetadata) {
        const std::string history = pathOf(numbered("staticMetadata.bin")), latest = pathOf("staticMetadata.bin");
        VYN_LOGI(ALGO_DUMP, "history staticMetadataFile dump path: %s", history.c_str());
        VYNMetadata::dumpMetadata(data->staticMetadata, history.c_str());
        VYN_LOGI(ALGO_DUMP, "latest staticMetadataFile dump path: %s", latest.c_str());
        VYNMetadata::dumpMetadata(data->staticMetadata, latest.c_str());
    }
    const std::string latest = pathOf("initParam.json"), history = pathOf(numbered("initParam.json"));
    VYN_LOGI(ALGO_DUMP, "initParamHistoryFile dump path: %s, initParamLatestFile dump path: %s", history.c_str(),
             latest.c_str());
    return dumpInitParamToJson(latest, history, *data, mode);
}

int VYNDump::replaceInitParam(PictralData* data, VYNCapMode& mode) {
    const int flag = dumpMode();
    VYN_LOGI(ALGO_DUMP, "dumpFlag: %d", flag);
    const auto name = [flag](const char* file) { return pathOf(flag == kReplayNumbered ? numbered(file) : file); };
    const std::string metadata = name("staticMetadata.bin"), json = name("initParam.json");
    MetaRef block = readReplay(metadata, json);
    if (!block) return -3;
    VYN_LOGI(ALGO_DUMP, "load success, staticMetadata %s, InitParam:%s", metadata.c_str(), json.c_str());
    data->staticMetadata = block.release();
    VYN_LOGI(ALGO_DUMP, "after read staticMetadata addr:0x%p", data->staticMetadata);
    replaceInitParamFromJson(json, *data, mode);
    return 0;
}

int VYNDump::dumpInputInfo(const void* metadata, const KV& params) {
    dumpResultFlag = true;
    const std::string block = pathOf(numbered("metadata.bin")), json = pathOf(numbered("inputInfo.json"));
    VYN_LOGI(ALGO_DUMP, "metadata dump path: %s", block.c_str());
    if (metadata) VYNMetadata::dumpMetadata(static_cast<const camera_metadata*>(metadata), block.c_str());
    VYN_LOGI(ALGO_DUMP, "inputInfo dump path: %s", json.c_str());
    return dumpInputInfoToJson(json, params);
}

int VYNDump::replaceInputInfo(const void*& metadata, KV& params) {
    const int flag = dumpMode();
    VYN_LOGI(ALGO_DUMP, "dumpFlag: %d", flag);
    const auto name = [flag](const char* file) { return pathOf(flag == kReplayNumbered ? numbered(file) : file); };
    const std::string json = name("inputInfo.json");
    MetaRef block = readReplay(name("metadata.bin"), json);
    dumpResultFlag = block != nullptr;
    if (!block) return -3;
    metadata = block.release();
    VYN_LOGI(ALGO_DUMP, "after read metadata addr:0x%p", metadata);
    replaceInputInfoFromJson(json, params);
    return 0;
}

int VYNDump::dumpResultInfo(const decisionResult_info_t& result) {
    if (dumpIdx > kLastNumber) dumpIdx = 0;
    int status = 0;
    if (dumpResultFlag) {
        const std::string path = pathOf(resultFolder(dumpMode()) + numbered("resultInfo.json"));
        VYN_LOGI(ALGO_DUMP, "resultInfo dump path: %s", path.c_str());
        status = dumpResultInfoToJson(path, result);
    } else {
        VYN_LOGD(ALGO_DUMP, "skip dump result, dumpIndex:%u", dumpIdx);
    }
    ++dumpIdx;
    return status;
}

// One mode goes through the recorded results until one fits the live one, at most once round.
int VYNDump::replaceResultInfo(decisionResult_info_t& result) {
    const int flag = dumpMode();
    VYN_LOGI(ALGO_DUMP, "dumpFlag: %d", flag);
    const uint32_t start = dumpIdx;
    for (bool isSecondRound = false;; ++dumpIdx) {
        const auto source = [flag] {
            return pathOf(flag == kOneResult ? "resultInfo.json" : resultFolder(1) + numbered("resultInfo.json"));
        };
        std::string path = source();
        if (isSecondRound && dumpIdx >= start) return 0;
        if (access(path.c_str(), R_OK) != 0) {
            VYN_LOGE(ALGO_DUMP, "dumpIdx:%u, %s is not exist!", dumpIdx, path.c_str());
            if (dumpIdx == 0 || flag != kSearchResults) return -3;
            if (isSecondRound) return 0;
            isSecondRound = true;
            dumpIdx = 0;
            path = source();
            VYN_LOGI(ALGO_DUMP, "RESET dumpIdx");
        }
        VYN_LOGI(ALGO_DUMP, "dump path: %s", path.c_str());
        const int status = replaceResultInfoFromJson(path, result);
        if (status == -2 && flag == kSearchResults) continue;
        if (status == 0)
            dumpResultInfoToJson(
                pathOf(resultFolder(flag) + (flag == kOneResult ? "resultInfo.json" : numbered("resultInfo.json"))),
                result);
        ++dumpIdx;
        return 0;
    }
}

}  // namespace android
