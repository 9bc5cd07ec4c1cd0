// Times and charts that stand in the picture, read back out of its luma.

#include "overlay/CaptureTimes.h"
#include "overlay/GlyphTables.h"
#include "overlay/VYNDrawAlgoText.h"
#include "overlay/VYNDrawTextImpl.h"

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

using namespace android;
using testing::Contains;
using testing::HasSubstr;

namespace {

// Both differ from the 100 that the test pictures are filled with and from the 255 of a highlight,
// so a single pixel tells which of the four it is.
constexpr uint8_t kInk = 0, kPaper = 200;

// The characters of one line of text, cell by cell, whose upper left corner is at (x, y).
std::string readLine(const uint8_t* luma, int stride, int x, int y, int ratio, int length) {
    const auto& font = ASCII_24x48Hori;
    std::string text;
    for (int i = 0; i < length; ++i, x += 24 * ratio) {
        int found = -1;
        // The table holds 95 glyphs of 24 * 48 / 8 = 144 bytes each, from the space (32) to the
        // tilde (126), so glyph c is the character 32 + c.
        for (int c = 0; c < 95 && found < 0; ++c) {
            bool isSame = true;
            for (int bit = 0; bit < 24 * 48 && isSame; ++bit) {
                // Glyph bits run row by row, lowest bit of each byte first. Bit 30, for example,
                // is bit 6 of byte 3 and stands for row 1, column 6.
                const bool ink = font[c * 144 + bit / 8] >> bit % 8 & 1;
                // One pixel per enlarged dot is enough, its upper left one. Whatever isn't exactly
                // ink counts as empty, so text is readable on paper, on a highlight or on the bare
                // picture.
                isSame = (luma[(y + bit / 24 * ratio) * stride + x + bit % 24 * ratio] == kInk) == ink;
            }
            if (isSame) found = c;
        }
        text += found < 0 ? '?' : char(32 + found);
    }
    return text;
}

TEST(PictureTexts, StandWhereTheyFitAndHighlightTheirParts) {
    constexpr int kWidth = 1000, kHeight = 1000;
    std::vector<uint8_t> luma(kWidth * kHeight, 100);
    VYNDrawTextImpl text(kWidth, kHeight);
    text.setParams(1, true, 1, kInk, kPaper);
    // HL*SS and HL*SE switch the highlight on and off and take no cell themselves. "Time: 42ms"
    // fills cells 0 to 9, so the highlighted "!" is cell 10 and "~" is cell 11. The checks look at
    // the corner pixels of cells, which these glyphs leave without ink.
    text.drawText2YUV(luma.data(), "Time: 42msHL*SS!HL*SE~", 10, 20);
    EXPECT_EQ(readLine(luma.data(), kWidth, 10, 20, 1, 12), "Time: 42ms!~");
    EXPECT_EQ(luma[20 * kWidth + 10], kPaper);
    EXPECT_EQ(luma[20 * kWidth + 10 + 10 * 24], 255) << "highlighted";
    EXPECT_EQ(luma[20 * kWidth + 10 + 11 * 24], kPaper);

    const std::vector<uint8_t> before = luma;
    // A cell is 24 x 48 pixels. Starting at column 977 it would end at 1001, and starting at row
    // 953 it would end at 1001 too, so nothing at all is drawn. Columns 976 and row 952 fit
    // exactly.
    text.drawText2YUV(luma.data(), "X", kWidth - 23, 0);  // one pixel too far
    text.drawText2YUV(luma.data(), "X", 0, kHeight - 47);
    EXPECT_EQ(luma, before);
    text.drawText2YUV(luma.data(), "X", kWidth - 24, kHeight - 48);
    EXPECT_NE(luma, before);

    text.setParams(2, true, 1, kInk, kPaper);  // mirrored
    // Mirroring counts columns from the right edge: the corner of a cell at x = 0 lands in column
    // 999.
    text.drawText2YUV(luma.data(), "|", 0, 500);
    EXPECT_EQ(luma[500 * kWidth + kWidth - 1], kPaper);

    text.setParams(1, false, 1, kInk, 0);  // up the picture, without a background
    std::vector<uint8_t> turned(kWidth * kHeight, 100);
    text.drawText2YUV(turned.data(), "ab", 0, 60);
    // Looks at 20 whole rows from top on. Ink in rows 60 to 79 and 40 to 59 but none in 20 to 39
    // shows that the second letter stands above the first and nothing follows it.
    const auto hasInk = [&](int top) {
        return std::any_of(&turned[top * kWidth], &turned[(top + 20) * kWidth], [](uint8_t y) { return y == kInk; });
    };
    EXPECT_TRUE(hasInk(60));
    EXPECT_TRUE(hasInk(40));
    EXPECT_FALSE(hasInk(20));
}

class CaptureTexts : public testing::Test {
protected:
    // The ratio must be the one the drawing code picks for a picture of this size, because lines()
    // reads cells of 72 x 144 pixels with it.
    static constexpr int kWidth = 4000, kHeight = 3000, kRatio = 3;

    CaptureTexts() {
        data.captureSequenceId = 77;
        data.pParamsHolder = &params;
        VYNMemTrace::HardwareBuff::allocate(kWidth, kHeight, 17, &data.vynInputBuff[0].imageBuffer, kLockReadWrite,
                                            __FILE_NAME__, __LINE__);
        data.frameNum = 1;
        params.set("shutter_button_click_time", 1'700'000'000'000);
    }
    // data only borrows params, which is a member of this fixture, so the pointer is taken away
    // before the destructor of data runs.
    ~CaptureTexts() override { data.pParamsHolder = nullptr; }

    // Reads text lines from where the drawing code puts them: 5% into the stride and the
    // scanlines, not into the visible size. With a stride of 4032 and 3008 rows that is (201,
    // 150), and each further line is 48 * 3 = 144 rows lower. The lock lasts until the texts are
    // complete.
    std::vector<std::string> lines(int count, int length) {
        const PlaneLock lock(data.vynInputBuff[0].imageBuffer, kLockRead);
        const VynBufferPlane& luma = lock.planes.planes[0];
        std::vector<std::string> texts;
        for (int i = 0; i < count; ++i)
            texts.push_back(readLine(luma.data, luma.rowStride, int(luma.rowStride * 0.05f),
                                     int(luma.scanline * 0.05f) + i * 48 * kRatio, kRatio, length));
        return texts;
    }

    VYNParamsHolderImpl params;
    PictralData data;
};

TEST_F(CaptureTexts, ListTheTimesOfItsAlgorithms) {
    CaptureTimes::setHalTime(77, {0, 80});
    // The total expected below is the sum of the three: 120 + 15 + 4 = 139ms.
    KV times{{"cb_timer_HDR", "120"}, {"cb_timer_pre_hdr", "15"}, {"cb_timer_proc_queue_wait", "4"}};
    int counter = 0;
    VYNDrawAlgoText::drawCaptureAlogInfos(&data, nullptr, times, counter);
    const auto texts = lines(7, 21);
    EXPECT_THAT(texts[1], HasSubstr("HAL Time:"));
    EXPECT_THAT(texts[1], HasSubstr("80ms"));
    EXPECT_THAT(texts[3], HasSubstr("  Total Time:  139ms"));
    EXPECT_THAT(texts[5], HasSubstr("    HDR:       120ms"));
}

TEST_F(CaptureTexts, ChartWhatRanOnWhichThread) {
    params.set("key_all_algos_proc_time", 600);
    // The steps arrive in reverse, yet the text lists them by start and counts from the earliest,
    // 1000: frame0 is [0,30], frame1 starts at 35 and HDR_P is [40,240]. The first number groups
    // them: both frames share 100 and one line, HDR_P has its own.
    CaptureTimes::append(77, {"HDR_P", 200, 200, 1040, 1240});
    CaptureTimes::append(77, {"frame1", 100, 25, 1035, 1060});
    CaptureTimes::append(77, {"frame0", 100, 30, 1000, 1030});
    VYNDrawAlgoText::drawCaptureAlogInfosV2(&data, nullptr);
    const auto texts = lines(12, 44);
    EXPECT_THAT(texts, Contains(HasSubstr("TotalTime: 600")));
    EXPECT_THAT(texts, Contains(HasSubstr("0*frame0:30ms[0,30],1*frame1:25ms[35")));
    EXPECT_THAT(texts, Contains(HasSubstr("0*HDR_P:200ms[40,240]")));
    // A column is ten milliseconds. The frames end at 60, so E stands six columns after the
    // bracket; HDR_P starts at 40, so its bracket is four columns further right.
    EXPECT_THAT(texts, Contains(HasSubstr("      [  | |E ")));
    EXPECT_THAT(texts, Contains(HasSubstr("          [                 0]E")));
    EXPECT_FALSE(CaptureTimes::has(77));
    // Drawing removes the times and remembers the capture, so a late step can't start a second
    // chart. forgetAll clears that memory as well, which lets the same id be used again.
    CaptureTimes::append(77, {"late", 100, 1, 1, 2});
    EXPECT_FALSE(CaptureTimes::has(77)) << "drawn already";
    CaptureTimes::forgetAll();
    CaptureTimes::append(77, {"frame0", 100, 1, 1, 2});
    EXPECT_TRUE(CaptureTimes::has(77)) << "a new manager's capture";
}

}  // namespace
