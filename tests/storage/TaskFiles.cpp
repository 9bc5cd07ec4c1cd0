// The bytes of task files, and files that somebody else changed.

#include "storage/StoreTest.h"

#include "model/SloganBlocks.h"
#include "storage/TaskFormat.h"

#include <filesystem>
#include <fstream>
#include <iterator>

namespace fs = std::filesystem;
using testing::ElementsAre;

namespace {

// Checks the stored form of a task file byte by byte, then changes files behind the store's back
// and looks at what loading makes of them. The tests that store a job call open() first, then
// force the job to the disk, because they work on the files themselves. Those that damage a file
// keep its bytes from read(), put a changed copy in place with write(), and ask the loader for its
// verdict through loadFile(), isAccepted() or a load of the whole job. fill() makes the richest
// record, and the same one at each call, so that a second call gives the expected values.
class TaskFiles : public StoreTest {
protected:
    // The cut and damage tests rewrite and load a file about once or more for every byte in it, so
    // a larger image makes them slower in proportion.
    static constexpr JobShape kSmall{.frames = 1, .width = 16, .height = 8};

    std::string read(const std::string& path) const {
        std::ifstream file(phone.path(path.c_str()), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // In place: some file systems write a file to the disk at once that was emptied before.
    void write(const std::string& path, const std::string& bytes) const {
        // The stream is a temporary and closes at the end of its statement, so the bytes are out
        // before the resize cuts off what a longer file had left. Opening with in and out does not
        // create a file; for a missing one resize_file throws.
        const std::string here = phone.path(path.c_str());
        std::fstream(here, std::ios::binary | std::ios::in | std::ios::out) << bytes;
        fs::resize_file(here, bytes.size());
    }
    IOResultType loadFile(const std::string& path, int mask = kReadAll) const {
        CacheItem item;
        // The item is released whatever the result, since a load that fails halfway may already
        // have put something into it.
        const IOResultType result = VYNFileStorage::loadAddFrameGroup(path.c_str(), &item, mask);
        VYNFileStorage::releaseOneTask(item, nullptr);
        return result;
    }
    bool isAccepted(const std::string& path) const {
        // The order matters: a file with a wrong head or tail never reaches loadFile. Tests that
        // want the verdict of the loader alone call loadFile directly.
        return VYNFileStorage::isValidHeadTail(path) && VYNFileStorage::isValidVersion(path) && loadFile(path) == IO_OK;
    }
    void storeOne(int64_t identity, const JobShape& shape = kSmall) {
        save(identity, shape);
        store->forcewriteJob(true);
    }

    // Copies the text without its closing zero, so the result must be compared by length with
    // memcmp. It comes from VYN_MALLOC and goes back through the release functions of the item.
    static void* block(const char* text) {
        void* const copy = VYN_MALLOC(strlen(text));
        return memcpy(copy, text, strlen(text));
    }
    // The last call of a capture with everything that it can carry.
    static void fill(CacheItem& item) {
        item.processDataResult = VYN_NEW(ProcessDataResult);
        ProcessDataResult& result = *item.processDataResult;
        result.asd.asdResult = {7, {}, 3, 4, {{"a", "1"}}};
        result.asd.asdResult.aiSceneOut.items[9].d = 99;
        result.asd.asdText = "night";
        // The value has a zero as its first byte, so it survives only if lengths are stored and
        // not found by searching for the end. The empty value of "c" below tests the other limit.
        result.asd.extraList = {{"b", std::string("\0x", 2)}};
        result.preview = {5, {6, 7, {{"c", ""}}}, 8, 9, 1'000'000'000'000, {{"d", "4"}}};
        result.resultList = {{"e", "5"}};
        item.sloganInfo = VYN_NEW(slogan_info_v);
        item.sloganInfo->makeupY = 12;
        slogan_info_t& element = item.sloganInfo->sloganInfos.at(0);
        element = {100, 2, 2, block("0123456789"), {}};
        // Blocks hang on these parameters as addresses in decimal text. The length beside
        // "watermark_elements" must stay the length of "parts", which is 5.
        element.reserveValue = {{"waterwarkbmpobj", std::to_string(int64_t(block("sixteen bytes...")))},
                                {"watermark_elements_len", "5"},
                                {"watermark_elements", std::to_string(int64_t(block("parts")))}};
        // The numbers belong together: 3 times 2 is 6, the length of "depths".
        item.depthMap = VYN_NEW(depth_map_data, depth_map_data{3, 2, 6, static_cast<uint8_t*>(block("depths")), {}});
    }
};

TEST_F(TaskFiles, HaveTheStoredForm) {
    open();
    storeOne(1);
    const std::string bytes = read(taskPath(1, DEFER_START));
    // Copies eight bytes out because the fields of a file need not be aligned in memory; the first
    // entry begins at 10.
    const auto number = [&](size_t offset) {
        uint64_t value;
        memcpy(&value, &bytes[offset], sizeof(value));
        return value;
    };
    // Three pairs: identity is 1, place is 1, and the last has an empty key and an empty value,
    // hence eight zeros for two lengths. The length 35 is 4 + 17 + 14 and must be given, as the
    // text contains zeros. The digits stand in literals of their own, because "\0" followed by 1
    // would be read as one octal escape.
    const std::string params = std::string(
                                   "\3\0\0\0"
                                   "\10\0\0\0identity\1\0\0\0"
                                   "1"
                                   "\5\0\0\0place\1\0\0\0"
                                   "1",
                                   35) +
                               std::string(8, '\0');
    EXPECT_EQ(bytes.substr(0, 10), std::string("\xFF\xD8\2\0\0\0\0\0\0\0", 10));
    // The records start behind the marker, eight bytes of head and sixteen entries of 32 bytes: 2
    // + 8 + 512 = 522.
    EXPECT_EQ(number(10 + 8), 522u);  // the parameters
    EXPECT_EQ(number(10 + 16), params.size());
    EXPECT_EQ(bytes.substr(522, params.size()), params);
    EXPECT_EQ(number(10 + 32), 1u);  // the image's description
    EXPECT_EQ(number(10 + 32 + 8), 522 + params.size());
    // With 43 bytes of parameters this is 522 + 43 + 32 + 2 = 599, so nothing lies between the
    // records or before the end marker.
    EXPECT_EQ(bytes.size(), 522 + params.size() + 32 + 2);
    EXPECT_TRUE(bytes.ends_with("\xFF\xD9"));
}

TEST_F(TaskFiles, CarryEverythingBothWays) {
    open();
    for (const bool direct : {false, true}) {
        // The setting stays with the store, so the plain pass has to come first.
        if (direct) store->updateEnvParams({{"avai_memory", "1000000000"}, {"pulvane_pressure_io_level", "2"}});
        const int64_t identity = 1 + direct;
        std::vector<CacheItem> items = newJob(identity, kSmall);
        items.back().params->push_back({"aihd_telephoto_addr", "123456"});  // an address of this process
        fill(items.back());
        ASSERT_TRUE(store->saveJob(items));
        store->forcewriteJob(true);
        const uint64_t size = fs::file_size(phone.path(taskPath(identity, DEFER_END).c_str()));
        // Files of the second pass must fill whole blocks of 4096 bytes, and those of the first
        // must not.
        EXPECT_EQ(size % 4096 == 0, direct);

        const Loaded loaded = load(*store, identity);
        ASSERT_TRUE(loaded.is(identity, kSmall));
        CacheItem expected;
        fill(expected);
        const CacheItem& item = loaded.items.back();
        EXPECT_TRUE(VYNFileStorage::isSamePDR(*item.processDataResult, *expected.processDataResult));
        EXPECT_EQ(item.sloganInfo->makeupY, 12);
        ASSERT_EQ(item.sloganInfo->sloganInfos.size(), 1u);
        // The addresses in reserveValue differ between the two elements, as each has its own
        // blocks, and still they must count as the same.
        EXPECT_TRUE(VYNFileStorage::isSameSLO(item.sloganInfo->sloganInfos[0], expected.sloganInfo->sloganInfos[0]));
        const auto elements =
            VYNParamsHolder::get<int64_t>(item.sloganInfo->sloganInfos[0].reserveValue, "watermark_elements", 0);
        EXPECT_EQ(memcmp(reinterpret_cast<void*>(elements), "parts", 5), 0);
        EXPECT_EQ(memcmp(item.depthMap->depthBuffer, "depths", 6), 0);
        VYNFileStorage::releaseOneTask(expected, nullptr);
    }
}

// The same record as bytes in memory.
TEST_F(TaskFiles, HoldWhatTheCursorFunctionsWriteAndRead) {
    open();
    std::vector<CacheItem> items = newJob(1, kSmall);
    fill(items.back());
    const std::string text(40, 'b');  // long enough for the heap, where blocks lie
    std::string memory(2000, '?');
    std::vector<std::string> written;
    char* cursor = memory.data();
    // Keeps the start of the current record; each call stores the bytes from there to the cursor
    // and moves the start on. It must therefore run right after each write, which the comma
    // operator ensures.
    auto note = [&, start = cursor]() mutable { written.emplace_back(std::exchange(start, cursor), cursor); };
    linearKV(cursor, *items.back().params), note();
    linearPDR(cursor, *items.back().processDataResult), note();
    linearSLO(cursor, *items.back().sloganInfo), note();
    linearDepth(cursor, *items.back().depthMap), note();
    linearSLOComponent(cursor, items.back().sloganInfo->sloganInfos[0]), note();
    android::linearBLO(cursor, {text.size(), text.data()}), note();
    android::linearBLO(cursor, {text.size(), nullptr}), note();
    EXPECT_EQ(*cursor, '?');

    cursor = memory.data();
    // A pair that is already there shows that reading appends and does not replace.
    KV params{{"before", "0"}};
    delineKV(cursor, &params);
    EXPECT_EQ(params.size(), items.back().params->size() + 1);
    ProcessDataResult result;
    delinePDR(cursor, &result);
    EXPECT_TRUE(VYNFileStorage::isSamePDR(result, *items.back().processDataResult));
    // Skips the slogan and depth records, because the component written after them is what
    // delineSLO reads.
    cursor += written[2].size() + written[3].size();
    slogan_info_v watermark;
    delineSLO(cursor, &watermark.sloganInfos.at(0));
    EXPECT_TRUE(VYNFileStorage::isSameSLO(watermark.sloganInfos[0], items.back().sloganInfo->sloganInfos[0]));
    releaseSloganBlocks(watermark);
    // The second block starts with length 1, so the zero expected below must come from the read.
    android::Block block{}, none{1, nullptr};
    delineBLO(cursor, &block), delineBLO(cursor, &none);
    ASSERT_EQ(block.length, text.size());
    EXPECT_EQ(memcmp(block.data, text.data(), text.size()), 0);
    VYN_FREE(const_cast<void*>(block.data));
    EXPECT_EQ(none.length, 0u);
    EXPECT_EQ(none.data, nullptr);
    EXPECT_EQ(*cursor, '?');

    ASSERT_TRUE(store->saveJob(items));
    store->forcewriteJob(true);
    const std::string whole = read(taskPath(1, DEFER_END));
    GroupHead head;
    memcpy(&head, &whole[2], sizeof(head));
    std::vector<std::string> stored;
    // Unused entries have size 0. The image description is left out as it has no counterpart among
    // the records written above.
    for (const GroupHead::Entry& entry : head.entries)
        if (entry.size > 0 && entry.type != DATA_IMAGE_INFO) stored.push_back(whole.substr(entry.offset, entry.size));
    EXPECT_THAT(stored, ElementsAre(written[0], written[1], written[2], written[3]));
    EXPECT_NE(written[2].find(written[4]), std::string::npos);
    EXPECT_EQ(written[5], std::string("\50\0\0\0\0\0\0\0", 8) + text);
    EXPECT_EQ(written[6], std::string(8, '\0'));
}

TEST_F(TaskFiles, ThatAreCutAreRefused) {
    open();
    storeOne(1);
    for (const int type : {DEFER_INIT, DEFER_ADD}) {
        const std::string path = taskPath(1, type), whole = read(path);
        for (size_t size = 0; size < whole.size(); ++size) {
            write(path, whole.substr(0, size));
            ASSERT_FALSE(isAccepted(path)) << size;
            write(path, whole.substr(0, size) + "\xFF\xD9");  // cut, and ended again
            // The end marker is right again, so only the contents can give the cut away. The last
            // two sizes are exempt: at whole.size() - 2 the file is the original, and at one more
            // it has just one extra byte before the marker.
            ASSERT_TRUE(size + 2 >= whole.size() || loadFile(path) != IO_OK) << size;
        }
        write(path, whole);
        ASSERT_TRUE(isAccepted(path));
    }
}

// Every byte once. What holds the file together must be noticed; what is only content cannot be.
TEST_F(TaskFiles, WithADamagedByteAreRefusedOrWhole) {
    open();
    std::vector<CacheItem> items = newJob(1, kSmall);
    fill(items[2]);
    ASSERT_TRUE(store->saveJob(items));
    store->forcewriteJob(true);
    const std::string path = taskPath(1, DEFER_ADD), whole = read(path);
    GroupHead head;
    memcpy(&head, &whole[2], sizeof(head));
    ASSERT_EQ(head.count, 7u);
    const size_t frame = head.entries[2].offset;
    // Tells which bytes may not change without refusal. Byte 82, for example, is entry 2, field 8,
    // the start of an offset, and must be noticed. For bytes 6 to 9 the subtraction wraps around,
    // so entry is used only after the test for i >= 10.
    const auto mustBeNoticed = [&](size_t i) {
        if (i < 6 || i >= whole.size() - 2) return true;
        const size_t entry = (i - 10) / 32, field = (i - 10) % 32;
        if (i >= 10 && entry < head.count)
            return field >= 4 ? field >= 8 && field < 28 : head.entries[entry].type != DATA_LOGIC_META;  // or physical
        return i >= frame && i < frame + 4;  // the size of the pixels
    };
    // Flips the lowest bit, the highest bit and all bits; an exclusive or with these never leaves
    // the byte as it was.
    for (const uint8_t change : {0x01, 0x80, 0xFF})
        for (size_t i = 0; i < whole.size(); ++i) {
            std::string damaged = whole;
            damaged[i] ^= change;
            write(path, damaged);
            const bool accepted = isAccepted(path);
            ASSERT_FALSE(accepted && mustBeNoticed(i)) << i;
        }
}

// They would become a wrong picture, and the original would go.
TEST_F(TaskFiles, WhoseRowsDoNotHoldTheImageAreRefused) {
    open();
    storeOne(1);
    const std::string path = taskPath(1, DEFER_ADD), whole = read(path);
    GroupHead head;
    memcpy(&head, &whole[2], sizeof(head));
    const auto* const entry =
        std::find_if(head.entries, head.entries + head.count, [](const auto& each) { return each.type == DATA_IMAGE; });
    ImageHead image;
    memcpy(&image, &whole[entry->offset], sizeof(image));
    ASSERT_EQ(image.planeCount, 2u);
    for (uint32_t ImageHead::*const size : {&ImageHead::width, &ImageHead::height}) {
        ImageHead other = image;
        // One side gets twice what the plane holds and the other a quarter. If stride and rows
        // were 16 and 8, the image would become 32 by 2 or 4 by 16, 64 pixels instead of 128, so a
        // check of the total size alone would let it pass.
        other.*size = 2 * (size == &ImageHead::width ? image.rowStride[0] : image.rows[0]);
        (size == &ImageHead::width ? other.height : other.width) /= 4;
        std::string damaged = whole;
        memcpy(&damaged[entry->offset], &other, sizeof(other));
        write(path, damaged);
        EXPECT_EQ(loadFile(path), IO_INVALID_DATA);
    }
}

TEST_F(TaskFiles, OfAnotherCallOrJobDoNoHarm) {
    open();
    storeOne(1);
    storeOne(2, {.frames = 1, .width = 32, .height = 32});
    const std::string frame = taskPath(1, DEFER_ADD), end = taskPath(1, DEFER_END);
    // Swaps two files of one job by way of a third name; renaming directly would overwrite one of
    // them.
    fs::rename(phone.path(end.c_str()), phone.path("/swap"));
    fs::rename(phone.path(frame.c_str()), phone.path(end.c_str()));
    fs::rename(phone.path("/swap"), phone.path(frame.c_str()));
    fs::copy_file(phone.path(taskPath(2, DEFER_INIT).c_str()), phone.path(taskPath(1, DEFER_INIT).c_str()),
                  fs::copy_options::overwrite_existing);
    const Loaded loaded = load(*store, 1);
    // Each file is well formed in itself, so the load succeeds with all four items, and only the
    // comparison with the job shows the mix-up.
    EXPECT_EQ(loaded.result, IO_OK);
    EXPECT_EQ(loaded.items.size(), 4u);
    EXPECT_FALSE(loaded.is(1, kSmall));
}

// A replay would wait for them for ever.
TEST_F(TaskFiles, WithoutWhatEveryCaptureHasAreRefused) {
    open();
    storeOne(1);
    const std::string start = taskPath(1, DEFER_START), whole = read(start);
    // 522 bytes of head and the end marker make 524: a file with correct markers and no entries.
    std::string empty(524, '\0');
    empty.replace(0, 2, "\xFF\xD8").replace(522, 2, "\xFF\xD9");
    write(start, empty);
    EXPECT_EQ(load(*store, 1).result, IO_INVALID_DATA);
    // Puts the good file back, so that the next failure comes from the missing last call alone.
    write(start, whole);

    const std::string end = phone.path(taskPath(1, DEFER_END).c_str());
    std::string other = end;
    // Searches from the back to hit the file name and not a directory; replace throws if the text
    // is not there.
    other.replace(other.rfind("type3"), 5, "type2");
    fs::rename(end, other);
    EXPECT_EQ(load(*store, 1).result, IO_WRONG_COUNT);
}

TEST_F(TaskFiles, ThatCannotBeReadNowMayBeGoodLater) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen("/proc/self/mem", "re"), fclose);  // fails like a disk
    ASSERT_TRUE(file);
    android::TaskSource source(file.get(), 0, 8);
    source.get<uint64_t>();
    // A failed read must differ from IO_INVALID_DATA, which stands for contents that are wrong.
    EXPECT_EQ(source.state(), IO_NO_MEMORY);
}

TEST_F(TaskFiles, GiveSingleParameters) {
    open();
    storeOne(1);
    const std::string path = taskPath(1, DEFER_END);
    KV found;
    // A key that is not in the file adds nothing, so two keys give one pair.
    VYNFileStorage::loadKVSelect(path.c_str(), found, "place", "no such key");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].value, "3");
    // 522 is where the parameters begin, and the count of 3 includes the empty pair.
    EXPECT_EQ(VYNFileStorage::readKVOffset(path.c_str(), 522).size(), 3u);

    std::vector<CacheItem> items = VYNFileStorage::getItem({0, 0, 1, false}, DEFER_END, kReadParams, kStore);
    ASSERT_EQ(items.size(), 1u);
    EXPECT_EQ(VYNParamsHolder::get(*items[0].params, "identity"), "1");
    release(items);
}

}  // namespace
