#include "reference/process/VYNRefFrameProcessor.h"

#include <pictral/VYNMemTrace.h>

namespace android {

VYNRefFrameProcessor::VYNRefFrameProcessor(AlgoInterface* algoInterface) : mAlgoInterface(algoInterface) {}
VYNRefFrameProcessor::~VYNRefFrameProcessor() = default;

// No quick result is made yet: what is handed over is given back at once.
void VYNRefFrameProcessor::setRefProcessObserver(IRefFrameProcessorObserver*) {}
int VYNRefFrameProcessor::init(PictralData*, VYNCmdType, bool) { return 0; }
int VYNRefFrameProcessor::uninit() { return 0; }
void VYNRefFrameProcessor::cancelProcess() {}
int VYNRefFrameProcessor::preCallback(PictralData*) { return 0; }
int VYNRefFrameProcessor::process(PictralData*, std::vector<VYNBufferInfo>& buffers, std::vector<void*>& logicMetadata,
                                  std::vector<void*>& physicMetadata, rect_info_t*) {
    for (VYNBufferInfo& buffer : buffers) {
        VYN_BUFFER_RELEASE(buffer.imageBuffer);
        VYN_BUFFER_RELEASE(buffer.tdataBuffer);
    }
    buffers.clear();
    for (auto* list : {&logicMetadata, &physicMetadata}) {
        for (void* metadata : *list) VYN_FREE(metadata);
        list->clear();
    }
    return -1;
}

}  // namespace android
