// Processing requests: what becomes of their watermark, and how those of a burst are kept until it is complete.

#include "client/NotingManager.h"
#include "standin.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

// Sends processing requests through camVynProcessImages and looks at what the manager recorded of
// them. For bursts, cacheBursts sets the way of keeping them, shot forms one request, request
// sends it, and processed tells what the manager has got since it was last asked. An empty text
// from processed means that the requests are still held. A held one answers 0, the one that
// completes a burst answers with the manager's result.
class ProcessImages : public NotingClient {
protected:
    static constexpr char kAlgos[] = "vyn_algo_mfll, vyn_algo_lpnr";

    // The algorithm list is added here, so the manager sees one parameter more than the caller
    // gave. Frame ids go on across requests: two requests of two frames carry 10, 20 and then 30,
    // 40.
    int request(KV params, const KV& objects = {}, int frames = 1) {
        params.push_back({"capture_algo_list", kAlgos});
        std::vector<image_info_t> images(frames);
        for (int i = 0; i < frames; ++i) images[i].frameId = 10 * ++mFrames;
        object_info_t info;
        info.byteBufferVector = objects;
        KV answer;
        return camVynProcessImages(images, params, info, answer);
    }
    // The file is parsed again as soon as it is written, so a test can change the mode midway. The
    // second value, 5, is the length of a burst for which the client names none.
    void cacheBursts(int mode) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   R"({"com.kelmar.continuous.shooting.vyn.cache": {"type": "int", "value": [)" + std::to_string(mode) +
                       R"(]}, "com.kelmar.continuous.shooting.vyn.supported.num": {"type": "int", "value": [5]}})");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }
    // One of a burst; `more` further parameters tell it from the others.
    int shot(int number, int total, int more = 0, int frames = 1) {
        // The parameter count serves as a fingerprint: number, total if positive, the fillers, and
        // the list added by request. shot(1, 6, 1, 2) has 1 + 1 + 1 + 1 = 4 and two frames, which
        // processed shows as 1/4/2.
        KV params{{"rec_burst_number", std::to_string(number)}};
        if (total > 0) params.push_back({"cShotRequestNum", std::to_string(total)});
        for (int i = 0; i < more; ++i) params.push_back({"more", ""});
        return request(params, {}, frames);
    }
    // Of each request that the manager got: number in the burst, parameters, frames.
    std::string processed() {
        std::string text;
        for (const Request& each : manager.requests)
            text += VYNParamsHolder::get(each.params, "rec_burst_number") + "/" + std::to_string(each.params.size()) +
                    "/" + std::to_string(each.frames.size()) + " ";
        manager.requests.clear();
        return text;
    }

    standin::Phone phone;

private:
    int mFrames = 0;
};

TEST_F(ProcessImages, WatermarksAreDescribed) {
    const KV size{{"watermark_refwidth", "4000"}, {"watermark_height", "30"}, {"watermark_width", "200"}};
    // Appends instead of replacing, so a key can stand twice. The later value has to win:
    // watermark_width 200 followed by 201 is described as 201.
    const auto with = [](KV list, const KV& more) {
        list.insert(list.end(), more.begin(), more.end());
        return list;
    };
    // The place picks the entry: waterwarkobj takes number 0, the name ending in "right" number 2,
    // whose width 0 drops it, and the one ending in "overlay" number 4, hence refWidth 5, height
    // 15, width 25.
    const KV arrays{
        {"watermark_refwidth_array", "[1,2,3,4,5,6]"},       {"watermark_height_array", "[11,12,13,14,15,16]"},
        {"watermark_width_array", "[21,22,0,24,25,26]"},     {"watermark_border_x_array", "[31,32,33,34,35,36]"},
        {"watermark_border_Y_array", "[41,42,43,44,45,46]"}, {"watermark_element_num_array", "[1,1,1,1,1,1]"}};
    const std::string none = slogan_info_v().toStr();
    const auto block = [] { return addressText(VYN_MALLOC(8)); };  // what isn't described is freed at once
    const struct {
        const char* name;
        KV params, objects;
        std::string described;
    } cases[] = {
        {"nothing", {}, {}, none},
        {"a size without pixels", size, {{"waterwarkobj", "0"}, {"waterwarkbmpobj", "0"}}, none},
        {"pixels without a size", {{"watermark_refwidth", "0"}}, {{"waterwarkobj", block()}}, none},
        {"pixels",
         with(size, {{"watermark_border_x", "7"}, {"watermark_width", "201"}}),
         {{"waterwarkobj", "255"}},
         "slogan: [{refWidth: 4000, sloganHeight: 30, sloganWidth: 201, sloganAddr: 255, KV: watermark_border_x - 7, "
         "KV: watermark_border_Y - 0},"},
        {"a bitmap and elements",
         size,
         {{"waterwarkbmpobj", "9"},
          {"watermark_elementsleft", "5"},
          {"watermark_elements_lenleft", "6"},
          {"other", "1"}},
         "KV: waterwarkbmpobj - 9, KV: watermark_elements - 5, KV: watermark_elements_len - 6, "
         "KV: watermark_border_x - 0, KV: watermark_border_Y - 0},"},
        {"several places, one of them without a width",
         arrays,
         {{"waterwarkobj", "255"}, {"waterwarkobjright", block()}, {"waterwarkbmpobjoverlay", "9"}},
         "slogan: [{refWidth: 1, sloganHeight: 11, sloganWidth: 21, sloganAddr: 255, KV: watermark_border_x - 31, KV: "
         "watermark_border_Y - 41, KV: watermark_elements_num - 1},{refWidth: 5, sloganHeight: 15, sloganWidth: 25, "
         "sloganAddr: 0, KV: waterwarkbmpobj - 9, KV: watermark_border_x - 35, KV: watermark_border_Y - 45, KV: "
         "watermark_elements_num - 1},"},
        {"arrays of which one is short",
         with(arrays, {{"watermark_width_array", "[1,2,3,4,5]"}}),
         {{"waterwarkobjtop", block()}},
         none},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        ASSERT_EQ(request(each.params, each.objects), 0);
        EXPECT_THAT(manager.requests.back().watermark.toStr(), HasSubstr(each.described));
    }
    // No pixels are sent here, yet these values arrive, so they don't depend on a slogan being
    // described. The style id stays text and travels in reserveValue.
    ASSERT_EQ(request({{"watermark_makeup_width", "1"},
                       {"watermark_makeup_height", "2"},
                       {"watermark_makeup_x", "3"},
                       {"watermark_makeup_y", "4"},
                       {"watermark_background_type", "5"},
                       {"watermark_style_id", "six"}}),
              0);
    const slogan_info_v& placed = manager.requests.back().watermark;
    EXPECT_THAT(
        (std::vector{placed.makeupWidth, placed.makeupHeight, placed.makeupX, placed.makeupY, placed.backgroundType}),
        ElementsAre(1, 2, 3, 4, 5));
    EXPECT_EQ(textOf(placed.reserveValue), "watermark_style_id=six");
}

TEST_F(ProcessImages, CarryTheirAlgorithmsAndTheBitmapsOfFeatures) {
    manager.result = 3;
    EXPECT_EQ(request({}, {{"aicutparambmpobj", "17"}}), 3);
    EXPECT_THAT(manager.requests.back().algos, ElementsAre("vyn_algo_mfll", "vyn_algo_lpnr"));
    EXPECT_THAT(textOf(manager.params), EndsWith("aicutparambmpobj=17"));
}

TEST_F(ProcessImages, GoThroughAtOnceWithoutABurst) {
    cacheBursts(1);
    EXPECT_EQ(request({}), 0);
    EXPECT_EQ(shot(0, 3), 0);
    EXPECT_EQ(processed(), "/1/1 0/3/1 ");
    cacheBursts(3);  // no such way of caching
    EXPECT_EQ(shot(1, 3), 0);
    EXPECT_EQ(processed(), "1/3/1 ");
    EXPECT_EQ(request({{"rec_burst_number", "1"}}, {}, 0), -1);
}

// In mode 1 the burst ends at the configured 5 if the client gives no total, otherwise at the
// client's, here 2. The manager's 4 comes back from the request that ends it.
TEST_F(ProcessImages, OfABurstWaitForItsLastOne) {
    cacheBursts(1);
    manager.result = 4;
    for (const int number : {1, 2, 3, 4}) EXPECT_EQ(shot(number, 0, number), 0);
    EXPECT_EQ(processed(), "");
    EXPECT_EQ(shot(5, 0, 5), 4) << "as many as the phone allows";
    EXPECT_EQ(processed(), "1/3/1 2/4/1 3/5/1 4/6/1 5/7/1 ");
    EXPECT_EQ(shot(1, 2), 0);
    EXPECT_EQ(shot(2, 2), 4) << "as many as the client takes";
    EXPECT_EQ(processed(), "1/3/1 2/3/1 ");

    // Only numbers 1, 5 and 6 of 6 arrive, with 2 + 2 + 1 frames. The burst ends all the same,
    // because in mode 2 reaching the total counts, not how many requests were kept.
    cacheBursts(2);
    EXPECT_EQ(shot(1, 6, 1, 2), 0);
    EXPECT_EQ(shot(5, 6, 0, 2), 0);
    EXPECT_EQ(shot(6, 6, 2, 1), 4);
    EXPECT_EQ(processed(), "1/4/2 5/3/2 6/5/1 ");
}

TEST_F(ProcessImages, OfAnUnfinishedBurstGoThroughBeforeTheNextAndAtTheEnd) {
    cacheBursts(2);
    EXPECT_EQ(shot(1, 3, 1), 0);
    EXPECT_EQ(shot(2, 3, 2), 0);
    EXPECT_EQ(processed(), "");
    // A new number 1 pushes out the two that were kept, in their order, and is then held itself.
    // It leaves when the client is shut down.
    EXPECT_EQ(shot(1, 3), 0);
    EXPECT_EQ(processed(), "1/4/1 2/5/1 ");
    camVynInit(nullptr, {}, {}, nullptr);
    EXPECT_EQ(camVynDeinit(nullptr, {}), 0);
    EXPECT_EQ(processed(), "1/3/1 ");
}

}  // namespace
