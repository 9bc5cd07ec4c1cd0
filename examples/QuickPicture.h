#pragma once

#include "Options.h"
#include "Picture.h"
#include "Shot.h"

#include <pictral/VYNRecords.h>

// The picture of a single frame that comes ahead of the whole one, for the user to see meanwhile.

// Of a bracket it shows the first frame, else the sharpest one. The size is the whole picture's.
void askForQuickPicture(KV& params, PhotoSize size, bool isBracket);
void startQuickClock();                                // at the request
void keepQuickPicture(const callback_data_t& result);  // in the data callback; any thread
// Writes it beside the whole picture, and says when it came and of which frame. Nothing is said when none came.
void reportQuickPicture(const Shot& shot, const Options& options);
