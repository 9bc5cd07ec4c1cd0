// The application's preview configuration: one flat list of keys becomes components with their streams.

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include "base/VYNText.h"
#include "client/ClientState.h"
#include "manager/VYNCaptureManager.h"
#include "preview/PreviewNames.h"

#include <algorithm>

namespace android {
namespace {

// Sorts a flat list of keys into a pipeline configuration with four slots: preview, video, asd and
// capture. A component's keys end in its index, and its componentname picks the slot, so index and
// slot are independent of each other. parsePreviewConfigure takes the indices in order and reads
// the whole list anew for each component with a known slot, with a few values carried over to the
// next. Disabled nodes and the limits for camera extensions are applied once a component's keys
// have been read.
constexpr char kPrefix[] = "previewcfg_component_";

// Each row ties a key, without prefix and index, to the field that it fills. A further number
// needs just a row here, as readComponentKey goes through the table.
constexpr struct {
    const char* key;
    int32_t VYNComponent::*field;
} kNumbers[] = {
    {"masterwidth", &VYNComponent::masterWidth}, {"masterheight", &VYNComponent::masterHeight},
    {"slavewidth", &VYNComponent::slaveWidth},   {"slaveheight", &VYNComponent::slaveHeight},
    {"thirdwidth", &VYNComponent::thirdWidth},   {"thirdheight", &VYNComponent::thirdHeight},
    {"outputwidth", &VYNComponent::outputWidth}, {"outputheight", &VYNComponent::outputHeight},
    {"skip_cnt", &VYNComponent::mFrameSkipCnt},
};

// The position in the list is the index into config.components, so video gives 1. The order must
// stay: limitToExtension relies on the preview being slot 0. An unknown or empty name gives -1.
int slotOf(const std::string& name) {
    constexpr const char* kSlots[] = {"preview", "video", "asd", "capture"};
    const auto* slot = std::find(std::begin(kSlots), std::end(kSlots), name);
    return slot == std::end(kSlots) ? -1 : static_cast<int>(slot - kSlots);
}

// What one component's keys leave for the next component.
struct Remembered {
    // The last two come from keys without an index. The name is kept for components that don't
    // bring one.
    std::string name, fromCameraExtension, disabledNodes;
};

// Reads a key of this component, given without prefix and index; false for another key.
bool readComponentKey(const std::string& key, const std::string& value, VYNComponent& component) {
    for (const auto& number : kNumbers) {
        if (key != number.key) continue;
        component.*number.field = parseNumber(value, 0);
        return true;
    }
    if (key == "enable") {
        component.enable = value == "true";
    } else if (key == "pipeline_copyfrom") {
        component.mPipelineToCopyFrom = value;
    } else if (key == "algonode_copyfrom") {
        component.mAlgoNodeToCopyFrom = value;
    } else if (key == "algolist") {
        splitString(value, component.algoNodes, ",");
    } else {
        return false;
    }
    return true;
}

void readComponent(const KV& params, const std::string& index, VYNComponent& component, VYNPipelineConfig& config,
                   Remembered& remembered) {
    // Without the terminating zero that sizeof counts, which leaves 21 characters.
    const size_t prefix = sizeof(kPrefix) - 1;
    for (const auto& [key, value] : params) {
        if (key == "previewcfg_camera_num") {
            config.mCameraNum = parseNumber(value, 0);
        } else if (key == "previewcfg_mIsSeparateStreamForPrevAndVideo") {
            config.mIsSeparateStreamForPrevAndVideo = parseNumber(value, 0);
        } else if (key == "is_from_camera_extension") {
            remembered.fromCameraExtension = value;
        } else if (key == "preview_process_disable_algo_list") {
            remembered.disabledNodes = value;
        } else if (key.size() > prefix + index.size() && key.compare(0, prefix, kPrefix) == 0 && key.ends_with(index)) {
            // For index 1, previewcfg_component_masterwidth1 has 33 characters, and the 11 between
            // prefix and index give masterwidth. The key of component 11 ends in 1 as well, but
            // leaves masterwidth1, which readComponentKey doesn't know and passes over.
            readComponentKey(key.substr(prefix, key.size() - prefix - index.size()), value, component);
        }
    }
}

// Camera extensions may use the supported nodes only.
void limitToExtension(int slot, VYNPipelineConfig& config) {
    VYNComponent& component = config.components[slot];
    VYNCaptureManager::overrideDecisionAlgos(component.algoNodes, false);
    // With no node left the component is switched off, whatever its enable key said.
    if (component.algoNodes.empty()) component.enable = 0;
    // Goes on only for a component other than the preview that is still on and copies from
    // pipeline_default. It switches the preview on too, and gives it the preview_default node if
    // it has none.
    if (slot == 0 || component.mPipelineToCopyFrom != "pipeline_default" || !component.enable) return;
    VYNComponent& preview = config.components[0];
    preview.enable = 1;
    if (preview.algoNodes.empty()) preview.algoNodes = {"preview_default"};
}

void logConfig(const VYNPipelineConfig& config) {
    // All four slots are logged, also those that no component has filled.
    for (int i = 0; i < 4; ++i) {
        const VYNComponent& c = config.components[i];
        VYN_LOGI(LOGIC,
                 "pipeline[%d]: %s, enable: %d, inputSize (master/slave/third): %dx%d/%dx%d/%dx%d, outputSize: %dx%d, "
                 "mFrameSkipCnt: %d, mPipelineToCopyFrom: %s, mAlgoNodeToCopyFrom: %s",
                 i, pipelineIdxToString(i).c_str(), c.enable, c.masterWidth, c.masterHeight, c.slaveWidth,
                 c.slaveHeight, c.thirdWidth, c.thirdHeight, c.outputWidth, c.outputHeight, c.mFrameSkipCnt,
                 c.mPipelineToCopyFrom.c_str(), c.mAlgoNodeToCopyFrom.c_str());
        for (const std::string& node : c.algoNodes) VYN_LOGI(LOGIC, "nodeName[%d]: %s", i, node.c_str());
    }
}

}  // namespace

int parsePreviewConfigure(const KV& params, VYNPipelineConfig& config) {
    // The count comes from the application and is capped by the number of entries: 1,000,000 with
    // a list of 30 gives 30 rounds. A negative count gives none.
    const int count =
        std::min(VYNParamsHolder::get<int>(params, "previewcfg_num_component"), static_cast<int>(params.size()));
    Remembered remembered;
    for (int i = 0; i < count; ++i) {
        const std::string index = std::to_string(i);
        const std::string name = VYNParamsHolder::get(params, std::string(kPrefix) + "componentname" + index);
        // A component without a name goes to the slot of the one before it, and its keys overwrite
        // what that one set. If the first has no name, its slot is -1 and it is skipped.
        if (!name.empty()) remembered.name = name;
        const int slot = slotOf(remembered.name);
        // An unknown name skips the component with all its keys, and the loop goes on with the
        // next index.
        if (slot < 0) continue;
        VYNComponent& component = config.components[slot];
        readComponent(params, index, component, config, remembered);
        // Comes before the extension step, which then sees the list without the disabled nodes and
        // can switch the component off if nothing is left.
        if (component.enable) vectorAbandon(remembered.disabledNodes, component.algoNodes);
        if (remembered.fromCameraExtension == "true") limitToExtension(slot, config);
    }
    logConfig(config);
    return 0;
}

}  // namespace android
