#include "algos/Fuse.h"

#include "algos/Align.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace algos {

namespace {

constexpr int kRowsAtOnce = 32;

template <class F>
void forRows(int rows, F work) {
    inParts(rows, kRowsAtOnce, kToTheEnd, [&](int begin, int end) {
        for (int y = begin; y < end; ++y) work(y);
    });
}

FloatImage halvedInParts(const FloatImage& image) {
    FloatImage half(std::max(1, image.width() / 2), std::max(1, image.height() / 2));
    inParts(half.height(), kRowsAtOnce, kToTheEnd, [&](int begin, int end) { halve(image.plane(), half, begin, end); });
    return half;
}

// ---- exposures

constexpr int kShades = 256;

// How bright the base shows what another frame shows in a shade: both see the same scene, so as many pixels are darker.
class Tones {
public:
    Tones(const Plane& from, const Plane& base) {
        const auto seen = sums(from), wanted = sums(base);
        int shade = 0;
        for (int i = 0; i < kShades; ++i) {
            const float middle = ((i ? seen[i - 1] : 0) + seen[i]) / 2;
            while (shade < kShades - 1 && wanted[shade] < middle) ++shade;
            const float before = shade ? wanted[shade - 1] : 0, inShade = wanted[shade] - before;
            mTones[i] = (shade + (inShade > 0 ? std::clamp((middle - before) / inShade, 0.f, 1.f) : 0.5f) - 0.5f);
        }
        mUnit = (base.top() + 1) / kShades;
    }
    float operator()(float sample) const {
        const float place = std::clamp(sample / mUnit, 0.f, kShades - 1.001f);
        const int shade = static_cast<int>(place);
        return (mTones[shade] + (mTones[shade + 1] - mTones[shade]) * (place - shade)) * mUnit;
    }

private:
    static std::array<float, kShades> sums(const Plane& plane) {
        std::array<float, kShades> counts{};
        std::vector<float> row(plane.width);
        const float shades = kShades / (plane.top() + 1);
        constexpr int kEvery = 3;  // an odd number, since fine patterns often repeat after an even one
        for (int y = 0; y < plane.height; y += kEvery) {
            loadRow(plane, y, 0, plane.width, row.data());
            for (int x = 0; x < plane.width; x += kEvery) ++counts[static_cast<int>(row[x] * shades)];
        }
        float sum = 0;
        for (float& count : counts) count = sum += count;
        for (float& count : counts) count /= sum;
        return counts;
    }

    std::array<float, kShades> mTones;
    float mUnit;
};

// What a pixel of an exposure becomes in the picture, by the brightest of its colours. Up to the light parts of the
// scene that is what the usual exposure shows; there and above the light is pressed together until that of the darkest
// frame's white has room. Dark parts come out lighter when a frame shows them well.
class Development {
public:
    // Both ends of the bracket and this exposure, as multiples of the usual one.
    Development(float least, float most, float exposure, float top) : mSteps((kSteps - 1) / top) {
        const float brightest = signalOf(std::max(1.f, 1 / least)), lift = 0.25f * std::log2(std::max(1.f, most));
        // White may be any light above. When all frames are white the darkest one knows best.
        const float leastPart = 1e-6f * std::pow(exposure, -4.f);
        for (int i = 0; i < kSteps; ++i) {
            const float signal = std::max(i, 1) / (kSteps - 1.f), usual = signal / signalOf(exposure);
            const float shown = pressed(usual * (1 + lift * std::pow(std::max(0.f, 1 - usual), 4.f)), brightest);
            const float trust = std::clamp((0.95f - signal) / 0.1f, 0.f, 1.f);
            mTable[i] = {shown / signal, std::max(1.f, std::pow(usual / shown, 2.2f)), exposure * trust + leastPart};
        }
    }
    struct Pixel {
        float factor;  // of its samples
        float gain;    // how much brighter than in the picture it is in the scene, at least 1
        float part;    // in the mean of all exposures: the more light, the less noise
    };
    const Pixel& operator()(float brightest) const {
        return mTable[std::clamp(static_cast<int>(brightest * mSteps + 0.5f), 0, kSteps - 1)];
    }

private:
    static constexpr int kSteps = 1024;

    static float signalOf(float light) { return std::pow(light, 1 / 2.2f); }
    static float pressed(float signal, float brightest) {
        constexpr float kBegin = 0.65f, kRoom = 1 - kBegin;
        if (signal <= kBegin) return signal;
        const float above = (signal - kBegin) / kRoom, most = (brightest - kBegin) / kRoom;
        return std::min(1.f, kBegin + kRoom * above * (1 + above / (most * most)) / (1 + above));
    }

    std::array<Pixel, kSteps> mTable;
    const float mSteps;
};

struct Exposure {
    const Picture* picture;
    Development develop;
    Field fields[2];  // of luma and of chroma
    // In the size of the chroma: luma, how much brighter the brightest colour is, and 0 where the frame shows something
    // else than the base.
    FloatImage luma, colour, same;
};

void warpedRow(const Exposure& exposure, int plane, int y, float* out) {
    const Plane& from = exposure.picture->planes[plane];
    if (exposure.fields[0].rows())
        warpRow(from, exposure.fields[plane != 0], y, 0, from.width, out);
    else
        loadRow(from, y, 0, from.width, out);
}

FloatImage warpedLuma(const Exposure& exposure) {
    FloatImage image(exposure.picture->planes[0].width, exposure.picture->planes[0].height);
    forRows(image.height(), [&](int y) { warpedRow(exposure, 0, y, image.row(y)); });
    return image;
}

// Where the base sees well, too, both must show the same; else something moved there.
void compare(Exposure& exposure, const FloatImage& base, const Tones& tones, float top) {
    const FloatImage& own = exposure.luma;
    FloatImage unlike(own.width(), own.height());
    forRows(own.height(), [&](int y) {
        for (int x = 0; x < own.width(); ++x) {
            const float shade = base.row(y)[x] / top;
            const float isSeen = std::clamp(8 * std::min(shade - 0.06f, 0.94f - shade), 0.f, 1.f);
            unlike.row(y)[x] = isSeen * (tones(own.row(y)[x]) - base.row(y)[x]) / top;
        }
    });
    const FloatImage coarse = halvedInParts(halvedInParts(unlike));
    exposure.same = FloatImage(own.width(), own.height());
    forRows(own.height(), [&](int y) {
        const float* differences = coarse.row(std::min(y / 4, coarse.height() - 1));
        for (int x = 0; x < own.width(); ++x)
            exposure.same.row(y)[x] =
                std::clamp(2 - std::abs(differences[std::min(x / 4, coarse.width() - 1)]) / 0.04f, 0.f, 1.f);
    });
}

void findColours(Exposure& exposure, float neutral) {
    exposure.colour = FloatImage(exposure.luma.width(), exposure.luma.height());
    if (exposure.picture->count < 3) return;
    const Plane& chroma = exposure.picture->planes[1];
    forRows(std::min(chroma.height, exposure.colour.height()), [&](int y) {
        std::vector<float> red(chroma.width), blue(chroma.width);
        warpedRow(exposure, 1, y, red.data());
        warpedRow(exposure, 2, y, blue.data());
        for (int x = 0; x < std::min(chroma.width, exposure.colour.width()); ++x) {
            const float cr = red[x] - neutral, cb = blue[x] - neutral;
            exposure.colour.row(y)[x] = std::max({1.402f * cr, 1.772f * cb, -0.344f * cb - 0.714f * cr});
        }
    });
}

FloatImage mapped(const Plane& plane, const Tones& tones) {
    FloatImage image(plane);
    forRows(plane.height, [&](int y) {
        for (int x = 0; x < plane.width; ++x) image.row(y)[x] = tones(image.row(y)[x]);
    });
    return image;
}

// ---- the picture

// The mean of all exposures in a row of samples.
struct Rows {
    explicit Rows(int width) : sum(width), gain(width), total(width), own(width) {}
    std::vector<float> sum, gain, total, own;
};

// Luma is twice as large as what is known of the colours, and its neutral value is 0.
void mix(const std::vector<Exposure>& exposures, int plane, int y, float neutral, Rows& rows) {
    const int width = static_cast<int>(rows.sum.size()), shift = plane == 0;
    for (auto* row : {&rows.sum, &rows.gain, &rows.total}) std::fill(row->begin(), row->end(), 0.f);
    for (const Exposure& exposure : exposures) {
        warpedRow(exposure, plane, y, rows.own.data());
        const int half = std::min(y >> shift, exposure.luma.height() - 1), last = exposure.luma.width() - 1;
        const float *luma = exposure.luma.row(half), *colour = exposure.colour.row(half),
                    *same = exposure.same.row(half);
        for (int x = 0; x < width; ++x) {
            const int at = std::min(x >> shift, last);
            const Development::Pixel& pixel = exposure.develop((plane == 0 ? rows.own[x] : luma[at]) + colour[at]);
            const float part = pixel.part * same[at];
            rows.sum[x] += part * pixel.factor * (rows.own[x] - neutral);
            rows.gain[x] += part * pixel.gain;
            rows.total[x] += part;
        }
    }
    for (int x = 0; x < width; ++x) {
        rows.sum[x] = neutral + rows.sum[x] / rows.total[x];
        rows.gain[x] /= rows.total[x];
    }
}

}  // namespace

bool fuse(const std::vector<Picture>& frames, const std::vector<float>& light, size_t base, const Picture& out,
          FloatImage& gains, const Stop& stop) {
    const Plane& luma = frames[base].planes[0];
    const float top = luma.top(), neutral = (top + 1) / 2;
    const auto [least, most] = std::minmax_element(light.begin(), light.end());
    const Pyramid pyramid(luma, true);
    const FloatImage small = halvedInParts(FloatImage(luma));
    std::vector<Exposure> exposures;
    for (size_t i = 0; i < frames.size(); ++i) {
        if (stop()) return false;
        const Development develop(*least / light[base], *most / light[base], light[i] / light[base], top);
        Exposure& exposure = exposures.emplace_back(Exposure{&frames[i], develop, {}, {}, {}, {}});
        const Tones tones(frames[i].planes[0], luma);
        if (i != base) {
            exposure.fields[0] = align(pyramid, Pyramid(mapped(frames[i].planes[0], tones).plane(), true));
            exposure.fields[1] = exposure.fields[0].scaled(0.5f);
        }
        exposure.luma = halvedInParts(warpedLuma(exposure));
        findColours(exposure, neutral);
        if (i == base)
            exposure.same = FloatImage(small.width(), small.height(), 1);
        else
            compare(exposure, small, tones, top);
    }

    const auto blocks = [](int pixels) { return (pixels + kGainBlock - 1) / kGainBlock; };
    gains = FloatImage(blocks(luma.width), blocks(luma.height));
    const bool isDone = inParts(gains.height(), kRowsAtOnce / kGainBlock, stop, [&](int begin, int end) {
        Rows rows(luma.width);
        for (int y = begin * kGainBlock; y < std::min(end * kGainBlock, luma.height); ++y) {
            mix(exposures, 0, y, 0, rows);
            storeRow(out.planes[0], y, rows.sum.data());
            const int high = std::min(kGainBlock, luma.height - y / kGainBlock * kGainBlock);
            float* const gain = gains.row(y / kGainBlock);
            for (int x = 0; x < luma.width; ++x) {
                const int wide = std::min(kGainBlock, luma.width - x / kGainBlock * kGainBlock);
                gain[x / kGainBlock] += rows.gain[x] / static_cast<float>(high * wide);
            }
        }
    });
    for (int plane = 1; isDone && plane < frames[base].count; ++plane)
        forRows(out.planes[plane].height, [&](int y) {
            Rows rows(out.planes[plane].width);
            mix(exposures, plane, y, neutral, rows);
            storeRow(out.planes[plane], y, rows.sum.data());
        });
    return isDone;
}

}  // namespace algos
