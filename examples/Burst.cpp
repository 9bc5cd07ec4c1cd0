#include "Burst.h"

#include "Result.h"
#include "Sensor.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>
#include <system/graphics.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <sstream>
#include <utility>

namespace {

Shot sceneShot() {
    Shot shot = shotNow();
    shot.exposureTime = 20'000'000;
    shot.iso = 800;
    shot.aperture = 1.8f;
    shot.focalLength = 5.6f;
    shot.place = {51.4779, -0.0015, 46};
    return shot;
}

// How much light a photo got; 0: not known.
double lightOf(const Photo& photo) {
    const Shot& shot = photo.shot;
    return shot.aperture > 0 ? shot.exposureTime * double(shot.iso) / (shot.aperture * shot.aperture) : 0;
}

bool isDarker(const Photo& a, const Photo& b) { return lightOf(a) < lightOf(b); }

void warnOfBracket(const std::vector<Photo>& photos) {
    constexpr double kUsual = 1.5;  // of photos that were taken one after the other with the same settings
    const auto [least, most] = std::minmax_element(photos.begin(), photos.end(), isDarker);
    if (least != photos.end() && lightOf(*least) > 0 && lightOf(*most) > kUsual * lightOf(*least))
        fputs("The photos have different exposures: --hdr would use all of them\n", stderr);
}

// A bracket begins with its usual exposure, the one in the middle; of two the brighter one, because the other then
// shows what is brighter than white.
std::vector<Photo> listPhotos(const Options& options) {
    std::vector<Photo> photos;
    for (const std::string& path : options.photos) photos.push_back({path, readShot(path)});
    if (!options.isHdr) warnOfBracket(photos);
    if (!options.isHdr || photos.empty()) return photos;
    const auto middle = photos.begin() + photos.size() / 2;
    std::nth_element(photos.begin(), middle, photos.end(), isDarker);
    std::iter_swap(photos.begin(), middle);
    const double usual = lightOf(photos.front());
    for (Photo& photo : photos) {
        if (usual > 0 && lightOf(photo) > 0)
            photo.shot.compensation = static_cast<int32_t>(std::lround(6 * std::log2(lightOf(photo) / usual)));
        else
            fprintf(stderr, "%s lacks exposure time, ISO or aperture: it is taken for a usual exposure\n",
                    photo.path.c_str());
    }
    return photos;
}

// The picture has the colours of the first photo: Display P3, or else sRGB.
void warnOfOtherColours(const std::vector<Photo>& photos, bool isDisplayP3) {
    for (const Photo& photo : photos)
        if (coloursOf(profileOfPhoto(photo.path)) != (isDisplayP3 ? Colours::DISPLAY_P3 : Colours::SRGB))
            fprintf(stderr, "%s is not in %s, as the picture will be: its colours will look different\n",
                    photo.path.c_str(), isDisplayP3 ? "Display P3" : "sRGB");
}

// A raw picture tells developers how it was taken, so it needs all of that.
void addWhatIsMissing(Photo& photo) {
    const Shot usual = sceneShot();
    bool isComplete = true;
    const auto add = [&](auto Shot::*value) {
        if (photo.shot.*value > 0) return;
        photo.shot.*value = usual.*value;
        isComplete = false;
    };
    add(&Shot::exposureTime);
    add(&Shot::iso);
    add(&Shot::aperture);
    add(&Shot::focalLength);
    if (!isComplete)
        fprintf(stderr, "%s lacks exposure time, ISO, aperture or focal length: usual ones take their place\n",
                photo.path.c_str());
}

// Says why not.
bool canBecomeOnePicture(const std::vector<Photo>& photos, const Options& options) {
    const bool isHdr = options.isHdr;
    constexpr size_t kMostPhotos = 24;
    constexpr int64_t kMostPixels = 200'000'000;
    if (photos.size() > kMostPhotos) {
        fprintf(stderr, "%zu photos are too many: a burst has up to %zu\n", photos.size(), kMostPhotos);
        return false;
    }
    if (options.isRaw && (photos.size() > 1 || isHdr)) {
        fputs("A DNG holds a single frame\n", stderr);
        return false;
    }
    std::optional<PhotoSize> common;
    for (const Photo& photo : photos) {
        const PhotoSize size = sizeOfPhoto(photo.path);
        const char* reason = nullptr;
        if (size.width < 2 || size.height < 2)
            reason = "too small";
        else if (int64_t{size.width} * size.height > kMostPixels)
            reason = "too large";
        else if (size != common.value_or(size))
            reason = "another size than the other photos";
        if (reason) {
            fprintf(stderr, "%s has %d x %d pixels: %s\n", photo.path.c_str(), size.width, size.height, reason);
            return false;
        }
        common = size;
    }
    const auto isUsual = [](const Photo& photo) { return photo.shot.compensation == 0; };
    if (isHdr && !photos.empty() && std::all_of(photos.begin(), photos.end(), isUsual)) {
        fputs("An Ultra HDR picture needs photos of different exposures\n", stderr);
        return false;
    }
    return true;
}

// Where the hand of somebody who tries to stand still has moved the camera: pixels, radians.
constexpr struct {
    float x, y, turn;
} kHand[] = {{0, 0, 0},
             {3.4f, -2.3f, 0.0008f},
             {-5.7f, 1.1f, -0.0006f},
             {0.5f, 4.6f, 0.0011f},
             {7.2f, 4.8f, 0.0004f},
             {-2.6f, -6.4f, -0.001f},
             {1.3f, 3.7f, 0.0002f},
             {-4.1f, 5.2f, -0.0003f}};
// In sixths, as a camera would choose them for a scene with bright parts.
constexpr int kBracket[std::size(kHand)] = {0, 0, 0, -12, -12, -12, 12, 12};

constexpr PhotoSize kSceneSize{4000, 3000};

}  // namespace

std::optional<Burst> Burst::of(const Options& options) {
    Burst burst;
    burst.mIsRaw = options.isRaw;
    const std::string develop = options.isRaw ? "vyn_algo_raw2yuv" : options.isHdr ? "vyn_algo_hdr" : "vyn_algo_mfll";
    // The last one gives quick pictures the size of the preview, and first ones of stored bursts that of the frames.
    burst.mAlgos = develop + ",vyn_algo_lpnr,vyn_algo_ai_deblur,vyn_algo_upscale";
    if (options.isHdr)
        burst.mCompensations.assign(std::begin(kBracket), std::end(kBracket));
    else
        burst.mCompensations.resize(options.isRaw ? 1 : std::size(kHand));
    burst.mPhotos = listPhotos(options);
    if (!canBecomeOnePicture(burst.mPhotos, options)) return std::nullopt;
    if (options.isRaw) std::for_each(burst.mPhotos.begin(), burst.mPhotos.end(), addWhatIsMissing);
    burst.mShot = burst.mPhotos.empty() ? sceneShot() : burst.mPhotos.front().shot;
    if (!burst.mPhotos.empty()) burst.mProfile = profileOfPhoto(burst.mPhotos.front().path);
    if (coloursOf(burst.mProfile) != Colours::DISPLAY_P3) burst.mProfile.clear();
    warnOfOtherColours(burst.mPhotos, !burst.mProfile.empty());
    if (burst.mIsRaw) burst.mShot.boost = 100;  // the samples have the picture's brightness
    return burst;
}

bool Burst::isBracket() const {
    const auto isOther = [](const Photo& photo) { return photo.shot.compensation != 0; };
    return std::any_of(mPhotos.begin(), mPhotos.end(), isOther) ||
           std::any_of(mCompensations.begin(), mCompensations.end(), [](int each) { return each != 0; });
}

PhotoSize Burst::size() const { return mPhotos.empty() ? kSceneSize : sizeOfPhoto(mPhotos.front().path); }

Burst Burst::asAdvised(const KV& advice, float light, int32_t iso) {
    Burst burst;
    burst.mAlgos = find(advice, "previewdecision_algolist");
    const int count = std::clamp(atoi(find(advice, "previewdecision_multiframecnt").c_str()), 1, 24);
    std::istringstream exposures(find(advice, "previewdecision_evlist"));
    for (std::string exposure; burst.mCompensations.size() < size_t(count) && std::getline(exposures, exposure, ',');)
        burst.mCompensations.push_back(atoi(exposure.c_str()));
    burst.mCompensations.resize(count);
    burst.mLight = light;
    burst.mShot = sceneShot();
    burst.mShot.iso = iso;
    return burst;
}

int Burst::count() const { return static_cast<int>(mPhotos.empty() ? mCompensations.size() : mPhotos.size()); }

KV Burst::params(int64_t identity) const {
    KV params{{"identity", std::to_string(identity)},
              {"capture_mode", "common"},
              {"camera_id", "0"},
              {"logic_camera_id", "0"},
              {"package_name", "com.example.capture"},
              {"capture_algo_list", mAlgos},
              {"picture_date_time", std::to_string(mShot.time)},
              {"picture_offset_time", mShot.offset},
              {"capture_request_num", std::to_string(count())},
              {"jpeg_exif_sensitivity_boost", std::to_string(Shot().boost)}};
    if (!mProfile.empty() && !mIsRaw) params.push_back({"dcip3_enable", "1"});  // raw frames are developed into sRGB
    return params;
}

bool Burst::forEachFrame(const FrameFunc& take) const {
    if (mIsRaw) return takeSensorFrame(take);
    return mPhotos.empty() ? forEachSceneFrame(take) : forEachPhoto(take);
}

bool Burst::forEachPhoto(const FrameFunc& take) const {
    int number = 0;
    for (const Photo& photo : mPhotos) {
        printf("Photo %d of %zu\n", ++number, mPhotos.size());
        AHardwareBuffer* const frame = expose(readPhoto(photo.path), {});
        // Camera hardware that encodes the picture gives it the profile that belongs to the frames' data space.
        if (frame && !mProfile.empty()) camVynBufferSetDataspace(frame, HAL_DATASPACE_DISPLAY_P3);
        if (!frame || !take(frame, photo.shot, number)) return false;
    }
    return true;
}

bool Burst::forEachSceneFrame(const FrameFunc& take) const {
    puts("Drawing the scene");
    constexpr int kFiner = 2;  // than the camera sees it
    const Picture scene = drawScene(kFiner * kSceneSize.width, kFiner * kSceneSize.height);
    Shot shot = mShot;
    uint32_t number = 0;
    for (const int compensation : mCompensations) {
        const auto& [x, y, turn] = kHand[number % std::size(kHand)];
        shot.compensation = compensation;
        const float exposure = std::exp2(compensation / 6.f);
        shot.exposureTime = static_cast<int64_t>(exposure * mShot.exposureTime);
        printf("Frame %u of %zu\n", ++number, mCompensations.size());
        AHardwareBuffer* const frame =
            expose(scene, {.light = mLight * exposure, .scale = kFiner, .x = x, .y = y, .turn = turn, .noise = number});
        if (!frame || !take(frame, shot, static_cast<int>(number))) return false;
    }
    return true;
}

bool Burst::takeSensorFrame(const FrameFunc& take) const {
    puts(mPhotos.empty() ? "Drawing the scene" : "Reading the photo");
    const Picture picture = mPhotos.empty() ? drawScene(4000, 3000) : readPhoto(mPhotos[0].path);
    AHardwareBuffer* const frame = exposeSensor(picture, !mProfile.empty());
    return frame && take(frame, mShot, 1);
}

namespace {
constexpr int64_t kFrameTime = 33'000'000;  // ns
}

int frameAt(int64_t timestamp) { return static_cast<int>(timestamp / kFrameTime); }

image_info_t describe(AHardwareBuffer* buffer, const Shot& shot, int number) {
    image_info_t frame;
    frame.frameId = number;
    frame.timestamp = number * kFrameTime;
    frame.imageBuffer = buffer;
    frame.logicMetadata = describeFrame(shot);
    return frame;
}

void release(image_info_t& frame) {
    VYN_BUFFER_RELEASE(std::exchange(frame.imageBuffer, nullptr));
    VYN_FREE(std::exchange(frame.logicMetadata, nullptr));
}
