/*
 * Builds the glyph bitmaps of the overlays at compile time by enlarging one 5 by 7 debug font to
 * several cell sizes, upright or turned.
 */
#include "overlay/GlyphTables.h"

#include "base/DebugFont.h"

namespace android {
namespace {

constexpr int kColumns = 5, kRows = 7;

// The small font enlarged to a cell, with a margin all around.
template <int width, int height>
constexpr GlyphTable<width, height> makeTable(bool isTurned) {
    // Whole-number scales keep dots equally large, and the rest becomes margin. A 24x48 cell has
    // scales 22 / 5 = 4 and 46 / 7 = 6, so its 20x42 glyph starts at column 2 and row 3.
    constexpr int scaleX = (width - 2) / kColumns, scaleY = (height - 2) / kRows;
    constexpr int left = (width - scaleX * kColumns) / 2, top = (height - scaleY * kRows) / 2;
    GlyphTable<width, height> table{};
    for (int dot = 0; dot < 95 * kRows * kColumns; ++dot) {
        const int column = dot % kColumns, row = dot / kColumns % kRows, character = dot / kColumns / kRows;
        // The leftmost column is the highest of the five bits.
        if (!(kDebugGlyphs[character][row] >> (kColumns - 1 - column) & 1)) continue;
        for (int i = 0; i < scaleX * scaleY; ++i) {
            const int x = left + column * scaleX + i % scaleX, y = top + row * scaleY + i / scaleX;
            // Turned cells store column width - 1 first, with height bits for each column.
            const int bit = character * width * height + (isTurned ? (width - 1 - x) * height + y : y * width + x);
            table[bit / 8] |= 1 << bit % 8;
        }
    }
    return table;
}

}  // namespace

// The extern declarations in the header give these constants external linkage; without them
// constexpr would keep them local.
constexpr GlyphTable<24, 48> ASCII_24x48Hori = makeTable<24, 48>(false);
constexpr GlyphTable<24, 40> ASCII_24x40Hori = makeTable<24, 40>(false);
constexpr GlyphTable<12, 24> ASCII_12x24Hori = makeTable<12, 24>(false);
constexpr GlyphTable<12, 24> ASCII_12x24 = makeTable<12, 24>(true);
constexpr GlyphTable<20, 40> ASCII_20x40 = makeTable<20, 40>(true);

}  // namespace android
