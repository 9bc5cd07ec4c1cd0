/*
 * Answers each hardware step with a fixed number and leaves the record and its buffers as they
 * are. Registration, conversion, merging and encoding give -1, while refinement, the raw step,
 * metadata updates and the ending of sessions give 0, since the capture can go on without them.
 * The only state is in the caller's hands, so the order of calls doesn't matter here.
 */
#include "offline/HwSteps.h"

namespace android {

// The camera hardware is not driven yet: callers take their software road.
int hwJpegRegisterImpl(void*) { return -1; }
void hwJpegUnregisterImpl() {}

// This 0 doesn't mean that the image was refined: it is the same as before the call.
int ipeProcess(PictralData*) { return 0; }
// Nothing is written through the pointers on this -1, so a caller may read an output only after a
// 0.
int b2yProcess(PictralData*, int, int, int, bool, VYNRECT*, int) { return -1; }
int b2yProcess(PictralData*, VYNBufferInfo, void**, void**, int, int, int, VYNRECT*, bool) { return -1; }
int b2yUpdateMetadata(PictralData*, int) { return 0; }
int b2yCreatorProcessor(PictralData*, int, VynBufferDesc&, VynBufferDesc&) { return -1; }
int r2rProcess(PictralData*) { return 0; }
int b2yHdrProcess(PictralData*, VYNRECT*, bool) { return -1; }
int mfnrProcess(PictralData*, int, int, int, int, bool) { return -1; }
int b2yRefDestroySession(PictralData*) { return 0; }
int y2yRefDestroySession(PictralData*) { return 0; }

int hwJpegRegister(void* data) { return hwJpegRegisterImpl(data); }
void hwJpegUnregister() { hwJpegUnregisterImpl(); }
int hwJpegCreateProcessor(PictralData*, void*) { return 0; }
int hwR2JCreateProcessor(PictralData*) { return -1; }
int hwIPECreateProcessor(PictralData*) { return -1; }
int hwB2YCreateProcessor(PictralData*, int, VynBufferDesc&, VynBufferDesc&, void*) { return -1; }
int hwB2YDestroyRefSession(PictralData*) { return 0; }
int hwY2YDestroyRefSession(PictralData*) { return 0; }
int hwR2RCreateProcessor(PictralData*) { return -1; }
int hwMFNRCreateProcessor(PictralData*, OfflineBufferInfos) { return -1; }
int hwB2YHDRCreateProcessor(PictralData*) { return -1; }
int hwJpegEncodec(PictralData*, void*, int, unsigned char, int, int) { return -1; }
int hwR2JEncodec(PictralData*, std::vector<std::pair<void*, int>>&, int, int, unsigned char, int, OfflineISPFeature) {
    return -1;
}
int hwHeifEncodec(PictralData*, void*, int, unsigned char, int) { return -1; }

}  // namespace android
