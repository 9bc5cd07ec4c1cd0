/*
 * Drives the writing of a DNG from made-up metadata and pixels, then hands the file to exiftool
 * and dcraw, so that the result is judged by programs that share no code with the writer. The
 * constructor describes the camera, makeRaw() fills the pixels to match that description, write()
 * runs the JPEG and DNG codecs, and tags(), binary() and expectRightColours() look at what came
 * out. These steps must follow in that order, as they share the capture data, the pixel buffer and
 * one path.
 */
#pragma once

// A capture with a raw image of gray and coloured fields, the DNG that is written of it, and what other programs read
// in that.

#include "dng/DngCodec.h"
#include "encode/ExifTest.h"
#include "encode/JpegCodec.h"
#include "encode/Pictures.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <iterator>
#include <map>
#include <sstream>

// The colour checks hold only while metadata and pixels tell the same story: black and white
// level, filter arrangement, neutral point and colour matrix each appear once as a tag and once in
// the sample arithmetic.
class DngTest : public ExifTest {
protected:
    static constexpr int kWidth = 320, kHeight = 240, kBlack = 256, kWhite = 4095;
    static constexpr float kNeutral[] = {0.5f, 1, 0.625f};  // how the camera sees white
    // The light of the fields from left to right: gray, red.
    static constexpr float kFields[][3] = {{0.18f, 0.18f, 0.18f}, {0.4f, 0.05f, 0.05f}};

    DngTest() {
        setUsualTags();
        standin::property("ro.product.brand", "Kelmar");
        standin::property("ro.build.fingerprint", "kelmar/k7:14");
        set(ANDROID_CONTROL_SCENE_MODE, uint8_t{0});
        set(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, int32_t{100});
        // These are the values of kNeutral as fractions: 0.5, 1 and 0.625. Change both together,
        // or gray will no longer be developed as gray.
        setAll(ANDROID_SENSOR_NEUTRAL_COLOR_POINT, std::vector<camera_metadata_rational_t>{{1, 2}, {1, 1}, {5, 8}});

        // Arrangement 0 has red first, then green, as in the first row of kColours, and is the
        // default of makeRaw(). A test that makes another arrangement has to set this tag as well.
        setOfCamera<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {0});
        setOfCamera<int32_t>(ANDROID_SENSOR_INFO_WHITE_LEVEL, {kWhite});
        setOfCamera<int32_t>(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, {50, 6400});
        setOfCamera<int32_t>(ANDROID_SENSOR_BLACK_LEVEL_PATTERN, {kBlack, kBlack, kBlack, kBlack});
        setOfCamera<uint8_t>(ANDROID_SENSOR_REFERENCE_ILLUMINANT1, {21});  // D65
        // The camera's colours are those of a screen, but for the white.
        setOfCamera<camera_metadata_rational_t>(ANDROID_SENSOR_COLOR_TRANSFORM1, {{16205, 10000},
                                                                                  {-7686, 10000},
                                                                                  {-2493, 10000},
                                                                                  {-9693, 10000},
                                                                                  {18760, 10000},
                                                                                  {416, 10000},
                                                                                  {348, 10000},
                                                                                  {-1275, 10000},
                                                                                  {6606, 10000}});
    }

    // The position within a block of 2 x 2 pixels picks the colour. With arrangement 0, x = 1 and
    // y = 0 give index 1, which is green (1).
    static uint16_t sampleAt(int x, int y, int arrangement, int black = kBlack, int white = kWhite) {
        constexpr int kColours[4][4] = {{0, 1, 1, 2}, {1, 0, 2, 1}, {1, 2, 0, 1}, {2, 1, 1, 0}};
        return sampleOf(x, kColours[arrangement][y % 2 * 2 + x % 2], black, white);
    }
    // The left half takes field 0, the right half field 1. Gray light on a red pixel gives 256 +
    // 3839 * 0.18 * 0.5 = 601 after truncation, on a green one 947.
    static uint16_t sampleOf(int x, int colour, int black, int white) {
        return uint16_t(black + (white - black) * kFields[x * 2 / kWidth][colour] * kNeutral[colour]);
    }
    void expectRightColours() const {
        // The camera's own white balance is used (-w), so gray comes out gray only if the neutral
        // point was written properly. Brightness must stay fixed (-W) for the absolute value
        // below, and the picture unturned (-t 0) for the coordinates.
        const Developed picture = develop("-w -W -t 0");
        const auto gray = picture.at(kWidth / 4, kHeight / 2, 3), red = picture.at(kWidth * 3 / 4, kHeight / 2, 3);
        // The default curve of dcraw turns 0.18 into 1.099 * 0.18^0.45 - 0.099 = 0.409, and 0.409
        // * 255 is 104.
        EXPECT_NEAR(104, gray[1], 2);  // what the developer makes of 18 % of the light
        EXPECT_NEAR(gray[1], gray[0], 2);
        EXPECT_NEAR(gray[1], gray[2], 2);
        EXPECT_GT(red[0], 2 * red[1]);
        EXPECT_GT(red[0], 2 * red[2]);
    }

    // Rows are longer than the image when extra is not 0.
    void makeRaw(RawImage::Format format = RawImage::FORMAT_MOSAIC, int arrangement = 0, int extra = 0) {
        const int samples = format == RawImage::FORMAT_THREE_CHANNELS ? 3 : 1, stride = 2 * samples * kWidth + extra;
        // Bytes beyond the image width keep this filling, so padding that is taken for pixels
        // shows up as wrong samples.
        pixels.assign(size_t(stride) * kHeight, 0xAB);
        for (int y = 0; y < kHeight; ++y) {
            auto* row = reinterpret_cast<uint16_t*>(&pixels[size_t(y) * stride]);
            for (int x = 0; x < kWidth; ++x)
                for (int i = 0; i < samples; ++i)
                    row[x * samples + i] = format == RawImage::FORMAT_MOSAIC ? sampleAt(x, y, arrangement)
                                           : format == RawImage::FORMAT_MOSAIC_16
                                               ? sampleAt(x, y, arrangement, 0, 65535)
                                               : sampleOf(x, i, 0, 65535);
        }
        // The RawImage is made once and overwritten by later calls. It points into pixels, so that
        // vector must not be resized while the capture is in use.
        if (!data.rawImage) data.rawImage = VYN_NEW(RawImage);
        *data.rawImage = {nullptr, pixels.data(), format, kWidth, kHeight, uint32_t(stride), uint32_t(2 * samples)};
    }

    // What dngCodecProcess gives. The descriptor must be closed afterwards.
    int write() { return write(file); }
    int write(const std::string& target) {
        void* jpeg = nullptr;
        jpegCodecRegister(&data);
        EXPECT_EQ(0, jpegCodecProcess(&data, &jpeg, nullptr, 0, JPEG_CALLER_FINAL, 0, 0));
        const int fd = open(target.c_str(), O_CREAT | O_TRUNC | O_RDWR | O_CLOEXEC, 0600);
        const int status = dngCodecProcess(fd, 64, 32, &data, jpeg);
        // F_GETFD fails only for a descriptor that isn't open. The check comes before the status
        // is returned, so closing is demanded of failed writes too. If the target can't be opened,
        // fd is -1 and the check holds as well.
        EXPECT_EQ(-1, fcntl(fd, F_GETFD)) << "still open";
        jpegCodecUnregister();
        return status;
    }

    // What a program says of the file, on both channels.
    std::string read(const std::string& program) const { return output(program + " " + file + " 2>&1"); }
    static std::string output(const std::string& command) {
        std::string text;
        FILE* const out = popen(command.c_str(), "r");
        char part[4096];
        for (size_t size; (size = fread(part, 1, sizeof(part), out)) > 0;) text.append(part, size);
        // pclose() waits for the program and gives its exit status. The shell reports 127 for a
        // program that isn't installed, which fails here with the command in the message.
        EXPECT_EQ(0, WEXITSTATUS(pclose(out))) << command << "\n" << text.substr(0, 500);
        return text;
    }

    // The tags as "directory:name", with plain numbers.
    std::map<std::string, std::string> tags() const {
        std::map<std::string, std::string> found;
        std::istringstream lines(read("exiftool -a -G1 -s -n"));
        for (std::string line; std::getline(lines, line);) {
            const size_t directory = line.find(']'), value = line.find(" : ");
            const size_t name = line.find_first_not_of(' ', directory + 1);
            // A line such as "[IFD0] Make : Kelmar" becomes "IFD0:Make" with the value "Kelmar".
            // Lines without a group or a value are passed over, and of equal keys the last one
            // stays.
            if (line[0] != '[' || value == line.npos) continue;
            found[line.substr(1, directory - 1) + ":" + line.substr(name, line.find(' ', name) - name)] =
                line.substr(value + 3);
        }
        return found;
    }
    Bytes binary(const std::string& tag) const {
        // Error output is not mixed in here, unlike in read(), as it would end up among the bytes
        // of the value.
        const std::string value = output("exiftool -b -" + tag + " " + file);
        return Bytes(value.begin(), value.end());
    }

    struct Developed {
        int width = 0, height = 0, maximum = 0;
        std::string samples;
        std::vector<int> at(int x, int y, int channels) const {
            std::vector<int> values;
            for (int i = 0; i < channels; ++i) {
                // Counts samples, not bytes. In a picture 320 wide with 3 channels, (80, 120)
                // starts at (120 * 320 + 80) * 3 = 115440. Above a maximum of 255 each sample
                // takes two bytes, the high one first.
                const size_t at = (size_t(y) * width + x) * channels + i;
                values.push_back(maximum < 256 ? uint8_t(samples.at(at))
                                               : uint8_t(samples.at(2 * at)) << 8 | uint8_t(samples.at(2 * at + 1)));
            }
            return values;
        }
    };
    Developed develop(const std::string& options) const {
        const std::string image = output("dcraw -c " + options + " " + file);
        Developed made;
        int head = 0;
        sscanf(image.c_str(), "P%*d %d %d %d%n", &made.width, &made.height, &made.maximum, &head);
        // One whitespace byte parts the header from the samples. After "P6 320 240 255" head is 14
        // and the samples start at 15. The limit keeps substr() from throwing when the output is
        // empty.
        made.samples = image.substr(std::min<size_t>(head + 1, image.size()));
        return made;
    }

    // The reading methods look only here, so a file that write() puts elsewhere is not seen by
    // them.
    const std::string file = phone.path("/picture.dng");
    Bytes pixels;
};
