/*
 * Computes a test scene from formulas, without reading any file. drawScene() asks sceneAt() for
 * the colour at the centre of each pixel, in coordinates from 0 to 1, so the layout is the same at
 * every size. sceneAt() finds the part that covers the point and calls its function with
 * coordinates within that part; where there is none, the sky shows. No function keeps any state,
 * which lets the rows be drawn in parallel. The proportions assume a picture of 4:3.
 */
#include "Picture.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string_view>

namespace {

// In the units of a JPEG, where 255 is white, but values may go beyond that.
struct Colour {
    float red, green, blue;
};
constexpr Colour kInk{25, 25, 30}, kPaper{235, 233, 225};

Colour mix(const Colour& a, const Colour& b, float part) {
    return {std::lerp(a.red, b.red, part), std::lerp(a.green, b.green, part), std::lerp(a.blue, b.blue, part)};
}

// Letters of five columns, the top row in the lowest bit.
constexpr uint8_t kLetters[26][5] = {
    {0x7E, 0x11, 0x11, 0x11, 0x7E}, {0x7F, 0x49, 0x49, 0x49, 0x36}, {0x3E, 0x41, 0x41, 0x41, 0x22},
    {0x7F, 0x41, 0x41, 0x41, 0x3E}, {0x7F, 0x49, 0x49, 0x49, 0x41}, {0x7F, 0x09, 0x09, 0x09, 0x01},
    {0x3E, 0x41, 0x49, 0x49, 0x3A}, {0x7F, 0x08, 0x08, 0x08, 0x7F}, {0x41, 0x41, 0x7F, 0x41, 0x41},
    {0x20, 0x40, 0x40, 0x40, 0x3F}, {0x7F, 0x08, 0x14, 0x22, 0x41}, {0x7F, 0x40, 0x40, 0x40, 0x40},
    {0x7F, 0x02, 0x04, 0x02, 0x7F}, {0x7F, 0x04, 0x08, 0x10, 0x7F}, {0x3E, 0x41, 0x41, 0x41, 0x3E},
    {0x7F, 0x09, 0x09, 0x09, 0x06}, {0x3E, 0x41, 0x51, 0x21, 0x5E}, {0x7F, 0x09, 0x19, 0x29, 0x46},
    {0x46, 0x49, 0x49, 0x49, 0x31}, {0x01, 0x01, 0x7F, 0x01, 0x01}, {0x3F, 0x40, 0x40, 0x40, 0x3F},
    {0x1F, 0x20, 0x40, 0x20, 0x1F}, {0x7F, 0x20, 0x10, 0x20, 0x7F}, {0x63, 0x14, 0x08, 0x14, 0x63},
    {0x03, 0x04, 0x78, 0x04, 0x03}, {0x61, 0x51, 0x49, 0x45, 0x43}};

// Tells whether a point, measured in dots from the top left of the text, lies on a letter. Each
// letter takes six columns, the sixth being the gap: column 8 is the third column of the second
// letter. The text may hold only capitals and spaces, as the table starts at A.
bool isInk(std::string_view text, float column, float row) {
    // Negative values must go first, since converting them to size_t below is undefined.
    if (column < 0 || row < 0 || row >= 7) return false;
    const size_t place = static_cast<size_t>(column) / 6, within = static_cast<size_t>(column) % 6;
    if (place >= text.size() || text[place] == ' ' || within == 5) return false;
    return kLetters[text[place] - 'A'][within] >> static_cast<int>(row) & 1;
}

// The parts of the scene, each in coordinates of its own from 0 to 1.

Colour sky(float x, float y) {
    constexpr Colour kSun{480, 455, 400};  // four times the light of white paper
    const Colour above = mix({40, 80, 150}, {110, 150, 205}, x);
    // The factors 4 and 3 make up for the shape of the picture, so that the sun is round.
    const float fromSun = std::hypot(4 * (x - 0.47f), 3 * (y - 0.56f));
    // Full sun up to a radius of 0.16, then a halo that starts at half strength and fades
    // outwards: 0.1 further out it is 0.27.
    const float glow = fromSun < 0.16f ? 1 : 0.5f * std::exp(-6 * (fromSun - 0.16f));
    return mix(mix(above, {250, 205, 160}, y * y), kSun, glow);
}

// Its writing is brighter than paper, too: one exposure shows it or the rest of the scene.
Colour lamp(float x, float y) {
    constexpr Colour kGlass{470, 420, 330}, kWriting{320, 270, 170};
    constexpr std::string_view kText = "OPEN";
    // "OPEN" takes 23 columns, four letters of six less the last gap; with two dots of margin on
    // either side that makes 27. The height of 0.45 is about 12 dots, which leaves some 2.5 above
    // and below the seven rows.
    constexpr float kDot = 1 / 27.f, kHeight = 0.45f;  // of the lamp, with its width as the unit
    return isInk(kText, x / kDot - 2, (y * kHeight) / kDot - 2.5f) ? kWriting : kGlass;
}

Colour star(float x, float y) {
    const float angle = std::atan2(y - 0.5f, x - 0.5f), radius = std::hypot(x - 0.5f, y - 0.5f);
    // The spokes narrow towards the centre, so the innermost part is left as paper.
    if (radius > 0.48f || radius < 0.01f) return kPaper;
    // The sine is positive 72 times in a full turn, which gives 72 dark spokes.
    return std::sin(72 * angle) > 0 ? kInk : kPaper;
}

// They grow finer towards the edge, to three pixels from one ring to the next in a picture of twelve megapixels.
Colour rings(float x, float y) {
    constexpr float kEdge = 0.48f, kFinest = 3.f / 1080;
    const float radius = std::hypot(x - 0.5f, y - 0.5f);
    if (radius > kEdge) return kPaper;
    // The phase grows with the square of the radius, so the distance between rings shrinks as 1 /
    // radius and reaches kFinest at the edge. This part is 0.27 of the width, 1080 pixels of 4000:
    // three pixels a ring there, six at half the radius.
    return mix(kInk, kPaper, 0.5f + 0.5f * std::cos(std::numbers::pi_v<float> * radius * radius / (kEdge * kFinest)));
}

Colour page(float x, float y) {
    constexpr std::string_view kText = "THE QUICK BROWN FOX JUMPS OVER THE LAZY DOG";
    constexpr float kMargin = 0.05f, kHeight = 1.5f;  // of the page, with its width as the unit
    float top = kMargin;
    // Each line of text is a fifth smaller than the one before. The fourteen lines end at about
    // 1.48, just within the page's height of 1.5.
    for (float dot = 0.03f; dot > 0.0015f; dot *= 0.8f) {
        // How many letters of six dots fit between the margins: 6 on the second line, where a dot
        // is 0.024. More than the text has does no harm, as substr stops at its end.
        const auto fitting = static_cast<size_t>((1 - 2 * kMargin) / (6 * dot));
        if (isInk(kText.substr(0, fitting), (x - kMargin) / dot, (y * kHeight - top) / dot)) return kInk;
        // Seven rows for the letters and three for the gap below them.
        top += 10 * dot;
    }
    return kPaper;
}

Colour patches(float x, float y) {
    constexpr Colour kColours[] = {{115, 82, 68},   {194, 150, 130}, {98, 122, 157}, {87, 108, 67},
                                   {133, 128, 177}, {103, 189, 170}, {214, 126, 44}, {193, 90, 99}};
    const int column = std::min(static_cast<int>(x * 8), 7);
    if (y > 0.5f) {
        // Eight greys from 20 to 230 in steps of 30.
        const float grey = 20 + 30.f * column;
        return {grey, grey, grey};
    }
    return kColours[column];
}

struct Part {
    float left, top, width, height;  // of the scene
    Colour (*colour)(float x, float y);
};

Colour sceneAt(float x, float y) {
    constexpr Part kParts[] = {
        {0.04f, 0.06f, 0.27f, 0.36f, star},    {0.36f, 0.06f, 0.27f, 0.36f, rings}, {0.68f, 0.06f, 0.28f, 0.56f, page},
        {0.04f, 0.70f, 0.92f, 0.24f, patches}, {0.06f, 0.48f, 0.23f, 0.138f, lamp},
    };
    for (const Part& part : kParts) {
        const float inX = (x - part.left) / part.width, inY = (y - part.top) / part.height;
        // The left and top edges belong to a part, the right and bottom ones do not, so its
        // function gets values from 0 to just below 1.
        if (inX < 0 || inX >= 1 || inY < 0 || inY >= 1) continue;
        return part.colour(inX, inY);
    }
    return sky(x, y);
}

}  // namespace

Picture drawScene(int width, int height) {
    Picture scene(width, height);
    // Rows run on several threads at once; each call writes only the samples of its own row.
    forEachRow(height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const Colour colour = sceneAt((x + 0.5f) / width, (y + 0.5f) / height);
            uint16_t* pixel = scene.at(x, y);
            // The brightest value, 480, becomes 30720, well within 16 bits.
            pixel[0] = static_cast<uint16_t>(Picture::kUnit * colour.red);
            pixel[1] = static_cast<uint16_t>(Picture::kUnit * colour.green);
            pixel[2] = static_cast<uint16_t>(Picture::kUnit * colour.blue);
        }
    });
    return scene;
}
