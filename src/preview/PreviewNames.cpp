/*
 * Translates between numbers and names of preview nodes and pipelines by tables generated from the
 * .def lists.
 */
#include "preview/PreviewNames.h"
#include "model/NameTable.h"

#include <pictral/PictralData.h>

namespace android {
namespace {

// The macro picks only number and name from each line of the list; enumerator and code are ignored
// here.
constexpr NameEntry<int> kNodes[] = {
#define PREVIEW_NODE(number, enumerator, name, code) {number, name},
#include <pictral/names/PreviewNodes.def>
};

constexpr NameEntry<int> kPipelines[] = {
#define PREVIEW_PIPELINE(number, enumerator, name) {number, name},
#include <pictral/names/PreviewPipelines.def>
};

}  // namespace

// An unknown name gives PREVIEW_NODE_DEFAULT.
int nodeNameToIdx(const std::string& name) { return keyOf(kNodes, name, int{PREVIEW_NODE_DEFAULT}); }

std::string pipelineIdxToString(int index) { return std::string(nameOf(kPipelines, index, "pipeline_default")); }

int pipelineStringToIdx(const std::string& name) { return keyOf(kPipelines, name, int{PREVIEW_PIPELINE_DEFAULT}); }

}  // namespace android
