// Takes a burst through the library as a camera application does: create, initialise, start a capture, hand in its
// frames, request the picture, and write it to a file when it comes.

#include "Burst.h"
#include "Commands.h"
#include "Hardware.h"
#include "Result.h"
#include "Transactions.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMemTrace.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr char kUsage[] =
    "pictral-capture [--hdr] [--later] [-o FILE] [photo.jpg ...]\n"
    "Makes one picture of a burst: of your photos of one scene, up to 24, or else of 8 noisy frames of a drawn scene.\n"
    "With --hdr the frames have different exposures, and the picture becomes an Ultra HDR one: screens that can show\n"
    "more than white show its bright parts brighter. Photos tell their exposure in their EXIF data.\n"
    "The picture is written to pictral-capture.jpg or to the given file.\n"
    "With --later the burst is only stored; \"pictral-capture finish\" makes the pictures of all stored bursts.\n";
constexpr char kDeveloperUsage[] =
    "\nFor developers of the library:\n"
    "--application  uses the library by transactions, and says whether it has given everything back\n"
    "--hardware     the phone has camera hardware, which encodes the picture\n"
    "--times        writes into the picture which step ran when, and on which thread\n";

// The one parameter asks for the chart, the other says when the user pressed the button.
KV withTimes(KV params) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    params.push_back({"picture_visualization_enable", "1"});
    params.push_back({"shutter_button_click_time",
                      std::to_string(std::chrono::duration_cast<std::chrono::milliseconds>(now).count())});
    return params;
}

}  // namespace

bool takeBurst(const Burst& burst, KV params, const KV& vendorTags) {
    camera_metadata* camera = describeCamera();
    camVynInit(nullptr, params, vendorTags, camera);
    VYN_FREE(camera);
    if (camVynStartCapture(params) != 0) return false;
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
    return isTaken && camVynProcessImages(frames, params, {}, answer) == 0;
}

int capture(const std::vector<std::string>& arguments) {
    if (arguments == std::vector<std::string>{"--help"}) {
        fputs(kUsage, stdout);
        fputs(kDeveloperUsage, stdout);
        return EXIT_SUCCESS;
    }
    const std::optional<Options> options = readOptions(arguments, "pictral-capture.jpg");
    if (!options) {
        fputs(kUsage, stderr);
        return 2;
    }
    const std::optional<Burst> burst = Burst::of(*options);
    if (!burst) return EXIT_FAILURE;
    if (options->isLater) return storeForLater(*burst);
    if (!canWrite(options->output)) return EXIT_FAILURE;

    if (options->byTransactions) return report(takeByTransactions(*burst), *options) ? EXIT_SUCCESS : EXIT_FAILURE;
    const Hardware hardware(options->hasHardware);
    camVynCreate(nullptr, onResult, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    const KV params = options->showsTimes ? withTimes(burst->params(1)) : burst->params(1);
    const Result result = takeBurst(*burst, params, hardware.vendorTags()) ? waitForResult() : Result();
    camVynDeinit(nullptr, {});
    camVynDestroy();
    hardware.report();
    return report(result, *options) ? EXIT_SUCCESS : EXIT_FAILURE;
}
