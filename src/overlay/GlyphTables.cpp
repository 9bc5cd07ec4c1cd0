#include "overlay/GlyphTables.h"

#include "base/DebugFont.h"

namespace android {
namespace {

constexpr int kColumns = 5, kRows = 7;

// The small font enlarged to a cell, with a margin all around.
constexpr bool isInk(int character, int x, int y, int width, int height) {
    const int scaleX = (width - 2) / kColumns, scaleY = (height - 2) / kRows;
    const int left = (width - scaleX * kColumns) / 2, top = (height - scaleY * kRows) / 2;
    if (x < left || y < top) return false;
    const int column = (x - left) / scaleX, row = (y - top) / scaleY;
    return column < kColumns && row < kRows && (kDebugGlyphs[character][row] >> (kColumns - 1 - column) & 1);
}

template <int width, int height>
constexpr GlyphTable<width, height> makeTable(bool isTurned) {
    GlyphTable<width, height> table{};
    size_t bit = 0;
    for (int character = 0; character < 95; ++character)
        for (int i = 0; i < width * height; ++i, ++bit) {
            const int x = isTurned ? width - 1 - i / height : i % width, y = isTurned ? i % height : i / width;
            if (isInk(character, x, y, width, height)) table[bit / 8] |= 1 << bit % 8;
        }
    return table;
}

}  // namespace

constexpr GlyphTable<24, 48> ASCII_24x48Hori = makeTable<24, 48>(false);
constexpr GlyphTable<24, 40> ASCII_24x40Hori = makeTable<24, 40>(false);
constexpr GlyphTable<12, 24> ASCII_12x24Hori = makeTable<12, 24>(false);
constexpr GlyphTable<12, 24> ASCII_12x24 = makeTable<12, 24>(true);
constexpr GlyphTable<20, 40> ASCII_20x40 = makeTable<20, 40>(true);

}  // namespace android
