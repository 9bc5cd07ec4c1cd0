#pragma once

// A client as an application writes it: the exported functions only, frames of its own, results copied in the callback.

#include <pictral/PictralApi.h>
#include <pictral/VYNMetadata.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

class CaptureClient : public testing::Test {
public:
    enum Message { PICTURE = 0, NO_PICTURE = 7 };
    struct Result {
        int message;
        int64_t identity;
        std::vector<uint8_t> jpeg;  // empty when the picture came unencoded
        KV info;                    // what camVynSetResultInfo says
        int brightness;             // of the picture's first pixel, or -1

        std::string operator[](const std::string& key) const;
    };

protected:
    static constexpr int kWidth = 64, kHeight = 48;

    CaptureClient();
    ~CaptureClient() override;  // no buffer may be left

    void create(const char* version = "VYNVersion5");
    void init(const KV& more = {});
    void deinit() { camVynDeinit(nullptr, {}); }

    // The parameters of one capture, the same for its start, frames and request.
    KV capture(int64_t identity, int frames, const KV& more = {}) const;
    int start(const KV& params) { return camVynStartCapture(params); }
    static image_info_t image(int64_t frameId, int luma = 100);
    static void giveBack(const image_info_t& image);
    int add(const KV& params, const image_info_t& image);  // gives back what the library refuses
    int frame(const KV& params, int64_t frameId, int luma = 100) { return add(params, image(frameId, luma)); }
    int request(const KV& params, int64_t frameId = 1);
    void take(int64_t identity, int frames, const KV& more = {});  // all of these

    std::vector<Result> results(size_t count);  // waits for that many, then takes all
    Result result() { return results(1).at(0); }

    standin::Phone phone;
    bool storesCaptures = false;  // then messages without an identity only close images
    std::string mode = "common";
    std::string algos = "vyn_algo_mfll,vyn_algo_lpnr";
    std::function<void(int64_t identity)> inCallback;  // runs inside the data callback of pictures
    std::atomic<int> quickPictures = 0;                // that came ahead of the whole ones
    // Of the messages that carry texts, keys and values in turn.
    std::function<void(int type, const std::vector<std::string>& pairs)> onMessage;
    std::map<std::string, std::vector<std::string>> answer;  // to such messages

private:
    static void onData(int type, const std::vector<callback_data_t>& results, void* context, const KV& params);
    static CaptureClient* sClient;

    std::mutex mMutex;
    std::condition_variable mCame;
    std::vector<Result> mResults;
};
