// Debug text on its way into a picture's luma plane.

#include "base/AutoTimeCalculater.h"
#include "model/PixelFormats.h"

#include <pictral/VynBuffer.h>

#include <algorithm>
#include <string>
#include <vector>

namespace android {
namespace {

constexpr uint8_t kWhite = 255;
constexpr int kScale = 2;

// The text is written as single bytes into luma, so formats with wider samples and those without
// chroma, such as raw ones, are refused.
bool canDraw(uint32_t format) {
    const PixelLayout& layout = pixelLayout(format);
    return layout.sampleBytes == 1 && layout.chroma != Chroma::None;
}

std::vector<std::string> wrapLines(const std::string& text) {
    constexpr size_t kLineLength = 60;
    // Starts with one empty line so that back() is valid from the first character on; the result
    // is never empty.
    std::vector<std::string> lines(1);
    for (const char character : text) {
        // A newline that follows exactly 60 characters meets both conditions but opens one line,
        // not two. A text of 61 characters gives lines of 60 and 1.
        if (character == '\n' || lines.back().size() == kLineLength) lines.emplace_back();
        if (character != '\n') lines.back() += character;
    }
    return lines;
}

void drawCentred(const VynBufferPlanes& image, const std::string& text) {
    constexpr int kStep = 46, kLeastLeft = 24;  // of characters and of lines
    const std::vector<std::string> lines = wrapLines(text);
    size_t longest = 0;
    for (const auto& line : lines) longest = std::max(longest, line.size());

    // Centres the longest line, and the others start at the same left edge. At a width of 4000, 20
    // characters start at 2000 - 460 = 1540; at 1920, 60 characters would start at 960 - 1380 =
    // -420 and are moved to 24. The casts keep that difference signed.
    const int left = std::max(static_cast<int>(image.width / 2) - static_cast<int>(longest) * kStep / 2, kLeastLeft);
    // The first line starts at half the height and the rest follow below it.
    int top = static_cast<int>(image.height / 2);
    for (const auto& line : lines) {
        AutoTimeCalculater::Print::printLine(line, kWhite, image.planes[0].data, left, top, image.planes[0].rowStride,
                                             image.height, kScale, kStep);
        top += kStep;
    }
}

// The user sees the picture turned; each kind of text has a column of its own.
void drawTurned(const VynBufferPlanes& image, const std::string& text, int mode) {
    // The mode picks the column in eighths of the width: at 4000, mode 1 starts at 500 and mode 5
    // at 2500. It is multiplied before the division so that little is lost to rounding.
    constexpr int kLineStep = 40, kCharStep = 18, kMirrored = 4;
    AutoTimeCalculater::Print::printDebugString(text.c_str(), kWhite, image.planes[0].data, image.width * mode / 8,
                                                image.height * 3 / 4, image.planes[0].rowStride, image.height, kScale,
                                                kLineStep, kCharStep, mode == kMirrored);
}

}  // namespace

void AutoTimeCalculater::printStringToYUV(void* buffer, const std::string& text, int mode) {
    constexpr int kCentred = 6;
    // Modes 1 to 5 are turned text and 6 is centred; with any other, the buffer is not even
    // locked.
    if (!buffer || text.empty() || mode < 1 || mode > kCentred) return;
    const PlaneLock lock(static_cast<AHardwareBuffer*>(buffer), kLockReadWrite);
    if (!lock || !canDraw(lock.planes.format)) return;
    if (mode == kCentred)
        drawCentred(lock.planes, text);
    else
        drawTurned(lock.planes, text, mode);
}

void AutoTimeCalculater::printDebugInfoToYUV(void* buffer, int mode) {
    constexpr int kCaptureTimes = 0, kPreviewTimes = 7;
    // Read once, so that both comparisons see the same value.
    const int shown = sDebugSwitch;
    if ((mode == kCaptureTimes && shown == 1) || (mode == kPreviewTimes && shown == 2))
        printStringToYUV(buffer, timesText(mode), 1);
}

}  // namespace android
