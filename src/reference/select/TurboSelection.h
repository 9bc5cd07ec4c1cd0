#pragma once

#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/companion/arcsoft_turbo_hdr_grf.h>

#include <deque>
#include <string>

namespace android {

// The choice among the frames of a turbo-fusion burst. Slots count all frames of the capture, inputs only those of the
// master camera, which the library gets.
struct VYNRefFrameSelector::TurboSelection {
    static constexpr int kRecorded = 20;  // inputs for which records and published lists have room

    VYNRefFrameSelector& selector;
    PictralData& data;
    References& out;
    rect_info_t* const crop;  // of the quick result; may be null
    TurboFusionLibrary& library = selector.mTFGRFOps;
    VYNParamsHolder& params = *data.pParamsHolder;

    const int featureType = params.get("capture_feature_type", 0);
    const int bracketMode = params.get("decision_bracket_mode", 0);
    const int masterRole = params.get("master_role", 0);
    int masterNum = 0;
    int base = 0;
    int imageWidth = 0, imageHeight = 0;  // that the engine works with
    uint64_t releasedBytes = 0;

    // ---- settings, from the capture, its first frame and its sensor's configuration
    struct RefFrameSelectParam {
        int32_t gDynamicObEnable = 0, dynamicEvObEnable = 0;  // where black levels come from
        int32_t faceCount = 0, lscRows = 0, inputMode = 0;
        std::string identity;
        float exposureReference = 0;
        bool isDualExposure = false;                                 // frames come in pairs, the long exposure first
        int32_t evs[kMaxInputFrames]{};                              // in sixths
        const char* version = nullptr;                               // the library's
        int32_t fixNumEnable = 0, ev0FixNum = 0, evMinusFixNum = 0;  // whose shading table counts
        int32_t sceneMode = 0, zslLastFrameIndex = 0;
        bool isMotionInputSupported = false;
        int32_t forcedMotionInputMode = -1;
        int32_t deviceOrientation = 0;
        float darkBoostGain[kRecorded]{}, cct[kRecorded]{};
        int32_t flickerMode = 0, livePhotoMode = 0, algMode = 0;
        bool isFlickerSupported = false;
    };
    RefFrameSelectParam settings;
    std::string sensorName;
    bool isFlashShot = false, isNight = false, hasFixedGain = false, hasFacesOfEachFrame = false;
    int cameraMode = 0, cameraState = 2;
    int dumpMode = 0, yuvDumpMode = 0, debugDumpMode = 0;
    GrfRawInfo rawInfo{};

    int choose();

    void readSensorSettings();
    void readFlickerMode();
    void readCaptureSettings();
    int inputModeOfBracket() const;
    int inputModeOfAisState(int inputMode);
    void adjustInputModeOfPortrait();
    void readEvList();
    void readCameraMode();

    // ---- what the library is told of a frame
    void prepareTurboFusionRawInfo(int slot, int input);
    void prepareEachFrameRawInfo(GrfRawInfo& info, int slot);
    void getTurboShadingTable(GrfRawInfo& info, int defaultSlot, int input);
    void getTurboHdrOb(GrfRawInfo& info, const camera_metadata* frame);
    static bool isRaw10Buffer(AHardwareBuffer* buffer);

    // ---- the quick result; also called by the library's callback, while a selection waits for it
    static void turboFusionReferenceR2Y(PictralData& data, int base, BufferRef image, References& out,
                                        rect_info_t* refRect, __tag_rect* crop);
    static int turboFusionNeedChdrDecision(PictralData& data, int base);  // the slot of the darker frame, or -1
    static long thdrGrfCallback(long progress, long status, void* data);

    void getCropInfoFromReflib();
    bool isGetCropInfoFromReflib() const;
    bool isRearTR1DOL() const;

    void checkTurboInputSelectParamDump(const VynBufferPlanes& planes, int slot, const GrfRawInfo& info, int input);
    void saveParametes(const GrfRawInfo& info, int input, const std::string& path);
};

}  // namespace android
