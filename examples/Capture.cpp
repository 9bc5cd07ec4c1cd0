// Takes a burst through the library as a camera application does: create, initialise, start a capture, hand in its
// frames, request the picture, and write it to a file when it comes.

#include "Picture.h"
#include "Shot.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <memory>
#include <optional>
#include <sstream>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace {

constexpr char kUsage[] =
    "pictral-capture [--hdr] [-o FILE] [photo.jpg ...]\n"
    "Makes one picture of a burst: of your photos of one scene, up to 24, or else of 8 noisy frames of a drawn scene.\n"
    "With --hdr the frames have different exposures, and the picture becomes an Ultra HDR one: screens that can show\n"
    "more than white show its bright parts brighter. Photos tell their exposure in their EXIF data.\n"
    "The picture is written to pictral-capture.jpg or to the given file.\n";

struct Options {
    bool isHdr = false;
    std::string output = "pictral-capture.jpg";
    std::vector<std::string> photos;
};

std::optional<Options> readOptions(int count, char** arguments) {
    Options options;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "-o" && i + 1 < count)
            options.output = arguments[++i];
        else if (argument == "--hdr")
            options.isHdr = true;
        else if (argument.empty() || argument.starts_with("-"))
            return std::nullopt;
        else
            options.photos.push_back(argument);
    }
    if (options.output.empty()) return std::nullopt;
    return options;
}

// ---- what comes back

struct Result {
    std::vector<uint8_t> jpeg;
    int width = 0, height = 0;
    std::string times;   // "name:milliseconds", separated by commas
    std::string errors;  // of algorithms that failed; the others have run
};
std::promise<Result> g_result;

std::string find(const KV& params, const std::string& key) {
    for (const auto& param : params)
        if (param.key == key) return param.value;
    return {};
}

// Called on a thread of the library. The picture is only there until the call returns.
void onData(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
    constexpr int kPicture = 0, kNoPicture = 7;
    if ((type != kPicture && type != kNoPicture) || results.empty()) return;
    const callback_data_t& from = results.front();
    Result result;
    KV info;
    camVynSetResultInfo(from, type, info);
    result.times = find(info, "resultinfo_vyn_proc_times");
    result.errors = find(info, "framework_error_code") + find(info, "capture_error_code");
    if (type == kPicture && from.codecSize > 0) {
        const PlaneLock lock(from.image.imageBuffer, kLockRead);
        const uint8_t* bytes = lock.planes.planes[0].data;
        if (lock) result.jpeg.assign(bytes, bytes + from.codecSize);
        result.width = static_cast<int>(from.imageWidth);
        result.height = static_cast<int>(from.imageHeight);
    }
    g_result.set_value(std::move(result));
}

// ---- the burst

// Hands in one frame. The library takes it over unless it refuses it.
bool addFrame(AHardwareBuffer* buffer, const Shot& shot, int number, const KV& params,
              std::vector<image_info_t>& frames) {
    if (!buffer) return false;
    constexpr int64_t kFrameTime = 33'000'000;  // ns
    image_info_t frame;
    frame.frameId = number;
    frame.timestamp = number * kFrameTime;
    frame.imageBuffer = buffer;
    frame.logicMetadata = describeFrame(shot);
    KV answer;
    if (camVynAddFrameBuff({frame}, params, {}, answer) == 0) {
        frames.push_back(frame);
        return true;
    }
    VYN_BUFFER_RELEASE(buffer);
    VYN_FREE(frame.logicMetadata);
    return false;
}

struct Photo {
    std::string path;
    Shot shot;
};

// A bracket begins with its usual exposure, the one in the middle; of two the brighter one, because the other then
// shows what is brighter than white.
std::vector<Photo> listPhotos(const Options& options) {
    std::vector<Photo> photos;
    for (const std::string& path : options.photos) photos.push_back({path, readShot(path)});
    if (!options.isHdr || photos.empty()) return photos;
    const auto light = [](const Photo& photo) {
        const Shot& shot = photo.shot;
        return shot.aperture > 0 ? shot.exposureTime * double(shot.iso) / (shot.aperture * shot.aperture) : 0;
    };
    const auto middle = photos.begin() + photos.size() / 2;
    std::nth_element(photos.begin(), middle, photos.end(),
                     [&](const Photo& a, const Photo& b) { return light(a) < light(b); });
    std::iter_swap(photos.begin(), middle);
    const double usual = light(photos.front());
    for (Photo& photo : photos) {
        if (usual > 0 && light(photo) > 0)
            photo.shot.compensation = static_cast<int32_t>(std::lround(6 * std::log2(light(photo) / usual)));
        else
            fprintf(stderr, "%s lacks exposure time, ISO or aperture: it is taken for a usual exposure\n",
                    photo.path.c_str());
    }
    return photos;
}

// Says why not.
bool canBecomeOnePicture(const std::vector<Photo>& photos, bool isHdr) {
    constexpr size_t kMostPhotos = 24;
    constexpr int64_t kMostPixels = 200'000'000;
    if (photos.size() > kMostPhotos) {
        fprintf(stderr, "%zu photos are too many: a burst has up to %zu\n", photos.size(), kMostPhotos);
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

bool addPhotos(const std::vector<Photo>& photos, const KV& params, std::vector<image_info_t>& frames) {
    int number = 0;
    for (const Photo& photo : photos) {
        printf("Photo %d of %zu\n", ++number, photos.size());
        if (!addFrame(expose(readPhoto(photo.path), {}), photo.shot, number, params, frames)) return false;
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

Shot sceneShot() {
    Shot shot = shotNow();
    shot.exposureTime = 20'000'000;
    shot.iso = 800;
    shot.aperture = 1.8f;
    shot.focalLength = 5.6f;
    shot.place = {51.4779, -0.0015, 46};
    return shot;
}

bool addSceneFrames(Shot shot, bool isHdr, const KV& params, std::vector<image_info_t>& frames) {
    puts("Drawing the scene");
    const Picture scene = drawScene(8000, 6000);  // finer than the camera sees it
    const int64_t usualTime = shot.exposureTime;
    uint32_t number = 0;
    for (const auto& [x, y, turn] : kHand) {
        shot.compensation = isHdr ? kBracket[number] : 0;
        const float light = std::exp2(shot.compensation / 6.f);
        shot.exposureTime = static_cast<int64_t>(light * usualTime);
        printf("Frame %u of %zu\n", ++number, std::size(kHand));
        AHardwareBuffer* frame =
            expose(scene, {.light = light, .scale = 2, .x = x, .y = y, .turn = turn, .noise = number});
        if (!addFrame(frame, shot, static_cast<int>(number), params, frames)) return false;
    }
    return true;
}

// Without a picture when the library refuses something.
Result takeBurst(const std::vector<Photo>& photos, bool isHdr) {
    const size_t count = photos.empty() ? std::size(kHand) : photos.size();
    const Shot shot = photos.empty() ? sceneShot() : photos.front().shot;
    const std::string merge = isHdr ? "vyn_algo_hdr" : "vyn_algo_mfll";
    // One list for every call of a capture; the next capture would have another identity.
    KV params{{"identity", "1"},
              {"capture_mode", "common"},
              {"camera_id", "0"},
              {"logic_camera_id", "0"},
              {"package_name", "com.example.capture"},
              {"capture_algo_list", merge + ",vyn_algo_lpnr,vyn_algo_ai_deblur"},
              {"picture_date_time", std::to_string(shot.time)},
              {"picture_offset_time", shot.offset},
              {"capture_request_num", std::to_string(count)}};
    camera_metadata* camera = describeCamera();
    camVynInit(nullptr, params, {}, camera);
    VYN_FREE(camera);
    if (camVynStartCapture(params) != 0) return {};
    std::vector<image_info_t> frames;
    if (!(photos.empty() ? addSceneFrames(shot, isHdr, params, frames) : addPhotos(photos, params, frames))) return {};
    KV answer;
    if (camVynProcessImages(frames, params, {}, answer) != 0) return {};

    auto result = g_result.get_future();
    const char* progress = "Processing";
    do {
        fputs(progress, stdout);
        fflush(stdout);
        progress = ".";
    } while (result.wait_for(std::chrono::seconds(1)) != std::future_status::ready);
    puts("");
    return result.get();
}

// Nobody wants to wait for a picture that then has no place.
bool canWrite(const std::string& path) {
    const std::string folder = std::filesystem::path(path).parent_path();
    std::error_code error;
    if (std::filesystem::is_directory(path, error))
        errno = EISDIR;
    else if (access(path.c_str(), W_OK) == 0)
        return true;
    else if (errno == ENOENT && access(folder.empty() ? "." : folder.c_str(), W_OK) == 0)
        return true;
    perror(path.c_str());
    return false;
}

// Its description stands in the picture's XMP data.
bool hasGainMap(const std::vector<uint8_t>& jpeg) {
    constexpr std::string_view kName = "hdrgm:Version";
    return std::search(jpeg.begin(), jpeg.end(), kName.begin(), kName.end()) != jpeg.end();
}

bool report(const Result& result, const Options& options) {
    const std::string& path = options.output;
    if (!result.errors.empty()) fprintf(stderr, "The library reports errors: %s\n", result.errors.c_str());
    if (result.jpeg.empty()) {
        fputs(
            "There is no picture. For the library's log see "
            "examples/phone/odm/etc/camera/config/kelmar_camera_vyn_log\n",
            stderr);
        return false;
    }
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "wb"), fclose);
    if (!file || fwrite(result.jpeg.data(), result.jpeg.size(), 1, file.get()) != 1 || fflush(file.get()) != 0) {
        perror(path.c_str());
        return false;
    }
    std::istringstream stages(result.times);
    for (std::string stage; std::getline(stages, stage, ',');) {
        const size_t colon = stage.rfind(':');
        printf("%8s ms  %s\n", stage.substr(colon + 1).c_str(), stage.substr(0, colon).c_str());
    }
    if (options.isHdr && !hasGainMap(result.jpeg))
        puts("Nothing in it is brighter than white: it is a plain JPEG, not an Ultra HDR one");
    printf("The picture of %d x %d is in %s\n", result.width, result.height, path.c_str());
    return true;
}

}  // namespace

int main(int count, char** arguments) {
    const std::optional<Options> options = readOptions(count, arguments);
    if (!options) {
        fputs(kUsage, stderr);
        return 2;
    }
    setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // in a log, too, errors come where they belong
    const std::vector<Photo> photos = listPhotos(*options);
    if (!canBecomeOnePicture(photos, options->isHdr) || !canWrite(options->output)) return EXIT_FAILURE;

    setenv("VYN_ROOT", PHONE, 0);  // the folder that stands for the phone's file system
    camVynCreate(nullptr, onData, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    const Result result = takeBurst(photos, options->isHdr);
    camVynDeinit(nullptr, {});
    camVynDestroy();
    return report(result, *options) ? EXIT_SUCCESS : EXIT_FAILURE;
}
