/*
 * Replaces the manager and the governor by objects that write a short line for a call and do no
 * work. NotingClient owns both and points g_manager at its manager; a test that wants deferred
 * captures sets g_pGoverner itself. Manager and governor write into the same list, so a test sees
 * the order of calls across the two, and takeCalls() empties it between steps. The manager's
 * answer can be set through result, while the governor's noted calls answer 0.
 */
#pragma once

// A manager and a governor that only note what the exported functions ask of them.

#include "client/ClientState.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

// Copies of what processImages() was given, so they can still be compared after the caller has
// changed or emptied its own objects.
struct Request {
    KV params;
    std::vector<image_info_t> frames;
    std::vector<std::string> algos;
    slogan_info_v watermark;
};

class NotingManager : public VYNManagerBase {
public:
    explicit NotingManager(std::vector<std::string>& calls) : calls(calls) {}

    // Doesn't go through note(), so neither this call nor deinit() changes params.
    void init(const init_info&) override { calls.push_back("manager init"); }
    void deinit(const KV&) override { calls.push_back("manager deinit"); }
    int stop(int, const KV&) override { return 0; }
    int startCapture(const KV& params, int) override { return note("start", params); }
    int beforeCapture(const KV& params) override { return note("before", params); }
    int afterCapture(PictralData*) override { return 0; }
    int cancelProcess(const KV& params, const std::vector<image_info_t>&) override { return note("cancel", params); }
    int processImages(const KV& params, const std::vector<image_info_t>& frames, const std::vector<std::string>& algos,
                      slogan_info_v& watermark, int) override {
        // Stored even if result makes the call fail.
        requests.push_back({params, frames, algos, watermark});
        return note("process", params);
    }
    int addFrameBuff(const KV& params, const std::vector<image_info_t>&) override { return note("frame", params); }
    int processBitmap(buffer_info_t&, const KV&, void*) override { return 0; }
    int getRuntimeInfo(runtime_info_t& info) override {
        // Four different figures, so that swapped fields would be noticed in the parameters made
        // from them.
        info = {10, 20, 30, 40};
        return 0;
    }
    // Hands the hash back, so a sum shows both shares: with the governor's 100, a hash of 7 gives
    // 107.
    int getHoldBuffers(int hash) override { return hash; }
    int handlerPreviewMetaArrived(decisionResult_info_t&, const void*, KV&) override { return 0; }
    void notifyBurstShotStatus(bool) override {}

    std::vector<std::string>& calls;
    std::vector<Request> requests;
    KV params;       // of the last call
    int result = 0;  // of the next ones

private:
    int note(const char* call, const KV& list) {
        calls.push_back(std::string("manager ") + call);
        // Overwritten by the next noted call, so a test has to look at it before it goes on.
        params = list;
        return result;
    }
};

class NotingGoverner : public VYNDeferJobGovernerBase {
public:
    explicit NotingGoverner(std::vector<std::string>& calls) : calls(calls) {}

    int init(const init_info&) override { return note("init"); }
    void saveInitParams(const init_info&) override { note("saveInitParams"); }
    int deInit(const KV&) override { return note("deInit"); }
    int startCapture(const KV&, int) override { return note("start"); }
    int addFrame(const std::vector<image_info_t>&, const KV&) override { return note("frame"); }
    int processImage(const KV&, const std::vector<image_info_t>&, slogan_info_v&, int) override {
        return note("process");
    }
    int cancelProcess(const KV&, const std::vector<image_info_t>&) override { return note("cancel"); }
    // The command becomes part of the note, for example "governor execute 9".
    int executeDeferJob(int command, const KV&, KV&) override { return note("execute " + std::to_string(command)); }
    void notifyJobStatusChanged(RTJobStatus status, const KV&) override { note("status " + std::to_string(status)); }
    int64_t getCacheMemory() override { return cacheMemory; }
    int getHoldBuffers(int) override { return 100; }
    bool takeManager() override {
        // A refusal leaves no note; "governor take" appears only when late is set.
        if (!late) return false;
        note("take");
        return true;
    }
    void giveManager() override { note("give"); }
    bool concernsAnotherCapture(const KV&) override { return false; }
    int getNormalDeferJobAmount() override { return 4; }
    int getBurstDeferJobAmount() override { return 5; }
    uint32_t captureTimes() override { return 6; }
    void endOpenCapture() override { note("endOpenCapture"); }
    void stop() override { note("stop"); }

    std::vector<std::string>& calls;
    int64_t cacheMemory = 0;
    bool late = false;  // no live capture has the manager

private:
    int note(const std::string& call) {
        calls.push_back("governor " + call);
        return 0;
    }
};

class NotingClient : public testing::Test {
protected:
    // Only the address is taken here, after the members have been constructed.
    NotingClient() { g_manager = &manager; }
    // The objects are members of the fixture, so the globals must not point at them once it is
    // gone.
    ~NotingClient() override {
        g_manager = nullptr;
        g_pGoverner = nullptr;
    }
    // Empties the list, so the next check sees only what was called since this one.
    std::vector<std::string> takeCalls() { return std::exchange(calls, {}); }

    // Declared before the manager and the governor, which keep references to it, and therefore
    // destroyed after them.
    std::vector<std::string> calls;
    NotingManager manager{calls};
    NotingGoverner governer{calls};
};

// "key=value" of each parameter, separated by blanks.
inline std::string textOf(const KV& params) {
    std::string text;
    for (const auto& [key, value] : params) text += (text.empty() ? "" : " ") + key + "=" + value;
    return text;
}
