// Bitmaps of the application on their way to the algorithms and back.

#include "image/AppBitmap.h"

#include <pictral/VYNDataUtils.h>
#include "fixtures/FakeApplication.h"
#include "image/PaddedImage.h"

#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <set>

namespace {

using testing::Each;
using testing::ElementsAre;

// Checks the conversions between application bitmaps and image buffers, with a fake application
// answering the calls that lock, describe and create bitmaps. A test adds a bitmap to the fake,
// hands its handle to VYNDataUtils and compares the pixels or buffers that come back. The main
// fixture owns the fake, and its teardown demands that locks, global references and buffers were
// given back, so a test must own what a conversion hands out, even one that reports failure.
// Expected values rest mostly on gray pixels, whose brightness passes unchanged into luma and
// whose chroma is neutral.
constexpr uint32_t kNv21 = 17, kP010 = 0x7FA30C0A;

AHardwareBuffer* bufferOf(void* buffer) { return static_cast<AHardwareBuffer*>(buffer); }

struct AppBitmaps : testing::Test {
    AppBitmaps() {
        standin::alignment(kNv21, 32, 8);
        standin::alignment(kP010, 32, 8);
    }
    void TearDown() override {
        // Runs after the locals of the test body are gone, so what a BufferRef or a lock held
        // there has been returned by now. What still counts here was leaked.
        EXPECT_EQ(app.onLoan(), "");
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }

    // Gray pixels, each with a brightness and a transparency of its own.
    static uint8_t grayAt(int x, int y) { return x * 7 + y * 29; }
    // 255 is odd, so a pixel's transparency never equals its brightness and a mix-up of the two
    // shows at each pixel. Pixel (1, 0) has 7 and 248.
    static uint8_t alphaAt(int x, int y) { return 255 - grayAt(x, y); }
    int64_t addGrays(int width, int height) {
        FakeApplication::Bitmap bitmap(width, height);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // The three colours come first and are equal, the transparency is the fourth byte.
                memset(bitmap.pixel(x, y), grayAt(x, y), 3);
                bitmap.pixel(x, y)[3] = alphaAt(x, y);
            }
        return app.add(std::move(bitmap));
    }

    FakeApplication app;
    // Refers into app and therefore has to be declared after it.
    const std::string& env = app.env;
};

// ---- the bitmaps themselves

TEST_F(AppBitmaps, AreLockedUntilTheEndOfTheScope) {
    const int64_t handle = addGrays(5, 3);
    {
        // The pixels stay locked for the life of this object, hence the inner scope: the checks
        // behind it need the lock to be over.
        const AppBitmap bitmap({env}, handle);
        ASSERT_TRUE(bitmap);
        EXPECT_EQ(app.onLoan(), "1 locked bitmap");
        EXPECT_EQ(bitmap.info().width, 5u);
        EXPECT_EQ(bitmap.info().height, 3u);
        // Five pixels of 4 bytes take 20 bytes, the rest of the 32 is padding. Byte 32 is thus the
        // first one of the second row, which the write below changes in the application's own
        // pixels, not in a copy.
        EXPECT_EQ(bitmap.info().stride, 32u);
        EXPECT_EQ(bitmap.info().format, 1u);
        static_cast<uint8_t*>(bitmap.info().data)[32] = 77;
    }
    EXPECT_EQ(app.bitmap(handle).pixel(0, 1)[0], 77);
    // Lock, question for the geometry, unlock, in this order.
    EXPECT_THAT(app.takeActions(), ElementsAre(0, 2, 1));
    // A reply of three numbers lacks the format. The constructor then takes the one given as its
    // last argument.
    app.answer(JNI_ACTION_GET_BITMAP_INFO, TransactMap{{"jni_reply_bitmap_info", {"5", "3", "32"}}});
    EXPECT_EQ(AppBitmap({env}, handle, 3).info().format, 3u);
}

TEST_F(AppBitmaps, AreMissingWithoutPixelsOrGeometry) {
    const int64_t handle = addGrays(5, 3);
    // Each case spoils one reply. A failed lock ends the attempt before the geometry is asked for,
    // but the unlock (1) is expected in either case. The replies of three numbers fail here,
    // unlike above, because getAppBitmap is given no format to fall back on.
    const struct {
        JNIAction action;
        TransactMap reply;
        std::vector<int> actions;
    } cases[] = {
        {JNI_ACTION_LOCK_BITMAP, {}, {0, 1}},
        {JNI_ACTION_LOCK_BITMAP, {{"jni_reply_bitmap_rgba", {}}}, {0, 1}},
        {JNI_ACTION_LOCK_BITMAP, {{"jni_reply_bitmap_rgba", {"0"}}}, {0, 1}},
        {JNI_ACTION_GET_BITMAP_INFO, {}, {0, 2, 1}},
        {JNI_ACTION_GET_BITMAP_INFO, {{"jni_reply_bitmap_info", {"5", "3", "32"}}}, {0, 2, 1}},
        {JNI_ACTION_GET_BITMAP_INFO, {{"jni_reply_bitmap_info", {"5", "3", "wide", "1"}}}, {0, 2, 1}},
    };
    for (const auto& c : cases) {
        int former;
        buffer_info_t info;
        // Not null beforehand, so the check below proves that a failure clears the pointer.
        info.data = &former;
        app.answer(c.action, c.reply);
        EXPECT_FALSE(VYNDataUtils::getAppBitmap(handle, info, env));
        EXPECT_EQ(info.data, nullptr);
        EXPECT_EQ(app.takeActions(), c.actions);
        // An empty answer brings back the usual reply. Otherwise the spoiled one would also decide
        // the following cases and the success after the loop.
        app.answer(c.action, FakeApplication::Answer());
    }
    buffer_info_t info;
    EXPECT_TRUE(VYNDataUtils::getAppBitmap(handle, info, env));
    EXPECT_EQ(info.width, 5u);
    app.answer(JNI_ACTION_NEW_BITMAP, TransactMap{{"jni_reply_bitmap_object", {}}});
    EXPECT_EQ(VYNDataUtils::createAppBitmap(4, 4, env, "ARGB_8888"), 0);
}

TEST_F(AppBitmaps, BringTheirGainMap) {
    const int64_t map = addGrays(4, 2), handle = addGrays(8, 4);
    buffer_info_t pixels;
    long description = 0;
    EXPECT_FALSE(VYNDataUtils::getGainmap(handle, IPU_FORMAT_BITMAP, pixels, description, env));
    VYNDataUtils::setGainmapForBitmap(map, handle, env);
    // Having a gain map isn't enough, its description must be there too. Only the handle 55 set
    // below makes the call succeed.
    EXPECT_FALSE(VYNDataUtils::getGainmap(handle, IPU_FORMAT_BITMAP, pixels, description, env)) << "no description";

    app.bitmap(handle).gainmap = 55;
    ASSERT_TRUE(VYNDataUtils::getGainmap(handle, IPU_FORMAT_BITMAP, pixels, description, env));
    // The caller gets a copy of the pixels and has to free it. Its rows are packed: 4 pixels of 4
    // bytes give the stride of 16.
    const std::unique_ptr<void, NativeFree> copy(pixels.data);
    EXPECT_EQ(description, 55);
    EXPECT_EQ(pixels.stride, 16u);
    for (int y = 0; y < 2; ++y)
        EXPECT_EQ(memcmp(static_cast<uint8_t*>(pixels.data) + 16 * y, app.bitmap(map).pixel(0, y), 16), 0);

    // Forgets the actions so far, so that the empty list below speaks for the two refusals alone:
    // they are decided without asking the application.
    app.takeActions();
    EXPECT_FALSE(VYNDataUtils::getGainmap(handle, IPU_FORMAT_NV21, pixels, description, env));
    EXPECT_FALSE(VYNDataUtils::getGainmap(0, IPU_FORMAT_BITMAP, pixels, description, env));
    EXPECT_THAT(app.takeActions(), ElementsAre());
}

TEST_F(AppBitmaps, DescribeTheirGainMap) {
    GainmapMetadata metadata{};
    // Sets the application's reply and reads it into the shared metadata, which keeps its zeros
    // until a reading succeeds.
    const auto read = [&](std::vector<std::string> numbers) {
        app.answer(JNI_ACTION_GET_GAINMAP_INFO, TransactMap{{"jni_data_gainmap_info", std::move(numbers)}});
        return VYNDataUtils::getGainMapInfo(55, &metadata, env);
    };
    // Seven numbers are needed, here the last is absent.
    EXPECT_FALSE(read({"1", "4", "2", "0.015625", "0.015625", "1"}));
    EXPECT_FALSE(read({"1", "4", "0", "0.015625", "0.015625", "1", "4"})) << "no gamma";
    EXPECT_FALSE(read({"1", "4", "2", "none", "0.015625", "1", "4"}));
    // The third reply had a valid maximum of 4 ahead of the unreadable gamma. It must not arrive,
    // so the numbers are checked before the first is stored.
    EXPECT_EQ(metadata.ratioMax[0], 0) << "nothing of an incomplete one";
    // The seven numbers differ from each other, so that exchanged fields are noticed, and are
    // exact in binary, so that they can be compared for equality.
    EXPECT_TRUE(read({"1", "4", "2", "0.015625", "0.03125", "1.5", "5"}));
    EXPECT_THAT(metadata.ratioMin, Each(1));
    EXPECT_THAT(metadata.ratioMax, Each(4));
    // The stored gamma is the reciprocal of the application's, 1 / 2 here, which is why a zero was
    // refused above.
    EXPECT_THAT(metadata.gamma, Each(0.5f));
    EXPECT_THAT(metadata.epsilonSdr, Each(0.015625f));
    EXPECT_THAT(metadata.epsilonHdr, Each(0.03125f));
    EXPECT_EQ(metadata.displayRatioSdr, 1.5f);
    EXPECT_EQ(metadata.displayRatioHdr, 5);
}

TEST_F(AppBitmaps, HaveAColourSpace) {
    const int64_t handle = addGrays(4, 2);
    const auto colourSpace = [&](bool globalRef, IpuImageFormat format = IPU_FORMAT_BITMAP) {
        return VYNDataUtils::getBitmapColorSpace(handle, format, env, globalRef);
    };
    VYNDataUtils::setBitmapColorSpace(handle, 0, env);
    EXPECT_EQ(colourSpace(true), 0);
    // Just the question (19) has reached the application: setting the colour space 0 makes no
    // call, nor is a global reference asked for when there is none to refer to.
    EXPECT_THAT(app.takeActions(), ElementsAre(19));
    VYNDataUtils::setBitmapColorSpace(handle, 66, env);
    EXPECT_EQ(colourSpace(false), 66);
    // This format has no bitmap to ask, so the list below holds one 19 for two questions.
    EXPECT_EQ(colourSpace(false, IPU_FORMAT_NV21), 0);
    EXPECT_THAT(app.takeActions(), ElementsAre(20, 19));
    // The global reference is a handle of its own that the caller must delete, or the teardown
    // finds it on loan.
    const int64_t reference = colourSpace(true);
    EXPECT_NE(reference, 66);
    EXPECT_EQ(app.onLoan(), "1 global reference");
    deleteGlobalRef({env}, reference);
    // Without a reply to the request for a global reference, the plain handle is returned instead.
    app.answer(JNI_ACTION_NEW_GLOBAL_REF, TransactMap{});
    EXPECT_EQ(colourSpace(true), 66);
}

// ---- 8 bits

TEST_F(AppBitmaps, BecomeNv21OfAnySize) {
    // Even sizes, both sizes odd with rows wider than 32, and an odd height alone.
    for (const auto& [width, height] : {std::pair(8, 6), {35, 5}, {6, 7}}) {
        const int64_t handle = addGrays(width, height);
        void* out;
        ASSERT_TRUE(VYNDataUtils::convertToNv21(out, handle, IPU_FORMAT_BITMAP, width, height, env));
        const BufferRef image(bufferOf(out));
        const PlaneLock lock(image.get(), kLockRead);
        const VynBufferPlane &luma = lock.planes.planes[0], &chroma = lock.planes.planes[1];
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)  // an odd last column or row repeats the one before
                ASSERT_EQ(luma.data[y * luma.rowStride + x],
                          grayAt(std::min(x, (width & ~1) - 1), std::min(y, (height & ~1) - 1)));
        // Chroma exists for whole pairs of rows and columns: 35 x 5 has 2 rows of 34 bytes. Gray
        // pixels give the neutral 128.
        for (int y = 0; y < height / 2; ++y)
            for (int x = 0; x < width / 2 * 2; ++x) ASSERT_EQ(chroma.data[y * chroma.rowStride + x], 128);
    }
}

TEST_F(AppBitmaps, AreRefusedWhenTheyDontFillTheImage) {
    const int64_t handle = addGrays(8, 6);
    const struct {
        long image;
        IpuImageFormat format;
        int width, height;
        std::string env;
    } cases[] = {{handle, IPU_FORMAT_BITMAP, 10, 6, env}, {handle, IPU_FORMAT_BITMAP, 8, 8, env},
                 {handle, IPU_FORMAT_BITMAP, 8, 1, env},  {handle, IPU_FORMAT_BITMAP, 8, 6, ""},
                 {999, IPU_FORMAT_BITMAP, 8, 6, env},     {handle, IPU_FORMAT_Y8, 8, 6, env},
                 {0, IPU_FORMAT_NV21, 8, 6, env}};
    // The refusal comes after the allocation: out holds a buffer all the same, and the BufferRef
    // has to release it.
    for (const auto& c : cases) {
        void* out = nullptr;
        EXPECT_FALSE(VYNDataUtils::convertToNv21(out, c.image, c.format, c.width, c.height, c.env));
        const BufferRef image(bufferOf(out));
        EXPECT_NE(image, nullptr);
    }
    void* out = nullptr;
    standin::failLocks(0, 1);
    EXPECT_FALSE(VYNDataUtils::convertToNv21(out, handle, IPU_FORMAT_BITMAP, 8, 6, env));
    const BufferRef image(bufferOf(out));
    standin::failAllocations(0, 1);
    EXPECT_FALSE(VYNDataUtils::convertToNv21(out, handle, IPU_FORMAT_BITMAP, 8, 6, env));
    // out still held the buffer of the call before, which image owns. A failed allocation must
    // overwrite it, or the caller would release that buffer twice.
    EXPECT_EQ(out, nullptr);
}

struct Nv21Arrays : AppBitmaps {
    // A buffer with the packed rows of the array.
    BufferRef image(std::vector<uint8_t>& packed, int width, int height) {
        void* out;
        // For this format the handle is the address of the array, so no application is involved
        // and the array must live until the call returns.
        EXPECT_TRUE(VYNDataUtils::convertToNv21(out, reinterpret_cast<long>(packed.data()), IPU_FORMAT_NV21, width,
                                                height, ""));
        return BufferRef(bufferOf(out));
    }
};

TEST_F(Nv21Arrays, AreCopiedRowByRow) {
    for (const auto& [width, height] : {std::pair(8, 6), {7, 5}, {8, 1}}) {
        // Luma, followed by the chroma of whole pairs: 7 x 5 makes 35 + 6 * 2 = 47 bytes, and 8 x
        // 1 has no chroma.
        std::vector<uint8_t> packed = randomPixels(width * height + width / 2 * 2 * (height / 2));
        const BufferRef copy = image(packed, width, height);
        const PlaneLock lock(copy.get(), kLockRead);
        const VynBufferPlane &luma = lock.planes.planes[0], &chroma = lock.planes.planes[1];
        const uint8_t* expected = packed.data();
        for (int y = 0; y < height; ++y, expected += width)
            ASSERT_EQ(memcmp(luma.data + y * luma.rowStride, expected, width), 0);
        // The pointer goes on where luma ended; the array has no gap between the planes.
        for (int y = 0; y < height / 2; ++y, expected += width / 2 * 2)
            ASSERT_EQ(memcmp(chroma.data + y * chroma.rowStride, expected, width / 2 * 2), 0);
    }
}

TEST_F(Nv21Arrays, BecomeBitmaps) {
    // 48 bytes of luma and 24 of chroma. The 128 stays in the chroma and keeps the bitmap gray.
    std::vector<uint8_t> packed(8 * 6 * 3 / 2, 128);
    for (int i = 0; i < 48; ++i) packed[i] = grayAt(i % 8, i / 8);
    const BufferRef nv21 = image(packed, 8, 6);
    const auto params = std::make_shared<VYNParamsHolderImpl>();
    params->set("output_gainmap_obj", 44);
    const auto convert = [&](IpuImageFormat format, int width, int height) {
        return VYNDataUtils::convertOutputImg(params, nv21.get(), format, width, height, env);
    };
    // The same size as the image, a larger one and a smaller one.
    for (const auto& [width, height] : {std::pair(8, 6), {10, 8}, {4, 2}}) {
        const long handle = convert(IPU_FORMAT_NV21, width, height);
        ASSERT_NE(handle, 0);
        FakeApplication::Bitmap& bitmap = app.bitmap(handle);
        EXPECT_EQ(bitmap.config, "ARGB_8888");
        EXPECT_EQ(bitmap.gainmapBitmap, 44);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // The image is neither stretched nor shrunk: a larger bitmap stays black and
                // transparent beyond 8 x 6, a smaller one shows the upper left part.
                const uint8_t gray = x < 8 && y < 6 ? grayAt(x, y) : 0, alpha = x < 8 && y < 6 ? 255 : 0;
                const uint8_t* pixel = bitmap.pixel(x, y);
                ASSERT_THAT(std::vector(pixel, pixel + 4), ElementsAre(gray, gray, gray, alpha));
            }
    }
    EXPECT_EQ(convert(IPU_FORMAT_Y8, 8, 6), 0);
    EXPECT_EQ(convert(IPU_FORMAT_P010, 8, 6), 0) << "an image of 8 bits";
    // From here on one step after the other fails: locking the image, locking the new bitmap and
    // creating it. Each gives 0, and the teardown makes sure that nothing stays locked.
    standin::failLocks(0, 1);
    EXPECT_EQ(convert(IPU_FORMAT_NV21, 8, 6), 0);
    app.answer(JNI_ACTION_LOCK_BITMAP, TransactMap{});
    EXPECT_EQ(convert(IPU_FORMAT_NV21, 8, 6), 0);
    app.answer(JNI_ACTION_NEW_BITMAP, TransactMap{});
    EXPECT_EQ(convert(IPU_FORMAT_NV21, 8, 6), 0);
}

// ---- 10 bits

struct TenBitBitmaps : AppBitmaps {
    // Red is in the lowest ten bits and the transparency in the highest two.
    static constexpr uint32_t kWhite = 0xFFFFFFFF, kRed = 1023 | 3u << 30;

    // The gray must stay below 1024 or it would spill into the next colour. The largest one used
    // is at (9, 5): 279 + 265 = 544.
    static uint32_t grayWord(int x, int y) {
        const uint32_t gray = x * 31 + y * 53;
        return gray | gray << 10 | gray << 20 | 3u << 30;
    }
};

TEST_F(TenBitBitmaps, BecomeP010) {
    std::vector<uint32_t> words = {kWhite, kWhite, kRed, kRed, kWhite, kWhite, kRed, kRed};
    const std::vector<uint32_t> before = words;
    void* out;
    ASSERT_TRUE(VYNDataUtils::a2b10g10r10ToP010(out, words.data(), 4, 2));
    // The source is read only.
    EXPECT_EQ(words, before);
    const BufferRef image(bufferOf(out));
    const PlaneLock lock(image.get(), kLockRead);
    const auto* luma = reinterpret_cast<const uint16_t*>(lock.planes.planes[0].data);
    const auto* chroma = reinterpret_cast<const uint16_t*>(lock.planes.planes[1].data);
    // The ten bits are at the low end of each 16-bit word: white is 1023 and not a multiple of 64.
    // Red has 0.299 * 1023, about 306.
    EXPECT_THAT(std::vector(luma, luma + 4), ElementsAre(1023, 1023, 306, 306));
    // One pair for each block of 2 x 2, so the columns of white and of red are two wide to keep
    // the blocks pure.
    EXPECT_THAT(std::vector(chroma, chroma + 4), ElementsAre(512, 512, 339, 1023));
    // Refused as well, but with a buffer in out that needs an owner.
    EXPECT_FALSE(VYNDataUtils::a2b10g10r10ToP010(out, nullptr, 4, 2));
    const BufferRef empty(bufferOf(out));
    EXPECT_NE(empty, nullptr);
}

TEST_F(TenBitBitmaps, ComeBackFromP010) {
    for (const auto& [width, height] : {std::pair(10, 6), {9, 5}}) {
        std::vector<uint32_t> words(width * height);
        // Gray, as chroma is shared by four pixels and differing colours couldn't return exactly.
        for (int i = 0; i < width * height; ++i) words[i] = grayWord(i % width, i / width);
        void* out;
        ASSERT_TRUE(VYNDataUtils::a2b10g10r10ToP010(out, words.data(), width, height));
        const BufferRef image(bufferOf(out));
        const auto params = std::make_shared<VYNParamsHolderImpl>();
        // The requested 1 x 1 has no effect for this format: the rows compared below have the size
        // of the image.
        const long handle = VYNDataUtils::convertOutputImg(params, image.get(), IPU_FORMAT_P010, 1, 1, env);
        if (width % 2) {
            EXPECT_EQ(handle, 0) << "odd sizes are not shown";
            continue;
        }
        ASSERT_NE(handle, 0);
        EXPECT_EQ(app.bitmap(handle).config, "RGBA_1010102");
        for (int y = 0; y < height; ++y)
            ASSERT_EQ(memcmp(app.bitmap(handle).pixel(0, y), &words[y * width], 4 * width), 0);
    }
}

TEST_F(TenBitBitmaps, AreDumped) {
    const standin::Phone phone;
    phone.file("/sdcard/dump/first", "");
    std::vector<uint32_t> words(8, grayWord(3, 4));
    void* out;
    ASSERT_TRUE(VYNDataUtils::a2b10g10r10ToP010(out, words.data(), 4, 2));
    const BufferRef image(bufferOf(out));
    for (const int type : {0, 1, 2, 3}) {
        const std::string folder = "/sdcard/dump/" + std::to_string(type);
        const auto params = std::make_shared<VYNParamsHolderImpl>();
        // The path is the beginning of the file's name rather than a folder: the type, its last
        // character, is the first one of the names found below.
        params->set("dump_type", type);
        params->set("dump_path", folder);
        EXPECT_NE(VYNDataUtils::p0102rgba1010102(params, image.get(), env), 0);
    }
    // Sorted, since a folder is listed in no certain order, and with duplicates, so that a second
    // file of one type would show.
    std::multiset<char> types;
    for (const auto& file : std::filesystem::directory_iterator(phone.path("/sdcard/dump"))) {
        if (file.path().filename() == "first") continue;
        types.insert(file.path().filename().string()[0]);
        std::vector<uint32_t> content(9);
        std::ifstream(file.path()).read(reinterpret_cast<char*>(content.data()), 36);
        content.pop_back();
        EXPECT_EQ(content, words);
        EXPECT_THAT(file.path().filename(), testing::EndsWith("_p0102abgr2101010_out_4x2.abgr"));
    }
    // Types 0 and 3 write nothing, though the conversion succeeds for them too.
    EXPECT_THAT(types, ElementsAre('1', '2'));
}

// ---- transparency

TEST_F(AppBitmaps, AreSplitIntoNv21AndTransparency) {
    const int64_t handle = addGrays(8, 4);
    void *out, *alpha;
    ASSERT_TRUE(VYNDataUtils::rgba2Nv21WithAlphaInfo(out, alpha, handle, RGBA_FORMAT_RGBA, false, 8, 4, env));
    BufferRef image(bufferOf(out));
    // The transparency comes as an array of its own, which the caller must delete.
    const std::unique_ptr<uint8_t[]> plane(static_cast<uint8_t*>(alpha));
    {
        const PlaneLock lock(image.get(), kLockRead);
        const VynBufferPlane& luma = lock.planes.planes[0];
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 8; ++x) {
                ASSERT_EQ(luma.data[y * luma.rowStride + x], grayAt(x, y));
                // The transparency has the row stride of luma, not the width of the bitmap.
                ASSERT_EQ(plane[y * luma.rowStride + x], alphaAt(x, y));
            }
    }
    // After a failure there is a new buffer to release but no transparency: alpha is cleared,
    // while plane still owns the former array.
    EXPECT_FALSE(VYNDataUtils::rgba2Nv21WithAlphaInfo(out, alpha, handle, RGBA_FORMAT_RGBA, false, 8, 4, ""));
    image.reset(bufferOf(out));
    EXPECT_NE(image, nullptr);
    EXPECT_EQ(alpha, nullptr);
}

struct WatermarkBitmaps : testing::Test {
    WatermarkBitmaps() {
        info.data = pixels.data();
        info.width = 5;
        info.height = 3;
        info.stride = pixels.stride;
        // Ends with the pixels of the last row, 5 * 4 = 20 bytes, and leaves the padding behind
        // them alone.
        std::fill_n(pixels.data(), 2 * pixels.stride + 20, 255);
    }

    PaddedImage<uint8_t> pixels{20, 3};
    buffer_info_t info;
};

TEST_F(WatermarkBitmaps, BecomeOneBlock) {
    const std::unique_ptr<void, NativeFree> block(VYNDataUtils::sloganBitmap2YUV(info));
    const auto* bytes = static_cast<const uint8_t*>(block.get());
    ASSERT_NE(bytes, nullptr);
    // The rows are packed, 5 bytes each. The pixels are converted in pairs, which leaves the fifth
    // at 0.
    EXPECT_THAT(std::vector(bytes, bytes + 5), ElementsAre(255, 255, 255, 255, 0));
    EXPECT_THAT(std::vector(bytes + 15, bytes + 19), ElementsAre(129, 129, 129, 129)) << "chroma";
    // Luma takes 5 * 3 = 15 bytes and chroma half of it, rounded down to 7, so the transparency
    // starts at byte 22.
    const uint8_t* alpha = bytes + 15 + 7;
    EXPECT_THAT(std::vector(alpha, alpha + 15),
                ElementsAre(255, 255, 255, 255, 0, 255, 255, 255, 255, 0, 0, 0, 0, 0, 0))
        << "an odd last column and row are invisible";
    info.width = 0;
    EXPECT_EQ(VYNDataUtils::sloganBitmap2YUV(info), nullptr);
}

TEST_F(WatermarkBitmaps, TakeTheirTransparencyBack) {
    std::vector<uint8_t> alpha = randomPixels(15);
    VYNDataUtils::array2rgba(alpha.data(), info, "");
    // Only the fourth byte of a pixel is replaced. The array has packed rows of 5: byte 7 of row 1
    // belongs to pixel 1 and gets alpha[6].
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 20; ++x) ASSERT_EQ(pixels.at(x, y), x % 4 == 3 ? alpha[y * 5 + x / 4] : 255);
}

}  // namespace
