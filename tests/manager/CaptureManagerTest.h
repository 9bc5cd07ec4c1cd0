/*
 * Sets up a capture manager and plays its client, so that a test can run a whole capture in a few
 * calls. A test creates the manager, initialises it, starts a capture, hands in frames and
 * requests the picture. What the manager reports arrives in a static callback that knows no
 * fixture object, so the messages lie in static storage behind one mutex. Tests wait for a number
 * of them and then compare a copy of the list.
 */
#pragma once

// A capture manager with the tests' algorithm library, and a client that takes pictures with it.

#include "manager/VYNCaptureManager.h"

#include "base/VYNJsonParser.h"
#include "fixtures/TestAlgos.h"
#include "standin.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

class CaptureManagerTest : public testing::Test {
protected:
    // The identity is the timeStamp of the first result, or -1 for a message without results. The
    // defaulted comparison lets a test compare whole lists.
    struct Message {
        int type;
        int64_t identity;
        bool operator==(const Message&) const = default;
    };
    static constexpr uint32_t kNv21 = 17, kRaw16 = 32, kP010 = 54;
    // onMessage records the first and the last of these types and drops a message of type 5.
    static constexpr int kResult = 0, kInitialised = 5, kReleaseImages = 7;

    ~CaptureManagerTest() override {
        // The manager is destroyed while the hook is still set; clearing it afterwards keeps it
        // from reaching the next test.
        manager.reset();
        testalgos::control().seeRecord = nullptr;
    }

    static void configure(const standin::Phone& phone, const std::string& entries) {
        static const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", "{" + entries + "}");
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }

    // Assigning alone would construct the new manager before the old one is destroyed, hence the
    // earlier reset. The list is emptied in between, so ends from the old manager are not counted
    // for the new one.
    void create(void* library = testalgos::library()) {
        standin::property("ro.hardware", "qcom");
        manager.reset();  // a process has one at a time
        messages().clear();
        manager = std::make_unique<VYNCaptureManager>(nullptr, onMessage, nullptr, library, true);
    }
    void init(KV params = {}) {
        init_info info;
        info.params = with({{"capture_mode", "common"}, {"camera_id", "0"}, {"logic_camera_id", "0"}}, params);
        manager->lock();
        manager->init(info);
        manager->unlock();
    }

    // ---- the client

    // One list for all calls of a capture; later values replace the usual ones.
    static KV capture(int64_t identity, const KV& further = {}) {
        return with({{"identity", std::to_string(identity)},
                     {"capture_mode", "common"},
                     {"camera_id", "0"},
                     {"logic_camera_id", "0"},
                     {"capture_algo_list", "vyn_algo_mfll"},
                     {"capture_request_num", "2"}},
                    further);
    }
    // A replaced key moves to the end of the list. If further has a key twice, its last value
    // stays.
    static KV with(KV params, const KV& further) {
        for (const auto& param : further) {
            std::erase_if(params, [&](const auto& usual) { return usual.key == param.key; });
            params.push_back(param);
        }
        return params;
    }
    // The client has one reference of the buffer, and both metadata blocks.
    static image_info_t frame(int64_t frameId, int role = 0, uint32_t format = kNv21) {
        image_info_t image;
        image.frameId = frameId;
        image.timestamp = frameId * 1000;
        image.role = role;
        image.hash = 7;
        EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(64, 64, format, &image.imageBuffer, 0x20003, "test", 1), 0);
        image.logicMetadata = metadata(ANDROID_JPEG_ORIENTATION, 90);
        image.physicMetadata = metadata(ANDROID_JPEG_ORIENTATION, 90);
        return image;
    }
    static camera_metadata* metadata(uint32_t tag, int32_t value) {
        camera_metadata* made = allocate_camera_metadata(1, 16);
        add_camera_metadata_entry(made, tag, &value, 1);
        // The block goes out as a copy from VYNMetadata because release() gives it back with
        // VYN_FREE, whereas made needs free_camera_metadata.
        camera_metadata* copy = VYNMetadata::copyMetadata(made);
        free_camera_metadata(made);
        return copy;
    }
    static void release(image_info_t& image) {
        VYN_BUFFER_RELEASE(image.imageBuffer);
        VYN_FREE(image.logicMetadata);
        VYN_FREE(image.physicMetadata);
    }
    // The frame is the library's with a result of 0.
    int add(const KV& params, image_info_t image) {
        const int result = manager->addFrameBuff(params, {image});
        if (result < 0) release(image);
        return result;
    }
    // Only the frameId is filled in. The algorithm is passed by itself, so another
    // capture_algo_list in params does not change it.
    int request(const KV& params, int64_t frameId = 1) {
        image_info_t image;
        image.frameId = frameId;
        slogan_info_v watermark;
        return manager->processImages(params, {image}, {"vyn_algo_mfll"}, watermark, 0);
    }
    // The two frames match the capture_request_num of capture(); that parameter is not adjusted
    // for another number of frames. A failed ASSERT leaves take() only, and the calling test goes
    // on.
    void take(const KV& params, int frames = 2) {
        ASSERT_EQ(manager->startCapture(params, 0), 0);
        for (int i = 1; i <= frames; ++i) ASSERT_EQ(add(params, frame(i)), 0);
        ASSERT_EQ(request(params), 0);
    }

    // ---- what the client is told: ends of captures, in their order

    static bool waitForEnds(size_t count) {
        // Messages that came before the call count as well, because the predicate looks at the
        // list first. A timeout gives false.
        std::unique_lock lock(messageMutex());
        return messageCome().wait_for(lock, std::chrono::seconds(20), [&] { return messages().size() >= count; });
    }
    static std::vector<Message> ends() {
        const std::lock_guard lock(messageMutex());
        return messages();
    }

    std::unique_ptr<VYNCaptureManager> manager;

private:
    static void onMessage(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        if (type != kResult && type != kReleaseImages) return;
        const std::lock_guard lock(messageMutex());
        messages().push_back({type, results.empty() ? -1 : results.front().timeStamp});
        messageCome().notify_all();
    }
    static std::vector<Message>& messages() {
        static std::vector<Message> all;
        return all;
    }
    static std::mutex& messageMutex() {
        static std::mutex mutex;
        return mutex;
    }
    static std::condition_variable& messageCome() {
        static std::condition_variable come;
        return come;
    }
};
