#pragma once

#include "Burst.h"
#include "Options.h"

#include <pictral/VYNRecords.h>

// The picture of a single frame that comes ahead of the whole one, for the user to see meanwhile.

void askForQuickPicture(KV& params, const Burst& burst);
void startQuickClock();                                // at the request
void keepQuickPicture(const callback_data_t& result);  // in the data callback; any thread
// Writes it beside the whole picture, and says when it came and of which frame. Nothing is said when none came.
void reportQuickPicture(const Burst& burst, const Options& options);
