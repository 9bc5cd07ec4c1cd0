#include "debug/SimulationRecording.h"

#include "base/VYNProperties.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>

#include <unistd.h>

#include <cstdio>

namespace android {

SimulationRecording::SimulationRecording(const SimulationSettings& settings, PreviewResultFunc previewResult)
    : VYNSimulation(settings, SIMULATION_RECORD), mPreviewResult(previewResult) {
    VYNDump::createDumpDirectory(mCaseDir);
    VYNDump::createDumpDirectory(kSimulationRoot + ("vyn_final_jpeg/" + settings.caseId));  // all but its last part
    const auto property = [](const char* name) {
        const std::string value = vynGetProp(name);
        return value.empty() ? "0" : value;
    };
    saveCaseFile(mCaseDir + "ota_version",
                 property("ro.build.date.utc") + "\n" + property("ro.build.version.release_id") + "\n");
}

// The name of a case tells its zoom; the one that the user saw is known only now.
SimulationRecording::~SimulationRecording() {
    constexpr std::string_view kZoom = "zoom_ratio";
    const size_t from = mCaseDir.find(kZoom), to = mCaseDir.find('x', from);
    if (mUiZoom.empty() || from == std::string::npos || to == std::string::npos) return;
    std::string path = mCaseDir;
    path.replace(from + kZoom.size(), to - from - kZoom.size(), mUiZoom);
    if (rename(mCaseDir.c_str(), path.c_str()) != 0) VYN_LOGE(LOGIC, "Error renaming!");
}

void SimulationRecording::saveList(const std::string& path, const KV& list) {
    CaseWriter writer;
    writer.list(list);
    saveCaseFile(path, writer.bytes);
}

void SimulationRecording::beginCapture() {
    mNames.clear();
    mFrameCounts.clear();
}

void SimulationRecording::simulationStartCapture(KV& params) {
    const std::lock_guard lock(mMutex);
    beginCapture();
    unlink(decisionPath(mCapture).c_str());
    mSwitches.reset(params);
    saveVendorTags(mCaseDir, liveVendorTags());
    saveList(paramsPath("startCapture", mCapture), params);
}

void SimulationRecording::simulationAddFrameBuff(std::vector<image_info_t>& frames, KV& params) {
    const std::lock_guard lock(mMutex);
    if (!frames.empty()) dumpFrame(frames[0], params);
}

void SimulationRecording::dumpFrame(const image_info_t& frame, const KV& params) {
    const std::string name = frameName(frame, mCapture);
    const auto path = [&](const char* kind) {
        mNames.push_back(kind + name);
        return mCaseDir + mNames.back();
    };
    VYN_LOGI(LOGIC, "[SMULT_DEBUG]dumpFrameInfo FileName:%s", name.c_str());
    if (const PlaneLock image(frame.imageBuffer, kLockRead); image) saveImage(path("image"), image.planes);
    if (frame.logicMetadata) VYNMetadata::dumpMetadata(frame.logicMetadata, path("logicMetadata").c_str());
    if (frame.physicMetadata) VYNMetadata::dumpMetadata(frame.physicMetadata, path("phyMetadata").c_str());
    if (mPreviewResult) savePreviewResult(path("previewResultData"), mPreviewResult(frame.frameId));
    saveList(path("processParams"), params);
}

void SimulationRecording::simulationProcessImages(std::vector<image_info_t>& frames, KV& params) {
    const std::lock_guard lock(mMutex);
    if (comesWithRequest()) beginCapture();
    saveList(paramsPath("processImages", mCapture), params);
    if (comesWithRequest())
        for (const image_info_t& frame : frames) dumpFrame(frame, params);
    if (mIsMultiple) {
        saveNames(mCaseDir, mNames, mCapture++);
    } else {
        mUiZoom = mSwitches.takeUiZoom();
        mSwitches.write(mCaseDir);
        saveNames(mCaseDir, mNames, 0);
    }
    closeCapture(VYNParamsHolder::get<int64_t>(params, "identity"));
}

// The first decision of a capture is the one that it was taken with.
void SimulationRecording::simulationPreviewDecision(decisionResult_info_t& result, const void* metadata,
                                                    const KV& params) {
    const std::lock_guard lock(mMutex);
    mSwitches.complete(metadata, params, liveVendorTags());
    const std::string path = decisionPath(mCapture);
    if (access(path.c_str(), F_OK) != 0) saveList(path, result.resultVector);
}

}  // namespace android
