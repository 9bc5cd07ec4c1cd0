#pragma once

// Algorithms on a bitmap of the application, on the caller's thread.

#include <pictral/AlgoInterface.h>
#include <pictral/PictralData.h>

namespace android {

// Makes an image of the bitmap the record's only frame, together with its metadata, which the record takes over.
bool takeBitmap(PictralData& record, const buffer_info_t& bitmap, void* metadata);

// Runs what the record's parameters list. The bitmap changes only with a result of 0.
int runOnBitmap(AlgoInterface& algos, PictralData& record, buffer_info_t& bitmap);

}  // namespace android
using android::runOnBitmap;
using android::takeBitmap;
