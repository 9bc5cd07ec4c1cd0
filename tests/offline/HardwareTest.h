/*
 * Draws a synthetic scene into raw or YUV buffers, hands them to the library as the frames of a
 * capture, and reads samples back to score them against the same scene. The fixture sets up a
 * simulated phone and camera, writes and parses the library's configuration, then makes an empty
 * record whose slots add() fills one after another. Writing and reading of each pixel layout
 * mirror one another, so a change of one needs the other. Teardown lets go of the record, the
 * hardware and the sessions before it counts what is left.
 */
#pragma once

// A capture on a phone with camera hardware, and scenes that tell what became of them.

#include "base/VYNJsonParser.h"

#include <pictral/IspInterface.h>
#include <pictral/JpegCodecState.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include "OfflineCamera.h"
#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

class HardwareTest : public testing::Test {
protected:
    // The sample helpers give kP010 and kVendorP010 two bytes a sample, and among the YUV formats
    // only kNv21 stores Cr before Cb.
    static constexpr uint32_t kNv21 = 17, kRaw16 = 32, kNv12 = 35, kRaw10 = 37, kP010 = 54, kVendorP010 = 0x7FA30C0A;
    // Both sides are even, so each block of 2 x 2 pixels has its pair of chroma samples. The width
    // is also a multiple of 4, so a packed raw row ends with a full group: 320 pixels take 400
    // bytes.
    static constexpr int kWidth = 320, kHeight = 240;

    // A colour of 8 bits for each pixel.
    using Scene = std::function<std::array<int, 3>(int x, int y)>;  // red, green, blue
    // At the default size the channels stay between 50 and 180, so a test can add noise of 16
    // either way and still fit in 8 bits.
    static std::array<int, 3> slopes(int x, int y) { return {60 + x / 4 + y / 8, 50 + y / 2, 180 - x / 4}; }

    HardwareTest() {
        standin::property("ro.hardware", "qcom");
        for (const auto& [name, id] : standin::OfflineCamera::vendorTags()) tags[name] = id;
        configure({});
        reset();
    }
    ~HardwareTest() override {
        // Everything that holds buffers or sessions has to go before the counts below, or a leak
        // would look like something still in use.
        data.reset();
        hwJpegUnregister();
        b2yRefDestroySession(nullptr);
        y2yRefDestroySession(nullptr);
        EXPECT_EQ(standin::liveBuffers(), 0u);
        EXPECT_EQ(camera.counts().openSessions, 0);
        EXPECT_EQ(camera.counts().registered, 0);
    }

    // Whole numbers of the library's configuration.
    void configure(std::map<std::string, int> entries) {
        // emplace() keeps an entry that the caller gave, so the 1 is only a default. It also means
        // the map is not empty and the text gets its opening brace.
        entries.emplace("com.kelmar.vyn.support.hw_jpeg", 1);
        std::string text;
        for (const auto& [key, value] : entries)
            text += (text.empty() ? "{\"" : ", \"") + key + "\": {\"type\": \"int\", \"value\": [" +
                    std::to_string(value) + "]}";
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", text + "}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }
    // Only the record and its parameters are new. The tag map and the parsed configuration carry
    // over, so ids from tagOf() stay valid within a test.
    void reset() {
        data = std::make_unique<PictralData>();
        data->pVendorTAG = &tags;
        data->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    }
    void registerHardware() {
        ASSERT_EQ(hwJpegRegister(data.get()), 0);
        // Reached only after a successful registration, because ASSERT_EQ leaves the method on
        // failure.
        gHWJpegInit = true;
    }

    // A new name gets 0x80000000 plus the number of tags so far, so after 5 tags the next is
    // 0x80000005. The type counts only when the name is new; later calls return the known id
    // whatever type they pass.
    uint32_t tagOf(const std::string& name, int type = TYPE_INT32) {
        const auto [tag, isNew] = tags.emplace(name, 0x80000000 + uint32_t(tags.size()));
        if (isNew) standin::tagTypes({{tag->second, type}});
        return tag->second;
    }
    template <class T>
    void set(int slot, uint32_t tag, const std::vector<T>& values) {
        ASSERT_EQ(VYNMetadata::setMetadata(data->logicMetadata[slot], tag, values.data(), int(values.size())), 0);
    }
    template <class T>
    T get(int slot, uint32_t tag, T def = {}) {
        return VYNMetadata::getValue(data->logicMetadata[slot], tag, def);
    }

    // Puts a picture of the scene and metadata with much room into the next slot.
    AHardwareBuffer* add(uint32_t format, const Scene& scene = slopes, int width = kWidth, int height = kHeight) {
        const int slot = data->frameNum++;
        const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> made(
            allocate_camera_metadata(64, 40000), free_camera_metadata);
        const std::vector<uint8_t> room(30000);
        // The big entry goes in before the copy and shrinks to one byte after it. The copy
        // therefore has space for the tags that tests set later, even if copying drops unused
        // capacity.
        add_camera_metadata_entry(made.get(), tagOf("room", TYPE_BYTE), room.data(), room.size());
        data->logicMetadata[slot] = VYNMetadata::copyMetadata(made.get());
        set<uint8_t>(slot, tagOf("room", TYPE_BYTE), {0});
        set<uint8_t>(slot, ANDROID_NOISE_REDUCTION_MODE, {0});
        // release() passes the reference on to the slot, so the returned pointer is good for
        // comparing but not for releasing.
        return data->vynInputBuff[slot].imageBuffer = picture(format, scene, width, height).release();
    }

    static BufferRef picture(uint32_t format, const Scene& scene, int width = kWidth, int height = kHeight) {
        AHardwareBuffer* made = nullptr;
        EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, format, &made, 0x20003, "test", 1), 0);
        BufferRef buffer(made);
        const PlaneLock lock(made, kLockReadWrite);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const auto [r, g, b] = scene(x, y);
                if (format == kRaw10 || format == kRaw16) {
                    // Even rows alternate red and green, odd rows green and blue.
                    const int colour = y % 2 == 0 ? (x % 2 == 0 ? r : g) : (x % 2 == 0 ? g : b);
                    // Maps 0 to 64 and 255 to 1023, the top of 10 bits; a colour of 100 becomes
                    // 440.
                    putRaw(lock.planes, x, y, 64 + colour * 959 / 255);
                } else {
                    const double luma = 0.299 * r + 0.587 * g + 0.114 * b;
                    put(lock.planes, 0, x, y, luma);
                    // Chroma comes from the top left pixel of each block, not from a mean of the
                    // four. Gray has red and blue equal to luma, so both samples are 128.
                    if (x % 2 == 0 && y % 2 == 0) {
                        put(lock.planes, 1, x, y, 128 + (b - luma) * 0.564);
                        put(lock.planes, 2, x, y, 128 + (r - luma) * 0.713);
                    }
                }
            }
        return buffer;
    }

    // Luma, Cb and Cr of one pixel, of 255; 10-bit samples stand in the low bits.
    static double at(const VynBufferPlanes& planes, int component, int x, int y) {
        // x and y count pixels of the full picture for chroma too; addressOf() halves them.
        uint8_t* const sample = addressOf(planes, component, x, y);
        return isTenBit(planes) ? *reinterpret_cast<uint16_t*>(sample) / 4.0 : *sample;
    }
    static int rawAt(const VynBufferPlanes& planes, int x, int y) {
        const VynBufferPlane& plane = planes.planes[0];
        const uint8_t* const row = plane.data + size_t(y) * plane.rowStride;
        if (planes.format == kRaw16) return reinterpret_cast<const uint16_t*>(row)[x];
        // Four pixels share five bytes: the high eight bits of each, then one byte with the low
        // two bits of all four. For x = 6 that is byte 7 and bits 4 and 5 of byte 9.
        return row[x / 4 * 5 + x % 4] << 2 | (row[x / 4 * 5 + 4] >> x % 4 * 2 & 3);
    }
    // Decibels between a slot's image and the scene, over all samples.
    double likeness(int slot, const Scene& scene = slopes) {
        return likeness(data->vynInputBuff[slot].imageBuffer, scene);
    }
    static double likeness(AHardwareBuffer* image, const Scene& scene) {
        const PlaneLock lock(image, kLockRead);
        const int width = int(lock.planes.width), height = int(lock.planes.height);
        // The reference has 8 bits whatever the image's format, so its rounding counts as a small
        // error against a 10-bit image.
        const BufferRef wanted = picture(kNv12, scene, width, height);
        const PlaneLock other(wanted.get(), kLockRead);
        double sum = 0;
        for (int component = 0; component < 3; ++component)
            for (int y = 0; y < height; y += component ? 2 : 1)
                for (int x = 0; x < width; x += component ? 2 : 1)
                    sum += std::pow(at(lock.planes, component, x, y) - at(other.planes, component, x, y), 2);
        // Two chroma planes of a quarter size make 1.5 samples a pixel. A mean squared error of 1
        // gives about 48 dB, and the floor keeps an exact match finite at about 108 dB.
        return 10 * std::log10(255 * 255 / std::max(sum / (1.5 * width * height), 1e-6));
    }
    uint32_t formatOf(int slot) {
        VynBufferDesc desc;
        camVynBufferDesc(data->vynInputBuff[slot].imageBuffer, &desc);
        return desc.format;
    }
    std::pair<int, int> sizeOf(int slot) {
        VynBufferDesc desc;
        camVynBufferDesc(data->vynInputBuff[slot].imageBuffer, &desc);
        return {int(desc.width), int(desc.height)};
    }

    // Members are destroyed from the last to the first, so the phone and the camera still exist
    // while the record goes.
    standin::Phone phone;
    standin::OfflineCamera camera;
    VYNVendorTagMap tags;
    std::unique_ptr<PictralData> data;  // goes before the tags

private:
    static bool isTenBit(const VynBufferPlanes& planes) {
        return planes.format == kP010 || planes.format == kVendorP010;
    }
    static uint8_t* addressOf(const VynBufferPlanes& planes, int component, int x, int y) {
        const size_t bytes = isTenBit(planes) ? 2 : 1;
        if (component == 0) return planes.planes[0].data + size_t(y) * planes.planes[0].rowStride + x * bytes;
        // Cb is the second of the pair in NV21 and the first elsewhere; Cr is the other way round.
        const size_t place = (component == 1) == (planes.format == kNv21) ? 1 : 0;
        return planes.planes[1].data + size_t(y / 2) * planes.planes[1].rowStride + (x / 2 * 2 + place) * bytes;
    }
    static void put(const VynBufferPlanes& planes, int component, int x, int y, double value) {
        uint8_t* const sample = addressOf(planes, component, x, y);
        // 100.25 is stored as 100 in 8 bits and as 401 in 10 bits, which at() turns back into
        // 100.25.
        const int number = int(std::lround(isTenBit(planes) ? value * 4 : value));
        if (isTenBit(planes))
            *reinterpret_cast<uint16_t*>(sample) = uint16_t(number);
        else
            *sample = uint8_t(number);
    }
    static void putRaw(const VynBufferPlanes& planes, int x, int y, int value) {
        uint8_t* const row = planes.planes[0].data + size_t(y) * planes.planes[0].rowStride;
        if (planes.format == kRaw16) {
            reinterpret_cast<uint16_t*>(row)[x] = uint16_t(value);
            return;
        }
        row[x / 4 * 5 + x % 4] = uint8_t(value >> 2);
        uint8_t& low = row[x / 4 * 5 + 4];
        // Clears and sets only this pixel's two bits, since the byte also serves three neighbours.
        // 707 at x = 6 puts 176 into byte 7 and 3 into bits 4 and 5 of byte 9.
        low = uint8_t((low & ~(3 << x % 4 * 2)) | (value & 3) << x % 4 * 2);
    }
};
