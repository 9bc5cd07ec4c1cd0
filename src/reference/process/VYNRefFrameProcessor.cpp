#include "reference/process/VYNRefFrameProcessor.h"

#include <pictral/VYNMemTrace.h>

namespace android {

VYNRefFrameProcessor::VYNRefFrameProcessor(AlgoInterface* algoInterface) : mAlgoInterface(algoInterface) {}
VYNRefFrameProcessor::~VYNRefFrameProcessor() = default;

// No quick result is made yet: what is handed over is given back at once.
void VYNRefFrameProcessor::init(PictralData*, VYNCmdType, bool) {}
void VYNRefFrameProcessor::uninit() {}
void VYNRefFrameProcessor::preCallback(PictralData*) {}
void VYNRefFrameProcessor::process(PictralData*, std::vector<VYNBufferInfo>& buffers, std::vector<void*>& logicMetadata,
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
}
void VYNRefFrameProcessor::setExtenderFileToQuickJpeg(callback_data_t*, PictralData*) {}

}  // namespace android
