/*
 * Draws debug text into small 8-bit planes and examines the pixels. The text runs up the plane,
 * towards smaller y, and a new line moves sideways, so the helper type turns single characters
 * back before they are compared. It also keeps a margin on both sides of the plane that shows
 * writes outside it.
 */
#include "base/AutoTimeCalculater.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

// A plane between two guard areas, which nothing may touch.
struct Plane {
    static constexpr int kGuard = 4096;
    int width, height;
    std::vector<uint8_t> memory;

    // Everything starts as 7, so a pixel counts as drawn when it differs from 7. With a width of
    // 100, each guard covers about 40 rows.
    Plane(int w, int h) : width(w), height(h), memory(w * h + 2 * kGuard, 7) {}
    uint8_t at(int x, int y) const { return memory[kGuard + y * width + x]; }

    // The default steps leave a gap around the cells, which are 16 wide and 8 high at scale 1.
    // cells() relies on that gap, as touching cells would merge into one corner.
    const char* print(const char* text, int x, int y, int scale = 1, int lineStep = 20, int charStep = 9,
                      bool mirror = false) {
        return AutoTimeCalculater::Print::printDebugString(text, 255, memory.data() + kGuard, x, y, width, height,
                                                           scale, lineStep, charStep, mirror);
    }
    bool guardsIntact() const {
        const auto intact = [](uint8_t value) { return value == 7; };
        return std::all_of(memory.begin(), memory.begin() + kGuard, intact) &&
               std::all_of(memory.end() - kGuard, memory.end(), intact);
    }
    std::vector<std::pair<int, int>> cells() const {  // corners of the drawn characters
        std::vector<std::pair<int, int>> found;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                if (at(x, y) != 7 && (!x || at(x - 1, y) == 7) && (!y || at(x, y - 1) == 7)) found.push_back({x, y});
        return found;
    }
    // The cell turned back to reading position, '#' where the font has a pixel.
    std::string upright(int x, int y, bool mirror) const {
        // Row 3, column 2 of the letter comes from pixel (x + 3, y + 5), or from (x + 12, y + 5)
        // when mirrored.
        std::string text;
        for (int row = 0; row < 16; ++row, text += '\n')
            for (int column = 0; column < 8; ++column)
                text += at(x + (mirror ? 15 - row : row), y + 7 - column) ? '.' : '#';
        return text;
    }
};

TEST(DebugText, RunsUpThePlaneAndIsReadableWhenTurned) {
    std::string letter;
    // The expected L: rows 1 to 12 hold the stem, rows 13 and 14 the foot, and the first and last
    // rows are blank.
    for (int row = 0; row < 16; ++row)
        letter += row == 0 || row == 15 ? "........\n" : row > 12 ? ".#####..\n" : ".#......\n";
    for (const bool mirror : {false, true}) {
        Plane plane(100, 60);
        const char* text = "LA\nL";
        EXPECT_EQ(*plane.print(text, 40, 45, 1, 20, 9, mirror), '\0');
        // The second line lies one line step of 20 from x = 40, to the left when mirrored.
        const int second = mirror ? 20 : 60;
        auto cells = plane.cells();
        std::sort(cells.begin(), cells.end());
        std::vector<std::pair<int, int>> expected = {{40, 36}, {40, 45}, {second, 45}};
        std::sort(expected.begin(), expected.end());
        EXPECT_EQ(cells, expected);
        EXPECT_EQ(plane.upright(40, 45, mirror), letter);
        EXPECT_EQ(plane.upright(second, 45, mirror), letter);
    }
}

TEST(DebugText, WrapsAfterSixtyCharactersAndStopsAtTheUpperEdge) {
    Plane tall(200, 700);
    // The last ten characters go to a second line at x = 20. The tenth of them stands 9 steps of 9
    // above y = 600, at 519.
    const std::string text(70, 'x');
    EXPECT_EQ(tall.print(text.c_str(), 0, 600), text.c_str() + 70);
    EXPECT_EQ(tall.upright(20, 600 - 9 * 9, false), tall.upright(0, 600, false));

    Plane low(200, 60);
    // The result points at the first character that was not drawn.
    EXPECT_EQ(low.print(text.c_str(), 0, 40), text.c_str() + 4) << "40, 31, 22, 13";
}

TEST(DebugText, WritesNothingOutsideThePlane) {
    for (const int scale : {1, 2, 5})
        for (const int x : {-50, -1, 0, 70, 79, 99, 100, 1000})
            for (const int y : {-50, 0, 10, 50, 51, 59, 60, 1000})
                for (const bool mirror : {false, true}) {
                    Plane plane(100, 60);
                    // Mixes printable characters with codes outside printable ASCII, at positions
                    // inside, across and beyond the edges.
                    plane.print("\x01 ~\x7f\xff mixed\ntext", x, y, scale, 20, 9, mirror);
                    plane.print("steps of nothing", x, y, scale, 0, 1, mirror);
                    ASSERT_TRUE(plane.guardsIntact()) << x << ' ' << y << ' ' << scale;
                }
}

}  // namespace
