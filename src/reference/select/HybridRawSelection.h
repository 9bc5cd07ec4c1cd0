#pragma once

#include "reference/select/ExposureTags.h"
#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/HalInputMultiObjects.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/companion/quillhybridraw.h>

#include <cstring>
#include <deque>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

namespace android {

// The choice among the frames of a hybrid-raw burst. Slots count all frames of the capture; the libraries count those
// of the master camera only.
struct VYNRefFrameSelector::HybridRawSelection {
    VYNRefFrameSelector& selector;
    PictralData& data;
    References& out;
    rect_info_t* const crop;  // of the quick result; may be null
    VYNParamsHolder& params = *data.pParamsHolder;
    const int featureType = params.get("capture_feature_type", 0);

    // Set by a search for those that describe the frames to its library.
    bool isHR2Dol = false;            // frames come in pairs, the long exposure first
    bool isProfMode = false;          // a mode with brackets of its own
    PictureSize defaultAspectSize{};  // that a sensor has for its quad crop; 0 x 0: none

    int32_t evList[kMaxInputFrames]{};  // by slot, as the application decided
    int masterNum = 0;
    uint64_t releasedBytes = 0;
    bool tellsTuningOfLastFrame = false;  // the last frame has tags that the base frame needs
    const char* entryName = "pClarityEvaluateRawPickFrame";  // of the library that is asked, for the log

    // The evaluated frames in their order, in which the libraries count them. They stay locked until one is chosen.
    std::vector<int> slots{};
    std::deque<PlaneLock> locks{};

    // What a search finds.
    std::vector<RECT> rects{};           // one for each evaluated frame, in their order
    float sharpness[kMaxInputFrames]{};  // by slot
    int32_t evs[kMaxInputFrames]{};      // by slot, as the library got them
    float bestSharpness = 0;

    int choose();

    // ---- searches; each gives the slot of the base frame, or -1
    int getHRRefPickFrameV3();
    int getHRRefPickFrame();
    int getHRRefRawCrop();

    static int prepareImage(const VynBufferPlanes* planes, HrImageRef* image);
    static int hybridrawGetHardwareBufferInfo(void* hardwareBuffer, HrBufferInfo& info);
    void lastFrameMetaCopyToBaseFrame(int baseIndex);
    void hybridrawReleaseUselessBuffer(int base, int depthFrame, const HrPickOutput& found);

    // ---- what the libraries are told of a frame; 0, or -1 without a record
    void prepareHrInputParams(int& bitDepth, float& zoom);
    int prepareHrPickFrameInputParams(int index, HybridRawMetadata& record, const int32_t* evList);
    int prepareHrPickFrameInputParamsV3(int index, HybridRawMetadataV3& record, const int32_t* evList,
                                        int64_t& shutterTimestamp);

    // The number of a sensor's mosaic. A capture of full size may have fours of a colour; only some types do.
    struct RawType {
        int number = 14;
        bool isQuad = false;
    };
    RawType hybridrawGetRawType(const std::string& sensorName, std::initializer_list<int> quadTypes) const;
    static int hybridrawGetPatternType(int rawType);
    static int hybridrawGetImageBitDepth(int rawType);

    void hybridrawGetFaceInfo(HybridRawMetadataV3& record, int index) const;
    static int fillFaceInfo(HybridRawFrame& faces, const HalInputMultiObjects& found, int face, int object);
    static int fillMultiObject(HrObjects& objects, const HalInputMultiObjects& found, int record, int object);

    int hybridRawGetBracketMode(int bracketMode) const;
    int hybridRawGetBracketModeV3(int bracketMode) const;
    static int hybridRawGetBracketModeProf(int featureType, int bracketMode);
    static int hybridRawGetBracketModeProfV3(int featureType, int bracketMode);
    int hybridrawGetCaptureMode() const;
    int hybridrawGetCaptureModeV3() const;
    int hybridRawGetShutterLag(int index) const;

    // ---- crops: source is kept beside the crop, correct is the size whose aspect counts
    int getMetaCropRectPickFrame(int index, RECT& rect, HybridRawFrame& record);
    int getMetaCropRectPickFrameV3(int index, RECT& rect, HybridRawFrame& record);
    static int hybridrawUpdateCropRegionWithShift(RECT& rect, RECT& source, const PictureSize& image,
                                                  const PictureSize& output, const PictureSize& correct);
    static void fitIntoBorder(RECT& rect, const RectBase& border, RECT& source, const PictureSize& image,
                              const PictureSize& output, const PictureSize& correct);
    static int UpdateHRCropRegion(RECT& rect, int imageWidth, int imageHeight, int cropWidth, int cropHeight);
    int hybridrawAdjustCrop(RectBase& border, RECT& base, const PictureSize& output, const PictureSize& image);
    void updateHRRefCropRegion(const RectBase& final);
    static int hybridrawClampRect(RECT& rect, int width, int height);
    static int hybridrawUpdateCropRegionByOutRatio(RECT& rect, RECT& source, const PictureSize& image,
                                                   const PictureSize& output, float& zoom);
    static int hybridrawUpdateCropRegionBySizeMode(RECT& rect, RECT& source, const PictureSize& image,
                                                   const PictureSize& output, const PictureSize& correct, float& zoom);
    int hybridrawUpdateCropRegionWithCropBorder(RECT& rect, const RectBase& border, RECT& source,
                                                const PictureSize& image, const PictureSize& output,
                                                const PictureSize& correct) const;

    // ---- the quick result
    BufferRef hybridRawReferenceR2Y(int index);
    int hybridRawNeedChdrDecision(int baseIndex);  // the slot of the darker frame, or -1

    // ---- steps

    template <class T>
    using Record = std::unique_ptr<T, NativeFree>;
    template <class T>
    static Record<T> makeRecord() {  // of zeros
        void* const block = VYN_MALLOC(sizeof(T));
        return Record<T>(block ? static_cast<T*>(memset(block, 0, sizeof(T))) : nullptr);
    }

    void prepareBurst(std::initializer_list<int> pairedTypes);
    bool isRematchWanted() const;
    bool isSingleExposure() const;
    bool isMaster(int slot) const;
    int32_t aiScene() const;
    const VynBufferPlanes* lock(int slot, bool isOneGeometry);  // null for a frame that takes no part
    ClarityFrames framesLikeFirst(std::vector<void*>& planes) const;
    int slotOf(int position) const;  // among the evaluated frames; -1: no such frame

    // The slot of the base frame, or -1. The library is not asked when there is nothing to choose.
    int ask(const std::function<int(HrPickOutput&)>& pick, HrPickOutput& found);
    // The library's answer: publishes it, puts slots in the place of its useless frames, and gives the base frame.
    int takeChoice(HrPickOutput& found);
    int depthFrameOf(int base) const;
    // Ends a search: unlocks the frames, and gives back those that nobody needs.
    void settle(int base, int depthFrame, const HrPickOutput& found);

    PictureSize outputSize();
    void prepareEvs();
    void takeCrop(const HrPickOutput& found, RECT& shown, const PictureSize& output, const PictureSize& image);
    void publishFindings(const HrPickOutput& found);

    void makeQuickResult(int base);
    bool isShownBinned() const;
    RECT quickCropOf(int base) const;

    bool canDescribe(int index) const;
    std::string sensorNameOf(int index) const;
    FrameTags tagsOf(int index) const;
    int inputModeOfPairs(int bracketMode) const;  // 0 for a capture without pairs
    void describeSensor(HybridRawFrame& frame, const std::string& sensorName);
    void describeSensorMode(HybridRawFrame& frame, int index, bool isQuad) const;
    void describeScaledFaces(HybridRawFrame& frame, int index) const;
    // Of a pair; false for other frames.
    bool takeOneExposure(HybridRawFrame& frame, int index, bool isByKind, bool isLong) const;
};

}  // namespace android
