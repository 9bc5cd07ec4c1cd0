#pragma once

#include "reference/select/ExposureTags.h"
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

    int choose();  // the slot of the base frame

    // ---- settings, from the capture, its first frame and the sensor's configuration

    struct RefFrameSelectParam {
        bool gDynamicObEnable = false, dynamicEvObEnable = false;  // where black levels come from
        int32_t faceCount = 0, lscRows = 0, inputMode = 0;
        std::string identity;
        float exposureReference = 0;     // the largest EV that stands for a short exposure
        bool isDualExposure = false;     // frames come in pairs, the long exposure first
        int32_t evs[kMaxInputFrames]{};  // in sixths
        const char* version = nullptr;   // the library's
        int32_t fixNums[4]{};            // whose shading table counts: FixNum
        int32_t zslLastFrameIndex = 0;   // of the frames from before the shot
        bool isMotionInputSupported = false;
        int32_t forcedMotionInputMode = -1;
        int32_t deviceOrientation = 0;
        float darkBoostGain[kRecorded]{}, cct[kRecorded]{};
        int32_t flickerMode = 0, livePhotoMode = 0, algMode = 0;

        enum FixNum { ENABLE, OF_USUAL, OF_DARKER, SCENE_MODE };
        int32_t& sceneMode() { return fixNums[SCENE_MODE]; }
    };
    struct CaptureFacts {
        int aisState, burstType, exposureFromApp, globalEv;
        bool isMotion, isMotionBurst, isFlickerBurst, is2Dol, isNight;
        bool isNightTriggerOff, isNightSeOff, canModifyInputMode, isFlashShot;
    };
    struct Faces {
        Faces() = default;
        ~Faces();
        Faces(const Faces&) = delete;
        Faces& operator=(const Faces&) = delete;

        bool ofEachFrame = false;
        GrfFaces each[kRecorded]{}, single{};
    };

    void readSensorSettings();
    int readFlickerMode() const;
    void readShadingSettings();
    CaptureFacts readCaptureFacts() const;
    void decideInputMode();
    int inputModeOfBracket(const CaptureFacts& facts) const;
    int inputModeOfAisState(const CaptureFacts& facts);
    int inputModeOfPortrait(const CaptureFacts& facts) const;
    int algModeOf(const CaptureFacts& facts) const;
    void readFaces();
    void readEvList();
    void readCameraMode();

    // ---- what the library is told of a frame

    void prepareTurboFusionRawInfo(int slot, int input);
    void prepareCapture(int slot);
    int rawFormatOf(int slot) const;
    int sceneModeOf(const FrameTags& frame) const;
    void prepareEachFrameRawInfo(GrfRawInfo& info, int slot);
    void takeOneExposure(GrfRawInfo& info, int slot, const DolExposureInfo& exposures);
    void getTurboShadingTable(GrfRawInfo& info, int defaultSlot, int input);
    void getTurboHdrOb(GrfRawInfo& info, const FrameTags& frame) const;
    static bool isRaw10Buffer(AHardwareBuffer* buffer);
    static const int (&gainPlaces(int rawFormat))[4];  // of red, both greens and blue in the order of the mosaic

    // Lists of the library end before the slots do.
    static int32_t evOf(const GrfRawInfo& info, int i) { return i < kRecorded ? info.ev[i] : 0; }
    static void setEv(GrfRawInfo& info, int i, int32_t ev) {
        if (i < kRecorded) info.ev[i] = ev;
    }

    // ---- the frames on their way to the library

    // A frame that the library reads until it has chosen.
    struct Input {
        int slot;
        BufferRef binned;  // instead of a full-size mosaic
        PlaneLock lock;

        Input(int slot, BufferRef binned, AHardwareBuffer* image)
            : slot(slot), binned(std::move(binned)), lock(image, kLockRead) {}
    };
    struct Published {  // by input
        float sensorGain[kRecorded]{}, ispGain[kRecorded]{}, drcGain[kRecorded]{}, totalGain[kRecorded]{};
        float shutter[kRecorded]{};
        int32_t ev[kRecorded]{};
    };
    void measureExposures();
    void feed();
    void feed(int slot, int input);
    float normalisedGain(int slot, int input) const;
    void publishInputs() const;

    void prepareEngine();
    void setFixedParameters();
    int livePhotoMotion();
    void setFlashList();
    void setLastParameters();
    bool callLibrary();
    void* allocateInfo();

    // ---- what follows from the choice

    bool isFrame(int slot) const { return slot >= 0 && slot < data.frameNum; }
    static int slotOf(const PictralData& data, int input);  // -1 when there is none
    static int inputOf(const PictralData& data, int slot);
    void checkBase();
    void makeQuickResult(BufferRef binned);
    void releaseSlaves();
    void releaseUseless();
    void getCropInfoFromReflib();
    bool isGetCropInfoFromReflib() const;
    bool isRearTR1DOL() const;

    // Also called by the library, while a selection waits for its choice.
    static void turboFusionReferenceR2Y(PictralData& data, int base, BufferRef image, References& out,
                                        rect_info_t* refRect, __tag_rect* crop);
    static int turboFusionNeedChdrDecision(PictralData& data, int base, const int32_t* evs);  // a slot, or -1
    static bool isQuickPictureWanted(const PictralData& data);
    static void publishBase(PictralData& data, int base);
    static long thdrGrfCallback(long progress, long status, void* data);

    // ---- debugging

    void checkTurboInputSelectParamDump(const VynBufferPlanes& planes, int slot, int input);
    void dumpSlave(int slot);
    void dumpYuv(const VYNBufferInfo& frame, int slot, const char* kind, int number);
    void saveParametes(int input, const std::string& path);

    const int featureType = params.get("capture_feature_type", 0);
    const int bracketMode = params.get("decision_bracket_mode", 0);
    const int masterRole = params.get("master_role", 0);
    int masterNum = 0;
    int base = 0;                    // a slot; while the library works, an input
    PictureSize size{}, fullSize{};  // that the engine works with; of the frames
    std::string sensorName{};
    RefFrameSelectParam settings{};
    Faces faces{};
    int cameraMode = 0, cameraState = 2;
    int refFrameDump = 0, yuvDump = 0, turboHdrDump = 0;
    uint64_t releasedBytes = 0;
    size_t toldImages = 0;  // closed ones that the client has heard of

    GrfRawInfo rawInfo{};  // of one frame after the other: what a frame doesn't tell stays
    float exposures[kMaxInputFrames]{}, brightest = 0;
    std::deque<Input> inputs{};
    Published published{};
    int releaseCount = -1, useless[kMaxInputFrames]{};
    long isEnhanced = 0;
};

}  // namespace android
