// Where the quick picture is cut out of the reference frame, and crops that follow turbo HDR and faces.

#include "image/CropTest.h"

#include <pictral/VYNDump.h>

#include <climits>
#include <filesystem>

namespace {

class ReferenceCrop : public CropTest {
protected:
    // Four numbers of a parameter.
    Words arrayOf(const char* key) {
        Words values(4);
        // Another count of numbers is recorded as a failure, but the test goes on with whatever
        // was read.
        EXPECT_EQ(data->pParamsHolder->getArray(key, values.data(), 4), 4);
        return values;
    }
};

const char* const kFrontZoom = R"("com.kelmar.vyn.upscale.frontzoomsupport": {"type": "int", "value": [1]})";

TEST_F(ReferenceCrop, TheStageFollowsCropTypeAndZoom) {
    const struct {
        const char* name;
        Params params;
        VYNCapMode mode;
        std::vector<AlgoType> algos;
        // With crop type 1 the stage depends on the zoom: 1 as long as the rectangle fits it, 16
        // once it is larger. Type 3 gives 16, but 1 in the portrait case and 0 in the case of
        // several frames, so mode and algorithms can overrule the type.
        int stage;
    } cases[] = {
        {"none", {{"crop_type", "0"}}, CAP_MODE_COMMON, {}, 0},
        {"within the zoom", {{"crop_type", "1"}, {"zoom_ratio", "2"}}, CAP_MODE_COMMON, {}, 1},
        {"larger than the zoom", {{"crop_type", "1"}, {"zoom_ratio", "2.1"}}, CAP_MODE_COMMON, {}, 16},
        {"no zoom at all", {{"crop_type", "1"}, {"zoom_ratio", "0"}}, CAP_MODE_COMMON, {}, 1},
        {"upscaled", {{"crop_type", "3"}}, CAP_MODE_COMMON, {}, 16},
        {"of its own", {{"crop_type", "5"}}, CAP_MODE_COMMON, {}, 256},
        {"another type", {{"crop_type", "4"}}, CAP_MODE_COMMON, {}, 1},
        {"portrait", {{"crop_type", "3"}, {"ref_frame_crop_info", "[0]"}}, CAP_MODE_PORTRAIT, {}, 1},
        {"several frames", {{"crop_type", "3"}, {"capture_feature_type", "59"}}, CAP_MODE_COMMON, {ALGO_TYPE_MFLL}, 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        create(4000, 3000, each.params);
        data->capMode = each.mode;
        data->algoFlag = each.algos;
        // The rectangle is 2000 of 4000 pixels wide, exactly what a zoom of 2 leaves, which still
        // counts as within the zoom. A zoom of 2.1 leaves about 1904, so the same rectangle is too
        // large. A zoom of 0 must not end up as a divisor.
        setTurbo({1000, 750, 3000, 2250});
        EXPECT_EQ(VYNCropUtils::getRefCropStage(data.get(), 0), each.stage);
    }
}

TEST_F(ReferenceCrop, FrontPicturesAreEnlargedAroundTheirMiddle) {
    configure(kFrontZoom);
    const struct {
        uint32_t width, height;
        const char* zoom;
        // The edges lie half the zoomed size from the middle, and that half is made even. For a
        // width of 2004, the middle is 1002 and the half 501 becomes 500, which gives 502 and
        // 1502. A zoom of 1 leaves the rectangle empty.
        __tag_rect expected;
    } cases[] = {{4000, 3000, "2", {1000, 750, 3000, 2250}},
                 {2004, 3000, "2", {502, 750, 1502, 2250}},  // half of 1002 is odd
                 {4000, 3000, "1", {}}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.width);
        create(each.width, each.height,
               {{"crop_type", "3"}, {"zoom_ratio", each.zoom}, {"ref_frame_from_preview", "1"}});
        data->capMode = CAP_MODE_FRONT_COMMON;
        rect_info_t rect;
        VYNCropUtils::getCropInfo(data.get(), &rect, data->vynInputBuff[0].imageBuffer, 0);
        // Only the rectangle inside rect_info_t is compared, not its other content.
        EXPECT_EQ(static_cast<__tag_rect&>(rect), each.expected);
    }
}

TEST_F(ReferenceCrop, TheCamerasCutIsHandedOverWithTheZoom) {
    create(4000, 3000, {{"current_zoom_crop_info", "[100, 50, 3000, 2000]"}});
    data->capMode = CAP_MODE_FRONT_COMMON;
    // This rectangle is given by its edges in the frame, while the parameter above holds left,
    // top, width and height. Moved by the cut's corner (100, 50), 600 becomes 500 and 1900 becomes
    // 1850; the cut's size is handed over as text.
    setTurbo({600, 400, 2600, 1900});
    rect_info_t rect;
    // No image is needed for this: the buffer is null, and the results are read from the
    // parameters, not from rect.
    VYNCropUtils::getCropInfo(data.get(), &rect, nullptr, 0);
    EXPECT_EQ(arrayOf("ref_frame_origin_crop_info"), (Words{500, 350, 2500, 1850}));
    EXPECT_EQ(data->param("current_zoom_size"), "3000x2000");
}

TEST_F(ReferenceCrop, TheCameraCropsTheReferenceFrame) {
    if (!runsOn(Qualcomm)) GTEST_SKIP() << "this process is the other platform's";
    const struct {
        const char* name;
        Params params;
        bool tag;
        // The expected values are edges, while the tag holds a corner and a size: 1000 + 2000 =
        // 3000 and 750 + 1500 = 2250. Without the tag, the result is twice the turbo rectangle: 20
        // and 3980 become 40 and 7960. Crop type 0 gives an empty rectangle, unless the frame was
        // rearranged, which gives its full 8000 x 6000.
        __tag_rect expected;
    } cases[] = {
        {"by its tag", {{"crop_type", "2"}}, true, {1000, 750, 3000, 2250}},
        {"by default", {{"crop_type", "2"}}, false, {40, 30, 7960, 5970}},
        {"not at all", {{"crop_type", "0"}}, true, {}},
        {"a rearranged frame as a whole",
         {{"crop_type", "0"}, {"capture_feature_type", "56"}, {"raw_remosaic_done", "1"}, {"operation_mode", "32816"}},
         true,
         {0, 0, 8000, 6000}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        create(4000, 3000, each.params);
        if (each.tag) setRegions({1000, 750, 2000, 1500}, {0, 0, 8000, 6000});
        setTurbo({20, 15, 3980, 2985});
        rect_info_t upscale;
        // The returned rectangle is the one compared; the other one, passed by address, is not
        // looked at here.
        const rect_info_t isp = VYNCropUtils::getRefCropRegion(data.get(), 0, &upscale, nullptr);
        EXPECT_EQ(static_cast<const __tag_rect&>(isp), each.expected);
    }
}

TEST_F(ReferenceCrop, ARearSelfPortraitIsCutFromItsCrop) {
    if (!runsOn(Qualcomm)) GTEST_SKIP() << "this process is the other platform's";
    const struct {
        const char *width, *height;
        // The corner moves by half the difference between the active array and the crop size, then
        // becomes even. For 3600 x 2700, 1001 - 200 = 801 gives 800 and 751 - 150 = 601 gives 600.
        // For 1000 x 1000, 1001 - 1500 is negative, so the result begins at 0. A width of 0 counts
        // as no crop size, and nothing is moved.
        VYNRECT expected;
    } cases[] = {{"4000", "3000", {1000, 750, 2000, 1500}},  // as the active array
                 {"3600", "2700", {800, 600, 2000, 1500}},
                 {"1000", "1000", {0, 0, 1500, 1500}},  // would begin left of the picture
                 {"0", "1000", {1000, 750, 2000, 1500}}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.width);
        create(4000, 3000, {{"crop_width", each.width}, {"crop_height", each.height}});
        // The odd corner shows the rounding: even without any move, 1001 and 751 come out as 1000
        // and 750.
        setRegions({1001, 751, 2000, 1500}, {0, 0, 4000, 3000});
        setCameras("com.kelmar.InputMetadataOpticalZoomVYN",
                   {{1, 2, {}, {}, {}}, {2, 2, {}, {}, {0, 0, 4000, 3000}}, {3, 3, {}, {}, {}}}, 3);
        VYNRECT out;
        VYNCropUtils::getRearSelfCropRegion(data.get(), out);
        EXPECT_EQ(out, each.expected);
    }
}

TEST_F(ReferenceCrop, TheReferenceBufferFollowsThePreview) {
    const struct {
        const char* name;
        Params params;
        VYNCapMode mode;
        // The shape follows the preview, or a crop that has both sides: 1920 x 1080 and 1600 x 900
        // both give 1280 x 720, since 1280 * 9 / 16 = 720. A crop with only a width is ignored and
        // leaves the default. Both fields have 64 bits so that the height survives the shift by 32
        // below.
        uint64_t width, height;
    } cases[] = {
        {"default", {}, CAP_MODE_COMMON, 1280, 960},
        {"large preview", {{"preview_width", "1920"}, {"preview_height", "1080"}}, CAP_MODE_COMMON, 1280, 720},
        {"small preview", {{"preview_width", "1000"}, {"preview_height", "750"}}, CAP_MODE_COMMON, 896, 672},
        {"another crop", {{"crop_width", "1600"}, {"crop_height", "900"}}, CAP_MODE_COMMON, 1280, 720},
        {"half a crop", {{"crop_width", "1600"}}, CAP_MODE_COMMON, 1280, 960},
        {"portrait", {{"preview_width", "1440"}, {"preview_height", "1080"}}, CAP_MODE_PORTRAIT, 1440, 1080},
        {"strata", {{"preview_width", "1930"}, {"preview_height", "965"}}, CAP_MODE_STRATA_PARALLEL, 1920, 960},
        {"strata's watermark", {{"quick_jpeg_watermark_process_in_vyn", "1"}}, CAP_MODE_STRATA, 1848, 684},
        {"preview frame", {{"ref_frame_from_preview", "1"}}, CAP_MODE_COMMON, 640, 480},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // The frame's own 640 x 480 is the answer only in the last case, so a result taken from
        // the frame by mistake would show in the others.
        create(640, 480, each.params);
        data->capMode = each.mode;
        // One number carries both sides, the width in its lower 32 bits and the height in its
        // upper 32.
        EXPECT_EQ(VYNCropUtils::getRefBufferSize(data.get(), data->vynInputBuff[0].imageBuffer),
                  each.width | each.height << 32);
    }
}

TEST_F(ReferenceCrop, SizeModesHaveConfiguredSizes) {
    // The values 1 and 2 are no real sizes. Where they are expected again below, the function must
    // have left its outputs alone.
    int width = 1, height = 2;
    create(64, 64, {{"size_mode", "1"}});
    EXPECT_FALSE(VYNCropUtils::getUWOutputBySizeMode(data.get(), width, height));
    // The list supplies only the width 4000 for mode 0, whose height stays at the built-in 3072.
    // Mode 1 isn't reached by the list and keeps 4096 x 2304.
    configure(R"("com.kelmar.vyn.params.sizemode.size": {"type": "int", "value": [2, 4000]})");
    const struct {
        const char* name;
        Params params;
        int role, camera;
        // True doesn't promise a size: mode 3 is accepted, yet width and height keep what the
        // caller put in. Callers need usable values there beforehand.
        bool decided;
        int width, height;
    } cases[] = {
        {"built in", {{"size_mode", "1"}}, 2, 0, true, 4096, 2304},
        {"partly configured", {{"size_mode", "0"}}, 2, 0, true, 4000, 3072},
        {"without a size", {{"size_mode", "3"}}, 2, 0, true, 1, 2},
        {"unknown mode", {{"size_mode", "9"}}, 2, 0, false, 1, 2},
        {"no mode", {}, 2, 0, false, 1, 2},
        {"video", {{"size_mode", "1"}, {"video_snapshot", "1"}}, 2, 0, false, 1, 2},
        {"another role", {{"size_mode", "1"}}, 5, 0, false, 1, 2},
        {"another role of the wide camera", {{"size_mode", "1"}}, 5, 2, true, 4096, 2304},
        {"high definition",
         {{"turboraw_resolution_enhance", "1"},
          {"full_bining_qbc_open", "1"},
          {"pref_output_width", "8000"},
          {"pref_output_height", "6000"}},
         5,
         0,
         true,
         8000,
         6000},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        create(64, 64, each.params);
        data->vynInputBuff[0].role = each.role;
        data->physicCameraId = each.camera;
        // An earlier case may have written a size, so the markers are set again.
        width = 1, height = 2;
        EXPECT_EQ(VYNCropUtils::getUWOutputBySizeMode(data.get(), width, height), each.decided);
        EXPECT_EQ(width, each.width);
        EXPECT_EQ(height, each.height);
    }
    // The size grows to 4:3 and never shrinks here. In modes 1 and 5 the height follows the width,
    // 4000 * 3 / 4 = 3000; in mode 2 the width follows the height, 3000 * 4 / 3 = 4000. Mode 0
    // leaves even 7 x 5 as it is.
    const struct {
        uint32_t mode, width, height, outWidth, outHeight;
    } sizes[] = {
        {5, 4000, 2250, 4000, 3000}, {1, 4000, 2250, 4000, 3000}, {2, 3000, 3000, 4000, 3000}, {0, 7, 5, 7, 5}};
    for (const auto& each : sizes) {
        PictureSize size{each.width, each.height};
        VYNCropUtils::hybridrawGetOutputImgSize4_3(size, int(each.mode));
        EXPECT_EQ(size.width, each.outWidth);
        EXPECT_EQ(size.height, each.outHeight);
    }
}

TEST_F(ReferenceCrop, TheReferenceFrameIsWrittenOnDemand) {
    VYNDump::setDumpPath("/data/dump/");
    // The slash in the title becomes an underscore in the file name, so the file stays in the
    // quickjpeg folder.
    create(64, 64, {{"picture_title", "../IMG"}});
    void* buffer = data->vynInputBuff[0].imageBuffer;
    const std::filesystem::path file = phone.path("/data/dump/quickjpeg/.._IMG_refframe_base_64x64_64x64_idx_03.yuv");
    VYNCropUtils::dumpQuickJpegRefFrame(data.get(), &buffer, 3, "base");
    EXPECT_FALSE(exists(file)) << "not asked for";
    standin::property("com.kelmar.quick.jpeg.refframe.dump", "1");
    // The same call now writes, so the property has to be read anew each time and not kept from
    // the first call.
    VYNCropUtils::dumpQuickJpegRefFrame(data.get(), &buffer, 3, "base");
    // The property is cleared before the next check, because a failing ASSERT leaves the test at
    // once and would pass the setting on to later tests.
    standin::property("com.kelmar.quick.jpeg.refframe.dump", nullptr);
    ASSERT_TRUE(exists(file));
    // Full brightness and half as many colour bytes make 64 * 64 * 3 / 2 = 6144, without any
    // padding of the rows.
    EXPECT_EQ(file_size(file), 64u * 64 * 3 / 2);
}

// ---- turbo HDR

const char* const kFaceRestore =
    R"("com.kelmar.vyn.params.facerestore.copy.p010.enable": {"type": "int", "value": [1, 1]})";

// A quick picture loses at least 1 percent on each side, 40 of 4000 and 30 of 3000, or 12 and 9 in
// scene 3. The larger margin of two opposite sides counts for both: the rectangle from 100 to 3800
// leaves 100 and 200, so the result runs from 200 to 3800. Its top and bottom margins of 0 are
// raised to 30, except in capture scene 43.
TEST_F(ReferenceCrop, TurboHdrKeepsItsMarginsInTheMiddle) {
    configure(kFaceRestore);
    const __tag_rect none{-1, -1, -1, -1};  // the caller gives no rectangle
    const struct {
        const char* name;
        Params params;
        // A portrait rectangle is cut to the picture's shape around its own middle. 4000 x 2000
        // may be 2666 wide, and (4000 - 2666) / 2 = 667 is made even, giving 666 to 3332. 2000 x
        // 3000 may be 1500 high, giving 750 to 2250. Without a width there is no shape to compute,
        // and the rectangle stays.
        VYNCapMode mode;
        __tag_rect rect;
        // With face restoring, the result has to keep the picture's shape: 3600 wide means 3600 *
        // 3 / 4 = 2700 high, so 150 go at the top and at the bottom.
        std::vector<AlgoType> algos;
        __tag_rect expected;
    } cases[] = {
        {"quick picture", {{"quick_jpeg_version", "2"}}, CAP_MODE_COMMON, none, {}, {40, 30, 3960, 2970}},
        {"quick scene",
         {{"quick_jpeg_version", "2"}, {"turbo_raw_sence", "3"}},
         CAP_MODE_COMMON,
         none,
         {},
         {12, 9, 3988, 2991}},
        {"quick rectangle",
         {{"quick_jpeg_version", "2"}},
         CAP_MODE_COMMON,
         {100, 0, 3800, 3000},
         {},
         {200, 30, 3800, 2970}},
        {"quick rectangle without margins",
         {{"quick_jpeg_version", "2"}, {"capture_scene", "43"}},
         CAP_MODE_COMMON,
         {100, 0, 3800, 3000},
         {},
         {200, 0, 3800, 3000}},
        {"restored faces",
         {{"quick_jpeg_version", "2"}},
         CAP_MODE_COMMON,
         {200, 0, 3800, 3000},
         {ALGO_TYPE_FACE_RESTORE},
         {200, 150, 3800, 2850}},
        {"whole image", {}, CAP_MODE_COMMON, {}, {}, {0, 0, 4000, 3000}},
        {"no rectangle", {}, CAP_MODE_COMMON, none, {}, {7, 7, 7, 7}},
        {"portrait, wide",
         {{"bokeh_crop_by_upscale", "1"}},
         CAP_MODE_PORTRAIT,
         {0, 500, 4000, 2500},
         {},
         {666, 500, 3332, 2500}},
        {"portrait, high",
         {{"bokeh_crop_by_upscale", "1"}},
         CAP_MODE_PORTRAIT,
         {1000, 0, 3000, 3000},
         {},
         {1000, 750, 3000, 2250}},
        {"portrait without a size",
         {{"bokeh_crop_by_upscale", "1"}},
         CAP_MODE_PORTRAIT,
         {2000, 0, 2000, 3000},
         {},
         {2000, 0, 2000, 3000}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        create(4000, 3000, each.params);
        data->capMode = each.mode;
        data->algoFlag = each.algos;
        // The sevens mark a rectangle that was not updated, which is expected when there is
        // neither a quick picture nor a rectangle from the caller.
        setTurbo({7, 7, 7, 7});
        __tag_rect rect = each.rect;
        // A null pointer and a rectangle of zeros differ: without a quick picture, null leaves
        // cropRect alone, while the zeros select the whole image.
        VYNCropUtils::updateTurboHdrCropRegion(data.get(), rect == none ? nullptr : &rect, -1, -1);
        EXPECT_EQ(static_cast<__tag_rect&>(data->cropRect), each.expected);
    }
}

TEST_F(ReferenceCrop, FrontFacesAreRestoredInAnUnzoomedPicture) {
    create(64, 64);
    configure(kFaceRestore);
    data->capMode = CAP_MODE_FRONT_COMMON;
    data->algoFlag = {ALGO_TYPE_FACE_RESTORE, ALGO_TYPE_TURBO_HDR};
    EXPECT_TRUE(VYNCropUtils::isSupportTurboRawEgdeCropByUpscale(data.get()));
    data->capMode = CAP_MODE_FRONT_PORTRAIT;
    EXPECT_FALSE(VYNCropUtils::isSupportTurboRawEgdeCropByUpscale(data.get())) << "not configured";
    data->capMode = CAP_MODE_FRONT_COMMON;
    // The mode is back to the one accepted above, so the zoom alone must cause the refusal.
    data->pParamsHolder->set("zoom_ratio", 1.1);
    EXPECT_FALSE(VYNCropUtils::isSupportTurboRawEgdeCropByUpscale(data.get()));
    EXPECT_FALSE(VYNCropUtils::isSupportTurboRawEgdeCropByUpscale(nullptr));
}

// ---- faces

// Landmarks on the corners of each box, all other points unfound.
std::vector<uint8_t> landmarksOf(const std::vector<__tag_rect>& faces, int count) {
    // The block has 1216 bytes in front, with the count of faces at byte 1208, and then 2664 bytes
    // for each face. The second face thus begins at 1216 + 2664 = 3880.
    std::vector<uint8_t> block(1216 + 2664 * faces.size());
    memcpy(&block[1208], &count, 4);
    for (size_t i = 0; i < faces.size(); ++i) {
        // Two points are enough to span a box. Their x values stand together at byte 40 of the
        // face, their y values 296 * 4 = 1184 bytes further on. All else stays zero, which means
        // not found, so a box of zeros is a face without points.
        const int32_t x[] = {faces[i].left, faces[i].right}, y[] = {faces[i].top, faces[i].bottom};
        memcpy(&block[1216 + 2664 * i + 40], x, 8);
        memcpy(&block[1216 + 2664 * i + 296 * 4 + 40], y, 8);
    }
    return block;
}

TEST_F(ReferenceCrop, ThePictureIsCutAroundItsFaces) {
    if (!runsOn(Qualcomm)) GTEST_SKIP() << "this process is the other platform's";
    const Params quad{{"capture_feature_type", "56"}, {"raw_remosaic_done", "1"}};
    const struct {
        const char* name;
        Params params;
        VYNCapMode mode;
        // Turbo rectangles and faces are given by their edges, the expected result by corner and
        // size: edges of 40 and 3960 come out as 40 and a width of 3920.
        __tag_rect turbo;
        std::vector<__tag_rect> faces;
        // A face gets a fifth of its size on every side: one 500 wide at 1000 gives 900 and a
        // width of 700. The result ends at the picture's edges, and faces without points or
        // outside leave the whole picture. In a crop, faces are scaled first: 2000 of 4000 pixels
        // is one half, so 1000 lies at 1000 + 500 = 1500, and less a margin of 100 at 1400. In the
        // rearranged frame everything is halved.
        VYNRECT expected;
    } cases[] = {
        {"without faces",
         {{"crop_width", "2001"}, {"crop_height", "1500"}},
         CAP_MODE_GROUP_PHOTO,
         {},
         {},
         {999, 750, 2000, 1500}},
        {"one face", {}, CAP_MODE_GROUP_PHOTO, {}, {{1000, 1000, 1500, 2000}}, {900, 800, 700, 1400}},
        {"faces at two corners",
         {},
         CAP_MODE_GROUP_PHOTO,
         {},
         {{10, 10, 500, 500}, {3500, 2500, 3990, 2990}},
         {0, 0, 4000, 3000}},
        {"a face without points", {}, CAP_MODE_GROUP_PHOTO, {}, {{0, 0, 0, 0}}, {0, 0, 4000, 3000}},
        {"a face outside", {}, CAP_MODE_GROUP_PHOTO, {}, {{9000, 9000, 9500, 9500}}, {0, 0, 4000, 3000}},
        {"zoomed", {{"zoom_ratio", "2"}}, CAP_MODE_FRONT_COMMON, {}, {}, {1000, 750, 2000, 1500}},
        {"cropped", {}, CAP_MODE_COMMON, {40, 30, 3960, 2970}, {}, {40, 30, 3920, 2940}},
        {"face in a crop",
         {},
         CAP_MODE_COMMON,
         {1000, 750, 3000, 2250},
         {{1000, 1000, 2000, 2000}},
         {1400, 1150, 700, 700}},
        {"face in a rearranged frame",
         quad,
         CAP_MODE_COMMON,
         {0, 0, 8000, 6000},
         {{2000, 2000, 4000, 4000}},
         {800, 800, 1400, 1400}},
        {"rearranged frame", quad, CAP_MODE_COMMON, {0, 0, 8000, 6000}, {}, {0, 0, 4000, 3000}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        create(4000, 3000, each.params);
        data->capMode = each.mode;
        setTurbo(each.turbo);
        data->allocSideRecords();
        std::vector<uint8_t> landmarks = landmarksOf(each.faces, int(each.faces.size()));
        // The side data only points into the vector, which therefore has to live until the call
        // below is over.
        if (!each.faces.empty()) data->sideData->faceLandmarkResult = landmarks.data();
        VYNRECT out;
        VYNCropUtils::getFaceCropRegion(data.get(), out, 0);
        EXPECT_EQ(out, each.expected);
        // The lock on the image must be given back whichever way the region was found.
        EXPECT_EQ(standin::stateOf(data->vynInputBuff[0].imageBuffer).locks, 0);
    }
    standin::failLocks(0, 1);
    // These values must not survive: when the image can't be locked, the caller gets an empty
    // region, not its old one.
    VYNRECT out{1, 2, 3, 4};
    VYNCropUtils::getFaceCropRegion(data.get(), out, 0);
    EXPECT_EQ(out, VYNRECT{});
}

class FacesOfEachPlatform : public EachPlatformCropTest {};
INSTANTIATE_TEST_SUITE_P(ReferenceCrop, FacesOfEachPlatform, testing::Values(0, 1));

TEST_P(FacesOfEachPlatform, FacesMoveIntoTheCroppedImage) {
    constexpr const char* kTag = "com.kelmar.vyn.capture.HalInputFaceROI";
    configure(R"("com.kelmar.vyn.support.algo.crop": {"type": "int", "value": [1]})");
    create(4000, 3000);
    // The first face moves by the crop's corner and is halved, as 2000 pixels become 1000: (1500 -
    // 1000) / 2 = 250. The second lies outside the crop and is dropped. The third sticks out at
    // the corner: it ends at 1100 and 800, so (1100 - 1000) / 2 = 50 and (800 - 750) / 2 = 25
    // remain of it.
    const VYNRECT faces[] = {{1500, 1000, 400, 300}, {0, 0, 100, 100}, {900, 700, 200, 100}};
    std::vector<uint8_t> record(12072);
    // The count of faces is at byte 8, and the faces follow from byte 260, 24 bytes apart; the
    // rectangle fills only the start of each entry.
    record[8] = 3;
    for (int i = 0; i < 3; ++i) memcpy(&record[260 + 24 * i], &faces[i], sizeof(VYNRECT));
    setBytes(kTag, record.data(), record.size());
    const char* const lists[] = {"com.kelmar.face.left", "com.kelmar.face.top", "com.kelmar.face.width",
                                 "com.kelmar.face.height"};
    for (const char* list : lists) tagOf(list, TYPE_INT32);

    VYNRECT crop{1000, 750, 2000, 1500}, empty;
    VynBufferPlanes image;
    image.width = 1000;
    image.height = 750;
    // A crop without a size comes first and must change nothing. Had it moved or dropped faces,
    // the next call would start from wrong ones.
    VYNCropUtils::getAlgoCropRegion(data.get(), empty, image);
    VYNCropUtils::getAlgoCropRegion(data.get(), crop, image);

    const VYNRECT expected[] = {{250, 125, 200, 150}, {0, 0, 50, 25}};  // the last one is cut at the corner
    if (isQcomPlatform()) {
        VYNMetadata::getRecord(data->logicMetadata[0], tags, kTag, record.data(), record.size());
        EXPECT_EQ(record[8], 2);
        EXPECT_EQ(memcmp(&record[260], &expected[0], sizeof(VYNRECT)), 0);
        EXPECT_EQ(memcmp(&record[284], &expected[1], sizeof(VYNRECT)), 0);
    } else {
        // On the other platform each side of the rectangles has a list of its own. The lists are
        // named in the order of the fields in VYNRECT, so 4 * side finds the matching number.
        for (int side = 0; side < 4; ++side) {
            uint32_t values[3], wanted[2];
            for (int i = 0; i < 2; ++i) memcpy(&wanted[i], reinterpret_cast<const char*>(&expected[i]) + 4 * side, 4);
            // There is room for three values, but only 8 bytes may come back: the list must have
            // shrunk to the two faces that are left.
            ASSERT_EQ(VYNMetadata::getRecord(data->logicMetadata[0], tags, lists[side], values, sizeof(values)), 8u);
            EXPECT_EQ(memcmp(values, wanted, 8), 0) << lists[side];
        }
    }
}

TEST_F(ReferenceCrop, AFaceIsZoomedAroundTheMiddleOfTheImage) {
    const struct {
        float zoom;
        // Distances from the middle (500, 400) are multiplied by the zoom: 250 becomes 500 - 2 *
        // 250 = 0, and 750 becomes 1000, which is held at the last column, 999. A zoom of 0 moves
        // nothing, but the edges are still held inside the image.
        VYNFaceRect face, expected;
    } cases[] = {{2, {250, 300, 750, 500}, {0, 200, 999, 600}},
                 {1, {250, 300, 750, 500}, {250, 300, 750, 500}},
                 {0, {-5, 300, 2000, 900}, {0, 300, 999, 799}},
                 {2, {INT_MIN, 400, INT_MAX, 500}, {0, 400, 999, 600}}};
    for (const auto& each : cases) {
        VYNFaceRect face = each.face;
        VYNCropUtils::faceInfoZoom(&face, each.zoom, 1000, 800);
        EXPECT_EQ(memcmp(&face, &each.expected, sizeof(face)), 0)
            << face.left << " " << face.top << " " << face.right << " " << face.bottom;
    }
    // A null face is ignored; the test only has to get past this call.
    VYNCropUtils::faceInfoZoom(nullptr, 2, 1000, 800);
}

}  // namespace
