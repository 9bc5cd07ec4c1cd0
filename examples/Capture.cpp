// Takes a burst through the library as a camera application does: create, initialise, start a capture, hand in its
// frames, request the picture, and write it to a file when it comes.

#include "Burst.h"
#include "Case.h"
#include "Commands.h"
#include "Hardware.h"
#include "Result.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMemTrace.h>

#include <fcntl.h>

#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr char kUsage[] =
    "pictral-capture [--hdr | --raw] [-o FILE] [photo.jpg ...]\n"
    "Makes one picture of a burst: of your photos of one scene, up to 24, or else of 8 noisy frames of a drawn scene.\n"
    "With --hdr the frames have different exposures, and the picture becomes an Ultra HDR one: screens that can show\n"
    "more than white show its bright parts brighter. Photos tell their exposure in their EXIF data.\n"
    "With --raw it is what the sensor saw, in a DNG file for raw developers: of the scene, or of one photo.\n"
    "The picture is written to pictral-capture.jpg, or .dng, or to the given file.\n";
constexpr char kDeveloperUsage[] =
    "\nFor developers of the library:\n"
    "--hardware     the phone has camera hardware, which encodes the picture\n"
    "--record NAME  keeps all that the capture consumes in a folder\n"
    "--replay NAME  takes it again from there\n";

KV operator+(KV list, const KV& more) {
    list.insert(list.end(), more.begin(), more.end());
    return list;
}

// The library writes and closes it.
KV fileParams(const Options& options) {
    if (!options.isRaw) return {};
    const int fd = open(options.output.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0666);
    return {{"dng_fd", std::to_string(fd)}};
}

// Without a picture when the library refuses something.
Result takeBurst(const Burst& burst, const Options& options, const Hardware& hardware) {
    KV params = burst.params(1) + recordingParams(options.record);
    camera_metadata* camera = describeCamera();
    camVynInit(nullptr, params + replayParams(options.replay), hardware.vendorTags(), camera);
    VYN_FREE(camera);
    // A replay knows the rest.
    if (!options.replay.empty())
        std::erase_if(params,
                      [](const auto& pair) { return pair.key != "identity" && pair.key != "picture_date_time"; });
    params = params + fileParams(options);
    if (camVynStartCapture(params) != 0) return {};
    std::vector<image_info_t> frames;
    KV answer;
    const auto take = [&](AHardwareBuffer* buffer, const Shot& shot, int number) {
        image_info_t frame = describe(buffer, shot, number);
        const bool isAccepted = camVynAddFrameBuff({frame}, params, {}, answer) == 0;
        if (isAccepted)
            frames.push_back(frame);
        else
            release(frame);
        return isAccepted;
    };
    const bool isTaken =
        options.replay.empty() ? burst.forEachFrame(take) : forEachBlankFrame(options.replay, burst.shot(), take);
    if (!isTaken || camVynProcessImages(frames, params, {}, answer) != 0) return {};
    return waitForResult();
}

}  // namespace

int capture(const std::vector<std::string>& arguments) {
    if (arguments == std::vector<std::string>{"--help"}) {
        fputs(kUsage, stdout);
        fputs(kDeveloperUsage, stdout);
        return EXIT_SUCCESS;
    }
    std::optional<Options> options = readOptions(arguments, "pictral-capture.jpg");
    if (options && options->isRaw && options->output == "pictral-capture.jpg") options->output = "pictral-capture.dng";
    if (!options) {
        fputs(kUsage, stderr);
        return 2;
    }
    const std::optional<Burst> burst = Burst::of(*options);
    if (!burst || !canWrite(options->output)) return EXIT_FAILURE;

    const Hardware hardware(options->hasHardware);
    camVynCreate(nullptr, onResult, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    const Result result = takeBurst(*burst, *options, hardware);
    camVynDeinit(nullptr, {});
    camVynDestroy();
    hardware.report();
    if (!report(result, *options)) return EXIT_FAILURE;
    if (!options->record.empty()) printf("The case is in %s\n", caseFolder(options->record).c_str());
    return EXIT_SUCCESS;
}
