/*
 * Builds captures in memory and runs the frame selector on them, on a simulated phone with its own
 * files, libraries and metadata tags. A test fills the burst with add() and picture(), describes
 * frames with tag() and the capture with set(), then calls choose() and reads the index, the
 * references and scores(). Images handed to add() belong to the burst from then on, while the
 * results of choose() belong to the fixture. The destructor gives everything back and then checks
 * that no buffer is left, so a leak in the selector or in a test fails that test.
 */
#pragma once

// Bursts for the selector of base frames: one sharp frame among blurred ones.

#include "base/VYNJsonParser.h"
#include "reference/select/VYNRefFrameSelector.h"

#include "standin.h"

#include <gtest/gtest.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>
#include <system/camera_metadata.h>

#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

// The values are Android's own numbers for these pixel formats.
inline constexpr uint32_t kNv21 = 17, kYuv420 = 35, kP010 = 54;
// Android reserves tags from 0x80000000 on for vendors. Those registered by name start at
// 0x80001000 and cannot collide with these.
inline constexpr uint32_t kAnchorTag = 0x80000001, kReferenceTag = 0x80000002, kSensorTag = 0x80000003;

// The same bars with hard or with soft edges. 10-bit samples stand in the high bits, or in the low ones.
inline AHardwareBuffer* picture(bool isSharp, uint32_t format = kNv21, uint32_t width = 320, uint32_t height = 240,
                                bool isLow = false) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, format, &buffer, 0x20003, "test", 1), 0);
    const PlaneLock lock(buffer, kLockReadWrite);
    const VynBufferPlane& luma = lock.planes.planes[0];
    const bool isWide = format == kP010;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            // Column 0 gives 16, column 16 gives 0 and column 31 gives 15, so a bar repeats every
            // 32 pixels.
            const int ramp = std::abs(static_cast<int>(x % 32) - 16);  // 16 down to 0 and up again
            // Both kinds span 40 to 200, so only the edges differ. At column 4 the ramp is 12: a
            // sharp picture has 200 there and a soft one 40 + 120 = 160.
            const int value = isSharp ? (ramp > 8 ? 200 : 40) : 40 + ramp * 10;
            // The stride counts bytes and may exceed the width, so the cast to 16 bits comes after
            // the row is found.
            uint8_t* row = luma.data + y * luma.rowStride;
            if (isWide)
                reinterpret_cast<uint16_t*>(row)[x] = static_cast<uint16_t>(value << (isLow ? 2 : 8));
            else
                row[x] = static_cast<uint8_t>(value);
        }
    return buffer;
}

class SelectorTest : public testing::Test {
protected:
    SelectorTest() {
        phone.library("/odm/lib64/libquillclarity.so", COMPANIONS_DIR "/libquillclarity.so");
        phone.library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");
        // The types have to be known before a value can be stored under one of these tags.
        standin::tagTypes({{kAnchorTag, TYPE_FLOAT}, {kReferenceTag, TYPE_INT64}, {kSensorTag, TYPE_INT64}});
        newBurst();
    }
    // The cache of preview frames is static and would outlast the test. It, the burst and the
    // references all hold buffers, so the count is taken last.
    ~SelectorTest() override {
        VYNRefFrameSelector::clearBuffer(nullptr);
        burst.reset();
        releaseReferences();
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }

    void newBurst() {
        burst = std::make_unique<PictralData>();
        burst->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        // A pointer to the fixture's map, so names that are added later are known to the burst at
        // once.
        burst->pVendorTAG = &tags;
        // Not 0, so that the capture's own choice can be told from a default.
        burst->metaIndex = 1;
    }
    // The timestamp follows from the slot: 100 for slot 0, 200 for slot 1. The image may be null
    // only if a test wants an empty slot.
    int add(AHardwareBuffer* image, int role = 0) {
        VYNBufferInfo& slot = burst->vynInputBuff[burst->frameNum];
        slot.imageBuffer = image;
        slot.role = role;
        slot.timestamp = 100 * (burst->frameNum + 1);
        return burst->frameNum++;
    }
    void addBlurred(int count) {
        for (int i = 0; i < count; ++i) add(picture(false));
    }
    camera_metadata* metadataOf(int frame) {
        camera_metadata*& metadata = burst->logicMetadata[frame];
        if (!metadata) {
            // The space is fixed on creation. Adding more entries or data than this makes
            // setMetadata fail.
            constexpr size_t kEntries = 60, kBytes = 100'000;
            const size_t size = calculate_camera_metadata_size(kEntries, kBytes);
            metadata = place_camera_metadata(VYN_MALLOC(size), size, kEntries, kBytes);
        }
        return metadata;
    }
    template <class T>
    void tag(int frame, uint32_t id, T value) {
        // The value is passed by address, so T has to match the type registered for the tag.
        // Callers write int64_t{0} for that reason.
        EXPECT_EQ(VYNMetadata::setMetadata(metadataOf(frame), id, &value, 1), 0);
    }
    // A vendor tag by its name, which the burst knows from then on.
    template <class T>
    void tag(int frame, const std::string& name, const std::vector<T>& values) {
        // A known name keeps its id. A new one is numbered by the size of the map before it is
        // added, so after the three below the first gets 0x80001003.
        const auto [entry, isNew] = tags.emplace(name, 0x80001000 + static_cast<uint32_t>(tags.size()));
        constexpr int kType = std::is_same_v<T, float>     ? TYPE_FLOAT
                              : std::is_same_v<T, int64_t> ? TYPE_INT64
                              : sizeof(T) == 1             ? TYPE_BYTE
                                                           : TYPE_INT32;
        // The type is registered once, so a name has to keep its element type for the whole test.
        if (isNew) standin::tagTypes({{entry->second, kType}});
        EXPECT_EQ(
            VYNMetadata::setMetadata(metadataOf(frame), entry->second, values.data(), static_cast<int>(values.size())),
            0);
    }
    void tag(int frame, const std::string& name, const char* text) {
        // The terminating zero is stored along with the text.
        tag(frame, name, std::vector<uint8_t>(text, text + strlen(text) + 1));
    }
    template <class Record>
    void tagRecord(int frame, const std::string& name, const Record& record) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
        // Copies the raw bytes, so the record must be a plain structure without pointers of its
        // own.
        tag(frame, name, std::vector<uint8_t>(bytes, bytes + sizeof(record)));
    }
    template <class T>
    void set(const char* key, T value) {
        burst->pParamsHolder->set(key, value);
    }
    void configure(const std::string& entries) {
        // The entries go inside an object, so they are given without outer braces and separated by
        // commas.
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", "{\"version\": 1, " + entries + "}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }
    void releaseReferences() {
        for (const VYNBufferInfo& frame : references) {
            VYN_BUFFER_RELEASE(frame.imageBuffer);
            VYN_BUFFER_RELEASE(frame.tdataBuffer);
        }
        // The lists are emptied after freeing, so a second call finds nothing to free twice.
        for (auto* list : {&logic, &physic}) {
            for (void* metadata : *list) VYN_FREE(metadata);
            list->clear();
        }
        references.clear();
    }
    int choose() {
        // Results of the call before are released first, so a test must not use them after
        // choosing again.
        releaseReferences();
        return VYNRefFrameSelector().getReference(burst.get(), references, logic, physic, nullptr);
    }
    std::vector<float> scores() const {
        std::vector<float> values(kMaxInputFrames);
        // Shortened to the number of values that were stored, so the size tells how many frames
        // have a score.
        values.resize(burst->pParamsHolder->getArray("sharpness_value", values.data(), kMaxInputFrames));
        return values;
    }

    // Members are destroyed in reverse order, so the phone and the tags outlive the burst that
    // uses them.
    standin::Phone phone;
    std::map<std::string, uint32_t> tags{{"com.qti.node.anchorpick.Sharpness", kAnchorTag},
                                         {"com.kelmar.ref.frame.timestamp", kReferenceTag},
                                         {"com.kelmar.sensor.timestamp", kSensorTag}};
    std::unique_ptr<PictralData> burst;
    std::vector<VYNBufferInfo> references;
    std::vector<void*> logic, physic;
};
