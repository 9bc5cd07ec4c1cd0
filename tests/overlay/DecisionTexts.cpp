// The texts that make a preview decision visible in the application.

#include "overlay/VYNDrawAlgoText.h"

#include <pictral/VYNAlgoVisual.h>
#include <pictral/VYNParamsHolder.h>

#include "base/VYNText.h"

#include <system/camera_metadata.h>

#include <gtest/gtest.h>

#include <map>

using namespace android;

namespace {

// Pairs the two parallel semicolon lists by position. A difference in length is reported but
// doesn't end the test, so the loop stops at the shorter list and can't read past either. A
// repeated key keeps its last value, hence the size of the map is the number of distinct keys.
std::map<std::string, std::string> fieldsOf(const decisionResult_info_t& result) {
    std::vector<std::string> keys, values;
    splitString(VYNParamsHolder::get(result.resultVector, "algo_visualization_key"), keys, ";");
    splitString(VYNParamsHolder::get(result.resultVector, "algo_visualization_value"), values, ";");
    EXPECT_EQ(keys.size(), values.size());
    std::map<std::string, std::string> fields;
    for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i) fields[keys[i]] = values[i];
    return fields;
}

TEST(DecisionTexts, SayWhatWasDecidedAndWhatTheFrameLookedLike) {
    camera_metadata* const frame = allocate_camera_metadata(8, 128);
    // The boost is a percentage, so the ISO shown is 100 * 150 / 100 = 150.
    const int32_t sensitivity = 100, boost = 150;
    const int64_t exposure = 20'000'000;
    add_camera_metadata_entry(frame, ANDROID_SENSOR_SENSITIVITY, &sensitivity, 1);
    add_camera_metadata_entry(frame, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, &boost, 1);
    add_camera_metadata_entry(frame, ANDROID_SENSOR_EXPOSURE_TIME, &exposure, 1);
    VYNVendorTagMap tags;
    decisionInput_info_t input;
    input.logicalCameraId = 2;
    decisionResult_info_t result;
    result.mMultiFrameCount = 8;
    result.mVynAlgoFlag = {"vyn_algo_mfll", "vyn_algo_lpnr"};
    // Both times go under one name, and the later one replaces the earlier: the text below says
    // 7ms, neither 5 nor 12.
    VYNAlgoVisual::setPreviewAlgoTime("preview_sat", 5);
    VYNAlgoVisual::setPreviewAlgoTime("preview_sat", 7);
    VYNAlgoVisual::setRefFrameInfo(3, 4);
    VYNAlgoVisual::addDecisionKey(result, frame, tags, input, 0);

    auto fields = fieldsOf(result);
    // The count has to come before the lookups, because operator[] adds a missing key to the map.
    EXPECT_EQ(fields.size(), 25u);
    EXPECT_EQ(fields["CameraID"], "2");
    EXPECT_EQ(fields["ISO"], "150");
    EXPECT_EQ(fields["FwkDrcISO"], "-150");  // the gain isn't known
    EXPECT_EQ(fields["Shutter"], "20000000");
    EXPECT_EQ(fields["FrameCount"], "8");
    EXPECT_EQ(fields["RefFrame"], "3, PSL_REF_EV0");
    EXPECT_EQ(fields["CapAlgoList"], VYNDrawAlgoText::capAlgoToShortString("vyn_algo_mfll") + "," +
                                         VYNDrawAlgoText::capAlgoToShortString("vyn_algo_lpnr"));
    EXPECT_EQ(fields["PreAlgoList"], VYNDrawAlgoText::preAlgoToShortString("preview_sat") + ":7ms");

    // These texts are kept outside any result, so they're handed over before the call that writes
    // them into one.
    KV extension{{"Own", "1"}};
    VYNAlgoVisual::fillExtensionVector(extension);
    decisionResult_info_t none;
    // Without frame metadata the ISO falls back to "0". The preview times were used up by the
    // decision above, so this list is "none".
    VYNAlgoVisual::addNotDecisionKey(none, nullptr, tags);
    fields = fieldsOf(none);
    EXPECT_EQ(fields["ISO"], "0");
    EXPECT_EQ(fields["FrameCount"], "none");
    EXPECT_EQ(fields["PreAlgoList"], "none") << "shown once";
    EXPECT_EQ(fields["Own"], "1");
    free_camera_metadata(frame);
}

}  // namespace
