#pragma once

// The steps behind IspInterface.h. Whoever calls one holds its client's mutex (HwClients.h). 0 when the result is in
// place; after a failure, -1, the record is as it was, but for tags of the request.

#include "offline/HwClients.h"

#include <pictral/IspInterface.h>

#include <utility>
#include <vector>

namespace android {

int hwJpegDoProcess(PictralData* data, AHardwareBuffer* jpeg);
int hwIPEDoProcess(PictralData* data);

// Opens the session for frames like this one; without metadata only the client is made.
int hwB2YCreateProcessorImpl(PictralData* data, int index, const VynBufferDesc& input, const VynBufferDesc& output,
                             camera_metadata* metadata);
// One frame of a burst. The results of all but the last come later: finishB2Y waits for them.
int hwB2YDoProcess(PictralData* data, int input, int metadata, int output, bool useInputSize, VYNRECT* crop,
                   bool isLast);
int finishB2Y(PictralData* data);

int hwMFNRDoProcess(PictralData* data, int first, int metadata, int frames, int output, bool useInputSize);
int hwR2RDoProcess(PictralData* data);
int hwB2YHDRDoProcess(PictralData* data, VYNRECT* crop, bool useInputSize);
int hwR2JEncodecImpl(PictralData* data, std::vector<std::pair<void*, int>>& jpegs, int first, int end,
                     unsigned char quality, int mirror, OfflineISPFeature feature);

int getInputCameraId(PictralData* data, int index);  // for raw frames

}  // namespace android
