#pragma once

// The numbers that the library, its clients and its companions exchange. The lists beside this file also carry names
// and short codes: define a list's macro, then include it.

#include <cstdint>

namespace android {

enum AlgoType : uint32_t {
#define ALGO(number, enumerator, name, code) enumerator = number,
#include <pictral/names/AlgoTypes.def>
    ALGO_TYPE_PRE_RAW2YUV = 92,  // no algorithm of a capture: the pre-processor's entry in the algorithm table
};

enum SubAlgoType : uint32_t {
#define SUB_ALGO(number, enumerator, name, code) enumerator = number,
#include <pictral/names/SubAlgoTypes.def>
};

enum ProcessType : int32_t {
#define PROCESS_TYPE(number, enumerator, name) enumerator = number,
#include <pictral/names/ProcessTypes.def>
    PROCESS_TYPE_START_NEXT_JOB = 90,  // lets the next capture start; one past the last step with a name
};

enum VYNCapMode : int32_t {
#define CAPTURE_MODE(number, enumerator, name, parallel) enumerator = number,
#include <pictral/names/CaptureModes.def>
    CAP_MODE_UNKNOWN = 36,  // of a stored capture whose parameters were not read yet
};

// Configured: when the configuration lists the mode.
enum class ParallelMode { Never, Always, Configured };

enum CaptureFeatureType : int32_t {
#define FEATURE_TYPE(number, enumerator, code) enumerator = number,
#include <pictral/names/FeatureTypes.def>
};

enum ImageRole : int32_t {
#define IMAGE_ROLE(number, enumerator, name) enumerator = number,
#include <pictral/names/ImageRoles.def>
};

// Tuning data and depth come as images of their own and join the image that they belong to.
constexpr bool isTuningRole(int role) {
    return role == IMAGE_ROLE_MAIN_TDATA || role == IMAGE_ROLE_SUB_TDATA || role == IMAGE_ROLE_THIRD_TDATA;
}
constexpr bool isCompanionRole(int role) { return isTuningRole(role) || role == IMAGE_ROLE_AI_DEPTH; }

enum PreviewPipelineEnum : int32_t {
#define PREVIEW_PIPELINE(number, enumerator, name) enumerator = number,
#include <pictral/names/PreviewPipelines.def>
};

enum PreviewNode : int32_t {
#define PREVIEW_NODE(number, enumerator, name, code) enumerator = number,
#include <pictral/names/PreviewNodes.def>
};

}  // namespace android

using android::AlgoType;
using android::CaptureFeatureType;
using android::ImageRole;
using android::isCompanionRole;
using android::isTuningRole;
using android::ParallelMode;
using android::PreviewNode;
using android::PreviewPipelineEnum;
using android::ProcessType;
using android::SubAlgoType;
using android::VYNCapMode;
using enum android::AlgoType;
using enum android::CaptureFeatureType;
using enum android::ImageRole;
using enum android::PreviewNode;
using enum android::PreviewPipelineEnum;
using enum android::ProcessType;
using enum android::SubAlgoType;
using enum android::VYNCapMode;
