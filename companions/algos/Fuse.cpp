#include "algos/Fuse.h"

#include "algos/Align.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numeric>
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

// Red, green and blue.
std::array<float, 3> coloursOf(float luma, float cr, float cb) {
    return {luma + 1.402f * cr, luma - 0.344f * cb - 0.714f * cr, luma + 1.772f * cb};
}

// How white a signal is, as part of the largest one: where it is 1 the light may be any above.
float whiteness(float signal) { return std::clamp((signal - 0.85f) / 0.1f, 0.f, 1.f); }

// How bright the base shows a colour that another frame shows in a shade: both see the same scene, so as many are
// darker. Once the way from the base to the frame is known, only what both show counts.
class Tones {
public:
    Tones(const Picture& from, const Picture& base, const Field::Shift& way = {}) {
        const auto seen = sums(from, {-way.x, -way.y}), wanted = sums(base, way);
        int shade = 0;
        for (int i = 0; i < kShades; ++i) {
            const float middle = ((i ? seen[i - 1] : 0) + seen[i]) / 2;
            while (shade < kShades - 1 && wanted[shade] < middle) ++shade;
            const float before = shade ? wanted[shade - 1] : 0, inShade = wanted[shade] - before;
            mTones[i] = (shade + (inShade > 0 ? std::clamp((middle - before) / inShade, 0.f, 1.f) : 0.5f) - 0.5f);
        }
        mUnit = (base.planes[0].top() + 1) / kShades;
    }
    float operator()(float sample) const {
        const float place = std::clamp(sample / mUnit, 0.f, kShades - 1.001f);
        const int shade = static_cast<int>(place);
        return (mTones[shade] + (mTones[shade + 1] - mTones[shade]) * (place - shade)) * mUnit;
    }

private:
    static std::array<float, kShades> sums(const Picture& picture, const Field::Shift& way) {
        std::array<uint32_t, kShades> counts{};
        const Plane& luma = picture.planes[0];
        const float neutral = (luma.top() + 1) / 2, shades = kShades / (luma.top() + 1);
        const int half = (luma.width + 1) / 2;
        std::vector<float> row(luma.width), red(half, neutral), blue(half, neutral);
        const int left = std::max(0.f, -way.x), right = luma.width - std::max(0.f, way.x);
        const int top = std::max(0.f, -way.y), bottom = luma.height - std::max(0.f, way.y);
        constexpr int kEvery = 3;  // an odd number, since fine patterns often repeat after an even one
        for (int y = top; y < bottom; y += kEvery) {
            loadRow(luma, y, 0, luma.width, row.data());
            if (picture.count > 1) loadRow(picture.planes[1], y / 2, 0, half, red.data());
            if (picture.count > 1) loadRow(picture.planes[2], y / 2, 0, half, blue.data());
            for (int x = left; x < right; x += kEvery)
                for (const float colour : coloursOf(row[x], red[x / 2] - neutral, blue[x / 2] - neutral))
                    ++counts[std::clamp(static_cast<int>(colour * shades), 0, kShades - 1)];
        }
        std::partial_sum(counts.begin(), counts.end(), counts.begin());
        std::array<float, kShades> parts;
        std::transform(counts.begin(), counts.end(), parts.begin(),
                       [&](uint32_t sum) { return static_cast<float>(sum) / static_cast<float>(counts.back()); });
        return parts;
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
        // White may be any light above. When all frames are white the darkest one knows best, and where it isn't white
        // it counts more than any that is.
        const float leastPart = std::min(1e-6f, std::pow(least, 5.f)) * std::pow(exposure, -4.f);
        for (int i = 0; i < kSteps; ++i) {
            const float signal = std::max(i, 1) / (kSteps - 1.f), usual = signal / signalOf(exposure);
            const float shown = pressed(usual * (1 + lift * std::pow(std::max(0.f, 1 - usual), 4.f)), brightest);
            mTable[i] = {shown / signal, std::max(1.f, std::pow(usual / shown, 2.2f)),
                         std::lerp(exposure, leastPart, whiteness(signal))};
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
    Tones tones;
    Development develop;
    Field fields[2];  // of luma and of chroma
    // In the size of the chroma: luma, red and blue, how much brighter the brightest colour is, and 0 where the frame
    // shows something else than the base.
    FloatImage luma, chroma[2], colour, same;
    FloatImage guessed;  // how much of these was taken from around, since something hid it; empty: nothing
};

// How the camera moved, in whole pixels. People who moved on their own make up little of a picture.
Field::Shift wayOf(const Field& field) {
    Field::Shift sum;
    for (int row = 0; row < field.rows(); ++row)
        for (int column = 0; column < field.columns(); ++column) {
            sum.x += field.at(column, row).x;
            sum.y += field.at(column, row).y;
        }
    const float nodes = field.columns() * field.rows();
    return {std::round(sum.x / nodes), std::round(sum.y / nodes)};
}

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
            exposure.colour.row(y)[x] = std::ranges::max(coloursOf(0, cr, cb));
        }
    });
}

// ---- what moved

// The largest value around each pixel.
FloatImage widened(const FloatImage& image, int reach) {
    FloatImage across(image.width(), image.height()), out = across;
    forRows(image.height(), [&](int y) {
        for (int x = 0; x < image.width(); ++x) {
            const float* const row = image.row(y);
            across.row(y)[x] =
                *std::max_element(row + std::max(x - reach, 0), row + std::min(x + reach + 1, image.width()));
        }
    });
    forRows(image.height(), [&](int y) {
        for (int from = std::max(y - reach, 0); from < std::min(y + reach + 1, image.height()); ++from)
            std::transform(out.row(y), out.row(y) + out.width(), across.row(from), out.row(y),
                           [](float a, float b) { return std::max(a, b); });
    });
    return out;
}

FloatImage inverse(FloatImage image) {
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) image.row(y)[x] = 1 - image.row(y)[x];
    return image;
}

FloatImage doubled(const FloatImage& half, int width, int height) {
    FloatImage image(width, height);
    forRows(height, [&](int y) {
        std::vector<float> mixed;
        doubleRow(half, y, width, mixed, image.row(y));
    });
    return image;
}

// What a colour may be: white is any light above, and black any below.
struct Range {
    float least, most;
};

// Cameras make colours stronger after the brightest was cut off, so beside a white one the others may have been paler.
Range rangeOf(float colour, float luma, float whiteness, float top) {
    constexpr float kBlack = 0.05f, kWhite = 0.94f, kStronger = 0.4f;
    const float light = std::max(colour, 0.f) * std::max(colour, 0.f);
    const float paler = std::sqrt(light + kStronger * whiteness * (luma * luma - light));
    return {colour < kBlack * top ? 0 : std::min(colour, paler), colour > kWhite * top ? top : std::max(colour, paler)};
}

float whitenessAt(const Exposure& exposure, int x, int y, float top) {
    return whiteness((exposure.luma.row(y)[x] + exposure.colour.row(y)[x]) / top);
}

std::array<float, 3> coloursAt(const Exposure& exposure, int x, int y) {
    return coloursOf(exposure.luma.row(y)[x], exposure.chroma[0].row(y)[x], exposure.chroma[1].row(y)[x]);
}

// By how much a frame and the base contradict each other on the light of red, green and blue, as parts of white: 0
// while both may be right.
using Contradictions = std::array<FloatImage, 3>;
Contradictions contradictions(const Exposure& own, const Exposure& base, float top) {
    const float doubt = 0.01f * top;
    const int width = own.luma.width(), height = own.luma.height();
    Contradictions found;
    for (FloatImage& colour : found) colour = FloatImage(width, height);
    forRows(height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const auto colours = coloursAt(own, x, y), baseColours = coloursAt(base, x, y);
            const float white = std::max(whitenessAt(own, x, y, top), whitenessAt(base, x, y, top));
            for (int i = 0; i < 3; ++i) {
                const Range seen = rangeOf(colours[i], own.luma.row(y)[x], white, top);
                const Range wanted = rangeOf(baseColours[i], base.luma.row(y)[x], white, top);
                const float least = seen.least == 0 ? 0 : own.tones(seen.least - doubt);
                const float most = seen.most == top ? top : own.tones(seen.most + doubt);
                found[i].row(y)[x] = (std::max(0.f, least - wanted.most) - std::max(0.f, wanted.least - most)) / top;
            }
        }
    });
    return found;
}

FloatImage largest(const Contradictions& found) {
    FloatImage image(found[0].width(), found[0].height());
    forRows(image.height(), [&](int y) {
        for (const FloatImage& colour : found)
            for (int x = 0; x < image.width(); ++x)
                image.row(y)[x] = std::max(image.row(y)[x], std::abs(colour.row(y)[x]));
    });
    return image;
}

// In the dark smaller differences are seen. Noise is no matter: it is gone from means.
void stressDark(Contradictions& found, const FloatImage& base, float top) {
    constexpr float kDark = 0.3f, kSeen = 4;
    forRows(base.height(), [&](int y) {
        for (FloatImage& colour : found)
            for (int x = 0; x < base.width(); ++x)
                colour.row(y)[x] *= 1 + kSeen * std::max(0.f, 1 - base.row(y)[x] / (kDark * top));
    });
}

// 0 where something moved: there means of colours differ, and what lies between such places or beside them moved along,
// though it may look alike.
FloatImage unmoved(Contradictions found) {
    constexpr float kBegin = 0.04f;  // of a difference that counts; twice as much surely is one
    const int width = found[0].width(), height = found[0].height();
    for (FloatImage& colour : found) colour = halvedInParts(halvedInParts(colour));
    FloatImage moved = largest(found);
    for (int y = 0; y < moved.height(); ++y)
        for (int x = 0; x < moved.width(); ++x) moved.row(y)[x] = std::clamp(moved.row(y)[x] / kBegin - 1, 0.f, 1.f);
    const int reach = std::max(2, std::max(moved.width(), moved.height()) / 40);
    const FloatImage filled = inverse(widened(inverse(widened(moved, reach + 1)), reach - 1));
    return doubled(doubled(inverse(filled), (width + 1) / 2, (height + 1) / 2), width, height);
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

// Thin lines are lost in a mean, so each pixel has a say of its own. Where the base is white it can't stand in for the
// frame: there all counts that may be what the base sees, even beyond the frame's border, which repeats.
void judgePixels(Exposure& own, const Exposure& base, const FloatImage& differences, float top) {
    constexpr float kBegin = 0.1f, kBeginInWhite = 0.05f;
    const FloatImage around = widened(differences, 1);
    forRows(own.same.height(), [&](int y) {
        for (int x = 0; x < own.same.width(); ++x) {
            float& same = own.same.row(y)[x];
            const float inWhite = std::clamp(2 - around.row(y)[x] / kBeginInWhite, 0.f, whitenessAt(base, x, y, top));
            same = std::min(std::max(same, inWhite), std::clamp(2 - differences.row(y)[x] / kBegin, 0.f, 1.f));
        }
    });
}

void compare(Exposure& own, const Exposure& base, float top) {
    Contradictions found = contradictions(own, base, top);
    const FloatImage differences = largest(found);
    stressDark(found, base.luma, top);
    own.same = unmoved(std::move(found));
    leaveOutside(own);
    judgePixels(own, base, differences, top);
}

// ---- what is hidden

// What a frame and the base show of a place, and how much is known of it.
enum Value { LUMA, RED, BLUE, BASE_LUMA, BASE_RED, BASE_BLUE, KNOWN, VALUES };
using Values = std::array<float, VALUES>;
using Means = std::array<FloatImage, VALUES>;  // each times what is known

Values valuesAt(const Exposure& own, const Exposure& base, int x, int y) {
    return {own.luma.row(y)[x],
            own.chroma[0].row(y)[x],
            own.chroma[1].row(y)[x],
            base.luma.row(y)[x],
            base.chroma[0].row(y)[x],
            base.chroma[1].row(y)[x],
            1};
}

// Of what both show where the base is white, in half the size.
Means meansInWhite(const Exposure& own, const Exposure& base, float top) {
    const int width = own.luma.width(), height = own.luma.height();
    Means means;
    for (FloatImage& mean : means) mean = FloatImage((width + 1) / 2, (height + 1) / 2);
    forRows(means[0].height(), [&](int row) {
        for (int y = 2 * row; y < std::min(2 * row + 2, height); ++y)
            for (int x = 0; x < width; ++x) {
                const float part = own.same.row(y)[x] * whitenessAt(base, x, y, top) / 4;
                if (part == 0) continue;
                const Values values = valuesAt(own, base, x, y);
                for (int i = 0; i < VALUES; ++i) means[i].row(row)[x / 2] += part * values[i];
            }
    });
    return means;
}

// Places of which little is known take what lies around them.
void spread(Means& means) {
    constexpr int kCoarsest = 12;  // what is farther away says nothing
    const int width = means[0].width(), height = means[0].height();
    if (std::max(width, height) <= kCoarsest) return;
    Means half;
    std::transform(means.begin(), means.end(), half.begin(), halvedInParts);
    spread(half);
    forRows(height, [&](int y) {
        std::vector<float> mixed, around(width), unknown(width);
        for (int x = 0; x < width; ++x) unknown[x] = 1 - means[KNOWN].row(y)[x];
        for (int i = 0; i < VALUES; ++i) {
            doubleRow(half[i], y, width, mixed, around.data());
            for (int x = 0; x < width; ++x) means[i].row(y)[x] += unknown[x] * around[x];
        }
    });
}

// How well a place fits to what lies around it: the base shows both in the same colours.
float likeness(const Values& place, const Values& around, float top) {
    constexpr float kEnough = 0.25f, kBegin = 0.04f;
    float likeness = std::min(1.f, around[KNOWN] / kEnough);
    for (const Value value : {BASE_LUMA, BASE_RED, BASE_BLUE})
        likeness *= std::clamp(2 - std::abs(around[value] - place[value]) / (kBegin * top), 0.f, 1.f);
    return likeness;
}

void guess(Exposure& own, int x, int y, const Values& around, float part) {
    float& same = own.same.row(y)[x];
    same += part;
    const float guessed = own.guessed.row(y)[x] = part / same;
    const auto blend = [&](FloatImage& image, float value) {
        return image.row(y)[x] += guessed * (value - image.row(y)[x]);
    };
    blend(own.luma, around[LUMA]);
    const float cr = blend(own.chroma[0], around[RED]), cb = blend(own.chroma[1], around[BLUE]);
    own.colour.row(y)[x] = std::ranges::max(coloursOf(0, cr, cb));
}

// Somebody who walks through a white sky hides in the darker frame how bright it is. It is as bright as around.
void lookBehind(Exposure& own, const Exposure& base, float top) {
    Means means = meansInWhite(own, base, top);
    spread(means);
    const int width = own.luma.width(), height = own.luma.height();
    own.guessed = FloatImage(width, height);
    forRows(height, [&](int y) {
        std::vector<float> mixed, rows[VALUES];
        for (int i = 0; i < VALUES; ++i) {
            rows[i].resize(width);
            doubleRow(means[i], y, width, mixed, rows[i].data());
        }
        for (int x = 0; x < width; ++x) {
            const float hidden = (1 - own.same.row(y)[x]) * whitenessAt(base, x, y, top), known = rows[KNOWN][x];
            if (hidden == 0 || known == 0) continue;
            Values around;
            for (int i = 0; i < KNOWN; ++i) around[i] = rows[i][x] / known;
            around[KNOWN] = known;
            const float part = hidden * likeness(valuesAt(own, base, x, y), around, top);
            if (part > 0) guess(own, x, y, around, part);
        }
    });
}

// A brighter frame gets more light: where it shows less than the base it says nothing of what the base sees.
void neverDarker(Exposure& own, const Exposure& base) {
    forRows(own.luma.height(), [&](int y) {
        for (int x = 0; x < own.luma.width(); ++x)
            own.luma.row(y)[x] =
                std::max(own.luma.row(y)[x], base.luma.row(y)[x] + base.colour.row(y)[x] - own.colour.row(y)[x]);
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

void shownRow(const Exposure& exposure, int plane, int y, float neutral, float* out) {
    warpedRow(exposure, plane, y, out);
    if (exposure.guessed.width() == 0) return;
    const int shift = plane == 0, half = std::min(y >> shift, exposure.luma.height() - 1),
              last = exposure.luma.width() - 1;
    const float *guessed = exposure.guessed.row(half),
                *filled = (plane == 0 ? exposure.luma : exposure.chroma[plane - 1]).row(half);
    for (int x = 0; x < exposure.picture->planes[plane].width; ++x) {
        const int at = std::min(x >> shift, last);
        out[x] += guessed[at] * (neutral + filled[at] - out[x]);
    }
}

// Luma is twice as large as what is known of the colours, and its neutral value is 0. What other frames can't show,
// since something moved, the base shows in their place.
void mix(const std::vector<Exposure>& exposures, size_t base, int plane, int y, float neutral, Rows& rows) {
    const int width = static_cast<int>(rows.sum.size()), shift = plane == 0;
    for (auto* row : {&rows.sum, &rows.gain, &rows.total, &rows.left}) std::fill(row->begin(), row->end(), 0.f);
    const auto add = [&](const Exposure& exposure, bool isBase) {
        shownRow(exposure, plane, y, neutral, rows.own.data());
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
        Exposure& exposure = exposures.emplace_back(
            Exposure{&frames[i], Tones(frames[i], frames[base]), develop, {}, {}, {}, {}, {}, {}});
        if (i != base) {
            const auto findWay = [&] {
                exposure.fields[0] = align(pyramid, Pyramid(mapped(frames[i].planes[0], exposure.tones).plane(), true));
                return wayOf(exposure.fields[0]);
            };
            const Field::Shift way = findWay();
            if (light[i] < light[base]) {  // what is around lamps looks worse when brighter frames get other tones, too
                exposure.tones = Tones(frames[i], frames[base], way);
                // With other tones the edges beside white lie elsewhere, by a pixel or two.
                if (std::hypot(way.x, way.y) > 0.01f * luma.height) findWay();
            }
            exposure.fields[1] = exposure.fields[0].scaled(0.5f);
        }
        exposure.luma = halvedInParts(warpedLuma(exposure));
        findColours(exposure, neutral);
        if (i == base) exposure.same = FloatImage(exposure.luma.width(), exposure.luma.height(), 1);
    }
    for (size_t i = 0; i < frames.size(); ++i) {
        if (stop()) return false;
        if (i == base) continue;
        compare(exposures[i], exposures[base], top);
        if (light[i] < light[base])
            lookBehind(exposures[i], exposures[base], top);
        else
            neverDarker(exposures[i], exposures[base]);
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
