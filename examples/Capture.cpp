// Takes a burst through the library as a camera application does: create, initialise, start a capture, hand in its
// frames, request the picture, and write it to a file when it comes.

#include "Burst.h"
#include "Commands.h"
#include "Result.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMemTrace.h>

#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr char kUsage[] =
    "pictral-capture [--hdr] [-o FILE] [photo.jpg ...]\n"
    "Makes one picture of a burst: of your photos of one scene, up to 24, or else of 8 noisy frames of a drawn scene.\n"
    "With --hdr the frames have different exposures, and the picture becomes an Ultra HDR one: screens that can show\n"
    "more than white show its bright parts brighter. Photos tell their exposure in their EXIF data.\n"
    "The picture is written to pictral-capture.jpg or to the given file.\n";

// Without a picture when the library refuses something.
Result takeBurst(const Burst& burst) {
    KV params = burst.params(1);
    camera_metadata* camera = describeCamera();
    camVynInit(nullptr, params, {}, camera);
    VYN_FREE(camera);
    if (camVynStartCapture(params) != 0) return {};
    std::vector<image_info_t> frames;
    KV answer;
    const bool isTaken = burst.forEachFrame([&](AHardwareBuffer* buffer, const Shot& shot, int number) {
        image_info_t frame = describe(buffer, shot, number);
        const bool isAccepted = camVynAddFrameBuff({frame}, params, {}, answer) == 0;
        if (isAccepted)
            frames.push_back(frame);
        else
            release(frame);
        return isAccepted;
    });
    if (!isTaken || camVynProcessImages(frames, params, {}, answer) != 0) return {};
    return waitForResult();
}

}  // namespace

int capture(const std::vector<std::string>& arguments) {
    const std::optional<Options> options = readOptions(arguments, "pictral-capture.jpg");
    if (!options) {
        fputs(kUsage, stderr);
        return 2;
    }
    const std::optional<Burst> burst = Burst::of(*options);
    if (!burst || !canWrite(options->output)) return EXIT_FAILURE;

    camVynCreate(nullptr, onResult, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    const Result result = takeBurst(*burst);
    camVynDeinit(nullptr, {});
    camVynDestroy();
    return report(result, *options) ? EXIT_SUCCESS : EXIT_FAILURE;
}
