#include <camera/CameraMetadata.h>
#include <gtest/gtest.h>
#include <standin.h>
#include <system/camera_metadata.h>

#include <cstring>
#include <memory>
#include <random>
#include <vector>

namespace {

constexpr uint32_t kVendorTag = 0x80000001;

// A block as bytes, in memory of exactly its size: the sanitiser sees every access outside.
class Bytes {
public:
    explicit Bytes(size_t size) : mSize(size), mWords(new uint64_t[(size + 7) / 8]()) {}
    Bytes(const Bytes& other) : Bytes(other.mSize) { std::memcpy(mWords.get(), other.mWords.get(), mSize); }

    template <class T>
    Bytes& put(size_t offset, T value) {
        std::memcpy(at(offset), &value, sizeof(value));
        return *this;
    }
    uint8_t* at(size_t offset) { return reinterpret_cast<uint8_t*>(mWords.get()) + offset; }
    camera_metadata* block() { return reinterpret_cast<camera_metadata*>(mWords.get()); }
    size_t size() const { return mSize; }
    int validate() { return validate_camera_metadata_structure(block(), &mSize); }

private:
    size_t mSize;
    std::unique_ptr<uint64_t[]> mWords;
};

void putEntry(Bytes& bytes, int index, uint32_t tag, uint32_t count, uint32_t valueOrOffset, uint8_t type) {
    const size_t offset = 48 + 16 * index;
    bytes.put(offset, tag).put(offset + 4, count).put(offset + 8, valueOrOffset).put(offset + 12, type);
}

// Exposure time, orientation and crop region, unsorted; room for a fourth entry and for 8 more bytes of data.
Bytes recorded() {
    Bytes bytes(48 + 4 * 16 + 32);
    const uint32_t header[] = {144, 1, 0, 3, 4, 48, 24, 32, 112, 0};
    std::memcpy(bytes.at(0), header, sizeof(header));
    bytes.put<uint64_t>(40, ~0ull);
    putEntry(bytes, 0, ANDROID_SENSOR_EXPOSURE_TIME, 1, 0, TYPE_INT64);
    putEntry(bytes, 1, ANDROID_JPEG_ORIENTATION, 1, 270, TYPE_INT32);
    putEntry(bytes, 2, ANDROID_SCALER_CROP_REGION, 4, 8, TYPE_INT32);
    bytes.put<int64_t>(112, 33'000'000);
    const int32_t crop[] = {10, 20, 4000, 3000};
    std::memcpy(bytes.at(120), crop, sizeof(crop));
    return bytes;
}

template <class T>
std::vector<T> values(const camera_metadata* block, uint32_t tag) {
    camera_metadata_ro_entry entry;
    if (find_camera_metadata_ro_entry(block, tag, &entry) != 0) return {};
    const auto* first = reinterpret_cast<const T*>(entry.data.u8);
    return {first, first + entry.count};
}

using Ints = std::vector<int32_t>;
using Longs = std::vector<int64_t>;

}  // namespace

TEST(Metadata, ReadsAndChangesARecordedBlock) {
    Bytes bytes = recorded();
    camera_metadata* block = bytes.block();
    ASSERT_EQ(bytes.validate(), 0);
    EXPECT_EQ(get_camera_metadata_size(block), bytes.size());
    EXPECT_EQ(values<int64_t>(block, ANDROID_SENSOR_EXPOSURE_TIME), Longs{33'000'000});
    EXPECT_EQ(values<int32_t>(block, ANDROID_JPEG_ORIENTATION), Ints{270});
    EXPECT_EQ(values<int32_t>(block, ANDROID_SCALER_CROP_REGION), (Ints{10, 20, 4000, 3000}));

    // A longer value moves behind the others, which close up; one more would not fit and changes nothing.
    const int64_t times[] = {1, 2, 3};
    camera_metadata_entry entry;
    ASSERT_EQ(update_camera_metadata_entry(block, 0, times, 2, &entry), 0);
    EXPECT_EQ(entry.data.i64[1], 2);
    const Bytes before = bytes;
    EXPECT_EQ(update_camera_metadata_entry(block, 0, times, 3, nullptr), 1);
    EXPECT_EQ(std::memcmp(Bytes(before).at(0), bytes.at(0), bytes.size()), 0);
    EXPECT_EQ(values<int32_t>(block, ANDROID_SCALER_CROP_REGION), (Ints{10, 20, 4000, 3000}));

    ASSERT_EQ(delete_camera_metadata_entry(block, 2), 0);
    EXPECT_EQ(find_camera_metadata_entry(block, ANDROID_SCALER_CROP_REGION, &entry), -2);
    EXPECT_EQ(values<int64_t>(block, ANDROID_SENSOR_EXPOSURE_TIME), (Longs{1, 2}));
    const int32_t turned = 90;
    ASSERT_EQ(update_camera_metadata_entry(block, 1, &turned, 1, nullptr), 0);
    ASSERT_EQ(bytes.validate(), 0);

    // Its compact copy, byte by byte.
    Bytes expected(48 + 2 * 16 + 16);
    const uint32_t header[] = {96, 1, 0, 2, 2, 48, 16, 16, 80, 0};
    std::memcpy(expected.at(0), header, sizeof(header));
    expected.put<uint64_t>(40, ~0ull).put<int64_t>(80, 1).put<int64_t>(88, 2);
    putEntry(expected, 0, ANDROID_SENSOR_EXPOSURE_TIME, 2, 0, TYPE_INT64);
    putEntry(expected, 1, ANDROID_JPEG_ORIENTATION, 1, 90, TYPE_INT32);
    Bytes copy(expected.size());
    EXPECT_EQ(copy_camera_metadata(copy.at(0), copy.size() - 1, block), nullptr);
    ASSERT_EQ(copy_camera_metadata(copy.at(0), copy.size(), block), copy.block());
    EXPECT_EQ(std::memcmp(copy.at(0), expected.at(0), expected.size()), 0);
}

TEST(Metadata, AddsWhatItKnowsAndHasRoomFor) {
    Bytes source = recorded();
    const size_t size = calculate_camera_metadata_size(6, 24 + 15);
    Bytes bytes(size);
    camera_metadata* block = place_camera_metadata(bytes.at(0), size, 6, 24 + 15);
    ASSERT_EQ(place_camera_metadata(bytes.at(0), size - 1, 6, 24 + 15), nullptr);
    const uint8_t mode = 2, gains[6] = {1, 2, 3, 4, 5, 6};
    ASSERT_EQ(add_camera_metadata_entry(block, ANDROID_NOISE_REDUCTION_MODE, &mode, 1), 0);
    ASSERT_EQ(append_camera_metadata(block, source.block()), 0);
    EXPECT_EQ(append_camera_metadata(block, source.block()), 1);

    EXPECT_EQ(add_camera_metadata_entry(block, kVendorTag, gains, 6), 1);  // nobody knows its type
    standin::tagTypes({{kVendorTag, TYPE_BYTE}});
    ASSERT_EQ(add_camera_metadata_entry(block, kVendorTag, gains, 6), 0);
    EXPECT_EQ(add_camera_metadata_entry(block, kVendorTag, gains, 6), 1);  // 7 bytes are left, 8 are needed
    EXPECT_EQ(add_camera_metadata_entry(block, kVendorTag, gains, ~size_t{0} / 2), 1);
    ASSERT_EQ(add_camera_metadata_entry(block, kVendorTag, gains, 1), 0);
    EXPECT_EQ(add_camera_metadata_entry(block, kVendorTag, gains, 1), 1);  // no entry is left
    ASSERT_EQ(bytes.validate(), 0);

    for (bool sorted : {false, true}) {
        if (sorted) sort_camera_metadata(block);
        EXPECT_EQ(values<uint8_t>(block, kVendorTag), std::vector<uint8_t>(gains, gains + 6)) << "the first of two";
        EXPECT_EQ(values<uint8_t>(block, ANDROID_NOISE_REDUCTION_MODE), std::vector<uint8_t>{2});
        EXPECT_EQ(values<int32_t>(block, ANDROID_SCALER_CROP_REGION), (Ints{10, 20, 4000, 3000}));
        EXPECT_EQ(values<int32_t>(block, ANDROID_SHADING_MODE), Ints{});
    }
}

TEST(Metadata, LearnsTypesFromARecordedBlock) {
    Bytes source = recorded();
    putEntry(source, 1, kVendorTag, 1, 7, TYPE_FLOAT);
    standin::tagTypes(source.block());
    android::CameraMetadata holder(allocate_camera_metadata(1, 0));
    auto* block = const_cast<camera_metadata*>(holder.getAndLock());
    const float zoom = 1.5f;
    ASSERT_EQ(add_camera_metadata_entry(block, kVendorTag, &zoom, 1), 0);
    EXPECT_EQ(values<float>(block, kVendorTag), std::vector<float>{1.5f});
    EXPECT_EQ(holder.unlock(block), 0);
    EXPECT_EQ(holder.unlock(source.block()), -22);
}

TEST(Metadata, RefusesDamagedBlocks) {
    const struct {
        const char* damage;
        size_t offset;
        uint32_t value;
    } cases[] = {
        {"size beyond the memory", 0, 152},
        {"size within the data", 0, 136},
        {"unknown version", 4, 2},
        {"more entries than capacity", 12, 5},
        {"entries run into the data", 16, 5},
        {"capacity overflows", 16, 0x10000004},
        {"entries inside the header", 20, 32},
        {"more data than capacity", 24, 40},
        {"data capacity beyond the block", 28, 40},
        {"data capacity overflows", 28, 0xFFFFFFF8},
        {"data offset beyond the block", 32, 0xFFFFFFF0},
        {"data offset in the entries", 32, 104},
        {"value beyond the data", 48 + 8, 24},
        {"value offset overflows", 48 + 8, 0xFFFFFFF8},
        {"values overlap", 48 + 8, 8},
        {"count overflows 32 bits", 48 + 4, 0x20000001},
        {"unknown type", 48 + 12, 6},
        {"another type than the tag has", 48 + 12, TYPE_DOUBLE},
    };
    for (const auto& [damage, offset, value] : cases) {
        Bytes bytes = recorded();
        bytes.put(offset, value);
        EXPECT_NE(bytes.validate(), 0) << damage;
    }
    for (size_t size = 0; size < recorded().size(); ++size) {
        Bytes shorter(size);
        std::memcpy(shorter.at(0), recorded().at(0), size);
        ASSERT_NE(shorter.validate(), 0) << size << " bytes";
    }
    EXPECT_NE(validate_camera_metadata_structure(nullptr, nullptr), 0);
}

// Whatever passes the check must bear every call; the address sanitiser sees what leaves the block.
TEST(Metadata, AcceptedBlocksAreSafeToUse) {
    const Bytes good = recorded();
    std::mt19937 random(1);
    int accepted = 0;
    for (int round = 0; round < 20'000; ++round) {
        Bytes bytes = good;
        for (int damaged = 0; damaged <= round % 3; ++damaged) *bytes.at(random() % good.size()) = random();
        if (bytes.validate() != 0) continue;
        ++accepted;
        camera_metadata* block = bytes.block();
        camera_metadata_entry entry;
        for (size_t i = 0; get_camera_metadata_entry(block, i, &entry) == 0; ++i) {
            const std::vector<uint8_t> fresh(8 * (entry.count + 1), 1);
            update_camera_metadata_entry(block, i, fresh.data(), entry.count + random() % 2, nullptr);
            ASSERT_EQ(bytes.validate(), 0);
        }
        free_camera_metadata(clone_camera_metadata(block));
        const int64_t time = 5;
        add_camera_metadata_entry(block, ANDROID_SENSOR_EXPOSURE_TIME, &time, 1);
        if (round % 2) sort_camera_metadata(block);
        while (get_camera_metadata_entry_count(block)) {
            values<uint8_t>(block, ANDROID_JPEG_ORIENTATION);
            ASSERT_EQ(delete_camera_metadata_entry(block, random() % get_camera_metadata_entry_count(block)), 0);
            ASSERT_EQ(bytes.validate(), 0);
        }
    }
    EXPECT_GT(accepted, 1000);
}
