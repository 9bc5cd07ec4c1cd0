#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNJsonParser.h"
#include "base/VYNLibrary.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "model/PixelFormats.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <string>
#include <utility>

namespace android {
namespace {

template <class F>
bool findEntry(const LibraryRef& library, const char* entry, const char* name, F& out) {
    if (vynFindEntry(library.get(), entry, out)) return true;
    VYN_LOGE(LOGIC, "dlsym %s failed, error msg: %s", name, dlerror());
    return false;
}

LibraryRef openQnn() {
    const auto names = VYNJsonParser::getTexts("com.kelmar.vyn.params.qnn.libpath", "");
    if (names.empty()) {
        VYN_LOGI(LOGIC, "QNNPath not config, load default libs");
        return nullptr;
    }
    const std::string path = "/odm/lib64/" + names[0];
    LibraryRef library(vynOpenLibrary(path.c_str(), RTLD_LAZY));
    if (library)
        VYN_LOGI(LOGIC, "loadlibrary: %s successed", path.c_str());
    else
        VYN_LOGE(LOGIC, "loadlibrary: %s load failed reason = %s", path.c_str(), dlerror());
    return library;
}

}  // namespace

// ---- the libraries

void ClarityLibrary::open() {
    constexpr char kPath[] = "/odm/lib64/libquillclarity.so";
    pLibHandle.reset(vynOpenLibrary(kPath, RTLD_NOW));
    if (!pLibHandle) {
        VYN_LOGW(LOGIC, "loadlibrary %s failed, error msg: %s", kPath, dlerror());
        return;
    }
    findEntry(pLibHandle, "multi_img_clarity_evaluation_v2", "pClarityEvaluateRawCrop", pClarityEvaluateRawCrop);
    findEntry(pLibHandle, "multi_img_clarity_evaluation_pickframe", "pClarityEvaluateRawPickFrame",
              pClarityEvaluateRawPickFrame);
    if (findEntry(pLibHandle, "multi_img_clarity_evaluation", "pClarityEvaluate", pClarityEvaluate)) return;
    *this = ClarityLibrary();
}

void HybridRawLibrary::open(bool isSupported) {
    constexpr char kPath[] = "/odm/lib64/libquillhybridraw.so";
    pLibHandle.reset(vynOpenLibrary(kPath, RTLD_NOW));
    if (!pLibHandle || !isSupported) {
        const char* reason = pLibHandle ? "not supported" : dlerror();
        VYN_LOGW(LOGIC, "loadlibrary %s failed, error msg: %s", kPath, reason);
    } else if (!findEntry(pLibHandle, "createHybridRawPickFrame", "CreateHybridRawPickFrame",
                          pCreateHybridRawPickFrame)) {
        pLibHandle.reset();
    }
}

int HybridRawLibrary::init() {
    if (!pCreateHybridRawPickFrame) {
        VYN_LOGE(LOGIC, "mHRPickFrameOps.pCreateHybridRawPickFrame: %p",
                 reinterpret_cast<void*>(pCreateHybridRawPickFrame));
        return -1;
    }
    if (isInit) return 0;
    pPickFrameHandle = pCreateHybridRawPickFrame();
    if (!pPickFrameHandle) {
        VYN_LOGE(LOGIC, "pPickFrameHandle :%p", static_cast<void*>(pPickFrameHandle));
        return -1;
    }
    const int result = pPickFrameHandle->init(nullptr);
    isInit = result == 0;
    if (isInit) return 0;
    VYN_LOGE(LOGIC, "pPickFrameHandle init ret :%d", result);
    VYN_DELETE(pPickFrameHandle);
    return -1;
}

HybridRawLibrary::~HybridRawLibrary() {
    if (isInit) pPickFrameHandle->uninit();
    VYN_DELETE(pPickFrameHandle);
}

void TurboFusionLibrary::open() {
    constexpr char kPath[] = "/odm/lib64/libarcsoft_turbo_hdr_grf.so";
    constexpr char kOlderPath[] = "/odm/lib64/libarcsoft_turbo_fusion_raw_grf.so";
    pLibHandle.reset(vynOpenLibrary(kPath, RTLD_LAZY));
    if (pLibHandle) return;
    VYN_LOGE(LOGIC, "dlsym failed, error msg: %s, try to load %s", dlerror(), kOlderPath);
    pLibHandle.reset(vynOpenLibrary(kOlderPath, RTLD_LAZY));
    if (!pLibHandle) VYN_LOGW(LOGIC, "loadlibrary %s failed", kOlderPath);
}

bool TurboFusionLibrary::findEntries() {
    void* const library = pLibHandle.get();
    vynFindEntry(library, "ARC_TFR_GRF_GetBaseFrameIndex", pGetBaseFrameIndex);
    vynFindEntry(library, "ARC_Turbo_HDR_GRF_GetBaseFrameIndex", pGetBaseFrameIndexHdr);
    vynFindEntry(library, "ARC_Turbo_HDR_GRF_GetBaseFrameIndexV2", pGetBaseFrameIndexV2);
    vynFindEntry(library, "ARC_Turbo_HDR_GRF_GetBaseFrameIndexV3", pGetBaseFrameIndexV3);
    vynFindEntry(library, "ARC_Turbo_HDR_GRF_GetBaseFrameIndexV4", pGetBaseFrameIndexV4);
    vynFindEntry(library, "ARC_Turbo_HDR_GRF_GetBaseFrameIndexV5", pGetBaseFrameIndexV5);
    vynFindEntry(library, "ARC_Turbo_HDR_GRF_SetParam", pSetParam);
    return vynFindEntry(library, "ARC_TFR_GRF_Init", pInit) && vynFindEntry(library, "ARC_TFR_GRF_Uninit", pUninit) &&
           vynFindEntry(library, "ARC_TFR_GRF_AddOneInputInfo", pAddOneInputInfo) &&
           vynFindEntry(library, "ARC_TFR_GRF_GetVersion", pGetVersion);
}

TurboFusionLibrary::~TurboFusionLibrary() {
    if (pLibHandle && engine) pUninit(&engine);
}

bool SuperResLibrary::open() {
    constexpr char kPath[] = "/odm/lib64/libquillsr.so";
    if (pLibHandle) return true;
    LibraryRef library(vynOpenLibrary(kPath, RTLD_LAZY));
    if (!library) {
        VYN_LOGE(LOGIC, "loadlibrary %s failed", kPath);
        return false;
    }
    void* const handle = library.get();
    if (!vynFindEntry(handle, "sr_create_reference", pCreateReference) ||
        !vynFindEntry(handle, "sr_set_extention", pSetExtention) ||
        !vynFindEntry(handle, "sr_set_extention_ptr", pSetExtentionPtr) ||
        !vynFindEntry(handle, "sr_calc_reference", pCalcReference) ||
        !vynFindEntry(handle, "sr_destroy_reference", pDestroyReference)) {
        VYN_LOGE(LOGIC, "dlsym failed, error msg: %s", dlerror());
        return false;
    }
    SrCreate create{1, "master", 0};
    pCreateReference(&create, &reference);
    if (!reference) {
        VYN_LOGE(LOGIC, "%s has no engine", kPath);
        return false;
    }
    pLibHandle = std::move(library);
    VYN_LOGI(LOGIC, "dlsym yuvsr ref success");
    return true;
}

SuperResLibrary::~SuperResLibrary() {
    if (pLibHandle) pDestroyReference(reference);
}

// ---- the selector

std::atomic<int32_t> VYNRefFrameSelector::sPreviewCacheDump{0};

VYNRefFrameSelector::VYNRefFrameSelector()
    : mBindCpuCores(VYNJsonParser::getJsonValue("com.kelmar.vyn.getReference.bindCpuCores", 255, "")) {
    mZAROps.open();
    mHRPickFrameOps.open(hybridrawSupportVersion() == kHybridRawPickFrame);
    mTFGRFOps.open();
    if (mTFGRFOps.pLibHandle) {
        if (isQcomPlatform()) mQnn = openQnn();
        if (!mTFGRFOps.findEntries()) {
            VYN_LOGE(LOGIC, "dlsym failed, error msg: %s", dlerror());
            mTFGRFOps.pLibHandle.reset();
        }
    }
    mThreadPriority = VYNJsonParser::getJsonValue("com.kelmar.vyn.selectframe.thread.priority", 0, "");
    sPreviewCacheDump = vynGetDebugPropInt("com.kelmar.quick.bitmap.preview.cache.dump");
}

VYNRefFrameSelector::~VYNRefFrameSelector() {
    if (mQnn) VYN_LOGI(LOGIC, "close Qnn Lib");
}

int VYNRefFrameSelector::hybridrawSupportVersion() {
    const auto versions = VYNJsonParser::getInts("com.kelmar.vyn.hybridraw.support.version", "");
    const int version = versions.empty() ? 1 : versions[0];
    VYN_LOGI(LOGIC, "supportVerison: %d, count: %d", version, static_cast<int>(versions.size()));
    return version;
}

int VYNRefFrameSelector::doInit() {
    std::lock_guard lock(mMutex);
    return hybridrawSupportVersion() == kHybridRawPickFrame ? hybridrawPickFrameV3Init() : 0;
}

int VYNRefFrameSelector::hybridrawPickFrameV3Init() { return mHRPickFrameOps.init(); }

float VYNRefFrameSelector::getSharpness(VYNBufferInfo& frame) {
    if (!mZAROps.pLibHandle) return 0;
    const PlaneLock lock(frame.imageBuffer, kLockRead);
    if (!lock) return 0;
    ClarityFrames frames = clarityFrames(lock.planes);
    if (frames.format == 0) {
        VYN_LOGI(BLOCK, "frameId: %lld, timestamp: %lld, role: %d, unsupported format: %d",
                 static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp), frame.role,
                 lock.planes.format);
        return 0;
    }
    void* plane = lock.planes.planes[0].data;
    frames.plane0 = &plane;
    frames.count = 1;
    float sharpness[kScoredFrames]{}, brightness[kScoredFrames]{};
    ClarityScores scores{sharpness, brightness};
    mZAROps.pClarityEvaluate(&frames, &scores);
    return sharpness[0];
}

ClarityFrames clarityFrames(const VynBufferPlanes& planes) {
    const VynBufferPlane& luma = planes.planes[0];
    const int format = planes.format == kNv21 ? 1 : planes.format == kNv12 ? 2 : 0;
    return {static_cast<int32_t>(planes.width),
            static_cast<int32_t>(planes.height),
            static_cast<int32_t>(luma.rowStride),
            static_cast<int32_t>(luma.scanline),
            format,
            0,
            nullptr};
}

}  // namespace android
