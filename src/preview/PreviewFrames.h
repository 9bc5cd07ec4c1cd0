#pragma once

// What pipelines and manager know of a preview frame beside its record.

#include <pictral/AlgoPreviewProcessData.h>

namespace android {

class VYNAlgoNode;

// Where the client wants the picture: AlgoPreviewProcessData::previewCallbackType.
constexpr int kToResult = 0, kToWindow = 1;

// Images that travel with the main one, and the first role of those for a recording.
constexpr int kRoleDepth = 17, kRoleSub = 18, kRolePreSetSub = 19, kRoleVideo = 100;

constexpr bool isSideRole(int role) { return role >= kRoleDepth && role <= kRolePreSetSub; }

// The node that makes the picture for the window; null: nobody does, the pipeline copies it there.
void setSurfaceProducer(AlgoPreviewProcessData* item, const VYNAlgoNode* node);

}  // namespace android
using android::isSideRole;
using android::kRoleDepth;
using android::kRolePreSetSub;
using android::kRoleSub;
using android::kRoleVideo;
using android::kToResult;
using android::kToWindow;
using android::setSurfaceProducer;
