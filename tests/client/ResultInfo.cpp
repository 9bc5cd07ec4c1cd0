// What the application reads of a result.

#include "client/NotingManager.h"
#include "standin.h"

#include "base/VYNErrorCode.h"

#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <functional>

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// The keys depend on the first three types. kOther is none of them and shows the plain defaults.
constexpr int kCapture = 0, kPreview = 1, kDropped = 2, kOther = 5;
constexpr uint32_t kNv21 = 17, kRaw16 = 32, kBlob = 33, kP010 = 54, kVendorP010 = 0x7FA30C0A;

// The space at the end closes the last value, too, so that a search for "message_type=1 " can't
// find a longer number that begins with 1.
std::string infoOf(const callback_data_t& result, int type) {
    KV info;
    camVynSetResultInfo(result, type, info);
    return textOf(info) + " ";
}

// The caller owns the buffer and puts it into a BufferRef, since the result itself is copied about
// as a plain structure.
callback_data_t resultWith(uint32_t format, uint32_t width = 640, uint32_t height = 480) {
    callback_data_t result;
    EXPECT_EQ(camVynBufferAllocate(width, height, format, &result.image.imageBuffer, 0x33, nullptr), 0);
    return result;
}

TEST(ResultInfo, HasEveryKeyInItsPlace) {
    callback_data_t result;
    result.pipelineName = "";
    result.rotation = 180;
    // The identity is read from timeStamp. 2 to the power of 40 is 1099511627776, which would come
    // out as 0 if it passed through 32 bits.
    result.timeStamp = 1ll << 40;
    result.image.frameId = 7;
    // Comparing the whole text fixes the order of the keys as well as their values. A new key has
    // to be added here in its place.
    EXPECT_EQ(infoOf(result, kOther),
              "resultinfo_rotation=180 resultinfo_identity=1099511627776 resultinfo_app_algoflag=0 resultinfo_width=0 "
              "resultinfo_height=0 resultinfo_stride=0 resultinfo_buffer_type=0 resultinfo_crop_left=0 "
              "resultinfo_crop_top=0 resultinfo_crop_right=0 resultinfo_crop_bottom=0 resultinfo_origin_crop_left=0 "
              "resultinfo_origin_crop_top=0 resultinfo_origin_crop_right=0 resultinfo_origin_crop_bottom=0 "
              "resultinfo_message_type=0 resultinfo_scanline=0 resultinfo_st_width=0 resultinfo_st_height=0 "
              "resultinfo_has_st_result=false resultinfo_is_last_videoframe=0 resultinfo_is_start_interoplation=0 "
              "resultinfo_is_motion_detected=0 resultinfo_is_need_detach=false resultinfo_heif_encode_in_vyn=false "
              "resultinfo_dng_encode_in_vyn=false resultinfo_noise_reduction_strength=0 resultinfo_ref_timestamp=-1 "
              "resultinfo_cover_timestamp=-1 resultinfo_ref_ev=0 resultinfo_frame_id=7 "
              "resultinfo_output_picture_count=0 resultinfo_output_picture_index=0 resultinfo_ref_frame_type=-1 "
              "resultinfo_role=-1 ");
}

TEST(ResultInfo, SaysHowThePictureIsStored) {
    // Strides follow the kind of data: 640 raw pixels of two bytes give 1280, the ten-bit picture
    // in a block gives 320, and the others keep 640.
    const struct {
        const char* name;
        uint32_t format;
        uint64_t output;  // 1 HEIF, 2 DNG or raw
        int heifFile;
        bool tenBits;
        uint32_t bufferType, stride;
        int message;
    } cases[] = {
        {"a JPEG", kBlob, 0, -1, false, 256, 640, 1},
        {"a HEIF picture encoded here", kBlob, 1, 5, false, kNv21, 640, 3},
        {"one of ten bits", kBlob, 1, 5, true, kVendorP010, 320, 3},
        {"an image for the client's encoder", kNv21, 1, -1, false, kNv21, 640, 3},
        {"one of ten bits", kP010, 1, -1, false, kP010, 640, 3},
        {"raw data", kRaw16, 2, -1, false, kRaw16, 1280, 1},
        {"raw data in a block", kBlob, 2, -1, false, kRaw16, 640, 1},
    };
    standin::property("ro.hardware", "qcom");
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // A blob buffer is a single row whose width is its length in bytes, so its height must be
        // 1.
        callback_data_t result = resultWith(each.format, 640, each.format == kBlob ? 1 : 480);
        const BufferRef buffer(result.image.imageBuffer);
        result.outputFormat = each.output;
        result.heifInfo.fd = each.heifFile;
        if (each.tenBits) result.params = {{"10bits_enable", "true"}};
        const std::string info = infoOf(result, kCapture);
        EXPECT_THAT(info, HasSubstr("resultinfo_buffer_type=" + std::to_string(each.bufferType) + " "));
        EXPECT_THAT(info, HasSubstr("resultinfo_stride=" + std::to_string(each.stride) + " "));
        EXPECT_THAT(info, HasSubstr("resultinfo_message_type=" + std::to_string(each.message) + " "));
        EXPECT_THAT(info, HasSubstr(each.output == 2 ? "dng_encode_in_vyn=true " : "dng_encode_in_vyn=false "));
        // HEIF output alone is not enough: the fourth case has output 1 but no file, so the client
        // encodes and the flag stays false. The second has file 5 and gets true.
        EXPECT_THAT(info, HasSubstr(each.heifFile > 0 ? "heif_encode_in_vyn=true " : "heif_encode_in_vyn=false "));
    }
}

// Each value that has two sources differs between them, so the text shows which was used: a
// capture reports imageWidth 320, while a preview and a dropped frame report the 640 of the
// buffer.
TEST(ResultInfo, DependsOnTheKindOfResult) {
    callback_data_t result = resultWith(kNv21);
    const BufferRef buffer(result.image.imageBuffer);
    result.imageWidth = 320;
    result.imageHeight = 240;
    result.image.role = 3;
    result.zoomSize = "2x";
    result.cropRect.right = 11;
    result.superTextSizeChanged = true;
    result.previewResult.needDetach = 1;
    result.previewResult.videoLastFrame = 1;
    result.refTimestamp = 5;
    // A capture takes the picture index of 2 from here and leaves the exposure value at 0; a
    // preview does the reverse and reports -6.
    result.params = {{"resultinfo_ref_ev", "-6"}, {"resultinfo_output_picture_index", "2"}};

    const struct {
        int type;
        std::vector<std::string> parts, absent;
    } cases[] = {
        {kCapture,
         {"_width=320 ", "_height=240 ", "_scanline=512 ", "_has_st_result=true ", "_role=3 ", "_ref_timestamp=-1 ",
          "_output_picture_index=2 ", "_ref_ev=0 ", "_is_last_videoframe=0 ", "_is_need_detach=false "},
         {"pipeline_name"}},
        {kPreview,
         {"_width=640 ", "_height=480 ", "_scanline=0 ", "_has_st_result=false ", "_role=-1 ", "_ref_timestamp=5 ",
          "_output_picture_index=0 ", "_ref_ev=-6 ", "_is_last_videoframe=1 ", "_is_need_detach=true ",
          "_pipeline_name=pipeline_default "},
         {}},
        {kDropped,
         {"_width=640 ", "_ref_timestamp=-1 ", "_is_last_videoframe=1 ", "_is_need_detach=false ",
          "_pipeline_name=pipeline_default "},
         {}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.type);
        const std::string info = infoOf(result, each.type);
        for (const std::string& part : each.parts) EXPECT_THAT(info, HasSubstr(part));
        for (const std::string& part : each.absent) EXPECT_THAT(info, Not(HasSubstr(part)));
        EXPECT_THAT(info, HasSubstr("_crop_right=11 "));
        EXPECT_THAT(info, HasSubstr(" current_zoom_size=2x "));
    }
}

TEST(ResultInfo, EndsWithDecisionParametersErrorsAndTimes) {
    const KV decision{{"decided", "1"}};
    callback_data_t result;
    result.pDecisionResult = &decision;
    // Parameters that begin with cb_timer are gathered into one value, in their order here. What
    // follows the prefix names the time, so "cb_timer_pre" gives "pre:12" and the bare "cb_timer"
    // gives ":5". The one named own stays a pair of its own.
    result.params = {{"cb_timer_pre", "12"}, {"own", "2"}, {"cb_timer", "5"}, {"cb_timer_post", "30"}};
    VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, 4, -1, true);
    EXPECT_THAT(infoOf(result, kCapture), EndsWith(" resultinfo_role=0 decided=1 own=2 capture_error_code=4:-1 "
                                                   "vyn_log_trigger=1 resultinfo_vyn_proc_times=pre:12,:5,post:30 "));
    // Without parameters the times vanish, while the decision, which the result merely points to,
    // is still written.
    result.params.clear();
    EXPECT_THAT(infoOf(result, kCapture), EndsWith(" resultinfo_role=0 decided=1 ")) << "errors are told once";
}

}  // namespace
