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
    // In the size of the chroma: luma, red and blue, how much brighter the brightest colour is, and 0 where the frame
    // shows something else than the base.
    FloatImage luma, chroma[2], colour, same;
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

void findColours(Exposure& exposure, float neutral) {
    const int width = exposure.luma.width(), height = exposure.luma.height();
    exposure.colour = exposure.chroma[0] = exposure.chroma[1] = FloatImage(width, height);
    if (exposure.picture->count < 3) return;
    const Plane& chroma = exposure.picture->planes[1];
    forRows(std::min(chroma.height, height), [&](int y) {
        std::vector<float> red(chroma.width), blue(chroma.width);
        warpedRow(exposure, 1, y, red.data());
        warpedRow(exposure, 2, y, blue.data());
        for (int x = 0; x < std::min(chroma.width, width); ++x) {
            const float cr = red[x] - neutral, cb = blue[x] - neutral;
            exposure.chroma[0].row(y)[x] = cr;
            exposure.chroma[1].row(y)[x] = cb;
            exposure.colour.row(y)[x] = std::max({1.402f * cr, 1.772f * cb, -0.344f * cb - 0.714f * cr});
        }
    });
}

// ---- what moved

// The largest value around each pixel.
FloatImage widened(const FloatImage& image, int reach) {
    FloatImage across(image.width(), image.height()), out = across;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) {
            const float* const row = image.row(y);
            across.row(y)[x] =
                *std::max_element(row + std::max(x - reach, 0), row + std::min(x + reach + 1, image.width()));
        }
    for (int y = 0; y < image.height(); ++y)
        for (int from = std::max(y - reach, 0); from < std::min(y + reach + 1, image.height()); ++from)
            std::transform(out.row(y), out.row(y) + out.width(), across.row(from), out.row(y),
                           [](float a, float b) { return std::max(a, b); });
    return out;
}

FloatImage inverse(FloatImage image) {
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) image.row(y)[x] = 1 - image.row(y)[x];
    return image;
}

FloatImage doubled(const FloatImage& half, int width, int height) {
    FloatImage image(width, height);
    std::vector<float> mixed;
    for (int y = 0; y < height; ++y) doubleRow(half, y, width, mixed, image.row(y));
    return image;
}

// By how much a frame and the base contradict each other on the light of a place: 0 while both may be right. White may
// be any light above, and black any below.
struct Sight {
    float luma, brightest;  // of its colours
};
float contradiction(const Sight& own, const Sight& base, const Tones& tones, float top) {
    constexpr float kBlack = 0.05f, kWhite = 0.94f, kDoubt = 0.01f;
    const float least = own.luma < kBlack * top ? 0 : tones(own.luma - kDoubt * top);
    const float most = own.brightest > kWhite * top ? top : tones(own.luma + kDoubt * top);
    const float baseLeast = base.luma < kBlack * top ? 0 : base.luma;
    const float baseMost = base.brightest > kWhite * top ? top : base.luma;
    return std::max(0.f, least - baseMost) - std::max(0.f, baseLeast - most);
}

// 0 where something moved: there brightness or colours differ, and what lies between such places or beside them moved
// along, though it may look alike.
FloatImage compare(const Exposure& own, const Exposure& base, const Tones& tones, float top) {
    constexpr float kBegin = 0.04f;  // of a difference that counts; twice as much surely is one
    const int width = own.luma.width(), height = own.luma.height();
    FloatImage differences[3];
    for (FloatImage& difference : differences) difference = FloatImage(width, height);
    forRows(height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const float luma = own.luma.row(y)[x], baseLuma = base.luma.row(y)[x];
            const float brightest = luma + own.colour.row(y)[x], baseBrightest = baseLuma + base.colour.row(y)[x];
            differences[0].row(y)[x] = contradiction({luma, brightest}, {baseLuma, baseBrightest}, tones, top) / top;
            // Colours are known where neither frame is white or black.
            const float isSeen = std::clamp(
                8 * std::min(std::min(luma, baseLuma) / top - 0.1f, 0.94f - std::max(brightest, baseBrightest) / top),
                0.f, 1.f);
            const float factor = tones(luma) / std::max(luma, 1.f);
            for (int i = 0; i < 2; ++i)
                differences[1 + i].row(y)[x] =
                    isSeen * (factor * own.chroma[i].row(y)[x] - base.chroma[i].row(y)[x]) / top;
        }
    });
    const FloatImage fine = differences[0];
    // In the dark smaller differences are seen, and noise is no matter: it is gone from the means below.
    constexpr float kDark = 0.3f, kSeen = 4;
    forRows(height, [&](int y) {
        for (int x = 0; x < width; ++x)
            differences[0].row(y)[x] *= 1 + kSeen * std::max(0.f, 1 - base.luma.row(y)[x] / (kDark * top));
    });
    for (FloatImage& difference : differences) difference = halvedInParts(halvedInParts(difference));
    FloatImage moved(differences[0].width(), differences[0].height());
    for (int y = 0; y < moved.height(); ++y)
        for (int x = 0; x < moved.width(); ++x)
            for (const FloatImage& difference : differences)
                moved.row(y)[x] =
                    std::max(moved.row(y)[x], std::clamp(std::abs(difference.row(y)[x]) / kBegin - 1, 0.f, 1.f));
    const int reach = std::max(2, std::max(moved.width(), moved.height()) / 40);
    const FloatImage filled = inverse(widened(inverse(widened(moved, reach + 1)), reach - 1));
    FloatImage same = doubled(doubled(inverse(filled), (width + 1) / 2, (height + 1) / 2), width, height);
    // Thin lines are lost in a mean.
    constexpr float kBeginOfPixel = 0.1f;
    forRows(height, [&](int y) {
        for (int x = 0; x < width; ++x)
            same.row(y)[x] =
                std::min(same.row(y)[x], std::clamp(2 - std::abs(fine.row(y)[x]) / kBeginOfPixel, 0.f, 1.f));
    });
    return same;
}

// How much a frame counts at a place of one of the picture's axes: nothing outside of the frame, and from its border on
// more and more.
float inside(float place, float shift, float size) {
    constexpr float kSoft = 24;
    if (shift < 0) return std::clamp((place + shift) / std::min(kSoft, -shift), 0.f, 1.f);
    return shift > 0 ? std::clamp((size - place - shift) / std::min(kSoft, shift), 0.f, 1.f) : 1;
}

void leaveOutside(Exposure& exposure) {
    const Plane& luma = exposure.picture->planes[0];
    forRows(exposure.same.height(), [&](int y) {
        for (int x = 0; x < exposure.same.width(); ++x) {
            const float atX = 2 * x + 1, atY = 2 * y + 1;
            const Field::Shift shift = exposure.fields[0].between(atX, atY);
            exposure.same.row(y)[x] *= std::min(inside(atX, shift.x, luma.width), inside(atY, shift.y, luma.height));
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
    explicit Rows(int width) : sum(width), gain(width), total(width), left(width), own(width) {}
    std::vector<float> sum, gain, total, left, own;
};

// Luma is twice as large as what is known of the colours, and its neutral value is 0. What other frames can't show,
// since something moved, the base shows in their place.
void mix(const std::vector<Exposure>& exposures, size_t base, int plane, int y, float neutral, Rows& rows) {
    const int width = static_cast<int>(rows.sum.size()), shift = plane == 0;
    for (auto* row : {&rows.sum, &rows.gain, &rows.total, &rows.left}) std::fill(row->begin(), row->end(), 0.f);
    const auto add = [&](const Exposure& exposure, bool isBase) {
        warpedRow(exposure, plane, y, rows.own.data());
        const int half = std::min(y >> shift, exposure.luma.height() - 1), last = exposure.luma.width() - 1;
        const float *luma = exposure.luma.row(half), *colour = exposure.colour.row(half),
                    *same = exposure.same.row(half);
        for (int x = 0; x < width; ++x) {
            const int at = std::min(x >> shift, last);
            const Development::Pixel& pixel = exposure.develop((plane == 0 ? rows.own[x] : luma[at]) + colour[at]);
            // Beside white, a darker pixel may be a trace of what moved.
            const float known = std::min(pixel.part, exposure.develop(luma[at] + colour[at]).part);
            const float part = isBase ? pixel.part + rows.left[x] : known * same[at];
            rows.left[x] += known - part;
            rows.sum[x] += part * pixel.factor * (rows.own[x] - neutral);
            rows.gain[x] += part * pixel.gain;
            rows.total[x] += part;
        }
    };
    for (const Exposure& exposure : exposures)
        if (&exposure != &exposures[base]) add(exposure, false);
    add(exposures[base], true);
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
    std::vector<Exposure> exposures;
    for (size_t i = 0; i < frames.size(); ++i) {
        if (stop()) return false;
        const Development develop(*least / light[base], *most / light[base], light[i] / light[base], top);
        Exposure& exposure = exposures.emplace_back(Exposure{&frames[i], develop, {}, {}, {}, {}, {}});
        const Tones tones(frames[i].planes[0], luma);
        if (i != base) {
            exposure.fields[0] = align(pyramid, Pyramid(mapped(frames[i].planes[0], tones).plane(), true));
            exposure.fields[1] = exposure.fields[0].scaled(0.5f);
        }
        exposure.luma = halvedInParts(warpedLuma(exposure));
        findColours(exposure, neutral);
        exposure.same = FloatImage(exposure.luma.width(), exposure.luma.height(), 1);
    }
    for (size_t i = 0; i < frames.size(); ++i) {
        if (stop()) return false;
        if (i == base) continue;
        exposures[i].same = compare(exposures[i], exposures[base], Tones(frames[i].planes[0], luma), top);
        leaveOutside(exposures[i]);
    }

    const auto blocks = [](int pixels) { return (pixels + kGainBlock - 1) / kGainBlock; };
    gains = FloatImage(blocks(luma.width), blocks(luma.height));
    const bool isDone = inParts(gains.height(), kRowsAtOnce / kGainBlock, stop, [&](int begin, int end) {
        Rows rows(luma.width);
        for (int y = begin * kGainBlock; y < std::min(end * kGainBlock, luma.height); ++y) {
            mix(exposures, base, 0, y, 0, rows);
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
            mix(exposures, base, plane, y, neutral, rows);
            storeRow(out.planes[plane], y, rows.sum.data());
        });
    return isDone;
}

}  // namespace algos
