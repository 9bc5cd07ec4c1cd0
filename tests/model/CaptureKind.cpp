/*
 * Checks the helpers that work out what a capture is and prepare its images: which camera and
 * sensor a frame comes from, how exposures are converted, how large an input is, and how crops,
 * watermark blocks and debug text come out. The fixture supplies a simulated phone with a
 * configuration file, a map of vendor tags and a capture whose slots and parameters a test fills
 * before it calls a helper. Some helpers remember what they read, such as the camera map and the
 * exposure step, so the order of the calls within a test matters. Pixel tests compare images that
 * were filled with the same pattern.
 */
#include "model/CaptureKind.h"
#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNUtils.h"
#include "model/CameraMap.h"
#include "model/CaptureImages.h"
#include "model/ExposureFunctions.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>
#include <standin.h>
#include <system/camera_metadata.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

constexpr uint32_t kNv21 = 17, kP010 = 54, kRaw16 = 32;

// A capture whose frames carry metadata with the maker's tags, on a phone with a configuration.
class CaptureFunctions : public testing::Test {
protected:
    CaptureFunctions() {
        // The types have to be known before newMetadata() adds an entry, because the metadata
        // library looks up the type of a vendor tag to learn how large its values are.
        standin::tagTypes({{kSensorName, TYPE_BYTE}, {kMasterPipeline, TYPE_INT32}, {kThermalLevel, TYPE_INT32}});
        data.pVendorTAG = &tags;
        data.pParamsHolder = new VYNParamsHolderImpl;
    }

    // Takes the inside of the JSON object without its braces. A second call within a test replaces
    // the file and parses it again, but values that a helper has already remembered stay.
    void configure(const std::string& entries) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", "{" + entries + "}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }

    // Passing null gives a block without a sensor name. The name is stored with its terminating
    // zero. The result is a copy from VYNMetadata, and the block it was made from is freed on
    // return.
    static camera_metadata* newMetadata(const char* sensor) {
        const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> made(allocate_camera_metadata(8, 256),
                                                                                     free_camera_metadata);
        if (sensor) add_camera_metadata_entry(made.get(), kSensorName, sensor, strlen(sensor) + 1);
        return VYNMetadata::copyMetadata(made.get());
    }
    void set(const char* key, const char* value) { data.pParamsHolder->set(key, value); }

    static constexpr uint32_t kSensorName = 0x80010000, kMasterPipeline = 0x80010001, kThermalLevel = 0x80010002;
    standin::Phone phone;
    VYNVendorTagMap tags{{"com.kelmar.SensorName", kSensorName},
                         {"com.kelmar.vyn.sat.snapshot.master.pipeline", kMasterPipeline},
                         {"com.kelmar.thermal.level", kThermalLevel}};
    // Declared after tags, to which it holds a pointer, so it is destroyed first.
    PictralData data;
};

// Every pixel tells its place.
BufferRef patterned(uint32_t width, uint32_t height, uint32_t format) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(camVynBufferAllocate(width, height, format, &buffer, kLockReadWrite, nullptr), 0);
    const PlaneLock lock(buffer, kLockReadWrite);
    for (uint32_t p = 0; p < lock.planes.planeCount; ++p) {
        const VynBufferPlane& plane = lock.planes.planes[p];
        // The loops run over scanline and rowStride, not height and width, so the padding has
        // known contents too and whole planes can be compared.
        for (size_t y = 0; y < plane.scanline; ++y)
            for (size_t x = 0; x < plane.rowStride; ++x) plane.data[y * plane.rowStride + x] = x + 7 * y + 100 * p;
    }
    return BufferRef(buffer);
}

}  // namespace

TEST_F(CaptureFunctions, ParallelModesAreFixedButForNight) {
    // The configuration names 5 and 6, yet only 5 is in the expected list: a mode is not parallel
    // just because it is configured.
    configure(R"("com.kelmar.vyn.parallelmode.support": {"type": "int", "value": [5, 6]})");
    std::string parallel;
    for (int mode = -1; mode < 40; ++mode)
        if (isParallelMode(VYNCapMode(mode))) parallel += std::to_string(mode) + " ";
    EXPECT_EQ(parallel, "0 1 2 3 5 13 28 32 33 34 35 ");
}

// The map is a flat list of pairs, logical before physical: 7 to 3, 6 to 3 and 0 to 9. The single
// 1 at the end has no partner and is ignored, so camera 1 stays 1. For a sensor named in the
// configuration the pipeline decides and the map is not used.
TEST_F(CaptureFunctions, FindTheCameraOfAFrame) {
    configure(R"("com.kelmar.vyn.turbohdr.sensorName": {"type": "string", "value": ["imx1", "imx2"]},
                 "com.kelmar.vyn.parse.logic2physic": {"type": "int", "value": [7, 3, 6, 3, 0, 9, 1]})");
    const auto camera = [&](camera_metadata* metadata, int logicalId, int pipeline) {
        return logic2Physic(metadata, &tags, logicalId, nullptr, CAP_MODE_COMMON, pipeline, true);
    };
    const MetaRef known(newMetadata("imx2")), unknown(newMetadata("imx3"));
    EXPECT_EQ(camera(known.get(), 7, 0), 2);
    EXPECT_EQ(camera(known.get(), 7, -1), 1);
    EXPECT_EQ(camera(known.get(), 7, 4), 1) << "no pipeline of that number";
    // This sensor is not in the list, so the map answers with 3 for camera 7.
    EXPECT_EQ(camera(unknown.get(), 7, -1), 3);
    EXPECT_EQ(camera(nullptr, 0, -1), 9);
    EXPECT_EQ(camera(nullptr, 1, -1), 1) << "not in the map";
    // Without the tag map the sensor name cannot be found, so even a listed sensor falls back to
    // the map, where 0 leads to 9.
    EXPECT_EQ(logic2Physic(known.get(), nullptr, 0, nullptr, CAP_MODE_COMMON, -1, true), 9);
    // A pipeline of -1 leaves the choice to the metadata. Once the tag says 3, the same call gives
    // 4 where it gave 1 before.
    const int32_t pipeline = 3;
    ASSERT_EQ(VYNMetadata::setMetadata(known.get(), kMasterPipeline, &pipeline, 1), 0);
    EXPECT_EQ(camera(known.get(), 7, -1), 4);

    EXPECT_EQ(physic2Logic(3), 6) << "the lowest of several";
    // A camera that an existing map does not name gives -1. After the map is gone, further down,
    // the camera's own number comes back instead.
    EXPECT_EQ(physic2Logic(2), -1);
    configure(R"("com.kelmar.other": {"type": "int", "value": [1]})");
    EXPECT_EQ(physic2Logic(3), 6) << "read once, until asked for";
    // This makes the helpers read the configuration again, and the new one has no map.
    initUtilsConfig(CAP_MODE_COMMON, nullptr);
    EXPECT_EQ(physic2Logic(3), 3);
}

TEST_F(CaptureFunctions, ReadWhatTheSensorOfASlotBrings) {
    // Settings for one sensor are in a file with the sensor's name appended to the usual file
    // name.
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config_imx1",
               R"({"com.kelmar.qcfafactor.override": {"type": "int", "value": [1]}})");
    data.logicMetadata[0] = newMetadata("imx9");
    data.physicMetadata[0] = newMetadata("imx1");
    EXPECT_EQ(getQCFAFactor(&data, 0), 2) << "the logical camera's sensor has no file";
    // In portrait mode the sensor is taken from the physical camera's metadata, imx1, whose file
    // sets the factor to 1.
    data.capMode = CAP_MODE_PORTRAIT;
    EXPECT_EQ(getQCFAFactor(&data, 0), 1);
    // An empty slot, a negative one and the first number past the end are treated alike: no
    // metadata, and the default factor of 2.
    for (const int slot : {1, -1, kMaxInputFrames}) {
        EXPECT_EQ(getMetadataAddr(&data, slot), nullptr);
        EXPECT_EQ(getQCFAFactor(&data, slot), 2);
    }

    KV params = {{"other", "1"}};
    overrideThermalLevel(params, data.logicMetadata[0], &tags);
    EXPECT_EQ(params.size(), 1u) << "no such tag";
    const int32_t level = 7;
    ASSERT_EQ(VYNMetadata::setMetadata(data.logicMetadata[0], kThermalLevel, &level, 1), 0);
    overrideThermalLevel(params, data.logicMetadata[0], &tags);
    // The second call must replace the level and not append it again, so the list stays at two
    // entries.
    overrideThermalLevel(params, data.logicMetadata[0], &tags);
    ASSERT_EQ(params.size(), 2u);
    EXPECT_EQ(params[1].value, "7");
}

// A value counted in camera steps becomes sixths as value * 6 / steps per unit, cut towards zero.
// With a step of 1/4, -5 gives -7.5 and so -7, and 3 gives 4.5 and so 4. Until a step is known the
// values stay as they are, so those checks have to come before the step is read.
TEST_F(CaptureFunctions, ExposuresBecomeSixthsOnce) {
    set("global_ev_value", "-5");
    set("touch_ev_value", "3");
    adjustEvValue(data.pParamsHolder);
    EXPECT_EQ(data.param("global_ev_value"), "-5") << "no camera has told its step yet";
    EXPECT_EQ(adjustEvValue(1.5f), 1.5f);

    const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> fixed(allocate_camera_metadata(4, 64),
                                                                                  free_camera_metadata);
    EXPECT_EQ(getEvStep(fixed.get()), 0);
    const camera_metadata_rational_t step{1, 4};
    add_camera_metadata_entry(fixed.get(), ANDROID_CONTROL_AE_COMPENSATION_STEP, &step, 1);
    EXPECT_EQ(getEvStep(nullptr), 0);
    EXPECT_EQ(getEvStep(fixed.get()), 4);
    // The step is remembered from the last call, so null now gives 4 where it gave 0 before.
    EXPECT_EQ(getEvStep(nullptr), 4);

    // The second round must change nothing; converting -7 once more would give -10.
    for (int i = 0; i < 2; ++i) adjustEvValue(data.pParamsHolder);
    EXPECT_EQ(data.param("global_ev_value"), "-7");
    EXPECT_EQ(data.param("touch_ev_value"), "4");
    // A value that was not there is not created by the conversion.
    EXPECT_FALSE(data.pParamsHolder->contains("exposure_composition_from_app"));

    EXPECT_EQ(getEVValue(&data), 0);
    data.logicMetadata[0] = newMetadata(nullptr);
    const int32_t compensation = -3;
    ASSERT_EQ(
        VYNMetadata::setMetadata(data.logicMetadata[0], ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, &compensation, 1), 0);
    // The compensation in the metadata is converted by the same rule: -3 * 6 / 4 is -4.5, which
    // becomes -4.
    EXPECT_EQ(getEVValue(&data), -4);
}

TEST_F(CaptureFunctions, PortraitFallbacksAskForTheirModes) {
    // Both the flag and the operation mode have to fit. With the flag at 0 no mode is a fallback,
    // and an empty mode is none even with the flag set.
    const struct {
        const char* mode;
        bool three, six;
    } cases[] = {{"", false, false}, {"32822", true, false}, {"32784", true, false}, {"32817", false, true}};
    for (const auto& [mode, three, six] : cases) {
        set("operation_mode", mode);
        set("is_portrait_fallback", "0");
        EXPECT_FALSE(isPortrait3xFallback(data.pParamsHolder) || isPortrait6xFallback(data.pParamsHolder)) << mode;
        set("is_portrait_fallback", "true");
        EXPECT_EQ(isPortrait3xFallback(data.pParamsHolder), three) << mode;
        EXPECT_EQ(isPortrait6xFallback(data.pParamsHolder), six) << mode;
    }
    EXPECT_FALSE(isPortrait3xFallback(nullptr) || isPortrait6xFallback(nullptr));
}

TEST_F(CaptureFunctions, FindTheSlotThatBringsFullResolution) {
    // Four frames fill the slots 0 to 3. Slots 1 and 2 both qualify and the higher one wins, while
    // slot 4 lies outside. With one frame only slot 0 is looked at, which has no such sensor mode.
    data.frameNum = 4;
    for (const int slot : {1, 2, 4}) data.vynInputBuff[slot].sensorMode = 6;
    EXPECT_EQ(VYNUtils::getResolutionEnhanceIdx(&data), -1);
    set("capture_feature_type", "75");
    EXPECT_EQ(VYNUtils::getResolutionEnhanceIdx(&data), 2) << "slot 4 is no frame of this capture";
    data.frameNum = 1;
    EXPECT_EQ(VYNUtils::getResolutionEnhanceIdx(&data), -1);
}

TEST_F(CaptureFunctions, DescribeAnInput) {
    const BufferRef image = patterned(64, 48, kNv21);
    // The buffer belongs to the local image, which is gone before data is. If data owned its
    // inputs as well, the reference would be given back twice.
    data.inputOwner = OWNS_NOTHING;
    data.vynInputBuff[1].imageBuffer = image.get();
    VynBufferDesc desc;
    EXPECT_EQ(getImageBufferDesc(nullptr, desc, 0), -1);
    EXPECT_EQ(getImageBufferDesc(&data, desc, -1), -1);
    EXPECT_EQ(getImageBufferDesc(&data, desc, kMaxInputFrames), -1);
    ASSERT_EQ(getImageBufferDesc(&data, desc, 1), 0);
    EXPECT_EQ(desc.width, 64u);

    set("inputbuf_real_img_width", "60");
    updateToRealBufSize(&data, desc);
    EXPECT_EQ(desc.width, 64u) << "half a size is none";
    set("inputbuf_real_img_height", "40");
    updateToRealBufSize(&data, desc);
    EXPECT_EQ(desc.width, 60u);
    EXPECT_EQ(desc.height, 40u);

    set("is_vyn_parallel_mode", "1");
    EXPECT_EQ(getImageBufferDesc(&data, desc, 1), -1) << "the list is shorter";
    data.bufferDescs.resize(2);
    data.bufferDescs[1].width = 5;
    ASSERT_EQ(getImageBufferDesc(&data, desc, 1), 0);
    EXPECT_EQ(desc.width, 5u);
}

// A chroma pair serves two columns and two rows, so place and size are rounded down to even
// numbers: 3, 5, 21, 11 becomes 2, 4, 20, 10. The last case asks for more than there is and gets
// the rest, 64 - 50 = 14 by 48 - 40 = 8. Its height would wrap to 39 if 40 were added in 32 bits.
TEST_F(CaptureFunctions, CropKeepsEvenPlaces) {
    const struct {
        uint32_t format;
        VYNRECT wanted;
        uint32_t left, top, width, height;
    } cases[] = {{kNv21, {3, 5, 21, 11}, 2, 4, 20, 10},
                 {kP010, {3, 5, 21, 11}, 2, 4, 20, 10},
                 {35, {50, 40, 1000, 0xFFFFFFFF}, 50, 40, 14, 8}};
    for (const auto& c : cases) {
        BufferRef source = patterned(64, 48, c.format);
        // The crop replaces the pointer, so the reference is taken out of its BufferRef first and
        // the result gets a new one. The source has the same pattern and stays uncropped for the
        // comparison.
        AHardwareBuffer* image = patterned(64, 48, c.format).release();
        ASSERT_EQ(doYuvCrop(&image, c.wanted), 0);
        const BufferRef cropped(image);
        const PlaneLock from(source.get(), kLockRead), to(image, kLockRead);
        ASSERT_EQ(to.planes.width, c.width);
        ASSERT_EQ(to.planes.height, c.height);
        const uint32_t sample = c.format == kP010 ? 2 : 1;
        // The chroma plane has half the rows but as many bytes in a row as the luma, because each
        // two pixels share a pair. The even left edge is therefore the right byte offset in both
        // planes.
        for (uint32_t p = 0; p < 2; ++p)
            for (uint32_t y = 0; y < c.height >> p; ++y)
                EXPECT_EQ(memcmp(to.planes.planes[p].data + y * to.planes.planes[p].rowStride,
                                 from.planes.planes[p].data + ((c.top >> p) + y) * from.planes.planes[p].rowStride +
                                     c.left * sample,
                                 c.width * sample),
                          0)
                    << "format " << c.format << " plane " << p << " row " << y;
    }
    const size_t before = standin::liveBuffers();
    BufferRef kept = patterned(64, 48, kNv21), raw = patterned(64, 48, kRaw16);
    // These pointers are borrowed, as kept and raw hold the references. A failing crop has to
    // leave both the pointer and the reference alone.
    AHardwareBuffer *image = kept.get(), *rawImage = raw.get();
    // A left edge at 64 is just past the last column, so nothing would remain.
    EXPECT_EQ(doYuvCrop(&image, {64, 0, 10, 10}), -1);
    EXPECT_EQ(doYuvCrop(&rawImage, {0, 0, 10, 10}), -1);
    standin::failAllocations(0, 1);
    EXPECT_EQ(doYuvCrop(&image, {0, 0, 10, 10}), -1);
    standin::failLocks(1, 1);
    EXPECT_EQ(doYuvCrop(&image, {0, 0, 10, 10}), -1);
    EXPECT_EQ(image, kept.get());
    EXPECT_EQ(standin::liveBuffers(), before + 2);
}

// The client's pixels may be shorter than the element says; the copy is whole, with zeros.
TEST_F(CaptureFunctions, WatermarkElementsGetBlocksOfTheirOwn) {
    constexpr int kWidth = 40, kHeight = 40;
    // Blocks come from VYN_MALLOC since releaseSloganBlocks() gives them back, and their addresses
    // travel as decimal text in the parameters.
    const auto block = [](size_t size) { return memset(VYN_MALLOC(size), 'x', size); };
    const auto address = [](void* p) { return std::to_string(reinterpret_cast<long>(p)); };
    slogan_info_v from;
    from.sloganInfos[0] = {1,
                           kHeight,
                           kWidth,
                           block(100),
                           {{"waterwarkbmpobj", address(block(kWidth * kHeight * 4))},
                            {"watermark_elements", address(block(30))},
                            {"watermark_elements_len", "30"},
                            {"other", "kept"}}};
    slogan_info_v to;
    copySloganComponent(from.sloganInfos[0], to.sloganInfos[0]);
    // The originals go before the copy is read, so the checks below hold only if the copy has its
    // own blocks.
    releaseSloganBlocks(from);

    const slogan_info_t& copy = to.sloganInfos[0];
    const auto* pixels = static_cast<char*>(copy.sloganAddr);
    EXPECT_EQ(pixels[99], 'x');
    // An element of 40 x 40 takes 40 * 40 * 5 / 2 = 4000 bytes, of which the client gave 100. The
    // bitmap takes four bytes for each pixel, 6400, and the third block takes the length given
    // beside it, 30.
    EXPECT_TRUE(std::all_of(pixels + 1000, pixels + kWidth * kHeight * 5 / 2, [](char c) { return c == 0; }));
    const auto named = [&](const char* key) {
        return reinterpret_cast<const char*>(VYNParamsHolder::get<long>(copy.reserveValue, key, 0));
    };
    EXPECT_EQ(named("waterwarkbmpobj")[kWidth * kHeight * 4 - 1], 'x');
    EXPECT_EQ(named("watermark_elements")[29], 'x');
    EXPECT_EQ(VYNParamsHolder::get(copy.reserveValue, "other"), "kept");
    releaseSloganBlocks(to);

    slogan_info_t empty, copied;
    // Any address that is not null will do here, to show that copying an empty element overwrites
    // it.
    copied.sloganAddr = &empty;
    copySloganComponent(empty, copied);
    EXPECT_EQ(copied.sloganAddr, nullptr);
}

// Here the blocks are completed in place. One that already has its 1200 * 5 / 2 = 3000 bytes keeps
// its address, while the bitmap of 100 bytes grows to 1200 * 4 = 4800 with zeros at its end. With
// a negative height no size can be worked out, and the pointer becomes null.
TEST_F(CaptureFunctions, WatermarkElementsAreAsLargeAsTheySay) {
    constexpr int kWidth = 40, kHeight = 30, kPixels = kWidth * kHeight;
    const auto block = [](size_t size) { return memset(VYN_MALLOC(size), 'x', size); };
    const auto address = [](void* p) { return std::to_string(reinterpret_cast<long>(p)); };
    void* const whole = block(kPixels * 5 / 2);
    slogan_info_v watermark;
    watermark.sloganInfos = {{1, kHeight, kWidth, whole, {{"waterwarkbmpobj", address(block(100))}}},
                             {1, -1, kWidth, block(100), {}}};
    completeSloganBlocks(watermark);
    EXPECT_EQ(watermark.sloganInfos[0].sloganAddr, whole);
    // The address is read from the parameters again because the larger block may lie elsewhere.
    const auto* bitmap = reinterpret_cast<const char*>(
        VYNParamsHolder::get<long>(watermark.sloganInfos[0].reserveValue, "waterwarkbmpobj", 0));
    EXPECT_EQ(bitmap[99], 'x');
    EXPECT_TRUE(std::all_of(bitmap + 1000, bitmap + kPixels * 4, [](char c) { return c == 0; }));
    EXPECT_EQ(watermark.sloganInfos[1].sloganAddr, nullptr);
    releaseSloganBlocks(watermark);
}

TEST_F(CaptureFunctions, DebugTextStandsInTheLumaOf8BitImages) {
    // Prints on one of two equal images and counts the luma bytes that differ. What follows the
    // luma must stay equal in each call; a raw image has one plane, so there nothing follows.
    const auto countChanged = [](uint32_t format, int mode, const std::string& text) {
        const BufferRef before = patterned(640, 480, format), image = patterned(640, 480, format);
        AutoTimeCalculater::printStringToYUV(image.get(), text, mode);
        const PlaneLock a(before.get(), kLockRead), b(image.get(), kLockRead);
        const size_t luma = size_t{a.planes.planes[0].rowStride} * a.planes.planes[0].scanline;
        EXPECT_EQ(memcmp(a.planes.planes[0].data + luma, b.planes.planes[0].data + luma, a.planes.size - luma), 0);
        size_t changed = 0;
        for (size_t i = 0; i < luma; ++i) changed += a.planes.planes[0].data[i] != b.planes.planes[0].data[i];
        return changed;
    };
    for (int mode = 1; mode <= 6; ++mode) {
        // Two cells have 2 * 16 * 32 = 1024 bytes. More than 900 changed means that the cells'
        // background is drawn along with the letters; a few bytes may have had the drawn value
        // before.
        EXPECT_GT(countChanged(kNv21, mode, "id"), 900u) << mode;  // of two cells of 16 x 32
        EXPECT_EQ(countChanged(kP010, mode, "id"), 0u) << mode;
        EXPECT_EQ(countChanged(kNv21, mode, ""), 0u) << mode;
    }
    EXPECT_EQ(countChanged(kRaw16, 1, "id"), 0u);
    // At 16 pixels a letter this line would need 1600 in an image of 640, so the text has to be
    // kept within the luma plane.
    EXPECT_GT(countChanged(kNv21, 6, std::string(100, 'x') + "\n\n\n\n\n\n\n\n\n"), 900u);
    AutoTimeCalculater::printStringToYUV(nullptr, "id", 1);
}
