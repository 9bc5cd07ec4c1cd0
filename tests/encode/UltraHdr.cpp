/*
 * Tests the Ultra HDR code with brightness ratios, gain maps and joined JPEGs whose expected
 * values are calculated here. The fixture fills a capture record, and its Phone lets the library's
 * device path lead to the built companion, which tests open with uhdrLoadLibrary() before maps are
 * applied or joined. Local maps go from localMask() through generateGainMap() or fetchGainMap(),
 * drawn picture pairs through generateUltraHDRGainMap() or the codec. encode() returns the
 * finished file with picture and map apart. gHdrRatio is global and outlives a capture, so some
 * tests set it on purpose.
 */
#include "encode/JoinedFile.h"
#include "encode/JpegCodec.h"
#include "encode/JpegDecode.h"
#include "encode/Pictures.h"
#include "encode/SideImages.h"

#include <pictral/VYNUltraHdr.h>

#include "standin.h"

// The fuzzer is linked with the companion; here its entries are looked up.
#define UHDR_ENTRY(name) uhdrEntry<decltype(name)>(#name)
// Declared ahead of the fuzzer's source, where UHDR_ENTRY expands to calls of it.
template <class Entry>
Entry* uhdrEntry(const char* name);
// The fuzzer's entry gets a name of its own for this include, so that the last test can pass it to
// replay() as an ordinary function.
#define LLVMFuzzerTestOneInput fuzzGainMap
#include "fuzz/GainMapFuzzer.cc"
#undef LLVMFuzzerTestOneInput
#include "fuzz/Replay.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

template <class Entry>
Entry* uhdrEntry(const char* name) {
    // The static is one per Entry type, but opening the same library again gives the same handle.
    // RTLD_NODELETE keeps the code mapped, so entries looked up once stay valid even if another
    // user closes the library.
    static void* const library = dlopen(COMPANIONS_DIR "/libquilluhdr.so", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    return reinterpret_cast<Entry*>(dlsym(library, name));
}

namespace {

using namespace pictures;

class UltraHdr : public testing::Test {
protected:
    UltraHdr() {
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        data.allocSideRecords();
        data.pUltraHDRInfo = VYN_NEW(UltraHDRInfo);
        phone.library("/odm/lib64/libquilluhdr.so", COMPANIONS_DIR "/libquilluhdr.so");
    }

    // The mask's pixels count up from 0.
    void localMask(int width, int height, LocalHDRData values) {
        // The size always comes from the arguments, whatever values says. reset() has to run
        // before the new values and buffers go in, or it would clear them too.
        LocalHDRInfo& info = *data.pLocalHDRInfo;
        values.gainMapWidth = width;
        values.gainMapHeight = height;
        info.reset();
        info.localHdrData = values;
        info.linearMaskBuffer = buffer(width * height, 1, kBlob).release();
        info.gainMapBuffer = buffer(width * height, 1, kBlob).release();
        const PlaneLock mask(info.linearMaskBuffer, kLockReadWrite), map(info.gainMapBuffer, kLockReadWrite);
        // Pixels are bytes, so the count wraps after 255: pixel 257 holds 1. The map's 77 is a
        // mark that shows whether a call has written to it.
        for (int i = 0; i < width * height; ++i) mask.planes.planes[0].data[i] = i;
        memset(map.planes.planes[0].data, 77, width * height);
    }
    Bytes gainMap() {
        const LocalHDRInfo& info = *data.pLocalHDRInfo;
        const PlaneLock map(info.gainMapBuffer, kLockRead);
        const uint8_t* const pixels = map.planes.planes[0].data;
        // The pixels are copied into the result before the lock ends.
        return {pixels, pixels + info.localHdrData.gainMapWidth * info.localHdrData.gainMapHeight};
    }
    // A gray ramp as the gain map of an Ultra HDR picture.
    static buffer_info_t* rampMap(int width, int height) {
        auto* const map = VYN_NEW(buffer_info_t);
        *map = {malloc(3 * width * height), 3, uint32_t(width), uint32_t(height), uint32_t(3 * width), {}};
        // The three bytes of a pixel are equal and depend on the column alone: in a map 40 wide,
        // column 20 gives 20 * 200 / 40 = 100.
        for (int i = 0; i < 3 * width * height; ++i) static_cast<uint8_t*>(map->data)[i] = i / 3 % width * 200 / width;
        return map;
    }
    void input(int width, int height, uint32_t format = kNv21) {
        VYN_BUFFER_RELEASE(data.vynInputBuff[0].imageBuffer);
        data.vynInputBuff[0].imageBuffer = picture(width, height, format).release();
    }
    // Passes no buffer, so the codec has to provide one, and data.codecSize then tells how much of
    // it is the file.
    JoinedFile encode() {
        void* jpeg = nullptr;
        EXPECT_EQ(0, jpegCodecProcess(&data, &jpeg, nullptr, 0, JPEG_CALLER_FINAL, 95, 0));
        const PlaneLock lock(static_cast<AHardwareBuffer*>(jpeg), kLockRead);
        const uint8_t* const bytes = lock.planes.planes[0].data;
        return JoinedFile({bytes, bytes + data.codecSize});
    }

    standin::Phone phone;
    PictralData data;
};

TEST_F(UltraHdr, HeadroomFollowsTheScene) {
    struct Case {
        float version, gate, face, lux, ratio, forced;
        int front;
        float expected;
    };
    // Rows that differ in one field show its effect. Version 1.5 gives 1 even with a forced value,
    // which version 2 takes as it is. Without a ratio the result is 1 as well. A face brings
    // 3.8649 down to 2.1473, no matter whether it is 0.5 or 2, and the front camera brings 1.8082
    // down to 1.5432.
    const Case cases[] = {
        {1.5f, 1, 0, 100, 4, 2.5f, 0, 1}, {2, 0, 0, 100, 4, 2.5f, 0, 2.5f}, {3, 1, 0, 100, 0, 0, 0, 1},
        {3, 1, 0, 200, 4, 0, 0, 2.2219f}, {3, 1, 0, 300, 4, 0, 0, 1.8526f}, {3, 1, 0, 400, 4, 0, 0, 1.9382f},
        {3, 1, 0, 0, 4, 0, 0, 7.9f},      {3, 0, 0, 100, 4, 0, 0, 3.8649f}, {2, 1, 0, 250, 4, 0, 0, 3.0922f},
        {3, 0, 0, 400, 4, 0, 0, 1.8082f}, {3, 0, 0, 400, 4, 0, 1, 1.5432f}, {3, 0, 0.5f, 100, 4, 0, 0, 2.1473f},
        {3, 0, 2, 100, 4, 0, 0, 2.1473f}, {3, 0, 2, 400, 4, 0, 0, 1.3762f},
    };
    for (const Case& c : cases) {
        LocalHDRData values{c.version, 0, 0, c.gate, c.face, c.lux, c.ratio, c.forced, c.front, 0, {}};
        EXPECT_NEAR(c.expected, VYNUltraHdr::edrScaleCalculator(&values), 2e-3)
            << "version " << c.version << ", lux " << c.lux << ", face " << c.face;
    }
}

TEST_F(UltraHdr, MasksBecomeGainMaps) {
    for (const float version : {2.f, 3.f}) {
        for (const float scale : {1.f, 2.f, 4.f, 16.f}) {
            SCOPED_TRACE(testing::Message() << "version " << version << ", scale " << scale);
            // 3 x 86 = 258 pixels take in all 256 mask values. The scale goes in as the forced
            // ratio, so the scene has no say in it.
            localMask(3, 86, {version, 0, 0, 0, 0, 0, 0, scale, 0, 0, {}});
            ASSERT_EQ(0, VYNUltraHdr::generateGainMap(&data));
            EXPECT_EQ(scale, data.pLocalHDRInfo->gainMapRatio);
            // Below version 3 a mask must exceed the knee to brighten anything; the rest is
            // stretched to 0 to 1 again. From version 3 on the knee is 0 and the whole range
            // counts.
            const double knee = version < 3 && scale > 1 ? getKneePoint(scale) : 0;
            const Bytes map = gainMap();
            for (int i = 0; i < int(map.size()); ++i) {
                const double gray = std::pow(i % 256 / 255., 0.625);
                const double above = std::max(gray - knee, 0.) / (1 - knee);
                const double gain = std::pow((std::pow(scale, 1 / 2.2) - 1) * std::pow(above, 2.2) + 1, 2.2);
                // The map stores the gain's logarithm relative to the scale's. At scale 4, mask
                // 255 has gain 4 and code 255. At scale 16 the gain stops at 8, so the code ends
                // at 255 * 3 / 4 = 191. Scale 1 is set apart, as its logarithm of 0 can't be a
                // divisor.
                const double code = scale > 1 ? 255 * std::log2(std::min(gain, 8.)) / std::log2(scale) : 0;
                ASSERT_NEAR(code, map[i], 3) << i;
            }
        }
    }
    EXPECT_NEAR(0.2353, getKneePoint(4), 1e-4);
}

TEST_F(UltraHdr, FinishedMapsAreTakenAsTheyAre) {
    localMask(5, 4, {3, 0, 0, 0, 0, 0, 0, 0, 0, 2.5f, {}});
    ASSERT_EQ(0, VYNUltraHdr::fetchGainMap(&data));
    // Pixel 19 holds the mask's 19 instead of the mark 77, so the mask was copied unchanged.
    EXPECT_EQ(19, gainMap()[19]);
    EXPECT_EQ(2.5f, gHdrRatio);

    standin::property("vendor.kelmar.vyn.debug.jpegr", "-1");
    localMask(5, 4, {3, 0, 0, 0, 0, 0, 0, 3, 0, 2, {}});
    EXPECT_EQ(-1, VYNUltraHdr::fetchGainMap(&data));
    EXPECT_EQ(-1, VYNUltraHdr::generateGainMap(&data));
    // The property has to be cleared here, so that the refusals below come from the size alone.
    standin::property("vendor.kelmar.vyn.debug.jpegr", nullptr);
    data.pLocalHDRInfo->localHdrData.gainMapHeight = 4000;  // more than the buffers hold
    EXPECT_EQ(-1, VYNUltraHdr::fetchGainMap(&data));
    EXPECT_EQ(-1, VYNUltraHdr::generateGainMap(&data));
    // gainMap() reads as many bytes as this height says, so it must fit the 20-byte buffer again
    // first. The mark 77 and the ratio of the first fetch show that the refused calls changed
    // nothing.
    data.pLocalHDRInfo->localHdrData.gainMapHeight = 4;
    EXPECT_EQ(77, gainMap()[19]);
    EXPECT_EQ(2.5f, gHdrRatio);
}

TEST_F(UltraHdr, TheLibraryStaysForItsLastUser) {
    VynBufferPlanes none;
    GainmapMetadata metadata{};
    uint32_t pixel;
    EXPECT_FALSE(VYNUltraHdr::applyGainmap(none, {}, &metadata, &pixel));
    VYNData stream;
    buffer_info_t map;
    EXPECT_EQ(-1, VYNUltraHdr::compressUltraHDRGainMap(&map, &stream));

    {
        // Stands in for the fixture's phone within this block: first no library is found, then one
        // that lacks the entries. Unloading after such failures still returns 0.
        const standin::Phone other;
        EXPECT_EQ(-1, VYNUltraHdr::uhdrLoadLibrary());
        other.library("/odm/lib64/libquilluhdr.so", COMPANIONS_DIR "/libquillpng.so");  // without the entries
        EXPECT_EQ(-1, VYNUltraHdr::uhdrLoadLibrary());
        EXPECT_EQ(0, VYNUltraHdr::uhdrUnloadLibrary());
    }
    EXPECT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    EXPECT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    // One more than the two loads. The surplus call must do no harm, so the load after it has to
    // succeed.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(0, VYNUltraHdr::uhdrUnloadLibrary());
    EXPECT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
}

// ---- a picture pair and its gain map

struct Light {
    double red, green, blue;
    // The weights are those of the Display P3 primaries and add up to 1, so a gray's luminance is
    // its own value.
    double luminance() const { return 0.229 * red + 0.6917 * green + 0.0793 * blue; }
    Light each(double (*function)(double)) const { return {function(red), function(green), function(blue)}; }
    Light times(double factor) const { return {red * factor, green * factor, blue * factor}; }
};
// The brightest HLG light as a multiple of SDR white, about 4.926.
constexpr double kPeak = 1000. / 203;

double sdrSignal(double light) { return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055; }
// The HLG curve from scene light to signal; its two branches meet at 1/12 with a signal of 0.5.
double sceneSignal(double light) {
    return light <= 1. / 12 ? std::sqrt(3 * light) : 0.17883277 * std::log(12 * light - 0.28466892) + 0.55991073;
}
// Undoes HLG's display gamma of 1.2 and then applies the scene curve. SDR white, a light of 1, is
// scaled to 0.203, becomes 0.265 as scene light and a signal of 0.75. The luminance must be above
// 0, because its exponent is negative.
Light hlgSignal(const Light& shown) {
    const Light scaled = shown.times(1 / kPeak);
    return scaled.times(std::pow(scaled.luminance(), 1 / 1.2 - 1)).each(sceneSignal);
}

// The upper part is up to four times as bright as an SDR picture can show it.
Light sdrLight(int x, int y) { return {0.2 + x / 300., 0.15 + (x + y) / 500., 0.5 - y / 400.}; }
// The factor is 4 at y = 0, 1.75 at y = 40 and 1 at y = 80. It is the same for the three channels,
// so the gain map of this pair is gray.
Light hdrLight(int x, int y) { return sdrLight(x, y).times(1 + 3 * std::pow(1 - y / 80., 2)); }

template <class Sample>
BufferRef draw(int width, int height, uint32_t format, Light (*signal)(int, int)) {
    BufferRef made = buffer(width, height, format);
    const PlaneLock lock(made.get(), kLockReadWrite);
    // Sixteen-bit samples carry ten bits at the top, hence the shift by 6. Values must lie within
    // 0 and 1 to fit.
    constexpr int kMost = sizeof(Sample) == 2 ? 1023 : 255, kShift = sizeof(Sample) == 2 ? 6 : 0;
    const auto put = [&](int plane, int x, int y, double value) {
        reinterpret_cast<Sample*>(lock.planes.planes[plane].data + y * lock.planes.planes[plane].rowStride)[x] =
            static_cast<Sample>(std::lround(value * kMost)) << kShift;
    };
    // Makes neutral chroma exactly 512 of 1023 or 128 of 255 after scaling.
    const double neutral = (kMost + 1) / 2 / double(kMost);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const Light rgb = signal(x, y);
            const double luma = 0.299 * rgb.red + 0.587 * rgb.green + 0.114 * rgb.blue;
            const double cb = (rgb.blue - luma) / 1.772 + neutral, cr = (rgb.red - luma) / 1.402 + neutral;
            put(0, x, y, luma);
            // Chroma is taken from the top left pixel of each 2 x 2 block. A row holds pairs, Cr
            // first in NV21 and Cb first in P010. At width 117 the last pair fills samples 116 and
            // 117, so the stride must have room for 118.
            if (x % 2 == 0 && y % 2 == 0) {
                put(1, x + (format == kNv21), y / 2, cb);
                put(1, x + (format != kNv21), y / 2, cr);
            }
        }
    }
    return made;
}

TEST_F(UltraHdr, AppliedGainMapsGiveTheBrightPictureBack) {
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    for (const auto& [width, height] : {std::pair{120, 80}, {117, 75}}) {
        SCOPED_TRACE(width);
        const BufferRef hdr =
            draw<uint16_t>(width, height, kP010, [](int x, int y) { return hlgSignal(hdrLight(x, y)); });
        const BufferRef sdr =
            draw<uint8_t>(width, height, kNv21, [](int x, int y) { return sdrLight(x, y).each(sdrSignal); });
        PlaneLock p010(hdr.get(), kLockRead), nv21(sdr.get(), kLockRead);
        buffer_info_t map;
        GainmapMetadata metadata{};
        ASSERT_EQ(0, VYNUltraHdr::generateUltraHDRGainMap(p010.planes, nv21.planes, &map, &metadata));
        // One map pixel stands for 4 x 4 picture pixels, rounded up: 117 x 75 gives 30 x 19.
        EXPECT_EQ((width + 3) / 4, int(map.width));
        EXPECT_EQ((height + 3) / 4, int(map.height));
        EXPECT_EQ(3 * map.width, map.stride);
        EXPECT_FLOAT_EQ(kPeak, metadata.ratioMax[2]);

        Bytes rgba;
        // The generated map has three bytes per pixel, but applyGainmap() is given four, so an
        // opaque alpha is added.
        for (uint32_t i = 0; i < map.width * map.height; ++i) {
            const uint8_t* const rgb = static_cast<uint8_t*>(map.data) + 3 * i;
            rgba.insert(rgba.end(), {rgb[0], rgb[1], rgb[2], 255});
        }
        free(map.data);
        std::vector<uint32_t> shown(width * height);
        ASSERT_TRUE(VYNUltraHdr::applyGainmap(nv21.planes, {rgba.data(), 3, map.width, map.height, 4 * map.width, {}},
                                              &metadata, shown.data()));
        double sum = 0, worst = 0;
        for (int i = 0; i < width * height; ++i) {
            const Light wanted = hlgSignal(hdrLight(i % width, i / width)).times(1023);
            const double codes[] = {wanted.red, wanted.green, wanted.blue};
            for (int channel = 0; channel < 3; ++channel) {
                // A shown pixel packs ten bits per channel with red lowest and two bits of alpha
                // on top. The shift binds tighter than the mask, so channel 1 is bits 10 to 19.
                const double difference = std::abs(codes[channel] - (shown[i] >> 10 * channel & 1023));
                sum += difference;
                worst = std::max(worst, difference);
            }
            ASSERT_EQ(3u, shown[i] >> 30);
        }
        EXPECT_LT(sum / (3 * width * height), 2.5);
        EXPECT_LT(worst, 14);
        EXPECT_FALSE(VYNUltraHdr::applyGainmap(nv21.planes, map, &metadata, nullptr));
    }
}

// Maps of other cameras also darken. A pixel that gets less than no light is black.
TEST_F(UltraHdr, GainMapsMayDarken) {
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    constexpr int kWidth = 16, kHeight = 8;
    const BufferRef sdr = draw<uint8_t>(kWidth, kHeight, kNv21, [](int x, int) {
        const double gray = x < kWidth / 2 ? 0 : 1;
        return Light{gray, gray, gray};
    });
    PlaneLock nv21(sdr.get(), kLockRead);
    // A map of zeros asks for the least gain everywhere, here 0.5.
    Bytes map(4 * kWidth * kHeight, 0);
    constexpr float kLeast = 0.5, kOffset = 1 / 64.f;
    GainmapMetadata metadata{};
    for (int i = 0; i < 3; ++i) {
        metadata.ratioMin[i] = kLeast;
        metadata.ratioMax[i] = 4;
        metadata.gamma[i] = 1;
        metadata.epsilonSdr[i] = metadata.epsilonHdr[i] = kOffset;
    }
    metadata.displayRatioSdr = 1;
    metadata.displayRatioHdr = 4;
    std::vector<uint32_t> shown(kWidth * kHeight);
    ASSERT_TRUE(VYNUltraHdr::applyGainmap(nv21.planes, {map.data(), 3, kWidth, kHeight, 4 * kWidth, {}}, &metadata,
                                          shown.data()));
    EXPECT_EQ(3u << 30, shown.front());
    // White becomes (1 + 1/64) * 0.5 - 1/64 = 0.492, an HLG code of about 644. Black would become
    // 0.5/64 - 1/64, which is below 0, and must end as opaque black.
    const double light = (1 + kOffset) * kLeast - kOffset;
    EXPECT_NEAR(1023 * hlgSignal({light, light, light}).red, shown.back() & 1023, 3);
}

// ---- JPEGs with a gain map

TEST_F(UltraHdr, LocalGainMapsTravelWithThePicture) {
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    input(160, 120);
    for (const bool isUltraHdr : {false, true}) {  // asked for, but without a map of its own
        SCOPED_TRACE(isUltraHdr);
        data.pParamsHolder->set("ultra_hdr_enable", isUltraHdr);
        localMask(40, 30, {3, 0, 0, 0, 0, 0, 0, 4, 0, 0, {}});
        ASSERT_EQ(0, VYNUltraHdr::generateGainMap(&data));
        const Bytes map = gainMap();
        // Must not get into the file: the map's own ratio of 4 gives log2(4) = 2, while 3 would
        // give 1.58.
        gHdrRatio = 3;  // another capture's
        const JoinedFile file = encode();
        ASSERT_FALSE(file.map.empty());
        EXPECT_EQ(160, decode(file.bytes.data(), file.bytes.size()).width);
        const Decoded second = decode(file.map.data(), file.map.size());
        EXPECT_EQ(1, second.components);
        EXPECT_EQ(40, second.width);
        // Pixel 620 is column 20 of row 15; the tolerance is for the JPEG's loss.
        EXPECT_NEAR(map[620], second.pixels[620], 8);
        EXPECT_EQ("2", file.property("GainMapMax"));
        EXPECT_EQ("2", file.property("HDRCapacityMax"));
        EXPECT_EQ("0", file.property("GainMapMin"));
        EXPECT_EQ("1", file.property("Gamma"));
    }

    // One without a ratio of its own, and hardly brighter than without.
    data.pParamsHolder->set("ultra_hdr_enable", false);
    localMask(40, 30, {});
    // The logarithm of 0.8 is negative, yet the file has to state a maximum of 1.
    gHdrRatio = 0.8f;
    EXPECT_EQ("1", encode().property("GainMapMax"));
}

TEST_F(UltraHdr, UltraHdrCapturesAreJoinedWithTheirMap) {
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    data.pParamsHolder->set("ultra_hdr_enable", true);
    input(160, 120);
    data.pUltraHDRInfo->pGainmap = VYN_NEW(UltraHDRGainmap);
    data.pUltraHDRInfo->pGainmap->image = rampMap(40, 30);
    // The second round shows that encoding leaves the record's map usable.
    for (int i = 0; i < 2; ++i) {
        const JoinedFile file = encode();
        const Decoded map = decode(file.map.data(), file.map.size());
        EXPECT_EQ(40, map.width);
        EXPECT_NEAR(100, map.pixels[20], 3);
        EXPECT_EQ(std::log2(float(kPeak)), std::stof(file.property("GainMapMax")));
    }
    EXPECT_FLOAT_EQ(kPeak, gHdrRatio);

    // Without a map it is made from both images.
    VYN_DELETE(data.pUltraHDRInfo->pGainmap);
    data.pParamsHolder->set("dolby_enable", true);
    data.pUltraHDRInfo->p010Image =
        draw<uint16_t>(160, 120, kP010, [](int x, int y) { return hlgSignal(hdrLight(x, y)); }).release();
    // The P010 picture alone isn't enough; the map needs the SDR one to compare with.
    EXPECT_TRUE(encode().map.empty());
    data.pUltraHDRInfo->nv21Image =
        draw<uint8_t>(160, 120, kNv21, [](int x, int y) { return sdrLight(x, y).each(sdrSignal); }).release();
    const JoinedFile file = encode();
    const Decoded map = decode(file.map.data(), file.map.size());
    EXPECT_EQ(40, map.width);
    // Index 60 is column 20 of map row 1, which covers picture rows 4 to 7 with their middle at
    // 5.5. The factor there is 3.60, so the code is 255 * 1.849 / 2.300, about 205.
    EXPECT_NEAR(255 * std::log2(1 + 3 * std::pow(1 - 5.5 / 80, 2)) / std::log2(kPeak), map.pixels[40 + 20], 4);
}

// The buffer of a group photo is kept from a smaller picture, and then as large as the JPEG.
TEST_F(UltraHdr, JpegsThatFillTheirBufferGetTheirMap) {
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    void* jpeg = buffer(100, 1, kBlob).release();
    input(160, 120);
    data.pParamsHolder->set("ultra_hdr_enable", true);
    data.pUltraHDRInfo->pGainmap = VYN_NEW(UltraHDRGainmap);
    data.pUltraHDRInfo->pGainmap->image = rampMap(40, 30);
    EXPECT_EQ(0, jpegCodecProcess(&data, &jpeg, nullptr, 0, JPEG_CALLER_GROUP, 95, 0));
    // Ownership is taken only after the call, since the codec may have put a larger buffer in
    // place of the 100-byte one.
    const BufferRef owned(static_cast<AHardwareBuffer*>(jpeg));
    const PlaneLock lock(owned.get(), kLockRead);
    const uint8_t* const bytes = lock.planes.planes[0].data;
    const JoinedFile file({bytes, bytes + data.codecSize});
    ASSERT_FALSE(file.map.empty());
    EXPECT_EQ(40, decode(file.map.data(), file.map.size()).width);
    EXPECT_EQ(160, decode(file.bytes.data(), file.bytes.size()).width);
}

TEST_F(UltraHdr, WhatCannotBeJoinedLeavesTheJpeg) {
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    input(64, 64);
    const JoinedFile plain = encode();
    EXPECT_TRUE(plain.map.empty());
    // Exactly as large as the JPEG, so nothing can be appended.
    BufferRef jpeg = buffer(plain.bytes.size(), 1, kBlob);
    const auto content = [&] {
        const PlaneLock lock(jpeg.get(), kLockReadWrite);
        return lock.planes.planes[0].data;
    };
    memcpy(content(), plain.bytes.data(), plain.bytes.size());
    // The picture's own JPEG serves as a well-formed map. Cutting its data to 300 bytes later
    // leaves the stated size as it was, so the two no longer agree.
    VYNBuffer map{int64_t(plain.bytes.size()), plain.bytes};
    const auto join = [&](VYNBuffer* gainMap) { return VYNUltraHdr::jpegrCodec(&data, jpeg.get(), gainMap, 0); };
    EXPECT_EQ(-1, join(&map)) << "no room for both";
    EXPECT_EQ(-1, join(nullptr));
    map.data.resize(300);
    EXPECT_EQ(-1, join(&map)) << "cut off";
    data.pParamsHolder->set("ultra_hdr_enable", true);
    EXPECT_EQ(-1, join(nullptr));
    EXPECT_EQ(plain.bytes.size(), data.codecSize);
    EXPECT_EQ(0, memcmp(content(), plain.bytes.data(), plain.bytes.size()));
}

TEST_F(UltraHdr, ALibraryThatWritesNothingLeavesTheJpegs) {
    // This library loads without complaint but produces no output, so the calls below must notice
    // that themselves and keep the plain JPEGs.
    phone.library("/odm/lib64/libquilluhdr.so", COMPANIONS_DIR "/libidle.so");
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    input(160, 120);
    localMask(40, 30, {3, 0, 0, 0, 0, 0, 0, 4, 0, 0, {}});
    ASSERT_EQ(0, VYNUltraHdr::generateGainMap(&data));
    const JoinedFile file = encode();
    EXPECT_TRUE(file.map.empty());
    EXPECT_EQ(160, decode(file.bytes.data(), file.bytes.size()).width);

    data.pParamsHolder->set("ultra_hdr_enable", true);
    data.pParamsHolder->set("jpegr_src_image_orientation", 90);
    UltraHDRInfo& source = *data.pSrcUltraHDRInfo;
    source.nv21Image = picture(96, 64, kNv21).release();
    source.pGainmap = VYN_NEW(UltraHDRGainmap);
    source.pGainmap->image = rampMap(24, 16);
    EXPECT_EQ(-1, VYNUltraHdr::jpegrSrcCodec(&data));
    VYNData jpeg;
    swJpegEncode(source.nv21Image, &jpeg, 95, VYN_COLOR_BT601_FULL);
    EXPECT_EQ(-1, VYNUltraHdr::waterMarkSrcJpegrCodec(&data, jpeg, *source.pGainmap));
    EXPECT_EQ(96, decode(jpeg.pData, jpeg.iSize).width);
    VYN_FREE(jpeg.pData);
}

TEST_F(UltraHdr, SidePicturesGetTheirMap) {
    ASSERT_EQ(0, VYNUltraHdr::uhdrLoadLibrary());
    // Adds one requirement after another: the parameter, the picture and the map. The call has to
    // fail until the last of them is there.
    EXPECT_EQ(-1, VYNUltraHdr::jpegrSrcCodec(&data));
    data.pParamsHolder->set("ultra_hdr_enable", true);
    EXPECT_EQ(-1, VYNUltraHdr::jpegrSrcCodec(&data));
    UltraHDRInfo& source = *data.pSrcUltraHDRInfo;
    source.nv21Image = picture(96, 64, kNv21).release();
    EXPECT_EQ(-1, VYNUltraHdr::jpegrSrcCodec(&data));
    source.pGainmap = VYN_NEW(UltraHDRGainmap);
    source.pGainmap->image = rampMap(24, 16);
    // The pixels aren't turned: the width stays 96, and a turn of 90 is only noted as EXIF
    // orientation 6. The second round also replaces the first one's jpegrData.
    for (const int turn : {0, 90}) {
        data.pParamsHolder->set("jpegr_src_image_orientation", turn);
        ASSERT_EQ(0, VYNUltraHdr::jpegrSrcCodec(&data));
        const JoinedFile file({source.jpegrData.pData, source.jpegrData.pData + source.jpegrData.iSize});
        EXPECT_EQ(96, decode(file.bytes.data(), file.bytes.size()).width);
        EXPECT_EQ(24, decode(file.map.data(), file.map.size()).width);
        EXPECT_EQ(turn ? 6 : 0, getOrientationFromExifRaw(file.bytes.data(), file.bytes.size()));
    }

    // Even a picture of a few pixels.
    const BufferRef small = picture(8, 4, kNv21);
    VYNData jpeg;
    UltraHDRGainmap map;
    swJpegEncode(small.get(), &jpeg, 95, VYN_COLOR_BT601_FULL);
    // A map without an image is refused, and the same JPEG must still be good for the next call,
    // which puts the joined file in its place. The caller frees it.
    EXPECT_EQ(-1, VYNUltraHdr::waterMarkSrcJpegrCodec(&data, jpeg, map));
    map.image = rampMap(2, 1);
    ASSERT_EQ(0, VYNUltraHdr::waterMarkSrcJpegrCodec(&data, jpeg, map));
    const JoinedFile file({jpeg.pData, jpeg.pData + jpeg.iSize});
    EXPECT_EQ(2, decode(file.map.data(), file.map.size()).width);
    VYN_FREE(jpeg.pData);
}

// The lower bound keeps the test from passing when replay() returns a count of 0.
TEST(UltraHdrInputs, DamagedJpegsAreRefused) { EXPECT_GE(replay(DATA_DIR "/data/gainmap", fuzzGainMap), 6); }

}  // namespace
