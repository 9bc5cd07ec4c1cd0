// The algorithm library's work on pixels: a scene is drawn as a camera sees it, with noise, and the results are
// measured.

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>
#include <pictral/companion/quillalgos.h>

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <standin.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {

constexpr int kWidth = 640, kHeight = 480;
constexpr uint32_t kNv21 = 17, kRaw16 = 32, kP010 = 54;
constexpr float kNoise = 6, kDark = 90, kBright = 150, kEdgeSoftness = 1.2f;

template <class T>
T* entry(const char* name) {
    static void* const library = dlopen(COMPANIONS_DIR "/libquillalgos.so", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    return reinterpret_cast<T*>(library ? dlsym(library, name) : nullptr);
}

const AlgoInterfaceFunc& words(AlgoType type) {
    static const auto table = [] {
        std::vector<AlgoInterfaceFunc> all(kAlgoTableSize);
        auto* const fill = entry<android::quillalgos::getAlgoWrapperList>("getAlgoWrapperList");
        if (fill) fill(all.data(), all.size() * sizeof(all[0]));
        return all;
    }();
    return table[type];
}

// ---- the scene: plain on the left, an upright edge in the middle, a fine pattern on the right

struct Samples {
    float luma, chroma[2];
};
using Scene = std::function<Samples(float x, float y)>;

float edgeAt(float y) { return 300 + 0.08f * (y - kHeight / 2.f); }

Samples stillScene(float x, float y) {
    const float pattern = x > 420 ? 25 * std::sin(x * 0.9f) * std::sin(y * 0.8f) : 0;
    const float edge = 0.5f + 0.5f * std::tanh((x - edgeAt(y)) / kEdgeSoftness);
    const float unevenness = 12 * std::sin(x * 0.02f) * std::sin(y * 0.03f);
    return {kDark + (kBright - kDark) * edge + pattern + (x > 250 ? unevenness : 0), {118, 137}};
}

// A ball that is elsewhere in each frame: brighter than what is behind it, or only of another colour.
Scene withBall(float x, float y, bool onlyColour) {
    return [=](float atX, float atY) {
        Samples samples = stillScene(atX, atY);
        const float inside = 1 / (1 + std::exp(2 * (std::hypot(atX - x, atY - y) - 30)));
        if (onlyColour)
            samples.chroma[1] += 40 * inside;
        else
            samples.luma += (200 - samples.luma) * inside;
        return samples;
    };
}

// How a hand moves the camera between two frames.
struct Pose {
    float x = 0, y = 0, turn = 0;
    Scene operator()(const Scene& scene) const {
        return [=, *this](float atX, float atY) {
            const float fromX = atX - kWidth / 2.f, fromY = atY - kHeight / 2.f;
            return scene(kWidth / 2.f + x + fromX * std::cos(turn) - fromY * std::sin(turn),
                         kHeight / 2.f + y + fromX * std::sin(turn) + fromY * std::cos(turn));
        };
    }
};
constexpr Pose kPoses[] = {{},
                           {3.4f, -2.3f, 0.004f},
                           {-5.7f, 1.1f, -0.003f},
                           {0.5f, 0.5f, 0.002f},
                           {7.2f, 4.8f, 0.005f},
                           {-2.6f, -6.4f, -0.005f},
                           {1.3f, 3.7f, 0.001f},
                           {-4.1f, 5.2f, 0.003f}};

// ---- images

AHardwareBuffer* newImage(uint32_t format, int width = kWidth, int height = kHeight) {
    AHardwareBuffer* image = nullptr;
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, format, &image, kLockReadWrite, "test", 0), 0);
    return image;
}

// Ten-bit samples stand in the low bits.
template <class T>
void drawInto(const VynBufferPlanes& planes, float unit, const Scene& scene, float noise, unsigned seed) {
    std::mt19937 random(seed);
    std::normal_distribution<float> grain(0, std::max(noise, 1e-6f));
    const auto sample = [&](float value) {
        return static_cast<T>(std::clamp(std::lround(unit * (value + grain(random))), 0L, std::lround(256 * unit) - 1));
    };
    for (int y = 0; y < kHeight; ++y) {
        T* luma = reinterpret_cast<T*>(planes.planes[0].data + y * planes.planes[0].rowStride);
        for (int x = 0; x < kWidth; ++x) luma[x] = sample(scene(x + 0.5f, y + 0.5f).luma);
    }
    for (int y = 0; y < kHeight / 2; ++y) {
        T* pairs = reinterpret_cast<T*>(planes.planes[1].data + y * planes.planes[1].rowStride);
        for (int x = 0; x < kWidth; ++x) pairs[x] = sample(scene(x / 2 * 2 + 1, 2 * y + 1).chroma[x % 2]);
    }
}

AHardwareBuffer* draw(const Scene& scene, float noise, unsigned seed = 1, uint32_t format = kNv21) {
    AHardwareBuffer* image = newImage(format);
    const PlaneLock lock(image, kLockReadWrite);
    if (format == kP010)
        drawInto<uint16_t>(lock.planes, 4, scene, noise, seed);
    else
        drawInto<uint8_t>(lock.planes, 1, scene, noise, seed);
    return image;
}

// The samples of an image in steps of eight bits.
class Pixels {
public:
    explicit Pixels(AHardwareBuffer* image) : mLock(image, kLockRead), mWords(mLock.planes.format == kP010) {}
    float luma(int x, int y) const { return at(0, x, y); }
    float chroma(int i, int x, int y) const { return at(1, 2 * x + i, y); }

private:
    float at(int plane, int x, int y) const {
        const uint8_t* row = mLock.planes.planes[plane].data + y * mLock.planes.planes[plane].rowStride;
        return mWords ? reinterpret_cast<const uint16_t*>(row)[x] / 4.f : row[x];
    }
    PlaneLock mLock;
    bool mWords;
};

// ---- measures

using SampleAt = std::function<float(int x, int y)>;
struct Area {
    int left, top, right, bottom;
};
constexpr Area kPlain{40, 40, 220, 440}, kPlainChroma{20, 20, 110, 220}, kPattern{440, 40, 600, 440};

float meanOf(const Area& area, const SampleAt& sample) {
    double sum = 0;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x) sum += sample(x, y);
    return static_cast<float>(sum / ((area.right - area.left) * (area.bottom - area.top)));
}
float deviationOf(const Area& area, const SampleAt& sample) {
    const float mean = meanOf(area, sample);
    return std::sqrt(meanOf(area, [&](int x, int y) { return (sample(x, y) - mean) * (sample(x, y) - mean); }));
}
float noiseOf(const Pixels& pixels) {
    return deviationOf(kPlain, [&](int x, int y) { return pixels.luma(x, y); });
}
float colourNoiseOf(const Pixels& pixels) {
    return deviationOf(kPlainChroma, [&](int x, int y) { return pixels.chroma(0, x, y); });
}
// How much of the pattern is there: 1 for all of it.
float patternIn(const Pixels& pixels) {
    const auto pattern = [](int x, int y) { return stillScene(x + 0.5f, y + 0.5f).luma - kBright; };
    return meanOf(kPattern, [&](int x, int y) { return pattern(x, y) * (pixels.luma(x, y) - kBright); }) /
           meanOf(kPattern, [&](int x, int y) { return pattern(x, y) * pattern(x, y); });
}

// The mean course across the edge: where it is, how many pixels it takes from a tenth to nine, how far it goes beyond.
struct Edge {
    float place, width, overshoot;
};
Edge edgeOf(const Pixels& pixels) {
    constexpr int kReach = 12, kPerPixel = 4;
    std::array<float, 2 * kReach * kPerPixel> sums{}, counts{};
    for (int y = 100; y < 380; ++y) {
        for (int x = 270; x < 330; ++x) {
            const float from = (x + 0.5f - edgeAt(y + 0.5f) + kReach) * kPerPixel;
            if (from < 0 || from >= sums.size()) continue;
            const float unevenness = 12 * std::sin((x + 0.5f) * 0.02f) * std::sin((y + 0.5f) * 0.03f);
            sums[static_cast<int>(from)] += pixels.luma(x, y) - unevenness;
            ++counts[static_cast<int>(from)];
        }
    }
    for (size_t i = 0; i < sums.size(); ++i) sums[i] = (sums[i] / counts[i] - kDark) / (kBright - kDark);
    const auto crossing = [&](float level) {
        size_t i = 1;
        while (i < sums.size() - 1 && sums[i] < level) ++i;
        return (i - (sums[i] - level) / (sums[i] - sums[i - 1]) + 0.5f) / kPerPixel - kReach;
    };
    return {crossing(0.5f), crossing(0.9f) - crossing(0.1f), *std::max_element(sums.begin(), sums.end()) - 1};
}

std::unique_ptr<PictralData> recordOf(const std::vector<AHardwareBuffer*>& images) {
    auto record = std::make_unique<PictralData>();
    record->frameNum = static_cast<int>(images.size());
    record->identity = 7;
    for (size_t i = 0; i < images.size(); ++i) record->vynInputBuff[i].imageBuffer = images[i];
    return record;
}

std::unique_ptr<PictralData> burst(uint32_t format, int count = std::size(kPoses)) {
    std::vector<AHardwareBuffer*> images;
    for (int i = 0; i < count; ++i) images.push_back(draw(kPoses[i](stillScene), kNoise, i + 1, format));
    return recordOf(images);
}

// ---- merge

TEST(Algorithms, BurstsLoseNoiseAndKeepDetail) {
    for (const uint32_t format : {kNv21, kP010}) {
        SCOPED_TRACE(format);
        auto record = burst(format);
        AHardwareBuffer* const former = record->vynInputBuff[0].imageBuffer;
        VYN_BUFFER_ACQUIRE(former);
        const BufferRef single(former);
        ASSERT_EQ(words(ALGO_TYPE_MFLL).process(record.get()), 0);
        EXPECT_NE(record->vynInputBuff[0].imageBuffer, former) << "others still read the frames";

        const Pixels before(former), after(record->vynInputBuff[0].imageBuffer);
        const float allowed = 1.2f / std::sqrt(8.f);
        EXPECT_LT(noiseOf(after), allowed * noiseOf(before));
        EXPECT_LT(colourNoiseOf(after), allowed * colourNoiseOf(before));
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
    VYN_BUFFER_ACQUIRE(record->vynInputBuff[2].imageBuffer);
    const BufferRef sharpest(record->vynInputBuff[2].imageBuffer);
    ASSERT_EQ(words(ALGO_TYPE_MFNR).process(record.get()), 0);

    const Pixels base(sharpest.get()), merged(record->vynInputBuff[0].imageBuffer);
    const Area whole{10, 10, kWidth - 10, kHeight - 10};
    const float difference = std::sqrt(meanOf(whole, [&](int x, int y) {
        return (base.luma(x, y) - merged.luma(x, y)) * (base.luma(x, y) - merged.luma(x, y));
    }));
    EXPECT_LT(difference, 1.1f * kNoise) << "only the noise of the base is gone";
}

TEST(Algorithms, WhatMovesLeavesNoGhost) {
    for (const bool onlyColour : {false, true}) {
        SCOPED_TRACE(onlyColour);
        std::vector<AHardwareBuffer*> images;
        for (int i = 0; i < 6; ++i)
            images.push_back(draw(kPoses[i](withBall(80 + 80 * i, 240, onlyColour)), kNoise, i + 1));
        auto record = recordOf(images);
        ASSERT_EQ(words(ALGO_TYPE_MFLL).process(record.get()), 0);

        const Pixels merged(record->vynInputBuff[0].imageBuffer);
        const Scene scene = withBall(80, 240, onlyColour);
        for (int i = 0; i < 6; ++i) {
            SCOPED_TRACE(i);
            const int x = 80 + 80 * i;
            const Area ball{x - 20, 220, x + 20, 260};
            EXPECT_NEAR(meanOf(ball, [&](int x, int y) { return merged.luma(x, y) - scene(x + 0.5f, y + 0.5f).luma; }),
                        0, 1);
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
    const size_t buffers = standin::liveBuffers();
    const AlgoInterfaceFunc& merge = words(ALGO_TYPE_MFLL);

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
    AHardwareBuffer*& other = record->vynInputBuff[3].imageBuffer;
    VYN_BUFFER_RELEASE(other);
    other = newImage(kNv21, 320, 240);
    record->vynInputBuff[2].evValue = -12;
    ASSERT_EQ(words(ALGO_TYPE_MFLL).process(record.get()), 0);
    const float noise = noiseOf(Pixels(record->vynInputBuff[0].imageBuffer));
    EXPECT_LT(noise, 0.8f * kNoise);
    EXPECT_GT(noise, 0.5f * kNoise) << "two frames of four";

    for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_LPNR, ALGO_TYPE_AI_DEBLUR}) {
        EXPECT_NE(words(type).process(recordOf({newImage(kRaw16), newImage(kRaw16)}).get()), 0);
        EXPECT_NE(words(type).process(recordOf({}).get()), 0);
        EXPECT_EQ(words(type).init(nullptr), 0);
        EXPECT_EQ(words(type).uninit(nullptr), 0);
    }
}

// ---- one picture

TEST(Algorithms, DenoisingKeepsEdges) {
    for (const uint32_t format : {kNv21, kP010}) {
        SCOPED_TRACE(format);
        auto record = recordOf({draw(stillScene, kNoise, 1, format)});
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

TEST(Algorithms, SharpeningMakesEdgesSteepWithoutHalos) {
    const Scene soft = [](float x, float y) {
        Samples samples = stillScene(x, y);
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
    EXPECT_LT(after.width, 0.85f * before.width);
    EXPECT_NEAR(after.place, before.place, 0.1f);
    EXPECT_LT(after.overshoot, before.overshoot + 0.05f);
    EXPECT_LT(noiseOf(Pixels(image)), 1.25f * noise);
}

// ---- what the library learns from it

TEST(Algorithms, PipelinesRunTheListedAlgorithmsAndThenDeliver) {
    auto* const byId = entry<android::quillalgos::getSubAlgoInfoById>("getSubAlgoInfoById");
    android::pipeline::ProcPipeline::m_getFuncInfoById = byId;
    android::pipeline::ProcPipeline::m_getFuncInfoByMainAlgo =
        entry<android::quillalgos::getSubAlgoInfoByMainAlgo>("getSubAlgoInfoByMainAlgo");
    PipelineManager* const manager = entry<android::quillalgos::getPipelineInstance>("getPipelineInstance")();
    PictralData record;
    record.pParamsHolder = VYN_NEW(android::VYNParamsHolderImpl);
    record.frameNum = 4;
    record.algoFlag = {ALGO_TYPE_LPNR, ALGO_TYPE_MFLL, ALGO_TYPE_WATERMARK, ALGO_TYPE_AI_DEBLUR};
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
    EXPECT_EQ(pipelines[0].dataDependency[0].count, 4);
    EXPECT_EQ(pipelines[0].getAlgoUnitFuncPtr(1), words(ALGO_TYPE_MFLL).process);
    EXPECT_EQ(pipelines[1].flowDependency, (std::vector<std::string>{"mergeFrames", "endCaptureParallelProc"}));
    ASSERT_EQ(pipelines[1].unitDescs.size(), 7u);
    EXPECT_EQ(pipelines[1].getAlgoUnitSubAlgoType(6), SUB_ALGO_POST_PROCESS);

    record.pParamsHolder->set("need_call_add_frame", std::string("0"));
    EXPECT_EQ(plan(CAP_MODE_COMMON)[0].flowDependency, std::vector<std::string>{"endCaptureParallelProc"});
    EXPECT_TRUE(plan(CAP_MODE_PROFESSIONAL).empty());
}

}  // namespace
