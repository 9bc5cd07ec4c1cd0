// The algorithm library's work on pixels, called as the library calls it.

#include "companions/Scene.h"

#include <pictral/PictralData.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNPreProcessorResult.h>
#include <pictral/VynBuffer.h>
#include <pictral/companion/quillalgos.h>

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <standin.h>
#include <system/camera_metadata.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <new>
#include <random>
#include <string>
#include <utility>
#include <vector>

// Blocks of this size and more can't be had, also by the companion libraries.
static std::atomic<size_t> leastMissingBlock{SIZE_MAX};
// Replaces the operator for the whole program. The limit starts at SIZE_MAX, so real requests
// reach malloc. The limit itself is refused already: at 50'000, a block of 49'999 bytes is granted
// and one of 50'000 throws, as does a request that malloc turns down.
[[gnu::noinline]] void* operator new(size_t size) {
    void* const block = size < leastMissingBlock ? malloc(size) : nullptr;
    if (!block) throw std::bad_alloc();
    return block;
}
// This form ignores the limit. It has to be replaced along with the throwing one, so that its
// blocks come from malloc as well and fit the free() in the operators below.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept { return malloc(size); }
[[gnu::noinline]] void operator delete(void* block) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { free(block); }

namespace {

using namespace scene;

constexpr uint32_t kRaw16 = 32, kBlob = 33;

// T is the type of the function, not of a pointer to it. The result is null if the library can't
// be loaded or doesn't export the name, so a caller that doesn't check it calls through null.
template <class T>
T* entry(const char* name) {
    // Each T has a static handle of its own, but dlopen gives the same loaded library for the same
    // path, so they share its state. RTLD_LOCAL keeps its symbols from answering lookups of
    // others, and RTLD_NODELETE keeps its code in memory, so function pointers stay valid.
    static void* const library = dlopen(COMPANIONS_DIR "/libquillalgos.so", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    return reinterpret_cast<T*>(library ? dlsym(library, name) : nullptr);
}

// Asks the library for its table once, at the first call, and then serves references into that
// copy. They stay valid until the program ends, so tests may keep them. The type is used as an
// index and isn't checked against kAlgoTableSize.
const AlgoInterfaceFunc& words(AlgoType type) {
    static const auto table = [] {
        std::vector<AlgoInterfaceFunc> all(kAlgoTableSize);
        auto* const fill = entry<android::quillalgos::getAlgoWrapperList>("getAlgoWrapperList");
        // The size is told in bytes, not in entries. Without the library the entries stay
        // value-initialised.
        if (fill) fill(all.data(), all.size() * sizeof(all[0]));
        return all;
    }();
    return table[type];
}

// Puts the pictures into the record in the order of the list, so images[0] becomes the frame whose
// place the results take. The tests leave the pictures to the record from here on and take a
// reference of their own for one they want to see after processing. An empty list is allowed and
// gives frameNum 0.
std::unique_ptr<PictralData> recordOf(const std::vector<AHardwareBuffer*>& images) {
    auto record = std::make_unique<PictralData>();
    record->frameNum = static_cast<int>(images.size());
    record->identity = 7;
    for (size_t i = 0; i < images.size(); ++i) record->vynInputBuff[i].imageBuffer = images[i];
    return record;
}

// The count may not exceed the number of poses. Frame i gets pose i and the number i + 1, which
// makes its noise another than that of its neighbours. Averaging could not lower a noise that all
// frames share.
std::unique_ptr<PictralData> burst(uint32_t format, int count = std::size(kPoses)) {
    std::vector<AHardwareBuffer*> images;
    for (int i = 0; i < count; ++i) images.push_back(draw(kPoses[i](stillScene), kNoise, i + 1, format));
    return recordOf(images);
}

// Metadata of a frame: left, top, right, bottom.
camera_metadata* faceAt(const std::vector<int32_t>& edges) {
    // Room for one entry and 32 bytes of data. One face takes four int32 values, which are 16
    // bytes. The last argument of the next call counts values, not bytes. The block is the
    // caller's, who hands it to a record.
    camera_metadata* const metadata = allocate_camera_metadata(1, 32);
    add_camera_metadata_entry(metadata, ANDROID_STATISTICS_FACE_RECTANGLES, edges.data(), edges.size());
    return metadata;
}

// ---- merge

TEST(Algorithms, BurstsLoseNoiseAndKeepDetail) {
    for (const uint32_t format : {kNv21, kP010}) {
        SCOPED_TRACE(format);
        auto record = burst(format);
        AHardwareBuffer* const former = record->vynInputBuff[0].imageBuffer;
        // The merge puts another picture into the first place. Without this reference the former
        // one could be gone before it is compared with the result.
        VYN_BUFFER_ACQUIRE(former);
        const BufferRef single(former);
        ASSERT_EQ(words(ALGO_TYPE_MFLL).process(record.get()), 0);
        EXPECT_NE(record->vynInputBuff[0].imageBuffer, former) << "others still read the frames";

        const Pixels before(former), after(record->vynInputBuff[0].imageBuffer);
        // Averaging n frames of independent noise leaves 1 / sqrt(n) of it. For eight that is
        // 0.354, and the factor 1.2 allows for weights that aren't ideal, so the limit is 0.424.
        const float allowed = 1.2f / std::sqrt(8.f);
        EXPECT_LT(noiseOf(after), allowed * noiseOf(before));
        EXPECT_LT(colourNoiseOf(after), allowed * colourNoiseOf(before));
        // A plain blur would pass the noise limits too. The fine pattern, the place of the edge
        // and its width tell a real merge from one, and also from frames that were laid over each
        // other askew.
        EXPECT_GT(patternIn(after), 0.93f);
        const Edge edge = edgeOf(after), sharp = edgeOf(before);
        EXPECT_NEAR(edge.place, sharp.place, 0.1f);
        EXPECT_LT(edge.width, sharp.width + 0.3f);
    }
}

TEST(Algorithms, TheSharpestFrameSaysHowTheSceneStands) {
    auto record = burst(kNv21, 4);
    record->vynInputBuff[1].sharpness = 1;
    record->vynInputBuff[2].sharpness = 3;
    // Frame 2 has the highest sharpness, so it is expected to be the base. The reference keeps it
    // readable after the merge, untouched by what becomes of the record.
    VYN_BUFFER_ACQUIRE(record->vynInputBuff[2].imageBuffer);
    const BufferRef sharpest(record->vynInputBuff[2].imageBuffer);
    ASSERT_EQ(words(ALGO_TYPE_MFNR).process(record.get()), 0);

    const Pixels base(sharpest.get()), merged(record->vynInputBuff[0].imageBuffer);
    // Ten pixels at the borders are left out, since the frames are moved against each other and
    // don't all cover them.
    const Area whole{10, 10, kWidth - 10, kHeight - 10};
    // The root of the mean square. If frame 2 is the base, just the removed noise is left in the
    // difference: with four frames sqrt(1 - 1/4) = 0.87 of kNoise. If the merge stood as another
    // frame does, the details of the scene would add to this and break the limit.
    const float difference = std::sqrt(meanOf(whole, [&](int x, int y) {
        return (base.luma(x, y) - merged.luma(x, y)) * (base.luma(x, y) - merged.luma(x, y));
    }));
    EXPECT_LT(difference, 1.1f * kNoise) << "only the noise of the base is gone";
}

TEST(Algorithms, WhatMovesLeavesNoGhost) {
    for (const bool onlyColour : {false, true}) {
        SCOPED_TRACE(onlyColour);
        std::vector<AHardwareBuffer*> images;
        // The ball stands at x = 80, 160, 240, 320, 400 and 480, one place for each frame, on top
        // of the movement of the pose. The merged picture has to show it at 80 alone, where the
        // first frame has it.
        for (int i = 0; i < 6; ++i)
            images.push_back(draw(kPoses[i](withBall(80 + 80 * i, 240, onlyColour)), kNoise, i + 1));
        auto record = recordOf(images);
        ASSERT_EQ(words(ALGO_TYPE_MFLL).process(record.get()), 0);

        const Pixels merged(record->vynInputBuff[0].imageBuffer);
        const Scene scene = withBall(80, 240, onlyColour);
        // This square lies around the ball's place in the first frame. No other frame has the ball
        // there, so averaging over frames can't be what cleans it; neighbouring pixels have to do
        // it.
        EXPECT_LT(deviationOf({65, 225, 95, 255}, [&](int x, int y) { return merged.luma(x, y); }), 0.6f * kNoise)
            << "what only one frame shows is cleaned, too";
        for (int i = 0; i < 6; ++i) {
            SCOPED_TRACE(i);
            const int x = 80 + 80 * i;
            const Area ball{x - 20, 220, x + 20, 260};
            // At i = 0 the ball must be there in full, at the other places the background must. A
            // mean over the area hides the noise but not a ghost: a ball 30 levels off its
            // background, mixed in at one sixth, would move the pixels it covers by 5.
            EXPECT_NEAR(meanOf(ball, [&](int x, int y) { return merged.luma(x, y) - scene(x + 0.5f, y + 0.5f).luma; }),
                        0, 1);
            // Chroma has half the size in both directions, so the area is halved. The chroma
            // sample x covers the luma columns 2x and 2x + 1, whose common middle is 2x + 1 in the
            // coordinates of the scene.
            const Area half{ball.left / 2, ball.top / 2, ball.right / 2, ball.bottom / 2};
            EXPECT_NEAR(
                meanOf(half,
                       [&](int x, int y) { return merged.chroma(1, x, y) - scene(2 * x + 1, 2 * y + 1).chroma[1]; }),
                0, 1);
        }
    }
}

TEST(Algorithms, AStoppedMergeLeavesTheFramesAsTheyWere) {
    auto record = burst(kNv21, 3);
    record->pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
    AHardwareBuffer* const first = record->vynInputBuff[0].imageBuffer;
    // Counted after the burst is drawn, so the checks below see just what the merge itself
    // allocates and gives back.
    const size_t buffers = standin::liveBuffers();
    const AlgoInterfaceFunc& merge = words(ALGO_TYPE_MFLL);

    // The parameter says what the call of cancel means, so it has to be set first. With true, the
    // next process fails and leaves the record alone; with false, the same call takes the stop
    // back and the record can be merged as if nothing had happened.
    record->pParamsHolder->set("algo_cancel_status", true);
    merge.cancel(record.get());
    EXPECT_NE(merge.process(record.get()), 0);
    EXPECT_EQ(record->vynInputBuff[0].imageBuffer, first);
    EXPECT_EQ(standin::liveBuffers(), buffers);

    record->pParamsHolder->set("algo_cancel_status", false);
    merge.cancel(record.get());
    EXPECT_EQ(merge.process(record.get()), 0);
    EXPECT_EQ(standin::liveBuffers(), buffers) << "the merged picture takes the first frame's place";
}

TEST(Algorithms, OnlyFramesThatAreAlikeAreMerged) {
    auto record = burst(kNv21, 4);
    // A reference to the place in the record, so the assignment below exchanges the frame itself.
    // The drawn frame has to be released before, since nothing else would point to it afterwards.
    AHardwareBuffer*& other = record->vynInputBuff[3].imageBuffer;
    VYN_BUFFER_RELEASE(other);
    other = newImage(kNv21, 320, 240);
    // Six steps of evValue are a factor of two in light, so -12 means a quarter of it.
    record->vynInputBuff[2].evValue = -12;
    ASSERT_EQ(words(ALGO_TYPE_MFLL).process(record.get()), 0);
    const float noise = noiseOf(Pixels(record->vynInputBuff[0].imageBuffer));
    // One frame has another size and one another exposure, so two remain: 1 / sqrt(2) = 0.71 of
    // kNoise, between the limits. All four would bring it down to about 0.5.
    EXPECT_LT(noise, 0.8f * kNoise);
    EXPECT_GT(noise, 0.5f * kNoise) << "two frames of four";

    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_LPNR, ALGO_TYPE_AI_DEBLUR}) {
        // Raw frames and records without frames are refused with an error. The calls without a
        // record, on the other hand, have to succeed. The temporary record lives until the end of
        // the statement, so beyond the return of process.
        EXPECT_NE(words(type).process(recordOf({newImage(kRaw16), newImage(kRaw16)}).get()), 0);
        EXPECT_NE(words(type).process(recordOf({}).get()), 0);
        EXPECT_EQ(words(type).init(nullptr), 0);
        EXPECT_EQ(words(type).uninit(nullptr), 0);
    }
}

// A stored photo may be processed a second time. The library keeps a copy of the first frame only.
TEST(Algorithms, FramesBehindTheFirstStayAsTheyCame) {
    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_MFNR}) {
        SCOPED_TRACE(type);
        auto record = burst(kNv21, 2);
        // By sharpness the second frame would be the base, by exposure it doesn't match the first.
        // Neither may lead the library to write into it.
        record->vynInputBuff[1].evValue = -12;
        record->vynInputBuff[1].sharpness = 1;
        const auto noise = [&](int i) { return noiseOf(Pixels(record->vynInputBuff[i].imageBuffer)); };
        const float before = noise(1);
        for (const AlgoType step : {type, ALGO_TYPE_LPNR}) ASSERT_EQ(words(step).process(record.get()), 0);
        EXPECT_LT(noise(0), 0.3f * before);
        // Equality of floats is meant: the same pixels give exactly the same measure, and a single
        // changed one in the measured part may show.
        EXPECT_EQ(noise(1), before);
    }
}

// Three fields: the usual exposure shows the first one dark and noisy and the last one white.
TEST(Algorithms, BracketsShowWhatOneExposureCannot) {
    // Light times exposure, cut off at 1 and coded with the power 1 / 2.2. At exposure 1 the right
    // field has at least 3 * 0.7 = 2.1 and is plain white; at 0.25 it reaches at most 3 * 1.3 *
    // 0.25 = 0.975 and shows its whole pattern.
    const auto exposed = [](float exposure) {
        return [exposure](float x, float y) {
            const float field = x < 200 ? 0.006f : x < 440 ? 0.2f : 3;
            const float light = field * (1 + 0.3f * std::sin(x * 0.3f) * std::sin(y * 0.25f));
            return Samples{255 * std::pow(std::min(light * exposure, 1.f), 1 / 2.2f), {128, 128}};
        };
    };
    constexpr float kExposures[] = {1, 0.25f, 4};
    // Has to agree with kExposures: the exposure is 2 to the power of ev / 6, so -12 is 0.25 and
    // 12 is 4. If they differed, the library would be told wrong about the frames.
    constexpr int kEvs[] = {0, -12, 12};
    std::vector<AHardwareBuffer*> images;
    for (int i = 0; i < 3; ++i) images.push_back(draw(kPoses[i](exposed(kExposures[i])), 2, i + 1));
    auto record = recordOf(images);
    for (int i = 0; i < 3; ++i) record->vynInputBuff[i].evValue = kEvs[i];

    // How well the field is seen: 1 as the exposure that suits it would show it without noise.
    const auto seen = [&](const Area& area, float exposure) {
        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        const Scene scene = exposed(exposure);
        const auto luma = [&](int x, int y) { return picture.luma(x, y); };
        const auto wanted = [&](int x, int y) { return scene(x + 0.5f, y + 0.5f).luma; };
        const float mean = meanOf(area, luma), wantedMean = meanOf(area, wanted);
        // The correlation of the picture with the field as it should look. It doesn't depend on
        // brightness or contrast, so the library is free in its choice of tones. The small summand
        // avoids a division by zero where the picture is plain white and deviates nowhere.
        return meanOf(area, [&](int x, int y) { return (luma(x, y) - mean) * (wanted(x, y) - wantedMean); }) /
               (deviationOf(area, luma) * deviationOf(area, wanted) + 1e-3f);
    };
    // The areas keep at least 40 pixels away from the borders of the fields at 200 and 440, so
    // that what the fusion does at these steps isn't judged here.
    constexpr Area kDarkField{40, 40, 160, 440}, kMiddle{260, 40, 400, 440}, kWhite{480, 40, 600, 440};
    const float before = seen(kDarkField, 4);
    // Makes sure that the test has something to show: the usual exposure sees nothing of the
    // pattern in the right field.
    EXPECT_LT(seen(kWhite, 0.25f), 0.1f);
    ASSERT_EQ(words(ALGO_TYPE_HDR).process(record.get()), 0);
    EXPECT_GT(seen(kDarkField, 4), before + 0.1f);
    EXPECT_GT(seen(kMiddle, 1), 0.95f);
    EXPECT_GT(seen(kWhite, 0.25f), 0.95f);
}

// The darkest frame is there for the clouds, which the others show white. Below them it sees little but noise.
TEST(Algorithms, MuchDarkerFramesShowCloudsAndLeaveShadowsAlone) {
    for (const std::vector<int>& evs : {std::vector{0, -36}, {0, -24, -48}}) {
        SCOPED_TRACE(evs.size());
        // -36 gives 1/64 and -48 gives 1/256 of the usual light.
        const float darkest = std::exp2(evs.back() / 6.f);
        std::vector<AHardwareBuffer*> images;
        for (const int ev : evs) {
            const Scene scene = [&, exposure = std::exp2(ev / 6.f)](float x, float y) {
                // Divided by the darkest exposure, the right half shows 0.07 and 0.6 in the
                // darkest frame and is white in the others. With -24 before -48 the next brighter
                // frame still gets 0.07 * 16 = 1.12, above 1. The left half has 0.1 in the usual
                // frame and 1/64 or 1/256 of that in the darkest.
                const float light = x < 320 ? 0.1f : (y < 240 ? 0.07f : 0.6f) / darkest;
                return Samples{255 * std::pow(std::min(light * exposure, 1.f), 1 / 2.2f), {128, 128}};
            };
            images.push_back(draw(scene, 2, images.size() + 1));
        }
        auto record = recordOf(images);
        for (size_t i = 0; i < evs.size(); ++i) record->vynInputBuff[i].evValue = evs[i];
        ASSERT_EQ(words(ALGO_TYPE_HDR).process(record.get()), 0);
        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        // The frames are drawn with a noise of 2. A result above this would mean that the shadows
        // were taken from the darkest frame and brightened along with their noise.
        EXPECT_LT(noiseOf(picture), 2);
        EXPECT_GT(picture.luma(500, 400), picture.luma(500, 80) + 5);
    }
}

// At night each exposure is noisy. The frames stay as they came, since a stored photo may be processed a second time.
TEST(Algorithms, BracketsLoseTheirNoise) {
    constexpr int kEvs[] = {0, -12, 12};
    std::vector<AHardwareBuffer*> images;
    for (int i = 0; i < 3; ++i) {
        const Scene night = [exposure = std::exp2(kEvs[i] / 6.f)](float x, float) {
            // No frame is cut off anywhere: the brightest value is 0.03 * 4 = 0.12. So all three
            // could add to the result, and what is left is a matter of noise alone.
            return Samples{255 * std::pow((x < 320 ? 0.01f : 0.03f) * exposure, 1 / 2.2f), {128, 128}};
        };
        images.push_back(draw(night, kNoise, i + 1));
    }
    auto record = recordOf(images);
    for (int i = 0; i < 3; ++i) record->vynInputBuff[i].evValue = kEvs[i];
    const auto noise = [&](int i) { return noiseOf(Pixels(record->vynInputBuff[i].imageBuffer)); };
    const float before[] = {noise(0), noise(1), noise(2)};
    // The order matters: the fusion first, then the denoising of what it put into the first place.
    for (const AlgoType type : {ALGO_TYPE_HDR, ALGO_TYPE_LPNR}) ASSERT_EQ(words(type).process(record.get()), 0);
    EXPECT_LT(noise(0), 0.2f * before[0]);
    for (const int i : {1, 2}) EXPECT_EQ(noise(i), before[i]);
}

// The lines are so fine that the rows looked at first show only the gaps between them.
TEST(Algorithms, BracketsKeepFineLines) {
    const auto lines = [](float exposure) {
        return [exposure](float, float y) {
            // One row in four is dark. Light of 0.25 is coded as 136 and 0.01 as 31.
            const float light = static_cast<int>(y) % 4 == 0 ? 0.01f : 0.25f;
            return Samples{255 * std::pow(light * exposure, 1 / 2.2f), {128, 128}};
        };
    };
    auto record = recordOf({draw(lines(1), 0), draw(lines(0.25f), 0)});
    record->vynInputBuff[1].evValue = -12;
    ASSERT_EQ(words(ALGO_TYPE_HDR).process(record.get()), 0);
    const Pixels picture(record->vynInputBuff[0].imageBuffer);
    // These are the three bright rows between the dark ones at 200 and 204. Mixing them with their
    // neighbours, or taking the darker frame for the same as the usual one, would pull them away
    // from 136 by more than 15.
    for (const int y : {201, 202, 203}) EXPECT_NEAR(picture.luma(300, y), lines(1)(300, y).luma, 15) << y;
}

// A picture of three frames, the first of which is the usual exposure.
std::unique_ptr<PictralData> fusedBracket(const std::function<Scene(int frame, float exposure)>& exposed) {
    // Exposures of 1, 1/4 and 2. The scene that the caller returns must show its light at the
    // exposure it is given, or the frames would contradict their evValue.
    constexpr int kEvs[] = {0, -12, 6};
    std::vector<AHardwareBuffer*> images;
    for (int i = 0; i < 3; ++i) images.push_back(draw(exposed(i, std::exp2(kEvs[i] / 6.f)), 1, i + 1));
    auto record = recordOf(images);
    for (int i = 0; i < 3; ++i) record->vynInputBuff[i].evValue = kEvs[i];
    // An ASSERT macro can't stand here, since it returns without a value and this function has one
    // to return. After a failure the caller gets the record as it is.
    EXPECT_EQ(words(ALGO_TYPE_HDR).process(record.get()), 0);
    return record;
}
// The first pose moves nothing, so the first frame shows the scene as the coordinates in the tests
// have it. The others shift it by up to 14 pixels, which uncovers strips at the borders.
constexpr Pose kHand[] = {{}, {14, -9, 0.002f}, {-12, 8, -0.002f}};

// What moves in the other frames or leaves them looks as if it had stood still.
TEST(Algorithms, BracketsShowWhatMovesOnceAndTheirBordersInFull) {
    constexpr int kBalls[] = {100, 180, 240};
    const auto fused = [](const std::function<Scene(int frame)>& sceneOf) {
        return fusedBracket([&](int i, float exposure) {
            // Light multiplied by the exposure means coded values multiplied by its power 1 / 2.2.
            // At a quarter of the light the factor is 0.53, so a luma of 100 becomes 53, and a
            // chroma 20 away from the neutral 128 comes to be 10.7 away.
            return [factor = std::pow(exposure, 1 / 2.2f), scene = sceneOf(i)](float x, float y) {
                const Samples samples = scene(x, y);
                const auto chroma = [&](int i) { return 128 + factor * (samples.chroma[i] - 128); };
                return Samples{factor * samples.luma, {chroma(0), chroma(1)}};
            };
        });
    };
    // The root of the mean square of the differences.
    const auto error = [&](const Area& area, const std::function<Scene(int frame)>& sceneOf) {
        // The same fusion runs twice, once with frames that differ and once with the first scene
        // in all of them. Whatever the library does to tones is in both results, so the difference
        // holds just what the movement causes.
        const auto moved = fused(sceneOf), still = fused([&](int) { return sceneOf(0); });
        const Pixels found(moved->vynInputBuff[0].imageBuffer), wanted(still->vynInputBuff[0].imageBuffer);
        return std::sqrt(meanOf(area, [&](int x, int y) {
            const float luma = found.luma(x, y) - wanted.luma(x, y);
            const float red = found.chroma(1, x / 2, y / 2) - wanted.chroma(1, x / 2, y / 2);
            return luma * luma + red * red;
        }));
    };
    for (const bool onlyColour : {false, true})
        EXPECT_LT(error({60, 200, 280, 280}, [&](int i) { return withBall(kBalls[i], 240, onlyColour); }), 4)
            << onlyColour;
    const auto darkOnDark = [&](int i) {
        // A bar 60 pixels wide and ten levels darker than the panel around it, at 100, 180 and 240
        // in turn. In the frame with a quarter of the light the ten levels shrink to about five,
        // so the movement is hard to tell from noise.
        return [left = kBalls[i]](float x, float y) {
            if (x > 320 || y < 100 || y > 400) return stillScene(x, y);
            return Samples{x > left && x < left + 60 ? 39.f : 49.f, {128, 128}};
        };
    };
    EXPECT_LT(error({60, 120, 300, 380}, darkOnDark), 2);
    // Here the camera moves and the scene stands still. The strips are the first and the last nine
    // rows, parts of which a shifted frame doesn't see.
    const auto shaken = [&](int i) { return kHand[i](stillScene); };
    for (const Area& border : {Area{440, 0, 600, 9}, Area{440, 471, 600, 480}})
        EXPECT_LT(error(border, shaken), 4) << border.left << ", " << border.top;
}

using Light = std::array<float, 3>;  // red, green, blue; 1 is white in the usual exposure

// As a camera shows it that makes colours stronger, from 1 on.
Samples shown(Light light, float exposure, float strength = 1) {
    // The light is a copy, so it is changed in place. Each colour is cut off by itself, and this
    // comes before the strengthening as in the sensor: orange {4, 0.7, 0.05} arrives as {1, 0.7,
    // 0.05} and has lost its hue.
    for (float& colour : light) colour = std::min(colour * exposure, 1.f);
    // Colours are moved away from their mean by the factor strength. With 1 they stay as they are,
    // and grey stays grey with any strength.
    const float grey = (light[0] + light[1] + light[2]) / 3;
    for (float& colour : light)
        colour = 255 * std::pow(std::clamp(grey + strength * (colour - grey), 0.f, 1.f), 1 / 2.2f);
    // From here on the light holds coded values from 0 to 255. The weights are those of BT.601,
    // and 0.713 and 0.564 scale the differences so that they stay within 128 around the middle.
    // The red difference comes first, then the blue one.
    const float luma = 0.299f * light[0] + 0.587f * light[1] + 0.114f * light[2];
    return {luma, {128 + 0.713f * (light[0] - luma), 128 + 0.564f * (light[2] - luma)}};
}

// Where red is cut off, the camera turns orange to yellow. Gold is so bright that only its blue isn't cut off.
TEST(Algorithms, BracketsKeepTheColoursOfBrightThings) {
    const auto chromaOf = [](int i, const Light& thing, float brightestWall) {
        const auto record = fusedBracket([&](int, float exposure) {
            return [=](float x, float y) {
                // The wall grows brighter from left to right, so the disc has darker and lighter
                // surroundings at the same time.
                const float wall = brightestWall * x / kWidth;
                return shown(std::hypot(x - 320, y - 240) < 60 ? thing : Light{wall, wall, wall}, exposure, 1.3f);
            };
        });
        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        // The square lies well inside the disc. Its middle (160, 120) in chroma samples is (320,
        // 240) in the scene.
        return meanOf({145, 105, 175, 135}, [&](int x, int y) { return picture.chroma(i, x, y); });
    };
    // In the usual frame the orange has a red chroma of about 163, as red is cut off at 1. In the
    // frame with a quarter of the light red just fits, and the value is about 216. The limit of
    // 188 can't be reached with the colour of the usual frame.
    EXPECT_GT(chromaOf(0, {4, 0.7f, 0.05f}, 2), 128 + 60);
    // The same for the blue chroma: the usual frame shows the gold with about 85, the darker one
    // with about 9. The limit is 68.
    EXPECT_LT(chromaOf(1, {3.8f, 3, 0.5f}, 1), 128 - 60);
}

// Only the darker frame sees how bright the sky is. Whoever wears orange is as bright as the wall, and in the brighter
// frame partly white.
TEST(Algorithms, BracketsOfBrightScenesLookAsIfNothingHadMoved) {
    using Place = std::function<Light(float x, float y)>;
    // The orange is coded with a luma of about 165 and the grey wall below with 164. In luma
    // nobody seems to walk there, so colour has to give the movement away.
    constexpr Light kBark{0.03f, 0.03f, 0.02f}, kOrange{0.9f, 0.3f, 0.03f};
    const Place whiteSky = [](float x, float y) {
        // The sky varies by a fifth up and down. Its weakest colour is at least 1.6 * 0.8 = 1.28
        // and so white in the usual frame; its strongest is 2.4 * 1.2 / 4 = 0.72 at a quarter of
        // the light and fits.
        const float cloud = 1 + 0.2f * std::sin(x * 0.02f) * std::sin(y * 0.03f);
        return Light{1.6f * cloud, 1.9f * cloud, 2.4f * cloud};
    };
    // Just blue is beyond 1 in the usual frame. Red and green still tell something there, other
    // than with the white sky.
    const Place blueSky = [](float, float y) { return Light{0.3f + y / 4000, 0.6f + y / 4000, 1.6f}; };
    const Place wall = [](float, float) { return Light{0.38f, 0.38f, 0.38f}; };
    const Place branches = [&](float x, float y) {
        constexpr struct {
            float x, slope, width;
        } kBranches[] = {{60, 0.3f, 7},  {130, -0.2f, 4}, {190, 0.7f, 5}, {330, -0.5f, 8},
                         {360, 0.4f, 4}, {520, -0.9f, 6}, {560, 0.1f, 5}};
        const bool isOne = std::any_of(std::begin(kBranches), std::end(kBranches), [&](const auto& branch) {
            // Measured along the row, so a slanting branch is somewhat thinner than its width
            // says.
            return std::abs(x - branch.x - branch.slope * y) < branch.width / 2;
        });
        return isOne ? kBark : whiteSky(x, y);
    };
    const struct {
        const char* what;
        Place background;
        Light clothes;
        bool isHandHeld;
    } cases[] = {{"branches", branches, {}, true},
                 {"white sky", whiteSky, {0.05f, 0.04f, 0.1f}, false},
                 {"blue sky", blueSky, {0.05f, 0.04f, 0.1f}, false},
                 {"orange", wall, kOrange, false}};
    for (const auto& [what, background, clothes, isHandHeld] : cases) {
        // Names from a structured binding can't be captured directly in C++17, hence the captures
        // with an initialiser here and in the next lambda.
        const auto lightAt = [&, &background = background, &clothes = clothes, isWalking = !isHandHeld](
                                 float x, float y, float walked) {
            // The ground below row 400 has fine structure and doesn't walk along, so there is
            // something by which the frames can be aligned even under a plain sky or wall.
            if (y > 400) return Light{0.1f, 0.1f + 0.05f * std::sin(0.0005f * x * x + 0.1f * y), 0.05f};
            return isWalking && y > 200 && std::abs(x - 300 - walked) < 25 ? clothes : background(x, y);
        };
        const auto fused = [&, &isHandHeld = isHandHeld](bool isStill) {
            return fusedBracket([&, isStill](int i, float exposure) {
                // The figure is 50 pixels wide, so it covers 275 to 325 in the first frame, 365 to
                // 415 in the second and 245 to 295 in the third. In the darker frame it therefore
                // hides sky that the first one shows white.
                constexpr float kWalked[] = {0, 90, -30};
                const Scene scene = [&lightAt, exposure, walked = isStill ? 0 : kWalked[i]](float x, float y) {
                    return shown(lightAt(x, y, walked), exposure);
                };
                // For the comparison both movements are left out: nobody walks and the camera is
                // held still.
                return isHandHeld && !isStill ? kHand[i](scene) : scene;
            });
        };
        const auto moved = fused(false), still = fused(true);
        const Pixels found(moved->vynInputBuff[0].imageBuffer), wanted(still->vynInputBuff[0].imageBuffer);
        // The condition counts as 0 or 1, so the mean is the share of pixels that are off by more
        // than ten levels. At most one in a hundred may be.
        const float differs = meanOf({0, 0, kWidth, kHeight}, [&](int x, int y) {
            const float luma = found.luma(x, y) - wanted.luma(x, y);
            const float red = found.chroma(0, x / 2, y / 2) - wanted.chroma(0, x / 2, y / 2);
            return std::max(std::abs(luma), std::abs(red)) > 10;
        });
        EXPECT_LT(differs, 0.01f) << what;
    }
}

// The frame that sees the cloud shows less of the ground than the others, or more. No line remains above the house.
TEST(Algorithms, BracketsKeepTheCloudsOfAPaleSkyWhenTheCameraMoves) {
    for (const float way : {-10.f, 12.f}) {
        SCOPED_TRACE(way);
        const auto record = fusedBracket([way](int i, float exposure) {
            // Just the darker frame is shifted, upwards or downwards. It is the one that the sky
            // has to be taken from, so its border and its misplaced roof are what could leave
            // traces.
            return Pose{0, i == 1 ? way : 0, 0}([exposure](float x, float y) {
                const float ground = 0.1f + 0.05f * std::sin(0.0005f * x * x + 0.1f * y);
                const bool isHouse = x > 100 && x < 230 && y > 256;
                // Cloud and sky are both white in the usual frame. At a quarter of the light they
                // are 0.3 and 0.7, well apart.
                const float sky = std::hypot(x - 300, y - 120) < 35 ? 1.2f : 2.8f;
                const float light = y > 320 ? ground : isHouse ? 0.35f : sky;
                return shown({light, light, light}, exposure);
            });
        });
        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        EXPECT_LT(picture.luma(300, 120), picture.luma(400, 120) - 8);
        const auto luma = [&](int x, int y) { return picture.luma(x, y); };
        // Compares the two rows right above the roof at 256 with six rows further up. A seam from
        // the shifted frame would make the first strip brighter or darker than the plain sky.
        EXPECT_NEAR(meanOf({110, 254, 220, 256}, luma), meanOf({110, 244, 220, 250}, luma), 2);
    }
}

TEST(Algorithms, BracketsLeaveOutFramesOfAnotherSize) {
    // Tried as a darker and as a brighter frame. The odd one has to be passed over without an
    // error, and the picture must come out practically as drawn.
    for (const int other : {-12, 12}) {
        auto record = recordOf({draw(stillScene, 0), newImage(kNv21, 320, 240)});
        record->vynInputBuff[1].evValue = other;
        ASSERT_EQ(words(ALGO_TYPE_HDR).process(record.get()), 0);
        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        EXPECT_NEAR(picture.luma(600, 400), stillScene(600.5f, 400.5f).luma, 1);
    }
}

// ---- one picture

TEST(Algorithms, DenoisingKeepsEdges) {
    for (const uint32_t format : {kNv21, kP010}) {
        SCOPED_TRACE(format);
        auto record = recordOf({draw(stillScene, kNoise, 1, format)});
        // Denoising works in the buffer it is given, as the check after the call demands. So
        // everything about the noisy picture has to be measured before, and a reference to the
        // buffer would not preserve it.
        AHardwareBuffer* const image = record->vynInputBuff[0].imageBuffer;
        const float noise = noiseOf(Pixels(image)), colourNoise = colourNoiseOf(Pixels(image));
        const Edge before = edgeOf(Pixels(image));
        ASSERT_EQ(words(ALGO_TYPE_LPNR).process(record.get()), 0);
        ASSERT_EQ(record->vynInputBuff[0].imageBuffer, image);
        EXPECT_LT(noiseOf(Pixels(image)), 0.3f * noise);
        EXPECT_LT(colourNoiseOf(Pixels(image)), 0.3f * colourNoise);
        EXPECT_LT(edgeOf(Pixels(image)).width, before.width + 0.3f);
        EXPECT_GT(patternIn(Pixels(image)), 0.8f);
    }
}

// The colours of sunlight turn white one after the other. Nothing in the second picture is nearly as bright as its
// window.
TEST(Algorithms, DenoisingCleansWhatIsBesideWhite) {
    // Times the parts 1, 0.95 and 0.83, red is cut off left of column 312, green left of 279 and
    // blue left of 182. Across the area from 270 to 340 the count of cut colours thus goes from
    // two to none, and the noise of luma changes with it.
    const std::function<float(float x)> sunlight = [](float x) { return 380 - 0.4f * x; };
    const std::function<float(float x)> window = [](float x) { return x < 320 ? 600.f : 100.f; };
    for (const auto& [light, area] :
         {std::pair(sunlight, Area{270, 40, 340, 440}), {window, Area{400, 40, 600, 440}}}) {
        // The noise is added to the colours before they are cut off, and for this reason draw gets
        // 0 as its own. Added afterwards it would also lie on white, where a real picture has
        // none. The lambda is mutable because the random numbers go on from pixel to pixel.
        const Scene seen = [&light = light, random = std::mt19937(1)](float x, float) mutable {
            std::normal_distribution<float> grain(0, kNoise);
            const auto colour = [&](float part) { return std::min(part * light(x) + grain(random), 255.f); };
            return Samples{0.299f * colour(1) + 0.587f * colour(0.95f) + 0.114f * colour(0.83f), {128, 128}};
        };
        auto record = recordOf({draw(seen, 0)});
        // The light depends on the column alone, so two pixels above each other differ by nothing
        // but noise. The difference of two independent values has twice their variance, hence the
        // half.
        const auto grain = [&, &area = area] {
            const Pixels picture(record->vynInputBuff[0].imageBuffer);
            return std::sqrt(meanOf(area, [&](int x, int y) {
                const float change = picture.luma(x, y) - picture.luma(x, y + 1);
                return change * change / 2;
            }));
        };
        const float before = grain();
        ASSERT_EQ(words(ALGO_TYPE_LPNR).process(record.get()), 0);
        EXPECT_LT(grain(), 0.25f * before) << light(area.left);
    }
}

// Drawn pictures have no noise, which their plain parts tell.
TEST(Algorithms, DenoisingLeavesDrawnPicturesAsTheyAre) {
    const Scene speckled = [](float x, float y) {
        // The left half is quite plain, and the right half has a pattern that looks like noise of
        // up to 8 levels. Just the left half can tell that the picture has none.
        return Samples{x > 320 ? 150 + 8 * std::sin(0.37f * x * x + 7.3f * y) : 150.f, {128, 128}};
    };
    // The library may write into the picture it gets, so the comparison needs a second drawing of
    // the same scene.
    const BufferRef drawn(draw(speckled, 0));
    auto record = recordOf({draw(speckled, 0)});
    ASSERT_EQ(words(ALGO_TYPE_LPNR).process(record.get()), 0);
    const Pixels before(drawn.get()), after(record->vynInputBuff[0].imageBuffer);
    EXPECT_EQ(meanOf({0, 0, kWidth, kHeight}, [&](int x, int y) { return before.luma(x, y) != after.luma(x, y); }), 0);
}

TEST(Algorithms, SharpeningMakesEdgesSteepWithoutHalos) {
    const Scene soft = [](float x, float y) {
        Samples samples = stillScene(x, y);
        // Takes the edge's own slope away and puts one of softness 3 in its place. Far from the
        // edge both terms are 1 or -1 and cancel each other, so the rest of the scene stays as it
        // is.
        samples.luma +=
            (kBright - kDark) / 2 * (std::tanh((x - edgeAt(y)) / 3) - std::tanh((x - edgeAt(y)) / kEdgeSoftness));
        return samples;
    };
    auto record = recordOf({draw(soft, 1)});
    AHardwareBuffer* const image = record->vynInputBuff[0].imageBuffer;
    const Edge before = edgeOf(Pixels(image));
    const float noise = noiseOf(Pixels(image));
    ASSERT_EQ(words(ALGO_TYPE_AI_DEBLUR).process(record.get()), 0);
    const Edge after = edgeOf(Pixels(image));
    // Width alone could be won by overdoing it. The checks that follow hold the price down: the
    // edge may not wander, swing beyond its two sides noticeably more than before, or bring more
    // than a quarter of additional noise.
    EXPECT_LT(after.width, 0.95f * before.width);
    EXPECT_NEAR(after.place, before.place, 0.1f);
    EXPECT_LT(after.overshoot, before.overshoot + 0.05f);
    EXPECT_LT(noiseOf(Pixels(image)), 1.25f * noise);
}

TEST(Algorithms, TheLastStepsLeaveThePictureCloserToTheScene) {
    auto record = burst(kNv21);
    const auto error = [&record] {
        const Pixels pixels(record->vynInputBuff[0].imageBuffer);
        // The distance from the scene without noise, as the root of the mean square. It counts
        // both noise that is left and detail that is lost, so neither blurring nor sharpening can
        // win by itself.
        return std::sqrt(meanOf({16, 16, 410, kHeight - 16}, [&](int x, int y) {
            const float difference = pixels.luma(x, y) - stillScene(x + 0.5f, y + 0.5f).luma;
            return difference * difference;
        }));
    };
    ASSERT_EQ(words(ALGO_TYPE_MFLL).process(record.get()), 0);
    const float merged = error();
    for (const AlgoType type : {ALGO_TYPE_LPNR, ALGO_TYPE_AI_DEBLUR}) ASSERT_EQ(words(type).process(record.get()), 0);
    EXPECT_LT(error(), 0.9f * merged);
}

TEST(Algorithms, FacesLoseTheirSpotsAndKeepTheirOutlines) {
    const Scene spots = [](float x, float y) {
        Samples samples = stillScene(x, y);
        const float column = std::floor(x / 24), row = std::floor(y / 24);
        // One spot in the middle of each cell of 24 x 24 pixels.
        const float fromMiddle = std::hypot(x - 24 * column - 12, y - 24 * row - 12);
        // The strength changes from cell to cell between -10 and 10, so there are dark and bright
        // spots. At the corner of a cell the square of the distance is 288, and exp(-9) leaves
        // nothing of the spot, so the cells join without a seam.
        samples.luma += 10 * std::sin(column * 12.9f + row * 78.2f) * std::exp(-fromMiddle * fromMiddle / 32);
        return samples;
    };
    auto record = recordOf({draw(spots, 0)});
    record->logicMetadata[0] = faceAt({80, 80, 440, 400});
    AHardwareBuffer* const image = record->vynInputBuff[0].imageBuffer;
    const auto spotsIn = [&](const Area& area) {
        const Pixels picture(image);
        return deviationOf(area, [&](int x, int y) { return picture.luma(x, y); });
    };
    // The face reaches from column 80 to 440 and from row 80 to 400. The cheek lies inside it; the
    // outer strip ends two pixels before it and has to stay exactly as it was.
    constexpr Area kCheek{160, 200, 240, 280}, kOutside{20, 20, 78, 440};
    const float cheek = spotsIn(kCheek), outside = spotsIn(kOutside);
    const Edge edge = edgeOf(Pixels(image));
    ASSERT_EQ(words(ALGO_TYPE_FACE_BEAUTY).process(record.get()), 0);
    EXPECT_LT(spotsIn(kCheek), 0.6f * cheek);
    EXPECT_EQ(spotsIn(kOutside), outside);
    EXPECT_NEAR(edgeOf(Pixels(image)).width, edge.width, 0.3f);
}

// ---- masks

class StoredMasks : public android::IPreProcessorResultCallback {
public:
    // Puts the result into the record itself. The true marks it as read from disk, which the test
    // asks for later, and the one node is an empty set of masks.
    void syncFetchResult(long jobId, PictralData* data) override {
        data->preProcResult = std::make_shared<VYNPreProcessorResult>(jobId, true);
        data->preProcResult->setNodeResult(PRE_PROC_NODE_SEGMENT, std::make_unique<SegResultIOFormat>());
    }
    // Gives nothing, so the stored masks can reach the record through the other form alone.
    VYNPreProcessorResult* syncFetchResult(long) override { return nullptr; }
};

TEST(Algorithms, MasksShowPeople) {
    const Scene portrait = [](float x, float y) {
        // An ellipse as the face and a disc of radius 20 as the hand. The rectangle of the face in
        // the metadata encloses the ellipse exactly: 320 - 50 to 320 + 50 and 140 - 65 to 140 +
        // 65.
        const bool isSkin = std::hypot((x - 320) / 50, (y - 140) / 65) < 1 || std::hypot(x - 440, y - 200) < 20;
        return isSkin ? Samples{150, {155, 105}} : Samples{100, {128, 128}};
    };
    for (const uint32_t format : {kNv21, kP010}) {
        auto record = recordOf({draw(portrait, 2, 1, format)});
        record->pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
        record->logicMetadata[0] = faceAt({270, 75, 370, 205});
        record->preProcResult = std::make_shared<VYNPreProcessorResult>(1, false);
        ASSERT_EQ(words(ALGO_TYPE_KELMAR_SEGMENT).process(record.get()), 0);
        const auto result = record->preProcResult->getNodeResult(PRE_PROC_NODE_SEGMENT);
        const auto* const masks = dynamic_cast<SegResultIOFormat*>(result.get());
        ASSERT_TRUE(masks && masks->Portrait.luma);
        // The mask has a size of its own. The row is divided down to a whole number before it is
        // multiplied by the width; in another order the index would land between rows. With a mask
        // of 160 x 120 for 640 x 480 pixels, (320, 140) is row 35, column 80.
        const auto maskAt = [&](int x, int y) {
            return masks->Portrait.luma[y * masks->Portrait.height / kHeight * masks->Portrait.width +
                                        x * masks->Portrait.width / kWidth];
        };
        EXPECT_GT(maskAt(320, 140), 250) << "face";
        // Nothing is drawn at this place; it has the colour of the background. The library has to
        // conclude from the face that there is a body below it.
        EXPECT_GT(maskAt(320, 400), 250) << "chest";
        EXPECT_GT(maskAt(440, 200), 150) << "a hand beside it";
        // Fifty pixels above the middle of the hand and beside the face, so the hand may not
        // spread that far.
        EXPECT_LT(maskAt(440, 150), 20);
        EXPECT_EQ(maskAt(40, 40), 0);
    }
}

TEST(Algorithms, StoredMasksServeAReplay) {
    StoredMasks stored;
    // Without frames nothing can be computed, so success means that the masks were fetched.
    auto record = recordOf({});
    record->pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
    record->pParamsHolder->set("pre_proc_job_flag", 1);
    // The callback travels as a number, which keeps nothing alive. It has to exist until process
    // has returned.
    record->pParamsHolder->set("pre_proc_job_res_cb_ptr", reinterpret_cast<int64_t>(&stored));
    EXPECT_EQ(words(ALGO_TYPE_KELMAR_SEGMENT).process(record.get()), 0);
    ASSERT_TRUE(record->preProcResult);
    EXPECT_TRUE(record->preProcResult->isFromDisk());
    EXPECT_EQ(record->preProcResult->getNodeCount(), 1u);
}

// Grey as a camera sees it, in steps; the last field is red. Each colour has `each` x `each` pixels.
AHardwareBuffer* drawRaw(int each = 1) {
    const auto mosaic = [each](int x, int y) {
        // The fields have 164, 264 and 364 in green, on an offset of 64 that stands for no light.
        const float light = 64 + 100.f * (x / 64 + 1);
        const bool isRight = x / each % 2, isLower = y / each % 2;
        if (x >= 192) return isRight || isLower ? 80 : 400;
        // Red is at the upper left and blue at the lower right of each group of four, with green
        // at the two other places.
        const bool isRed = !isRight && !isLower, isBlue = isRight && isLower;
        // The sensor sees grey with half as much red and 1 / 1.8 as much blue as green. The first
        // field thus has 164 in green, 114 in red and 119 in blue, and the library has to bring
        // the three together again.
        return static_cast<int>(isRed ? 64 + (light - 64) / 2 : isBlue ? 64 + (light - 64) / 1.8f : light);
    };
    AHardwareBuffer* const raw = newImage(kRaw16, 256, 64);
    const PlaneLock lock(raw, kLockReadWrite);
    // The stride counts bytes, so it is added before the cast to values of two bytes.
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 256; ++x)
            reinterpret_cast<uint16_t*>(lock.planes.planes[0].data + y * lock.planes.planes[0].rowStride)[x] =
                mosaic(x, y);
    return raw;
}

TEST(Algorithms, RawImagesAreDeveloped) {
    const struct { bool wantsFile, isMosaicOfFours; } cases[] = {{false, false}, {true, false}, {false, true}};
    for (const auto& [wantsFile, isMosaicOfFours] : cases) {
        SCOPED_TRACE(testing::Message() << wantsFile << isMosaicOfFours);
        AHardwareBuffer* const raw = drawRaw(isMosaicOfFours ? 2 : 1);
        auto record = recordOf({raw});
        record->pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
        // The number isn't used as an open file by the test. Its presence is what tells the
        // library that the raw image will still be needed.
        if (wantsFile) record->pParamsHolder->set("dng_fd", 5);
        if (isMosaicOfFours) record->pParamsHolder->set("capture_feature_type", 56);
        ASSERT_EQ(words(ALGO_TYPE_RAW2YUV).process(record.get()), 0);
        // The raw image is handed on in the record if a file is wanted, and isn't kept there
        // otherwise.
        EXPECT_EQ(record->rawImage ? record->rawImage->buffer : nullptr, wantsFile ? raw : nullptr);

        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        for (int field = 0; field < 3; ++field) {
            // The middle of a field, at 32, 96 and 160. The red field isn't part of this loop, as
            // it is neither brighter in luma by rule nor grey.
            const int x = field * 64 + 32;
            EXPECT_GT(picture.luma(x, 32), field == 0 ? 20 : picture.luma(x - 64, 32) + 20);
            EXPECT_NEAR(picture.luma(x, 32), picture.luma(x + 1, 33), 1) << "no trace of the mosaic";
            for (const int i : {0, 1}) EXPECT_NEAR(picture.chroma(i, x / 2, 16), 128, 2);
        }
        // Chroma column 112 is column 224 of the picture, in the middle of the red field.
        EXPECT_GT(picture.chroma(0, 112, 16), 180);
        EXPECT_LT(picture.chroma(1, 112, 16), 115);
    }

    // The client knows better which filter stands where; and a camera without filters sees no colours.
    const MetaRef camera(allocate_camera_metadata(2, 64));
    for (const uint8_t arrangement : {3, 5}) {
        ASSERT_EQ(
            0, VYNMetadata::setMetadata(camera.get(), ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, &arrangement, 1));
        auto record = recordOf({drawRaw()});
        record->staticMetadata = camera.get();
        record->pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
        // In Android's numbering 3 means that blue comes first and 0 that red does, and drawRaw
        // puts red first. Without the parameter red and blue would be exchanged. In the other
        // round 5 stands for a sensor without colour filters, so even the red field has to come
        // out grey.
        if (arrangement == 3) record->pParamsHolder->set("dng_bayer_pattern_type", 0);
        ASSERT_EQ(words(ALGO_TYPE_RAW2YUV).process(record.get()), 0);
        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        for (const int i : {0, 1}) EXPECT_NEAR(picture.chroma(i, 16, 16), 128, 2);
        if (arrangement == 3)
            EXPECT_GT(picture.chroma(0, 112, 16), 180);
        else
            EXPECT_NEAR(picture.chroma(0, 112, 16), 128, 2);
        // The metadata belongs to camera and serves both rounds, so the record lets go of it
        // before it ends.
        record->staticMetadata = nullptr;
    }

    auto picture = recordOf({draw(stillScene, 0)});
    // A picture that is developed already has to stay in its place, and the step still reports
    // success.
    AHardwareBuffer* const image = picture->vynInputBuff[0].imageBuffer;
    EXPECT_EQ(words(ALGO_TYPE_PRE_RAW2YUV).process(picture.get()), 0);
    EXPECT_EQ(picture->vynInputBuff[0].imageBuffer, image);
}

// A grey wall around a lamp, at whose light the sensor is full.
TEST(Algorithms, RawImagesHaveNoColoursAroundOverexposedParts) {
    AHardwareBuffer* const raw = newImage(kRaw16, 256, 64);
    {
        // The lock ends with this block, so the pixels are written and released before the library
        // reads them.
        const PlaneLock lock(raw, kLockReadWrite);
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 256; ++x) {
                // Odd sums of x and y are green, and of the others the odd rows are blue and the
                // even ones red. In the lamp even red gets 4 / 2 = 2 and is full like the others.
                // Equal full values multiplied by 2 and 1.8 for red and blue would turn magenta,
                // which is the colour that may not spread to the wall.
                const float light = (x >= 100 && x < 160 ? 4 : 0.3f) / ((x + y) % 2 ? 1 : y % 2 ? 1.8f : 2);
                reinterpret_cast<uint16_t*>(lock.planes.planes[0].data + y * lock.planes.planes[0].rowStride)[x] =
                    static_cast<uint16_t>(64 + 959 * std::min(light, 1.f));
            }
    }
    auto record = recordOf({raw});
    ASSERT_EQ(words(ALGO_TYPE_RAW2YUV).process(record.get()), 0);
    const Pixels picture(record->vynInputBuff[0].imageBuffer);
    // Chroma columns 40 to 89 are columns 80 to 179 of the picture. They contain the lamp from 100
    // to 159 and about twenty pixels of wall on both sides.
    for (int x = 40; x < 90; ++x)
        for (const int i : {0, 1}) EXPECT_NEAR(picture.chroma(i, x, 16), 128, 16) << x;
}

TEST(Algorithms, QuickPicturesShowThePartThatIsWanted) {
    // Makes the path on the phone lead to the library built here. It has to stand before the
    // processing and to live as long as it.
    const standin::Phone phone;
    phone.library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");
    auto record = recordOf({drawRaw()});
    record->pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
    record->pParamsHolder->set("output_width", 32);
    record->pParamsHolder->set("output_height", 16);
    // Counted in pixels of a sensor with twice as many.
    static_cast<android::__tag_rect&>(record->cropRect) = {2 * 128, 0, 2 * 256, 2 * 64};
    // The crop halves to columns 128 to 256 of the raw image, its last two fields. These 128 x 64
    // pixels become 32 x 16, a quarter in each direction. Chroma column 4 then is column 128 + 4 *
    // 8 = 160 of the raw image, and chroma column 12 is 224.
    ASSERT_EQ(words(ALGO_TYPE_RAW2YUV).refProcess(record.get()), 0);
    const Pixels picture(record->vynInputBuff[0].imageBuffer);
    VynBufferDesc desc;
    camVynBufferDesc(record->vynInputBuff[0].imageBuffer, &desc);
    EXPECT_EQ(std::pair(desc.width, desc.height), std::pair(32u, 16u));
    EXPECT_NEAR(picture.chroma(0, 4, 4), 128, 3) << "the third field";
    EXPECT_GT(picture.chroma(0, 12, 4), 180) << "and the red one";
}

// Stripes in the dark and in the light, which the usual exposure shows white.
TEST(Algorithms, RawBracketsShowWhatOneExposureCannot) {
    constexpr float kExposures[] = {1, 0.25f, 4};
    constexpr int kEvs[] = {0, -12, 12};
    const auto bracket = [&] {
        std::vector<AHardwareBuffer*> images;
        for (const float exposure : kExposures) {
            images.push_back(newImage(kRaw16, 256, 64));
            // Declared inside the loop, so each image is unlocked before the next one is made and
            // before the record gets it.
            const PlaneLock lock(images.back(), kLockReadWrite);
            const VynBufferPlane& plane = lock.planes.planes[0];
            for (int y = 0; y < 64; ++y) {
                for (int x = 0; x < 256; ++x) {
                    // Stripes of eight pixels at full and at 0.6 of the light. On the right that
                    // is 2 and 1.2, beyond 1 in the usual exposure, while a quarter of it gives
                    // 0.5 and 0.3 and fits.
                    const float light = (x < 128 ? 0.01f : 2) * (x / 8 % 2 ? 1 : 0.6f) * exposure;
                    const float gain = (x + y) % 2 ? 1 : y % 2 ? 1.8f : 2;
                    reinterpret_cast<uint16_t*>(plane.data + y * plane.rowStride)[x] =
                        static_cast<uint16_t>(64 + 959 * std::min(light / gain, 1.f));
                }
            }
        }
        auto record = recordOf(images);
        for (int i = 0; i < 3; ++i) record->vynInputBuff[i].evValue = kEvs[i];
        return record;
    };
    const auto contrast = [](const PictralData& record, int x) {
        const Pixels picture(record.vynInputBuff[0].imageBuffer);
        // For an x that is a multiple of 16, x + 4 is the middle of a darker stripe and x + 12 the
        // middle of the brighter one beside it. So a visible pattern gives a positive number.
        return picture.luma(x + 12, 32) - picture.luma(x + 4, 32);
    };
    // The bracket is made anew for each algorithm, since processing replaces the first image. This
    // one is developed without fusion and serves as the measure for the two others.
    const auto single = bracket();
    ASSERT_EQ(words(ALGO_TYPE_RAW2YUV).process(single.get()), 0);
    EXPECT_EQ(contrast(*single, 192), 0);
    for (const AlgoType type : {ALGO_TYPE_TURBO_HDR, ALGO_TYPE_HYBRIDRAW}) {
        const auto record = bracket();
        ASSERT_EQ(words(type).process(record.get()), 0);
        EXPECT_GT(contrast(*record, 192), 10);
        EXPECT_GT(contrast(*record, 64), contrast(*single, 64));
    }
}

// A white sign, half as wide as the picture is shown, a tenth from the left and from below.
TEST(Algorithms, WatermarksStandUprightAtTheirPlace) {
    for (const int orientation : {0, 90, 180, 270}) {
        SCOPED_TRACE(orientation);
        auto record = recordOf({newImage(kNv21, 200, 100)});
        {
            const PlaneLock lock(record->vynInputBuff[0].imageBuffer, kLockReadWrite);
            // One value for the whole buffer, luma and chroma together, so the places around the
            // sign can be compared with exactly 50.
            memset(lock.planes.planes[0].data, 50, lock.planes.size);
        }
        camera_metadata* const metadata = allocate_camera_metadata(1, 16);
        add_camera_metadata_entry(metadata, ANDROID_JPEG_ORIENTATION, &orientation, 1);
        record->logicMetadata[0] = metadata;
        std::vector<uint8_t> bitmap(500 * 100 * 4, 255);
        slogan_info_t& sign = record->sloganInfo.sloganInfos[0];
        sign.refWidth = 1000;
        sign.sloganWidth = 500;
        sign.sloganHeight = 100;
        // The address of the bitmap is passed as decimal text, which keeps nothing alive. The
        // vector has to exist, and may not grow, until process has returned.
        sign.reserveValue = {{"waterwarkbmpobj", std::to_string(reinterpret_cast<uintptr_t>(bitmap.data()))},
                             {"watermark_border_x", "100"},
                             {"watermark_border_Y", "100"}};
        ASSERT_EQ(words(ALGO_TYPE_WATERMARK).process(record.get()), 0);
        // The record was declared first and so outlives the bitmap. The entries that name its
        // address are cleared while it still exists.
        record->sloganInfo.reset();

        const bool isTurned = orientation % 180 != 0;
        const int width = isTurned ? 100 : 200, height = isTurned ? 200 : 100;
        const Pixels picture(record->vynInputBuff[0].imageBuffer);
        // Takes a place in the picture as a viewer sees it and reads the stored pixel. At 90 the
        // picture is turned clockwise for display, so the viewer's upper left corner (0, 0) is the
        // stored pixel (0, 99), at the lower left.
        const auto shown = [&](int x, int y) {
            return orientation == 0     ? picture.luma(x, y)
                   : orientation == 90  ? picture.luma(y, 99 - x)
                   : orientation == 180 ? picture.luma(199 - x, 99 - y)
                                        : picture.luma(199 - y, x);
        };
        // All measures are parts of the shown width, as refWidth is 1000. Upright, with 200 x 100,
        // the sign spans columns 20 to 120 and rows 60 to 80. Turned, with 100 x 200, it spans 10
        // to 60 and 180 to 190.
        const int left = width / 10, right = width * 6 / 10, top = height - width / 5, bottom = height - width / 10;
        for (const int x : {left, right - 1})
            for (const int y : {top, bottom - 1}) EXPECT_GT(shown(x, y), 200) << x << ", " << y;
        // The pixel that touches the sign is left out on each side, so that a smoothed border is
        // allowed. From the second one on the picture must be untouched.
        for (const int x : {left - 2, right + 1}) EXPECT_EQ(shown(x, top + 3), 50) << x;
        for (const int y : {top - 2, bottom + 1}) EXPECT_EQ(shown(left + 3, y), 50) << y;
    }
}

TEST(Algorithms, PicturesAreScaledToTheSizeThatTheClientWants) {
    const standin::Phone phone;
    phone.library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");
    auto record = recordOf({draw(stillScene, 0)});
    record->pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
    record->pParamsHolder->set("output_width", 960);
    record->pParamsHolder->set("output_height", 720);
    record->upscaleRect = {160, 120, 480, 360};
    // Has to come before the next line, which follows pLocalHDRInfo without a check.
    record->allocSideRecords();
    android::LocalHDRInfo& hdr = *record->pLocalHDRInfo;
    hdr.localHdrData.gainMapWidth = 160;
    hdr.localHdrData.gainMapHeight = 120;
    hdr.gainMapBuffer = newImage(kBlob, 160 * 120, 1);
    {
        const PlaneLock map(hdr.gainMapBuffer, kLockReadWrite);
        // The value is column plus row, so a pixel tells where it came from. Sums above 255 wrap
        // around near the lower right corner, but the part looked at below ends at 119 + 89 = 208.
        for (int i = 0; i < 160 * 120; ++i) map.planes.planes[0].data[i] = i % 160 + i / 160;
    }
    ASSERT_EQ(words(ALGO_TYPE_UPSCALE).process(record.get()), 0);
    VynBufferDesc desc;
    camVynBufferDesc(record->vynInputBuff[0].imageBuffer, &desc);
    EXPECT_EQ(desc.width, 960u);
    EXPECT_EQ(desc.height, 720u);
    const Pixels picture(record->vynInputBuff[0].imageBuffer);
    // The rectangle of 320 x 240 is enlarged three times. Output (300, 360) is therefore (160 +
    // 100, 120 + 120) in the scene, and (600, 360) is (360, 240).
    EXPECT_NEAR(picture.luma(300, 360), stillScene(260, 240).luma, 3);
    EXPECT_NEAR(picture.luma(600, 360), stillScene(360, 240).luma, 3);

    // The map has a quarter of the picture's width and height, so the rectangle covers its columns
    // 40 to 120 and rows 30 to 90. It is cut to 80 x 60 and not enlarged with the picture, which
    // is why its values can be compared exactly.
    EXPECT_EQ(hdr.localHdrData.gainMapWidth, 80);
    EXPECT_EQ(hdr.localHdrData.gainMapHeight, 60);
    const PlaneLock map(hdr.gainMapBuffer, kLockRead);
    EXPECT_EQ(map.planes.planes[0].data[0], 40 + 30) << "the gain map shows the same part";
    EXPECT_EQ(map.planes.planes[0].data[80 * 60 - 1], 119 + 89);
}

// ---- what the library learns from it

TEST(Algorithms, PipelinesRunTheListedAlgorithmsAndThenDeliver) {
    auto* const byId = entry<android::quillalgos::getSubAlgoInfoById>("getSubAlgoInfoById");
    // These pointers are static members, so they hold for all pipelines and stay set after the
    // test. They have to be there before getAlgoUnitFuncPtr is asked below.
    android::pipeline::ProcPipeline::m_getFuncInfoById = byId;
    android::pipeline::ProcPipeline::m_getFuncInfoByMainAlgo =
        entry<android::quillalgos::getSubAlgoInfoByMainAlgo>("getSubAlgoInfoByMainAlgo");
    PipelineManager* const manager = entry<android::quillalgos::getPipelineInstance>("getPipelineInstance")();
    PictralData record;
    record.pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
    record.frameNum = 4;
    // The merge isn't the first in the list. The plan has to find it wherever it stands and to put
    // it into a pipeline of its own.
    record.algoFlag = {ALGO_TYPE_LPNR, ALGO_TYPE_MFLL, ALGO_TYPE_PF, ALGO_TYPE_AI_DEBLUR};
    const auto plan = [&](VYNCapMode mode) {
        std::vector<android::pipeline::ProcPipeline> pipelines;
        record.capMode = mode;
        manager->getPipelines(&record, &pipelines);
        return pipelines;
    };

    auto pipelines = plan(CAP_MODE_COMMON);
    ASSERT_EQ(pipelines.size(), 2u);
    EXPECT_EQ(pipelines[0].pipelineName, "mergeFrames");
    EXPECT_EQ(pipelines[0].unitDescs.size(), 3u);
    // The merge waits for as many frames as frameNum says.
    EXPECT_EQ(pipelines[0].dataDependency[0].count, 4);
    EXPECT_EQ(pipelines[0].getAlgoUnitFuncPtr(1), words(ALGO_TYPE_MFLL).process);
    // The second pipeline works on the merged picture, so it depends on the first one by its name
    // as well as on the end of the capture.
    EXPECT_EQ(pipelines[1].flowDependency, (std::vector<std::string>{"mergeFrames", "endCaptureParallelProc"}));
    ASSERT_EQ(pipelines[1].unitDescs.size(), 7u);
    EXPECT_EQ(pipelines[1].getAlgoUnitSubAlgoType(6), SUB_ALGO_POST_PROCESS);

    // The value is the text "0" and not a number, so the string is spelled out. It changes what
    // the merge waits for: the end of the capture is then its one condition.
    record.pParamsHolder->set("need_call_add_frame", std::string("0"));
    EXPECT_EQ(plan(CAP_MODE_COMMON)[0].flowDependency, std::vector<std::string>{"endCaptureParallelProc"});
    EXPECT_TRUE(plan(CAP_MODE_PROFESSIONAL).empty());
}

TEST(Algorithms, SingleImagesAreBlurredOrFailWithoutMemory) {
    std::vector<IPUAlgoInterfaceFunc> entries;
    entry<android::quillalgos::getIPUAlgoWrapperList>("getIPUAlgoWrapperList")(&entries);
    ASSERT_EQ(entries.size(), 1u);
    const BufferRef from(draw(stillScene, 0, 1)), to(newImage(kNv21));
    const auto params = std::make_shared<android::VYNParamsHolderImpl>();
    // Both pictures travel as addresses in 64-bit numbers. The two references above own them and
    // have to last beyond the calls.
    params->set("input_image_data", int64_t{reinterpret_cast<intptr_t>(from.get())});
    params->set("output_image_addr", int64_t{reinterpret_cast<intptr_t>(to.get())});
    params->set("refocus_rect_width", kWidth / 2);
    params->set("refocus_rect_height", kHeight);
    // Small blocks are still granted, so the algorithm starts and fails at the first one of 50'000
    // bytes or more. It has to report this as an error and not let the exception out. Until the
    // limit is lifted nothing may leave the test, hence EXPECT and not ASSERT: the tests after it
    // would run short of memory, too.
    leastMissingBlock = 50'000;
    EXPECT_NE(entries[0].process(params), 0);
    leastMissingBlock = SIZE_MAX;
    // The same parameters again: the failure before may not have spoilt them or the pictures.
    EXPECT_EQ(entries[0].process(params), 0);
    EXPECT_LT(patternIn(Pixels(to.get())), 0.3f);
}

TEST(Algorithms, TheClientPlansForTheLight) {
    const std::unique_ptr<AlgoClient> client(entry<android::quillalgos::createClient>("createClient")(0));
    android::VYNParamsHolderImpl params;
    decisionInput_info_t input;
    input.mParamsHolder = &params;
    // Plans for one sensitivity. The metadata is freed right after the decision, so the result may
    // not rely on it. The check is an EXPECT because a lambda that returns a value can't contain
    // an ASSERT.
    const auto decide = [&](int32_t iso) {
        camera_metadata* const metadata = allocate_camera_metadata(1, 16);
        add_camera_metadata_entry(metadata, ANDROID_SENSOR_SENSITIVITY, &iso, 1);
        decisionResult_info_t result;
        EXPECT_EQ(client->onPreviewDecision(&result, metadata, &input), 0);
        free_camera_metadata(metadata);
        return result;
    };
    EXPECT_EQ(decide(100).mMultiFrameCount, 1);
    EXPECT_EQ(decide(1600).mMultiFrameCount, 4);
    EXPECT_EQ(decide(1600).mVynAlgoFlag.front(), "vyn_algo_mfll");
    // The parameter stays in params for the decisions that follow, so the cases without
    // overexposure have to come before it. With it, even the low sensitivity that needed one frame
    // above gets a bracket, with the darker frame second and the brighter one third.
    params.set("asd_over_exposure_ratio", 0.2f);
    const decisionResult_info_t bracket = decide(100);
    EXPECT_EQ(bracket.mVynAlgoFlag.front(), "vyn_algo_hdr");
    EXPECT_EQ(bracket.mMultiFrameCount, 3);
    EXPECT_LT(bracket.mCaptureEVList[1], 0);
    EXPECT_GT(bracket.mCaptureEVList[2], 0);
}

}  // namespace
