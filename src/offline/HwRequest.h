#pragma once

// What the steps do alike when they prepare a request.

#include "offline/OfflineCameraClient.h"

#include <pictral/IspInterface.h>

#include <cstdint>
#include <optional>

namespace android {

// The metadata of one request, which belong to the capture and keep what is written here. A tag that can't be written
// is a line in the log; the step goes on.
class HwRequest {
public:
    HwRequest(PictralData& record, camera_metadata* blockOfFrame) : data(record), metadata(blockOfFrame) {}

    void set(const char* name, int32_t value);
    void setQuietly(const char* name, int32_t value, const char* failure);  // logs a failure only
    // Where the camera has said anything of it.
    void setNoiseReduction(uint8_t mode,
                           const char* missing = "cann't find the ANDROID_NOISE_REDUCTION_MODE metadata !");
    void setCrop(const VYNRECT& crop);
    void mark(bool withScaleProfile);  // as a request of this library
    int orientation() const;           // degrees; 0 when it isn't told
    void logLongShot() const;

    PictralData& data;
    camera_metadata* const metadata;
};

// The metadata as they are sent: without the tags that the configuration names for this kind of step, nor the
// library's own large ones.
class SentMetadata {
public:
    SentMetadata(const HwRequest& request, const char* filter);
    operator const camera_metadata*() const { return mCopy ? mCopy.get() : mWhole; }

    static void withhold(const char* tag);  // from all requests, from now on

private:
    const camera_metadata* const mWhole;
    MetaRef mCopy;
};

// A session with these streams: the present one, or a new one. 0, or the client's failure.
int configure(offline::OfflineCameraClient& client, const offline::ConfigureInfo& info,
              const camera_metadata* metadata);
offline::ConfigureInfo configureInfo(const PictralData& data, const OfflineBufferInfos& infos, int orientation);

// The rectangle in pixels of an image, of one in pixels of the sensor.
VYNRECT binned(const VYNRECT& rect, PictralData* data, int index);
// What the camera gives without zoom, for images of slot 0.
VYNRECT referenceCrop(const HwRequest& request);
bool isResized(const OfflineBufferInfos& infos);
bool isYuv(uint32_t format);                      // that the hardware takes: chroma in pairs
uint32_t roundUp(uint32_t value, uint32_t unit);  // itself without a unit
uint32_t alignedRows(uint32_t height, uint32_t format);

// Reasons for a step to zoom into a portrait.
bool isBinnedBokeh(const PictralData& data);  // the sensor gives half its size
bool isBokehCropped(PictralData* data, int index);
bool isPortraitZoomed(const PictralData& data);

// The length that an encoder leaves in the last bytes of its buffer; nothing when no picture of that length is there.
// A buffer that is used again must forget its former picture before.
void forgetEncoded(AHardwareBuffer* jpeg);
std::optional<uint32_t> encodedSize(AHardwareBuffer* jpeg);

bool isDumped(const char* property);
void dumpBuffer(AHardwareBuffer* buffer, const char* name, int first, int second);

// Moves faces, objects and the focus window of the metadata into the coordinates of the output.
void coordinateROI(PictralData* data, const OfflineBufferInfos* infos, camera_metadata* metadata,
                   bool checkQuadToBinning);

}  // namespace android
