// The sample client, as a user starts it.

#include "encode/ExifParts.h"
#include "encode/ExifTest.h"
#include "encode/JoinedFile.h"
#include "encode/Pictures.h"
#include "encode/Ramps.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

// Starts the client program through the shell, in a temporary folder for each test, and judges it
// by its exit status, by what it prints and by the files it leaves. Photos are drawn from small
// functions of component, x and y, get their EXIF data from exifOfPhoto and are passed to the
// client by file name. What comes out is decoded again and compared with the pattern or with a
// second way of making it, or is handed to exiftool and dcraw. A run overwrites the file "log", so
// log() has to be asked before the next run. Tests that store bursts call getPhone first.
constexpr int kWidth = 160, kHeight = 120;

// What a camera tells of a photo that was taken upright.
ExifRef exifOfPhoto(ExifRational exposureTime) {
    ExifRef exif(exif_data_new());
    constexpr ExifByteOrder kOrder = EXIF_BYTE_ORDER_INTEL;
    exif_data_set_byte_order(exif.get(), kOrder);
    // Gives the bytes of a new entry, which the helpers below fill in place. The count is in
    // values of the format, not in bytes: three fractions are a count of 3.
    const auto add = [&](ExifIfd ifd, int tag, ExifFormat format, unsigned count) {
        return exif_create_entry(exif.get(), ifd, ExifTag(tag), count, format)->data;
    };
    // The closing zero belongs to an EXIF text and is counted, so "S" takes two bytes.
    const auto text = [&](ExifIfd ifd, int tag, const std::string& value) {
        memcpy(add(ifd, tag, EXIF_FORMAT_ASCII, value.size() + 1), value.c_str(), value.size() + 1);
    };
    // All values go into one entry, one behind the other. A fraction is a numerator and a
    // denominator of four bytes each, hence the step of 8: a latitude of degrees, minutes and
    // seconds fills 24 bytes.
    const auto fractions = [&](ExifIfd ifd, int tag, std::initializer_list<ExifRational> values) {
        uint8_t* to = add(ifd, tag, EXIF_FORMAT_RATIONAL, values.size());
        for (const ExifRational& value : values) {
            exif_set_rational(to, kOrder, value);
            to += 8;
        }
    };
    // 6 means that a viewer has to turn the stored rows a quarter clockwise; libexif calls it
    // "Right-top". So the photo is stored lying, and a program that turns the pixels themselves
    // must swap width and height.
    exif_set_short(add(EXIF_IFD_0, EXIF_TAG_ORIENTATION, EXIF_FORMAT_SHORT, 1), kOrder, 6);
    exif_set_short(add(EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, EXIF_FORMAT_SHORT, 1), kOrder, 125);
    exif_set_short(add(EXIF_IFD_EXIF, EXIF_TAG_FLASH, EXIF_FORMAT_SHORT, 1), kOrder, 1);
    fractions(EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME, {exposureTime});
    fractions(EXIF_IFD_EXIF, EXIF_TAG_FNUMBER, {{28, 10}});
    fractions(EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH, {{42, 10}});
    text(EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL, "2024:05:17 18:30:01");
    text(EXIF_IFD_EXIF, EXIF_TAG_OFFSET_TIME_ORIGINAL, "+02:00");
    text(EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE_REF, "S");
    fractions(EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE, {{33, 1}, {51, 1}, {30, 1}});
    text(EXIF_IFD_GPS, EXIF_TAG_GPS_LONGITUDE_REF, "E");
    fractions(EXIF_IFD_GPS, EXIF_TAG_GPS_LONGITUDE, {{151, 1}, {15, 1}, {0, 1}});
    text(EXIF_IFD_GPS, EXIF_TAG_GPS_DATE_STAMP, "2024:05:17");
    // The same moment as the local time above, in UTC: 18:30:01 at +02:00 is 16:30:01.
    fractions(EXIF_IFD_GPS, EXIF_TAG_GPS_TIME_STAMP, {{16, 1}, {30, 1}, {1, 1}});
    return exif;
}

// Runs the client in a folder of its own.
class SampleClient : public testing::Test {
protected:
    // The folder has to be there before the first run, as each command begins with a cd into it. A
    // shell answers 126 for a program that it finds but can't execute; the test is then skipped
    // rather than failed.
    void SetUp() override {
        std::filesystem::create_directory(mFolder);
        if (WEXITSTATUS(run("--help")) == 126)
            GTEST_SKIP() << "programs for this processor don't run here by themselves";
    }
    // The variable set by getPhone belongs to the whole process. Left in place, it would send the
    // client of the next test to a folder that has just been removed.
    ~SampleClient() override {
        std::filesystem::remove_all(mFolder);
        unsetenv("VYN_ROOT");
    }

    void writePhoto(const std::string& name, ramps::Picture photo, ExifRational exposureTime) {
        // The EXIF tree is a temporary that is freed at the end of this statement, so only the
        // bytes made from it may be used below.
        const android::ExifBytes exif(exifOfPhoto(exposureTime).get());
        photo.exif = {exif.data.get(), exif.data.get() + exif.size};
        const Bytes jpeg = photo.encode();
        // The stream is a temporary too: it is flushed and closed at the semicolon, so the file is
        // complete when the client starts.
        std::ofstream(mFolder + name, std::ios::binary).write(reinterpret_cast<const char*>(jpeg.data()), jpeg.size());
    }
    // The beginning of the JPEG stays as it was, so the damage only shows once a reader gets to
    // the missing half.
    void cutInHalf(const std::string& name) {
        std::filesystem::resize_file(mFolder + name, std::filesystem::file_size(mFolder + name) / 2);
    }
    // Options may stand in the arguments along with the photos. Each call uses the same output
    // name, so a test that compares two pictures has to keep the bytes of the first. The check is
    // an EXPECT because an ASSERT can't be used in a function that returns a value; callers that
    // need the picture check that it isn't empty.
    Bytes takePicture(const std::string& arguments) {
        EXPECT_EQ(run("-o picture.jpg " + arguments), 0);
        return read("picture.jpg");
    }
    // A file that can't be opened gives no bytes instead of an error, which lets tests ask for a
    // missing file with empty().
    Bytes read(const std::string& name) const {
        std::ifstream file(mFolder + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    std::string log() const {
        const Bytes text = read("log");
        return {text.begin(), text.end()};
    }
    // Both output streams go to "log", which the shell empties before the client starts. The
    // result is the wait status of system(), not the exit code: 0 is success, and the code itself
    // needs WEXITSTATUS.
    int run(const std::string& arguments, const std::string& client = CLIENT) {
        return shell(client + " " + arguments + " > log 2>&1");
    }
    // Names in a command are relative to the test's folder. Output goes to "log" only if the
    // command says so; otherwise the log of the last run stays readable.
    int shell(const std::string& command) { return system(("cd " + mFolder + " && " + command).c_str()); }
    // Bursts are stored on the phone: this one is the test's own.
    void getPhone() {
        namespace fs = std::filesystem;
        const fs::path phone = mFolder + "phone/";
        fs::create_directory(phone);
        // The template is the folder "phone" beside the one that holds the client. Its "data" is
        // left out, so no burst of an earlier run is found; a test that needs that folder before
        // the client has run makes it itself. Links are copied as links, not as what they point
        // to.
        for (const auto& entry : fs::directory_iterator(fs::path(CLIENT).parent_path().parent_path() / "phone"))
            if (entry.path().filename() != "data")
                fs::copy(entry, phone / entry.path().filename(),
                         fs::copy_options::recursive | fs::copy_options::copy_symlinks);
        // Clients started from here on inherit the variable through system().
        setenv("VYN_ROOT", phone.c_str(), 1);
    }
    // The names come without the folder, ready for read(), and in no particular order.
    std::vector<std::string> pictures(const std::string& beginning) const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(mFolder))
            if (const std::string name = entry.path().filename(); name.starts_with(beginning)) names.push_back(name);
        return names;
    }

    // Each TEST_F is a class derived from this one and can't reach the private member.
    const std::string& folder() const { return mFolder; }

private:
    // The process number keeps test programs that run side by side apart. The slash at the end
    // lets file names be appended directly.
    const std::string mFolder = testing::TempDir() + "client" + std::to_string(getpid()) + "/";
};

TEST_F(SampleClient, PicturesTellHowThePhotosWereTaken) {
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    const Bytes jpeg = takePicture("photo.jpg photo.jpg");
    ASSERT_FALSE(jpeg.empty());
    const auto decoded = pictures::decode(jpeg.data(), jpeg.size());
    EXPECT_EQ(decoded.width, kWidth);
    EXPECT_EQ(decoded.height, kHeight);
    const ExifRef exif = readExif(segmentsOf(jpeg));
    // The model is not among the entries of exifOfPhoto, so the client has to add it; the other
    // values must come through from the photo.
    struct Case {
        ExifIfd directory;
        int tag;
        const char* expected;
    };
    for (const Case& c : {Case{EXIF_IFD_0, EXIF_TAG_MODEL, "Example One"},
                          {EXIF_IFD_0, EXIF_TAG_ORIENTATION, "Right-top"},
                          {EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, "125"},
                          {EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME, "1/200 sec."},
                          {EXIF_IFD_EXIF, EXIF_TAG_FNUMBER, "f/2.8"},
                          {EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH, "4.2 mm"},
                          {EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL, "2024:05:17 18:30:01"},
                          {EXIF_IFD_EXIF, EXIF_TAG_OFFSET_TIME_ORIGINAL, "+02:00"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE_REF, "S"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE, "33, 51, 30.00"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LONGITUDE, "151, 15, 0.00"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_TIME_STAMP, "16:30:01.00"}})
        EXPECT_EQ(c.expected, textOf(*exif, c.directory, c.tag)) << std::hex << c.tag;
    // Only the lowest bit says whether the flash fired. The others describe its mode and may
    // differ.
    EXPECT_EQ(exif_get_short(exif_content_get_entry(exif->ifd[EXIF_IFD_EXIF], EXIF_TAG_FLASH)->data,
                             exif_data_get_byte_order(exif.get())) &
                  1,
              1);
}

// The user sees it while the whole picture is being made.
TEST_F(SampleClient, AQuickPictureShowsTheSameAheadOfTheWholeOne) {
    // Runs from 70 at the top left to 70 + 79 + 39 = 188 at the bottom right, so nothing is
    // clipped, and neighbours differ so little that scaling hardly changes a value.
    const auto slope = [](int component, int x, int y) { return component ? 128 : 70 + x / 2 + y / 3; };
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight, .samples = slope}, {1, 200});
    // The declarations are evaluated from left to right: the run is over before its quick picture
    // is read.
    const Bytes whole = takePicture("photo.jpg photo.jpg"), quick = read("picture-quick.jpg");
    EXPECT_NE(log().find("A quick picture of frame "), std::string::npos) << log();
    ASSERT_FALSE(whole.empty() || quick.empty());
    EXPECT_EQ(textOf(*readExif(segmentsOf(quick)), EXIF_IFD_0, EXIF_TAG_ORIENTATION), "Right-top");
    const auto large = pictures::decode(quick.data(), quick.size()),
               small = pictures::decode(whole.data(), whole.size());
    EXPECT_EQ(large.width, 1280) << "that of the preview";
    // The same proportions without a division: 1280 x 120 = 960 x 160, so the height must be 960.
    ASSERT_EQ(large.width * kHeight, large.height * kWidth);
    for (int y = 2; y < kHeight - 2; ++y)
        for (int x = 2; x < kWidth - 2; ++x) {
            // Reads the first of the three bytes of the pixel in the middle of the block that
            // stands for (x, y). With a width of 1280 the scale is 8, and (10, 20) is looked up at
            // (84, 164); with 160 the scale is 1, the half of it is 0, and the pixel itself is
            // read.
            const auto at = [&](const pictures::Decoded& picture) {
                const int scale = picture.width / kWidth;
                return picture.pixels[3 * (size_t(y * scale + scale / 2) * picture.width + x * scale + scale / 2)];
            };
            // An ASSERT ends the test at the first difference; an EXPECT could report more than
            // 18,000 of them.
            ASSERT_NEAR(at(large), at(small), 6) << x << ", " << y;
        }
}

TEST_F(SampleClient, TheQuickPictureIsTheSharpestPhoto) {
    const auto wall = [](int component, int, int) { return component ? 128 : 120; };
    writePhoto("blurred.jpg", {.width = kWidth, .height = kHeight, .samples = wall}, {1, 200});
    // A chequerboard of squares 8 pixels wide: (0, 0) is 180, (8, 0) is 60 and (8, 8) is 180
    // again. Its edges are the detail that the flat wall lacks.
    const auto bricks = [](int component, int x, int y) { return component ? 128 : (x / 8 + y / 8) % 2 ? 60 : 180; };
    writePhoto("sharp.jpg", {.width = kWidth, .height = kHeight, .samples = bricks}, {1, 200});
    // The sharp photo stands in the middle, so that a client that simply took the first or the
    // last one would fail. The log counts frames from 1.
    takePicture("blurred.jpg sharp.jpg blurred.jpg");
    EXPECT_NE(log().find("A quick picture of frame 2 "), std::string::npos) << log();
}

// Its quick picture would be higher than a JPEG can be.
TEST_F(SampleClient, AVeryHighPhotoBecomesAPicture) {
    // Scaled to a width of 1280, 16 pixels grow by 80. A height of 832 then becomes 66,560, just
    // beyond the 65,535 that a JPEG header can hold, and 33,000 far beyond it, though both fit as
    // they are.
    for (const int height : {33'000, 832}) {
        writePhoto("photo.jpg", {.width = 16, .height = height}, {1, 200});
        const Bytes jpeg = takePicture("photo.jpg");
        ASSERT_FALSE(jpeg.empty()) << log();
        EXPECT_EQ(pictures::decode(jpeg.data(), jpeg.size()).height, height);
    }
    getPhone();
    EXPECT_EQ(run("--later photo.jpg"), 0) << log();
}

// Orientations 2, 4, 5 and 7 are those of mirrored photos.
TEST_F(SampleClient, PicturesAreUprightHoweverThePhotoLies) {
    // Clockwise from the top left the shades are 220, 160, 100 and 40, which the loop below reads
    // as "abcd".
    const auto corners = [](int component, int x, int y) {
        const int shades[2][2] = {{220, 160}, {40, 100}};
        return component ? 128 : shades[y >= kHeight / 2][x >= kWidth / 2];
    };
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight, .samples = corners}, {1, 200});
    // The corners as a viewer shows them, clockwise from the left one at the top; those of the file are "abcd".
    for (const auto& [number, shown] :
         std::map<std::string, std::string>{{"2", "badc"}, {"4", "dcba"}, {"5", "adcb"}, {"7", "cbad"}}) {
        SCOPED_TRACE(number);
        // With -n the orientation is given as its number. Only the tag changes; the pixels of
        // photo.jpg stay the same for all four rounds.
        ASSERT_EQ(shell("exiftool -q -overwrite_original -n -Orientation=" + number + " photo.jpg"), 0);
        const Bytes jpeg = takePicture("photo.jpg");
        ASSERT_FALSE(jpeg.empty());
        const auto picture = pictures::decode(jpeg.data(), jpeg.size());
        std::string found;
        // The middles of the four quarters, in fourths of the width and height and clockwise from
        // the top left: (40, 30), (120, 30), (120, 90) and (40, 90) in a picture of 160 x 120.
        // Fourths also work if the client has swapped the sides.
        for (const auto& [x, y] : {std::pair{1, 1}, {3, 1}, {3, 3}, {1, 3}}) {
            const int luma = picture.pixels[3 * (y * picture.height / 4 * picture.width + x * picture.width / 4)];
            // Each shade lies in the middle of a band of 60: 220 gives 30 / 60 = 0 and "a", 100
            // gives 150 / 60 = 2 and "c". An error of up to 29 doesn't change the letter.
            found += static_cast<char>('a' + (250 - luma) / 60);
        }
        const std::string turn = textOf(*readExif(segmentsOf(jpeg)), EXIF_IFD_0, EXIF_TAG_ORIENTATION);
        // The picture may still ask the viewer for a turn, but not for a mirroring. A mirrored
        // orientation counts as no turn here, and the letters then don't match.
        const int quarters = turn == "Right-top" ? 1 : turn == "Bottom-right" ? 2 : turn == "Left-bottom" ? 3 : 0;
        // A quarter clockwise brings the bottom left corner to the top left, that is, the last
        // letter to the front: "abcd" becomes "dabc". With no quarters the middle is the end, and
        // nothing moves.
        std::rotate(found.begin(), found.end() - quarters, found.end());
        EXPECT_EQ(found, shown) << turn;
    }
}

// A profile with nothing but its red, which tells it from others.
TEST_F(SampleClient, PicturesHaveTheColoursOfPhotosOrSayThatTheyDiffer) {
    Bytes profile(164);
    // Overwrites bytes in place and never makes the profile longer, so what is put has to end
    // within the 164 bytes.
    const auto put = [&](size_t at, const std::string& bytes) { std::copy(bytes.begin(), bytes.end(), &profile[at]); };
    put(3, "\xA4");
    put(12, "mntrRGB XYZ ");
    put(131, "\x01");
    // The length is given because the text contains zeros, at the first of which a plain literal
    // would end. 132 + 32 is exactly the size of the profile.
    put(132, std::string("rXYZ\0\0\0\x90\0\0\0\x14XYZ \0\0\0\0\0\0\x83\xDF\0\0\x3D\xBF\xFF\xFF\xFF\xBB", 32));
    // Writes the profile as it is at the time of the call, so the same function serves for the
    // changed one further down.
    const auto writeProfile = [&](const char* name) {
        std::ofstream(folder() + name, std::ios::binary).write(reinterpret_cast<char*>(profile.data()), profile.size());
    };
    writeProfile("p3.icc");
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    takePicture("photo.jpg");
    // The status of a pipe is that of its last command: grep finding nothing is what is wanted.
    EXPECT_NE(shell("exiftool -s3 -ColorSpaceData picture.jpg | grep RGB"), 0) << "sRGB needs no profile";
    // The copy is made first and stays without a profile, for the mixed burst below. The quotes
    // keep the shell from taking "<" for a redirection; to exiftool, "<=" means the contents of a
    // file.
    ASSERT_EQ(shell("cp photo.jpg plain.jpg && exiftool -q -overwrite_original '-ICC_Profile<=p3.icc' photo.jpg"), 0);
    takePicture("photo.jpg");
    EXPECT_EQ(log().find("look different"), std::string::npos);
    EXPECT_EQ(run("--hardware -o hardware.jpg photo.jpg"), 0) << log();
    for (const char* name : {"picture.jpg", "picture-quick.jpg", "hardware.jpg"})
        EXPECT_EQ(shell(std::string("exiftool -b -RedMatrixColumn ") + name + " | grep -q '^0.515'"), 0) << name;
    EXPECT_EQ(run("--raw photo.jpg"), 0) << log();
    // This is the name that the client uses without -o. The preview must not be empty, or the
    // search for a profile in it would prove nothing.
    EXPECT_EQ(shell("exiftool -b -PreviewImage pictral-capture.dng > preview.jpg && test -s preview.jpg"), 0);
    EXPECT_NE(shell("exiftool -s3 -ColorSpaceData preview.jpg | grep RGB"), 0) << "the raw preview is in sRGB";

    // The first photo has the P3 profile and the second has none; the log must name the one that
    // differs.
    takePicture("photo.jpg plain.jpg");
    EXPECT_NE(log().find("plain.jpg is not in Display P3"), std::string::npos) << log();
    // Replaces two bytes within the 32 put at 132; the length and everything else stay.
    put(154, "\x9C\x18");  // the red of Adobe RGB
    writeProfile("adobe.icc");
    ASSERT_EQ(shell("exiftool -q -overwrite_original '-ICC_Profile<=adobe.icc' photo.jpg"), 0);
    takePicture("photo.jpg");
    EXPECT_NE(log().find("photo.jpg is not in sRGB"), std::string::npos) << log();
}

TEST_F(SampleClient, BlurredPhotosKeepTheirSizeAndWhatTheyTell) {
    // Odd sides, 161 x 121, which don't divide evenly into pairs of pixels. The blurred picture is
    // stored upright, so they come back swapped as 121 x 161 and the orientation becomes
    // "Top-left".
    writePhoto("photo.jpg", {.width = kWidth + 1, .height = kHeight + 1}, {1, 200});
    ASSERT_EQ(run("blur -o blurred.jpg photo.jpg 20 30 60 50"), 0) << log();
    const Bytes jpeg = read("blurred.jpg");
    const auto picture = pictures::decode(jpeg.data(), jpeg.size());
    EXPECT_EQ(picture.width, kHeight + 1);
    EXPECT_EQ(picture.height, kWidth + 1);
    const ExifRef exif = readExif(segmentsOf(jpeg));
    EXPECT_EQ(textOf(*exif, EXIF_IFD_0, EXIF_TAG_ORIENTATION), "Top-left");
    EXPECT_EQ(textOf(*exif, EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL), "2024:05:17 18:30:01");
    // The seconds read "30" here, but "30.00" in a picture that was taken: the two commands don't
    // write the fraction alike.
    EXPECT_EQ(textOf(*exif, EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE), "33, 51, 30");
}

TEST_F(SampleClient, AFileStaysUntilTheNewPictureIsWhole) {
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    writePhoto("half.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    cutInHalf("half.jpg");
    ASSERT_EQ(shell("echo old > old"), 0);
    // Both ways of writing meet a photo that breaks off halfway, so they fail after the work has
    // begun. The old file must still be there, byte for byte.
    for (const char* arguments : {"--raw -o old half.jpg", "-o old half.jpg"}) {
        EXPECT_NE(run(arguments), 0);
        EXPECT_EQ(shell("echo old | cmp - old"), 0) << arguments;
    }
    // Here the output is the input: the photo has to be read before its name is given to the new
    // file. exiftool then goes by the contents, a DNG, and not by the ending.
    EXPECT_EQ(run("--raw -o photo.jpg photo.jpg"), 0) << log();
    EXPECT_EQ(shell("exiftool -s3 -FileType photo.jpg | grep -x DNG"), 0);
}

TEST_F(SampleClient, AFullDiskKeepsWhatWasThere) {
    // Mounting needs a mount namespace of its own, which not every user may create.
    if (shell("unshare -m true") != 0) GTEST_SKIP() << "no disk of its own for the test";
    getPhone();
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    // A disk can only be mounted on a folder that exists, and getPhone leaves phone/data out.
    ASSERT_EQ(shell("mkdir small phone/data && echo old > old"), 0);
    // Mounts a disk of 8 KiB, two pages of 4 KiB, and runs the command on it; the mount vanishes
    // with its namespace when the shell ends. The command stands in single quotes and can't
    // contain any itself. "log" lies outside the small disk, so the messages still find room.
    const auto onSmallDisk = [&](const std::string& folder, const std::string& command) {
        return shell("unshare -m sh -c 'mount -t tmpfs -o size=8k none " + folder + " && " + command + "' > log 2>&1");
    };
    for (const char* arguments : {"capture -o small/old photo.jpg", "--raw -o small/old photo.jpg",
                                  "blur -o small/old photo.jpg 20 30 60 50"}) {
        SCOPED_TRACE(arguments);
        // The old file takes part of the room, and the client has to fail, which "!" turns into
        // success. Then the old file must be unchanged and alone in the folder: no half-written
        // file may remain beside it.
        EXPECT_EQ(onSmallDisk("small", std::string("cp old small && ! " CLIENT " ") + arguments +
                                           " && cmp old small/old && [ \"$(ls small)\" = old ]"),
                  0)
            << log();
        EXPECT_NE(log().find("small/old: No space left on device"), std::string::npos) << log();
    }
    // Nor does a burst that doesn't fit stay in the way of the next one.
    const std::string store = "! " CLIENT " --later photo.jpg photo.jpg";
    EXPECT_EQ(onSmallDisk("phone/data", store + " && ! find phone/data | grep /job_"), 0) << log();
    EXPECT_NE(log().find("No space left on device"), std::string::npos) << log();
    // The small disk is first mounted writable and then made read-only, which concerns only the
    // mount of this namespace.
    EXPECT_EQ(onSmallDisk("phone/data", "mount -o remount,ro phone/data && " + store), 0) << log();
    EXPECT_NE(log().find("Read-only file system"), std::string::npos) << log();
}

TEST_F(SampleClient, StoredBurstsGiveTheSamePictureLater) {
    getPhone();
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    // Halves the contrast around 128: a sample of 0 becomes 64, and 128 stays. With three equal
    // photos a lost or doubled frame could go unnoticed.
    const auto paler = [](int component, int x, int y) { return 64 + ramps::sample(component, x, y) / 2; };
    writePhoto("other.jpg", {.width = kWidth, .height = kHeight, .samples = paler}, {1, 200});
    const Bytes now = takePicture("photo.jpg photo.jpg other.jpg");
    const std::string store = CLIENT " --later photo.jpg photo.jpg other.jpg";
    // The braces put both clients behind the cd and into one log. Without the wait the shell could
    // end before the first one has stored its burst.
    EXPECT_EQ(shell("{ " + store + " & " + store + "; wait; } > log 2>&1"), 0) << "two at the same time";
    const std::string finish = CLIENT " finish -o later.jpg";
    // Two clients look for bursts at once. "wait $!" adds the status of the one in the background,
    // so both have to succeed, and the count below must be two: no burst is lost and none is
    // finished twice.
    EXPECT_EQ(shell("{ " + finish + " & " + finish + " && wait $!; } > log 2>&1"), 0) << log();
    const std::vector<std::string> later = pictures("later-");
    EXPECT_EQ(later.size(), 2u);
    const auto expected = pictures::decode(now.data(), now.size());
    for (const std::string& name : later) {
        const Bytes jpeg = read(name);
        EXPECT_EQ(pictures::decode(jpeg.data(), jpeg.size()).pixels, expected.pixels);
    }
    EXPECT_EQ(run("finish"), 0);
    EXPECT_EQ(log(), "No burst is stored\n");

    // An empty folder with a name like that of a stored burst. Its parents exist only because
    // bursts were stored before, as mkdir makes just the last folder. The sound burst must still
    // become a picture, while the status tells that something went wrong.
    const std::string damaged = "data/vendor/camera_process/0/job_0_0_1700000000000";
    ASSERT_EQ(shell("mkdir phone/" + damaged), 0);
    EXPECT_EQ(run("--later photo.jpg photo.jpg"), 0) << log();
    EXPECT_NE(run("finish"), 0);
    EXPECT_NE(log().find("its folder may be removed: "), std::string::npos) << log();
    EXPECT_NE(log().find(damaged), std::string::npos) << log();
    EXPECT_NE(log().find("The picture of 160 x 120 is in "), std::string::npos) << log();
}

TEST_F(SampleClient, PreviewLeadsToThePictureThatTheLibraryAdvises) {
    ASSERT_EQ(run("preview -o dusk.jpg"), 0) << log();
    for (const char* line :
         {"90 frames of 1440 x 1080 are on the screen", "the library advises 4 frames, vyn_algo_mfll",
          "The picture of 4000 x 3000 is in dusk.jpg"})
        EXPECT_NE(log().find(line), std::string::npos) << line << " is missing in:\n" << log();
    // The last frame shown is kept beside the picture, under its name with "-preview", and has the
    // size of the screen's frames, not the 4000 x 3000 of the picture.
    const Bytes shown = read("dusk-preview.jpg");
    EXPECT_EQ(pictures::decode(shown.data(), shown.size()).width, 1440);
}

TEST_F(SampleClient, TheCameraHardwareEncodesTheSamePicture) {
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    // The hardware run comes second, so the log checked below is its own.
    const Bytes software = takePicture("photo.jpg photo.jpg"), hardware = takePicture("--hardware photo.jpg photo.jpg");
    EXPECT_NE(log().find("The camera hardware encoded the picture"), std::string::npos) << log();
    ASSERT_FALSE(software.empty() || hardware.empty());
    const auto one = pictures::decode(software.data(), software.size()).pixels,
               other = pictures::decode(hardware.data(), hardware.size()).pixels;
    ASSERT_EQ(one.size(), other.size());
    double error = 0;
    for (size_t i = 0; i < one.size(); ++i) error += (one[i] - other[i]) * (one[i] - other[i]);
    // The mean squared error may be at most 65,025 / 10,000 = 6.5, about 2.5 steps of 255 for a
    // typical sample. The encoders may differ that much, so the bytes aren't compared.
    EXPECT_LT(error / double(one.size()), 255 * 255 / 1e4);  // 40 dB
}

// A wall and a lamp that only the darker photo shows in full.
TEST_F(SampleClient, TwoExposuresBecomeAnUltraHdrPicture) {
    // The lamp is clipped at 255 here. At 1/800 s, a quarter of the light, it is 224, about 0.75
    // of white in linear light, so its true brightness is some three times white. The wall fits as
    // well: 124 is about 3.7 times as bright as 66.
    const auto usual = [](int component, int x, int) { return component ? 128 : x < kWidth / 2 ? 124 : 255; };
    const auto dark = [](int component, int x, int) { return component ? 128 : x < kWidth / 2 ? 66 : 224; };
    writePhoto("usual.jpg", {.width = kWidth, .height = kHeight, .colors = JCS_YCbCr, .samples = usual}, {1, 200});
    writePhoto("dark.jpg", {.width = kWidth, .height = kHeight, .colors = JCS_YCbCr, .samples = dark}, {1, 800});
    const auto wall = [](int component, int, int) { return component ? 128 : 124; };
    const auto dimWall = [](int component, int, int) { return component ? 128 : 66; };
    writePhoto("wall.jpg", {.width = kWidth, .height = kHeight, .colors = JCS_YCbCr, .samples = wall}, {1, 200});
    writePhoto("dim.jpg", {.width = kWidth, .height = kHeight, .colors = JCS_YCbCr, .samples = dimWall}, {1, 800});
    // Which exposure comes first must not matter.
    for (const char* photos : {"usual.jpg dark.jpg", "dark.jpg usual.jpg"}) {
        SCOPED_TRACE(photos);
        const pictures::JoinedFile file(takePicture(std::string("--hdr ") + photos));
        EXPECT_FALSE(file.map.empty());
    }
    // Without --hdr the mixed exposures still give a picture, and the log points to the option.
    // The walls without a lamp succeed too, with a note instead of an error.
    takePicture("usual.jpg dark.jpg");
    EXPECT_NE(log().find("different exposures: --hdr"), std::string::npos) << log();
    takePicture("--hdr wall.jpg dim.jpg");
    EXPECT_NE(log().find("Nothing in it is brighter than white"), std::string::npos);
}

TEST_F(SampleClient, APhotoBecomesWhatTheSensorSaw) {
    const auto gray = [](int component, int, int) { return component ? 128 : 118; };
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight, .colors = JCS_YCbCr, .samples = gray}, {1, 200});
    ASSERT_EQ(run("--raw photo.jpg"), 0) << log();
    EXPECT_NE(log().find("The picture of 160 x 120 is in pictral-capture.dng"), std::string::npos) << log();
    // Develops with the camera's white balance, without automatic brightening, in sRGB and with
    // its curve, so that the gray of the photo should come back.
    ASSERT_EQ(shell("dcraw -w -W -o 1 -g 2.4 12.92 -c pictral-capture.dng > developed"), 0);
    const Bytes picture = read("developed");
    ASSERT_GT(picture.size(), size_t{3 * kWidth * kHeight});
    double sums[3]{};
    // The pixels are counted from the end of the file, because the header before them has no fixed
    // length. The remainder of 3 sorts them into red, green and blue.
    for (size_t i = 0; i < 3 * kWidth * kHeight; ++i) sums[i % 3] += *(picture.end() - 3 * kWidth * kHeight + i);
    for (const double sum : sums) EXPECT_NEAR(sum / (kWidth * kHeight), 118, 3);

    writePhoto("bare.jpg", {.width = kWidth, .height = kHeight}, {0, 1});  // without its exposure time
    EXPECT_EQ(run("--raw -o bare.dng bare.jpg"), 0) << log();
    EXPECT_EQ(shell("exiftool -n -b -BaselineExposure pictral-capture.dng | grep -x 0"), 0) << "no brighter than that";

    // The same samples by transactions, and of a stored capture.
    ASSERT_EQ(shell("dcraw -D -4 -c pictral-capture.dng > samples"), 0);
    EXPECT_EQ(run("--application --raw -o application.dng photo.jpg"), 0) << log();
    EXPECT_EQ(shell("dcraw -D -4 -c application.dng | cmp - samples"), 0) << log();
    getPhone();
    EXPECT_EQ(run("--later --raw photo.jpg"), 0) << log();
    EXPECT_EQ(run("finish"), 0) << log();
    // A finished burst gets an addition to its name. The pattern, with its hyphen, leaves out the
    // first DNG and has to match just one file.
    EXPECT_EQ(shell("dcraw -D -4 -c pictral-capture-*.dng | cmp - samples"), 0) << log();
}

TEST_F(SampleClient, ARecordedCaptureCanBeTakenAgain) {
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    // A recorded case is kept under its name, and the process number avoids a clash with another
    // test program.
    const std::string name = "test" + std::to_string(getpid());
    ASSERT_EQ(run("--record " + name + " photo.jpg photo.jpg photo.jpg"), 0) << log();  // which the next one replaces
    ASSERT_EQ(run("--record " + name + " -o first.jpg photo.jpg photo.jpg"), 0) << log();
    const std::string text = log(), place = "The case is in ";
    const size_t at = text.find(place);
    ASSERT_NE(at, std::string::npos);
    // What stands between the phrase and the end of its line. In "The case is in /x/y" the path
    // begins at 15 and the line ends at 19, which leaves 4 characters.
    const std::string folder = text.substr(at + place.size(), text.find('\n', at) - at - place.size());
    EXPECT_EQ(run("--replay " + name + " -o second.jpg"), 0) << log();
    const Bytes first = read("first.jpg"), second = read("second.jpg");
    ASSERT_FALSE(first.empty());
    ASSERT_FALSE(second.empty());
    EXPECT_EQ(pictures::decode(first.data(), first.size()).pixels,
              pictures::decode(second.data(), second.size()).pixels);
    // A recording isn't removed by the client, so the test does it. The replay must then fail,
    // which shows that it needs the recording.
    std::filesystem::remove_all(folder);
    EXPECT_NE(run("--replay " + name), 0);
}

TEST_F(SampleClient, HasASmallBrother) {
    getPhone();
    EXPECT_EQ(run("", SMALL_CLIENT), 0);
    // The size must be told and must not be zero.
    EXPECT_NE(log().find("A JPEG of "), std::string::npos);
    EXPECT_EQ(log().find("A JPEG of 0 "), std::string::npos);
}

TEST_F(SampleClient, WhatCannotBecomeAPictureIsNamed) {
    writePhoto("photo.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    writePhoto("small.jpg", {.width = kWidth / 2, .height = kHeight / 2}, {1, 200});
    writePhoto("half.jpg", {.width = kWidth, .height = kHeight}, {1, 200});
    cutInHalf("half.jpg");
    writePhoto("printed.jpg", {.width = kWidth, .height = kHeight, .colors = JCS_CMYK}, {1, 200});
    std::string many;
    for (int i = 0; i < 25; ++i) many += "photo.jpg ";
    // Arguments and a part of the message that they must cause. The second case names the client's
    // own log, which the shell has just created. Writing to /dev/full fails as on a full disk. The
    // quotes in the last case pass an empty argument, which isn't the same as none.
    const struct {
        std::string arguments, expected;
    } cases[] = {{"photo.jpg small.jpg", "small.jpg has 80 x 60 pixels"},
                 {"photo.jpg log", "log: "},  // no JPEG
                 {"photo.jpg missing.jpg", "missing.jpg: "},
                 {"photo.jpg half.jpg", "half.jpg: Premature end"},
                 {"photo.jpg .", ".: Is a directory"},
                 {"printed.jpg", "printed.jpg has the four colours of a printer"},
                 {"--raw -o /dev/full photo.jpg", "/dev/full: No space left on device"},
                 {"-o . photo.jpg", ".: Is a directory"},
                 {"-o missing/picture.jpg photo.jpg", "missing/picture.jpg: "},
                 {many, "25 photos are too many"},
                 {"--hdr photo.jpg", "different exposures"},
                 {"--raw photo.jpg photo.jpg", "A DNG holds a single frame"},
                 {"--record a --replay a", "These options can't be used together"},
                 {"blur --hdr photo.jpg 1 1 9 9", "pictral-capture blur"},
                 {"finish --raw", "pictral-capture finish"},
                 {"''", "pictral-capture [--hdr"}};
    for (const auto& [arguments, expected] : cases) {
        SCOPED_TRACE(arguments);
        const int status = run(arguments);
        EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) != 0) << status;
        EXPECT_NE(log().find(expected), std::string::npos) << log();
    }
    // Cases without -o would write to this name, and none of them may leave anything there.
    EXPECT_TRUE(read("pictral-capture.jpg").empty());
}

}  // namespace
