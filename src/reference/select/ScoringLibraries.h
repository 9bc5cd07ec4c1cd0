#pragma once

#include <pictral/companion/arcsoft_turbo_hdr_grf.h>
#include <pictral/companion/quillclarity.h>
#include <pictral/companion/quillhybridraw.h>
#include <pictral/companion/quillsr.h>

#include <dlfcn.h>

#include <cstdint>
#include <memory>

namespace android {

struct LibraryClose {
    void operator()(void* library) const { dlclose(library); }
};
using LibraryRef = std::unique_ptr<void, LibraryClose>;

// The libraries that compare frames, each with its entries. What the phone lacks is null.

struct ClarityLibrary {
    void open();

    LibraryRef pLibHandle;
    decltype(&multi_img_clarity_evaluation) pClarityEvaluate = nullptr;
    decltype(&multi_img_clarity_evaluation_v2) pClarityEvaluateRawCrop = nullptr;
    decltype(&multi_img_clarity_evaluation_pickframe) pClarityEvaluateRawPickFrame = nullptr;
};

// The description of images like this one, without the images; format 0: the library can't compare them.
ClarityFrames clarityFrames(const VynBufferPlanes& planes);

struct HybridRawLibrary {
    ~HybridRawLibrary();
    void open(bool isSupported);
    int init();  // makes the object that picks frames, once; 0 or -1

    LibraryRef pLibHandle;
    decltype(&createHybridRawPickFrame) pCreateHybridRawPickFrame = nullptr;
    HybridRawPickFrame* pPickFrameHandle = nullptr;
    bool isInit = false;
};

struct TurboFusionLibrary {
    ~TurboFusionLibrary();
    void open();
    bool findEntries();

    LibraryRef pLibHandle;
    decltype(&ARC_TFR_GRF_Init) pInit = nullptr;
    decltype(&ARC_TFR_GRF_Uninit) pUninit = nullptr;
    decltype(&ARC_TFR_GRF_AddOneInputInfo) pAddOneInputInfo = nullptr;
    decltype(&ARC_TFR_GRF_GetBaseFrameIndex) pGetBaseFrameIndex = nullptr;
    decltype(&ARC_Turbo_HDR_GRF_GetBaseFrameIndex) pGetBaseFrameIndexHdr = nullptr;
    decltype(&ARC_Turbo_HDR_GRF_GetBaseFrameIndexV2) pGetBaseFrameIndexV2 = nullptr;
    decltype(&ARC_Turbo_HDR_GRF_GetBaseFrameIndexV3) pGetBaseFrameIndexV3 = nullptr;
    decltype(&ARC_Turbo_HDR_GRF_GetBaseFrameIndexV4) pGetBaseFrameIndexV4 = nullptr;
    decltype(&ARC_Turbo_HDR_GRF_GetBaseFrameIndexV5) pGetBaseFrameIndexV5 = nullptr;
    decltype(&ARC_TFR_GRF_GetVersion) pGetVersion = nullptr;
    decltype(&ARC_Turbo_HDR_GRF_SetParam) pSetParam = nullptr;

    // The engine lives from one capture to the next of the same picture size. Null: it didn't start.
    void* engine = nullptr;
    int32_t engineWidth = 0, engineHeight = 0;
};

// Opened by the first burst that needs it. The handle lives as long as the library stays open.
struct SuperResLibrary {
    ~SuperResLibrary();
    bool open();

    LibraryRef pLibHandle;
    decltype(&sr_create_reference) pCreateReference = nullptr;
    decltype(&sr_set_extention) pSetExtention = nullptr;
    decltype(&sr_set_extention_ptr) pSetExtentionPtr = nullptr;
    decltype(&sr_calc_reference) pCalcReference = nullptr;
    decltype(&sr_destroy_reference) pDestroyReference = nullptr;
    void* reference = nullptr;
};

}  // namespace android
using android::ClarityLibrary;
using android::HybridRawLibrary;
using android::LibraryClose;
using android::LibraryRef;
using android::SuperResLibrary;
using android::TurboFusionLibrary;
