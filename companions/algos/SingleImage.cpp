// What the library can do with a single image of the application: blur all that lies outside a rectangle.

#include "algos/Algorithms.h"
#include "algos/Images.h"
#include "algos/Plane.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include <algorithm>
#include <cmath>
#include <exception>
#include <memory>
#include <string>
#include <vector>

namespace {

using algos::FloatImage;
using algos::Plane;
using Params = std::shared_ptr<VYNParamsHolder>;

// What stays sharp, in pixels of the image.
struct Focus {
    float left, top, right, bottom;

    // How far outside a place lies, in parts of the way on which the picture gets blurred.
    float distance(float x, float y, float way) const {
        const float dx = std::max({left - x, x - right, 0.f}), dy = std::max({top - y, y - bottom, 0.f});
        return std::hypot(dx, dy) / way;
    }
};

// The same image more and more blurred, each half the size of the one before.
class Blurs {
public:
    Blurs(const Plane& image, int levels) {
        for (int i = 0; i < levels && (i == 0 || std::min(mLevels.back().width(), mLevels.back().height()) > 8); ++i)
            mLevels.push_back(algos::halved(i == 0 ? image : mLevels.back().plane()));
    }
    int levels() const { return static_cast<int>(mLevels.size()); }

    // Between pixels the image is smooth.
    float at(int level, int x, int y) const {
        const FloatImage& image = mLevels[level];
        const float size = static_cast<float>(2 << level);
        const float fx = std::clamp((x + 0.5f) / size - 0.5f, 0.f, image.width() - 1.f);
        const float fy = std::clamp((y + 0.5f) / size - 0.5f, 0.f, image.height() - 1.f);
        const int x0 = static_cast<int>(fx), y0 = static_cast<int>(fy);
        const int x1 = std::min(x0 + 1, image.width() - 1), y1 = std::min(y0 + 1, image.height() - 1);
        const float *above = image.row(y0), *below = image.row(y1);
        return std::lerp(std::lerp(above[x0], above[x1], fx - x0), std::lerp(below[x0], below[x1], fx - x0), fy - y0);
    }

private:
    std::vector<FloatImage> mLevels;
};

// The further from the focus, the more blurred.
void blurOutside(const Plane& from, const Plane& to, const Focus& focus, float way, int levels) {
    const Blurs blurs(from, levels);
    algos::inParts(to.height, 16, algos::kToTheEnd, [&](int begin, int end) {
        std::vector<float> row(to.width);
        for (int y = begin; y < end; ++y) {
            algos::loadRow(from, y, 0, to.width, row.data());
            for (int x = 0; x < to.width; ++x) {
                const float amount = std::min(focus.distance(x, y, way), 1.f) * blurs.levels();
                if (amount <= 0) continue;
                const int level = std::min(static_cast<int>(amount), blurs.levels() - 1);
                const float less = level == 0 ? row[x] : blurs.at(level - 1, x, y);
                row[x] = std::lerp(less, blurs.at(level, x, y), std::min(amount - level, 1.f));
            }
            algos::storeRow(to, y, row.data());
        }
    });
}

AHardwareBuffer* imageOf(const Params& params, const char* key) {
    return reinterpret_cast<AHardwareBuffer*>(params->get<int64_t>(key, 0));
}

// On a thread of the application, which would end with an exception.
int blurBackground(Params params) try {
    const algos::Image from(imageOf(params, "input_image_data"), kLockRead);
    const algos::Image to(imageOf(params, "output_image_addr"), kLockReadWrite);
    if (!from || !to || from.picture.count != to.picture.count) return algos::NO_PICTURE;
    const auto edge = [&](const char* name) {
        return static_cast<float>(params->get(std::string("refocus_rect_") + name, 0));
    };
    const Plane& luma = to.picture.planes[0];
    if (luma.width != from.picture.planes[0].width || luma.height != from.picture.planes[0].height)
        return algos::NO_PICTURE;
    const float way = 0.12f * std::min(luma.width, luma.height);
    // As large a blur in a small image as in a large one.
    const int levels = std::clamp(static_cast<int>(std::log2(std::min(luma.width, luma.height) / 60.f)), 1, 6);
    for (int i = 0; i < to.picture.count; ++i) {
        const Plane& plane = to.picture.planes[i];
        const float scale = static_cast<float>(plane.width) / luma.width;
        const Focus focus{scale * edge("left"), scale * edge("top"), scale * (edge("left") + edge("width")),
                          scale * (edge("top") + edge("height"))};
        blurOutside(from.picture.planes[i], plane, focus, scale * way, i == 0 ? levels : std::max(levels - 1, 1));
    }
    return 0;
} catch (const std::exception& error) {
    VYN_LOGE(ALGO_INTERFACE, "%s failed: %s", __func__, error.what());
    return algos::NO_MEMORY;
}

}  // namespace

PICTRAL_COMPANION_API int getIPUAlgoWrapperList(std::vector<IPUAlgoInterfaceFunc>* entries) {
    entries->push_back({android::ALGO_TYPE_BOKEH, nullptr, nullptr, blurBackground});
    return 0;
}

// Images with a gain map are bright enough as they are.
PICTRAL_COMPANION_API void ipuHdrConvertRegister(Params) {}
PICTRAL_COMPANION_API void ipuHdrConvertUnregister(Params) {}
PICTRAL_COMPANION_API int ipuHdrConvertProcess(Params, void*&) { return 0; }
