// An application that sends anything at any time, a part of it damaged: nothing that it lent is lost, and each thing
// that the library accepted is answered once.

#include "ApplicationTest.h"
#include "client/EndGoverner.h"
#include "fixtures/Chance.h"
#include "preview/CameraTags.h"

#include "OfflineCamera.h"

#include <android/native_window.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <thread>

namespace {

using namespace testalgos;
using Params = std::map<std::string, std::string>;

// Drives the library with random messages, some of them spoilt, and keeps account of what it owes
// in return. step draws an action, the senders build a message, and sendAny may spoil it before it
// goes out. Meanwhile note counts the ends of captures, preview answers and closed objects that
// come back. request writes down which captures have to end; settle and collectStored hold that
// against the counts. At the end of a seed the order matters: stored captures are fetched while a
// session is open, then it is destroyed, and leaks are looked for last.
constexpr const char* kGarbage[] = {"",  "x",          "-1",          "0",     "1",    "99999999999999999999999",
                                    "7", "2147483647", "-2147483648", "65536", "true", "1,2,,[3"};

// The state is of two kinds: what was sent, such as open and framesLeft, and the counts under the
// mutex, which note writes as well when the library calls back. chance and timing are empty until
// the test makes them for a seed, so nothing may be sent before that.
class RandomApplication : public Application {
protected:
    using OfflineCamera = standin::OfflineCamera;

    RandomApplication() {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   R"({"com.kelmar.vyn.support.hw_jpeg": {"type": "int", "value": [1]}})");
        standin::property("vendor.kelmar.camera.debug.keep_raw_data", "0");
        app.onTransaction = [this](int code, TransactMap& request, TransactMap& reply) { note(code, request, reply); };
        app.answer(JNI_ACTION_RETURN_RESULT, TransactMap());
    }

    // ---- what comes back

    void note(int code, const TransactMap& request, TransactMap& reply) {
        // The pause comes before the lock, so a slow callback doesn't hold up the others or the
        // test's own look at the counts.
        timing->pause();
        const std::lock_guard lock(mutex);
        const auto text = [&request](const char* key) {
            const auto found = request.find(key);
            return found == request.end() || found->second.empty() ? std::string() : found->second[0];
        };
        // One draw in 21 answers the check with -1, the others with 0, so the library meets both.
        if (code == TRANSACTION_TO_VISTREL_CHECK_OBJECT)
            reply[g_KeyAddPrev_checkoutResult] = {timing->upTo(20) == 0 ? "-1" : "0"};
        if (code == TRANSACTION_TO_VISTREL_CLOSE_OBJECT) ++closed[text(g_KeyClose_object)];
        if (code == TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW && !text(g_KeyCbPrev_metadata).empty())
            ++previewAnswers[text(g_KeyCbPrev_metadata)];
        const bool isFailure = code == TRANSACTION_TO_VISTREL_NOTIFY_ERR;  // of a stored capture
        if (code != TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE && !isFailure) return;
        // The result is a flat list of keys and values, hence the steps of two; a last key without
        // a value is passed over. A finished capture names itself under resultinfo_identity, a
        // failed one under identity.
        const auto& info = request.at(g_KeyCb_result);
        for (size_t i = 0; i + 1 < info.size(); i += 2)
            if (info[i] == (isFailure ? "identity" : "resultinfo_identity")) ++ends[info[i + 1]];
        const std::string buffer = text(g_KeyCb_hwBuff);
        // The address comes as a decimal number, together with a reference that is now ours. If it
        // weren't released, the buffer would still be counted as live at the end of the seed.
        if (!buffer.empty()) AHardwareBuffer_release(reinterpret_cast<AHardwareBuffer*>(std::stoll(buffer)));
    }

    // ---- what it sends

    bool damage(TransactMap& in) {
        // One draw in eight spoils the message. An empty one has to be left alone, as size() - 1
        // would wrap around in `any`. For the same reason the APP_CMD_DESTROY sent by destroy,
        // which carries nothing, arrives intact.
        if (chance->upTo(7) != 0 || in.empty()) return false;
        const auto any = [this](auto& container) {
            return std::next(container.begin(), chance->upTo(container.size() - 1));
        };
        const auto entry = any(in);
        std::vector<std::string>& texts = entry->second;
        const auto garbage = [this] { return kGarbage[chance->upTo(std::size(kGarbage) - 1)]; };
        // Three of the eight draws fall to the default and change a single text. After the erase,
        // `entry` and `texts` refer to nothing, so that case has to leave at once. The answer is
        // true even if nothing changed, as with an empty list in the default case: callers would
        // rather doubt too much than too little.
        switch (chance->upTo(7)) {
            case 0:
                in.erase(entry);
                break;
            case 1:
                texts.clear();
                break;
            case 2:
                texts.push_back(garbage());
                break;
            case 3:
                entry->second = any(in)->second;
                break;
            case 4:
                in[any(in)->first] = {garbage()};
                break;
            default:
                if (!texts.empty()) *any(texts) = garbage();
        }
        return true;
    }
    TransactMap sendAny(int code, TransactMap in) {
        // The damage comes first, so that `cameras` remembers the id that was really sent. The
        // test detaches by these ids at the end.
        wasDamaged = damage(in);
        if (code == APP_CMD_ATTACH_PREVIEW_SURFACE && !in[g_KeyAttachPrev_targetCamLogicId].empty())
            cameras.insert(in[g_KeyAttachPrev_targetCamLogicId][0]);
        return send(code, std::move(in));
    }
    // Indexing adds a missing key with an empty list, so an answer without it reads as an empty
    // text.
    static std::string first(TransactMap& out, const char* key) { return out[key].empty() ? "" : out[key][0]; }
    template <class... Choices>
    std::string one(Choices... choices) {
        // Naming a choice twice doubles its weight: of "0", "0", "1" two draws in three give 0.
        const char* const all[] = {choices...};
        return all[chance->upTo(sizeof...(choices) - 1)];
    }
    static std::vector<std::string> object(int64_t handle) { return {std::to_string(handle)}; }

    // While a session is open its version is repeated; another is drawn only after destroy. Stored
    // captures depend on it, since startCapture makes them in version 6 alone.
    void create() {
        const std::string version = isOpen ? session : one("5", "6", "3");
        sendAny(APP_CMD_CREATE, {{g_KeyCreate_vynVersion, {version}}, {g_KeyCreate_isVistrel, {"1"}}});
        isCreated = true;
        if (!isOpen) session = version;
        isOpen = true;
        init();
    }
    void init() {
        Params params = capture(0, 1);
        // The mode is remembered because startCapture repeats it, so that captures fit the latest
        // init.
        params["capture_mode"] = mode = one("common", "common", "professional", "portrait", "night");
        params["vyn_module"] = one("1", "2", "3");
        const std::string prefix = "previewcfg_component_";
        params.insert({{"previewcfg_camera_num", "1"},
                       {"previewcfg_num_component", "2"},
                       {"previewcfg_mIsSeparateStreamForPrevAndVideo", one("0", "1")}});
        int i = 0;
        // The component's number ends each key: preview_fb goes under
        // previewcfg_component_algolist0, preview_video_pi under previewcfg_component_algolist1.
        // behave controls these same two nodes.
        for (const char* const name : {"preview", "video"}) {
            const std::string number = std::to_string(i);
            params.insert({{prefix + "componentname" + number, name},
                           {prefix + "enable" + number, one("true", "true", "false")},
                           {prefix + "masterwidth" + number, "64"},
                           {prefix + "masterheight" + number, "48"},
                           {prefix + "outputwidth" + number, "64"},
                           {prefix + "outputheight" + number, "48"},
                           {prefix + "algolist" + number, i == 0 ? "preview_fb" : "preview_video_pi"}});
            ++i;
        }
        Params vendorTags;
        for (const auto& [name, id] : tags.ids) vendorTags[name] = std::to_string(id);
        TransactMap in{{g_KeyAlgoInit_params, list(params)}, {g_KeyAlgoInit_vendorTagsIds, list(vendorTags)}};
        if (chance->upTo(1)) in["algoinit_surface_SURFACE_OBJECT_"] = object(surface());
        if (chance->upTo(1)) in["algoinit_logicmetaobj_CAMERAMETADATA_OBJECT_"] = object(metadataObject);
        if (chance->upTo(1)) in["algoinit_staticmetaobj_CAMERAMETADATA_OBJECT_"] = object(metadataObject);
        if (chance->upTo(1)) in["algoinit_IMAGE_OBJECT_"] = object(77);
        sendAny(APP_CMD_ALGO_INIT, std::move(in));
    }
    // The test's answer to JNI_ACTION_GET_SURFACE picks the window by the handle modulo 2, so 100
    // and 101 stand for one window each. Numbers below 100, such as a 7 from kGarbage, get none.
    int64_t surface() { return 100 + chance->upTo(1); }
    // Clearing isOpen lets the next create draw another version. Captures accepted before are
    // still owed, which is why settle waits for them here.
    void destroy() {
        sendAny(APP_CMD_DESTROY, {});
        isOpen = false;
        settle();
    }

    // The reference from the allocation stays in `lent` until forgetLent gives it up. The message
    // carries just the handle under which the pointer is registered.
    int64_t newBuffer(int width = kWidth, int height = kHeight) {
        AHardwareBuffer* buffer = nullptr;
        const AHardwareBuffer_Desc desc{uint32_t(width), uint32_t(height), 1, 17, 0x33, 0, 0, 0};
        EXPECT_EQ(AHardwareBuffer_allocate(&desc, &buffer), 0);
        lent.push_back(buffer);
        return app.addPointer(JNI_ACTION_GET_HARDWARE_BUFFER, buffer);
    }
    int64_t array(int most = 600) {
        // The length is drawn without regard to the watermark size in the parameters, and it can
        // be 0.
        const std::vector<uint8_t> bytes(chance->upTo(most), 60);
        return app.addArray(bytes.data(), int(bytes.size()), 1);
    }
    int64_t bitmap() { return app.add(FakeApplication::Bitmap(1 + chance->upTo(64), 1 + chance->upTo(64))); }

    void startCapture() {
        const int frames = chance->upTo(4);
        // `open` is reused for the frames and the request, so that all of them name the same
        // identity. The counter isn't set back between seeds, hence no two captures share one.
        open = capture(++identity, frames);
        open["capture_mode"] = mode;
        open["capture_algo_list"] =
            one("vyn_algo_mfll", "vyn_algo_mfll,vyn_algo_lpnr", "vyn_algo_bokeh", "vyn_algo_hdr");
        isStored = session == "6" && chance->upTo(1);
        if (isStored) open["capture_job_type"] = "1";
        if (chance->upTo(3) == 0)
            open.insert({{"quick_jpeg", "true"},
                         {"quick_jpeg_version", "2"},
                         {"capture_feature_type", "2"},
                         {"preview_width", "128"},
                         {"preview_height", "96"}});
        if (chance->upTo(3) == 0) open["jpeg_callback_hardware_buf"] = "true";
        if (chance->upTo(3) == 0) open["has_imagereader"] = "true";
        if (chance->upTo(3) == 0)
            open.insert({{"watermark_width", "8"}, {"watermark_height", "4"}, {"watermark_refwidth", "64"}});
        sendAny(APP_CMD_START_CAPTURE, {{g_KeyStartCap_params, list(open)}});
        framesLeft = frames;
        // The doubt about the previous capture ends here. From now on a spoilt frame, a spoilt
        // request or a clear can only add to it.
        isDoubtful = wasDamaged;
    }
    void addFrame() {
        // step may call this with no frames left, which sends one more than was announced, or
        // before the first capture, when `open` is still empty.
        if (framesLeft > 0) --framesLeft;
        Params params = open;
        params["frameNumber"] = std::to_string(++frameNumber);
        params["time_stamp"] = std::to_string(frameNumber * 33'000'000);
        if (chance->upTo(4) == 0) params["buffer_input_width"] = params["buffer_input_height"] = "32";
        // Each kind of object has its own range, and frameNumber is shared with show, so these
        // handles don't repeat: frame 12 has 1000012 and 2000012. settle relies on it, as it
        // expects a closed handle to be counted exactly once.
        TransactMap in{{g_KeyAddFrame_params, list(params)},
                       {g_KeyAddFrame_imageBufObj, object(1'000'000 + frameNumber)},
                       {g_KeyAddFrame_imageObj, object(2'000'000 + frameNumber)},
                       {g_KeyAddFrame_hardwareBufObj, object(newBuffer())},
                       {g_KeyAddFrame_logicmetaObj, object(metadataObject)}};
        if (chance->upTo(2) == 0) in[g_KeyAddFrame_physicalMetaObj] = object(metadataObject);
        sendAny(APP_CMD_ADD_FRAME, std::move(in));
        isDoubtful |= wasDamaged;
    }
    void request() {
        TransactMap in{{g_KeyProcImages_params, list(open)}};
        constexpr const char* kArrays[] = {g_KeyProcImages_watermarkbuff,         g_KeyProcImages_topWatermarkbuff,
                                           g_KeyProcImages_watermarkLeftElements, g_KeyProcImages_watermarkTopElements,
                                           g_KeyProcImages_watermarkDevice,       g_KeyProcImages_watermarkParams,
                                           g_KeyProcImages_watermarkCustominfo,   g_KeyProcImages_watermarkFilter,
                                           g_KeyProcImages_watermarkDirector,     g_KeyProcImages_watermarkFestival,
                                           g_KeyProcImages_aiHdTelePhoto,         g_KeyProcImages_aiHdDownScale};
        for (const char* key : kArrays)
            if (chance->upTo(4) == 0) in[key] = object(array());
        for (const char* key :
             {g_KeyProcImages_watermarkBitmap, g_KeyProcImages_bottomWatermarkBitmap, g_KeyProcImages_aiCutBitmap})
            if (chance->upTo(4) == 0) in[key] = object(bitmap());
        TransactMap out = sendAny(APP_CMD_PROCESS_IMAGES, std::move(in));
        isDoubtful |= wasDamaged;
        // The end may have come before this point. That does no harm, since settle looks whether
        // the identity is among `ends`, not when it got there.
        const std::lock_guard lock(mutex);
        // A negative result is a refusal, while an empty one counts as accepted. After a spoilt
        // message or a clear it is open what the library owes, so nothing is written down. Stored
        // captures are listed apart, as collectStored has to ask for them.
        if (first(out, g_KeyProcImages_result).starts_with('-') || isDoubtful) return;
        if (!isStored)
            accepted.insert(open["identity"]);
        else if (isWhole)
            stored.insert(open["identity"]);
    }
    void takeCapture() {
        startCapture();
        const bool hasFrames = framesLeft > 0;
        while (framesLeft > 0 && chance->upTo(20) != 0) addFrame();
        // Before each frame one draw in 21 stops the adding, which leaves the capture incomplete.
        // hasFrames is needed because a capture announced with 0 frames has none left either, but
        // isn't whole.
        isWhole = hasFrames && framesLeft == 0;
        // The step in between may start a capture of its own; the request then goes by the `open`
        // of that one. The second request below can repeat an identity, which must still end only
        // once.
        if (chance->upTo(9) == 0) step();
        if (chance->upTo(9) != 0) request();
        if (chance->upTo(9) == 0) request();
    }

    void show() {
        // One number serves as frame number, identity and tail of the handles. The handle of the
        // image buffer stands under two keys, yet settle accepts a single close of it.
        const int64_t number = ++frameNumber;
        Params params{{"frameNumber", std::to_string(number)},
                      {"identity", std::to_string(number)},
                      {"needMetadata", "true"},
                      {"logic_camera_id", one("0", "0", "1")},
                      {"watermark_width", one("2", "200")},
                      {"watermark_height", "2"},
                      {"watermark_refwidth", "64"},
                      {"isDetached", one("false", "false", "true")},
                      {"preview_callback_type", one("0", "1", "2")}};
        const int32_t role = one("0", "0", "100") == "0" ? 0 : 100;
        TransactMap in{
            {g_KeyAddPrev_params, list(params)},
            {g_KeyAddPrev_imageBufferArray, object(3'000'000 + number)},
            {g_KeyAddPreviewFB_ImageBuffer_0, object(3'000'000 + number)},
            {g_KeyAddPreviewFB_HardwareBuffer_0, object(newBuffer())},
            {g_KeyAddPrev_metaObj, object(5'000'000 + number)},
            {g_KeyAddPrev_roleVector, object(app.addArray(&role, 1, 4))},
            {g_KeyAddPrev_metaMap, {"0", std::to_string(metadataObject), "1", std::to_string(metadataObject)}}};
        if (chance->upTo(1)) in[g_KeyAddPreviewFB_Image_0] = object(4'000'000 + number);
        if (chance->upTo(1)) in[g_KeyAddPrev_watermarkBuf] = object(array());
        sendAny(APP_CMD_ADD_PREVIEW_FRAME, std::move(in));
    }
    // Window and hash are drawn independently, so the same hash can come with either window, and
    // the same window with another hash.
    void attach() {
        const int64_t handle = surface();
        sendAny(APP_CMD_ATTACH_PREVIEW_SURFACE, {{g_KeyAttachPrev_targetCamLogicId, {one("0", "1")}},
                                                 {g_KeyAttachPrev_prevSurface, object(handle)},
                                                 {g_KeyAttachPrev_prevSurfaceHash, {one("5", "6", "7")}}});
    }
    void processBitmap() {
        sendAny(APP_CMD_PROCESS_BITMAP,
                {{g_KeyProcBitmap_params, list({{"capture_algo_list", one("[vyn_algo_mfll]", "[vyn_algo_bokeh]")}})},
                 {g_KeyProcBitmap_bitmap, object(bitmap())},
                 {g_KeyProcBitmap_logicMeta, object(metadataObject)}});
    }
    void deferJob() {
        // Picks one of the last nine captures, but none below 1: identity 4 and a draw of 6 give
        // max(1, -2) = 1. The job needn't be a stored one, and before the first capture it doesn't
        // exist at all.
        const std::string job = std::to_string(std::max<int64_t>(1, identity - chance->upTo(8)));
        const std::string command = one("0", "0", "0", "1", "2", "3", "5", "6", "7", "8", "9", "11", "12", "13", "15",
                                        "16", "17", "18", "19", "44");
        Params params{{"identity", job}, {"stop_scene", "test"}};
        if (command == "0" && chance->upTo(1)) params.erase("identity");
        if (command == "6") params["is_syn_write_disk"] = one("0", "1");
        {
            const std::lock_guard lock(mutex);
            // After these two commands the capture is no longer waited for by collectStored. It is
            // struck off whether or not the message gets spoilt on its way.
            if (command == "7" || command == "5") stored.erase(job);
        }
        sendAny(APP_CMD_EXECUTE_DEFER_JOB,
                {{g_KeyExecuteDeferJob_cmd_int, {command}}, {g_KeyExecuteDeferJob_param_arr, list(params)}});
        if (wasDamaged) {
            const std::lock_guard lock(mutex);
            stored.clear();  // whichever it was
        }
    }
    void singleImage() {
        // Hides the member function of the same name and puts the current unit into the message. A
        // destroy doesn't reset `unit`, so later messages can name a unit that is gone, and before
        // the first creation they name 0.
        const auto send = [this](int code, TransactMap in) {
            in["common_unitptr_LONG_BASIC_"] = {unit};
            return sendAny(code, std::move(in));
        };
        switch (chance->upTo(9)) {
            case 0: {
                TransactMap out = send(IPU_CMD_CREATE, {});
                // The next creation replaces `unit`, so the list is what lets the test destroy the
                // earlier ones at the end.
                if (const std::string made = first(out, "create_unitptr_LONG_BASIC_"); !made.empty()) {
                    units.push_back(made);
                    unit = made;
                }
                return;
            }
            case 1:
            case 2:
            case 3: {
                const bool isBitmap = chance->upTo(1);
                // One draw in six makes the picture a byte too short: for 64 x 48 that would be
                // 4607 instead of 4608.
                const std::vector<uint8_t> pixels(kWidth * kHeight * 3 / 2 - (chance->upTo(5) == 0), 128);
                TransactMap in{{"origin_image_width", {std::to_string(kWidth)}},
                               {"origin_image_height", {std::to_string(kHeight)}},
                               {"origin_image_format", {isBitmap ? "5" : "0"}},
                               {"capture_algo_list", {"[vyn_algo_bokeh]"}}};
                if (isBitmap)
                    in["ipu_init_origin_BITMAP_OBJECT_"] = object(app.add(FakeApplication::Bitmap(kWidth, kHeight)));
                else
                    in["ipu_init_origin_BYTE_BASIC_ARRAY_"] =
                        object(app.addArray(pixels.data(), int(pixels.size()), 1));
                send(IPU_CMD_ALGO_INIT, std::move(in));
                return;
            }
            case 4:
                send(IPU_CMD_ALGO_UNINIT, {});
                return;
            case 5:
                send(IPU_CMD_DESTROY, {});
                return;
            default:
                send(IPU_CMD_PROCESS_IMAGE, {{"scaleSize", {"1"}}});
        }
    }
    void smallThings() {
        const std::string number = one("0", "1", "-1");
        switch (chance->upTo(15)) {
            case 0:
                sendAny(APP_CMD_UNINIT, {{g_KeyUnint_params, list({{"vyn_module", one("1", "2", "3")}})}});
                return;
            case 1:
                sendAny(APP_CMD_CLEAR, {});
                // The request of the capture in progress is not counted on after this, until
                // startCapture begins another. Those accepted earlier are still expected by
                // settle.
                isDoubtful = true;
                return;
            case 2:
                sendAny(APP_CMD_STOP, {});
                return;
            case 3:
                sendAny(APP_CMD_RELEASE_BUFFER, {{g_KeyReleaseBuf_pipelineName, {"pipeline_preview"}}});
                return;
            case 4:
                sendAny(APP_CMD_GET_RUNTIME_INFO, {});
                return;
            case 5:
                // The next startCapture will use this very number, so the announcement fits the
                // capture that may follow.
                sendAny(APP_CMD_BEFORE_CAPTURE, {{g_KeyBeforeCap_params, list(capture(identity + 1, 2))}});
                return;
            case 6:
                sendAny(APP_CMD_GET_VERSION, {});
                return;
            case 7:
                sendAny(APP_CMD_GET_DUMP_ALGO_LIST, {{g_KeyGetDumpAlgoList_params, {number}}});
                return;
            case 8: {
                const int32_t flags[] = {0, 0, 0};
                sendAny(APP_CMD_SET_DUMP_FLAG, {{g_KeySetDumpFlag_params_int, {number}},
                                                {g_KeySetDumpFlag_params_arr, object(app.addArray(flags, 3, 4))}});
                return;
            }
            case 9:
            case 10:
                sendAny(APP_CMD_PREVIEW_DECISION, {{g_KeyPrevDecision_params, list(capture(0, 1))},
                                                   {g_KeyPrevDecision_cammetadata, object(metadataObject)}});
                return;
            case 11:
            case 12:
                sendAny(APP_CMD_DETACH_PREVIEW_SURFACE, {{g_KeyDetachPrev_targetCamLogicId, {number}}});
                return;
            case 13:
                sendAny(APP_CMD_ENABLE_PIPELINE, {{g_KeySetEnablePipeline_params,
                                                   list({{"pipeline_name", one("pipeline_video", "pipeline_preview")},
                                                         {"pipeline_enable", one("true", "false")}})}});
                return;
            case 14:
                sendAny(APP_CMD_ENABLE_ALGO_NODE,
                        {{g_KeySetEnableAlgoNode_params, list({{"algonode_name", one("preview_fb", "preview_video_pi")},
                                                               {"algonode_enable", one("true", "false")}})}});
                return;
            default:
                init();
        }
    }
    void changeHardware() {
        switch (chance->upTo(5)) {
            case 0:
                // The camera stays away until a later draw of the next case starts it again.
                camera.die();
                return;
            case 1:
                camera.die(), camera.start(chance->upTo(50));
                return;
            case 2:
                camera.behave({.delayMs = chance->upTo(200)}, 3);
                return;
            case 3:
                camera.behave({.dies = true});
                return;
            case 4:
                camera.behave({.failsBuffers = true}, 2);
                return;
            default:
                // TWICE has to remain the highest reply, as one placed after it would not be
                // drawn.
                camera.behave({.reply = OfflineCamera::Reply(chance->upTo(OfflineCamera::TWICE))}, 2);
        }
    }
    void step() {
        // The bounds add up to a hundred: 2 draws destroy, 4 create, 24 take a capture, 24 show a
        // preview frame, and so on. Without a session, a draw from 2 up creates one, so the
        // actions after it in the chain find one open.
        const int what = chance->upTo(99);
        if (what < 2)
            destroy();
        else if (what < 6 || !isOpen)
            create();
        else if (what < 30)
            takeCapture();
        else if (what < 32)
            startCapture();
        else if (what < 34)
            addFrame();
        else if (what < 36)
            request();
        else if (what < 60)
            show();
        else if (what < 64)
            attach();
        else if (what < 67)
            processBitmap();
        else if (what < 78)
            deferJob();
        else if (what < 86)
            singleImage();
        else if (what < 88)
            changeHardware();
        else
            smallThings();
        forgetLent();
    }
    // The library has references of its own to what it keeps.
    void forgetLent() {
        // Runs after each step, also after one nested in takeCapture, whose frames have been sent
        // by then. The handles have to be forgotten together with the references, or they would
        // lead to buffers that may be gone.
        for (AHardwareBuffer* buffer : lent) AHardwareBuffer_release(buffer);
        lent.clear();
        app.forgetPointers(JNI_ACTION_GET_HARDWARE_BUFFER);
    }

    // All that was accepted has come.
    void settle() {
        // Takes the lock itself, so it must be called without it; the mutex can't be locked twice
        // by the same thread. Hence settle locks only after the waiting.
        const auto missing = [this] {
            const std::lock_guard lock(mutex);
            std::string list;
            for (const std::string& one : accepted)
                if (!ends.contains(one)) list += " " + one;
            return list;
        };
        // 2000 waits of 10 ms allow about 20 seconds before captures count as missing.
        for (int i = 0; i < 2000 && !missing().empty(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(missing(), "") << "captures without an end, version " << session;
        const std::lock_guard lock(mutex);
        // Captures that weren't written down as accepted may end any number of times here;
        // previews and closed objects get no such allowance. The counts stay until the seed is
        // over, so an object closed again later is noticed by the next settle.
        for (const auto& [which, times] : ends)
            EXPECT_TRUE(times == 1 || !accepted.contains(which)) << which << " ended " << times << " times";
        for (const auto& [which, times] : previewAnswers) EXPECT_EQ(times, 1) << "preview " << which;
        for (const auto& [which, times] : closed) EXPECT_EQ(times, 1) << "closed " << which;
        accepted.clear();
    }

    // Those that nobody confirmed or deleted still come, or are told to have failed, whatever was stopped before.
    void collectStored() {
        const auto count = [this](const std::string& which) {
            const std::lock_guard lock(mutex);
            return ends[which];
        };
        // Asks again every 100 ms, up to 200 times for each capture. It uses send instead of
        // sendAny, so these commands aren't spoilt. More than one end is accepted here, unlike in
        // settle.
        for (const std::string& which : std::set(stored)) {
            for (int i = 0; i < 200 && count(which) == 0; ++i) {
                send(APP_CMD_EXECUTE_DEFER_JOB,
                     {{g_KeyExecuteDeferJob_cmd_int, {"0"}}, {g_KeyExecuteDeferJob_param_arr, {"identity", which}}});
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            }
            EXPECT_GT(count(which), 0) << "stored capture " << which;
        }
    }

    void behave() {
        const auto takeTime = [this](PictralData*) { return timing->pause(), 0; };
        for (const AlgoType type : {ALGO_TYPE_MFLL, ALGO_TYPE_LPNR, ALGO_TYPE_BOKEH, ALGO_TYPE_HDR}) {
            for (const Word word : {INIT, UNINIT}) control().on(word, type, {.run = takeTime});
            control().on(
                PROCESS, type, {.run = [this](PictralData* record) {
                    timing->pause();
                    AHardwareBuffer*& first = record->vynInputBuff[0].imageBuffer;
                    // One draw in three exchanges the first input buffer for a new one of the same
                    // size and format, unless the parameters hold input_image_data. `first` refers
                    // into the record, so the new buffer lands there directly, and `former` holds
                    // the old one while its description is read.
                    if (first && timing->upTo(2) == 0 && !record->pParamsHolder->contains("input_image_data")) {
                        const BufferRef former(first);
                        first = nullptr;
                        VynBufferDesc desc;
                        camVynBufferDesc(former.get(), &desc);
                        camVynBufferAllocate(desc.width, desc.height, desc.format, &first, 0x33, nullptr);
                    }
                    // One draw in ten fails with -5. An accepted capture has to end exactly once
                    // even then.
                    return timing->upTo(9) == 0 ? -5 : 0;
                }});
        }
        for (const char* node : {"preview_fb", "preview_video_pi"})
            control().nodes[node].isReady = [this](AlgoPreviewProcessData*) {
                if (timing->upTo(3) == 0) timing->pause();
                return timing->upTo(9) != 0;
            };
    }

    // Both start from the same seed but run on separately. Callbacks and algorithms draw from
    // timing alone, so the threads may interleave as they like without changing the numbers that
    // the steps draw from chance.
    std::unique_ptr<Chance> chance, timing;  // what it sends; what others do meanwhile
    standin::OfflineCamera camera;
    CameraTags tags;
    // The test keeps one reference to each window for the length of a seed. Each answer to
    // JNI_ACTION_GET_SURFACE takes another, as it hands the pointer out.
    ANativeWindow* windows[2] = {};
    std::string session, mode = "common", unit = "0";
    std::vector<std::string> units;
    std::set<std::string> cameras;  // with windows
    Params open;
    // isDoubtful and isStored tell of the capture begun last, wasDamaged of the last message, so
    // it has to be read before another one is sent.
    bool isOpen = false, isStored = false, isWhole = false, isDoubtful = false, wasDamaged = false;
    int64_t identity = 0, frameNumber = 0;
    int framesLeft = 0;

    std::mutex mutex;  // over what follows
    // The keys are texts as the library sent them: identities in `ends`, the metadata of the
    // preview frame in previewAnswers, object handles in `closed`.
    std::map<std::string, int> ends, previewAnswers, closed;
    std::set<std::string> accepted, stored;
};

TEST_F(RandomApplication, GetsEverythingBack) {
    // VYN_STEPS sets the steps for each seed; a text that isn't a number gives 0 and leaves just
    // the closing part.
    const int steps = getenv("VYN_STEPS") ? atoi(getenv("VYN_STEPS")) : 150;
    app.answer(JNI_ACTION_GET_SURFACE, [this](TransactMap& request, TransactMap& reply) {
        const auto& texts = request["jni_data_surface_object"];
        if (texts.empty() || atoll(texts[0].c_str()) < 100) return;
        ANativeWindow* const window = windows[atoll(texts[0].c_str()) % 2];
        ANativeWindow_acquire(window);
        reply["jni_reply_surface_ptr"] = {std::to_string(reinterpret_cast<intptr_t>(window))};
    });
    for (const int seed : seeds(2)) {
        SCOPED_TRACE(seed);
        // No further seed is begun after a failure, as leftovers of the failed one could spoil its
        // counts.
        if (HasFailure()) break;
        chance = std::make_unique<Chance>(seed);
        timing = std::make_unique<Chance>(seed);
        for (auto*& window : windows) window = standin::newWindow();
        behave();
        for (int i = 0; i < steps; ++i) step();
        // The last step may have destroyed the session, and collectStored needs one for its
        // commands.
        if (!isOpen) create();
        collectStored();
        destroy();
        endGoverner();
        // These last messages go through send, so that none is spoilt and what is still held
        // afterwards can't be put down to the test's own damage.
        for (const std::string& one : units) send(IPU_CMD_DESTROY, {{"common_unitptr_LONG_BASIC_", {one}}});
        units.clear();
        for (const std::string& one : cameras)
            send(APP_CMD_DETACH_PREVIEW_SURFACE, {{g_KeyDetachPrev_targetCamLogicId, {one}}});
        stored.clear();
        for (auto* const counts : {&ends, &previewAnswers, &closed}) counts->clear();
        forgetLent();
        for (auto* window : windows) ANativeWindow_release(window);
        const std::string held = app.onLoan();
        // What is on loan has to be empty or have "attached" start within its first three
        // characters. If the word is missing, find gives npos, which isn't below 3, and the check
        // fails.
        EXPECT_TRUE(held.empty() || held.find("attached") < 3) << held;
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }
}

}  // namespace
