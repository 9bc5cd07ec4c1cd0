/*
 * Asks the client for the watermark of a quick picture, waits for the answer and has it drawn. The
 * constructor sends the request early, so that the client can work alongside the algorithms;
 * doWaterMarkIfNeed takes the answer later and lends it to the record while the watermark
 * algorithm runs. A valid mAnswer means that an answer is still owed. The destructor sees to one
 * that wasn't taken, so that its blocks are released when it comes.
 */
#include "reference/process/QuickWatermark.h"

#include "base/AutoTimeCalculater.h"
#include "model/CaptureKind.h"
#include "reference/process/QuickAlgoList.h"
#include "reference/process/VYNRefFrameProcessor.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDataUtils.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <chrono>
#include <exception>
#include <memory>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace android {
namespace {

constexpr std::chrono::seconds kLongestWait{10};  // less than the worker's watchdog allows

// A missing version counts as 1 and a missing switch as off, so a picture has to ask for this
// outright.
bool wantsWatermark(PictralData& record) {
    return record.param("quick_jpeg_version", 1) == 2 && record.param("quick_jpeg_watermark_process_in_vyn", false) &&
           isAlgoEnabled(&record, ALGO_TYPE_WATERMARK);
}

// Names and values by turns. The size is that of the upright picture.
std::vector<std::string> requestFor(const PictralData& record) {
    int width = record.param("output_width", 0), height = record.param("output_height", 0);
    const int orientation = VYNMetadata::getValue(record.logicMetadata[0], ANDROID_JPEG_ORIENTATION, int32_t{0});
    VYN_LOGI(ALGO_WATERMARK, "outputWidth=%d, outputHeight=%d, orientation=%d", width, height, orientation);
    // A quarter turn swaps the sides: an output of 4000x3000 with orientation 90 is asked for as
    // 3000 wide and 4000 high.
    if (orientation == 90 || orientation == 270) std::swap(width, height);
    std::vector<std::string> texts{"jpeg_width", std::to_string(width),          "jpeg_height", std::to_string(height),
                                   "identity",   std::to_string(record.identity)};
    for (const char* key :
         {"watermark_iso", "watermark_focalLength35Mm", "watermark_lens_aperture", "watermark_exposure_time"})
        texts.insert(texts.end(), {key, record.param(key)});
    texts.insert(texts.end(), {"quick_type", "quick_bitmap"});
    return texts;
}

// What the client's function threw ends here.
std::optional<slogan_info_v> result(std::future<slogan_info_v>& answer) {
    try {
        // Getting the answer uses up the future, even when it throws. isAsked is false from then
        // on, and the destructor has nothing left to do.
        return answer.get();
    } catch (const std::exception& error) {
        VYN_LOGE(ALGO_WATERMARK, "no watermark from the client: %s", error.what());
        return std::nullopt;
    }
}

void releaseWhenItComes(std::future<slogan_info_v>& answer) {
    if (auto watermark = result(answer)) VYNDataUtils::releaseSloganParam(*watermark);
}

}  // namespace

QuickWatermark::QuickWatermark(PictralData& record, std::shared_ptr<void> work) : mWork(std::move(work)) {
    if (!wantsWatermark(record)) return;
    VYN_LOGI(ALGO_WATERMARK, "getQuickWaterMarkFromAppIfNeed: begin");
    // Without the callback nobody can answer; mAnswer stays invalid and the picture goes on
    // without a watermark.
    if (record.param<int64_t>("jni_custom_data_callback_ptr", 0) == 0) return;
    mAnswer = VYNDataUtils::getWaterMarkFromApp(&record, requestFor(record), true);
    VYN_LOGI(ALGO_WATERMARK, "getQuickWaterMarkFromAppIfNeed: end, identity: %lld, pGetWaterMarkInfo: %p",
             static_cast<long long>(record.identity), static_cast<void*>(this));
}

QuickWatermark::~QuickWatermark() {
    // A deferred answer hasn't been computed, so there are no blocks to release.
    if (!mAnswer.valid() || mAnswer.wait_for(std::chrono::seconds(0)) == std::future_status::deferred) return;
    // Shared with the thread's function, so that the future is still at hand here when the thread
    // can't be started.
    const auto answer = std::make_shared<std::future<slogan_info_v>>(std::move(mAnswer));
    try {
        std::thread([answer, work = std::move(mWork)]() mutable {
            releaseWhenItComes(*answer);
            work.reset();  // the processor may end from here on
        }).detach();
    } catch (const std::system_error&) {
        VYN_LOGW(ALGO_WATERMARK, "no thread for a late watermark: it is waited for here");
        releaseWhenItComes(*answer);
    }
}

std::optional<slogan_info_v> QuickWatermark::take() {
    // A timeout leaves the future valid, and the destructor takes care of the late answer. A
    // deferred one isn't a timeout: it is computed here, on the calling thread.
    if (mAnswer.wait_for(kLongestWait) != std::future_status::timeout) return result(mAnswer);
    VYN_LOGE(ALGO_WATERMARK, "the client takes too long for the watermark");
    return std::nullopt;
}

// Draws the client's watermark into the picture. False when there is none.
bool VYNRefFrameProcessor::doWaterMarkIfNeed(PictralData& record, QuickWatermark& watermark) {
    if (!watermark.isAsked()) return false;
    VYN_LOGI(ALGO_WATERMARK, "identity: %lld, pGetWaterMarkInfo: %p", static_cast<long long>(record.identity),
             static_cast<void*>(&watermark));
    AutoTimeCalculater timer("doWaterMarkIfNeed", 0, 0);
    const auto description = watermark.take();
    if (!description) return false;
    const int waited = timer.getTimeConsume();
    // The algorithm gets the record alone, so the client's description stands in for the capture's
    // own until the drawing is over.
    const slogan_info_v ofCapture = std::exchange(record.sloganInfo, *description);
    // A place that the client didn't give becomes 0, which also overwrites what the record held
    // before.
    for (const auto& [key, finalKey] : kWatermarkPlaces)
        record.pParamsHolder->set(
            key, static_cast<int32_t>(VYNParamsHolder::get<int64_t>(description->reserveValue, key, 0)));

    const auto draw = mAlgoInterface->getWrapperAlgo(ALGO_TYPE_WATERMARK)->refProcess;
    // A failed drawing is logged and no more: the blocks are still released, the capture's
    // description still goes back, and the result is true.
    if (draw && draw(&record) != 0)
        VYN_LOGI(ALGO_WATERMARK, "Watermark processing failed, quick bitamp use tmp or original input.");
    VYN_LOGI(ALGO_WATERMARK, "getWatermarkCb: water mark param: %s, getWaterMarkTime: %lld",
             description->toStr().c_str(), static_cast<long long>(waited));
    VYNDataUtils::releaseSloganParam(record.sloganInfo);
    record.sloganInfo = ofCapture;
    return true;
}

}  // namespace android
