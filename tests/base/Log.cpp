#include <pictral/VYNCoreLog.h>

#include "base/VYNProperties.h"
#include "standin.h"

#include <gtest/gtest.h>

#include <string>
#include <tuple>
#include <vector>

namespace {

using Line = std::tuple<int, std::string, std::string>;

struct Log : testing::Test {
    std::vector<Line> lines;
    standin::Phone phone;

    Log() {
        standin::logTo(
            [this](int priority, const char* tag, const char* text) { lines.emplace_back(priority, tag, text); });
    }
    // The sink writes to lines through this, so it has to go before the members are destroyed.
    ~Log() override { standin::logTo(nullptr); }
};

TEST_F(Log, GatesByModuleAndNamesThePlace) {
    int evaluated = 0;
    // One bit per module: here just ALGO_DNG may log at debug level. The arguments of a suppressed
    // message must not be evaluated, which the counter shows.
    g_vynCoreLogInfo.mask[VYN_LOG_DEBUG] = 1ull << vynlog::ALGO_DNG;
    VYN_LOGD(LOGIC, "%d", ++evaluated);
    VYN_LOGI(LOGIC, "%d", ++evaluated);
    EXPECT_EQ(evaluated, 0);
    EXPECT_TRUE(lines.empty());

    // The messages carry their line numbers, so this line must stay directly above the first call
    // and the calls must stay on consecutive lines.
    const int line = __LINE__ + 1;
    VYN_LOGD(ALGO_DNG, "a %s", "b");
    VYN_LOG_ALWAYS(INFO, LOGIC, "always");
    VYN_LOG_ALWAYS(VERBOSE, LOGIC, "fine");
    VYN_LOG_AS(WARN, BLOCK, "other", "named");
    VYN_LOG_PLATFORM(4, "BINC", "%d%%", 5);
    const auto at = [&](int offset) { return "Log.cpp: " + std::to_string(line + offset) + "  "; };
    EXPECT_EQ(lines, (std::vector<Line>{
                         {3, "VYN_CORE", "[DEBUG][ ALGO_DNG ] " + at(0) + "TestBody()  a b"},
                         {4, "VYN_CORE", "[INFO][ LOGIC ] " + at(1) + "TestBody()  always"},
                         {3, "VYN_CORE", "[VERBOSE][ LOGIC ] " + at(2) + "TestBody()  fine"},
                         {5, "VYN_CORE", "[WARN][ BLOCK ] " + at(3) + "other()  named"},
                         {4, "BINC", "5%"},
                     }));

    lines.clear();
    // A level outside the known ones comes out with priority 6, and the text is cut to 1023
    // characters.
    VYNCoreLog::logPrint(17, "%s", std::string(5000, 'x').c_str());
    EXPECT_EQ(lines, (std::vector<Line>{{6, "VYN_CORE", std::string(1023, 'x')}}));
    g_vynCoreLogInfo.output = 0;
    VYNCoreLog::logPrint(VYN_LOG_ERROR, "silent");
    EXPECT_EQ(lines.size(), 1u);
}

TEST_F(Log, LaterSourcesOfTheMasksWin) {
    const auto masks = [] {
        std::vector<uint64_t> values;
        for (const auto& mask : g_vynCoreLogInfo.mask) values.push_back(mask);
        return values;
    };
    // All bits but the highest. The file below asks for all 64 bits and gets this value, too.
    constexpr uint64_t kAll = 0x7FFFFFFFFFFFFFFF;
    VYNCoreLog::initLogInfo();
    EXPECT_EQ(masks(), (std::vector<uint64_t>{kAll, kAll, 0, 0, 0}));
    EXPECT_FALSE(isInfoLogEnable());

    // Masks may be decimal or hexadecimal, and "none" counts as 0. The unknown key and the line
    // without an equals sign do not stop the later trace=1 from being read.
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_log",
               "errorMask=0xFFFFFFFFFFFFFFFF\nwarningMask=12\ninfoMask=3\ndebugMask=none\nverboseMask=0x10 \n"
               "colour=7\nno value\ntrace=1");
    // The property beats the file, so infoMask ends as 0x30 and not as 3. It does so even in the
    // enforcing state, in which debug properties are hidden.
    standin::property("persist.camera.vyn.core.infoMask", "0x30");
    standin::property("persist.camera.vyn.core.warningMask", "12 modules");
    standin::enforcing(1);
    initPropertyInfo();
    VYNCoreLog::initLogInfo();
    EXPECT_EQ(masks(), (std::vector<uint64_t>{kAll, 12, 0x30, 0, 0x10}));
    EXPECT_EQ(g_vynCoreLogInfo.output, 1);
    EXPECT_EQ(g_vynCoreLogInfo.trace, 1);
    EXPECT_TRUE(isInfoLogEnable());
}

TEST_F(Log, TraceSectionsCloseWhatTheyOpened) {
    std::vector<std::string> trace;
    standin::traceTo([&](char kind, const char* name, int32_t value) {
        trace.push_back(kind + std::string(name) + ":" + std::to_string(value));
    });
    { VYN_TRACE("off"); }
    g_vynCoreLogInfo.trace = 1;
    {
        VYN_TRACE("%s", std::string(100, 'x').c_str());
        // The trace takes 32 bits of the number, so 0x700000005 is recorded as 5.
        VYN_TRACE_ASYNC_BEGIN("frame", 0x700000005);
        VYN_TRACE_ASYNC_END("frame", 0x700000005);
        VYN_TRACE_COUNTER("jobs", 3);
        // Switched off while the section is open. Its end must be recorded all the same, or the
        // begin would stay without a partner.
        g_vynCoreLogInfo.trace = 0;
    }
    standin::traceTo(nullptr);
    EXPECT_EQ(trace,
              (std::vector<std::string>{"B" + std::string(63, 'x') + ":0", "Sframe:5", "Fframe:5", "Cjobs:3", "E:0"}));
}

TEST(Properties, DebugOnesAreHiddenWhereTheSystemEnforcesItsPolicy) {
    standin::property("vendor.test.number", "12px");
    standin::property("vendor.test.text", "on");
    std::string value = "before";
    EXPECT_TRUE(vynGetDebugProp("vendor.test.text", value));
    EXPECT_EQ(value, "on");
    EXPECT_FALSE(vynGetDebugProp("vendor.test.unset", value));
    EXPECT_EQ(value, "on");
    // Leading digits count, so "12px" is 12, and a text without any gives 0. The fallback is used
    // only for a property that is not set.
    EXPECT_EQ(vynGetDebugPropInt("vendor.test.number", 5), 12);
    EXPECT_EQ(vynGetDebugPropInt("vendor.test.text", 5), 0);
    EXPECT_EQ(vynGetDebugPropInt("vendor.test.unset", 5), 5);

    // Just state 0 shows debug properties; -1 hides them as 1 does. With 0 at the end, they are
    // visible again when the test is over.
    for (const int state : {1, -1, 0}) {
        standin::enforcing(state);
        initPropertyInfo();
        EXPECT_EQ(vynGetDebugPropInt("vendor.test.number", 5), state == 0 ? 12 : 5) << state;
        EXPECT_EQ(vynGetProp("vendor.test.text"), "on");
    }
}

}  // namespace
