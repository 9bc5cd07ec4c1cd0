/*
 * Moves image rows between stored samples and floats, resizes float images by two, and shares work
 * among threads. Filters read with loadRow, which takes any kind of plane and any position,
 * compute in floats, and write back with storeRow. Resizing builds on the same row reader, so
 * borders need no special cases there.
 */
#include "algos/Plane.h"

#include <pictral/Strips.h>

#include <algorithm>
#include <atomic>
#include <thread>

namespace algos {

namespace {

template <class T, int STEP>
void load(const T* in, int count, float* out) {
    for (int i = 0; i < count; ++i) out[i] = in[i * STEP];
}

template <class T, int STEP>
void store(const float* in, int count, float top, T* out) {
    for (int i = 0; i < count; ++i) {
        // Adding a half and cutting off rounds to the nearest: 12.4 becomes 12.9 and is stored as
        // 12, 254.6 becomes 255. A NaN fails the comparison with 0 and is stored as 0, so it never
        // reaches the cast to int.
        const float rounded = in[i] + 0.5f;
        const float atLeast = rounded > 0 ? rounded : 0;
        out[i * STEP] = static_cast<T>(static_cast<int>(atLeast < top ? atLeast : top));
    }
}

void loadInside(const Plane& plane, int y, int x, int count, float* out) {
    switch (plane.kind) {
        case Plane::BYTES: {
            // x counts pixels, so it is multiplied by the step to get past the samples of the
            // other channel.
            const uint8_t* in = plane.row<uint8_t>(y) + x * plane.step;
            return plane.step == 1 ? load<uint8_t, 1>(in, count, out) : load<uint8_t, 2>(in, count, out);
        }
        case Plane::WORDS: {
            const uint16_t* in = plane.row<uint16_t>(y) + x * plane.step;
            return plane.step == 1 ? load<uint16_t, 1>(in, count, out) : load<uint16_t, 2>(in, count, out);
        }
        case Plane::FLOATS:
            std::copy_n(plane.row<float>(y) + x, count, out);
    }
}

}  // namespace

void loadRow(const Plane& plane, int y, int x, int count, float* out) {
    // The plane needs at least one row and one column, or the clamp has no valid range.
    y = std::clamp(y, 0, plane.height - 1);
    const int before = std::clamp(-x, 0, count);
    // For a width of 10, x = -2 and count = 14, before is 2, inside is 10, and the last 2 places
    // repeat pixel 9. If x lies past the right edge, inside is 0 and the whole row is the edge.
    const int inside = std::clamp(plane.width - x, before, count) - before;
    if (inside > 0) loadInside(plane, y, x + before, inside, out + before);
    if (inside == count) return;
    float edge;
    if (before > 0) {
        loadInside(plane, y, 0, 1, &edge);
        std::fill_n(out, before, edge);
    }
    if (before + inside < count) {
        loadInside(plane, y, plane.width - 1, 1, &edge);
        std::fill(out + before + inside, out + count, edge);
    }
}

// Writes a full row from column 0 without clamping y. The plane must hold bytes or words, as every
// other kind is taken for words.
void storeRow(const Plane& plane, int y, const float* in) {
    const int count = plane.width;
    const float top = plane.top();
    if (plane.kind == Plane::BYTES) {
        auto* out = plane.row<uint8_t>(y);
        plane.step == 1 ? store<uint8_t, 1>(in, count, top, out) : store<uint8_t, 2>(in, count, top, out);
    } else {
        auto* out = plane.row<uint16_t>(y);
        plane.step == 1 ? store<uint16_t, 1>(in, count, top, out) : store<uint16_t, 2>(in, count, top, out);
    }
}

FloatImage::FloatImage(const Plane& source, int margin)
    : FloatImage(source.width + 2 * margin, source.height + 2 * margin) {
    // Pixel (x, y) of the source ends up at (x + margin, y + margin).
    for (int y = 0; y < mHeight; ++y) loadRow(source, y - margin, -margin, mWidth, row(y));
}

// The view points into mSamples, so it serves only while this image lives and keeps its storage.
Plane FloatImage::plane() const {
    return {reinterpret_cast<uint8_t*>(const_cast<float*>(mSamples.data())),
            mWidth,
            mHeight,
            static_cast<ptrdiff_t>(mWidth * sizeof(float)),
            1,
            Plane::FLOATS};
}

// Weighs four rows and four columns by 1, 3, 3, 1. The weights add up to 64, which the factor 1/64
// takes out in one go: a flat 100 gives 12.5 in mixed and 100 in the end.
void halve(const Plane& image, FloatImage& half, int begin, int end) {
    const int width = half.width();
    std::vector<float> rows[4], mixed(2 * width + 2);
    for (auto& row : rows) row.resize(mixed.size());
    for (int y = begin; y < end; ++y) {
        for (int i = 0; i < 4; ++i) {
            // The last two rows of one step are the first two of the next, so only two are loaded.
            // The first row of a part loads all four, which keeps parts independent of each other.
            if (y > begin && i < 2)
                rows[i].swap(rows[i + 2]);
            else
                loadRow(image, 2 * y - 1 + i, -1, static_cast<int>(mixed.size()), rows[i].data());
        }
        for (size_t i = 0; i < mixed.size(); ++i)
            mixed[i] = (rows[0][i] + rows[3][i] + 3 * (rows[1][i] + rows[2][i])) * (1 / 64.f);
        float* out = half.row(y);
        for (int x = 0; x < width; ++x)
            out[x] = mixed[2 * x] + mixed[2 * x + 3] + 3 * (mixed[2 * x + 1] + mixed[2 * x + 2]);
    }
}

FloatImage halved(const Plane& image) {
    FloatImage half(std::max(1, image.width / 2), std::max(1, image.height / 2));
    halve(image, half, 0, half.height());
    return half;
}

void doubleRow(const FloatImage& half, int y, int width, std::vector<float>& mixed, float* out) {
    // Row 5 takes three quarters of small row 2 and a quarter of row 3; row 4 takes row 2 and row
    // 1.
    const int near = std::min(y / 2, half.height() - 1);
    const int far = std::clamp(y % 2 ? near + 1 : near - 1, 0, half.height() - 1);
    const float *a = half.row(near), *b = half.row(far);
    const int columns = half.width();
    // One more column on either side repeats the edge, so the neighbour looked up below exists for
    // every x.
    mixed.resize(columns + 2);
    for (int x = 0; x < columns; ++x) mixed[x + 1] = 0.75f * a[x] + 0.25f * b[x];
    mixed[0] = mixed[1];
    mixed[columns + 1] = mixed[columns];
    for (int x = 0; x < width; ++x) {
        const int middle = std::min(x / 2, columns - 1) + 1;
        out[x] = 0.75f * mixed[middle] + 0.25f * mixed[x % 2 ? middle + 1 : middle - 1];
    }
}

// With 40 things, 16 at a time, the parts are 0 to 16, 16 to 32 and 32 to 40. A part once begun is
// finished. Since stop is also asked when no part is left, the result can be false though all the
// work was done.
bool inParts(int count, int atOnce, const Stop& stop, const std::function<void(int begin, int end)>& work) {
    std::atomic<int> next{0};
    std::atomic<bool> stopped{false};
    const int parts = (count + atOnce - 1) / atOnce;
    onThreads(std::min<int>(parts, std::thread::hardware_concurrency()), [&] {
        try {
            while (!stopped) {
                if (stop()) stopped = true;
                const int begin = stopped ? count : next.fetch_add(atOnce);
                if (begin >= count) return;
                work(begin, std::min(begin + atOnce, count));
            }
        } catch (...) {
            // Keeps the other threads from taking further parts before the exception goes on.
            stopped = true;
            throw;
        }
    });
    return !stopped;
}

}  // namespace algos
