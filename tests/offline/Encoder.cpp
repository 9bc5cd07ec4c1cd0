// JPEGs of the camera hardware, and what comes when it fails.

#include "encode/JpegCodec.h"
#include "encode/Pictures.h"
#include "image/AlignSamples.h"
#include "offline/HardwareTest.h"

#include <chrono>
#include <thread>

using standin::OfflineCamera;

namespace {

// Pictures go through the registered codec, are decoded again and are compared with what the
// software encoder makes of the same image. The simulated service in camera is told how to behave
// before an encode call, and a profile mark in the JPEG shows which encoder made it. The codec
// keeps its session from one call to the next and across records, so some cases encode a picture
// of another size to end it. Whatever the service does, a caller is to get a picture.
class HardwareEncoder : public HardwareTest {
protected:
    HardwareEncoder() { EXPECT_EQ(jpegCodecRegister(data.get()), 0); }
    ~HardwareEncoder() override { jpegCodecUnregister(); }

    struct Jpeg {
        int status = -1;
        bool isOfHardware = false;
        pictures::Decoded picture;
    };
    // Of an image that stands in the record as encoders get it.
    Jpeg encode(uint32_t format = kNv21, int width = kWidth, int height = kHeight) {
        // A new record for each picture, also where a case has moved the former one away.
        reset();
        const HighSamples samples(add(format, slopes, width, height));
        void* buffer = nullptr;
        Jpeg jpeg;
        jpeg.status = jpegCodecProcess(data.get(), &buffer, nullptr, 0, JPEG_CALLER_FINAL, 95, 0);
        // The picture stays empty then, which decibels answers with 0, so a failure cannot pass
        // for a likeness.
        if (jpeg.status != 0) return jpeg;
        const PlaneLock lock(static_cast<AHardwareBuffer*>(buffer), kLockRead);
        const uint8_t* const bytes = lock.planes.planes[0].data;
        constexpr char kProfile[] = "ICC_PROFILE";  // the software writes none here
        // The array's closing zero belongs to what is searched for, as it does in the JPEG's
        // profile segment. The mark stands near the start, so the first 2000 bytes are enough.
        jpeg.isOfHardware = std::search(bytes, bytes + 2000, kProfile, std::end(kProfile)) != bytes + 2000;
        jpeg.picture = pictures::decode(bytes, data->codecSize);
        return jpeg;
    }
    Jpeg encodeInSoftware(uint32_t format = kNv21, int width = kWidth, int height = kHeight) {
        // The flag is global and sends the codec past the hardware. It has to be set again before
        // the next picture.
        gHWJpegInit = false;
        Jpeg jpeg = encode(format, width, height);
        gHWJpegInit = true;
        return jpeg;
    }
    // The signal-to-noise ratio over all colour values: a mean squared error of 6.5 gives 10 *
    // log10(65025 / 6.5), about 40, the limit the cases use. The floor of 1e-6 keeps equal
    // pictures from dividing by zero and caps the result near 108.
    static double decibels(const Jpeg& a, const Jpeg& b) {
        if (a.picture.pixels.size() != b.picture.pixels.size() || a.picture.pixels.empty()) return 0;
        double sum = 0;
        for (size_t i = 0; i < a.picture.pixels.size(); ++i)
            sum += std::pow(double(a.picture.pixels[i]) - b.picture.pixels[i], 2);
        return 10 * std::log10(255 * 255 / std::max(sum / double(a.picture.pixels.size()), 1e-6));
    }
};

TEST_F(HardwareEncoder, MakesThePictureOfTheSoftwareEncoder) {
    for (const uint32_t format : {kNv21, kNv12, kP010})
        for (const auto& [width, height] : {std::pair(kWidth, kHeight), {200, 301}}) {
            SCOPED_TRACE(std::to_string(format) + ", " + std::to_string(width));
            const Jpeg jpeg = encode(format, width, height), other = encodeInSoftware(format, width, height);
            ASSERT_EQ(jpeg.status, 0);
            EXPECT_TRUE(jpeg.isOfHardware);
            EXPECT_FALSE(other.isOfHardware);
            EXPECT_GT(decibels(jpeg, other), 40);
        }
}

TEST_F(HardwareEncoder, KeepsItsSessionForPicturesOfOneSize) {
    for (const int width : {320, 320, 200, 200}) EXPECT_EQ(encode(kNv21, width).status, 0);
    // Four pictures in two sizes: the streams are configured once for 320 and once for 200, in a
    // session that stays open.
    EXPECT_EQ(camera.counts().configurations, 2);
    EXPECT_EQ(camera.counts().openSessions, 1);
}

TEST_F(HardwareEncoder, FailuresCostNoPictureAndNotTheNextOne) {
    struct Case {
        const char* name;
        std::function<void(OfflineCamera&)> prepare;
        bool isOfHardware;
    };
    // The settings are captured by value, because the function made here runs later, when the loop
    // reaches its case.
    const auto behaving = [](OfflineCamera::Manners manners) {
        return [manners](OfflineCamera& camera) { camera.behave(manners); };
    };
    const auto refusing = [](OfflineCamera::Call call) {
        return [call](OfflineCamera& camera) { camera.refuse(call); };
    };
    const Case cases[] = {
        {"no session", refusing(OfflineCamera::OPEN), false},
        {"no streams", refusing(OfflineCamera::CONFIGURE), false},
        {"no request", refusing(OfflineCamera::REQUEST), false},
        {"an error", behaving({.failsBuffers = true}), false},
        {"an empty JPEG", behaving({.jpegLength = 0}), false},
        {"nothing but its word", behaving({.isIdle = true}), false},  // where the former picture still stands
        {"the head of a JPEG", behaving({.jpegLength = 20}), false},
        {"a JPEG longer than its buffer", behaving({.jpegLength = 100'000'000}), false},
        {"damaged metadata", behaving({.damagesMetadata = true}), true},
        {"late", behaving({.delayMs = 300}), true},
        {"both at once", behaving({.reply = OfflineCamera::TOGETHER}), true},
        {"the picture first", behaving({.reply = OfflineCamera::BUFFERS_FIRST}), true},
        {"the picture twice", behaving({.reply = OfflineCamera::TWICE}), true},
        {"buffers wanted", behaving({.asksForBuffers = 3}), true},
        {"dead before",
         [](OfflineCamera& camera) {
             // The service is back before the picture is asked for, but the codec still holds a
             // connection to the dead one and has to notice that and connect anew.
             camera.die();
             camera.start();
         },
         true},
        {"dead between request and answer", behaving({.dies = true}), false},
    };
    const Jpeg good = encodeInSoftware();
    encode(kNv21, 64, 64);  // so that each case begins with a new session
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        test.prepare(camera);
        const Jpeg jpeg = encode();
        ASSERT_EQ(jpeg.status, 0);
        EXPECT_EQ(jpeg.isOfHardware, test.isOfHardware);
        EXPECT_GT(decibels(jpeg, good), 40);

        // In this case the service died during the encode and is still down. Without a start the
        // next picture could not come from the hardware.
        if (std::string(test.name).starts_with("dead between")) camera.start();
        const Jpeg next = encode();
        ASSERT_EQ(next.status, 0);
        // One failure must not turn the hardware off for the pictures after it.
        EXPECT_TRUE(next.isOfHardware);
        EXPECT_GT(decibels(next, good), 40);
        encode(kNv21, 64, 64);  // ends the session, which may hold buffers of the service
        camera.finish();
        reset();
        EXPECT_EQ(standin::liveBuffers(), 1u);  // the codec's own
    }
}

// The long wait comes once: a capture with several steps would be given up, and so would one that waits for the encoder
// while another capture has it. The answer of the first picture comes when the second one is awaited, in a session
// whose frames are counted anew. Pictures that only take longer than the short wait end it.
TEST_F(HardwareEncoder, AHangingServiceIsWaitedForOnceAndItsLateAnswerIsDropped) {
    const Jpeg good = encodeInSoftware(kNv21, 200, 100);
    camera.restartFrameNumbers(true);
    camera.behave({.delayMs = 20'500});
    camera.behave({.reply = OfflineCamera::METADATA_ONLY}, 2);
    const auto start = std::chrono::steady_clock::now();
    // The record is moved out while the thread is being made, before encode resets data in this
    // one. The other capture starts after 12 seconds, in the midst of the long wait, and must be
    // through by 28.
    std::thread other([start, record = std::move(data)] {
        std::this_thread::sleep_until(start + std::chrono::seconds(12));
        ipeProcess(record.get());
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(28));
    });
    EXPECT_FALSE(encode().isOfHardware);
    // The first answer, due at 20.5 seconds, falls into this call. Its picture has another size,
    // so if it were taken for this one, decibels would give 0.
    const Jpeg next = encode(kNv21, 200, 100);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(27));
    other.join();
    EXPECT_FALSE(next.isOfHardware);
    EXPECT_GT(decibels(next, good), 40);

    // 2.5 seconds are more than the short wait, so the first of these pictures comes from the
    // software. Its late answer shows that the service is alive, and the next, just as slow, is
    // waited for again.
    camera.behave({.delayMs = 2'500}, 2);
    EXPECT_FALSE(encode(kNv21, 200, 100).isOfHardware);
    const Jpeg last = encode(kNv21, 200, 100);
    EXPECT_TRUE(last.isOfHardware);
    EXPECT_GT(decibels(last, good), 40);
}

// Several such waits would last longer than a capture may.
TEST_F(HardwareEncoder, AfterASlowAnswerTheOtherStepsGoOnWithoutTheService) {
    // Read by the lambda only when the software made the picture, so the first call, which expects
    // the hardware, can leave it at zero.
    std::chrono::seconds limit{};
    const auto isOfHardware = [&] {
        const auto start = std::chrono::steady_clock::now();
        const bool is = encode().isOfHardware;
        if (!is) EXPECT_LT(std::chrono::steady_clock::now() - start, limit);
        return is;
    };
    camera.behave({.delayMs = 7'500}, 3);
    EXPECT_TRUE(isOfHardware());
    // The service needs 7.5 seconds, so a step that ends within 6, and then one within 4, has
    // given up before the answer.
    for (const int seconds : {6, 4}) {
        limit = std::chrono::seconds(seconds);
        EXPECT_FALSE(isOfHardware());
        camera.finish();  // what comes so late is no sign of a faster service
    }
    EXPECT_TRUE(isOfHardware());
}

TEST_F(HardwareEncoder, APhoneWhoseServiceDoesNotComeIsWaitedForOnce) {
    camera.die();
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 3; ++i) {
        const Jpeg jpeg = encode();
        EXPECT_EQ(jpeg.status, 0);
        EXPECT_FALSE(jpeg.isOfHardware);
    }
    // The limit holds for the three pictures together, so the wait for the service cannot be
    // repeated for each of them.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
    camera.start();
    // The service is found again without registering the codec anew.
    EXPECT_TRUE(encode().isOfHardware);
}

// The pack: a count, then the length and the bytes of each JPEG.
TEST_F(HardwareEncoder, MakesOneJpegOfEachFrameOfAGroup) {
    for (const uint32_t format : {kNv21, kRaw10}) {
        SCOPED_TRACE(format);
        reset();
        data->pParamsHolder->set("group_photo_on_off", "1");
        data->pParamsHolder->set("group_photo_start_index", 0);
        data->pParamsHolder->set("group_photo_end_index", 3);
        for (const int gray : {40, 120, 200}) add(format, [gray](int, int) { return std::array{gray, gray, gray}; });
        ASSERT_EQ(format == kRaw10 ? rtojGroupProcess(data.get()) : jpegCodecGroupProcess(data.get()), 0);

        const uint8_t* at = data->groupPhotoData;
        ASSERT_EQ(at[0], 3);
        // The count takes two bytes, so the first length stands at offset 2 and its JPEG at 6. The
        // next length follows the JPEG at once, at 6 + size.
        at += 2;
        for (const int gray : {40, 120, 200}) {
            uint32_t size;
            // Copied, because a length that follows a JPEG of any size may stand at an odd
            // address.
            memcpy(&size, at, sizeof(size));
            at += sizeof(size);
            const auto picture = pictures::decode(at, size);
            ASSERT_EQ(std::pair(picture.width, picture.height), std::pair(kWidth, kHeight));
            EXPECT_NEAR(picture.pixels[0], gray, 2);
            at += size;
        }
    }

    // A frame that is missing has no JPEG; the others are given back all the same.
    reset();
    data->pParamsHolder->set("group_photo_on_off", "1");
    data->pParamsHolder->set("group_photo_start_index", 0);
    for (int i = 0; i < 3; ++i) add(kRaw10);
    // The slot is cleared as its buffer is released, so the record does not release it a second
    // time.
    VYN_BUFFER_RELEASE(std::exchange(data->vynInputBuff[1].imageBuffer, nullptr));
    ASSERT_EQ(rtojGroupProcess(data.get()), 0);
    // The pack counts the JPEGs it holds, not the frames of the group: two of three here.
    EXPECT_EQ(data->groupPhotoData[0], 2);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(data->vynInputBuff[i].imageBuffer, nullptr) << i;
}

}  // namespace
