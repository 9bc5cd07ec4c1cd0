#pragma once

#include <pictral/VYNRecords.h>

#include <atomic>
#include <cstdint>
#include <shared_mutex>

namespace android {

constexpr int kPreviewResults = 128;

// The results of the last preview frames, frame n at entry n modulo 128. The mutex is held exclusively around each
// write of a slot and shared around each copy.
extern ProcessDataResult g_previewResultData[kPreviewResults];
extern std::atomic<uint32_t> g_lastResultFrameIdx;
extern std::shared_mutex g_previewResultMutex;

// What the video pipeline finds, from one result to another.
void takeVideoResult(const ProcessDataResult& from, ProcessDataResult& to);

void convertAsdResult(const ASDPipelineResultOld& from, ASDPipelineResult& to);

}  // namespace android
using android::convertAsdResult;
using android::g_lastResultFrameIdx;
using android::g_previewResultData;
using android::g_previewResultMutex;
using android::kPreviewResults;
using android::takeVideoResult;
