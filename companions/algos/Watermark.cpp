/*
 * Mixes watermark elements into a picture's planes in place. draw locks the first input buffer,
 * finds how the picture will be turned, and takes the descriptions in order, so later elements lie
 * over earlier ones. An Element turns its source into ink, a Place puts it in the shown picture,
 * and blend writes it. Places are reckoned as shown but rows are stored unturned, so Upright
 * converts both ways.
 */
#include "algos/Watermark.h"

#include "algos/Algorithms.h"
#include "algos/Images.h"

#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace algos {

namespace {

// Luma, two chroma channels, and how much they cover. The first three are multiplied by the last.
using Ink = std::array<float, 4>;

// An element in its own size.
class Element {
public:
    // Copies the source into mInks, so later calls don't touch the described addresses. A bad size
    // or a missing source leaves mInks empty.
    explicit Element(const slogan_info_t& info) : mWidth(info.sloganWidth), mHeight(info.sloganHeight) {
        if (info.refWidth <= 0 || mWidth <= 0 || mHeight <= 0) return;
        // The bitmap's address travels as a number among the reserved values. If both sources are
        // there, the planes win.
        const auto* bitmap = reinterpret_cast<const uint8_t*>(
            android::VYNParamsHolder::get<uintptr_t>(info.reserveValue, "waterwarkbmpobj"));
        const auto* planes = static_cast<const uint8_t*>(info.sloganAddr);
        if (!bitmap && !planes) return;
        mInks.resize(size_t(mWidth) * mHeight);
        for (int y = 0; y < mHeight; ++y)
            for (int x = 0; x < mWidth; ++x) {
                Ink& ink = mInks[size_t(y) * mWidth + x];
                ink = planes ? fromPlanes(planes, x, y) : fromBitmap(bitmap + 4 * (size_t(y) * mWidth + x));
            }
    }
    bool isEmpty() const { return mInks.empty(); }
    int width() const { return mWidth; }
    int height() const { return mHeight; }
    Ink at(float x, float y) const;  // between the pixels; nothing outside

private:
    // Luma, pairs of chroma, and the cover, all as wide as the element.
    Ink fromPlanes(const uint8_t* planes, int x, int y) const {
        // Two rows share a row of chroma, two columns a pair. In an element 4 wide and 2 high,
        // pixel (3, 1) has luma at 7, its pair at 10 and 11, and its cover at 12 + 7 = 19.
        const size_t size = size_t(mWidth) * mHeight, pair = size + size_t(y / 2) * mWidth + x / 2 * 2;
        const float cover = planes[size * 3 / 2 + size_t(y) * mWidth + x] / 255.f;
        return {planes[size_t(y) * mWidth + x] * cover, planes[pair] * cover, planes[pair + 1] * cover, cover};
    }
    // Red, green, blue, already multiplied, and the cover.
    static Ink fromBitmap(const uint8_t* pixel) {
        const float red = pixel[0], green = pixel[1], blue = pixel[2], cover = pixel[3] / 255.f;
        const float luma = 0.299f * red + 0.587f * green + 0.114f * blue;
        // The red difference comes before the blue one, matching planes 1 and 2 in blend. The
        // offset of 128 is scaled by the cover because the colours already are.
        return {luma, 0.713f * (red - luma) + 128 * cover, 0.564f * (blue - luma) + 128 * cover, cover};
    }
    Ink pixel(int x, int y) const {
        return x < 0 || y < 0 || x >= mWidth || y >= mHeight ? Ink{} : mInks[size_t(y) * mWidth + x];
    }

    const int mWidth, mHeight;
    std::vector<Ink> mInks;
};

Ink Element::at(float x, float y) const {
    // Pixel centres lie at halves: x = 2 gives left 1 and fx 0.5, midway between columns 1 and 2.
    // Neighbours outside have no cover, so borders fade out.
    const float left = std::floor(x - 0.5f), top = std::floor(y - 0.5f);
    const float fx = x - 0.5f - left, fy = y - 0.5f - top;
    const int column = static_cast<int>(left), row = static_cast<int>(top);
    const Ink a = pixel(column, row), b = pixel(column + 1, row), c = pixel(column, row + 1);
    const Ink d = pixel(column + 1, row + 1);
    Ink ink;
    for (size_t i = 0; i < ink.size(); ++i)
        ink[i] = (a[i] * (1 - fx) + b[i] * fx) * (1 - fy) + (c[i] * (1 - fx) + d[i] * fx) * fy;
    return ink;
}

// The picture as it will be shown: turned clockwise by the JPEG's orientation.
struct Upright {
    float width, height;  // of the picture that is stored
    int turn;             // quarters

    float shownWidth() const { return turn % 2 ? height : width; }
    float shownHeight() const { return turn % 2 ? width : height; }
    std::pair<float, float> shown(float x, float y) const {
        switch (turn) {
            case 1:
                return {height - y, x};
            case 2:
                return {width - x, height - y};
            case 3:
                return {y, width - x};
            default:
                return {x, y};
        }
    }
    std::pair<float, float> stored(float x, float y) const {
        // Turning on by the quarters left to a full circle undoes the turn. At 4000 by 3000 and
        // turn 1, stored (0, 0) is shown at (3000, 0); turn 3 on 3000 by 4000 brings it back.
        return Upright{shownWidth(), shownHeight(), (4 - turn) % 4}.shown(x, y);
    }
};

// Where an element lies in the shown picture: its borders count from the lower left corner.
struct Place {
    float left, top, scale;  // of the element's pixels
};

void blend(const Element& element, const Place& place, const Upright& upright, const Picture& picture) {
    const auto [x0, y0] = upright.stored(place.left, place.top);
    const auto [x1, y1] =
        upright.stored(place.left + element.width() * place.scale, place.top + element.height() * place.scale);
    for (int i = 0; i < picture.count; ++i) {
        const Plane& plane = picture.planes[i];
        // Ink counts to 255, so a plane whose top is 1023 needs a unit of 4.
        const float size = i == 0 ? 1 : 2, unit = (plane.top() + 1) / 256;
        const auto inside = [size](float a, int limit) {
            return static_cast<int>(std::clamp(a / size, 0.f, static_cast<float>(limit)));
        };
        // The cast cuts fractions off, so the far side needs room: in chroma an edge at 101 gives
        // 103 / 2 = 51, and column 50 is still drawn. An element beyond the picture gets an empty
        // range.
        const int left = inside(std::min(x0, x1) - 1, plane.width), right = inside(std::max(x0, x1) + 2, plane.width);
        const int top = inside(std::min(y0, y1) - 1, plane.height), bottom = inside(std::max(y0, y1) + 2, plane.height);
        std::vector<float> row(plane.width);
        for (int y = top; y < bottom; ++y) {
            // storeRow takes no range, so the columns beside the element must be loaded too.
            loadRow(plane, y, 0, plane.width, row.data());
            for (int x = left; x < right; ++x) {
                const auto [shownX, shownY] = upright.shown((x + 0.5f) * size, (y + 0.5f) * size);
                const Ink ink = element.at((shownX - place.left) / place.scale, (shownY - place.top) / place.scale);
                row[x] = row[x] * (1 - ink[3]) + ink[i] * unit;
            }
            storeRow(plane, y, row.data());
        }
    }
}

int border(const slogan_info_t& info, const char* key) {
    return android::VYNParamsHolder::get<int>(info.reserveValue, key);
}

}  // namespace

int draw(PictralData& record) {
    const Image image(record.vynInputBuff[0].imageBuffer, kLockReadWrite);
    if (!image) return NO_PICTURE;
    const int orientation =
        android::VYNMetadata::getValue<int32_t>(record.logicMetadata[0], ANDROID_JPEG_ORIENTATION, 0);
    const Plane& luma = image.picture.planes[0];
    const Upright upright{static_cast<float>(luma.width), static_cast<float>(luma.height), orientation / 90 & 3};
    for (const slogan_info_t& info : record.sloganInfo.sloganInfos) {
        const Element element(info);
        if (element.isEmpty()) continue;
        // With a shown width of 3000 and a refWidth of 1000, a border of 20 becomes 60. A refWidth
        // of zero doesn't reach this division, since its element is empty.
        const float scale = upright.shownWidth() / static_cast<float>(info.refWidth);
        const float left = border(info, "watermark_border_x") * scale;
        const float bottom = upright.shownHeight() - border(info, "watermark_border_Y") * scale;
        blend(element, {left, bottom - element.height() * scale, scale}, upright, image.picture);
    }
    return DONE;
}

}  // namespace algos
