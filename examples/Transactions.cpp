/*
 * Runs one burst through the library by commands whose arguments are lists of texts. The order is
 * create, init, start, one command for each frame, process, and then uninit and destroy. Objects
 * travel as numbers that Application hands out for their pointers, so what they point to has to
 * stay in place meanwhile. The picture comes back through onCapture, which fulfils a promise that
 * takeByTransactions waits for.
 */
#include "Transactions.h"

#include "Application.h"

#include <pictral/VYNMemTrace.h>

#include <camera/CameraMetadata.h>

#include <cstdio>
#include <cstdlib>
#include <deque>
#include <future>
#include <map>

using namespace android;

namespace {

using Texts = std::vector<std::string>;

// Keys and values alternate: {a, 1}, {b, 2} becomes a, 1, b, 2. resultOf undoes the same layout
// for the library's answer.
Texts flat(const KV& params) {
    Texts texts;
    for (const auto& [key, value] : params) texts.insert(texts.end(), {key, value});
    return texts;
}

std::string first(const TransactMap& map, const char* key) {
    const auto found = map.find(key);
    return found == map.end() || found->second.empty() ? "" : found->second.front();
}

// The library reads metadata through a holder of the application.
struct Metadata {
    // holder points into this very object, so a copied or moved Metadata would still refer to the
    // old one. CameraMetadata takes over the block and frees it.
    explicit Metadata(camera_metadata* block) : metadata(block), holder{&metadata} {}

    CameraMetadata metadata;
    struct {
        const CameraMetadata* metadata;
    } holder;
};

Result resultOf(Application& application, const TransactMap& sent) {
    std::map<std::string, std::string> info;
    const Texts& texts = sent.at(g_KeyCb_result);
    // A last key without a value is skipped. Keys that did not come read as empty texts below,
    // which atoi turns into 0.
    for (size_t i = 0; i + 1 < texts.size(); i += 2) info[texts[i]] = texts[i + 1];
    Result result;
    result.width = atoi(info["resultinfo_width"].c_str());
    result.height = atoi(info["resultinfo_height"].c_str());
    result.times = info["resultinfo_vyn_proc_times"];
    result.errors = info["framework_error_code"] + info["capture_error_code"];
    result.isRaw = info["resultinfo_dng_encode_in_vyn"] == "true";
    const std::string array = first(sent, g_KeyCbCap_buffPlanesData);
    if (!array.empty()) result.file = application.array(atoll(array.c_str()));
    return result;
}

}  // namespace

Result takeByTransactions(const Burst& burst, const KV& more) {
    Application application;
    std::promise<Result> came;
    application.onCapture = [&](const TransactMap& sent) { came.set_value(resultOf(application, sent)); };

    KV params = burst.params(1);
    params.insert(params.end(), more.begin(), more.end());
    KV init = params;
    init.push_back({"vyn_module", "2"});
    Metadata camera(describeCamera());
    application.send(APP_CMD_CREATE, {{g_KeyCreate_vynVersion, {"5"}}});
    application.send(APP_CMD_ALGO_INIT, {{g_KeyAlgoInit_params, flat(init)},
                                         {"algoinit_staticmetaobj_CAMERAMETADATA_OBJECT_",
                                          {std::to_string(application.add(&camera.holder))}}});
    application.send(APP_CMD_START_CAPTURE, {{g_KeyStartCap_params, flat(params)}});

    // A deque leaves its elements where they are when it grows; a vector would move them and break
    // the holders already sent.
    std::deque<Metadata> metadata;  // the application's own, as long as the library may ask for them
    std::vector<AHardwareBuffer*> buffers;
    // The buffer is noted before the frame is sent, so that one the library refuses is released at
    // the end, too. A refusal makes the callback return false.
    const bool isTaken = burst.forEachFrame([&](AHardwareBuffer* buffer, const Shot& shot, int number) {
        buffers.push_back(buffer);
        const image_info_t frame = describe(buffer, shot, number);
        metadata.emplace_back(frame.logicMetadata);
        KV own = params;
        // Goes into a copy, or every frame would also carry the numbers of those before it.
        own.insert(own.end(), {{"frameNumber", std::to_string(frame.frameId)},
                               {"time_stamp", std::to_string(frame.timestamp)},
                               {"imagereader_hash", "1"},
                               {"max_hold_images", "24"}});
        const auto object = [&](const void* pointer) { return Texts{std::to_string(application.add(pointer))}; };
        const TransactMap out =
            application.send(APP_CMD_ADD_FRAME, {{g_KeyAddFrame_params, flat(own)},
                                                 {g_KeyAddFrame_hardwareBufObj, object(buffer)},
                                                 {g_KeyAddFrame_imageBufObj, object(buffer)},
                                                 {g_KeyAddFrame_logicmetaObj, object(&metadata.back().holder)}});
        return first(out, g_KeyAddFrame_result) != "-1";
    });
    Result result;
    const TransactMap out = application.send(APP_CMD_PROCESS_IMAGES, {{g_KeyProcImages_params, flat(params)}});
    // Waits only if the frames and the processing were accepted; otherwise the result stays as it
    // was constructed.
    if (isTaken && first(out, g_KeyProcImages_result) == "0") result = waitFor(came.get_future());
    application.send(APP_CMD_UNINIT, {{g_KeyUnint_params, {"vyn_module", "2"}}});
    application.send(APP_CMD_DESTROY, {});
    // The library may use the buffers until it is destroyed, so they go after that. onLoan is
    // asked last, to show what was kept beyond the end.
    for (AHardwareBuffer* buffer : buffers) VYN_BUFFER_RELEASE(buffer);
    const std::string held = application.onLoan();
    printf("%s\n",
           held.empty() ? "The library has given everything back" : ("The library still holds " + held).c_str());
    return result;
}
