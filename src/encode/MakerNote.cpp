#include "encode/ExifParts.h"

#include "base/VYNPlatform.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

namespace android {
namespace {

std::string algoNumbers(const PictralData& data) {
    const std::vector<uint32_t> numbers(data.algoFlag.begin(), data.algoFlag.end());
    return VYNParamsHolder::Converter<uint32_t>::convertArray2String(numbers.data(), static_cast<int>(numbers.size()));
}

// How long a deferred job waited for its start and for its end, after what the trigger has to say of itself.
std::string deferredTimes(const PictralData& data) {
    const int trigger = data.param("defer_job_trigger_type", -1);
    if (trigger != 0 && trigger != 1) return "Quick";
    const auto time = [&data](const char* key) { return data.param<int64_t>(key, 0); };
    const int64_t start = time("defer_job_start_process_time");
    const int64_t done = getPresentTime() - time("cb_timer_proc_queue_wait");
    return data.param("defer_job_access_exif_data") + "|" + std::to_string(start - time("tracking_trigger_timestamp")) +
           "|" + std::to_string(done - (start + time("defer_job_load_cost")));
}

}  // namespace

void fillMakerNote(char* buffer, unsigned long size, PictralData* data) {
    if (!data) {
        VYN_LOGE(SW_JPEG, "pParams is NULL");
        return;
    }
    if (!data->pParamsHolder) {
        VYN_LOGE(SW_JPEG, "pParamsHolder is NULL");
        return;
    }
    const auto param = [data](const char* key, int def = 0) { return data->param(key, def); };
    const ExifMetadata metadata = exifMetadata(*data);
    const auto number = [&metadata](const char* tag) { return metadata.get<int32_t>(tag).value_or(-1); };

    const AiSceneOut cameraScene = metadata.get<AiSceneOut>("com.kelmar.ai.scene.q3a").value_or(AiSceneOut());
    const AiSceneOut& scene = data->previewResult.asd.asdResult.aiSceneOut;
    const float gain = metadata.get<float>("com.qti.stats_control.aec_long_gain").value_or(0);
    const auto iso = saturate<uint32_t>(gain * 100 + 0.5f);
    const long long time = metadata.get<int64_t>("com.kelmar.rawhdr.sensor.exposure.time").value_or(0);
    VYN_LOGD(SW_JPEG, "makerNodeParam.isoValue : %d", iso);
    VYN_LOGD(SW_JPEG, "makerNodeParam.expTime : %lld", time);
    const int nightMode = number("com.kelmar.night.shake.state"), nightFlag = number("com.kelmar.supernight.mode");
    const int featureType = number("com.kelmar.vyn.feature.type"), bracketMode = number("com.kelmar.BracketMode");
    VYN_LOGD(SW_JPEG, "makerNodeParam.nightMode : %d", nightMode);
    VYN_LOGD(SW_JPEG, "makerNodeParam.superNightFlag : %d", nightFlag);
    VYN_LOGD(SW_JPEG, "makerNodeParam.featureType : %d", featureType);
    VYN_LOGD(SW_JPEG, "makerNodeParam.bracketMode : %d", bracketMode);

    snprintf(buffer, size,
             R"({"PiFlag":"%d","tmcFlag":"%d","cvtmStatus":"%d","nightFlag":"%d","nightMode": "%d",)"
             R"("asdOut": ["%d"],"vynAsdOut": ["%d"],"vynAsdClsOut": ["%d", "%d"],"iso": "%u","expTime": "%lld",)"
             R"("fType":"%d","bkMode":"%d","aideblur":"%d","aisState":"%d","isOpenAISD": "%d",)"
             R"("hdrFusionFlag": "%d","algo": ["%s"],"filter": "%s:%s","rtbOutputMsg": "%d",)"
             R"("hdrStatusFlag":"%d","lightUpEnable":"%d"})",
             param("pi_enable"), param("sunsetStatus"), param("hybridraw_cvtm_status", -1), nightFlag, nightMode,
             cameraScene.captureScene, scene.captureScene, static_cast<int>(scene.clsResult[0]),
             static_cast<int>(scene.clsResult[1]), iso, time, featureType, bracketMode, param("aideblur_process_state"),
             param("ais_state"), param("aiHd_sdsr_enable"), param("hybridraw_aifusion_flag"),
             algoNumbers(*data).c_str(), data->param("filter_type").c_str(), data->param("blacksoft_type").c_str(),
             data->previewResult.preview.rtbOutputMsg, param("hybridraw_status_flag", -1),
             data->param("hdrtransform_lightup", false));
    VYN_LOGI(SW_JPEG, "maker note: len %d, str %s", static_cast<int>(strlen(buffer)), buffer);
}

std::string getOtherInfoNeedWriteToJpeg(PictralData* data) {
    const std::string algos = algoNumbers(*data);
    VYN_LOGD(SW_JPEG, "capAlgoStr writed to jpeg: %s", algos.c_str());
    std::string text = R"("capAlgo":")" + algos + '"';
    constexpr int kDeferred = 1;
    if (data->param("capture_job_type", -1) == kDeferred) text += R"(,"deferInfo": ")" + deferredTimes(*data) + '"';
    VYN_LOGI(SW_JPEG, "Other info writed in jpeg: %s", text.c_str());
    return text;
}

}  // namespace android
