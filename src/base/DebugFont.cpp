/*
 * Draws debug text into an 8-bit plane from a glyph table, either turned a quarter or upright.
 * Both ways go through drawCharacter, which walks the 8 x 16 cell and asks the caller's function
 * where each font pixel lands; Plane::fill then paints a square of scale by scale pixels, clipped
 * to the plane.
 */
#include "base/AutoTimeCalculater.h"
#include "base/DebugFont.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr int kFontWidth = 8, kFontHeight = 16;
constexpr int kLineLength = 60;

bool isSet(unsigned char character, int column, int row) {
    // Other characters count as having no set pixels and so draw an empty cell. The unsigned type
    // keeps bytes above 127 from turning negative.
    if (character < 32 || character > 126) return false;
    // The glyph fills columns 1 to 5 and rows 1 to 14; the rest of the cell is margin.
    if (column < 1 || column > 5 || row < 1 || row > 14) return false;
    // Each table row serves two font rows: rows 1 and 2 read entry 0, rows 13 and 14 entry 6.
    // Column 1 is bit 4, column 5 bit 0.
    return kDebugGlyphs[character - 32][(row - 1) / 2] >> (5 - column) & 1;
}

struct Plane {
    uint8_t* pixels;
    int width, height;

    void fill(int x, int y, int size, uint8_t value) const {
        const int left = std::max(x, 0), right = std::min(x + size, width);
        // Without left < right, a block outside the plane would give memset a negative length,
        // which becomes a huge one.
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
            // Glyph pixels become 0 and the background takes the value, so the text stands dark on
            // a filled box.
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
    // With y at 100 and charStep 16, characters land at 100, 84, 68, 52, 36 and 20; at 4 the loop
    // ends and the result points to the rest.
    for (; *text && y > charStep; ++text) {
        if (*text != '\n') {
            // A character that does not fit is skipped but still takes its place.
            if (x >= 0 && x < width - lineStep && y >= 0 && y < height - charStep)
                drawCharacter({plane, width, height}, *text, value, scale, [&](int column, int row) {
                    // the text runs up the plane, its lines to the right or, mirrored, to the left
                    return std::pair(x + (mirror ? kFontHeight - 1 - row : row) * scale,
                                     y + (kFontWidth - 1 - column) * scale);
                });
            y -= charStep;
            // A line break right after the 60th character moves on once more and leaves an empty
            // line.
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
