#pragma once

#include "debug/SimulationFiles.h"
#include "debug/VYNSimulation.h"

#include <pictral/VynBuffer.h>

#include <optional>

namespace android {

// Puts what a case holds in the place of the live inputs. The images are in memory before a capture begins.
class SimulationReplay final : public VYNSimulation {
public:
    explicit SimulationReplay(const SimulationSettings& settings);

    void simulationStartCapture(KV& params) override;
    void simulationAddFrameBuff(std::vector<image_info_t>& frames, KV& params) override;
    void simulationProcessImages(std::vector<image_info_t>& frames, KV& params) override;
    void simulationFramesSent(const std::vector<image_info_t>& live, const std::vector<image_info_t>& sent,
                              bool areTaken) override;
    void simulationAfterProcess() override;
    uint32_t preloadedCount() override;
    void simulationPreviewDecision(decisionResult_info_t& result, const void* metadata, const KV& params) override;

private:
    struct Frame {
        std::vector<BufferRef> images;  // one for each replay; one for all when pixels are copied
        std::optional<KV> params;
        MetaRef logicMetadata, physicMetadata;
        std::optional<ProcessDataResult> previewResult;
    };
    struct Replaced {
        std::string recorded, live;  // the frame's names
    };

    void prepare(int times) override;
    bool previewResult(int64_t frameId, ProcessDataResult& result) override;
    void load(int times);
    void loadFile(const std::string& name, int times);
    void beginCapture();
    int capture() const { return static_cast<int>(mCapture) + 1; }
    void replayFrame(image_info_t& frame, KV& params);
    // Where another phone recorded the case, its images took another amount of memory, which their names tell.
    std::map<std::string, Frame>::iterator find(const std::string& name, const image_info_t& frame);
    bool replayImage(image_info_t& frame, Frame& recorded);
    bool loadList(const std::string& path, KV& list) const;

    const bool mIsCopied;  // into the live buffers; else these are replaced
    std::vector<CaseNames> mCaptures;
    int mTimes = 0;               // how often each capture can be replayed
    size_t mCapture = 0;          // the next one to be replayed, of several
    const VYNVendorTagMap mTags;  // of the camera that was recorded

    std::map<std::string, Frame> mFrames;                  // by name
    std::vector<image_info_t> mSent;                       // frames of this capture, which belong to the manager
    std::map<AHardwareBuffer*, Replaced> mReplaced;        // by their new images, which the manager may still refuse
    std::map<int64_t, ProcessDataResult> mPreviewResults;  // of this capture, by frame id
    std::map<int, KV> mDecisions;                          // by capture
};

}  // namespace android
