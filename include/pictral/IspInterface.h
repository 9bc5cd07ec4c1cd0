#pragma once

// Steps that the phone's camera hardware does with the frames of a work record. Companion libraries call them inside a
// capture. They block until the hardware has answered, or for 20 seconds when it doesn't, and may be called from any
// thread: steps of one kind wait for each other.

#include <pictral/PictralData.h>

#include <cstdint>
#include <utility>
#include <vector>

namespace android {

// Layout of a request's input and output: sizes in pixels, strides in bytes, scanlines in rows.
struct OfflineBufferInfos {
    uint32_t inFormat = 0, inWidth = 0, inHeight = 0, inStride = 0, inScanline = 0;
    uint32_t outFormat = 0, outWidth = 0, outHeight = 0, outStride = 0, outScanline = 0;
};

enum OfflineISPFeature : int32_t { OFFLINE_ISP_GROUP_PHOTO = 6 };  // others pass through unchanged

// Refines input slot 0, a YUV image. Always 0: without the hardware the image stays as it is.
PICTRAL_API int ipeProcess(PictralData* data);

// Turns raw frames into YUV: `frames` slots from `input` on, with the metadata of as many slots from `metadata` on,
// into as many slots from `output` on. useInputSize ignores the wanted size of the picture. The crop may be null. 0
// when all are done; else -1, and frames converted before the failure stay converted.
PICTRAL_API int b2yProcess(PictralData* data, int input, int metadata, int output, bool useInputSize, VYNRECT* crop,
                           int frames);
// The same for one buffer, which stays the caller's and unchanged. With 0 the caller owns *image, and *tuningData when
// it asks for them.
PICTRAL_API int b2yProcess(PictralData* data, VYNBufferInfo frame, void** image, void** tuningData, int cropWidth,
                           int cropHeight, int frameIndex, VYNRECT* crop, bool isQuickJpeg);
// Tells a frame's metadata what the hardware wants: lens shading and exposure control on, and the kind of exposure. The
// form for one buffer does it itself; before a burst its caller does it for each frame.
PICTRAL_API int b2yUpdateMetadata(PictralData* data, int index);
// Prepares the hardware for frames like this one, which b2yProcess does otherwise.
PICTRAL_API int b2yCreatorProcessor(PictralData* data, int index, VynBufferDesc& input, VynBufferDesc& output);

// RAW10 frames become RAW16 in place. 0 also when there is no such hardware, 1 for a failure.
PICTRAL_API int r2rProcess(PictralData* data);
// Each pair of RAW10 frames becomes one YUV frame; the record then has half as many.
PICTRAL_API int b2yHdrProcess(PictralData* data, VYNRECT* crop, bool useInputSize);
// Merges `frames` YUV slots from `first` on into slot `output`.
PICTRAL_API int mfnrProcess(PictralData* data, int first, int metadata, int frames, int output, bool useInputSize);

// End what quick JPEGs keep open between them.
PICTRAL_API int b2yRefDestroySession(PictralData* data);
PICTRAL_API int y2yRefDestroySession(PictralData* data);

// ---- the steps behind them, one by one. 0, or a negative status; without the hardware -1.

PICTRAL_API int hwJpegRegister(void* data);
PICTRAL_API void hwJpegUnregister();
PICTRAL_API int hwJpegCreateProcessor(PictralData* data, void* unused);
PICTRAL_API int hwR2JCreateProcessor(PictralData* data);
PICTRAL_API int hwIPECreateProcessor(PictralData* data);
PICTRAL_API int hwB2YCreateProcessor(PictralData* data, int index, VynBufferDesc& input, VynBufferDesc& output,
                                     void* metadata);
PICTRAL_API int hwB2YDestroyRefSession(PictralData* data);
PICTRAL_API int hwY2YDestroyRefSession(PictralData* data);
PICTRAL_API int hwR2RCreateProcessor(PictralData* data);
PICTRAL_API int hwMFNRCreateProcessor(PictralData* data, OfflineBufferInfos infos);
PICTRAL_API int hwB2YHDRCreateProcessor(PictralData* data);

// The JPEG of input slot 0, into the caller's buffer; codecSize is then its length. After a failure the hardware may
// still write into the buffer: don't reuse it.
PICTRAL_API int hwJpegEncodec(PictralData* data, void* buffer, int inputIndex, unsigned char quality, int mirror,
                              int callerType);
// One JPEG for each raw frame from `first` up to, not including, `last`, with its length. The buffers are the caller's,
// also on failure.
PICTRAL_API int hwR2JEncodec(PictralData* data, std::vector<std::pair<void*, int>>& jpegs, int first, int last,
                             unsigned char quality, int mirror, OfflineISPFeature feature);
PICTRAL_API int hwHeifEncodec(PictralData* data, void* buffer, int inputIndex, unsigned char quality, int mirror);

}  // namespace android
using android::b2yCreatorProcessor;
using android::b2yHdrProcess;
using android::b2yProcess;
using android::b2yRefDestroySession;
using android::b2yUpdateMetadata;
using android::hwB2YCreateProcessor;
using android::hwB2YDestroyRefSession;
using android::hwB2YHDRCreateProcessor;
using android::hwHeifEncodec;
using android::hwIPECreateProcessor;
using android::hwJpegCreateProcessor;
using android::hwJpegEncodec;
using android::hwJpegRegister;
using android::hwJpegUnregister;
using android::hwMFNRCreateProcessor;
using android::hwR2JCreateProcessor;
using android::hwR2JEncodec;
using android::hwR2RCreateProcessor;
using android::hwY2YDestroyRefSession;
using android::ipeProcess;
using android::mfnrProcess;
using android::OfflineBufferInfos;
using android::OfflineISPFeature;
using android::r2rProcess;
using android::y2yRefDestroySession;
using enum android::OfflineISPFeature;
