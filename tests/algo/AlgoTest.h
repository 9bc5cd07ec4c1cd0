#pragma once

// An algorithm interface over the tests' algorithm library, and captures for it.

#include "base/VYNJsonParser.h"
#include "fixtures/TestAlgos.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

using testalgos::Behaviour;

// The results are copied, but not the buffers they point to. Pixels have to be looked at in
// inCallback, while the buffer is still there.
struct Message {
    int type;
    std::vector<callback_data_t> results;
};

class AlgoTest : public testing::Test {
protected:
    AlgoTest() {
        ownInstance = this;
        control.forgetCalls();
    }

    // Members die in reverse order, so the stored messages and their mutex would go before algos.
    // Releasing it in the body keeps them alive for onData.
    ~AlgoTest() override { algos.reset(); }  // still sends messages

    void makeInterface(bool withRefFrame = false) {
        algos = std::make_unique<AlgoInterface>(nullptr, onData, testalgos::library(), withRefFrame);
        algos->reset();
    }

    // Takes the inside of a JSON object without its braces. Call it before makeInterface, as the
    // tests do.
    void configure(const std::string& entries) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", "{\"version\": 1, " + entries + "}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }

    static std::unique_ptr<PictralData> capture(const std::vector<AlgoType>& list, const KV& params = {}) {
        auto record = std::make_unique<PictralData>();
        record->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        for (const auto& [key, value] : params) record->pParamsHolder->set(key, value);
        record->algoFlag = list;
        return record;
    }

    // Appends an input frame, 64 x 64.
    static VYNBufferInfo& addFrame(PictralData& record, int64_t frameId, int role = 0, uint32_t format = 17) {
        // Takes the next free slot and counts it in one step, so frames lie without gaps from slot
        // 0.
        VYNBufferInfo& slot = record.vynInputBuff[record.frameNum++];
        EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(64, 64, format, &slot.imageBuffer, 0x20003, "test", 1), 0);
        slot.frameId = frameId;
        slot.timestamp = frameId * 1000;
        slot.role = role;
        return slot;
    }

    // Returns a copy in the order of arrival, so the caller can go through it while further
    // messages come in.
    std::vector<Message> messages(int type) {
        std::lock_guard lock(mMutex);
        std::vector<Message> found;
        for (const Message& message : mMessages)
            if (message.type == type) found.push_back(message);
        return found;
    }

    standin::Phone phone;
    testalgos::Control& control = testalgos::control();
    std::unique_ptr<AlgoInterface> algos;
    std::function<void(const Message& message)> inCallback;

    static void onData(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        const Message message{type, results};
        {
            std::lock_guard lock(ownInstance->mMutex);
            ownInstance->mMessages.push_back(message);
        }
        // Called after the lock has been released, since the callback may itself ask for
        // messages().
        if (ownInstance->inCallback) ownInstance->inCallback(message);
    }

private:
    // onData is a static function and is given no fixture, hence this pointer. It allows for one
    // living fixture at a time.
    static inline AlgoTest* ownInstance = nullptr;
    std::mutex mMutex;  // over mMessages
    std::vector<Message> mMessages;
};
