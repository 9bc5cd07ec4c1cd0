#include "algos/Fuse.h"

#include "algos/Align.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace algos {

namespace {

constexpr int kRowsAtOnce = 32;

// A picture as its differences from the next smaller one, the smallest as it is.
using Bands = std::vector<FloatImage>;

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

// Adds a picture to the mean, band by band: what is fine follows the weights closely, what is coarse only by and by, so
// that no border shows between the frames.
void addWeighted(FloatImage image, FloatImage weight, Bands& mean) {
    for (size_t level = 0;; ++level) {
        const int width = image.width(), height = image.height();
        const bool isLast = std::max(width, height) <= 16;
        if (mean.size() <= level) mean.emplace_back(width, height);
        FloatImage half = isLast ? FloatImage() : halvedInParts(image);
        forRows(height, [&](int y) {
            std::vector<float> coarse(width), mixed;
            if (!isLast) doubleRow(half, y, width, mixed, coarse.data());
            const float *fine = image.row(y), *part = weight.row(y);
            float* sum = mean[level].row(y);
            for (int x = 0; x < width; ++x) sum[x] += part[x] * (fine[x] - coarse[x]);
        });
        if (isLast) return;
        weight = halvedInParts(weight);
        image = std::move(half);
    }
}

void store(const Bands& bands, const Plane& out) {
    FloatImage image = bands.back();
    for (size_t level = bands.size() - 1; level-- > 0;) {
        FloatImage larger(bands[level].width(), bands[level].height());
        forRows(larger.height(), [&](int y) {
            std::vector<float> mixed;
            doubleRow(image, y, larger.width(), mixed, larger.row(y));
            const float* fine = bands[level].row(y);
            for (int x = 0; x < larger.width(); ++x) larger.row(y)[x] += fine[x];
        });
        image = std::move(larger);
    }
    forRows(out.height, [&](int y) { storeRow(out, y, image.row(y)); });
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
        for (int y = 0; y < plane.height; y += 4) {
            loadRow(plane, y, 0, plane.width, row.data());
            for (int x = 0; x < plane.width; x += 2) ++counts[static_cast<int>(row[x] * shades)];
        }
        float sum = 0;
        for (float& count : counts) count = sum += count;
        for (float& count : counts) count /= sum;
        return counts;
    }

    std::array<float, kShades> mTones;
    float mUnit;
};

struct Exposure {
    const Picture* picture;
    Field fields[2];    // of luma and of chroma
    FloatImage weight;  // in the size of the chroma
};

FloatImage warped(const Exposure& exposure, int plane) {
    const Plane& from = exposure.picture->planes[plane];
    FloatImage image(from.width, from.height);
    forRows(from.height, [&](int y) {
        if (exposure.fields[0].rows())
            warpRow(from, exposure.fields[plane != 0], y, 0, from.width, image.row(y));
        else
            loadRow(from, y, 0, from.width, image.row(y));
    });
    return image;
}

// How well a shade shows what is there: best in the middle.
float visibility(float shade) {
    const float away = (shade - 0.5f) / 0.22f;
    return std::exp(-0.5f * away * away) + 1e-4f;
}

// Where the base sees well, too, both must show the same; else something moved there.
void weigh(Exposure& exposure, const FloatImage& own, const FloatImage& base, const Tones& tones, float top) {
    FloatImage unlike(own.width(), own.height());
    forRows(own.height(), [&](int y) {
        for (int x = 0; x < own.width(); ++x) {
            const float shade = base.row(y)[x] / top;
            const float isSeen = std::clamp(8 * std::min(shade - 0.06f, 0.94f - shade), 0.f, 1.f);
            unlike.row(y)[x] = isSeen * (tones(own.row(y)[x]) - base.row(y)[x]) / top;
        }
    });
    const FloatImage coarse = halvedInParts(halvedInParts(unlike));
    exposure.weight = FloatImage(own.width(), own.height());
    forRows(own.height(), [&](int y) {
        for (int x = 0; x < own.width(); ++x) {
            const float difference =
                std::abs(coarse.row(std::min(y / 4, coarse.height() - 1))[std::min(x / 4, coarse.width() - 1)]);
            const float same = std::clamp(2 - difference / 0.04f, 0.f, 1.f);
            exposure.weight.row(y)[x] = visibility(own.row(y)[x] / top) * same;
        }
    });
}

void shareOut(std::vector<Exposure>& exposures) {
    const FloatImage& first = exposures.front().weight;
    forRows(first.height(), [&](int y) {
        for (int x = 0; x < first.width(); ++x) {
            float sum = 0;
            for (const Exposure& exposure : exposures) sum += exposure.weight.row(y)[x];
            for (Exposure& exposure : exposures) exposure.weight.row(y)[x] /= sum;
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

}  // namespace

bool fuse(const std::vector<Picture>& frames, size_t base, const Picture& out, const Stop& stop) {
    const Plane& luma = frames[base].planes[0];
    const Pyramid pyramid(luma, true);
    const FloatImage small = halvedInParts(FloatImage(luma));
    std::vector<Exposure> exposures;
    for (const Picture& frame : frames) {
        if (stop()) return false;
        Exposure& exposure = exposures.emplace_back(Exposure{&frame, {}, {}});
        const Tones tones(frame.planes[0], luma);
        if (&frame != &frames[base]) {
            exposure.fields[0] = align(pyramid, Pyramid(mapped(frame.planes[0], tones).plane(), true));
            exposure.fields[1] = exposure.fields[0].scaled(0.5f);
        }
        weigh(exposure, halvedInParts(warped(exposure, 0)), small, tones, luma.top());
    }
    shareOut(exposures);

    for (int plane = 0; plane < frames[base].count; ++plane) {
        Bands mean;
        for (const Exposure& exposure : exposures) {
            if (stop()) return false;
            const Plane& size = out.planes[plane];
            FloatImage weight(size.width, size.height);
            forRows(size.height, [&](int y) {
                std::vector<float> mixed;
                if (plane == 0)
                    doubleRow(exposure.weight, y, size.width, mixed, weight.row(y));
                else
                    loadRow(exposure.weight.plane(), y, 0, size.width, weight.row(y));
            });
            addWeighted(warped(exposure, plane), std::move(weight), mean);
        }
        store(mean, out.planes[plane]);
    }
    return true;
}

}  // namespace algos
