#include "algos/Filters.h"

#include <algorithm>
#include <vector>

namespace algos {

namespace {

// An oval that ends softly: 1 inside, 0 at the edges of the face's rectangle.
float partAt(int x, int y, int width, int height) {
    const float fromX = 2 * (x + 0.5f) / width - 1, fromY = 2 * (y + 0.5f) / height - 1;
    return std::clamp(2.5f * (1 - fromX * fromX - fromY * fromY), 0.f, 1.f);
}

}  // namespace

// Works on a quarter of the size, where spots are small and pores are not seen, and takes over what changed there.
void smoothSkin(const Picture& picture, Face face) {
    constexpr int kLeastSide = 32, kAround = 3;
    constexpr float kSpots = 5, kStrength = 0.8f;  // steps of eight bits; part of the change that is taken over
    const int width = face.right - face.left, height = face.bottom - face.top;
    if (width < kLeastSide || height < kLeastSide) return;
    Plane skin = picture.planes[0];
    skin.data += face.top * skin.stride + face.left * (skin.kind == Plane::BYTES ? 1 : 2);
    skin.width = width;
    skin.height = height;

    const FloatImage half = halved(skin), quarter = halved(half.plane());
    const Plane plane = quarter.plane();
    const float spots = kSpots * (skin.top() + 1) / 256;
    const Cleaner cleaner(&plane, 1, spots * spots, kAround);
    FloatImage change(plane.width, plane.height), larger(half.width(), half.height());
    for (int y = 0; y < plane.height; ++y) {
        for (int x = 0; x < plane.width; x += Cleaner::kSpan) {
            float* const out = change.row(y) + x;
            cleaner.clean(y, x, std::min(Cleaner::kSpan, plane.width - x), &out);
        }
        for (int x = 0; x < plane.width; ++x) change.row(y)[x] -= quarter.row(y)[x];
    }
    std::vector<float> mixed, row(width), added(width);
    for (int y = 0; y < larger.height(); ++y) doubleRow(change, y, larger.width(), mixed, larger.row(y));
    for (int y = 0; y < height; ++y) {
        loadRow(skin, y, 0, width, row.data());
        doubleRow(larger, y, width, mixed, added.data());
        for (int x = 0; x < width; ++x) row[x] += kStrength * partAt(x, y, width, height) * added[x];
        storeRow(skin, y, row.data());
    }
}

}  // namespace algos
