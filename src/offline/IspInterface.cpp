/*
 * Runs the hardware steps of a capture: conversion, refinement, merging and encoding. Each step
 * picks the client for its kind of work, takes that client's lock and hands the record to the
 * function that drives the hardware, so two captures never share a client at once. Without
 * registration the steps differ: ipeProcess and r2rProcess let the capture go on with 0, while
 * conversion and merging answer -1. Converting a single frame goes through a temporary record and
 * then takes the same path as a burst.
 */
#include <pictral/IspInterface.h>

#include "offline/HwProcess.h"
#include "offline/HwSteps.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"

#include <pictral/JpegCodecState.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <chrono>
#include <thread>
#include <utility>

namespace android {
namespace {

// The colon belongs to the key. copyParameters writes under it and b2yUpdateMetadata reads it, so
// both must use this constant.
constexpr char kEvList[] = "input_ev_list:";
constexpr int kMostEvs = 20;

// Creating and processing both choose their client here. The parameter must be the same for both,
// or the session is made in one client and looked for in the other.
HwClient& bayerClient(const PictralData& data) {
    return hwClient(data.param("quick_jpeg_b2y", false) ? HW_REF_B2Y : HW_B2Y);
}
HwClient& refiningClient(const PictralData& data) {
    return hwClient(data.param("quick_jpeg_y2y", false) ? HW_REF_IPE : HW_IPE);
}

// The lock is held during the whole creation, so a session can't be replaced while a picture is
// going through the same client.
int create(HwClient& step, PictralData* data) {
    std::lock_guard lock(step.use);
    return step.create(data);
}

// Waits for a step that is using the client, and gives 0 whether or not there was a session to
// end.
int destroy(HwStep step) {
    std::lock_guard lock(hwClient(step).use);
    hwClient(step).end();
    return 0;
}

// The sign is tested first and the limit is a subtraction, so a huge first slot can't overflow as
// first + frames could. A run of no frames passes.
bool areSlots(int first, int frames) { return first >= 0 && frames <= kMaxInputFrames - first; }

// Switches a control on that must not be off for a picture.
void switchOn(camera_metadata* metadata, uint32_t tag, const char* name, const char* shortName) {
    uint8_t mode = 0;
    if (VYNMetadata::getRecord(metadata, tag, &mode, sizeof(mode)) == 0) return;
    VYN_LOGI(ALGO_ISPDEVICE, "%s : %d", shortName, mode);
    // Only 0, which is OFF for both tags that come here, is replaced. 1 means FAST for shading and
    // ON for exposure; another mode that the camera chose stays.
    if (mode != 0) return;
    mode = 1;
    if (VYNMetadata::setMetadata(metadata, tag, &mode, 1) == 0)
        VYN_LOGI(ALGO_ISPDEVICE, "set metadata: %s, value: %d", name, mode);
    else
        VYN_LOGE(ALGO_ISPDEVICE, "failed to set metadata: %s", name);
}

// A record for one frame of another, with references of its own on the buffers.
void borrowFrame(PictralData& record, const PictralData& source, const VYNBufferInfo& frame, int index) {
    record.frameIndex = static_cast<int32_t>(frame.frameId);
    record.capMode = source.capMode;
    record.logicCameraId = source.logicCameraId;
    record.physicCameraId = source.physicCameraId;
    record.pVendorTAG = source.pVendorTAG;
    record.pVendorTAGExt = source.pVendorTAGExt;
    record.algoFlag = source.algoFlag;
    record.frameNum = 1;
    // The metadata are copied because b2yUpdateMetadata writes into those of the record, and the
    // source's should stay as they were.
    record.logicMetadata[0] = VYNMetadata::copyMetadata(logicMetadataOf(source, index));
    if (index >= 0 && index < kMaxInputFrames)
        record.physicMetadata[0] = VYNMetadata::copyMetadata(source.physicMetadata[index]);

    // The assignment copies bare pointers. The image and tuning buffers get a reference each
    // below; the other two get none, so the record must not keep them.
    VYNBufferInfo& slot = record.vynInputBuff[0];
    slot = frame;
    slot.subImageBuffer = nullptr;
    slot.nativeBlock = nullptr;
    for (AHardwareBuffer* buffer : {slot.imageBuffer, slot.tdataBuffer})
        if (buffer) VYN_BUFFER_ACQUIRE(buffer);
}

// Hands on only what the conversion of a single frame needs. The first two get a definite value
// even if the source has none.
void copyParameters(VYNParamsHolder& params, const PictralData& source) {
    params.set("ultra_hdr_enable", source.param("ultra_hdr_enable", false));
    params.set("capture_master_pipeline", source.param("capture_master_pipeline", 1));
    for (const char* key : {"capture_feature_type", "raw_remosaic_done", "quick_jpeg_need_chdr"})
        params.set(key, source.param(key));
    using Numbers = VYNParamsHolder::Converter<int>;
    // The array needs no initial values, since only as many numbers are written out as were read,
    // 20 at most.
    int evs[kMostEvs];
    params.set(kEvList, Numbers::array2str(evs, Numbers::str2array(source.param("thdr_ev_list"), evs, kMostEvs)));
}

// Frames that were sent before a failure still go into the record.
int convertBurst(PictralData* data, int input, int metadata, int output, bool useInputSize, VYNRECT* crop, int frames) {
    // Slots advance together: with input 2, metadata 0 and 3 frames, slot 2 goes with metadata 0,
    // 3 with 1 and 4 with 2, and only slot 4 is sent as the last.
    const bool isQuick = data->param("quick_jpeg_b2y", false);
    const int delay = isQuick && data->capMode == CAP_MODE_COMMON
                          ? VYNJsonParser::getJsonValue("com.kelmar.quickjpeg.b2y.delay", 0, "")
                          : 0;
    // Held over the pauses, too, so that no other conversion on this client gets between the
    // frames of a burst.
    std::lock_guard lock(bayerClient(*data).use);
    for (int i = 0; i < frames; ++i) {
        const bool isLast = i == frames - 1;
        if (hwB2YDoProcess(data, input + i, metadata + i, output + i, useInputSize, crop, isLast) != 0) {
            // After a failure in the middle no frame follows that is marked as the last, so the
            // burst is ended here, still under the lock.
            finishB2Y(data);
            return -1;
        }
        VYN_LOGI(ALGO_ISPDEVICE, "[%d/%d] b2yProcess success", i, frames);
        // Pauses lie between frames only: 3 frames with a delay of 10 ms wait 20 ms in all.
        if (isLast || delay <= 0) continue;
        VYN_LOGI(ALGO_ISPDEVICE, "quick jpeg b2y need delay %d ms", delay);
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
    }
    return 0;
}

}  // namespace

// ---- steps of a capture

int ipeProcess(PictralData* data) {
    if (isMTKPlatform()) return 0;
    VYN_TRACE("ipeProcess");
    // A missing parameter counts as 1, so only an explicit 0 skips the refinement.
    if (gHWJpegInit && data->param("tfe_need_y2y", 1) != 0) {
        std::lock_guard lock(refiningClient(*data).use);
        // The result isn't passed on: a capture goes on with the image it has, and 0 from here
        // doesn't tell that it was refined.
        hwIPEDoProcess(data);
    } else {
        VYN_LOGW(ALGO_ISPDEVICE, "ipe register failed, bypass");
    }
    return 0;
}

int b2yProcess(PictralData* data, int input, int metadata, int output, bool useInputSize, VYNRECT* crop, int frames) {
    VYN_TRACE("b2yProcess");
    const bool isQuick = data->param("quick_jpeg_b2y", false);
    // A quick JPEG may pass without either registration flag. All three runs of slots are checked
    // before the first frame, so a bad range converts nothing.
    const bool isPossible = (gHWJpegInit || gHWB2yInit || isQuick) && areSlots(input, frames) &&
                            areSlots(metadata, frames) && areSlots(output, frames);
    if (!isQuick) VYN_LOGI(ALGO_ISPDEVICE, "b2yProcess lock");
    const int result = isPossible ? convertBurst(data, input, metadata, output, useInputSize, crop, frames) : -1;
    VYN_LOGI(ALGO_ISPDEVICE, "b2yProcess, inputNum: %d, gHWJpegInit: %d, result: %d", data->frameNum, gHWJpegInit,
             result);
    if (!isQuick) VYN_LOGI(ALGO_ISPDEVICE, "b2yProcess unlock");
    return result;
}

int b2yProcess(PictralData* data, VYNBufferInfo frame, void** image, void** tuningData, int cropWidth, int cropHeight,
               int frameIndex, VYNRECT* crop, bool isQuickJpeg) {
    // Input, metadata and output all use slot 0 of this record, so the converted image is found
    // where the frame was put.
    PictralData record;
    record.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    borrowFrame(record, *data, frame, frameIndex);
    copyParameters(*record.pParamsHolder, *data);
    record.pParamsHolder->set("crop_width", cropWidth);
    record.pParamsHolder->set("crop_height", cropHeight);
    record.pParamsHolder->set("quick_jpeg_b2y", isQuickJpeg);
    record.pParamsHolder->set("ref_frame_index", frameIndex);
    // Must follow borrowFrame and copyParameters, as it reads the metadata and the exposure list
    // that they put into the record.
    b2yUpdateMetadata(&record, 0);
    const int result = b2yProcess(&record, 0, 0, 0, false, crop, 1);
    // On failure the caller's pointers aren't written.
    if (result != 0) return result;
    VYNBufferInfo& converted = record.vynInputBuff[0];
    *image = std::exchange(converted.imageBuffer, nullptr);
    // Taking the pointer out of the record passes its reference to the caller. If the caller
    // doesn't ask for the tuning data, they stay with the record.
    if (tuningData) *tuningData = std::exchange(converted.tdataBuffer, nullptr);
    return 0;
}

int b2yUpdateMetadata(PictralData* data, int index) {
    if (!isQcomPlatform()) return 0;
    camera_metadata* metadata = logicMetadataOf(*data, index);
    if (!metadata) return 0;
    // In this mode the changes go to the metadata of the physical camera, if there are any,
    // instead of the logical ones.
    if (VYNJsonParser::getJsonValue("com.kelmar.b2y.direct", 0, "") != 0 && data->capMode == CAP_MODE_PORTRAIT &&
        data->physicMetadata[index])
        metadata = data->physicMetadata[index];
    switchOn(metadata, ANDROID_SHADING_MODE, "ANDROID_SHADING_MODE", "shadingMode");
    switchOn(metadata, ANDROID_CONTROL_AE_MODE, "ANDROID_CONTROL_AE_MODE", "aeMode");

    constexpr char kFeature[] = "com.kelmar.vyn.quickjpeg.featuretype";
    // Zeros stand for frames that the list doesn't reach, so these count as not bracketed.
    int evs[kMostEvs] = {};
    VYNParamsHolder::Converter<int>::str2array(data->param(kEvList), evs, kMostEvs);
    const bool isBracketed = index < kMostEvs && evs[index] != 0;
    // With exposures 0, -24 and 12, frame 0 gets 1 and frame 1 gets 0, unless quick_jpeg_need_chdr
    // makes it 1 for both.
    const int32_t feature = !isBracketed || data->param("quick_jpeg_need_chdr", 0) != 0;
    if (VYNMetadata::setMetadata(metadata, vendorTags(data->pVendorTAG), kFeature, &feature, 1) == 0)
        VYN_LOGI(ALGO_ISPDEVICE, "set metadata %s value = [%d] ", kFeature, feature);
    else
        VYN_LOGE(ALGO_ISPDEVICE, "failed to set metadata: %s value", kFeature);
    return 0;
}

int b2yCreatorProcessor(PictralData* data, int index, VynBufferDesc& input, VynBufferDesc& output) {
    return hwB2YCreateProcessor(data, index, input, output, logicMetadataOf(*data, index));
}

int r2rProcess(PictralData* data) {
    VYN_TRACE("r2rProcess");
    int result = 0;
    if (gHWJpegInit) {
        std::lock_guard lock(hwClient(HW_R2R).use);
        // The comparison turns a failure into 1, not -1, so callers must test for a value other
        // than 0.
        result = hwR2RDoProcess(data) != 0;
    }
    VYN_LOGI(ALGO_ISPDEVICE, "r2rProcess, gHWJpegInit: %d, result: %d", gHWJpegInit, result);
    return result;
}

int b2yHdrProcess(PictralData* data, VYNRECT* crop, bool useInputSize) {
    VYN_TRACE("b2yHdrProcess");
    if (!gHWJpegInit) {
        VYN_LOGW(ALGO_ISPDEVICE, "register failed, bypass");
        return -1;
    }
    std::lock_guard lock(hwClient(HW_B2YHDR).use);
    return hwB2YHDRDoProcess(data, crop, useInputSize);
}

int mfnrProcess(PictralData* data, int first, int metadata, int frames, int output, bool useInputSize) {
    // Comes before the test of the registration: on this platform the step reports 0 without
    // merging.
    if (isMTKPlatform()) return 0;
    VYN_TRACE("mfnrProcess");
    if (!gHWJpegInit) {
        VYN_LOGW(ALGO_ISPDEVICE, "mfnr register failed, bypass");
        return -1;
    }
    std::lock_guard lock(hwClient(HW_MFNR).use);
    return hwMFNRDoProcess(data, first, metadata, frames, output, useInputSize);
}

int b2yRefDestroySession(PictralData* data) { return hwB2YDestroyRefSession(data); }
int y2yRefDestroySession(PictralData* data) { return hwY2YDestroyRefSession(data); }

// ---- the steps one by one

int hwJpegRegister(void* data) { return hwJpegRegisterImpl(data); }
void hwJpegUnregister() { hwJpegUnregisterImpl(); }
int hwJpegCreateProcessor(PictralData*, void*) { return 0; }
int hwR2JCreateProcessor(PictralData* data) { return create(hwClient(HW_R2J), data); }
int hwIPECreateProcessor(PictralData* data) { return create(refiningClient(*data), data); }
int hwR2RCreateProcessor(PictralData* data) { return create(hwClient(HW_R2R), data); }
int hwMFNRCreateProcessor(PictralData* data, OfflineBufferInfos) { return create(hwClient(HW_MFNR), data); }
int hwB2YHDRCreateProcessor(PictralData* data) { return create(hwClient(HW_B2YHDR), data); }
// Ends the client for quick JPEGs only; the session of the ordinary conversion stays open.
int hwB2YDestroyRefSession(PictralData*) { return destroy(HW_REF_B2Y); }
int hwY2YDestroyRefSession(PictralData*) { return destroy(HW_REF_IPE); }

int hwB2YCreateProcessor(PictralData* data, int index, VynBufferDesc& input, VynBufferDesc& output, void* metadata) {
    // The same client and lock as in convertBurst, so a session isn't set up while a burst is
    // running.
    std::lock_guard lock(bayerClient(*data).use);
    return hwB2YCreateProcessorImpl(data, index, input, output, static_cast<camera_metadata*>(metadata));
}

// Only the record and the buffer reach the encoder; the other four arguments have no effect. The
// buffer must be an AHardwareBuffer.
int hwJpegEncodec(PictralData* data, void* buffer, int, unsigned char, int, int) {
    std::lock_guard lock(hwClient(HW_ENCODE).use);
    return hwJpegDoProcess(data, static_cast<AHardwareBuffer*>(buffer));
}

int hwR2JEncodec(PictralData* data, std::vector<std::pair<void*, int>>& jpegs, int first, int last,
                 unsigned char quality, int mirror, OfflineISPFeature feature) {
    VYN_LOGI(HW_JPEG, "E");
    std::lock_guard lock(hwClient(HW_R2J).use);
    return hwR2JEncodecImpl(data, jpegs, first, last, quality, mirror, feature);
}

// Always refuses, so the caller needs another encoder for HEIF.
int hwHeifEncodec(PictralData*, void*, int, unsigned char, int) { return -1; }

}  // namespace android
