#pragma once

#include <pictral/companion/quillalgos.h>

#include <memory>

namespace algos {

std::unique_ptr<AlgoClient> newClient();
PipelineManager& pipelines();
VYNCaptureAlgoTriggerInterfaceBase& trigger();

}  // namespace algos
