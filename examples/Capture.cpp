// Takes a burst through the library as a camera application does: create, initialise, start a capture, hand in its
// frames, request the picture, and write it to a file when it comes.

#include "Burst.h"
#include "Case.h"
#include "Commands.h"
#include "Hardware.h"
#include "QuickPicture.h"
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
    "pictral-capture [--hdr | --raw] [--later] [-o FILE] [photo.jpg ...]\n"
    "Makes one picture of a burst: of your photos of one scene, up to 24, or else of 8 noisy frames of a drawn scene.\n"
    "With --hdr the frames have different exposures, and the picture becomes an Ultra HDR one: screens that can show\n"
    "more than white show its bright parts brighter. Photos tell their exposure in their EXIF data.\n"
    "With --raw it is what the sensor saw, in a DNG file for raw developers: of the scene, or of one photo.\n"
    "The picture is written to pictral-capture.jpg, or .dng, or to the given file, and beside it the quick picture of "
    "a\n"
    "single frame that the library shows meanwhile.\n"
    "With --later the burst is only stored; \"pictral-capture finish\" makes the pictures of all stored bursts.\n";
constexpr char kDeveloperUsage[] =
    "\nFor developers of the library:\n"
    "--application  uses the library by transactions, and says whether it has given everything back\n"
    "--hardware     the phone has camera hardware, which encodes the picture\n"
    "--times        writes into the picture which step ran when, and on which thread\n"
    "--record NAME  keeps all that the capture consumes in a folder\n"
    "--replay NAME  takes it again from there\n";

// The one parameter asks for the chart, the other says when the user pressed the button.
KV timeParams(const Options& options) {
    if (!options.showsTimes) return {};
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return {{"picture_visualization_enable", "1"},
            {"shutter_button_click_time",
             std::to_string(std::chrono::duration_cast<std::chrono::milliseconds>(now).count())}};
}

KV operator+(KV list, const KV& more) {
    list.insert(list.end(), more.begin(), more.end());
    return list;
}

void initialise(const KV& params, const KV& vendorTags) {
    camera_metadata* camera = describeCamera();
    camVynInit(nullptr, params, vendorTags, camera);
    VYN_FREE(camera);
}

template <class ForEachFrame>
bool takeFrames(KV params, ForEachFrame&& forEachFrame) {
    if (camVynStartCapture(params) != 0) return false;
    std::vector<image_info_t> frames;
    KV answer;
    const bool isTaken = forEachFrame([&](AHardwareBuffer* buffer, const Shot& shot, int number) {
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

// A replay knows nearly all parameters of the capture.
bool takeCase(const Burst& burst, const Options& options, const KV& more, const KV& vendorTags) {
    KV params = burst.params(1);
    initialise(params + replayParams(options.replay), vendorTags);
    std::erase_if(params, [](const auto& pair) { return pair.key != "identity" && pair.key != "picture_date_time"; });
    return takeFrames(params + more, [&](const Burst::FrameFunc& take) {
        return forEachBlankFrame(options.replay, burst.shot(), take);
    });
}

// Bursts that are stored, or taken by transactions, do without the developers' other options.
bool fitTogether(const Options& options) {
    if (!options.record.empty() && !options.replay.empty()) return false;
    if (!options.isLater && !options.byTransactions) return true;
    return options.isLater != options.byTransactions && !options.hasHardware && !options.showsTimes &&
           options.record.empty() && options.replay.empty();
}

}  // namespace

bool takeBurst(const Burst& burst, KV params, const KV& vendorTags) {
    initialise(params, vendorTags);
    return takeFrames(params, [&](const Burst::FrameFunc& take) { return burst.forEachFrame(take); });
}

int capture(const std::vector<std::string>& arguments) {
    if (arguments == std::vector<std::string>{"--help"}) {
        fputs(kUsage, stdout);
        fputs(kDeveloperUsage, stdout);
        return EXIT_SUCCESS;
    }
    std::optional<Options> options = readOptions(arguments, "pictral-capture.jpg");
    if (options && options->isRaw && options->output == "pictral-capture.jpg") options->output = "pictral-capture.dng";
    if (!options || !fitTogether(*options)) {
        if (options) fputs("These options can't be used together\n", stderr);
        fputs(kUsage, stderr);
        return 2;
    }
    const std::optional<Burst> burst = Burst::of(*options);
    if (!burst) return EXIT_FAILURE;
    if (options->isLater) return storeForLater(*burst, *options);
    if (!canWrite(options->output)) return EXIT_FAILURE;

    const RawFile raw;
    const KV fileParams = options->isRaw ? KV{{"dng_fd", raw.descriptor()}} : KV();
    const auto isReported = [&](Result result) {
        if (result.isRaw) result.file = raw.content();
        return report(result, *options);
    };
    if (options->byTransactions)
        return isReported(takeByTransactions(*burst, fileParams)) ? EXIT_SUCCESS : EXIT_FAILURE;
    if (!options->record.empty()) forgetCase(options->record);
    const Hardware hardware(options->hasHardware);
    camVynCreate(nullptr, onQuickAndWholePicture, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    const bool isTaken = options->replay.empty()
                             ? takeBurst(*burst,
                                         burst->params(1) + timeParams(*options) + recordingParams(options->record) +
                                             fileParams + quickParams(*burst, *options),
                                         hardware.vendorTags())
                             : takeCase(*burst, *options, fileParams, hardware.vendorTags());
    const Result result = isTaken ? waitForResult() : Result();
    camVynDeinit(nullptr, {});
    camVynDestroy();
    hardware.report();
    reportQuickPicture(*burst, *options);
    if (!isReported(result)) return EXIT_FAILURE;
    if (options->record.empty()) return EXIT_SUCCESS;
    const bool isRecorded = isWholeCase(options->record, burst->count());
    fprintf(isRecorded ? stdout : stderr, isRecorded ? "The case is in %s\n" : "The case could not be written to %s\n",
            caseFolder(options->record).c_str());
    return isRecorded ? EXIT_SUCCESS : EXIT_FAILURE;
}
