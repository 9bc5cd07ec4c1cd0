// Log, properties, tracer, call stacks and security state of the phone's stand-in.

#include <android/fdsan.h>
#include <android/log.h>
#include <cutils/properties.h>
#include <cutils/trace.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <selinux/selinux.h>
#include <standin.h>
#include <unistd.h>
#include <utils/CallStack.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

namespace {

using testing::ElementsAre;

TEST(Log, WritesWholeLinesAndTellsTheTest) {
    std::vector<std::tuple<int, std::string, std::string>> heard;
    standin::logTo([&](int priority, const char* tag, const char* text) { heard.emplace_back(priority, tag, text); });
    standin::keepLog(0);
    testing::internal::CaptureStderr();
    errno = EBUSY;
    __android_log_print(6, "VYN_CORE", "%s %d", "code", 7);
    EXPECT_EQ(errno, EBUSY);
    __android_log_write(4, "LOGIC", "100%s");
    standin::logTo(nullptr);
    __android_log_write(2, "LOGIC", "unheard");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "E/VYN_CORE: code 7\nI/LOGIC: 100%s\nV/LOGIC: unheard\n");
    EXPECT_THAT(heard, ElementsAre(std::tuple(6, "VYN_CORE", "code 7"), std::tuple(4, "LOGIC", "100%s")));
}

TEST(Log, LinesOfManyThreadsStayWhole) {
    constexpr int kThreads = 8, kLines = 200;
    int heard = 0;
    standin::logTo([&](int, const char*, const char*) { ++heard; });
    standin::keepLog(0);
    testing::internal::CaptureStderr();
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
        threads.emplace_back([] {
            for (int line = 0; line < kLines; ++line) __android_log_print(3, "T", "%s", std::string(40, 'x').c_str());
        });
    }
    for (std::thread& thread : threads) thread.join();
    standin::logTo(nullptr);
    std::string expected;
    for (int i = 0; i < kThreads * kLines; ++i) expected += "D/T: " + std::string(40, 'x') + "\n";
    EXPECT_EQ(testing::internal::GetCapturedStderr(), expected);
    EXPECT_EQ(heard, kThreads * kLines);
}

struct LogsWhenDestroyed {
    ~LogsWhenDestroyed() { __android_log_write(4, "END", "last"); }
};

TEST(LogDeathTest, WorksWhileTheProcessEnds) {
    EXPECT_EXIT(
        {
            static const LogsWhenDestroyed outlivesWhatTheLogMakes;
            standin::logTo([](int, const char*, const char* text) { fprintf(stderr, "heard %s", text); });
            exit(0);
        },
        testing::ExitedWithCode(0), "I/END: last\nheard last");
}

std::pair<int, std::string> get(const char* name, const char* defaultValue) {
    char value[PROPERTY_VALUE_MAX] = "untouched";
    const int length = property_get(name, value, defaultValue);
    return {length, value};
}

TEST(Properties, ComeFromTheTestThenFromThePhonesFile) {
    const standin::Phone phone;
    EXPECT_EQ(get("ro.hardware", "none"), std::pair(4, std::string("none")));
    phone.file("/system/build.prop", "# ro.hardware=no\nro.hardware=qcom\r\n ro.empty =\nkelmar.long=" +
                                         std::string(200, 'l') + "\nkelmar.sum=a=b");
    EXPECT_EQ(get("ro.hardware", "none"), std::pair(4, std::string("qcom")));
    EXPECT_EQ(get("ro.empty", nullptr), std::pair(0, std::string()));
    EXPECT_EQ(get("kelmar.sum", nullptr), std::pair(3, std::string("a=b")));
    EXPECT_EQ(get("kelmar.long", nullptr), std::pair(PROP_VALUE_MAX - 1, std::string(PROP_VALUE_MAX - 1, 'l')));

    standin::property("ro.hardware", "mt6991");
    EXPECT_EQ(get("ro.hardware", "none"), std::pair(6, std::string("mt6991")));
    standin::property("ro.hardware", nullptr);
    EXPECT_EQ(get("ro.hardware", "none"), std::pair(4, std::string("none")));
}

TEST(Trace, IsOnOnlyWhileATestListens) {
    EXPECT_EQ(atrace_get_enabled_tags(), 0u);
    std::vector<std::tuple<char, std::string, int32_t>> heard;
    standin::traceTo([&](char kind, const char* name, int32_t value) { heard.emplace_back(kind, name, value); });
    EXPECT_EQ(atrace_get_enabled_tags(), 0x400u);
    atrace_begin_body("section");
    atrace_end_body();
    atrace_async_begin_body("job", 5);
    atrace_async_end_body("job", 5);
    atrace_int_body("count", -3);
    standin::traceTo(nullptr);
    atrace_begin_body("unheard");
    EXPECT_EQ(atrace_get_enabled_tags(), 0u);
    EXPECT_THAT(heard, ElementsAre(std::tuple('B', "section", 0), std::tuple('E', "", 0), std::tuple('S', "job", 5),
                                   std::tuple('F', "job", 5), std::tuple('C', "count", -3)));
}

TEST(Security, AnswersWhatTheTestSets) {
    EXPECT_EQ(security_getenforce(), 0);
    standin::enforcing(-1);
    EXPECT_EQ(security_getenforce(), -1);
    android_fdsan_set_error_level(ANDROID_FDSAN_ERROR_LEVEL_WARN_ONCE);
    EXPECT_EQ(android_fdsan_set_error_level(ANDROID_FDSAN_ERROR_LEVEL_FATAL), ANDROID_FDSAN_ERROR_LEVEL_WARN_ONCE);
}

std::string logged(const android::CallStack& stack) {
    std::string text;
    standin::logTo([&](int, const char*, const char* line) { text += std::string(line) + "\n"; });
    stack.log("STACK", ANDROID_LOG_ERROR, "> ");
    standin::logTo(nullptr);
    return text;
}

// Tells where it will return to, then stays until the end.
__attribute__((noinline)) void waitForEnd(std::promise<std::pair<pid_t, void*>>& started,
                                          const std::atomic<bool>& end) {
    started.set_value({gettid(), __builtin_return_address(0)});
    while (!end) usleep(1000);
}

TEST(CallStack, ShowsTheCallingThreadAndAnother) {
    android::CallStack stack;
    stack.update();
    EXPECT_THAT(logged(stack), testing::StartsWith("> #00 pc 0x"));

    std::promise<std::pair<pid_t, void*>> started;
    std::atomic<bool> end = false;
    std::thread other([&] {
        waitForEnd(started, end);
        end = false;  // keeps the call from becoming a jump
    });
    const auto [tid, caller] = started.get_future().get();
    char pc[32];
    snprintf(pc, sizeof(pc), " pc %p ", caller);
    for (int round = 0; round < 3; ++round) {
        stack.update(1, tid);
        EXPECT_THAT(logged(stack), testing::HasSubstr(pc));
    }
    end = true;
    other.join();

    stack.update(1, tid);
    EXPECT_EQ(logged(stack), "> no call stack\n");
}

}  // namespace
