/*
 * Checks the images that are encoded beside the main picture: the source of an Ultra HDR file,
 * watermarks, masks, gain maps, HEIF overlays and quick views. A test fills the records in data,
 * runs the encoder and decodes what the records then hold. Where a client takes part, its callback
 * is a plain function whose address goes through the parameters as a number, and which forwards to
 * the function set by the test. Failing locks and allocations show that nothing half made is
 * delivered.
 */
#include "encode/SideImages.h"

#include "encode/JpegCodec.h"
#include "encode/JpegDecode.h"
#include "encode/Pictures.h"
#include "image/AlignSamples.h"

#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <unistd.h>

#include <cstring>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace {

using namespace pictures;

// Global because the callback is a bare function pointer and cannot carry a test's captures.
// setClient() has to run before anything that calls back.
std::function<void(int, const callback_data_t&)> client;
void callClient(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
    client(type, results.at(0));
}

class SideImages : public testing::Test {
protected:
    SideImages() {
        standin::property("ro.hardware", "qcom");
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        data.allocSideRecords();
        phone.library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");
    }
    void setClient(std::function<void(int, const callback_data_t&)> function) {
        client = std::move(function);
        data.pParamsHolder->set("jni_custom_data_callback_ptr", reinterpret_cast<int64_t>(callClient));
    }
    void input(int width, int height, uint32_t format = kNv21) {
        VYN_BUFFER_RELEASE(data.vynInputBuff[0].imageBuffer);
        // release() hands the buffer over to data, which is why the previous one is released
        // first.
        data.vynInputBuff[0].imageBuffer = buffer(width, height, format).release();
    }
    // Rows lie one behind the other in a single line of bytes, without padding: pixel (20, 10) of
    // a mask 30 wide is byte 320. The caller owns the buffer.
    static AHardwareBuffer* mask(int width, int height) {
        BufferRef made = buffer(width * height, 1, kBlob);
        const PlaneLock lock(made.get(), kLockReadWrite);
        for (int i = 0; i < width * height; ++i) lock.planes.planes[0].data[i] = sample(0, i % width, i / width);
        return made.release();
    }
    static Decoded open(const VYNData& jpeg) { return decode(jpeg.pData, jpeg.iSize); }

    // Declared before data, so it is built first and destroyed last.
    standin::Phone phone;
    PictralData data;
};

TEST_F(SideImages, AllOfARecordAreEncodedAsOftenAsItIs) {
    data.capMode = static_cast<VYNCapMode>(2);
    const int32_t quarterTurn = 90;
    // One entry and no extra data: a single 32-bit value is stored within the entry itself.
    data.logicMetadata[0] = allocate_camera_metadata(1, 0);
    add_camera_metadata_entry(data.logicMetadata[0], ANDROID_JPEG_ORIENTATION, &quarterTurn, 1);
    data.pSrcUltraHDRInfo->nv21Image = picture(96, 64, kNv21).release();
    data.watermarkCaptureImage.image = picture(75, 43, kP010).release();
    alignSamples(data.watermarkCaptureImage.image, false);  // as the algorithms leave it
    // Only the middle element gets an image; the first must come out without a file.
    data.watermarkOverlayElements.resize(3);
    data.watermarkOverlayElements[1].image = picture(2, 2, kNv21).release();
    LocalHDRInfo& local = *data.pLocalHDRInfo;
    local.localHdrValid = 1;
    local.localHdrData.gainMapWidth = 30;
    local.localHdrData.gainMapHeight = 20;
    local.linearMaskBuffer = mask(30, 20);
    local.srcLinearMaskBuffer = picture(40, 20, kNv21).release();
    // The second round meets the results of the first and has to replace them. In each round the
    // call with false keeps the gain map buffer and the call with true releases it, so every round
    // needs a new one.
    for (int i = 0; i < 2; ++i) {
        local.gainMapBuffer = mask(30, 20);
        EXPECT_EQ(0, paralswEncoder(&data, JpegRequest(data), false));
        ASSERT_NE(nullptr, local.gainMapBuffer);
        EXPECT_EQ(0, paralswEncoder(&data, JpegRequest(data), true));
        EXPECT_EQ(nullptr, local.gainMapBuffer);
        const VYNData& source = data.pSrcUltraHDRInfo->jpegrData;
        EXPECT_EQ(96, open(source).width);
        EXPECT_EQ(6, getOrientationFromExifRaw(source.pData, source.iSize));
        const Decoded watermark = open(data.watermarkCaptureImage.encoded);
        EXPECT_EQ(75, watermark.width);
        // Three components per pixel, row 10, column 20: the ramp is 60 + 20 + 5 = 85 there. The
        // odd size of 75 by 43 shows that rows are not mixed up with the stride.
        EXPECT_NEAR(sample(0, 20, 10), watermark.pixels[3 * (75 * 10 + 20)], 3);
        EXPECT_EQ(nullptr, data.watermarkOverlayElements[0].encoded.pData);
        EXPECT_EQ(2, open(data.watermarkOverlayElements[1].encoded).width);
        for (const VYNBuffer* gray : {local.linearMaskEncodingBuffer, gGainMapEncodingBuffer}) {
            const Decoded jpeg = decode(gray->data.data(), gray->size);
            EXPECT_EQ(30, jpeg.width);
            EXPECT_NEAR(sample(0, 20, 10), jpeg.pixels[30 * 10 + 20], 3) << "rows are packed";
        }
        EXPECT_EQ(
            40, decode(local.srcLinearMaskEncodingBuffer->data.data(), local.srcLinearMaskEncodingBuffer->size).width);
    }
    VYN_DELETE(gGainMapEncodingBuffer);
}

TEST_F(SideImages, WithoutAStreamNothingIsDelivered) {
    data.pSrcUltraHDRInfo->nv21Image = picture(96, 64, kNv21).release();
    LocalHDRInfo& local = *data.pLocalHDRInfo;
    local.localHdrValid = 1;
    local.linearMaskBuffer = mask(30, 20);
    // These sizes ask for 80'000 bytes, while the mask has 600, so it cannot be encoded by them.
    local.localHdrData.gainMapWidth = 4000;
    local.localHdrData.gainMapHeight = 20;
    standin::failLocks(0, 2);
    paralswEncoder(&data, JpegRequest(data), true);
    EXPECT_EQ(nullptr, data.pSrcUltraHDRInfo->jpegrData.pData);
    EXPECT_EQ(0u, data.pSrcUltraHDRInfo->jpegrData.iSize);
    EXPECT_EQ(0, local.linearMaskEncodingBuffer->size);

    // With this set the parallel encoder passes over the source image, and jpegSrcCodec() encodes
    // it instead.
    data.pParamsHolder->set("ultra_hdr_enable", true);
    paralswEncoder(&data, JpegRequest(data), true);
    EXPECT_EQ(nullptr, data.pSrcUltraHDRInfo->jpegrData.pData) << "it gets a gain map elsewhere";
    EXPECT_EQ(0, jpegSrcCodec(&data));
    EXPECT_EQ(96, open(data.pSrcUltraHDRInfo->jpegrData).width);
    VYN_BUFFER_RELEASE(std::exchange(data.pSrcUltraHDRInfo->nv21Image, nullptr));
    EXPECT_EQ(-1, jpegSrcCodec(&data));
}

TEST_F(SideImages, TheClientEncodesHeifOverlays) {
    data.pParamsHolder->set("10bits_enable", true);
    data.pParamsHolder->set("heif_fd", 40);
    input(64, 64, kP010);
    data.watermarkOverlayElements.resize(1);
    WatermarkOverlayElement& overlay = data.watermarkOverlayElements[0];
    overlay.image = buffer(64, 32, kP010).release();
    data.watermarkCaptureImage.image = buffer(64, 32, kP010).release();
    // 700 stands in the low ten bits here. Client and watermark must both see it in the high ones,
    // as P010 wants it: 700 << 6 is 44'800.
    for (AHardwareBuffer* image : {overlay.image, data.watermarkCaptureImage.image}) {
        const PlaneLock lock(image, kLockReadWrite);
        reinterpret_cast<uint16_t*>(lock.planes.planes[0].data)[5] = 700;
    }
    std::string answer = "the picture";
    // The client writes its file to the descriptor it is given, and the same bytes have to turn up
    // in overlay.encoded.
    setClient([&](int type, const callback_data_t& request) {
        EXPECT_EQ(18, type);
        EXPECT_EQ(overlay.image, request.image.imageBuffer);
        EXPECT_EQ("heic_src_buf_type_overlay", request.params.at(0).value);
        const PlaneLock lock(request.image.imageBuffer, kLockRead);
        EXPECT_EQ(700 << 6, reinterpret_cast<uint16_t*>(lock.planes.planes[0].data)[5]);
        EXPECT_EQ(ssize_t(answer.size()), write(request.heifInfo.fd, answer.data(), answer.size()));
    });
    VYNExifData exif;
    VYNHeifInfo heif;
    ASSERT_EQ(0, heifCodecProcess(&data, nullptr, exif, heif));
    EXPECT_EQ(40, heif.fd);
    EXPECT_EQ(answer, std::string(reinterpret_cast<char*>(overlay.encoded.pData), overlay.encoded.iSize));
    const WatermarkCaptureImage& watermark = data.watermarkCaptureImage;
    // The watermark is delivered as raw samples, not as a HEIF file, so it can be read without
    // decoding.
    EXPECT_EQ(700 << 6, reinterpret_cast<uint16_t*>(watermark.encoded.pData)[5]);
    EXPECT_EQ(kP010, watermark.info.format);
    EXPECT_EQ(64u, watermark.info.width);
    free(heif.exifBuffer);

    answer.clear();
    // Starts out non-null so that the reset is visible. A client that writes nothing still gives
    // 0, and only the null block tells that there is no file.
    void* block = &heif;
    setClient([](int, const callback_data_t&) {});
    EXPECT_EQ(0, heifCodecProcess(&data, overlay.image, block, false));
    EXPECT_EQ(nullptr, block);
    input(64, 1, kBlob);
    EXPECT_EQ(-1, heifCodecProcess(&data, nullptr, exif, heif));
}

TEST_F(SideImages, QuickViewsHaveAShortSideOf960) {
    data.identity = 77;
    struct Case {
        int width, height, viewWidth, viewHeight;
    };
    // 4000 by 3000 scales to 1280 by 960 exactly. For 4000 by 2250 a short side of 960 would make
    // the long one 1706.67; the view is 1728 by 972 instead, which keeps the ratio, as 2250 * 1728
    // / 4000 is 972. So the short side may end a little above 960.
    for (const Case& c :
         {Case{4000, 3000, 1280, 960}, {3000, 4000, 960, 1280}, {4000, 2250, 1728, 972}, {961, 1921, 960, 1920}}) {
        input(c.width, c.height);
        int calls = 0;
        setClient([&](int type, const callback_data_t& result) {
            ++calls;
            EXPECT_EQ(1, type);
            EXPECT_EQ(77, result.timeStamp);
            VynBufferDesc view;
            // The view arrives as the decimal address of its buffer, and is looked at only during
            // the call.
            camVynBufferDesc(reinterpret_cast<AHardwareBuffer*>(std::stoull(result.params.at(0).value)), &view);
            EXPECT_EQ(c.viewWidth, int(view.width));
            EXPECT_EQ(c.viewHeight, int(view.height));
        });
        generateQuickView(&data);
        EXPECT_EQ(1, calls);
        // A failed lock and then a failed allocation must each end without a call to the client.
        // The one buffer alive afterwards is the input, so the views are released on every path
        // tried here.
        standin::failLocks(0, 1);
        generateQuickView(&data);
        standin::failAllocations(0, 1);
        generateQuickView(&data);
        EXPECT_EQ(1, calls);
        EXPECT_EQ(1u, standin::liveBuffers());
    }
}

}  // namespace
