/*
 * Checks the lookups between enum values and their names, in both directions where there are two.
 * Input that is not known gives a fallback rather than a failure, and the fallback depends on the
 * function: an empty text, "error", zero, or a name made from the number. Capture modes also
 * depend on the camera that asks, and the list of dump names on the number passed with it.
 */
#include "model/Names.h"
#include "debug/DumpAlgoList.h"
#include "model/VYNBufferManager.h"
#include "preview/PreviewNames.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

TEST(Names, AreFoundInBothDirections) {
    // Numbers are compared as text, so that one table can hold both directions and values of
    // different enums.
    const auto text = [](auto value) { return std::to_string(static_cast<int>(value)); };
    // The form of a name matters: "vyn_algo_hdr" gives 4, but "hdr" without its prefix gives 0.
    // Sub-algorithms are found by either form, yet the two can mean different numbers:
    // "vyn_subalgo_deflare" is 2117 and "DEFLARE" is 1096.
    const struct {
        std::string got, expected;
    } cases[] = {
        {algoTypeToString(ALGO_TYPE_HYBRIDRAW), "vyn_algo_hybridraw"},
        {algoTypeToString(ALGO_TYPE_PRE_RAW2YUV), "vyn_algo_none"},
        {text(algoStringToType("vyn_algo_hdr")), "4"},
        {text(algoStringToType("hdr")), "0"},
        {text(algoStrToEnum("vyn_algo_deflare")), "90"},
        {subAlgoType2String(SUB_ALGO_STEP_ROTATEMIRROR), "ROTATEMIRROR"},
        {subAlgoType2String(SubAlgoType(999)), ""},
        {text(subAlgoName2Type("vyn_subalgo_deflare")), "2117"},
        {text(subAlgoName2Type("DEFLARE")), "1096"},
        {text(subAlgoName2Type("vyn_algo_deflare")), "0"},
        {processType2String(PROCESS_TYPE_R2Y_SEGMENT), "r2y_segment"},
        {processType2String(90), "error"},
        {processType2String(-1), "error"},
        {funcType2String(ALGO_FUNC_PRE_PROCESS), "PRE_PROCESS"},
        {dataType2String(DATA_TYPE_TUNNING), "TUNNING"},
        {dataType2String(DataType(5)), "INVAILD"},
        {dataType2String(DataType(-1)), "INVAILD"},
        {text(nodeNameToIdx("preview_sat")), "1"},
        {text(nodeNameToIdx("preview_unknown")), "0"},
        {pipelineIdxToString(2), "pipeline_asd"},
        {pipelineIdxToString(-1), "pipeline_default"},
        {text(pipelineStringToIdx("pipeline_capture")), "3"},
        {text(pipelineStringToIdx("")), "4"},
        {getRoleStr(IMAGE_ROLE_AI_DEPTH), "AIDepth"},
        {getRoleStr(5), "Role5"},
        {generateBufName(4000, 3000, 35, "Main"), "Main_4000x3000_35"},
    };
    for (const auto& [got, expected] : cases) EXPECT_EQ(got, expected);

    // Five items become three types. "null" and the item between the two commas are dropped, while
    // "vyn_algo_none" is a name of its own and stays in the list as ALGO_TYPE_NONE.
    const std::vector<AlgoType> types = {ALGO_TYPE_HDR, ALGO_TYPE_NONE, ALGO_TYPE_BOKEH};
    EXPECT_EQ(algoListStringToAlgoTypeVec("vyn_algo_hdr, null,vyn_algo_none,,vyn_algo_bokeh"), types);
}

// The front camera's modes go by the rear camera's names; a stored capture reads its mode back from the name.
TEST(Names, OfCaptureModesDependOnTheCamera) {
    // The second argument is 0 for the rear camera and 1 for the front: "portrait" gives 2 or 3.
    // Modes without a front version give the same number for both. An unknown name gives 0 even
    // for the front camera, whose "common" would be 1.
    const struct {
        const char* name;
        int rear, front;
    } cases[] = {{"common", 0, 1},   {"portrait", 2, 3},         {"night", 4, 5}, {"professional", 7, 7},
                 {"panorama", 6, 6}, {"professionalFull", 7, 7}, {"", 0, 0},      {"no such mode", 0, 0},
                 {"strata", 29, 29}, {"street_parallel", 35, 35}};
    for (const auto& [name, rear, front] : cases) {
        EXPECT_EQ(getVYNCapMode(name, 0), rear) << name;
        EXPECT_EQ(getVYNCapMode(name, 1), front) << name;
    }
    EXPECT_EQ(getVYNCapModeString(VYNCapMode(3)), "portrait");
    EXPECT_EQ(getVYNCapModeString(VYNCapMode(35)), "street_parallel");
    EXPECT_EQ(getVYNCapModeString(VYNCapMode(36)), "strata_parallel");
    // A number below the range gets the same name as 36 does, so this name does not prove that the
    // mode was valid.
    EXPECT_EQ(getVYNCapModeString(VYNCapMode(-1)), "strata_parallel");
}

TEST(Names, OfDumpsAreStepsOrSubAlgorithms) {
    // The list is added to and not replaced, so the entry already there stays first.
    std::vector<std::string> names = {"kept"};
    getDumpAlgoList(names, 2);
    EXPECT_EQ(names[0], "kept");
    EXPECT_EQ(names[1], "ROTATEMIRROR");
    EXPECT_EQ(std::count(names.begin(), names.end(), "DEFLARE"), 1);
    names.clear();
    getDumpAlgoList(names, 0);
    // This would also hold for an empty list. The count below it shows that there are names at
    // all, and that this one is not repeated.
    EXPECT_TRUE(std::all_of(names.begin(), names.end(), [](const auto& n) { return n.starts_with("vyn_subalgo_"); }));
    EXPECT_EQ(std::count(names.begin(), names.end(), "vyn_subalgo_deflare"), 1);
}
