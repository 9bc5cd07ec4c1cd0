#pragma once

#include "Burst.h"
#include "Options.h"

#include <pictral/VYNRecords.h>

#include <vector>

// The picture of a single frame that comes ahead of the whole one, for the user to see meanwhile.

KV quickParams(const Burst& burst, const Options& options);  // of a capture that shall bring one
// The data callback for such a capture.
void onQuickAndWholePicture(int type, const std::vector<callback_data_t>& results, void* context, const KV& params);
// Writes it beside the whole picture, and says when it came and of which frame. Nothing is said when none came.
void reportQuickPicture(const Burst& burst, const Options& options);
