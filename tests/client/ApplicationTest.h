/*
 * Provides the fixture that plays a camera application against onTransact(), with a fake phone, a
 * fake application and test algorithms in place. A capture runs through begin(), start() and one
 * frame() per image; the results come back as transactions in app, which info() and brightness()
 * read. send() is the way in for all of them and adds the JNI environment. Buffers handed out are
 * collected in lent, and isCreated tells the destructor whether a client has to be destroyed
 * before it checks that nothing is left.
 */
#pragma once

// An application that uses the library by transactions only. At its end nothing may be on loan.

#include "encode/JpegDecode.h"
#include "fixtures/FakeApplication.h"
#include "fixtures/TestAlgos.h"

#include "standin.h"

#include <android/hardware_buffer.h>
#include <camera/CameraMetadata.h>
#include <system/camera_metadata.h>

#include <pictral/VynBuffer.h>

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <string>
#include <vector>

using namespace android;

class Application : public testing::Test {
protected:
    static constexpr int kWidth = 64, kHeight = 48;
    enum Mode { FAILED = -1, COPY = 0, DETACH = 1, HOLD = 2 };

    // Property and library are set before a test can send anything, so the first command already
    // finds them.
    Application() {
        standin::property("ro.hardware", "qcom");
        phone.library("/odm/lib64/libquillalgos.so", testalgos::kFile);
        metadataObject = app.addPointer(JNI_ACTION_GET_METADATA, &metadataHolder);
    }
    // The order matters: the client gives back its loans first, then the fixture drops its own
    // references, and only then can the number of live buffers be 0.
    ~Application() override {
        if (isCreated) send(APP_CMD_DESTROY);
        EXPECT_EQ(app.onLoan(), "");
        for (AHardwareBuffer* buffer : lent) AHardwareBuffer_release(buffer);
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }

    // The transaction itself must succeed even when a request is refused; the refusal is in the
    // answer's own result key.
    TransactMap send(int code, TransactMap in = {}) {
        in["jni_callback_env"] = {app.env};
        TransactMap out;
        EXPECT_EQ(onTransact(code, in, out), 0);
        return out;
    }
    // Lists travel flat, as key, value, key, value, in the order of the map.
    static std::vector<std::string> list(const std::map<std::string, std::string>& params) {
        std::vector<std::string> flat;
        for (const auto& [key, value] : params) flat.insert(flat.end(), {key, value});
        return flat;
    }
    std::map<std::string, std::string> capture(int64_t identity, int frames) const {
        return {{"identity", std::to_string(identity)},  {"capture_mode", "common"},
                {"camera_id", "0"},                      {"logic_camera_id", "0"},
                {"capture_algo_list", "vyn_algo_mfll"},  {"capture_request_num", std::to_string(frames)},
                {"package_name", "test.camera"},         {"vyn_module", "2"},
                {"max_hold_images", "2"},                {"imagereader_hash", "7"}};
    }

    void begin(const char* version = "5") {
        isCreated = true;
        EXPECT_EQ(send(APP_CMD_CREATE, {{g_KeyCreate_vynVersion, {version}}})[g_KeyCreate_result],
                  std::vector<std::string>{"0"});
        EXPECT_EQ(send(APP_CMD_ALGO_INIT, {{g_KeyAlgoInit_params, list(capture(0, 1))}})[g_KeyAlgoInit_result],
                  std::vector<std::string>{"0"});
    }
    std::string start(const std::map<std::string, std::string>& params) {
        return send(APP_CMD_START_CAPTURE, {{g_KeyStartCap_params, list(params)}})[g_KeyStartCap_result].at(0);
    }
    // The number sets the frame's identity: 3 gives time stamp 99,000,000 and the objects 1003 and
    // 2003. The stamp is computed as int, which holds up to number 65. Values in more come last
    // and replace these.
    int frame(std::map<std::string, std::string> params, int number, const std::map<std::string, std::string>& more = {},
              uint32_t format = 17) {
        AHardwareBuffer* buffer = nullptr;
        const AHardwareBuffer_Desc desc{kWidth, kHeight, 1, format, 0x33, 0, 0, 0};
        EXPECT_EQ(AHardwareBuffer_allocate(&desc, &buffer), 0);
        // A format that cannot be locked is sent without being filled.
        if (const PlaneLock lock(buffer, kLockReadWrite); lock) memset(lock.planes.planes[0].data, 128, lock.planes.size);
        lent.push_back(buffer);
        params["frameNumber"] = std::to_string(number);
        params["time_stamp"] = std::to_string(number * 33'000'000);
        for (const auto& [key, value] : more) params[key] = value;
        const auto object = [](int64_t handle) { return std::vector<std::string>{std::to_string(handle)}; };
        TransactMap out = send(
            APP_CMD_ADD_FRAME,
            {{g_KeyAddFrame_params, list(params)},
             {g_KeyAddFrame_imageBufObj, object(1000 + number)},
             {g_KeyAddFrame_imageObj, object(2000 + number)},
             {g_KeyAddFrame_hardwareBufObj, object(app.addPointer(JNI_ACTION_GET_HARDWARE_BUFFER, buffer))},
             {g_KeyAddFrame_logicmetaObj, object(metadataObject)}});
        return std::stoi(out[g_KeyAddFrame_result].at(0));
    }
    std::string request(const std::map<std::string, std::string>& params, TransactMap objects = {}) {
        objects[g_KeyProcImages_params] = list(params);
        return send(APP_CMD_PROCESS_IMAGES, std::move(objects))[g_KeyProcImages_result].at(0);
    }

    // The luma of the picture in a result, -1 without one.
    int brightness(const FakeApplication::Transaction& result) {
        // The result names an array with a JPEG, which is decoded to read the first luma value. No
        // array, or a picture that cannot be locked, gives -1.
        const std::string handle = result[g_KeyCbCap_buffPlanesData];
        if (handle.empty()) return -1;
        const std::vector<uint8_t>& jpeg = app.array(std::stoll(handle));
        const BufferRef picture(decodeJpeg(jpeg.data(), jpeg.size()));
        const PlaneLock lock(picture.get(), kLockRead);
        return lock ? lock.planes.planes[0].data[0] : -1;
    }
    static std::string info(const FakeApplication::Transaction& result, const std::string& key) {
        const auto& texts = result.request.at(g_KeyCb_result);
        // Steps by pairs, so a value that equals the key is not taken for it; a key without a
        // value at the end is ignored.
        for (size_t i = 0; i + 1 < texts.size(); i += 2)
            if (texts[i] == key) return texts[i + 1];
        return "";
    }

    standin::Phone phone;
    FakeApplication app;
    static camera_metadata* makeMetadata() {
        // Room for four entries and 64 bytes of data, of which two entries are used.
        // CameraMetadata takes ownership of the block.
        auto* const block = allocate_camera_metadata(4, 64);
        // The tag decides how many bytes are read, so the types must fit: int32 for the
        // orientation, a byte for the quality.
        const int32_t orientation = 0;
        const uint8_t quality = 90;
        add_camera_metadata_entry(block, ANDROID_JPEG_ORIENTATION, &orientation, 1);
        add_camera_metadata_entry(block, ANDROID_JPEG_QUALITY, &quality, 1);
        return block;
    }

    android::CameraMetadata metadata{makeMetadata()};
    // The metadata object leads to this struct, not to the metadata itself. It points to the
    // member above, which therefore has to be declared first.
    struct Holder {
        const android::CameraMetadata* metadata;
    } metadataHolder{&metadata};
    int64_t metadataObject = 0;
    // One reference each is the fixture's own, released in the destructor.
    std::vector<AHardwareBuffer*> lent;
    bool isCreated = false;
};

inline std::vector<int> codes(const std::vector<FakeApplication::Transaction>& transactions) {
    std::vector<int> list;
    for (const auto& transaction : transactions) list.push_back(transaction.code);
    return list;
}
