#include "base/AutoTimeCalculater.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr int kFontWidth = 8, kFontHeight = 16;
constexpr int kLineLength = 60;

// Characters 32 to 126, each seven rows of five pixels (bit 4 is the left one). In the cell every row stands twice,
// with a margin around them.
// clang-format off
constexpr uint8_t kGlyphs[][7] = {
    {0, 0, 0, 0, 0, 0, 0}, {4, 4, 4, 4, 4, 0, 4}, {10, 10, 10, 0, 0, 0, 0}, {10, 10, 31, 10, 31, 10, 10},
    {4, 15, 20, 14, 5, 30, 4}, {25, 25, 2, 4, 8, 19, 19}, {12, 18, 20, 8, 21, 18, 13}, {4, 4, 0, 0, 0, 0, 0},
    {2, 4, 8, 8, 8, 4, 2}, {8, 4, 2, 2, 2, 4, 8}, {0, 21, 14, 31, 14, 21, 0}, {0, 4, 4, 31, 4, 4, 0},
    {0, 0, 0, 0, 12, 4, 8}, {0, 0, 0, 31, 0, 0, 0}, {0, 0, 0, 0, 0, 12, 12}, {1, 1, 2, 4, 8, 16, 16},
    {14, 17, 19, 21, 25, 17, 14}, {4, 12, 4, 4, 4, 4, 14}, {14, 17, 1, 2, 4, 8, 31}, {31, 1, 2, 6, 1, 17, 14},
    {2, 6, 10, 18, 31, 2, 2}, {31, 16, 30, 1, 1, 17, 14}, {6, 8, 16, 30, 17, 17, 14}, {31, 1, 2, 4, 4, 4, 4},
    {14, 17, 17, 14, 17, 17, 14}, {14, 17, 17, 15, 1, 2, 12}, {0, 12, 12, 0, 12, 12, 0}, {0, 12, 12, 0, 12, 4, 8},
    {2, 4, 8, 16, 8, 4, 2}, {0, 0, 31, 0, 31, 0, 0}, {8, 4, 2, 1, 2, 4, 8}, {14, 17, 1, 2, 4, 0, 4},
    {14, 17, 23, 21, 23, 16, 14}, {14, 17, 17, 31, 17, 17, 17}, {30, 17, 17, 30, 17, 17, 30},
    {14, 17, 16, 16, 16, 17, 14}, {30, 17, 17, 17, 17, 17, 30}, {31, 16, 16, 30, 16, 16, 31},
    {31, 16, 16, 30, 16, 16, 16}, {14, 17, 16, 23, 17, 17, 15}, {17, 17, 17, 31, 17, 17, 17}, {14, 4, 4, 4, 4, 4, 14},
    {7, 2, 2, 2, 2, 18, 12}, {17, 18, 20, 24, 20, 18, 17}, {16, 16, 16, 16, 16, 16, 31}, {17, 27, 21, 21, 17, 17, 17},
    {17, 25, 21, 19, 17, 17, 17}, {14, 17, 17, 17, 17, 17, 14}, {30, 17, 17, 30, 16, 16, 16},
    {14, 17, 17, 17, 21, 18, 13}, {30, 17, 17, 30, 20, 18, 17}, {15, 16, 16, 14, 1, 1, 30}, {31, 4, 4, 4, 4, 4, 4},
    {17, 17, 17, 17, 17, 17, 14}, {17, 17, 17, 17, 17, 10, 4}, {17, 17, 17, 21, 21, 27, 17},
    {17, 17, 10, 4, 10, 17, 17}, {17, 17, 10, 4, 4, 4, 4}, {31, 1, 2, 4, 8, 16, 31}, {14, 8, 8, 8, 8, 8, 14},
    {16, 16, 8, 4, 2, 1, 1}, {14, 2, 2, 2, 2, 2, 14}, {4, 10, 17, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0, 31},
    {8, 4, 0, 0, 0, 0, 0}, {0, 0, 14, 1, 15, 17, 15}, {16, 16, 30, 17, 17, 17, 30}, {0, 0, 14, 17, 16, 17, 14},
    {1, 1, 15, 17, 17, 17, 15}, {0, 0, 14, 17, 31, 16, 14}, {6, 8, 8, 30, 8, 8, 8}, {0, 0, 15, 17, 15, 1, 14},
    {16, 16, 22, 25, 17, 17, 17}, {4, 0, 12, 4, 4, 4, 14}, {2, 0, 6, 2, 2, 18, 12}, {16, 16, 18, 20, 24, 20, 18},
    {12, 4, 4, 4, 4, 4, 14}, {0, 0, 26, 21, 21, 21, 17}, {0, 0, 22, 25, 17, 17, 17}, {0, 0, 14, 17, 17, 17, 14},
    {0, 0, 30, 17, 30, 16, 16}, {0, 0, 15, 17, 15, 1, 1}, {0, 0, 22, 25, 16, 16, 16}, {0, 0, 15, 16, 14, 1, 30},
    {8, 8, 30, 8, 8, 9, 6}, {0, 0, 17, 17, 17, 19, 13}, {0, 0, 17, 17, 17, 10, 4}, {0, 0, 17, 17, 21, 21, 10},
    {0, 0, 17, 10, 4, 10, 17}, {0, 0, 17, 17, 15, 1, 14}, {0, 0, 31, 2, 4, 8, 31}, {2, 4, 4, 8, 4, 4, 2},
    {4, 4, 4, 4, 4, 4, 4}, {8, 4, 4, 2, 4, 4, 8}, {0, 0, 9, 21, 18, 0, 0},
};
// clang-format on

bool isSet(unsigned char character, int column, int row) {
    if (character < 32 || character > 126) return false;
    if (column < 1 || column > 5 || row < 1 || row > 14) return false;
    return kGlyphs[character - 32][(row - 1) / 2] >> (5 - column) & 1;
}

struct Plane {
    uint8_t* pixels;
    int width, height;

    void fill(int x, int y, int size, uint8_t value) const {
        const int left = std::max(x, 0), right = std::min(x + size, width);
        for (int row = std::max(y, 0); row < std::min(y + size, height) && left < right; ++row)
            memset(pixels + static_cast<size_t>(row) * width + left, value, right - left);
    }
};

// Draws the character's cell; place gives the corner of the block that stands for a font pixel.
template <class Place>
void drawCharacter(const Plane& plane, unsigned char character, uint8_t value, int scale, Place place) {
    for (int row = 0; row < kFontHeight; ++row)
        for (int column = 0; column < kFontWidth; ++column) {
            const auto [x, y] = place(column, row);
            plane.fill(x, y, scale, isSet(character, column, row) ? 0 : value);
        }
}

}  // namespace

const char* AutoTimeCalculater::Print::printDebugString(const char* text, uint8_t value, uint8_t* plane, int x, int y,
                                                        int width, int height, int scale, int lineStep, int charStep,
                                                        bool mirror) {
    if (!text || !plane) return text;
    const int firstY = y;
    int inLine = 0;
    for (; *text && y > charStep; ++text) {
        if (*text != '\n') {
            if (x >= 0 && x < width - lineStep && y >= 0 && y < height - charStep)
                drawCharacter({plane, width, height}, *text, value, scale, [&](int column, int row) {
                    // the text runs up the plane, its lines to the right or, mirrored, to the left
                    return std::pair(x + (mirror ? kFontHeight - 1 - row : row) * scale,
                                     y + (kFontWidth - 1 - column) * scale);
                });
            y -= charStep;
            if (++inLine < kLineLength) continue;
        }
        x += mirror ? -lineStep : lineStep;
        y = firstY;
        inLine = 0;
    }
    return text;
}

void AutoTimeCalculater::Print::printLine(const std::string& line, uint8_t value, uint8_t* plane, int x, int y,
                                          int width, int height, int scale, int charStep) {
    for (const char character : line) {
        drawCharacter({plane, width, height}, character, value, scale,
                      [&](int column, int row) { return std::pair(x + column * scale, y + row * scale); });
        x += charStep;
    }
}

}  // namespace android
