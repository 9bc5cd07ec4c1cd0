// Texts of numbers and parameters, the application's watermark, and the conversion of images with a gain map.

#include <pictral/VYNDataUtils.h>

#include <pictral/IPUHdrConvertUtil.h>
#include "fixtures/TestAlgos.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include "standin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <dlfcn.h>

#include <climits>
#include <cmath>
#include <thread>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Matrix = std::vector<std::vector<int>>;

// ---- texts

TEST(DataTexts, ComparedAndCut) {
    EXPECT_TRUE(VYNDataUtils::isEqual(1, 1.25f, 0.5f));
    EXPECT_FALSE(VYNDataUtils::isEqual(1, 1.5f, 0.5f));
    EXPECT_FALSE(VYNDataUtils::isEqual(1, std::nanf(""), 0.5f));
    EXPECT_EQ(VYNDataUtils::removeSubstrings("[[a]]", {"[", "]"}), "a");
    EXPECT_EQ(VYNDataUtils::removeSubstrings("abcbc", {"", "bc"}), "a");
    EXPECT_EQ(VYNDataUtils::removeSubstrings("aabb", {"ab"}), "") << "also what an erasure joins";
}

TEST(DataTexts, HoldLists) {
    const std::pair<const char*, std::vector<int>> lists[] = {
        {"", {}}, {"[]", {}}, {"[ 7 ]", {7}}, {"[1, -2,3]", {1, -2, 3}}, {"1 two 3px 99999999999 4", {1, 3, 4}}};
    for (const auto& [text, values] : lists) EXPECT_EQ(VYNDataUtils::splitStringToArray(text), values) << text;
    EXPECT_THAT(VYNDataUtils::splitStrToTypeVec("[face_beauty, bokeh 2,hdr ]"),
                ElementsAre("face_beauty", "bokeh", "hdr"));
    EXPECT_THAT(VYNDataUtils::splitStrToTypeVec("[]"), IsEmpty());
    EXPECT_EQ(VYNDataUtils::convertArrayToString({}), "[]");
    EXPECT_EQ(VYNDataUtils::convertArrayToString({1, -2}), "[1, -2]");
}

TEST(DataTexts, HoldMatrices) {
    const std::pair<const char*, Matrix> matrices[] = {
        {"", {}}, {"[", {}}, {"[1, 2]", {}}, {"[[1, 2], [3]]", {{1, 2}, {3}}}, {"[[1], [2", {{1}}}, {"[[]]", {{}}}};
    for (const auto& [text, rows] : matrices) EXPECT_EQ(VYNDataUtils::splitStringToMatrix(text), rows) << text;
    EXPECT_EQ(VYNDataUtils::convertMatrixToString({{1, 2}, {3}}), "[[1, 2], [3]]");
    EXPECT_THAT(VYNDataUtils::getColumnData({{1, 2}, {3}, {4, 5}}, 1), ElementsAre(2, 5));
    EXPECT_THAT(VYNDataUtils::getColumnData({{1}, {3, 4}}, 1), IsEmpty());
    EXPECT_THAT(VYNDataUtils::getColumnData({}, 0), IsEmpty());
    EXPECT_THAT(VYNDataUtils::subtractVecs({5, 1, INT_MIN}, {2, 3, 1}), ElementsAre(3, -2, INT_MAX));
    EXPECT_THAT(VYNDataUtils::subtractVecs({1}, {1, 2}), IsEmpty());
}

struct DataParameters : testing::Test {
    DataParameters() {
        standin::logTo([this](int, const char*, const char* text) { lines.push_back(text); });
    }
    ~DataParameters() override { standin::logTo(nullptr); }

    const std::shared_ptr<VYNParamsHolder> params = std::make_shared<VYNParamsHolderImpl>();
    std::vector<std::string> lines;
};

TEST_F(DataParameters, ComeFromFlatLists) {
    EXPECT_FALSE(VYNDataUtils::convertToKeyVal("key", {"a", "b", "c"}, params));
    EXPECT_THAT(params->getParamsMap(), IsEmpty());
    EXPECT_TRUE(VYNDataUtils::convertToKeyVal("key", {}, params));
    EXPECT_TRUE(VYNDataUtils::convertToKeyVal("key", {"value"}, params));
    EXPECT_TRUE(VYNDataUtils::convertToKeyVal("other", {"a", "1", "b", "2"}, params));
    EXPECT_EQ(params->toString(), "a:1, b:2, key:value");
}

TEST_F(DataParameters, AreLoggedInLinesOfSomeLength) {
    const std::string text(20, 'x');
    g_vynCoreLogInfo.mask[VYN_LOG_INFO] = ~uint64_t{0};
    for (int i = 10; i < 60; ++i) params->set(std::to_string(i), text);
    VYNDataUtils::printfParams(params, "tag");
    ASSERT_EQ(lines.size(), 3u);  // 29 characters a pair
    EXPECT_THAT(lines[0], testing::HasSubstr("[tag] [key-val]-50: [10, " + text + " ], [11, "));
    EXPECT_THAT(lines[1], testing::HasSubstr("[tag] [27, "));
    EXPECT_THAT(lines[2], testing::EndsWith("[59, " + text + " ], "));
}

// ---- the application's watermark

struct AppWatermark : testing::Test {
    // Answers as the application's side does it, from the addresses in the request.
    static void answer(int message, const std::vector<callback_data_t>& request, void*, const KV&) {
        EXPECT_EQ(message, 14);
        ASSERT_EQ(request.size(), 1u);
        const KV& params = request[0].params;
        asked = *reinterpret_cast<std::vector<std::string>*>(VYNParamsHolder::get<long>(params, "quick_size_ptr"));
        slogan_info_v watermark;
        watermark.makeupWidth = 1080;
        thread = std::this_thread::get_id();
        (*reinterpret_cast<QuickWatermarkFunc*>(VYNParamsHolder::get<long>(params, "get_quick_watermark_ptr")))(
            watermark);
    }
    AppWatermark() {
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        data.pParamsHolder->set("jni_custom_data_callback_ptr", reinterpret_cast<long>(answer));
    }

    PictralData data;
    static inline std::vector<std::string> asked;
    static inline std::thread::id thread;
};

TEST_F(AppWatermark, ArrivesLater) {
    for (const bool async : {false, true}) {
        std::future<slogan_info_v> future = VYNDataUtils::getWaterMarkFromApp(&data, {"width", "1080"}, async);
        if (!async) {
            EXPECT_THAT(asked, IsEmpty());
        }
        EXPECT_EQ(future.get().makeupWidth, 1080);
        EXPECT_THAT(asked, ElementsAre("width", "1080"));
        EXPECT_EQ(thread != std::this_thread::get_id(), async);
    }
    data.pParamsHolder->remove("jni_custom_data_callback_ptr");
    const slogan_info_v none = VYNDataUtils::getWaterMarkFromApp(&data, {}, true).get();
    EXPECT_EQ(none.makeupWidth, 0);
    EXPECT_EQ(none.sloganInfos.size(), 1u);
}

TEST_F(AppWatermark, IsReleasedWithAllItsBlocks) {
    VYNMemTrace::s_dumpEnable = true;
    const uint64_t before = VYNMemTrace::s_nativeUsingSize;
    const auto block = [] { return std::to_string(reinterpret_cast<long>(VYN_MALLOC(100))); };
    slogan_info_v watermark;
    watermark.sloganInfos[0].sloganAddr = VYN_MALLOC(100);
    watermark.sloganInfos[0].reserveValue = {{"waterwarkbmpobj", block()}, {"watermark_elements", block()}};
    watermark.reserveValue = {{"watermark.device.addr", block()}, {"watermark.director.addr", block()}};
    EXPECT_GT(VYNMemTrace::s_nativeUsingSize, before);
    VYNDataUtils::releaseSloganParam(watermark);
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, before);
    EXPECT_THAT(watermark.sloganInfos, IsEmpty());
    VYNDataUtils::releaseSloganParam(watermark);
}

// ---- conversion of images with a gain map

struct HdrConversion : testing::Test {
    const std::shared_ptr<VYNParamsHolder> params = std::make_shared<VYNParamsHolderImpl>();
    testalgos::Control& algos = testalgos::control();
};

TEST_F(HdrConversion, IsRegisteredWhileItHasUsers) {
    IPUHdrConvertUtil convert(nullptr, nullptr, testalgos::library());
    convert.uninit(params);
    EXPECT_THAT(algos.calls(), IsEmpty());
    for (int round = 0; round < 2; ++round) {
        convert.init(params);
        convert.init(params);
        convert.uninit(params);
        EXPECT_THAT(algos.calls(), ElementsAre("hdrConvert.register"));
        convert.uninit(params);
        EXPECT_THAT(algos.calls(), ElementsAre("hdrConvert.register", "hdrConvert.unregister"));
        algos.forgetCalls();
    }
}

TEST_F(HdrConversion, MayReplaceTheImage) {
    IPUHdrConvertUtil convert(nullptr, nullptr, testalgos::library());
    int first, second;
    const auto process = [&](int result) {
        void* image = &first;
        algos.convertHdr = [&, result](VYNParamsHolder&, void*& converted) {
            converted = &second;
            return result;
        };
        convert.process(params, image);
        return image;
    };
    EXPECT_EQ(process(0), &second);
    params->set("ipu_hdrconvert_type", 1);
    process(-1);
    EXPECT_FALSE(params->contains("output_image_addr"));
    EXPECT_FALSE(params->contains("output_image_update"));
    process(0);
    EXPECT_EQ(params->get<long>("output_image_addr", 0), reinterpret_cast<long>(&second));
    EXPECT_EQ(params->get("output_image_update"), "1");
}

TEST_F(HdrConversion, NeedsTheLibrarysEntries) {
    for (void* library : {static_cast<void*>(nullptr), dlopen(nullptr, RTLD_LAZY)}) {
        IPUHdrConvertUtil convert(nullptr, nullptr, library);
        void* image = this;
        convert.init(params);
        convert.process(params, image);
        convert.uninit(params);
        EXPECT_EQ(image, this);
    }
}

}  // namespace
