// What a result carries beside its picture: times of the steps, parameters, blocks for the watermark.

#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/Names.h"
#include "overlay/VYNDrawAlgoText.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cstring>
#include <mutex>

namespace android {
namespace {

// ---- times of the pipeline steps: "mfnr_P" processed, "mfnr_P2" is its second part, "mfnr_I" was initialised

// The key of a processing step; "" for other steps.
std::string processingKey(const std::string& step) {
    const size_t mark = step.rfind("_P");
    if (mark == std::string::npos) return "";
    const std::string name = step.substr(0, mark), part = step.substr(mark + 2);
    if (part.empty()) return name;
    return part == "P" ? step : name + "-" + part;
}

void addStepTime(const StepTime& step, int32_t captureStart) {
    if (step.name.empty()) return;
    const auto start = static_cast<int32_t>(step.start), end = static_cast<int32_t>(step.end);
    const auto add = [](const std::string& key, uint32_t ms) {
        gReserveValue.push_back({"cb_timer_" + key, std::to_string(static_cast<int32_t>(ms))});
    };
    if (const std::string key = processingKey(step.name); !key.empty())
        add(key, step.end - step.start);
    else if (step.name.find("_I") != std::string::npos && end > captureStart)
        add(step.name, step.end - static_cast<uint32_t>(std::max(start, captureStart)));
}

// ---- blocks that the client gets byte by byte

class BlockWriter {
public:
    explicit BlockWriter(uint8_t* block) : mAt(block) {}

    void bytes(const void* data, size_t size) {
        if (size > 0) memcpy(mAt, data, size);
        mAt += size;
    }
    template <class T>
    void value(const T& value) {
        bytes(&value, sizeof(value));
    }
    void text(const std::string& text, size_t field) {  // ends with 0 in its field
        memcpy(mAt, text.data(), std::min(text.size(), field - 1));
        mAt += field;
    }

private:
    uint8_t* mAt;
};

uint32_t encodedSize(const WatermarkOverlayElement& element) {
    return element.encoded.pData ? element.encoded.iSize : 0;
}

size_t masterBlockSize(const std::vector<WatermarkOverlayElement>& elements) {
    size_t size = 248;
    for (const WatermarkOverlayElement& element : elements)
        size += element.dataA.size() + element.dataB.size() + encodedSize(element) + 32;
    return size;
}

void writeElement(BlockWriter& out, const WatermarkOverlayElement& element) {
    out.value(element.head);
    out.bytes(element.dataA.data(), element.dataA.size());
    out.value(element.fixed);
    out.value(static_cast<uint32_t>(element.dataB.size()));
    out.bytes(element.dataB.data(), element.dataB.size());
    out.value(encodedSize(element));
    out.bytes(element.encoded.pData, encodedSize(element));
    out.value(element.tail);
}

}  // namespace

void AlgoInterface::appendAlgoTimes4Callback(PictralData* data) {
    if (!data->algoFlag.empty())
        gReserveValue.push_back(
            {"cb_timer_pre_" + VYNDrawAlgoText::capAlgoToShortString(algoTypeToString(data->algoFlag.front())),
             data->param("cb_timer_preprocess")});
    const auto waited = data->param<uint64_t>("cb_timer_proc_queue_wait", 0);
    gReserveValue.push_back({"cb_timer_proc_queue_wait", std::to_string(waited)});
    const auto captureStart = static_cast<int32_t>(data->param<uint64_t>("preprocess_end", 0) + waited);
    std::shared_lock lock(data->recordMutex);
    for (const StepTime& step : data->stepTimes) addStepTime(step, captureStart);
}

void AlgoInterface::addAlgoQrbData(PictralData* data) {
    constexpr struct {
        AlgoType algo;
        const char* key;
    } kTelemetry[] = {{ALGO_TYPE_HYBRIDRAW, "hr_case_id"}, {ALGO_TYPE_FACE_RESTORE, "aigc_flag"}};
    for (const auto& [algo, key] : kTelemetry)
        if (std::find(data->algoFlag.begin(), data->algoFlag.end(), algo) != data->algoFlag.end())
            gReserveValue.push_back({key, std::to_string(data->param(key, -1))});
}

void AlgoInterface::setFbParam(PictralData* data) {
    const camera_metadata* metadata = data->logicMetadata[0];
    const VYNVendorTagMap& tags = vendorTags(data->pVendorTAG);
    FbParam& fb = data->fbParam;
    fb.one = 1.0f;
    fb.captureMode = data->capMode;
    fb.zoomRatio = static_cast<float>(data->param("zoom_ratio", 1.0));
    fb.cameraId = data->cameraId;
    fb.logicCameraId = data->logicCameraId;

    int32_t sensitivity = 0, boost = 100;
    if (!VYNMetadata::getRecord(metadata, ANDROID_SENSOR_SENSITIVITY, &sensitivity, sizeof(sensitivity)))
        VYN_LOGE(ALGO_INTERFACE, "ANDROID_SENSOR_SENSITIVITY is NULL!");
    if (!VYNMetadata::getRecord(metadata, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, &boost, sizeof(boost))) {
        VYN_LOGE(ALGO_INTERFACE, "ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST is NULL!");
        boost = 100;
    }
    fb.sensitivity = static_cast<int32_t>(int64_t{sensitivity} * boost / 100);

    // Values that are missing stay as they were.
    const auto read = [&](const char* name, void* out, size_t size) {
        uint8_t value[sizeof(fb.sensorName)];
        const bool found = VYNMetadata::getRecord(metadata, tags, name, value, size) > 0;
        if (found) memcpy(out, value, size);
        return found;
    };
    if (!read("com.kelmar.pf.colortemperature", &fb.colorTemperature, sizeof(fb.colorTemperature)))
        VYN_LOGE(ALGO_INTERFACE, "com.kelmar.pf.colortemperature is null");
    if (!read("com.kelmar.aec.faceLumaRatio", &fb.faceLumaRatio, sizeof(fb.faceLumaRatio)))
        VYN_LOGE(ALGO_INTERFACE, "aec.faceLumaRatio is NULL!");
    if (!read("com.kelmar.SensorName", fb.sensorName, sizeof(fb.sensorName) - 1))
        VYN_LOGE(ALGO_INTERFACE, "com.kelmar.SensorName is NULL!");
    fb.zero = 0;
    fb.extra = data->fbExtra;
}

void AlgoInterface::setWaterMarkMasterExtenderInfo(callback_data_t* result, PictralData* data, unsigned& total) {
    const WatermarkMasterInfo& info = data->watermarkMaster;
    const auto& elements = data->watermarkOverlayElements;
    const size_t size = masterBlockSize(elements);
    auto* const block = static_cast<uint8_t*>(VYN_MALLOC(size));
    if (!block) {
        VYN_LOGE(ALGO_INTERFACE, "mem alloc watermark master param buffer failed!");
        return;
    }
    memset(block, 0, size);
    BlockWriter out(block);
    out.value(info.head);
    out.text(info.text1, 64);
    out.value(info.value);
    out.text(info.text2, 16);
    out.text(info.text3, 128);
    out.value(static_cast<uint16_t>(elements.size()));
    for (const WatermarkOverlayElement& element : elements) writeElement(out, element);
    out.value(info.tail);

    result->params.push_back({"watermark_master_params_addr", addressText(block)});
    result->params.push_back({"watermark_master_params_size", std::to_string(size)});
    total += size;
}

}  // namespace android
