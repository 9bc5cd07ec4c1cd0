// The parameter holder: how texts become numbers and back, and what two holders do to each other.

#include <pictral/VYNParamsHolder.h>

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

namespace {

// The tests work through the interface, so the implementation is chosen here alone. The caller
// owns the holder.
std::unique_ptr<VYNParamsHolder> holder(const std::map<std::string, std::string>& params) {
    std::unique_ptr<VYNParamsHolder> made(new VYNParamsHolderImpl);
    for (const auto& [key, value] : params) made->set(key, value);
    return made;
}

TEST(Params, TextsBecomeNumbersOrTheDefault) {
    // A number is read after leading blanks and ends at the first character that does not fit, so
    // " \t-3 frames" gives -3. Fractions are cut off: 2.75 becomes 2. What the type cannot hold
    // gives the default, as -3 does for unsigned and 4294967296 for int.
    const struct {
        const char* text;
        int asInt;  // the defaults: 7, 7, 7, 0.5, true
        unsigned asUnsigned;
        long long asLong;
        // Doubles are read by wider rules than integers: "0x10" is 16 here, but 0 for an integer,
        // which stops at the x. "1e999" is too large and gives the default, while an integer reads
        // the 1 before the e.
        double asDouble;
        // A number counts by its whole part, so 0.75 is false. Of the words only "false" shows an
        // effect here, because the default is true.
        bool asBool;
    } cases[] = {
        {"", 7, 7, 7, 0.5, true},
        {"42", 42, 42, 42, 42, true},
        {"0", 0, 0, 0, 0, false},
        {" \t-3 frames", -3, 7, -3, -3, true},
        {"2.75", 2, 2, 2, 2.75, true},
        {"0.75", 0, 0, 0, 0.75, false},
        {"0x10", 0, 0, 0, 16, false},
        {"true", 7, 7, 7, 0.5, true},
        {"false", 7, 7, 7, 0.5, false},
        {"no", 7, 7, 7, 0.5, true},
        {"-", 7, 7, 7, 0.5, true},
        {"4294967295", 7, 4294967295u, 4294967295, 4294967295.0, true},
        {"4294967296", 7, 7, 4294967296, 4294967296.0, true},
        {"-9223372036854775808", 7, 7, INT64_MIN, -9223372036854775808.0, true},
        {"9223372036854775808", 7, 7, 7, 9223372036854775808.0, true},
        {"1e999", 1, 1, 1, 0.5, true},
        {"nan", 7, 7, 7, 0.5, true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        const auto params = holder({{"key", each.text}});
        // The key occurs twice, and the first one counts: 99 must not come back even if the first
        // text is no number.
        const KV list{{"other", "1"}, {"key", each.text}, {"key", "99"}};
        EXPECT_EQ(params->get<int>("key", 7), each.asInt);
        EXPECT_EQ(params->get<unsigned>("key", 7), each.asUnsigned);
        EXPECT_EQ(params->get<long long>("key", 7), each.asLong);
        EXPECT_EQ(params->get<double>("key", 0.5), each.asDouble);
        EXPECT_EQ(params->get<bool>("key", true), each.asBool);
        EXPECT_EQ(VYNParamsHolder::get<int>(list, "key", 7), each.asInt);
        EXPECT_EQ(VYNParamsHolder::get(list, "key"), each.text);
    }
    EXPECT_EQ(holder({})->get<long>("absent", -5), -5);
    // This is the largest 64-bit number and would not fit a signed one, so unsigned values must
    // not be read by way of long long.
    EXPECT_EQ(holder({{"key", "18446744073709551615"}})->get<unsigned long long>("key", 0), ~0ull);
    EXPECT_EQ(VYNParamsHolder::get<unsigned>({}, "absent"), 0u);
}

TEST(Params, NumbersBecomeTexts) {
    const auto params = holder({});
    params->set("int", -3);
    params->set("address", static_cast<long long>(0x7fffffffffff));
    params->set("float", 1.5f);
    params->set("yes", true);
    // A literal converts to bool more readily than to std::string, so without care it would be
    // stored as 1.
    params->set("literal", "text");
    // The text is ordered by key, not by the order of the calls above.
    EXPECT_EQ(params->toString(), "address:140737488355327, float:1.500000, int:-3, literal:text, yes:1");

    // On a list, set changes the first entry with the key and leaves later ones alone: 1, 2, 3
    // become 9, 2, 3. Unlike a holder, a list does not gain an absent key.
    KV list{{"a", "1"}, {"b", "2"}, {"a", "3"}};
    VYNParamsHolder::set(list, "a", 9L);
    VYNParamsHolder::set(list, "absent", 9L);
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(list[0].value + list[1].value + list[2].value, "929");
}

TEST(Params, ArraysNeedTheSeparatorToBeReadBack) {
    const int values[] = {1, -2, 3};
    using Ints = VYNParamsHolder::Converter<int>;
    EXPECT_EQ(Ints::array2str(values, 3), "[1, -2, 3]");
    EXPECT_EQ(Ints::array2str(values, 0), "[]");
    EXPECT_EQ(Ints::convertArray2String(values, 3), "1,-2,3");
    EXPECT_EQ(Ints::convertArray2String(values, -1), "");

    // Items are read up to a comma with a blank, and reading ends at the first that is no number
    // or when the capacity is reached. "[1, x, 3]" thus gives only 1. Without that separator
    // nothing is read, so even the single item of "[1.5]" is lost, whereas a missing closing
    // bracket does no harm.
    const struct {
        const char* text;
        int capacity;
        std::vector<double> read;
    } cases[] = {
        {"[1, 2.5, 3]", 4, {1, 2.5, 3}},
        {"[1, 2, 3, 4]", 2, {1, 2}},
        {"[1.5]", 3, {}},
        {"[1,2,3]", 3, {}},
        {"[1, x, 3]", 3, {1}},
        {"[1, , 3]", 3, {1}},
        {"[, 2]", 3, {}},
        {"", 3, {}},
        {"[", 3, {}},
        {"[1, 2]", 0, {}},
        {"[1, 2]", -1, {}},
        {"[1, 2, ", 4, {1, 2}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        // The array is filled with a mark first, so that a write past the items counted as read is
        // noticed.
        double out[4] = {-7, -7, -7, -7};
        ASSERT_EQ(holder({{"list", each.text}})->getArray("list", out, each.capacity), int(each.read.size()));
        for (size_t i = 0; i < 4; ++i) EXPECT_EQ(out[i], i < each.read.size() ? each.read[i] : -7);
    }
    const auto params = holder({});
    const float floats[] = {0.25f, 8};
    float back[2];
    params->setArray("floats", floats, 2);
    ASSERT_EQ(params->getArray("floats", back, 2), 2);
    // Both values and their sum are exact in binary, so they can be compared without a tolerance.
    EXPECT_EQ(back[0] + back[1], 8.25f);
}

TEST(Params, HoldersTakeFromEachOther) {
    const auto one = holder({{"a", "1"}, {"b", "1"}}), other = holder({{"b", "2"}, {"c", "2"}});
    std::unique_ptr<VYNParamsHolder> copy(one->copy());
    EXPECT_TRUE(one->ownsBlocks);
    EXPECT_FALSE(copy->ownsBlocks);

    // The two differ in what happens to a key that both sides have: update takes the other's b, 2,
    // and addNewParams keeps its own, 1. Both take c, which is new.
    one->update(*other);
    copy->addNewParams(*other);
    EXPECT_EQ(one->toString(), "a:1, b:2, c:2");
    EXPECT_EQ(copy->toString(), "a:1, b:1, c:2");
    // A holder may be its own source. Nothing changes then, and the calls must come back.
    one->update(*one);
    one->addNewParams(*one);
    one->remove("b");
    EXPECT_EQ(one->toString(), "a:1, c:2");
    EXPECT_EQ(other->toString(), "b:2, c:2");
    one->clear();
    EXPECT_FALSE(one->contains("a"));
}

// Two threads update in opposite directions. If each held its own holder while waiting for the
// other's, neither would go on and the test would hang.
TEST(Params, HoldersUpdatingEachOtherDoNotBlock) {
    const auto one = holder({{"a", "1"}}), other = holder({{"b", "2"}});
    const auto mix = [](VYNParamsHolder& to, VYNParamsHolder& from) {
        for (int i = 0; i < 2000; ++i) {
            to.update(from);
            // Writing between the updates changes a holder while the other thread may be reading
            // it. Eight keys in turn keep the holders small.
            to.set("process_type" + std::to_string(i % 8), i);
        }
    };
    std::thread thread([&] { mix(*other, *one); });
    mix(*one, *other);
    thread.join();
    // Only the process_type keys are rewritten, so b is still 2 and a still 1 once they have
    // crossed over.
    EXPECT_EQ(one->get("b") + other->get("a"), "21");
}

}  // namespace
