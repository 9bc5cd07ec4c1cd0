#include "debug/SimulationReplay.h"

#include "base/VYNProperties.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace android {
namespace {

constexpr char kJobType[] = "capture_job_type", kForbidden[] = "previewdecision_capture_forbidden";

// Addresses and descriptors, which mean something else in this process.
bool belongsToProcess(const std::string& key) {
    return key.ends_with("_ptr") || key.ends_with("_fd") || key.find("addr") != std::string::npos ||
           key.find("bmpobj") != std::string::npos || key == "thdr_grf_info";
}

KV withOwnOf(const KV& live, KV recorded) {
    const auto isOfProcess = [](const auto& pair) { return belongsToProcess(pair.key); };
    std::erase_if(recorded, isOfProcess);
    std::copy_if(live.begin(), live.end(), std::back_inserter(recorded), isOfProcess);
    return recorded;
}

bool belongsToCapture(const std::string& key) {
    return std::any_of(std::begin(gPerCaptureKeys), std::end(gPerCaptureKeys),
                       [&](const char* each) { return key == each; });
}

bool staysLive(const std::string& key) {
    return belongsToProcess(key) || belongsToCapture(key) || key.find("size") != std::string::npos;
}

enum ValueKind { WHOLE_NUMBER, DECIMAL, TRUTH, TEXT };
ValueKind kindOf(const std::string& value) {
    if (value.find_first_not_of("-0123456789") == std::string::npos) return WHOLE_NUMBER;
    if (value.find('.') != std::string::npos) return DECIMAL;
    return value == "true" || value == "false" ? TRUTH : TEXT;
}

// Whether the request is one of those that the case was made of; otherwise its result says little. The log tells from
// which pair on it isn't.
bool isAlike(const std::map<std::string, std::string>& live, const KV& recorded, size_t liveCount) {
    bool isAlike = liveCount == recorded.size();
    for (size_t i = 0; i < recorded.size(); ++i) {
        const auto& [key, value] = recorded[i];
        const auto same = live.find(key);
        isAlike = isAlike && same != live.end() && kindOf(same->second) == kindOf(value);
        VYN_LOGD(LOGIC, "[SMULT_DEBUG],[vectorId:%zu/%zu],[key:%s,value:%s],[keyLen:%zu,valueLen:%zu], dumpInvalid:%d",
                 i, recorded.size(), key.c_str(), value.c_str(), key.size(), value.size(), isAlike ? 0 : 2);
    }
    return isAlike;
}

std::string withoutSize(std::string name) {
    const size_t from = name.find("size"), to = name.find("format");
    return from < to && to != std::string::npos ? name.erase(from, to - from) : name;
}

bool haveSameSize(AHardwareBuffer* one, AHardwareBuffer* other) {
    VynBufferDesc a, b;
    camVynBufferDesc(one, &a);
    camVynBufferDesc(other, &b);
    return a.width == b.width && a.height == b.height;
}

void release(const image_info_t& frame, const image_info_t& other) {
    if (frame.imageBuffer != other.imageBuffer) VYN_BUFFER_RELEASE(frame.imageBuffer);
    if (frame.logicMetadata != other.logicMetadata) VYN_FREE(frame.logicMetadata);
    if (frame.physicMetadata != other.physicMetadata) VYN_FREE(frame.physicMetadata);
}

}  // namespace

// ---- what the case holds

SimulationReplay::SimulationReplay(const SimulationSettings& settings)
    : VYNSimulation(settings, SIMULATION_REPLAY),
      mIsCopied(vynGetDebugPropInt("vendor.camera.simulation.load.mode") == 1),
      mCaptures(loadNames(mCaseDir, mIsMultiple)),
      mTags(loadVendorTags(mCaseDir)) {
    VYN_LOGD(LOGIC, "[SMULT_DEBUG] m_simulationLoadMode: %d", mIsCopied);
    if (!mIsMultiple) load(settings.times);
}

void SimulationReplay::prepare(int times) {
    const std::lock_guard lock(mMutex);
    if (!mIsMultiple) load(times);
}

uint32_t SimulationReplay::preloadedCount() {
    const std::lock_guard lock(mMutex);
    return mFrames.empty() ? 0 : static_cast<uint32_t>(mFrames.begin()->second.images.size());
}

void SimulationReplay::load(int times) {
    mTimes = std::max(mTimes, times);
    if (mCapture >= mCaptures.size()) return;
    const CaseNames& names = mCaptures[mCapture];
    for (size_t i = 0; i < names.size(); ++i) {
        VYN_LOGI(LOGIC, "[SMULT_DEBUG] loadFilesName [%d/%d] filePath:%s", static_cast<int>(i),
                 static_cast<int>(names.size()), (mCaseDir + names[i]).c_str());
        loadFile(names[i], mIsCopied ? 1 : times);
    }
}

void SimulationReplay::loadFile(const std::string& name, int times) {
    const std::string path = mCaseDir + name;
    const auto frameOf = [&](std::string_view kind) -> Frame* {
        return name.starts_with(kind) && name.find('/') == std::string::npos ? &mFrames[name.substr(kind.size())]
                                                                             : nullptr;
    };
    if (Frame* frame = frameOf("image")) {
        while (static_cast<int>(frame->images.size()) < times) {
            BufferRef image = loadImage(path);
            if (!image) break;
            frame->images.push_back(std::move(image));
        }
    } else if (Frame* frame = frameOf("processParams")) {
        KV params;
        if (loadList(path, params)) frame->params = std::move(params);
    } else if (Frame* frame = frameOf("logicMetadata")) {
        frame->logicMetadata.reset(VYNMetadata::readMetafromFile(path.c_str()));
    } else if (Frame* frame = frameOf("phyMetadata")) {
        frame->physicMetadata.reset(VYNMetadata::readMetafromFile(path.c_str()));
    } else if (Frame* frame = frameOf("previewResultData")) {
        ProcessDataResult result;
        if (loadPreviewResult(path, result)) frame->previewResult = std::move(result);
    } else {
        VYN_LOGI(LOGIC, "[SMULT_INFO] error file type! filePath:%s fail", path.c_str());
    }
}

// The live list stays unless the recorded one is whole.
bool SimulationReplay::loadList(const std::string& path, KV& list) const {
    std::string bytes;
    KV recorded;
    if (!loadCaseFile(path, bytes)) return false;
    if (!CaseReader(bytes).list(recorded)) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR] the file ends too early, filePath:%s", path.c_str());
        return false;
    }
    for (auto& [key, value] : recorded)
        if (key == kJobType) value = VYNParamsHolder::get(list, key);
    list = withOwnOf(list, std::move(recorded));
    return true;
}

// ---- start

void SimulationReplay::beginCapture() {
    mFrameCounts.clear();
    mSent.clear();
    if (mIsMultiple) {
        mFrames.clear();
        load(1);
    } else if (std::all_of(mFrames.begin(), mFrames.end(),
                           [](const auto& each) { return each.second.images.empty(); })) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR] preLoad buff number is 0, so close simulation!!!");
        mState = SIMULATION_NONE;
    }
}

// The recorded list, and behind it every live pair that differs: of two values for a key the last one counts. Some
// readers take the first one, though, and must not mistake this capture for the recorded one.
void SimulationReplay::simulationStartCapture(KV& params) {
    const std::lock_guard lock(mMutex);
    beginCapture();
    if (mState != SIMULATION_REPLAY) return;
    std::map<std::string, std::string> live;
    for (const auto& [key, value] : params) live[key] = value;
    const size_t liveCount = params.size();
    if (!loadList(paramsPath("startCapture", capture()), params)) return;
    if (!isAlike(live, params, liveCount)) VYN_LOGE(LOGIC, "[SMULT_DEBUG], dumpInvalid:%d]", 2);
    for (auto& [key, value] : params)
        if (belongsToCapture(key) && live.count(key) > 0) value = live[key];
    const size_t recorded = params.size();
    for (const auto& [key, value] : live)
        if (std::none_of(params.begin(), params.begin() + recorded, [&, &key = key, &value = value](const auto& pair) {
                return pair.key == key && pair.value == value;
            })) {
            VYN_LOGD(LOGIC, "[SMULT_DEBUG], inster key:%s value:%s]", key.c_str(), value.c_str());
            params.push_back({key, value});
        }
}

// ---- frames

void SimulationReplay::simulationAddFrameBuff(std::vector<image_info_t>& frames, KV& params) {
    const std::lock_guard lock(mMutex);
    if (frames.empty()) return;
    constexpr const char* kLive[] = {"picture_date_time", "time_stamp", "frameNumber", kJobType, "identity"};
    const KV live = params;
    replayFrame(frames[0], params);
    for (auto& [key, value] : params)
        if (std::find(std::begin(kLive), std::end(kLive), key) != std::end(kLive))
            value = VYNParamsHolder::get(live, key);
    mSent.push_back(frames[0]);
}

std::map<std::string, SimulationReplay::Frame>::iterator SimulationReplay::find(const std::string& name,
                                                                                const image_info_t& frame) {
    const auto found = mFrames.find(name);
    if (found != mFrames.end()) return found;
    return std::find_if(mFrames.begin(), mFrames.end(), [&, wanted = withoutSize(name)](const auto& each) {
        const std::vector<BufferRef>& images = each.second.images;
        return !images.empty() && withoutSize(each.first) == wanted &&
               haveSameSize(images.back().get(), frame.imageBuffer);
    });
}

// A frame that the case doesn't know stays as it is.
void SimulationReplay::replayFrame(image_info_t& frame, KV& params) {
    const std::string name = frameName(frame, capture());
    const auto found = find(name, frame);
    if (found == mFrames.end()) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR] no matched imageInfo,fileName:%s", name.c_str());
        return;
    }
    Frame& recorded = found->second;
    if (!replayImage(frame, recorded)) return;
    mReplaced[frame.imageBuffer] = {found->first, name};
    if (!recorded.params)
        VYN_LOGE(LOGIC, "[SMULT_ERROR] no matched processParams, fileName:%s", name.c_str());
    else if (!mIsMultiple)
        params = withOwnOf(params, *recorded.params);
    const VYNVendorTagMap tags = liveVendorTags();
    const auto merge = [&](camera_metadata*& live, const MetaRef& block) {
        camera_metadata* const merged = VYNMetadata::mergeMetadata(live, tags, block.get(), mTags);
        if (merged) live = merged;
    };
    merge(frame.logicMetadata, recorded.logicMetadata);
    merge(frame.physicMetadata, recorded.physicMetadata);
    if (recorded.previewResult) mPreviewResults[frame.frameId] = *recorded.previewResult;
}

bool SimulationReplay::replayImage(image_info_t& frame, Frame& recorded) {
    if (recorded.images.empty() || !frame.imageBuffer) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR] no hardwareBuf, max capture times:%d", mTimes);
        return false;
    }
    if (!mIsCopied) {
        int dataspace = 0;  // the files don't tell it, and the encoder needs it
        if (camVynBufferGetDataspace(frame.imageBuffer, &dataspace) == 0)
            camVynBufferSetDataspace(recorded.images.back().get(), dataspace);
        frame.imageBuffer = recorded.images.back().release();
        recorded.images.pop_back();
        return true;
    }
    const PlaneLock from(recorded.images.back().get(), kLockRead), to(frame.imageBuffer, kLockReadWrite);
    if (!from || !to) return false;
    uint8_t* const pixels = to.planes.planes[0].data;
    const size_t size = std::min(from.planes.size, to.planes.size);
    std::copy_n(from.planes.planes[0].data, size, pixels);
    std::fill(pixels + size, pixels + to.planes.size, 0);
    return true;
}

// What the manager refuses goes back into the case, for the next frame of its kind.
void SimulationReplay::simulationFramesSent(const std::vector<image_info_t>& live,
                                            const std::vector<image_info_t>& sent, bool areTaken) {
    const std::lock_guard lock(mMutex);
    for (size_t i = 0; i < std::min(live.size(), sent.size()); ++i) {
        if (!areTaken)
            std::erase_if(mSent, [&](const image_info_t& each) { return each.imageBuffer == sent[i].imageBuffer; });
        const auto replaced = mReplaced.find(sent[i].imageBuffer);
        if (replaced == mReplaced.end()) continue;
        const Replaced names = std::move(replaced->second);
        mReplaced.erase(replaced);
        if (areTaken) {
            release(live[i], sent[i]);
            continue;
        }
        image_info_t refused = sent[i];
        if (refused.imageBuffer != live[i].imageBuffer)
            mFrames[names.recorded].images.emplace_back(refused.imageBuffer);
        refused.imageBuffer = live[i].imageBuffer;
        release(refused, live[i]);
        --mFrameCounts[names.live.substr(0, names.live.rfind('_'))];
        mPreviewResults.erase(refused.frameId);
    }
}

bool SimulationReplay::previewResult(int64_t frameId, ProcessDataResult& result) {
    const std::lock_guard lock(mMutex);
    const auto found = mPreviewResults.find(frameId);
    if (found == mPreviewResults.end()) return false;
    result = found->second;
    return true;
}

// ---- request

void SimulationReplay::simulationProcessImages(std::vector<image_info_t>& frames, KV& params) {
    const std::lock_guard lock(mMutex);
    if (comesWithRequest()) beginCapture();
    if (mState != SIMULATION_REPLAY) return;
    std::map<std::string, std::string> live;
    for (const auto& [key, value] : params)
        if (staysLive(key)) live[key] = value;
    loadList(paramsPath("processImages", capture()), params);
    if (comesWithRequest())
        for (image_info_t& frame : frames) replayFrame(frame, params);  // which may replace the parameters once more
    else if (!mSent.empty())
        frames = std::exchange(mSent, {});
    std::erase_if(params, [&](const auto& pair) { return staysLive(pair.key) && live.count(pair.key) == 0; });
    for (auto& [key, value] : params)
        if (staysLive(key)) value = live[key];
    if (mIsMultiple) ++mCapture;
}

void SimulationReplay::simulationAfterProcess() {
    const std::lock_guard lock(mMutex);
    mPreviewResults.clear();
}

void SimulationReplay::simulationPreviewDecision(decisionResult_info_t& result, const void*, const KV&) {
    const std::lock_guard lock(mMutex);
    const auto [decision, isNew] = mDecisions.try_emplace(capture());
    if (isNew && !loadList(decisionPath(capture()), decision->second)) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR] load file fail, simulation file does not exist fileName:%s",
                 decisionPath(capture()).c_str());
        mDecisions.erase(decision);
        return;
    }
    const std::string isForbidden = VYNParamsHolder::get(result.resultVector, std::string(kForbidden));
    result.resultVector = decision->second;
    result.resultVector.push_back({kForbidden, isForbidden});
}

}  // namespace android
