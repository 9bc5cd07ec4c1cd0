/*
 * Appends tagged blocks behind a picture in the same buffer and reads them back with the quillExt
 * functions, so writer and reader are checked against each other. A writer gets the buffer, its
 * capacity and the picture's length, then takes tags and blocks, and ends with the new length of
 * the file. The tests also cover too little room, several containers in a row and damaged bytes.
 */
#include "base/FileExtender.h"

#include <pictral/companion/quillextfile.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;
using Container = std::unique_ptr<QuillExtFile, decltype(&quillExtDestroy)>;

Container reader(Bytes& picture, size_t length, bool findMore = false) {
    Container file(quillExtCreate(), quillExtDestroy);
    quillExtSetFindMore(file.get(), findMore);
    EXPECT_EQ(quillExtSetSource(file.get(), picture.data(), picture.size(), length), 0);
    return file;
}

// Gives "none" for a missing key and an empty text for an empty block, so the two can be told
// apart.
std::string find(const Container& file, const char* tag, const char* key) {
    const void* data = nullptr;
    uint32_t size = 0;
    return quillExtFind(file.get(), tag, key, &data, &size) ? "none"
                                                            : std::string(static_cast<const char*>(data), size);
}

// The text dies when this returns, yet the tests find the block afterwards, so the extender must
// take the bytes during the call.
int add(FileExtender& extender, const char* key, std::string text) {
    return extender.setExtensionData(key, reinterpret_cast<unsigned char*>(text.data()), text.size());
}

TEST(FileExtender, PutsTaggedBlocksBehindThePicture) {
    Bytes buffer(1000, 'p');
    FileExtender extender(buffer.data(), buffer.size(), 300);
    EXPECT_EQ(extender.setExtensionTag("wtmk"), 0);
    EXPECT_EQ(add(extender, "watermark.device", "phone"), 0);
    EXPECT_EQ(extender.setExtensionTag("jxrs"), 0);
    EXPECT_EQ(extender.setExtensionData("src.image", nullptr, 0), 0);
    // Between the picture and the end of the buffer lie exactly 700 bytes, which leaves nothing
    // for the tag and key. The refusal must not spoil the container, as the next block still goes
    // in.
    EXPECT_EQ(add(extender, "too.big", std::string(700, 'x')), -1);
    EXPECT_EQ(add(extender, "capture.mode", "night"), 0);
    const size_t end = extender.endWriteExtendsionData();
    EXPECT_EQ(extender.endWriteExtendsionData(), 0u);
    EXPECT_EQ(extender.setExtensionTag("late"), -1);

    ASSERT_GT(end, 310u);
    ASSERT_LT(end, 600u);
    // Neither the picture nor the bytes behind the reported end may change.
    EXPECT_TRUE(std::all_of(buffer.begin(), buffer.begin() + 300, [](int c) { return c == 'p'; }));
    EXPECT_TRUE(std::all_of(buffer.begin() + end, buffer.end(), [](int c) { return c == 'p'; }));
    const Container file = reader(buffer, end);
    EXPECT_EQ(find(file, "wtmk", "watermark.device"), "phone");
    EXPECT_EQ(find(file, "jxrs", "src.image"), "");
    EXPECT_EQ(find(file, "jxrs", "capture.mode"), "night");
    EXPECT_EQ(find(file, "jxrs", "too.big"), "none");
    EXPECT_EQ(find(file, "jxrs", "watermark.device"), "none");
}

TEST(FileExtender, NeverLosesThePictureForWantOfRoom) {
    for (int room = 0; room < 80; ++room) {
        Bytes buffer(100 + room, 'p');
        FileExtender extender(buffer.data(), buffer.size(), 100);
        extender.setExtensionTag("t");
        const bool added = add(extender, "key", "block") == 0;
        const size_t end = extender.endWriteExtendsionData();
        EXPECT_GE(end, 100u);
        EXPECT_LE(end, buffer.size());
        EXPECT_EQ(find(reader(buffer, end), "t", "key"), added ? "block" : "none") << room;
        // The sum is 35: with 34 free bytes the block is refused, and with 35 it fits. In both
        // cases the file keeps at least the 100 bytes of the picture.
        EXPECT_EQ(added, room >= 5 + 2 + 4 + 8 + 16);
    }
    Bytes buffer(10);
    // A picture of 10 bytes cannot lie in a buffer of 5, so there is no valid length to return.
    FileExtender impossible(buffer.data(), 5, 10);
    EXPECT_EQ(impossible.setExtensionTag("t"), -1);
    EXPECT_EQ(impossible.endWriteExtendsionData(), 0u);
}

TEST(FileExtender, LeavesTheMemoryToItsOwnerOnceTheWriteHasEnded) {
    Bytes buffer(200, 'p');
    {
        FileExtender extender(buffer.data(), buffer.size(), 100);
        EXPECT_EQ(add(extender, "key", "block"), 0);
        EXPECT_GT(extender.endWriteExtendsionData(), 100u);
        // The extender is still alive here. If its destructor wrote to the buffer, the comparison
        // after the scope would find something other than 'n'.
        std::fill(buffer.begin(), buffer.end(), 'n');
    }
    EXPECT_EQ(buffer, Bytes(200, 'n'));

    FileExtender none(nullptr, 100, 0);
    EXPECT_EQ(add(none, "key", "block"), -1);
    EXPECT_EQ(none.endWriteExtendsionData(), 0u);
}

TEST(FileExtender, FindsEarlierContainersAndSurvivesBrokenOnes) {
    Bytes buffer(600, 'p');
    size_t end = 100;
    for (const char* text : {"first", "second"}) {
        // The second round takes the first container as part of the picture. A reader therefore
        // sees only the last container unless it is told to find more.
        FileExtender extender(buffer.data(), buffer.size(), end);
        extender.setExtensionTag(text);
        add(extender, "key", text);
        end = extender.endWriteExtendsionData();
    }
    EXPECT_EQ(find(reader(buffer, end), "first", "key"), "none");
    EXPECT_EQ(find(reader(buffer, end, true), "first", "key"), "first");
    EXPECT_EQ(find(reader(buffer, end, true), "second", "key"), "second");

    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        Bytes broken(buffer.begin(), buffer.begin() + end);  // exactly as long as the file, for the address sanitiser
        // Replaces up to three bytes behind the picture. The result of the search does not matter,
        // but reader() still expects the source to be accepted.
        for (int flips = 0; flips < 3; ++flips) broken[100 + random() % (end - 100)] = random();
        find(reader(broken, broken.size(), true), "none", "none");
    }
}

}  // namespace
