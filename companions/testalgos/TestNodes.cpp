// Nodes for preview pipelines that do what the test's control asks for.

#include "base/VYNUtils.h"
#include "fixtures/TestAlgos.h"

#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoPipeline.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <chrono>
#include <thread>

using namespace testalgos;

namespace {

void mark(AHardwareBuffer* picture) {
    // A picture marked twice shows two more in the first value of its first plane. One that can't
    // be locked stays as it is.
    const PlaneLock lock(picture, kLockReadWrite);
    if (lock) ++*lock.planes.planes[0].data;
}

class TestNode : public VYNAlgoNode {
public:
    explicit TestNode(const Node& behaviour) : mBehaviour(behaviour) {}
    bool isProcessOnInputMem() override { return mBehaviour.inPlace; }
    bool mayHoldInput() override { return mBehaviour.holds; }
    bool tryProcess(AlgoPreviewProcessData* item) override { return !mBehaviour.isReady || mBehaviour.isReady(item); }
    // The wait comes before the note, so the note shows up only after initMs have passed.
    int doInit(AlgoPreviewProcessData* item) override {
        std::this_thread::sleep_for(std::chrono::milliseconds(mBehaviour.initMs));
        control().note("node.init " + getName());
        return VYNAlgoNode::doInit(item);
    }
    int doProcess(AlgoPreviewProcessData* item) override {
        // A given process function takes over the whole step: copying, marking and delivery are
        // then its business, and its result is returned as it is.
        if (mBehaviour.process) return mBehaviour.process(*m_pipeline, *this, item);
        AHardwareBuffer* const input = item->mainImage()->imageBuffer;
        AHardwareBuffer* const output = item->outputImages.front().imageBuffer;
        if (mBehaviour.inPlace) {
            mark(input);
            m_pipeline->deliverBuffer(this, item, 0);
        } else {
            // The mark must follow the copy, which would overwrite it. Where input and output are
            // one buffer there is nothing to copy.
            if (output != input) VYNUtils::copyPixels(input, output);
            mark(output);
        }
        return 0;
    }
    int doUninit(AlgoPreviewProcessData* item) override {
        if (mBehaviour.uninit) mBehaviour.uninit();
        control().note("node.uninit " + getName());
        return VYNAlgoNode::doUninit(item);
    }
    void doCancel(AlgoPreviewProcessData*) override { control().note("node.cancel " + getName()); }

private:
    // A copy, so a later change to the entry in control().nodes doesn't reach a node that already
    // exists.
    const Node mBehaviour;
};

}  // namespace

PICTRAL_COMPANION_API VYNAlgoNode* createNode(std::string name, VYNAlgoPipeline* pipeline,
                                              AlgoPreviewProcessData* item) {
    const auto known = control().nodes.find(name);
    // A name without an entry gets a default Node.
    const Node behaviour = known == control().nodes.end() ? Node() : known->second;
    // No node takes the item over in this case, so it is deleted here, and the caller must not
    // touch it after getting null.
    if (behaviour.missing) {
        VYN_DELETE(item);
        return nullptr;
    }
    VYNAlgoNode* const node = VYN_NEW(TestNode, behaviour);
    VYNNodeCreateInfo info{name, item, pipeline};
    node->init(&info);
    return node;
}
