/*
 * Edits a quick picture's list of algorithms in place, adding, dropping and moving entries.
 * chooseInitAlgos settles the list for setting algorithms up, chooseWorkAlgos the one for the work
 * itself, and both share the face and filter steps. Apart from the tones that go behind the HDR
 * transform, additions go in at the front, so a later step puts its algorithm before those of
 * earlier steps. The order of the calls is therefore part of the result.
 */
#include "reference/process/QuickAlgoList.h"

#include "base/VYNJsonParser.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>

namespace android {
namespace {

using List = std::vector<AlgoType>;

bool contains(const List& list, AlgoType type) { return std::find(list.begin(), list.end(), type) != list.end(); }
void remove(List& list, AlgoType type) { std::erase(list, type); }
void toFront(List& list, AlgoType type) { list.insert(list.begin(), type); }

bool isOneOf(VYNCapMode mode, std::initializer_list<VYNCapMode> modes) {
    return std::find(modes.begin(), modes.end(), mode) != modes.end();
}

// The widest camera straightens faces itself.
void chooseFaceAlgos(PictralData& record) {
    List& list = record.algoFlag;
    if (!contains(list, ALGO_TYPE_FACE_RECTIFY)) return;
    // A ratio that went through a float still matches: 0.6f lies some 2.4e-8 away from 0.6, and
    // the limit is about 1.2e-7. A missing ratio counts as 1.0 and doesn't match.
    if (std::abs(record.param("zoom_ratio", 1.0) - 0.6) < std::numeric_limits<float>::epsilon()) {
        remove(list, ALGO_TYPE_FACE_RECTIFY);
    } else if (contains(list, ALGO_TYPE_FACE_BEAUTY)) {
        // Taken out and put in again, so that beauty comes before the straightening wherever it
        // stood.
        remove(list, ALGO_TYPE_FACE_BEAUTY);
        toFront(list, ALGO_TYPE_FACE_BEAUTY);
    }
}

void chooseFilter(PictralData& record) {
    // Both switches count as on when they are missing, so the filter goes only when both are off.
    if (!record.param("filter_enable", true) && !record.param("blacksoft_enable", true))
        remove(record.algoFlag, ALGO_TYPE_FILTER);
}

// Pictures of a burst that nobody sees first do without the finest tones.
void simplifyBurstPicture(PictralData& record, const PictralData& capture) {
    if (capture.param("burst_capture_type", -1) != 2 || record.param("is_multi_burst_capture_cover", false)) return;
    // This also takes away the transform that chooseWorkAlgos has just put in front. Without
    // BASIC_TONE, chooseTone changes nothing afterwards.
    remove(record.algoFlag, ALGO_TYPE_HDR_TRANSFORM);
    remove(record.algoFlag, ALGO_TYPE_BASIC_TONE);
    record.pParamsHolder->set("r2y_output_format", 35);
    record.pParamsHolder->set("ultra_hdr_enable", 0);
    record.pParamsHolder->set("hdr_trans_srgb_in", 0);
}

void chooseTone(PictralData& record, bool needsCoupleHdr) {
    List& list = record.algoFlag;
    if (!contains(list, ALGO_TYPE_BASIC_TONE)) return;
    remove(list, ALGO_TYPE_BASIC_TONE);
    if (record.param("ultra_hdr_enable", false)) {
        const auto first = std::find(list.begin(), list.end(), ALGO_TYPE_HDR_TRANSFORM);
        if (first == list.end()) return;
        // Inserting may move the list's memory, so the next position comes from the returned
        // iterator and not from first. In professional mode HDR_TRANSFORM, X becomes
        // HDR_TRANSFORM, BASIC_TONE_LMT, BASIC_TONE_VIG, X.
        const auto behind = list.insert(first + 1, ALGO_TYPE_BASIC_TONE_LMT);
        if (isOneOf(record.capMode, {CAP_MODE_PROFESSIONAL, CAP_MODE_MASTER}))
            list.insert(behind + 1, ALGO_TYPE_BASIC_TONE_VIG);
        return;
    }
    if (!isOneOf(record.capMode, {CAP_MODE_PROFESSIONAL, CAP_MODE_STRATA, CAP_MODE_MASTER, CAP_MODE_STRATA_PARALLEL}))
        return;
    if (!needsCoupleHdr) return toFront(list, ALGO_TYPE_BASIC_TONE);
    remove(list, ALGO_TYPE_COUPLE_HDR);
    // Each one goes before the last, so the list then begins with BASIC_TONE_LMT_ODT, COUPLE_HDR,
    // BASIC_TONE_VIG.
    for (const AlgoType type : {ALGO_TYPE_BASIC_TONE_VIG, ALGO_TYPE_COUPLE_HDR, ALGO_TYPE_BASIC_TONE_LMT_ODT})
        toFront(list, type);
}

}  // namespace

void chooseInitAlgos(PictralData& record, bool isRaw) {
    List& list = record.algoFlag;
    chooseFaceAlgos(record);
    if (VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.chdr.support", false, "") &&
        (contains(list, ALGO_TYPE_TURBO_HDR) || contains(list, ALGO_TYPE_HYBRIDRAW)))
        toFront(list, ALGO_TYPE_COUPLE_HDR);
    else
        remove(list, ALGO_TYPE_COUPLE_HDR);
    // With couple HDR supported, a raw ultra HDR picture that lists just TURBO_HDR ends as
    // HDR_TRANSFORM, RAW2YUV, COUPLE_HDR, TURBO_HDR.
    if (isRaw && !contains(list, ALGO_TYPE_RAW2YUV)) toFront(list, ALGO_TYPE_RAW2YUV);
    chooseFilter(record);
    if (record.param("ultra_hdr_enable", false) && !contains(list, ALGO_TYPE_HDR_TRANSFORM))
        toFront(list, ALGO_TYPE_HDR_TRANSFORM);
}

void chooseWorkAlgos(PictralData& record, const PictralData& capture) {
    List& list = record.algoFlag;
    chooseFaceAlgos(record);
    if (record.param("ultra_hdr_enable", false)) {
        toFront(list, ALGO_TYPE_HDR_TRANSFORM);
        record.pParamsHolder->set("hdr_trans_srgb_in", 1);
    }
    simplifyBurstPicture(record, capture);
    const bool needsCoupleHdr = record.param("quick_jpeg_need_chdr", false);
    remove(list, ALGO_TYPE_COUPLE_HDR);
    if (needsCoupleHdr) toFront(list, ALGO_TYPE_COUPLE_HDR);
    chooseTone(record, needsCoupleHdr);
    if (record.param("ref_frame_from_preview", false)) remove(list, ALGO_TYPE_RECTIFY);
    chooseFilter(record);
}

}  // namespace android
