#include "preprocess/VYNPreProcessor.h"

namespace android {

// Nothing is looked for yet, so no object is ever made.
bool VYNPreProcessor::isEnable() { return false; }

VYNPreProcessor::VYNPreProcessor(VYNDataCallback, AlgoInterface*, VYNIOController*, void*) {}
VYNPreProcessor::~VYNPreProcessor() = default;
void VYNPreProcessor::start() {}
void VYNPreProcessor::stop() {}
IRefFrameProcessorObserver* VYNPreProcessor::getRefObserver() { return nullptr; }
IDeferJobListener* VYNPreProcessor::getDeferJobListener() { return nullptr; }
IPreProcessorResultCallback* VYNPreProcessor::getResultCallback() { return nullptr; }

}  // namespace android
