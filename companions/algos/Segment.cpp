// Masks of what a picture shows: white where somebody is.

#include "algos/Algorithms.h"
#include "algos/Faces.h"
#include "algos/Images.h"
#include "algos/Objects.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNPreProcessorResult.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <exception>
#include <vector>

namespace algos {

namespace {

constexpr int kStep = 4;  // pixels of the picture for one of the mask

// Chroma on the scale of 8-bit samples, whatever the picture holds.
struct Colour {
    float red = 0, blue = 0;
};

// A person as the face tells: head, neck and shoulders, and below them what the picture still shows.
class Person {
public:
    // A face without width or height counts as one pixel, since partAt divides by both. The
    // picture must have its chroma planes, from which skinOf reads.
    Person(const Picture& picture, const Face& face)
        : mX((face.left + face.right) / 2.f),
          mY((face.top + face.bottom) / 2.f),
          mWidth(std::max(1.f, static_cast<float>(face.right - face.left))),
          mHeight(std::max(1.f, static_cast<float>(face.bottom - face.top))),
          mSkin(skinOf(picture, face)) {}

    // 0 to 1 for a pixel of this colour.
    float partAt(float x, float y, const Colour& colour) const {
        // Distances from the face's centre in face widths and heights, with dy growing downwards,
        // so that the shape fits faces of any size.
        const float dx = std::abs(x - mX) / mWidth, dy = (y - mY) / mHeight;
        const float head = soft(1 - std::hypot(dx / 0.62f, dy / 0.72f));
        // Shoulders begin below the chin, narrow at the neck.
        const float below = dy - 0.55f;
        // Right below the chin the half width is 0.35 face widths; it grows to 1.45 at dy = 1.05
        // and stays there down to the picture's lower edge.
        const float halfWidth = below < 0 ? 0 : std::min(0.35f + 2.2f * below, 1.45f);
        const float body = below < 0 ? 0 : soft((halfWidth - dx) / 0.6f);
        // Ears and hands: as the skin, and not far away.
        const float near = soft(1 - std::hypot(dx / 1.8f, dy / 2.5f));
        // The largest counts, not the sum, so overlapping parts stay within 1. Multiplying by near
        // keeps things of skin colour elsewhere in the picture out of the mask.
        return std::max({head, body, near * likeSkin(colour)});
    }

private:
    // Gives 0.5 on the outline, 1 from 0.1 inside it and 0 from 0.1 outside.
    static float soft(float inside) { return std::clamp(0.5f + 5 * inside, 0.f, 1.f); }
    float likeSkin(const Colour& colour) const {
        constexpr float kSpread = 5;
        const float red = (colour.red - mSkin.red) / kSpread, blue = (colour.blue - mSkin.blue) / kSpread;
        // A colour that is 5 off in one channel gives about 0.61, one that is 10 off about 0.14.
        return std::exp(-0.5f * (red * red + blue * blue));
    }
    // The mean of the face's middle.
    static Colour skinOf(const Picture& picture, const Face& face) {
        // Cuts a quarter off each side, then halves the coordinates because chroma has half the
        // size. A face from 400 to 800 is read from chroma column 250 on, 100 columns wide. The
        // size is at least 1, so the mean never divides by 0.
        const int quarterX = (face.right - face.left) / 4, quarterY = (face.bottom - face.top) / 4;
        const int left = (face.left + quarterX) / 2, width = std::max((face.right - quarterX) / 2 - left, 1);
        const int top = (face.top + quarterY) / 2, height = std::max((face.bottom - quarterY) / 2 - top, 1);
        std::vector<float> row(width);
        float means[2]{};
        for (int i = 0; i < 2; ++i) {
            double sum = 0;
            for (int y = top; y < top + height; ++y) {
                // A face may reach past the picture: loadRow repeats the edge there.
                loadRow(picture.planes[1 + i], y, left, width, row.data());
                for (const float sample : row) sum += sample;
            }
            means[i] = static_cast<float>(sum / (static_cast<double>(width) * height)) * eightBits(picture);
        }
        return {means[0], means[1]};
    }

public:
    // 1 for bytes and 255/1023 for words.
    static float eightBits(const Picture& picture) { return 255 / picture.planes[0].top(); }

private:
    const float mX, mY, mWidth, mHeight;
    const Colour mSkin;
};

// Returns an empty mask if there is no memory for it, which findPeople checks. Otherwise the mask
// has a quarter of the luma's width and height, at least 1 each: 4000 by 3000 gives 1000 by 750.
SegResult::Mask maskOf(const PictralData& record, const Picture& picture) {
    const Plane& luma = picture.planes[0];
    const int width = std::max(luma.width / kStep, 1), height = std::max(luma.height / kStep, 1);
    auto* const mask = static_cast<uint8_t*>(VYN_MALLOC(static_cast<size_t>(width) * height));
    if (!mask) return {};
    // Without people no row is worked on below, so the mask has to be black from the start.
    memset(mask, 0, static_cast<size_t>(width) * height);
    std::vector<Person> people;
    for (const Face& face : facesOf(record, luma)) people.emplace_back(picture, face);
    const float unit = Person::eightBits(picture);
    inParts(people.empty() ? 0 : height, 16, kToTheEnd, [&](int begin, int end) {
        std::vector<float> red(picture.planes[1].width), blue(red.size());
        for (int y = begin; y < end; ++y) {
            // Mask row 10 is luma row 40 and so chroma row 20.
            loadRow(picture.planes[1], y * kStep / 2, 0, picture.planes[1].width, red.data());
            loadRow(picture.planes[2], y * kStep / 2, 0, picture.planes[2].width, blue.data());
            for (int x = 0; x < width; ++x) {
                const size_t at = std::min<size_t>(x * kStep / 2, red.size() - 1);
                float part = 0;
                // Where people overlap, the one who covers the pixel most decides. The added half
                // aims at the middle of the 4 by 4 block: mask column 10 stands for x = 42.
                for (const Person& person : people)
                    part = std::max(
                        part, person.partAt((x + 0.5f) * kStep, (y + 0.5f) * kStep, {red[at] * unit, blue[at] * unit}));
                mask[static_cast<size_t>(y) * width + x] = static_cast<uint8_t>(255 * part + 0.5f);
            }
        }
    });
    return {mask, nullptr, luma.width, luma.height, width, height};
}

// A stored capture may have been looked at while the phone had time.
bool hasStoredMask(PictralData& record) {
    if (!record.param("pre_proc_job_flag", false)) return false;
    // The callback's address comes as a number in a parameter; 0 means there is none.
    auto* const results =
        reinterpret_cast<IPreProcessorResultCallback*>(record.param<int64_t>("pre_proc_job_res_cb_ptr", 0));
    // Fetched only while the record has no result yet, so one already there is kept.
    if (results && !record.preProcResult) results->syncFetchResult(record.identity, &record);
    return record.preProcResult && record.preProcResult->getNodeCount() > 0;
}

class Decision : public CaptureDecision {
public:
    Decision() { mNodes.unitDescs[0] = {android::SUB_ALGO_STEP_KELMAR_SEGMENT, ALGO_FUNC_PROCESS, 0, 0, {}}; }
    // The pointer leads into this object and must not outlive it. A null record or a mode not
    // listed gives null.
    android::pipeline::ProcPipelineC* topology(PictralData* record) override {
        constexpr VYNCapMode kModes[] = {CAP_MODE_COMMON, CAP_MODE_FRONT_COMMON, CAP_MODE_PORTRAIT,
                                         CAP_MODE_FRONT_PORTRAIT};
        const bool showsPeople =
            record && std::find(std::begin(kModes), std::end(kModes), record->capMode) != std::end(kModes);
        return showsPeople ? &mNodes : nullptr;
    }

private:
    android::pipeline::ProcPipelineC mNodes{};
};

}  // namespace

// Looks for stored masks first, as that may also fill in preProcResult, which the next check
// relies on. The try around the whole body turns standard exceptions into an error code.
int findPeople(PictralData* record) try {
    if (!record) return NO_PICTURE;
    if (hasStoredMask(*record)) {
        VYN_LOGI(ALGO_INTERFACE, "the masks that were made before serve for %lld",
                 static_cast<long long>(record->identity));
        return DONE;
    }
    if (!record->preProcResult) return DONE;  // nobody wants them
    const Image image(record->vynInputBuff[0].imageBuffer, kLockRead);
    // A grey picture has no chroma, and both the skin colour and the mask are read from it.
    if (image.picture.count < 3) return NO_PICTURE;
    // Only the first of the three masks is made.
    const SegResult masks{maskOf(*record, image.picture), {}, {}};
    if (!masks.portrait.luma) return NO_MEMORY;
    record->preProcResult->setNodeResult(PRE_PROC_NODE_SEGMENT, std::make_unique<SegResultIOFormat>(masks));
    return DONE;
} catch (const std::exception& error) {
    VYN_LOGE(ALGO_INTERFACE, "%s failed: %s", __func__, error.what());
    return NO_MEMORY;
}

std::unique_ptr<CaptureDecision> newDecision() { return std::make_unique<Decision>(); }

}  // namespace algos
