#include "base/VYNJsonFile.h"
#include "base/VYNJsonParser.h"

#include "standin.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <json-c/json.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr const char* kLibraryFile = "/odm/etc/camera/config/kelmar_camera_vyn_config";
// The 10 in the path is the user id that sMultipleUserId must hold for this copy to be considered.
constexpr const char* kCopy = "/data/user/10/com.kelmar.camera/files/config/kelmar_camera_vyn_config";
const json_file_info kLibrary{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};

// For example, intEntry("key", 2, 4) gives {"version": 4, "key": {"type": "int", "value": [2]}}.
// The key goes in as it is, so it must need no JSON escapes.
std::string intEntry(const char* key, int value, int version = 0) {
    return "{\"version\": " + std::to_string(version) + ", \"" + key + R"(": {"type": "int", "value": [)" +
           std::to_string(value) + "]}}";
}

class Config : public testing::Test {
protected:
    int parse(const std::string& text) {
        phone.file(kLibraryFile, text);
        return parse();
    }
    // Parses whatever the phone holds at that moment, so a test can also call it with no file
    // there or with one that another program wrote.
    static int parse() { return VYNJsonParser::getJsonFileParam(&kLibrary, JSON_FILE_LIBRARY); }
    // No file in these tests holds -7, so this answer means that no number was found under the
    // key.
    static int number(const char* key, const char* sensor = "") {
        return VYNJsonParser::getJsonValue<int>(key, -7, sensor);
    }

    standin::Phone phone;
};

TEST_F(Config, GivesTypedValuesInTheBlocksThatReadersTake) {
    std::string names;
    // Each text starts with a blank and the JSON escapes for a tab and a line break. The parser
    // has to strip them, as "name0" is expected below.
    for (int i = 0; i < 40; ++i) names += (i ? ", \" \\t\\nname" : "\" \\t\\nname") + std::to_string(i) + "\"";
    ASSERT_EQ(parse(R"({
        "ints": {"type": "int", "value": [-1, 2147483647, true]},
        "ratio": {"type": "float", "value": [2.7, 5]},
        "scalar": {"type": "int", "value": 5},
        "long": {"type": "string", "value": [")" +
                    std::string(300, 'x') + R"("]},
        "names": {"type": "string", "value": [)" +
                    names + R"(]},
        "too big": {"type": "int", "value": [2147483648]},
        "mixed": {"type": "int", "value": [1, "two"]},
        "unknown": {"type": "double", "value": [1]},
        "bare": 3 })"),
              0);

    const void* block = nullptr;
    size_t count = 0;
    ASSERT_TRUE(VYNJsonParser::getJsonMetadata("ints", &block, &count, ""));
    const auto* ints = static_cast<const int32_t*>(block);
    EXPECT_EQ(count, 3u);
    EXPECT_EQ(ints[0], -1);
    EXPECT_EQ(ints[1], 2147483647);
    EXPECT_EQ(ints[2], 1);
    // The block is longer than its three values: the places up to 63 can be read and hold 0, so an
    // index beyond the count is harmless there.
    for (int i = 3; i < 64; ++i) EXPECT_EQ(ints[i], 0) << "readers take values at fixed places";

    ASSERT_TRUE(VYNJsonParser::getJsonMetadata("ratio", &block, &count, ""));
    EXPECT_EQ(static_cast<const float*>(block)[0], 2.7f);
    EXPECT_EQ(static_cast<const float*>(block)[1], 5.0f);

    ASSERT_TRUE(VYNJsonParser::getJsonMetadata("names", &block, &count, ""));
    const auto* texts = static_cast<const char*>(block);
    EXPECT_EQ(count, 40u);
    // A block of texts starts with their number as an int32, followed by slots of 128 bytes. Text
    // 39 thus lies at 4 + 39 * 128 = 4996.
    EXPECT_EQ(*static_cast<const int32_t*>(block), 40);
    EXPECT_STREQ(texts + 4, "name0");
    EXPECT_STREQ(texts + 4 + 39 * 128, "name39");

    // The 300 characters are cut to 127, which leaves one byte of the slot for the terminating
    // zero.
    EXPECT_EQ(VYNJsonParser::getJsonValue<std::string>("long", "", "").size(), 127u);
    EXPECT_EQ(number("scalar"), 5);
    // Numbers convert between types, and the first of the list counts: 2.7 becomes 2 as an int and
    // true as a bool.
    EXPECT_EQ(number("ratio"), 2);
    EXPECT_TRUE(VYNJsonParser::getJsonValue<bool>("ratio", false, ""));
    EXPECT_EQ(VYNJsonParser::getJsonValue<float>("ints", 0, ""), -1.0f);
    EXPECT_EQ(number("names"), -7) << "a text is no number";
    EXPECT_EQ(VYNJsonParser::getJsonValue<std::string>("ints", "none", ""), "none");

    // A bad entry is dropped alone, since the parse as a whole returned 0. 2147483648 is one more
    // than an int32 holds, and a single text spoils the whole list of "mixed". A failed lookup
    // must also clear its results: block still points at the names when the loop starts.
    for (const char* key : {"too big", "mixed", "unknown", "bare", "absent"}) {
        EXPECT_FALSE(VYNJsonParser::getJsonMetadata(key, &block, &count, "")) << key;
        EXPECT_EQ(block, nullptr);
        EXPECT_EQ(count, 0u);
    }
    EXPECT_EQ(VYNJsonParser::getJsonFileParam(nullptr, JSON_FILE_LIBRARY), -1);
}

TEST_F(Config, AFileThatIsMissingOrHalfWrittenChangesNothing) {
    EXPECT_EQ(parse(), -1);
    ASSERT_EQ(parse(intEntry("key", 1)), 0);
    const std::string next = intEntry("key", 2);
    // Tries each proper prefix, from the empty text to the one that lacks just the last brace. A
    // refused file must leave the values of the last good one, so the key stays at 1.
    for (size_t length = 0; length < next.size(); ++length) {
        EXPECT_EQ(parse(next.substr(0, length)), -1) << next.substr(0, length);
        EXPECT_EQ(number("key"), 1);
    }
    // Text behind the object or a list at the top makes a file invalid, while white space at the
    // end is allowed.
    EXPECT_EQ(parse(next + "garbage"), -1);
    EXPECT_EQ(parse("[1, 2]"), -1);
    EXPECT_EQ(number("key"), 1);
    EXPECT_EQ(parse(next + " \n"), 0);
    EXPECT_EQ(number("key"), 2);
}

TEST_F(Config, ANewerDownloadedCopyOfTheUserWins) {
    VYNJsonParser::sMultipleUserId = 10;
    const std::string shipped = intEntry("key", 1, 5), broken = "{\"version\": 9,";
    // The copy replaces the shipped file when its version is higher: 4 and 5 lose against 5, and 6
    // wins. A file that cannot be parsed does not count, even if it begins with version 9, so the
    // fifth row takes a copy of version 0. The order of the rows matters: in the last one both
    // files are broken, and the value 5 is left from the row before.
    const struct {
        std::string shipped, copy;
        int ret, value;
    } cases[] = {
        {shipped, intEntry("key", 2, 4), 0, 1}, {shipped, intEntry("key", 3, 5), 0, 1},
        {shipped, intEntry("key", 4, 6), 0, 4}, {shipped, broken, 0, 1},
        {broken, intEntry("key", 5, 0), 0, 5},  {broken, broken, -1, 5},
    };
    for (const auto& c : cases) {
        phone.file(kCopy, c.copy);
        EXPECT_EQ(parse(c.shipped), c.ret) << c.copy;
        EXPECT_EQ(number("key"), c.value) << c.copy;
    }
    VYNJsonParser::sMultipleUserId = 11;
    EXPECT_EQ(parse(shipped), 0);
    EXPECT_EQ(number("key"), 1) << "another user's copy";
}

TEST_F(Config, ASensorHasItsOwnFileAndNoOther) {
    ASSERT_EQ(parse(intEntry("library", 1)), 0);
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config_imx586", intEntry("sensor", 2));
    // Put behind the name of the library file and an underscore, "x/../../secret" would lead to
    // this path. A 3 would show that the file was read.
    phone.file("/odm/etc/camera/secret", intEntry("sensor", 3));
    // The lookup itself brings the sensor's file in, as nothing here has parsed it. Neither file
    // stands in for the other when a key is absent.
    EXPECT_EQ(number("sensor", "imx586"), 2);
    EXPECT_EQ(number("library", "imx586"), -7);
    EXPECT_EQ(number("sensor", ""), -7);
    EXPECT_EQ(number("sensor", "x/../../secret"), -7);
    EXPECT_EQ(number("sensor", ".."), -7);

    EXPECT_EQ(number("sensor", "imx709"), -7);
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config_imx709", intEntry("sensor", 4));
    EXPECT_EQ(number("sensor", "imx709"), -7) << "a missing file is not looked for at every frame";
    // An explicit parse replaces the remembered miss, so a sensor file that arrives late needs
    // this call before its values are seen.
    const json_file_info info{"/odm/etc/camera/config/", "kelmar_camera_vyn_config_imx709"};
    EXPECT_EQ(VYNJsonParser::getJsonFileParam(&info, JSON_FILE_SENSOR), 0);
    EXPECT_EQ(number("sensor", "imx709"), 4);
}

TEST_F(Config, ABlockOnceHandedOutNeverChanges) {
    const void *changing = nullptr, *same = nullptr, *again = nullptr;
    const auto text = [](int value) {
        return R"({"same": {"type": "int", "value": 9}, "changing": {"type": "int", "value": )" +
               std::to_string(value) + "}}";
    };
    ASSERT_EQ(parse(text(1)), 0);
    VYNJsonParser::getJsonMetadata("changing", &changing, nullptr, "");
    VYNJsonParser::getJsonMetadata("same", &same, nullptr, "");
    // The pointer taken from the first file must stay readable and keep its 1 after two further
    // parses, the second of which removes the key.
    ASSERT_EQ(parse(text(2)), 0);
    ASSERT_EQ(parse("{}"), 0);
    EXPECT_EQ(*static_cast<const int32_t*>(changing), 1);
    EXPECT_EQ(number("changing"), -7);
    ASSERT_EQ(parse(text(3)), 0);
    // Fetched again because "{}" had removed the entry. The next parse changes just the other key,
    // and an entry with equal content keeps its block, so both pointers must be equal.
    VYNJsonParser::getJsonMetadata("same", &same, nullptr, "");
    ASSERT_EQ(parse(text(4)), 0);
    VYNJsonParser::getJsonMetadata("same", &again, nullptr, "");
    EXPECT_EQ(same, again);
}

TEST_F(Config, ReadersSeeOneFileOrTheOtherWhileItIsParsedAnew) {
    ASSERT_EQ(parse(intEntry("key", 1)), 0);
    std::atomic<bool> done{false};
    std::vector<std::thread> readers;
    for (int i = 0; i < 2; ++i)
        readers.emplace_back([&] {
            while (!done) {
                const int value = number("key");
                // The first parse ended before the readers began, so the fallback -7 would mean
                // that a reader met a moment without any values.
                EXPECT_TRUE(value == 1 || value == 2) << value;
                EXPECT_EQ(number("key", "imx586"), -7);
            }
        });
    // The values go 1, 2, 1 and so on. EXPECT carries on after a failure, whereas ASSERT would
    // return with the readers unjoined, and destroying a joinable std::thread ends the process.
    for (int i = 0; i < 50; ++i) EXPECT_EQ(parse(intEntry("key", 1 + i % 2)), 0);
    done = true;
    for (std::thread& reader : readers) reader.join();
}

TEST_F(Config, ReadsEncryptedFilesThroughTheSecurityLibraryOnly) {
    constexpr const char* kPlain = "/odm/etc/camera/config/plain";
    phone.file(kPlain, intEntry("key", 42));
    phone.file(kLibraryFile, "");
    const std::string encrypted = phone.path(kLibraryFile);
    ASSERT_EQ(system((COMPANIONS_DIR "/../bin/encrypt-config " + phone.path(kPlain) + " " + encrypted).c_str()), 0);
    // Keeps the encrypted bytes, because each later parse with a text overwrites the file.
    std::ifstream in(encrypted, std::ios::binary);
    const std::string good{std::istreambuf_iterator<char>(in), {}};

    EXPECT_EQ(parse(), -1) << "no library";
    phone.library("/odm/lib64/libquillsecure.so", COMPANIONS_DIR "/libquillsecure.so");
    loadKmSecurityLib();
    EXPECT_EQ(parse(), 0);
    EXPECT_EQ(number("key"), 42);
    // One flipped bit at byte 8, in the middle or in the last byte is enough for the file to be
    // refused.
    for (const size_t at : {size_t{8}, good.size() / 2, good.size() - 1}) {
        std::string flipped = good;
        flipped[at] ^= 1;
        EXPECT_EQ(parse(flipped), -1) << at;
    }
    EXPECT_EQ(parse(good.substr(0, 20)), -1);
    EXPECT_EQ(parse(intEntry("key", 43)), 0) << "plain files too";
    unloadKmSecurityLib();
    // Without the library the same bytes are refused again, and the 43 of the plain file stays in
    // force.
    EXPECT_EQ(parse(good), -1);
    EXPECT_EQ(number("key"), 43);
}

TEST_F(Config, TheSamplePhoneBringsValidFiles) {
    const auto sample = [&](const std::string& name, json_file_type type) {
        const std::string path = kLibrary.dir + name;
        std::ifstream in(DATA_DIR "/../examples/phone" + path);
        phone.file(path.c_str(), std::string{std::istreambuf_iterator<char>(in), {}});
        const json_file_info info{kLibrary.dir, name};
        return VYNJsonParser::getJsonFileParam(&info, type);
    };
    int skipped = 0;
    // A parse returns 0 even if it drops single entries, so the messages are counted as well.
    standin::logTo([&](int, const char*, const char*) { ++skipped; });
    EXPECT_EQ(sample("kelmar_camera_vyn_config", JSON_FILE_LIBRARY), 0);
    EXPECT_EQ(sample("kelmar_camera_vyn_config_imx586", JSON_FILE_SENSOR), 0);
    EXPECT_EQ(sample("kelmar_camera_algo_res_config", JSON_FILE_RESOURCE), 0);
    standin::logTo(nullptr);
    EXPECT_EQ(skipped, 0) << "a message about an entry";
    EXPECT_EQ(number("com.kelmar.qcfafactor.override", "imx586"), 1);
}

TEST_F(Config, AnOpenFileIsReadFromItsStartAndStaysOpen) {
    phone.file("/data/list", R"({"a": 1})");
    const int fd = open(phone.path("/data/list").c_str(), O_RDONLY);
    ASSERT_GE(fd, 0);
    // Moves the offset into the text, so a read from the current position would miss the opening
    // brace. The second round starts from wherever the first read left the offset.
    lseek(fd, 3, SEEK_SET);
    for (int i = 0; i < 2; ++i) {
        json_object* object = vynJsonFromFd(fd, "/data/list");
        EXPECT_STREQ(json_object_to_json_string_ext(object, JSON_C_TO_STRING_PLAIN), R"({"a":1})");
        // The caller owns a reference to the returned object and has to give it back.
        json_object_put(object);
    }
    // Succeeds only if the reading function has not closed the descriptor itself.
    EXPECT_EQ(close(fd), 0);
    EXPECT_EQ(vynJsonFromFile(nullptr), nullptr);
    EXPECT_EQ(vynJsonFromFd(-1, nullptr), nullptr);
    EXPECT_EQ(vynJsonFromFile("/data/none"), nullptr);
    EXPECT_NE(std::string(vynJsonLastError()).find("/data/none"), std::string::npos);
}

}  // namespace
