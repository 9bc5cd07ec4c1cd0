/*
 * Turns the .def name tables into checks by defining a table's macro just before including it, so
 * that its rows expand on the spot. The first test collects the rows as pairs of number and name,
 * then enters them in two maps, one for each direction, where a repeated key is noticed. The
 * second test expands rows straight into checks and keeps the tag types in a map. The alias rows
 * look their types up there, so the tags must be included before the aliases.
 */
#include <gtest/gtest.h>
#include <pictral/names/Names.h>

#include <map>
#include <string>
#include <vector>

namespace {

struct Entry {
    int number;
    std::string name;
};

}  // namespace

// Names are looked up in both directions, and task files and companions keep them: each must stand for one number.
TEST(NameLists, NumbersAndNamesAreUnique) {
    // The rows are kept in vectors because a map would silently drop the repeats that this test
    // looks for.
    const std::map<std::string, std::vector<Entry>> lists = {
        {"algorithms",
         {
#define ALGO(number, enumerator, name, code) {number, name},
#include <pictral/names/AlgoTypes.def>
         }},
        {"sub-algorithms",
         {
#define SUB_ALGO(number, enumerator, name, code) {number, name},
#include <pictral/names/SubAlgoTypes.def>
         }},
        {"process types",
         {
#define PROCESS_TYPE(number, enumerator, name) {number, name},
#include <pictral/names/ProcessTypes.def>
         }},
        {"capture modes",
         {
// The front camera's modes share the names of the rear camera's.
#define CAPTURE_MODE(number, enumerator, name, parallel) \
    {number, (std::string(#enumerator).starts_with("CAP_MODE_FRONT_") ? "front " : "") + std::string(name)},
#include <pictral/names/CaptureModes.def>
         }},
        {"feature types",
         {
#define FEATURE_TYPE(number, enumerator, code) {number, code},
#include <pictral/names/FeatureTypes.def>
         }},
        {"image roles",
         {
#define IMAGE_ROLE(number, enumerator, name) {number, name},
#include <pictral/names/ImageRoles.def>
         }},
        {"preview pipelines",
         {
#define PREVIEW_PIPELINE(number, enumerator, name) {number, name},
#include <pictral/names/PreviewPipelines.def>
         }},
        {"preview nodes",
         {
#define PREVIEW_NODE(number, enumerator, name, code) {number, name},
#include <pictral/names/PreviewNodes.def>
         }},
    };
    for (const auto& [list, entries] : lists) {
        // The maps are new for each list, so two lists may share a number or a name. Within one
        // list, rows such as {4, "x"} and {4, "y"} fail at the second, as emplace does not insert
        // a key that is already there.
        std::map<int, std::string> byNumber;
        std::map<std::string, int> byName;
        for (const auto& [number, name] : entries) {
            EXPECT_FALSE(name.empty()) << list << " " << number;
            EXPECT_TRUE(byNumber.emplace(number, name).second) << list << " " << number;
            EXPECT_TRUE(byName.emplace(name, number).second) << list << " " << name;
        }
    }
}

TEST(NameLists, VendorTagsAndAliasesAreUnique) {
    // The rows of the tag table name these types. Here they are only compared with each other, so
    // their values need only differ.
    enum { TYPE_BYTE, TYPE_INT32, TYPE_FLOAT, TYPE_INT64 };
    std::map<std::string, int> types;
#define VENDOR_TAG(name, type) EXPECT_TRUE(types.emplace(name, type).second) << name;
#include <pictral/names/VendorTags.def>
    std::map<std::string, std::string> aliases;
// Both directions go into one map, so a name can belong to one pair only, on whichever side it
// stands. The assertion comes before the types are compared because operator[] would add a missing
// name with type 0, and two missing names would then pass as equal.
#define VENDOR_TAG_ALIAS(qualcomm, mediatek)                             \
    EXPECT_TRUE(aliases.emplace(qualcomm, mediatek).second) << qualcomm; \
    EXPECT_TRUE(aliases.emplace(mediatek, qualcomm).second) << mediatek; \
    ASSERT_TRUE(types.contains(qualcomm) && types.contains(mediatek));   \
    EXPECT_EQ(types[qualcomm], types[mediatek]) << "values of another form";
#include <pictral/names/VendorTagAliases.def>
}
