#pragma once

#include "Options.h"
#include "Picture.h"
#include "Shot.h"

#include <pictral/PictralApi.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

struct Photo {
    std::string path;
    Shot shot;
};

// The frames that the camera takes for one picture: the user's photos of a scene, or a drawn scene seen by an unsteady
// hand.
class Burst {
public:
    // Null with a message when the photos can't become one picture.
    static std::optional<Burst> of(const Options& options);
    // Of the drawn scene, as the library advises it for this light and sensitivity.
    static Burst asAdvised(const KV& advice, float light, int32_t iso);

    int count() const;
    const Shot& shot() const { return mShot; }  // of the first frame
    PhotoSize size() const;
    bool isBracket() const;  // with different exposures
    // Of photos in Display P3, as many phones take them; else empty.
    const std::vector<uint8_t>& profile() const { return mProfile; }

    // One list for every call of a capture. The identity is new for each.
    KV params(int64_t identity) const;

    // Makes one frame after the other. The function gets the buffer's one reference and says whether to go on.
    using FrameFunc = std::function<bool(AHardwareBuffer* buffer, const Shot& shot, int number)>;
    bool forEachFrame(const FrameFunc& take) const;

private:
    bool forEachPhoto(const FrameFunc& take) const;
    bool forEachSceneFrame(const FrameFunc& take) const;
    bool takeSensorFrame(const FrameFunc& take) const;

    std::string mAlgos;
    std::vector<int> mCompensations;  // of the exposures, in sixths; one for each frame of the drawn scene
    float mLight = 1;
    bool mIsRaw = false;         // one frame, as the sensor sees it
    std::vector<Photo> mPhotos;  // none: the drawn scene
    Shot mShot;
    std::vector<uint8_t> mProfile;
};

// Initialises the library and takes the burst: start, frames, request. False when the library refuses something.
bool takeBurst(const Burst& burst, KV params, const KV& vendorTags = {});

// What the library wants to know of a frame. It owns buffer and metadata once it has taken the frame.
image_info_t describe(AHardwareBuffer* buffer, const Shot& shot, int number);
void release(image_info_t& frame);
int frameAt(int64_t timestamp);  // the number again
