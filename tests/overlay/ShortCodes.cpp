/*
 * Checks the short labels that the overlay prints for algorithm names, numeric modes and
 * processing steps. Each test runs a table of inputs with their expected texts through static
 * functions, so no case depends on another or on their order. Whatever has no label must come out
 * as "Unknow" rather than fail.
 */
#include "overlay/VYNDrawAlgoText.h"

#include <gtest/gtest.h>

#include <string>

TEST(ShortCodes, StandForNodesAlgorithmsAndModes) {
    using Text = VYNDrawAlgoText;
    // The numbers probe both the ends and the gaps: 45 is the last scene mode and 46 is past it,
    // while bracket mode 24 is unknown although 32 has a label.
    const struct {
        std::string got, expected;
    } cases[] = {
        {Text::preAlgoToShortString("preview_default"), "none"},
        {Text::preAlgoToShortString("video_antibanding"), "VAB"},
        {Text::preAlgoToShortString("video_unknown"), "Unknow"},
        {Text::capAlgoToShortString("vyn_algo_hdr"), "HDR"},
        {Text::capAlgoToShortString("hdr"), "Unknow"},
        {Text::capAlgoToShortString("vyn_algo_mimsy"), "Unknow"},  // has a name, but no code
        {Text::getSceneModeString(45), "MAX"},
        {Text::getSceneModeString(46), "Unknow"},
        {Text::getBracketModeString(-1), "INIT"},
        {Text::getBracketModeString(24), "Unknow"},
        {Text::getBracketModeString(32), "TRP_DRC"},
        {Text::getFeatureTypeString(78), "HRIZM2D_QBC"},
        {Text::getFeatureTypeString(43), "Unknow"},
        {Text::getHDRFeatureString(6), "mdchdr"},
        {Text::getHDRFeatureString(7), "Unknow"},
    };
    for (const auto& [got, expected] : cases) EXPECT_EQ(got, expected);
}

TEST(ShortCodes, OfStepsTellFunctionAndNumber) {
    const struct {
        uint32_t subAlgo, function, number;
        const char* text;
    } cases[] = {{2008, 3, 0, "HDR_P"},
                 {2008, 3, 2, "HDR_P2"},
                 {1064, 2, 0, "THDR_PP"},
                 {2999, 0, 0, "Unknow_I"},
                 {1999, 1, 0, "Unknow_UN"},
                 {2000, 3, 0, "Unknow_P"},
                 {2008, 4, 0xFFFFFFFF, "HDRUnknow-1"}};
    // The function picks the suffix (0 _I, 1 _UN, 2 _PP, 3 _P) even when the algorithm is unknown.
    // A number other than 0 is appended as a signed value, so 0xFFFFFFFF reads -1.
    for (const auto& c : cases) {
        android::pipeline::algolistKeyValueS entry{c.subAlgo, c.function, c.number, 0, {}};
        EXPECT_EQ(VYNDrawAlgoText::procAlgoToShortString(entry, SubAlgoType(c.subAlgo)), c.text);
    }
    for (const char* step : {"HR_P", "THDR_P"}) EXPECT_TRUE(VYNDrawAlgoText::isHighLightAlgo(step));
    // The whole text has to match: a number or a longer suffix after a highlighted step takes the
    // highlight away.
    for (const char* step : {"HR_P2", "HR_PP", "THDR", ""}) EXPECT_FALSE(VYNDrawAlgoText::isHighLightAlgo(step));
}
