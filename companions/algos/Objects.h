/*
 * Declares access to four library objects, two owned by the caller and two shared.
 */
#pragma once

#include <pictral/companion/quillalgos.h>

#include <memory>

namespace algos {

std::unique_ptr<AlgoClient> newClient();
PipelineManager& pipelines();
VYNCaptureAlgoTriggerInterfaceBase& trigger();
std::unique_ptr<CaptureDecision> newDecision();

}  // namespace algos
