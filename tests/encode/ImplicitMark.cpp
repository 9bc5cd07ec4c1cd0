/*
 * Encodes a noisy picture with the whole JPEG path, writes the result to a file and asks a
 * separate program which mark it finds. The mark appears when the library is loaded, the debug
 * property is 1 and the samples have 8 bits. Without any of these the encoding still succeeds,
 * just unmarked.
 */
#include "encode/ImplicitWaterMark.h"

#include "encode/JpegCodec.h"
#include "encode/Pictures.h"

#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <array>
#include <cstdio>
#include <memory>
#include <random>
#include <string>

namespace {

using namespace pictures;

class ImplicitMark : public testing::Test {
protected:
    ImplicitMark() {
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        phone.library("/odm/lib64/libquillmark.so", COMPANIONS_DIR "/libquillmark.so");
    }

    // What the reading program says of the JPEG of a picture with noise, whose rows are padded.
    std::string readBack(uint32_t format, uint8_t quality = 95) {
        // The function runs several times per test, so metadata and image of the last round are
        // freed first.
        VYN_FREE(data.logicMetadata[0]);
        // One entry and no extra data suffice, as a single byte is stored within the entry.
        data.logicMetadata[0] = allocate_camera_metadata(1, 0);
        add_camera_metadata_entry(data.logicMetadata[0], ANDROID_JPEG_QUALITY, &quality, 1);
        VYN_BUFFER_RELEASE(data.vynInputBuff[0].imageBuffer);
        // The alignment is in force just while this picture is allocated, so buffers made later,
        // such as that for the JPEG, do not get it.
        standin::alignment(format, 128, 32);
        BufferRef image = picture(600, 500, format);
        standin::alignment(format, 0, 0);
        {
            const PlaneLock lock(image.get(), kLockReadWrite);
            std::mt19937 random(3);
            // Dividing brings each byte to 0..85 and the noise adds 40 to 55, so the results lie
            // between 40 and 140, away from both limits. The fixed seed makes each run the same.
            for (uint32_t i = 0; i < lock.planes.size; ++i) lock.planes.planes[0].data[i] /= 3;
            for (uint32_t i = 0; i < lock.planes.size; ++i) lock.planes.planes[0].data[i] += 40 + random() % 16;
        }
        data.vynInputBuff[0].imageBuffer = image.release();
        void* jpeg = nullptr;
        EXPECT_EQ(0, jpegCodecProcess(&data, &jpeg, nullptr, 0, JPEG_CALLER_FINAL, 0, 0));
        const std::string path = phone.path("/marked.jpg");
        {
            const PlaneLock lock(static_cast<AHardwareBuffer*>(jpeg), kLockRead);
            // The buffer may be larger than the JPEG, so codecSize tells where the file ends.
            phone.file("/marked.jpg", {reinterpret_cast<char*>(lock.planes.planes[0].data), data.codecSize});
        }
        // Errors are sent to the same output, so a program that fails shows its message in the
        // comparison.
        const std::string command = COMPANIONS_DIR "/../bin/read-mark " + path + " 2>&1";
        const std::unique_ptr<FILE, int (*)(FILE*)> answer(popen(command.c_str(), "r"), pclose);
        std::array<char, 200> text{};
        // Only the first line is taken, with its line break; no output at all gives an empty text.
        return fgets(text.data(), text.size(), answer.get()) ? text.data() : "";
    }

    standin::Phone phone;
    PictralData data;
};

TEST_F(ImplicitMark, IsReadBackFromTheFinishedJpeg) {
    standin::property("kelmar.vyn.implicitwatermark.debug", "1");
    EXPECT_EQ(-1, ImplicitWaterMark::addWarkMark(&data, 0)) << "no library";
    EXPECT_EQ("no mark\n", readBack(kNv21));
    ASSERT_EQ(0, ImplicitWaterMark::loadLibrary());
    // As long as no aigc_flag is set, the mark carries -1.
    EXPECT_EQ("TORV AI -1\n", readBack(kNv21));
    // More than 16 bits can hold, so a shortened number would show. The lower quality tests the
    // mark against stronger losses.
    data.pParamsHolder->set("aigc_flag", 70000);
    EXPECT_EQ("TORV AI 70000\n", readBack(kYuv420, 75));
    EXPECT_EQ("no mark\n", readBack(kP010)) << "10-bit samples stay as they are";
    standin::property("kelmar.vyn.implicitwatermark.debug", "0");
    EXPECT_EQ("no mark\n", readBack(kNv21));
    // Unloading twice must succeed both times.
    EXPECT_EQ(0, ImplicitWaterMark::unloadLibrary());
    EXPECT_EQ(0, ImplicitWaterMark::unloadLibrary());
}

}  // namespace
