// What this library does with the frames of a preview, each node on a thread of its own. Frames of 10 bits go on
// without the nodes that change pictures.

#include "algos/Filters.h"
#include "algos/Images.h"

#include <pictral/PreviewGamma.h>
#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoPipeline.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFramerate.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstring>
#include <exception>
#include <memory>

namespace algos {

namespace {

constexpr uint32_t kNv21 = 17, kNv12 = 35;

// Beauty and Colours ask this in tryProcess() and then use the main image in doProcess() without
// looking whether there is one.
bool hasEightBits(AlgoPreviewProcessData* item) {
    const image_info_t* const image = item->mainImage();
    VynBufferDesc desc;
    if (image) camVynBufferDesc(image->imageBuffer, &desc);
    return desc.format == kNv21 || desc.format == kNv12;
}

// Returns a reference, so the empty map for items without tags has to be static to outlive the
// call.
const VYNVendorTagMap& tagsOf(const AlgoPreviewProcessData* item) {
    static const VYNVendorTagMap none;
    return item->pVendorTAG ? *item->pVendorTAG : none;
}

constexpr int kUnknownLux = -1;

// In steps: each new one costs the look into a file.
int luxOf(const AlgoPreviewProcessData* item) {
    constexpr float kStep = 10;
    const float lux = VYNMetadata::getValue(item->metadata(), tagsOf(item), "com.kelmar.rawhdr.isp.luxindex", -1.f);
    // Rounded to tens: 123 becomes 120 and 126 becomes 130. Small changes thus keep the value, and
    // Colours keeps its curve. A missing tag gives the default of -1 and so kUnknownLux.
    return lux < 0 ? kUnknownLux : static_cast<int>(std::lround(lux / kStep) * kStep);
}

// Lets a frame pass: for every name that stands for nothing here.
class PassThrough : public VYNAlgoNode {
public:
    // Beauty relies on this too, since it changes the main image in place. Colours is no
    // PassThrough and writes to an output image of its own.
    bool isProcessOnInputMem() override { return true; }
    int doProcess(AlgoPreviewProcessData* item) override {
        m_pipeline->deliverBuffer(this, item, 0);
        return 0;
    }
    void doCancel(AlgoPreviewProcessData*) override {}
};

// Smoother skin for the faces that the camera has found.
class Beauty : public PassThrough {
public:
    bool tryProcess(AlgoPreviewProcessData* item) override { return hasEightBits(item); }
    int doProcess(AlgoPreviewProcessData* item) override {
        PlatformFaceROIInfo faces;
        // The record counts only if it has exactly the expected size, else faces may be filled in
        // part or not at all; so faceCount is read after this test.
        const bool hasFaces =
            VYNMetadata::getRecord(item->metadata(), tagsOf(item), "com.kelmar.PlatformFaceROIInfoVYN", &faces,
                                   sizeof(faces)) == sizeof(faces);
        if (hasFaces && faces.faceCount > 0) smooth(item->mainImage()->imageBuffer, faces);
        // The image is a local of smooth(), so it is gone before the buffer is handed on.
        return PassThrough::doProcess(item);
    }

private:
    // Without memory the frame goes on as it is.
    void smooth(AHardwareBuffer* buffer, PlatformFaceROIInfo& faces) try {
        const Image image(buffer, kLockReadWrite);
        if (!image) return;
        const Plane& luma = image.picture.planes[0];
        scaleFaceData2PreviewSize(luma.width, luma.height, faces);
        // The count comes from the metadata and could exceed the array, so it is limited to the
        // entries there are.
        const int count = static_cast<int>(std::min<uint32_t>(faces.faceCount, PlatformFaceROIInfo::kFaces));
        for (int i = 0; i < count; ++i) {
            const auto& rect = faces.resultROI[i].faceRect;
            const auto left = static_cast<int32_t>(rect.left), top = static_cast<int32_t>(rect.top);
            // Right and bottom are reckoned from the unclamped corner, so a face partly outside
            // keeps its true edge: left -20 and width 100 give 0 to 80, not 0 to 100. One wholly
            // outside becomes empty.
            const Face face{std::clamp(left, 0, luma.width), std::clamp(top, 0, luma.height),
                            std::clamp(left + static_cast<int32_t>(rect.width), 0, luma.width),
                            std::clamp(top + static_cast<int32_t>(rect.height), 0, luma.height)};
            smoothSkin(image.picture, face);
        }
    } catch (const std::exception& error) {
        VYN_LOGE(ALGO_INTERFACE, "%s failed: %s", __func__, error.what());
    }
};

// Brightens dark scenes by the phone's tuned curves and makes colours a little stronger. "preview_framerate_mode"
// draws how many frames a second come and go.
class Colours : public VYNAlgoNode {
public:
    bool tryProcess(AlgoPreviewProcessData* item) override { return hasEightBits(item); }
    // Has to run before the first frame, as it fills both maps and makes mRate. The camera is set
    // before chooseCurve(), which hands mScene on.
    int doInit(AlgoPreviewProcessData* item) override {
        mRate = std::make_unique<VYNFramerate>(item->param("preview_framerate_mode", 0));
        mScene.cameraMode = cameraOf(item->physicCameraId);
        for (int i = 0; i < 256; ++i) {
            constexpr float kStronger = 1.15f;
            // Moves each value away from the neutral 128: 100 becomes 95.8, so 96, and 240 would
            // be 256.8 and is held at 255. 128 stays, so grey remains grey.
            mChroma[i] = static_cast<uint8_t>(std::clamp(std::lround(128 + kStronger * (i - 128)), 0l, 255l));
        }
        chooseCurve(kUnknownLux);
        return VYNAlgoNode::doInit(item);
    }
    int doProcess(AlgoPreviewProcessData* item) override {
        count(item, VYNFramerate::APP2VYN, nullptr);
        // The curve is made anew only when the rounded lux differs from that of the last choice,
        // even if that choice found no curve.
        if (const int lux = luxOf(item); lux != mScene.luxIndex) chooseCurve(lux);

        const PlaneLock from(item->mainImage()->imageBuffer, kLockRead);
        const PlaneLock to(item->outputImages.front().imageBuffer, kLockReadWrite);
        if (!from || !to || from.planes.width != to.planes.width || from.planes.height != to.planes.height) return -1;
        mapPlane(from.planes.planes[0], to.planes.planes[0], from.planes.width, from.planes.height, mLuma);
        // The chroma samples lie in pairs, so a row has as many bytes as one of luma, with half as
        // many rows. One map serves both colours, so their order in the pair doesn't matter.
        mapPlane(from.planes.planes[1], to.planes.planes[1], from.planes.width, from.planes.height / 2, mChroma);
        // Done while the lock is still held, since the pointer into the output comes from it, and
        // after mapPlane(), which would overwrite what is drawn.
        count(item, VYNFramerate::VYN2APP, to.planes.planes[0].data);
        return 0;
    }
    void doCancel(AlgoPreviewProcessData*) override {}

private:
    using Map = std::array<uint8_t, 256>;

    static int cameraOf(int physicCameraId) { return physicCameraId == 1 ? GAMMA_CAMERA_FRONT : GAMMA_CAMERA_MAIN; }

    // Each side moves on by its own stride, as the two buffers may have different padding; the
    // bytes behind the width aren't touched. A byte can't reach past the 256 entries of the map.
    static void mapPlane(const VynBufferPlane& from, const VynBufferPlane& to, uint32_t bytes, uint32_t rows,
                         const Map& map) {
        for (size_t y = 0; y < rows; ++y) {
            const uint8_t* const in = from.data + y * from.rowStride;
            uint8_t* const out = to.data + y * to.rowStride;
            for (size_t x = 0; x < bytes; ++x) out[x] = map[in[x]];
        }
    }

    // The curves lead from light to the samples of a screen, and the picture has such samples already.
    void chooseCurve(int lux) {
        mScene.luxIndex = lux;
        int curve[kGammaPoints];
        // First each value stands for itself, so that a return without a curve leaves the luma as
        // it is.
        for (int i = 0; i < 256; ++i) mLuma[i] = static_cast<uint8_t>(i);
        GetPresetGammaFP32::Output output{{}, curve};
        // The last point serves as a mark: if it is still 0 after the call, no curve was filled
        // in, even if the call reported success.
        curve[kGammaPoints - 1] = 0;
        if (GetPresetGammaFP32().process(&output, &mScene) != 0 || curve[kGammaPoints - 1] == 0) return;
        for (int i = 0; i < 256; ++i) {
            const float sample = i / 255.f;
            // The sRGB formula from sample to linear light, which is where the curve is looked up:
            // 128 gives about 0.216.
            const float light = sample <= 0.04045f ? sample / 12.92f : std::pow((sample + 0.055f) / 1.055f, 2.4f);
            const float at = light * (kGammaPoints - 1);
            // One less than the last point, so that below + 1 exists. For i = 255 the light is 1,
            // and the whole way from the last but one leads exactly to the last point.
            const int below = std::min(static_cast<int>(at), kGammaPoints - 2);
            const float value = curve[below] + (at - below) * (curve[below + 1] - curve[below]);
            // The curve has values up to 1023, the map up to 255: 512 becomes 127.6 and so 128.
            mLuma[i] = static_cast<uint8_t>(std::clamp(std::lround(value * 255 / 1023), 0l, 255l));
        }
    }

    // Stride and height are those of the output buffer for both directions. The frame index and
    // the identity go along, so that coming and going of a frame can be told to belong together.
    void count(const AlgoPreviewProcessData* item, int direction, uint8_t* plane) {
        using namespace std::chrono;
        constexpr long long kThirtieth = 33'333'333;
        VynBufferDesc desc;
        camVynBufferDesc(item->outputImages.front().imageBuffer, &desc);
        const auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
        mRate->sendInfoToCountFPS(direction, {item->frameIndex, static_cast<uint64_t>(item->identity), now, plane},
                                  kThirtieth, static_cast<int>(desc.rowStride), static_cast<int>(desc.height));
    }

    Map mLuma, mChroma;
    GetPresetGammaParams mScene{0, 0, 0, GAMMA_CAMERA_MAIN, GAMMA_PREVIEW_SDR};
    std::unique_ptr<VYNFramerate> mRate;
};

// How much of the scene one exposure can't show, for the decision about the next capture.
class SceneStatistics : public PassThrough {
public:
    int doProcess(AlgoPreviewProcessData* item) override {
        const PlaneLock lock(item->mainImage()->imageBuffer, kLockRead);
        // Without a lock or with other formats nothing is written, and the results stay as they
        // were.
        if (!lock || !hasEightBits(item)) return 0;
        constexpr uint32_t kStep = 4;
        constexpr uint8_t kWhite = 250;
        size_t white = 0, all = 0;
        // Looks at one pixel in 16, every fourth in both directions: 480 * 270 = 129,600 for 1920
        // x 1080.
        for (uint32_t y = 0; y < lock.planes.height; y += kStep) {
            const uint8_t* const row = lock.planes.planes[0].data + size_t{y} * lock.planes.planes[0].rowStride;
            for (uint32_t x = 0; x < lock.planes.width; x += kStep, ++all) white += row[x] >= kWhite;
        }
        KV& results = item->previewResult.asd.asdResult.resultList;
        // An older value under the same key is removed first, so that the list holds one. The new
        // one is a part from 0 to 1, and 0 for an empty picture.
        std::erase_if(results, [](const auto& pair) { return pair.key == "asd_over_exposure_ratio"; });
        results.push_back({"asd_over_exposure_ratio", std::to_string(all ? static_cast<float>(white) / all : 0)});
        return 0;
    }
};

// The pipeline deletes it.
VYNAlgoNode* makeNode(const std::string& name) {
    if (name == "preview_fb") return VYN_NEW(Beauty);
    if (name == "preview_aicolor") return VYN_NEW(Colours);
    if (name == "preview_asd") return VYN_NEW(SceneStatistics);
    return VYN_NEW(PassThrough);
}

}  // namespace

}  // namespace algos

PICTRAL_COMPANION_API VYNAlgoNode* createNode(std::string name, VYNAlgoPipeline* pipeline,
                                              AlgoPreviewProcessData* item) {
    VYNAlgoNode* const node = algos::makeNode(name);
    // A local that init() gets by address, so the pointer is valid only during that call.
    VYNNodeCreateInfo info{name, item, pipeline};
    node->init(&info);
    return node;
}
