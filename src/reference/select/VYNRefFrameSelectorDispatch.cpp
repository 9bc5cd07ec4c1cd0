// Which way of choosing the base frame a capture takes.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatformClients.h"
#include "model/CameraMap.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/InputSlots.h"
#include "model/PixelFormats.h"
#include "reference/select/SelectingThread.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <deque>
#include <iterator>
#include <string>

namespace android {
namespace {

// Chooses the base frame of a capture and gives its index, or -1 when it names none. The longer
// getReference takes the lock and the thread's priority, then select goes by the feature type to a
// way of choosing: by the camera's own measure, by timestamp, by sharpness, or by one of the
// functions made for a single family of features. Some ways also put a copy of the base frame into
// the caller's lists, for the quick result. For sharpness, Candidates filters the frames, and
// Comparison keeps them locked until the library has scored them.
constexpr int kSelectionEvent = 287, kEventTimeoutMs = 2000;

// Captures for which select keeps metaIndex without comparing. A single frame counts only when
// input 0 is YUV; a single frame of another type still goes through the switch on the feature
// type.
bool isScaledOnly(PictralData* data, int featureType) {
    const int scene = data->param("capture_scene", 0);
    if (featureType == FEATURE_TYPE_HDR || featureType == FEATURE_TYPE_LLH || scene == 12 || scene == 13) return true;
    VynBufferDesc desc;
    getImageBufferDesc(data, desc, 0);
    return data->frameNum == 1 && getDataType(desc.format) == DATA_TYPE_YUV;
}

// The frames that a sharpness selection compares.
class Candidates {
public:
    Candidates(const PictralData& data, int featureType) : mData(data), mFeatureType(featureType) {
        // The last exposure value in the list is the one to match: with -24, 0, 0 it is 0, and
        // takes accepts frames 1 and 2 but not 0. Without a list all the values are 0, so each
        // frame matches.
        const int count = data.pParamsHolder->getArray("input_ev_list:", mEvs, std::size(mEvs));
        mReferenceEv = count > 0 ? mEvs[count - 1] : 0;
    }
    // To be asked of each frame in order.
    bool takes(int i) {
        if (mFeatureType == FEATURE_TYPE_ZOOMHDR) return true;
        if (mData.vynInputBuff[i].role != mMasterRole) return false;
        // For these types the position decides and the exposure values are ignored.
        constexpr int kByPosition[] = {FEATURE_TYPE_AHDR, FEATURE_TYPE_MDAH, 47};
        if (std::find(std::begin(kByPosition), std::end(kByPosition), mFeatureType) != std::end(kByPosition))
            return i < mMasterFrames;
        // Each accepted frame uses up one of mMasterFrames, so asking twice about a frame would
        // count it twice. With a limit of 2 and the values 0, -12, 0, 0, frames 0 and 2 are taken.
        // A limit below 1 means no limit.
        return mEvs[i] == mReferenceEv && (mMasterFrames < 1 || mTaken++ < mMasterFrames);
    }

private:
    // Declared first because mMasterRole and mMasterFrames are initialised from it.
    const PictralData& mData;
    const int mFeatureType;
    const int mMasterRole = mData.param("master_role", 0);
    const int mMasterFrames = mData.param("capture_mfnr_num", 0);
    int32_t mEvs[kMaxInputFrames]{};
    int32_t mReferenceEv = 0;
    int mTaken = 0;
};

uint32_t formatOf(PictralData& data, int i) {
    VynBufferDesc desc;
    getImageBufferDesc(&data, desc, i);
    return desc.format;
}

std::string frameText(const PictralData& data, int i) {
    const VYNBufferInfo& frame = data.vynInputBuff[i];
    return "[" + std::to_string(i) + "/" + std::to_string(data.frameNum) +
           "] frameId: " + std::to_string(frame.frameId) + ", timestamp: " + std::to_string(frame.timestamp) +
           ", role: " + std::to_string(frame.role);
}

// Frames of one kind, locked while they are compared.
class Comparison {
public:
    // Takes a frame in if it can be locked, has a supported format and matches the frames already
    // there. Its position in the comparison can differ from its index in the capture, so mIndices
    // keeps the way back.
    bool add(AHardwareBuffer* buffer, int index) {
        // The lock is made in place in the deque, which doesn't move its elements as it grows at
        // the end.
        const PlaneLock& lock = mLocks.emplace_back(buffer, kLockRead);
        const ClarityFrames like = lock ? clarityFrames(lock.planes) : ClarityFrames{};
        if (like.format == 0 || (!mIndices.empty() && !isSame(like))) {
            // Unlocks the refused frame at once; the reference lock is dead from here on.
            mLocks.pop_back();
            return false;
        }
        mFrames = like;
        // This address is good only while the lock is held, so the locks stay in mLocks until run
        // has finished.
        mPlanes.push_back(lock.planes.planes[0].data);
        mIndices.push_back(index);
        return true;
    }
    // To be called once, after the last add. The library writes through scores into sharpness and
    // brightness, by position. Afterwards the locks are dropped and the addresses in mPlanes must
    // not be used, but mIndices stays for sharpest.
    void run(const ClarityLibrary& library) {
        mFrames.count = static_cast<int32_t>(mPlanes.size());
        mFrames.plane0 = mPlanes.data();
        ClarityScores scores{sharpness, brightness};
        library.pClarityEvaluate(&mFrames, &scores);
        mLocks.clear();
    }
    // Among the frames at these positions; the capture's own choice when none has a score.
    int sharpest(const PictralData& data, int first, int end) const {
        int index = data.metaIndex;
        float best = 0;
        // end may lie beyond the frames that were really added, so the size bounds it too.
        for (int position = first; position < std::min(end, size()); ++position) {
            const int i = mIndices[position];
            VYN_LOGI(LOGIC, "%s, sharpness: %f, brightness: %f", frameText(data, i).c_str(), sharpness[position],
                     brightness[position]);
            // Best starts at 0 and the test is strict: a score of 0 doesn't win, and of two equal
            // scores the earlier frame keeps its place.
            if (!(sharpness[position] > best)) continue;  // NaN is no score
            best = sharpness[position];
            index = i;
        }
        return index;
    }
    int size() const { return static_cast<int>(mIndices.size()); }

    float sharpness[kScoredFrames]{}, brightness[kScoredFrames]{};

private:
    // One ClarityFrames describes all the planes to the library, so frames of another layout can't
    // join.
    bool isSame(const ClarityFrames& other) const {
        return other.width == mFrames.width && other.height == mFrames.height && other.rowStride == mFrames.rowStride &&
               other.format == mFrames.format;
    }
    std::deque<PlaneLock> mLocks;
    std::vector<void*> mPlanes;
    std::vector<int> mIndices;
    ClarityFrames mFrames{};
};

void collectFrames(PictralData& data, int featureType, Comparison& out) {
    Candidates candidates(data, featureType);
    // takes comes first, so a frame that add refuses has already used up its share of the limit in
    // Candidates.
    for (int i = 0; i < inputCount(data); ++i)
        if (candidates.takes(i) && !out.add(data.vynInputBuff[i].imageBuffer, i))
            VYN_LOGE(LOGIC, "%s, unsupported format: %d", frameText(data, i).c_str(), formatOf(data, i));
}

// Frames of a parallel capture were measured when they came.
void collectScores(PictralData& data, int featureType, float* out) {
    Candidates candidates(data, featureType);
    // Scores are stored by the frame's index in the capture; frames left out keep the value that
    // out had.
    for (int i = 0; i < inputCount(data); ++i) {
        if (!candidates.takes(i)) continue;
        const uint32_t format = formatOf(data, i);
        if (format == kNv21 || format == kNv12)
            out[i] = data.vynInputBuff[i].sharpness;
        else
            VYN_LOGI(LOGIC, "%s, unsupported format: %d", frameText(data, i).c_str(), format);
    }
}

}  // namespace

// For callers that want only the index. The choice may still make copies for the quick result, so
// this overload gives it lists of its own and releases what they hold.
int VYNRefFrameSelector::getReference(PictralData* data) {
    std::vector<VYNBufferInfo> buffers;
    std::vector<void*> logicMetadata, physicMetadata;
    const int index = getReference(data, buffers, logicMetadata, physicMetadata, nullptr);
    for (const VYNBufferInfo& frame : buffers) {
        VYN_BUFFER_RELEASE(frame.imageBuffer);
        VYN_BUFFER_RELEASE(frame.tdataBuffer);
    }
    for (const auto* list : {&logicMetadata, &physicMetadata})
        for (void* metadata : *list) VYN_FREE(metadata);
    data->pParamsHolder->remove("raw_remosaic_done");  // only the quick result's image was binned
    return index;
}

int VYNRefFrameSelector::getReference(PictralData* data, std::vector<VYNBufferInfo>& buffers,
                                      std::vector<void*>& logicMetadata, std::vector<void*>& physicMetadata,
                                      rect_info_t* crop) {
    // Declared first and so released last: the priority, the timer and the resource are given back
    // while other selections still wait.
    std::lock_guard lock(mMutex);
    const ZMUResource resource(kSelectionEvent, kEventTimeoutMs);
    const AutoTimeCalculater timer("parallel_proc_unit_getReference", 0, 0);
    const SelectingPriority priority(mThreadPriority, "select frame");
    // Holds the caller's own lists, so what the ways of choosing add ends up there, and the caller
    // must release it.
    References references{buffers, logicMetadata, physicMetadata};
    return select(data, references, crop);
}

int VYNRefFrameSelector::select(PictralData* data, References& out, rect_info_t* crop) {
    // In a burst only picture number 1 has a base, frame 0; the others get -1. No quick copy is
    // made for a burst.
    if (data->param("burst_shot", false)) return data->param("rec_burst_number", 0) == 1 ? 0 : -1;
    VYN_LOGI(LOGIC, "mode: %d, identity: %lld, logicCameraId: %d, capture frameNum: %d, params: %s", data->capMode,
             static_cast<long long>(data->identity), data->logicCameraId, data->frameNum,
             data->pParamsHolder->toString().c_str());

    const int featureType = data->param("capture_feature_type", 0);
    // Tested before the switch, so HDR and LLH captures don't reach it.
    if (isScaledOnly(data, featureType)) {
        scaleReference(data, data->metaIndex, out);
        return data->metaIndex;
    }
    switch (featureType) {
        case FEATURE_TYPE_UN:
            return -1;
        case FEATURE_TYPE_MFNR:
        case FEATURE_TYPE_MCH:
        case FEATURE_TYPE_MFH:
        case FEATURE_TYPE_HU:
        case FEATURE_TYPE_RMSCMFF: {
            // Only the first entry of algoFlag counts; an empty list goes by timestamp.
            const bool isMfnr = !data->algoFlag.empty() && data->algoFlag.front() == ALGO_TYPE_MFNR;
            return isMfnr ? selectByAnchorPick(data, out) : selectByTimestamp(data, out);
        }
        // turbo fusion
        case FEATURE_TYPE_SNT:
        case FEATURE_TYPE_SNH:
        case FEATURE_TYPE_SNF:
        case FEATURE_TYPE_SPS:
        case FEATURE_TYPE_TR:
        case FEATURE_TYPE_TRIZ:
        case FEATURE_TYPE_TR2D:
        case FEATURE_TYPE_TRIZQBC:
        case FEATURE_TYPE_TRIZ2D:
        case FEATURE_TYPE_TRFB2D:
        case FEATURE_TYPE_TRIZ2DQBC:
        case FEATURE_TYPE_TRFLQBC:
        case FEATURE_TYPE_TRNZSL_IZQBC:
            return getTurboFusionReference(data, out, crop);
        // hybrid raw
        case FEATURE_TYPE_HR:
        case FEATURE_TYPE_HRIZ:
        case FEATURE_TYPE_HRIZQ:
        case FEATURE_TYPE_HRQB:
        case FEATURE_TYPE_HR2EXP:
        case FEATURE_TYPE_HRIZM2D:
        case FEATURE_TYPE_HR_BIN:
        case FEATURE_TYPE_HRIZMQBC:
        case FEATURE_TYPE_HR10XQBC:
        case FEATURE_TYPE_HR2EXPRE:
        case FEATURE_TYPE_HRIZM2D_QBC:
            return getHybridRawReference(data, out, crop);
        case FEATURE_TYPE_Y_SR:
            return getYuvsrReference(data, out, crop);
        case FEATURE_TYPE_SUPERRAW:
            return getSuperRawReference(data, out);
        case FEATURE_TYPE_SP:
            return getSuperPhotoReference(data, out);
        case FEATURE_TYPE_EDOF2D:
        case FEATURE_TYPE_EDOFBIN:
            return getEdofReference(data, out);
        default:
            return selectBySharpness(data, featureType, out);
    }
}

// The camera has measured each frame.
int VYNRefFrameSelector::selectByAnchorPick(PictralData* data, References& out) {
    int count = data->param("capture_mfnr_num", 0);
    // 0 means that the number isn't told. The loop is bounded by the inputs as well, so 6 is safe
    // to assume for a shorter capture.
    if (count == 0) count = 6;
    int index = data->metaIndex;
    float best = 0;
    for (int i = 0; i < std::min(count, inputCount(*data)); ++i) {
        float sharpness = 0;
        if (VYNMetadata::getRecord(data->logicMetadata[i], vendorTags(data->pVendorTAG),
                                   "com.qti.node.anchorpick.Sharpness", &sharpness,
                                   sizeof(sharpness)) != sizeof(sharpness)) {
            VYN_LOGE(LOGIC, "get anchorpick Sharpness fail");
            index = 0;
            continue;
        }
        VYN_LOGI(LOGIC, "get anchorpick Sharpness %f", sharpness);
        // Of two equal values the earlier frame stays, and NaN fails the test like a value of 0.
        if (!(sharpness > best)) continue;
        best = sharpness;
        index = i;
    }
    data->pParamsHolder->set("ref_frame_index", static_cast<int64_t>(index));
    VYN_LOGI(LOGIC, "get anchorpick : %lld", static_cast<long long>(index));
    if (isAlgoEnabled(data, ALGO_TYPE_MFNR) && isAlgoEnabled(data, ALGO_TYPE_BOKEH))
        releaseSlaveBuffer(data, index, -1);
    // Here the quick result gets a copy of the frame itself, not a scaled one.
    if (data->param("quick_jpeg_version", 1) == 2) copyReference(data, index, out);
    return index;
}

// A frame that names another one as its reference tells that none of these is the base.
int VYNRefFrameSelector::selectByTimestamp(PictralData* data, References& out) {
    const int index = data->metaIndex;
    // Guards the access to logicMetadata; scaleReference makes its own check of the index.
    const bool isFrame = index >= 0 && index < inputCount(*data);
    const auto timestamp =
        VYNMetadata::getValue<int64_t>(isFrame ? data->logicMetadata[index] : nullptr, vendorTags(data->pVendorTAG),
                                       "com.kelmar.ref.frame.timestamp", 0);
    // The quick result gets its image even when the answer below is -1.
    scaleReference(data, index, out);
    return timestamp != 0 ? -1 : index;
}

int VYNRefFrameSelector::selectBySharpness(PictralData* data, int featureType, References& out) {
    // Without the library nothing can be compared, and sharpness_value isn't set either.
    if (!mZAROps.pLibHandle) {
        VYN_LOGE(LOGIC, "mZAROps.pLibHandle is null");
        return data->metaIndex;
    }
    float scores[kMaxInputFrames]{};
    Comparison comparison;
    // A parallel capture leaves comparison empty, so sharpest will answer with metaIndex.
    if (data->param("is_vyn_parallel_mode", false)) {
        collectScores(*data, featureType, scores);
    } else {
        collectFrames(*data, featureType, comparison);
        comparison.run(mZAROps);
    }

    int first = 0, end = comparison.size();
    if (featureType == FEATURE_TYPE_ZOOMHDR) {
        // Only the second half of the first capture_mfnr_num frames competes: 8 frames give
        // positions 4 to 7. The clamp keeps the range within the inputs, for the copy below as
        // well.
        end = std::clamp(data->param("capture_mfnr_num", 0), 0, inputCount(*data));
        first = end / 2;
    }
    std::copy(comparison.sharpness + first, comparison.sharpness + end, scores + first);
    const int index = comparison.sharpest(*data, first, end);
    // One value for each input; a place without a score holds 0.
    data->pParamsHolder->setArray("sharpness_value", scores, inputCount(*data));
    if (featureType == FEATURE_TYPE_SWMF) scaleReference(data, index, out);
    return index;
}

}  // namespace android
