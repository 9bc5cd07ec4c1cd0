#include "client/Commands.h"

namespace android {

// Preview frames of the application are not taken yet.
void app_cmd_previewDecision(TransactMap&, TransactMap&) {}
void app_cmd_addPreviewFrameBuff(TransactMap&, TransactMap&) {}

}  // namespace android
