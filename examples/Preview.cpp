// Shows a preview as a camera application does: each frame of the camera goes through the library to the screen, and
// the library says what the next picture should be taken like.

#include "Burst.h"
#include "Commands.h"
#include "Picture.h"
#include "Result.h"
#include "Screen.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

constexpr char kUsage[] =
    "pictral-capture preview [-o FILE]\n"
    "Shows a scene that grows dark, says what the library advises for the next picture, and takes that one. It is\n"
    "written to pictral-capture.jpg or to the given file, the last preview beside it.\n";

// Ten steps of nine frames are 90 in all, which at the frame time below take three seconds.
constexpr int kWidth = 1440, kHeight = 1080, kSteps = 10, kFramesOfStep = 9;
constexpr char kLuxTag[] = "com.kelmar.rawhdr.isp.luxindex";
constexpr auto kFrameTime = std::chrono::microseconds(33'333);

// Fulfilled by onNotice() on the library's side and awaited once in preview(), before the first
// frame is sent. A promise takes a value only once.
std::promise<void> g_ready;
// show() puts a new promise here for each frame, so it must have taken one answer before it sends
// the next frame.
std::promise<KV> g_answer;  // what the library says with a frame

void onNotice(int, const KV& notice) {
    if (find(notice, "pipeline_name") == "pipeline_preview") g_ready.set_value();
}

// On threads of the library.
void onData(int type, const std::vector<callback_data_t>& results, void* context, const KV& params) {
    // The capture at the end uses this callback as well: its messages go on to onResult(), which
    // wakes waitForResult(). A dropped frame counts as an answer, or show() would wait for it
    // without end.
    if (type != CALLBACK_MSG_PREVIEW_RESULT && type != CALLBACK_MSG_DROP_FRAME)
        return onResult(type, results, context, params);
    // This result comes beside that of the same frame for the screen. Answering for both would set
    // the promise twice, which throws.
    if (results.front().pipelineName == "pipeline_asd") return;  // a copy, for scene detection
    KV info;
    camVynSetResultInfo(results.front(), type, info);
    g_answer.set_value(std::move(info));
}

// The light at each step of the dusk, and how the camera makes up for it.
struct Dusk {
    float light;
    int32_t iso;
    static Dusk at(int step) {
        // Runs from 0 at the first step to exactly 1 at the last, hence the division by one less
        // than the number of steps.
        const float dark = static_cast<float>(step) / (kSteps - 1);
        // The light falls to a quarter while the ISO rises sixteenfold, from 100 to 1600. Step 3
        // of 0 to 9 has a light of 0.63 and ISO 251, as the cast drops the fraction.
        return {std::exp2(-2 * dark), static_cast<int32_t>(100 * std::exp2(4 * dark))};
    }
};

// The library brightens what it knows to be dark.
void tellLight(camera_metadata* metadata, const KV& tags, float light) {
    // makersTags() gives the number of the tag as decimal text. The tag has to be among them:
    // find() gives an empty string for a missing one, and stoul throws on that.
    const VYNVendorTagMap number = {{kLuxTag, static_cast<uint32_t>(std::stoul(find(tags, kLuxTag)))}};
    // From 400 at the first step to 100 at the last, where the light is 0.25.
    const float lux = 400 * light;
    VYNMetadata::setMetadata(metadata, number, kLuxTag, &lux, 1);
}

VYNPipelineConfig pipelines() {
    VYNPipelineConfig config;
    config.mCameraNum = 1;
    for (const int i : {PREVIEW_PIPELINE_PREVIEW, PREVIEW_PIPELINE_ASD}) {
        VYNComponent& component = config.components[i];
        component.enable = 1;
        component.masterWidth = component.outputWidth = kWidth;
        component.masterHeight = component.outputHeight = kHeight;
    }
    config.components[PREVIEW_PIPELINE_PREVIEW].algoNodes = {"preview_fb", "preview_aicolor"};
    VYNComponent& scene = config.components[PREVIEW_PIPELINE_ASD];  // looks at every fifth frame
    scene.algoNodes = {"preview_asd"};
    scene.mPipelineToCopyFrom = "pipeline_default";
    scene.mFrameSkipCnt = 4;
    return config;
}

// Serves both as the text to print and as the key by which show() notices that the advice has
// changed. It is never empty, even without advice.
std::string inWords(const KV& advice) {
    const std::string count = find(advice, "previewdecision_multiframecnt");
    return count + (count == "1" ? " frame, " : " frames, ") + find(advice, "previewdecision_algolist");
}

// What the library said with the last frame.
KV show(Screen& screen, const KV& tags) {
    puts("The scene grows dark");
    // Twice the size of a frame each way, to match the scale of 2 given to expose() below.
    const Picture scene = drawScene(2 * kWidth, 2 * kHeight);
    Shot shot = shotNow();
    KV advice;
    std::string words;
    double delay = 0;
    int frames = 0, shown = 0;
    const auto start = Clock::now();
    // Time spent on making frames, which a real camera would not take from the library; it is
    // subtracted before the rate is worked out.
    auto drawing = Clock::duration::zero();
    for (int step = 0; step < kSteps; ++step) {
        const auto [light, iso] = Dusk::at(step);
        shot.iso = iso;
        const auto drawn = Clock::now();
        // One image serves all nine frames of a step. Its noise number is the step plus one,
        // because 0 would mean no noise.
        image_info_t image =
            describe(expose(scene, {.light = light, .scale = 2, .noise = uint32_t(step) + 1}), shot, 1);
        // Writes into the metadata that describe() has just attached to the image, so it must come
        // after that and before the first frame is sent.
        tellLight(image.logicMetadata, tags, light);
        drawing += Clock::now() - drawn;
        for (int i = 0; i < kFramesOfStep; ++i) {
            const auto sent = Clock::now();
            image.frameId = ++frames;
            preview_param_t frame;
            // The time since the start, in ticks of the clock, tells one frame from another.
            frame.params = {{"identity", std::to_string((sent - start).count())}, {"preview_callback_type", "1"}};
            frame.images = {image};
            frame.window = screen.window();
            KV answer;
            // Must come before the frame is handed over: the answer arrives on another thread,
            // perhaps before the call below returns, and would otherwise meet a promise already
            // used.
            g_answer = {};
            // No answer is awaited for a frame that was refused, as get() below would block.
            if (camVynPreviewProcess(nullptr, frame, answer) != 0) continue;
            // Blocks until onData() has answered, so only one frame is under way at a time.
            advice = g_answer.get_future().get();
            delay += std::chrono::duration<double, std::milli>(Clock::now() - sent).count();
            shown += screen.refresh();
            // Counted from the moment of sending, so the work is part of the frame time: after 12
            // ms of it the pause is about 21 ms, and after more than 33 ms there is none.
            std::this_thread::sleep_until(sent + kFrameTime);
        }
        // Only after the last frame of the step, since each of them refers to this same image.
        release(image);
        // Speaks only when the advice differs from that of the step before. The words start out
        // empty, so the first step always prints.
        if (inWords(advice) != words) printf("At ISO %d the library advises %s\n", iso, inWords(advice).c_str());
        words = inWords(advice);
    }
    const double seconds = std::chrono::duration<double>(Clock::now() - start - drawing).count();
    printf("%d frames of %d x %d are on the screen: %.1f a second, each %.1f ms after the camera sent it\n", shown,
           kWidth, kHeight, shown / seconds, delay / frames);
    return advice;
}

}  // namespace

int preview(const std::vector<std::string>& arguments) {
    const std::optional<Options> options = readOutputOption(arguments, "pictral-capture.jpg");
    if (!options || !options->photos.empty()) {
        fputs(kUsage, stderr);
        return 2;
    }
    std::filesystem::path shownPath = options->output;
    // The preview goes into the same folder: "pictral-capture.jpg" gives
    // "pictral-capture-preview.jpg".
    shownPath.replace_filename(shownPath.stem().string() + "-preview" + shownPath.extension().string());
    // Both places are tried first, so that a bad path ends the program before the preview and the
    // capture have run.
    if (!canWrite(options->output) || !canWrite(shownPath)) return EXIT_FAILURE;

    const KV tags = makersTags();
    const KV params = {{"capture_mode", "common"},
                       {"camera_id", "0"},
                       {"logic_camera_id", "0"},
                       {"package_name", "com.example.capture"}};
    camera_metadata* camera = describeCamera();
    camVynCreate(nullptr, onData, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    camVynPreviewCreate(onNotice, onData, nullptr, {}, true);
    Result result;
    bool isShownWritten = false;
    {
        // The screen lives to the end of this block, so its destructor disconnects the window
        // while the library is still there; the library is shut down only after it.
        Screen screen;
        KV advice;
        // If the preview does not start, the advice stays empty and the capture is tried all the
        // same.
        if (camVynPreviewInit(nullptr, params, pipelines(), tags, camera, {}) == 0) {
            camVynInit(nullptr, params, tags, camera);  // from here on there is advice
            g_ready.get_future().wait();
            advice = show(screen, tags);
        }
        isShownWritten = writeFile(shownPath, screen.photograph());
        camVynPreviewDestroy();
        if (isShownWritten) printf("The last of them is in %s\n", shownPath.c_str());
        puts("Taking the picture as the library advises");
        // The picture is taken in the light of the last preview step, 0.25 at ISO 1600, for which
        // the advice was given.
        const Burst burst = Burst::asAdvised(advice, Dusk::at(kSteps - 1).light, Dusk::at(kSteps - 1).iso);
        // Waits only when the burst was accepted. Otherwise the result stays empty, and report()
        // says that there is no picture.
        if (takeBurst(burst, burst.params(1))) result = waitForResult();
    }
    VYN_FREE(camera);
    camVynDeinit(nullptr, {});
    camVynDestroy();
    // report() stands first so that it still writes the picture and prints its messages when the
    // preview could not be written.
    return report(result, *options) && isShownWritten ? EXIT_SUCCESS : EXIT_FAILURE;
}
