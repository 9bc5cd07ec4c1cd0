// Camera metadata by tag and by name, its copies with spare room, and blocks that are damaged.

#include "base/VYNJsonParser.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace {

// Entries go by these tags, while kTags gives the names that callers look them up by. The filter
// test writes kLong in decimal, as 2147483649, so a changed value here must be changed there too.
constexpr uint32_t kText = 0x80000000, kLong = 0x80000001, kZoom = 0x80000002;
const VYNVendorTagMap kTags{
    {"com.kelmar.text", kText}, {"com.kelmar.long", kLong}, {"com.kelmar.IZOOMsnapshot", kZoom}};

class Metadata : public testing::Test {
protected:
    // Each test gets a block with three entries: two int64 numbers, three bytes of text and one
    // int32 orientation.
    Metadata() {
        // The types must be known before the first entry is added, because camera_metadata needs
        // the type of a tag to work out how many bytes its values take.
        standin::tagTypes({{kText, TYPE_BYTE}, {kLong, TYPE_INT64}, {kZoom, TYPE_INT32}});
        camera_metadata* made = allocate_camera_metadata(4, 64);
        const int32_t orientation = 90;
        const int64_t numbers[] = {1, 2};
        add_camera_metadata_entry(made, kLong, numbers, 2);
        add_camera_metadata_entry(made, kText, "abc", 3);
        add_camera_metadata_entry(made, ANDROID_JPEG_ORIENTATION, &orientation, 1);
        // The block under test is the library's copy, not the one allocated here, so it has
        // whatever spare room copyMetadata gives. The first one is freed at once, so the copy must
        // not point into it.
        block.reset(VYNMetadata::copyMetadata(made));
        free_camera_metadata(made);
    }

    MetaRef block;
};

// The name with "inSensorZoom" is not in kTags. It is found only because it is an alias of
// "com.kelmar.IZOOMsnapshot", which is set first.
TEST_F(Metadata, EntriesAreFoundByIdNameAndAlias) {
    const int32_t zoom = 2;
    EXPECT_EQ(VYNMetadata::setMetadata(block.get(), kTags, "com.kelmar.IZOOMsnapshot", &zoom, 1), 0);
    const struct {
        const char* name;
        size_t count;
    } cases[] = {{"com.kelmar.text", 3},
                 {"com.kelmar.long", 2},
                 {"com.mediatek.control.capture.inSensorZoom.mode", 1},
                 {"com.kelmar.unknown", 0},
                 {nullptr, 0}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name ? each.name : "null");
        // Both results start with values that no lookup would give: a pointer to itself and 99. A
        // lookup that fails must therefore clear them, not merely leave them alone.
        void* data = &data;
        size_t count = 99;
        EXPECT_EQ(VYNMetadata::getMetadata(block.get(), kTags, each.name, &data, &count) == 0, each.count != 0);
        EXPECT_EQ(count, each.count);
        EXPECT_EQ(data != nullptr, each.count != 0);
    }
    void* data = &data;
    EXPECT_EQ(VYNMetadata::getMetadata(block.get(), ANDROID_JPEG_ORIENTATION, &data), 0);
    EXPECT_EQ(*static_cast<int32_t*>(data), 90);
    // The pointer still holds the orientation from the lookup above, so the null after this call
    // shows that a missing block clears it as well.
    EXPECT_NE(VYNMetadata::getMetadata(nullptr, kTags, "com.kelmar.text", &data), 0);
    EXPECT_EQ(data, nullptr);
}

TEST_F(Metadata, RecordsAreReadNoFurtherThanTheyAreLong) {
    char text[6];
    memset(text, 'x', sizeof(text));
    // The result is the number of bytes taken from the entry, and the rest of the buffer is filled
    // with zeros: three bytes of text in a buffer of six give 3 and "abc" with three zeros. A
    // buffer of two gets two bytes, and an unknown name gives 0 and clears the old text.
    EXPECT_EQ(VYNMetadata::getRecord(block.get(), kTags, "com.kelmar.text", text, sizeof(text)), 3u);
    EXPECT_EQ(memcmp(text, "abc\0\0\0", 6), 0);
    EXPECT_EQ(VYNMetadata::getRecord(block.get(), kTags, "com.kelmar.text", text, 2), 2u);
    EXPECT_EQ(VYNMetadata::getRecord(block.get(), kTags, "com.kelmar.unknown", text, sizeof(text)), 0u);
    EXPECT_EQ(text[0], 0);
    // The entry holds 1 and 2, and a single value is read from its start, so 1 comes back and not
    // the default.
    EXPECT_EQ(VYNMetadata::getValue<int64_t>(block.get(), kTags, "com.kelmar.long", -1), 1);
    EXPECT_EQ(VYNMetadata::getValue<int32_t>(block.get(), kTags, "com.kelmar.text", -1), -1) << "three bytes are none";
}

TEST_F(Metadata, CopiesHaveRoomForMore) {
    MetaRef copy(camVynMetadataCopy(block.get()));
    // The text grows from 3 bytes to 1000, and 32 new entries follow it. The first block had been
    // allocated for 4 entries and 64 bytes, so this fits only because copies get spare room.
    std::vector<uint8_t> bytes(1000, 7);
    EXPECT_EQ(VYNMetadata::setMetadata(copy.get(), kText, bytes.data(), 1000), 0);
    std::vector<std::pair<uint32_t, int>> types;
    for (uint32_t tag = 0x80001000; tag < 0x80001020; ++tag) {
        standin::tagTypes({{tag, TYPE_INT64}});
        const int64_t value = tag;
        EXPECT_EQ(VYNMetadata::setMetadata(copy.get(), tag, &value, 1), 0) << tag;
    }
    // This is the last tag of the loop, whose value is the tag itself. With the orientation below
    // it shows that growth has neither lost nor moved older entries.
    EXPECT_EQ(VYNMetadata::getValue<int64_t>(copy.get(), 0x8000101f, 0), 0x8000101f);
    EXPECT_EQ(VYNMetadata::getValue<int32_t>(copy.get(), ANDROID_JPEG_ORIENTATION, 0), 90);
    // The spare room has an end: 5000 bytes are refused with an error.
    bytes.resize(5000);
    EXPECT_NE(VYNMetadata::setMetadata(copy.get(), kText, bytes.data(), 5000), 0);

    EXPECT_EQ(VYNMetadata::copyMetadata(nullptr), nullptr);
    EXPECT_NE(VYNMetadata::setMetadata(nullptr, kText, bytes.data(), 1), 0);
    EXPECT_NE(VYNMetadata::setMetadata(copy.get(), kText, bytes.data(), -1), 0);
    EXPECT_NE(VYNMetadata::setMetadata(copy.get(), kTags, "com.kelmar.unknown", bytes.data(), 1), 0);
}

TEST_F(Metadata, FilteredCopiesLackTheNamedTags) {
    const standin::Phone phone;
    // The filter names tags in three forms. The name removes the text, the hexadecimal number
    // removes the orientation, and the decimal number passed with the call below removes the two
    // longs. "unknown" fits no tag and must not spoil the rest.
    phone.file("/odm/config", R"({"filter": {"type": "string", "value": ["com.kelmar.text", "unknown", "0x70003"]}})");
    const json_file_info file{"/odm/", "config"};
    // The file has to be loaded before the copy is made, since the filter is looked up by its key
    // in the loaded parameters.
    ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);

    const MetaRef copy(VYNMetadata::copyMetadataWithFilter(block.get(), kTags, "filter", {"2147483649"}));
    ASSERT_TRUE(copy);
    // All three entries are filtered out, which still gives a block, only an empty one. A missing
    // key gives null instead.
    EXPECT_EQ(get_camera_metadata_entry_count(copy.get()), 0u);
    EXPECT_EQ(get_camera_metadata_entry_count(block.get()), 3u);
    EXPECT_EQ(VYNMetadata::copyMetadataWithFilter(block.get(), kTags, "absent", {}), nullptr);
    EXPECT_EQ(VYNMetadata::copyMetadataWithFilter(nullptr, kTags, "filter", {}), nullptr);
}

class MetadataFiles : public Metadata {
protected:
    MetaRef read(const std::string& content) {
        phone.file("/data/meta.bin", content);
        return MetaRef(VYNMetadata::readMetafromFile("/data/meta.bin"));
    }
    std::string written() const {
        std::ifstream file(phone.path("/data/meta.bin"), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    standin::Phone phone;
};

TEST_F(MetadataFiles, AWrittenBlockIsCompactAndComesBack) {
    phone.file("/data/meta.bin", "");
    const int size = VYNMetadata::dumpMetadata(block.get(), "/data/meta.bin");
    EXPECT_EQ(written().size(), size_t(size));
    // The block in memory includes its spare room, and the written one leaves that out.
    EXPECT_LT(size_t(size), get_camera_metadata_size(block.get()));
    const MetaRef back(VYNMetadata::readMetafromFile("/data/meta.bin"));
    ASSERT_TRUE(back);
    EXPECT_EQ(VYNMetadata::getValue<int64_t>(back.get(), kLong, 0), 1);
    VYNMetadata::debugMetadataInfo(back.get(), nullptr, back.get());

    // A folder cannot be opened for writing, so the dump fails just as it does without a block.
    EXPECT_EQ(VYNMetadata::dumpMetadata(block.get(), "/data"), -1);
    EXPECT_EQ(VYNMetadata::dumpMetadata(nullptr, "/data/meta.bin"), -1);
    for (const char* path : {static_cast<const char*>(nullptr), "/data/absent", "/data"})
        EXPECT_EQ(VYNMetadata::readMetafromFile(path), nullptr);
}

TEST_F(MetadataFiles, DamagedBlocksAreRefusedOrHarmless) {
    phone.file("/data/meta.bin", "");
    VYNMetadata::dumpMetadata(block.get(), "/data/meta.bin");
    const std::string sound = written();
    // A file cut short is refused at whatever length, even if only its last byte is missing.
    for (const size_t length : {size_t{0}, size_t{1}, size_t{47}, size_t{48}, sound.size() - 1})
        EXPECT_FALSE(read(sound.substr(0, length))) << length;

    int refused = 0;
    // One byte at a time is inverted. Some of these only change a stored value and leave a valid
    // block, so not every round can expect a refusal. What is accepted must still be copied and
    // read without harm.
    for (size_t i = 0; i < sound.size(); ++i) {
        std::string damaged = sound;
        damaged[i] = ~damaged[i];
        const MetaRef wild = read(damaged);
        refused += !wild;
        // A refused block is null here, and so is its copy. The calls below have to bear that,
        // too.
        const MetaRef copy(VYNMetadata::copyMetadata(wild.get()));
        char out[64];
        for (const uint32_t tag : {kText, kLong, uint32_t{ANDROID_JPEG_ORIENTATION}})
            VYNMetadata::getRecord(copy.get(), tag, out, sizeof(out));
    }
    EXPECT_GT(refused, 40);

    auto* header = reinterpret_cast<uint32_t*>(block.get());
    header[3] = 1 << 30;  // more entries than there is room for
    EXPECT_EQ(VYNMetadata::copyMetadata(block.get()), nullptr);
}

}  // namespace
