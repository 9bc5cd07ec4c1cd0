// The C functions of a capture, deferred jobs and single bitmaps among them.

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>

#include "base/VYNText.h"
#include "client/ClientState.h"
#include "client/FrameMetadata.h"
#include "debug/VYNSimulation.h"
#include "model/Names.h"
#include "model/VYNMemMgr.h"

#include <algorithm>

using namespace android;

namespace {

// Addresses that only the library itself puts into parameters: a client's number would be read as memory, or called.
constexpr const char* kOwnAddresses[] = {"preview_result_data_ptr",      "defer_job_depth_map_data",
                                         "pre_proc_job_res_cb_ptr",      "jni_custom_data_callback_ptr",
                                         "reference_frame_selector_ptr", "reference_frame_processor_ptr",
                                         "vash_ptr"};

bool isOwnAddress(const params_key_value_t& pair) {
    return std::any_of(std::begin(kOwnAddresses), std::end(kOwnAddresses),
                       [&](const char* key) { return pair.key == key; });
}

// The client's parameters without such addresses; the list itself unless it has some.
class ClientParams {
public:
    // Makes no copy when there is nothing to remove, so params must outlive this object. Otherwise
    // mList points at the object's own mCopy, and a copied ClientParams would still refer to the
    // first one's list. Use it as a temporary or a local of one call.
    explicit ClientParams(const KV& params) : mList(&params) {
        if (std::none_of(params.begin(), params.end(), isOwnAddress)) return;
        mCopy = params;
        std::erase_if(mCopy, isOwnAddress);
        mList = &mCopy;
    }
    operator const KV&() const { return *mList; }

private:
    const KV* mList;
    KV mCopy;
};

int noManager(const char* text) {
    VYN_LOGE(LOGIC, "%s", text);
    return -1;
}

// The governor takes the deferred captures and is told of the live ones, which the manager takes.
bool isForGoverner(const KV& params) { return g_pGoverner && isDeferJob(params); }

// With a governor, a live job is announced before the manager gets it and withdrawn with
// RT_JOB_REFUSED on any result but 0. A deferred job goes to the governor without these notices.
int start(const KV& params, int simulation) {
    if (isForGoverner(params)) return g_pGoverner->startCapture(params, simulation);
    if (g_pGoverner) g_pGoverner->notifyJobStatusChanged(RT_JOB_STARTED, params);
    const int result = g_manager->startCapture(params, simulation);
    if (g_pGoverner && result != 0) g_pGoverner->notifyJobStatusChanged(RT_JOB_REFUSED, params);
    return result;
}

// A live frame may come late, when a stored capture is in the manager: it must not get into that one.
int addFrames(const KV& params, const std::vector<image_info_t>& frames) {
    if (isForGoverner(params)) return g_pGoverner->addFrame(frames, params);
    // Decides about giveManager below: only a call that took the manager may give it back.
    const bool isLate = g_pGoverner && g_pGoverner->takeManager();
    const int result = g_manager->addFrameBuff(params, frames);
    if (isLate) g_pGoverner->giveManager();
    return result;
}

// Stored captures know their algorithms by their parameters only.
KV withAlgos(const KV& params, const std::vector<std::string>& algos) {
    // A list already in the parameters wins over algos, so the key isn't added twice.
    KV named = params;
    if (!VYNParamsHolder::get(params, "capture_algo_list").empty()) return named;
    named.push_back({"capture_algo_list", convertVector2String(algos)});
    return named;
}

// If a live capture had to take the manager, or the governor knows another capture, the governor
// hears RT_JOB_WITHOUT_START first and of a refusal afterwards. A taken manager is given back
// whatever the result. RT_JOB_ENDED goes out only when the manager wasn't taken and the result is
// 0: with a result of 2, no end is reported.
int process(const KV& params, const std::vector<image_info_t>& frames, const std::vector<std::string>& algos,
            slogan_info_v& watermark, int simulation) {
    if (isForGoverner(params))
        return g_pGoverner->processImage(withAlgos(params, algos), frames, watermark, simulation);
    const bool takesManager = g_pGoverner && g_pGoverner->takeManager();
    const bool hasNoStart = takesManager || (g_pGoverner && g_pGoverner->concernsAnotherCapture(params));
    if (hasNoStart) g_pGoverner->notifyJobStatusChanged(RT_JOB_WITHOUT_START, params);
    const int result = g_manager->processImages(params, frames, algos, watermark, simulation);
    if (hasNoStart && result != 0) g_pGoverner->notifyJobStatusChanged(RT_JOB_WITHOUT_START_REFUSED, params);
    if (takesManager)
        g_pGoverner->giveManager();
    else if (g_pGoverner && result == 0)  // else the capture is still open
        g_pGoverner->notifyJobStatusChanged(RT_JOB_ENDED, params);
    return result;
}

}  // namespace

namespace android {

bool isDeferJob(const KV& params) {
    // One matching pair is enough, even if an earlier capture_job_type has a different value.
    return std::any_of(params.begin(), params.end(),
                       [](const auto& pair) { return pair.key == "capture_job_type" && pair.value == "1"; });
}

ProcessDataResult copyPreviewResult(int64_t frameId) {
    return g_manager ? g_manager->copyPreviewResult(frameId) : ProcessDataResult();
}

}  // namespace android

int camVynStartCapture(const KV& params) {
    // Comes before the look at the manager, so the simulation is set up even when the start then
    // fails.
    VYNSimulation::simulationInit(params, copyPreviewResult, SIMULATION_RECORD, {});
    if (!g_manager) return -1;
    const auto simulation = VYNSimulation::current();
    if (!simulation) return start(ClientParams(params), SIMULATION_NONE);
    // The simulation may change the parameters, so it gets a copy. ClientParams is applied after
    // it and thus filters what it added as well.
    KV changed = params;
    simulation->simulationStartCapture(changed);
    return start(ClientParams(changed), simulation->state());
}

int camVynBeforeCapture(const KV& params) { return g_manager ? g_manager->beforeCapture(ClientParams(params)) : -1; }

// Checks the frames before the manager: an empty list or unsound metadata gives -1 without a
// framework error. With a simulation the manager gets the changed copies, and simulationFramesSent
// then learns both lists and whether the frames were taken, which means any result from 0 up.
int camVynAddFrameBuff(const std::vector<image_info_t>& frames, const KV& params, const object_info_t&, KV&) {
    if (frames.empty() || !haveSoundMetadata(frames)) return -1;
    if (!g_manager) {
        reportFrameworkError(FRAMEWORK_NO_MANAGER);
        return noManager("camVynProcess error!");
    }
    VYNMemMgr::displayMemInfo("VYN-Client", true);
    const auto simulation = VYNSimulation::current();
    if (!simulation) return addFrames(ClientParams(params), frames);
    std::vector<image_info_t> images = frames;
    KV changed = params;
    simulation->simulationAddFrameBuff(images, changed);
    const int result = addFrames(ClientParams(changed), images);
    simulation->simulationFramesSent(frames, images, result >= 0);
    return result;
}

int camVynProcessSV(void*, const KV& params, const std::vector<image_info_t>& frames,
                    const std::vector<std::string>& algos, slogan_info_v& watermark, const KV*) {
    const auto simulation = VYNSimulation::current();
    if (!g_manager) return noManager("camVynProcess error!");
    VYNMemMgr::displayMemInfo("VYN-Client", true);
    const int result = process(ClientParams(params), frames, algos, watermark,
                               simulation ? simulation->state() : SIMULATION_NONE);
    VYN_LOGI(LOGIC, "camVynProcess done! processQLength: %d", result);
    if (simulation) simulation->simulationAfterProcess();
    return result;
}

int camVynProcess(void* handle, const KV& params, const std::vector<image_info_t>& frames,
                  const std::vector<std::string>& algos, slogan_info_t& watermark, const KV*) {
    // The watermark is swapped in, not copied, so that it keeps a single holder. This needs a new
    // slogan_info_v to have one entry already. Unless the result is negative, the caller is left
    // with that entry in place of its own.
    slogan_info_v description;
    std::swap(description.sloganInfos.front(), watermark);
    const int result = camVynProcessSV(handle, params, frames, algos, description);
    if (result < 0) std::swap(description.sloganInfos.front(), watermark);  // still the caller's
    return result;
}

int camVynCancelProcess(const KV& params, const std::vector<image_info_t>& frames) {
    const ClientParams own(params);
    // With a governor every cancel goes through it, those of live captures too, unlike the calls
    // above that choose by isDeferJob.
    if (g_pGoverner) return g_pGoverner->cancelProcess(own, frames);
    return g_manager ? g_manager->cancelProcess(own, frames) : -1;
}

int camVynExcuteDeferJob(int command, const KV& params, KV& answer) {
    return g_pGoverner ? g_pGoverner->executeDeferJob(command, ClientParams(params), answer) : -1;
}

int camVynSyncProcessImages(std::vector<image_info_t>& frames, const KV& params, const std::string& algo,
                            std::vector<void*>& out) {
    // Without a manager the result is 0 and out stays as it was.
    const int result = g_manager ? g_manager->syncProcessImages(ClientParams(params), frames, {algo}, out) : 0;
    VYN_LOGI(LOGIC, "camVynSyncProcessImages done! %d", result);
    return result;
}

// Without a manager, or with unsound metadata, the metadata is freed here, so the caller must not
// use it after such a refusal.
int camVynProcessBitmap(buffer_info_t& bitmap, const KV& params, camera_metadata* metadata, KV&) {
    if (g_manager && VYNMetadata::isSound(metadata))
        return g_manager->processBitmap(bitmap, ClientParams(params), metadata);
    VYN_FREE(metadata);
    return -1;
}

// Only HDR gets the extra frames: with three frames and two syncFrames the list grows to five, the
// added ones last and in their order. Without HDR in the list, frames stays unchanged; the result
// is 0 either way.
int camVynAdjustImagesSeq(std::vector<image_info_t>& frames, const std::vector<image_info_t>& syncFrames,
                          const KV& params) {
    VYN_LOGI(LOGIC, "camVynAdjustImagesSeq E");
    const std::string names = VYNParamsHolder::get(params, "capture_algo_list");
    VYN_LOGI(LOGIC, "strAlgoList %s", names.c_str());
    const std::vector<AlgoType> algos = algoListStringToAlgoTypeVec(names);
    if (std::find(algos.begin(), algos.end(), ALGO_TYPE_HDR) != algos.end())
        frames.insert(frames.end(), syncFrames.begin(), syncFrames.end());
    VYN_LOGI(LOGIC, "camVynAdjustImagesSeq X! %d", 0);
    return 0;
}

void notifyBurstShotStatus(bool started) {
    if (g_manager) g_manager->notifyBurstShotStatus(started);
}

// Gives null without a manager, so the caller has to check the pointer.
ProcessDataResult* getPreviewResultData(int64_t frameId) {
    return g_manager ? g_manager->getMatchedPreviewResultData(frameId) : nullptr;
}
