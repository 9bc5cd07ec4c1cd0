/*
 * Checks helpers that split, filter and convert text, and queries about the platform. The text
 * helpers are called with tables of inputs and expected results. The queries read properties and
 * system files, so each test sets those first and then asks, in an order where a single change
 * flips the answer.
 */
#include "base/VYNText.h"

#include "base/VYNPlatform.h"
#include "base/VYNUtils.h"
#include "standin.h"

#include <gtest/gtest.h>

namespace {

using Names = std::vector<std::string>;

// Pieces are trimmed at their ends only, and one that becomes empty still counts, except behind
// the last delimiter: ",a" gives two pieces, "a," just one. Without a delimiter the whole text is
// one piece.
TEST(Text, SplitsAtDelimiters) {
    const struct {
        std::string text, delimiter;
        Names pieces;
    } cases[] = {
        {"", ",", {}},
        {"a", ",", {"a"}},
        {",a", ",", {"", "a"}},
        {"a,", ",", {"a"}},
        {"a,,b", ",", {"a", "", "b"}},
        {" a b\t, \r\n,c\n", ",", {"a b", "", "c"}},
        {"a::b:c::", "::", {"a", "b:c"}},
        {" a,b ", "", {"a,b"}},
    };
    for (const auto& c : cases) {
        // The entry that is already there shows that pieces are appended.
        Names out{"kept"};
        splitString(c.text, out, c.delimiter);
        Names expected{"kept"};
        expected.insert(expected.end(), c.pieces.begin(), c.pieces.end());
        EXPECT_EQ(out, expected) << '"' << c.text << '"';
    }
}

// Whole names are compared, so "ab" leaves "a" alone, and duplicates go together. A list that
// loses its last name gets "null" instead, but one that was empty before stays empty.
TEST(Text, AbandonsNamesOfAList) {
    const struct {
        std::string list;
        Names names, left;
    } cases[] = {
        {"", {"a"}, {"a"}},   {"b, c", {"a", "b", "c", "b"}, {"a"}}, {"a,b", {"a", "b"}, {"null"}}, {"a", {}, {}},
        {"ab", {"a"}, {"a"}},
    };
    for (const auto& c : cases) {
        Names names = c.names;
        vectorAbandon(c.list, names);
        EXPECT_EQ(names, c.left) << '"' << c.list << '"';
    }
}

TEST(Text, ReadsNumbersOfListsAndReplies) {
    // An entry must be a number as a whole: "4y" and the one that overflows are dropped, not cut
    // or clamped.
    EXPECT_EQ(convertString2Set("3, -1,,x,4y,3,99999999999999999999"), (std::set<int64_t>{-1, 3}));
    EXPECT_EQ(convertVector2String({"a", "", "b"}), "a,,b");

    std::vector<params_key_value_t> params{{"w", "12px"}, {"w", "13"}};
    map2Vec({{"t", "text"}, {"a", ""}}, params);
    ASSERT_EQ(params.size(), 4u);
    EXPECT_EQ(params[2].key + params[3].key, "at");
    // The first of two equal keys counts, and digits are read up to the "p". Text without digits
    // gives 0; the default is only for a missing key.
    EXPECT_EQ(getValue(params, "w", 5), 12);
    EXPECT_EQ(getValue(params, "t", 5), 0);
    EXPECT_EQ(getValue(params, "h", 5), 5);

    const std::map<std::string, Names> reply{{"one", {"1", "2"}}, {"none", {}}};
    EXPECT_EQ(firstValue(reply, "one"), "1");
    EXPECT_EQ(firstValue(reply, "none"), "");
    EXPECT_EQ(firstValue(reply, "missing"), "");

    EXPECT_EQ(saturate<int32_t>(3e9), INT32_MAX);
    EXPECT_EQ(saturate<uint8_t>(-0.5), 0);
    EXPECT_EQ(saturate<int32_t>(NAN), 0);
    EXPECT_EQ(divOrZero(7, 0), 0);
    // The true quotient, 2147483648, doesn't fit into 32 bits.
    EXPECT_EQ(divOrZero(INT32_MIN, -1), INT32_MIN);
    EXPECT_EQ(fileNamePart("../a/b"), ".._a_b");
}

TEST(Text, AddressesThatThePhoneMarksAreReadBack) {
    // The second address has its top bit set and is negative as int64_t; the cast back to unsigned
    // restores it.
    for (const uint64_t address : {0x7fff'1234'5678ull, 0xb400'0071'2345'6780ull}) {
        const std::string text = addressText(reinterpret_cast<void*>(address));
        EXPECT_EQ(static_cast<uint64_t>(parseNumber<int64_t>(text, 0)), address);
    }
}

TEST(Platform, AnswersFromPropertiesAndSystemFiles) {
    const standin::Phone phone;
    phone.file("/proc/meminfo", "MemTotal:   16000000 kB\nMemAvailable:    7654321 kB\n");
    EXPECT_EQ(getSystemMemInfo("MemAvailable"), 7654321);
    // A name must match in full, although both entries begin with "Mem".
    EXPECT_EQ(getSystemMemInfo("Mem"), 0);

    using namespace std::string_view_literals;
    // The view literal keeps the text behind the first zero byte, where a plain literal would end.
    phone.file("/proc/self/cmdline", "com.kelmar.camera\0--argument\0"sv);
    EXPECT_TRUE(VYNUtils::isSystemCamera());

    standin::property("ro.hardware", "qcom");
    EXPECT_TRUE(isQcomPlatform());
    EXPECT_FALSE(isMTKPlatform());

    standin::property("ro.build.mass_production", "true");
    standin::property("ro.build.version.release_id", "X_11");
    EXPECT_FALSE(isMpVersion());
    standin::property("ro.build.confidential", "false");
    EXPECT_TRUE(isMpVersion());
    standin::property("ro.build.version.release_id", "X_11_PRE2");
    EXPECT_FALSE(isMpVersion());
}

}  // namespace
