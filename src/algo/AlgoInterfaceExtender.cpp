// What a result says of its side data: where each block stands, how long it is, and what the picture's EXIF flags are.

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "model/ExtensionBlocks.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNUltraHdr.h>

#include <algorithm>
#include <cstring>

namespace android {
namespace {

bool isPortrait(const PictralData& data) {
    return data.capMode == CAP_MODE_PORTRAIT || data.capMode == CAP_MODE_FRONT_PORTRAIT;
}

bool addStream(ExtensionEntries& entries, ExtensionBlockId id, const VYNBuffer* stream) {
    return stream && entries.add(id, stream->data.data(), std::clamp<int64_t>(stream->size, 0, stream->data.size()));
}

void addSized(ExtensionEntries& entries, ExtensionBlockId id, const SizedBlock& block) {
    entries.add(id, block.data, block.size);
}

void addLocalHdr(ExtensionEntries& entries, KV& params, const PictralData& data) {
    LocalHDRInfo& info = *data.pLocalHDRInfo;
    const auto addData = [&] { entries.add(EXT_LOCAL_HDR_DATA, &info.localHdrData, sizeof(info.localHdrData)); };
    params.push_back({"kelmar_scale", to_string(VYNUltraHdr::edrScaleCalculator(&info.localHdrData))});
    if (info.asUltraHdr) {
        if (isPortrait(data) && info.srcLinearMaskEncodingBuffer) addData();
        entries.flags = TAG_FLAG_ULTRA_HDR;
    } else if (info.linearMaskEncodingBuffer) {
        params.push_back({"cb_timer_local_hdr_process_result", std::to_string(info.processResult)});
        addStream(entries, EXT_LINEAR_MASK, info.linearMaskEncodingBuffer);
        addData();
        entries.flags = TAG_FLAG_LOCAL_HDR;
    }
    if (isPortrait(data) && !addStream(entries, EXT_SRC_LINEAR_MASK, info.srcLinearMaskEncodingBuffer))
        VYN_LOGE(ALGO_INTERFACE, "srcLinearMaskEncodingBuffer is NULL");
}

void addUltraHdr(ExtensionEntries& entries, const PictralData& data) {
    const UltraHDRInfo* info = data.pUltraHDRInfo;
    const HdrTransformData* transform = info ? info->hdrTransformData : nullptr;
    if (transform && saturate<int>(transform->first) != 0)
        entries.add(EXT_HDR_TRANSFORM, transform, sizeof(*transform));
    else
        VYN_LOGE(ALGO_INTERFACE, "hdrTransformData is NULL");

    if (!data.param<bool>("heif_enable", false)) {
        entries.flags = TAG_FLAG_ULTRA_HDR;
        return;
    }
    const UltraHDRGainmap* gainmap = info ? info->pGainmap : nullptr;
    if (!gainmap || !gainmap->pEncodedBuffer) return;
    entries.add(EXT_UHDR_GAINMAP, gainmap->pEncodedBuffer->pData, gainmap->pEncodedBuffer->iSize);
    entries.add(EXT_UHDR_INFO, gainmap->metadata, sizeof(*gainmap->metadata));
    entries.flags = TAG_FLAG_HEIF_GAINMAP;
}

void addHdr(ExtensionEntries& entries, KV& params, const PictralData& data) {
    if (data.pLocalHDRInfo && data.pLocalHDRInfo->localHdrValid)
        addLocalHdr(entries, params, data);
    else if (data.param<bool>("ultra_hdr_enable", false))
        addUltraHdr(entries, data);
}

void addRearDepth(ExtensionEntries& entries, const RearDepthInfo* info) {
    if (!info || !entries.add(EXT_REAR_DEPTH, info->depth, info->depthSize)) return;
    entries.add(EXT_REAR_SPOTLIGHT, info->spotlight, info->spotlightSize);
    entries.add(EXT_REAR_DEPTH_CONFIG, &info->config, sizeof(info->config));
    entries.flags |= TAG_FLAG_DEPTH;
}

void addFrontDepth(ExtensionEntries& entries, const FrontDepthInfo* info) {
    if (!info || (!info->depth.data && !info->segment.data)) return;
    if (info->depth.data) entries.flags |= TAG_FLAG_DEPTH;
    addSized(entries, EXT_FRONT_DEPTH, info->depth);
    addSized(entries, EXT_FRONT_SEGMENT, info->segment);
    addSized(entries, EXT_FRONT_HAIR_MASK, info->hairMask);
    addSized(entries, EXT_FRONT_MATTE_INFO, info->matteInfo);
    addSized(entries, EXT_FRONT_NEG_EV_IMAGE, info->negEvImage);
    entries.add(EXT_FRONT_DEPTH_CONFIG, &info->config, sizeof(info->config));
}

bool hasFilterInfo(const uint8_t (&info)[128]) {
    uint32_t words[32];
    memcpy(words, info, sizeof(words));
    return words[4] || words[6];
}

bool hasBasicTone(const void* info) {
    float first = 0;
    if (info) memcpy(&first, info, sizeof(first));
    return VYNUtils::compareFloat(first, 0) != 0;
}

// What the gallery needs to work on the picture again, which is of use only with the picture before the algorithms.
void addSourceImage(ExtensionEntries& entries, const PictralData& data) {
    constexpr int kBasicToneSize = 8216;
    const UltraHDRInfo* source = data.pSrcUltraHDRInfo;
    if (!source || !entries.add(EXT_SRC_IMAGE, source->jpegrData.pData, source->jpegrData.iSize)) return;
    addRearDepth(entries, data.pRearDepth);
    addFrontDepth(entries, data.pFrontDepth);
    if (data.param<bool>("upscale_cropped", false))
        entries.add(EXT_SRC_CROP_REGION, data.srcImageCropRegion, sizeof(data.srcImageCropRegion));
    if (data.finalOutWidth && data.finalOutHeight)
        entries.add(EXT_FINAL_OUT_SIZE, &data.finalOutWidth, sizeof(data.finalOutWidth) + sizeof(data.finalOutHeight));
    entries.add(EXT_FILTER, data.filterData, data.filterDataSize);
    if (hasFilterInfo(data.filterInfo)) entries.add(EXT_FILTER_INFO, data.filterInfo, sizeof(data.filterInfo));
    if (hasBasicTone(data.basicToneInfo)) entries.add(EXT_BASIC_TONE, data.basicToneInfo, kBasicToneSize);
    entries.add(EXT_VIGNETTE_TABLE, data.vignetteTable, data.vignetteTableSize);
    entries.add(EXT_TONE_LIMIT_TABLE, data.toneLimitTable, data.toneLimitTableSize);
}

void addGroupPhoto(ExtensionEntries& entries, const PictralData& data) {
    constexpr int kReady = 1, kDeviceInfoSize = 100;
    constexpr float kWithFrames = 1.5f;
    if (!data.param<bool>("group_photo_on_off", false) || !data.groupInfo || data.groupInfo->state != kReady) return;
    const float version = VYNJsonParser::getJsonValue<float>("com.kelmar.vyn.group.photo.version", 1.0f, "");
    entries.add(EXT_GROUP_PHOTO_INFO, data.groupInfo, sizeof(*data.groupInfo));
    entries.flags |= TAG_FLAG_GROUP_PHOTO;
    if (version < kWithFrames) return;
    if (data.groupPhotoDataSize && entries.add(EXT_GROUP_PHOTO_DATA, data.groupPhotoData, data.groupPhotoDataSize))
        entries.add(EXT_GROUP_PHOTO_DEVICE, data.groupPhotoDevInfo, kDeviceInfoSize);
    else
        VYN_LOGE(ALGO_INTERFACE, "GroupPhotoBuffer is NULL");
}

// The name travels in a block of its own, which goes with the side data that no record owns.
void addCaptureMode(ExtensionEntries& entries, const PictralData& data) {
    constexpr uint32_t kCounted = 4;  // whatever the name's length; the hand-off buffer has room to spare
    const std::string mode = data.param("capture_mode");
    if (mode.empty()) return;
    const size_t size = mode.size() + 1;
    void* copy = VYN_MALLOC(size);
    if (!copy) return;
    memcpy(copy, mode.c_str(), size);
    const uint32_t before = entries.total;
    entries.add(EXT_CAPTURE_MODE, copy, size);
    entries.total = before + kCounted;
    VYN_LOGI(ALGO_INTERFACE, "capMode:%s addr:%p size:%d", mode.c_str(), copy, static_cast<int>(size));
}

void addFaceRestore(ExtensionEntries& entries, const PictralData& data) {
    constexpr int kResultSize = 264;
    if (data.param<bool>("facerestore_save_result", false) &&
        entries.add(EXT_FACE_RESTORE, data.faceRestoreResult, kResultSize))
        entries.flags |= TAG_FLAG_FACE_RESTORE;
}

bool sendsFlagsWithoutPicture(const PictralData& data) {
    if (data.capMode != CAP_MODE_MASTER && data.capMode != CAP_MODE_PROFESSIONAL) return false;
    const std::string raw = data.param("raw_value");
    return raw == "raw" || raw == "hq_raw";
}

}  // namespace

void AlgoInterface::setExtenderFile(callback_data_t* result, PictralData* data) {
    if (!result || !data) return;
    constexpr int kLastOfBurst = 2;
    KV& params = result->params;
    ExtensionEntries entries(params);

    addHdr(entries, params, *data);
    addSourceImage(entries, *data);
    entries.addWatermark(*data);
    entries.addWatermarkCapture(*data);
    if (data->param<int>("ai_master_watermark_enable", 0)) setWaterMarkMasterExtenderInfo(result, data, entries.total);
    setFbParam(data);
    entries.add(EXT_FACE_BEAUTY, &data->fbParam, sizeof(data->fbParam));
    if (entries.add(EXT_MESH_COORD, data->meshCoord, data->meshCoordSize))
        entries.add(EXT_MESH_COORD_CONFIG, data->meshConfig, sizeof(data->meshConfig));
    entries.addWatermarkColor(*data);
    entries.addNamed(*data, {EXT_WATERMARK_DIRECTOR, EXT_WATERMARK_FESTIVAL, EXT_AIHD_TELEPHOTO, EXT_AIHD_DOWNSCALE});
    addGroupPhoto(entries, *data);
    addCaptureMode(entries, *data);
    addFaceRestore(entries, *data);
    entries.addNamed(*data,
                     {EXT_WATERMARK_DEVICE, EXT_WATERMARK_PARAMS, EXT_WATERMARK_CUSTOM_INFO, EXT_WATERMARK_FILTER});

    if (data->param<int>("livephoto_enable", 0)) entries.flags |= TAG_FLAG_LIVE_PHOTO;
    if (data->param<int>("burst_capture_type", -1) == kLastOfBurst) entries.flags |= TAG_FLAG_BURST;
    entries.finish(*data);
    if (sendsFlagsWithoutPicture(*data)) params.push_back({"send_exif_tag_flags", "1"});
    VYN_LOGI(ALGO_INTERFACE, "all extendDataSize %u, exifTagFlags %d", entries.total, entries.flags);
}

}  // namespace android
