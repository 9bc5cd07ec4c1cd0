// Creation, initialisation and teardown, with and without a preview side.

#include "client/CaptureClient.h"
#include "client/EndGoverner.h"
#include "client/NotingManager.h"
#include "fixtures/TestAlgos.h"
#include "standin.h"

#include "debug/VYNSimulation.h"

#include <cstdlib>
#include <cstring>
#include <future>
#include <thread>

#include <unistd.h>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Takes the exported create, init, deinit and destroy calls through different orders and checks
// what remains in g_manager or what a noting manager heard. The Create tests work with the
// library's own manager, while the Initialisation tests put a NotingManager in its place and let a
// second thread send the preview side's notices. Preview configurations are checked through the
// text that configured() makes of them. g_manager and g_pGoverner belong to the whole process, so
// a test has to clear them for the next one.
TEST(Create, TakesTheFirstOfItsTwoKeys) {
    const standin::Phone phone;
    phone.library("/odm/lib64/libquillalgos.so", testalgos::kFile);
    const struct {
        // Whichever of vyn_caller and key_vyn_version comes first settles the matter: after a
        // leading vyn_caller the version key is ignored and "former" stays. Unrelated keys are
        // skipped, and the value is taken as it is, with its trailing blank.
        KV params;
        const char* version;
        // With VYNVersion6 the manager outlives camVynDestroyWrapper(), which is why endGoverner()
        // has to follow.
        bool defers = false;
    } cases[] = {
        {{}, "former"},
        {{{"key_vyn_version", "VYNVersion5 "}}, "VYNVersion5 "},
        {{{"vyn_caller", "vistrel"}, {"key_vyn_version", "VYNVersion5"}}, "former"},
        {{{"key_vyn_version", "VYNVersion5"}, {"vyn_caller", "camera_service"}}, "VYNVersion5"},
        {{{"other", ""}, {"key_vyn_version", "VYNVersion6"}}, "VYNVersion6", true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(textOf(each.params));
        // Set anew for each case, so that a version left by the case before can't pass for an
        // untouched one.
        VYNSimulation::m_VYNVersion = "former";
        EXPECT_EQ(camVynCreate(nullptr, nullptr, nullptr, 0, each.params), 0);
        EXPECT_NE(g_manager, nullptr);
        EXPECT_EQ(VYNSimulation::m_VYNVersion, each.version);

        VYNManagerBase* const first = g_manager;
        // A second create succeeds but keeps the existing manager and doesn't replace it.
        EXPECT_EQ(camVynCreate(nullptr, nullptr, nullptr, 0, {{"key_vyn_version", "VYNVersion3"}}), 0);
        EXPECT_EQ(g_manager, first);
        EXPECT_EQ(camVynDestroyWrapper(nullptr), 0);
        EXPECT_EQ(g_manager != nullptr, each.defers) << "stored captures are processed later";
        endGoverner();
    }
}

// The library's threads read it, and a change would move it under them.
TEST(Create, ChangesTheEnvironmentBeforeThereAreThreads) {
    const standin::Phone phone;
    phone.library("/odm/lib64/libquillalgos.so", testalgos::kFile);
    camVynCreate(nullptr, nullptr, nullptr, 0, {{"key_vyn_version", "VYNVersion5"}});
    for (const char* variable : {"LD_LIBRARY_PATH", "ADSP_LIBRARY_PATH"}) {
        const char* const value = getenv(variable);
        EXPECT_TRUE(value && strstr(value, "/odm/lib")) << variable;
    }
    camVynDestroy();
}

// What runs then goes on until the process is gone, and uses the library's objects.
class ExitDeathTest : public CaptureClient {
protected:
    [[noreturn]] void exitDuringACapture() {
        // atexit() takes a plain function pointer, so the lambda can't capture this and reaches
        // the fixture through a static.
        static ExitDeathTest* self = this;
        // Exit handlers run in reverse order of registration. Registered before create(), this one
        // runs after those that the library adds later, waits for the capture's result and makes
        // its message the exit status.
        atexit([] { _exit(self->result().message); });  // after all that the library leaves to its end
        create("VYNVersion6");
        init();
        take(1, 4);
        // The 1 shows up as the status only if the handler above doesn't get to _exit(), and then
        // the test fails.
        exit(1);
    }
};
TEST_F(ExitDeathTest, LeavesCapturesWhatTheyNeed) {
    // In this style googletest starts the test program again for the child, so the child doesn't
    // inherit a half-copied set of threads.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_EXIT(exitDuringACapture(), testing::ExitedWithCode(PICTURE), "");
}

class Initialisation : public NotingClient {
protected:
    static int init(const char* module) {
        KV answer;
        ANativeWindow* window = nullptr;
        return camVynWrapperInit({{"vyn_module", module}}, {}, {}, &window, answer);
    }
    static KV notice(const char* pipeline, InitParamters* saved) {
        // The address travels as decimal text, because KV holds strings.
        return {{"pipeline_name", pipeline}, {"init_parameters", std::to_string(reinterpret_cast<intptr_t>(saved))}};
    }
};

TEST_F(Initialisation, ConcernsTheSidesThatItsModuleNames) {
    EXPECT_EQ(init("2"), 0);
    EXPECT_EQ(camVynWrapperDeinit(nullptr, {{"vyn_module", "2"}}), 0);
    EXPECT_THAT(takeCalls(), ElementsAre("manager init", "manager deinit"));
    // Modules 1 and 3 fail with -1, and the manager isn't called for them either: the empty list
    // at the end covers this loop as well as the next.
    for (const char* withPreview : {"1", "3"}) EXPECT_EQ(init(withPreview), -1);
    for (const char* nothing : {"0", "4", "no number"}) {
        EXPECT_EQ(init(nothing), 0);
        EXPECT_EQ(camVynWrapperDeinit(nullptr, {{"vyn_module", nothing}}), 0);
    }
    EXPECT_THAT(takeCalls(), IsEmpty());
}

TEST_F(Initialisation, OfTheCaptureSideFollowsThePreviewSidesNotice) {
    InitParamters* const saved = SavedInits::add({}, {}, nullptr);
    custom_notify_callback(0, notice("pipeline_video", saved));
    // None of these three notices may start the capture side: one names another pipeline, one
    // carries an address that SavedInits didn't hand out, and one has no address at all.
    custom_notify_callback(0, notice("pipeline_preview", saved + 1));
    custom_notify_callback(0, {{"pipeline_name", "pipeline_preview"}});
    EXPECT_THAT(takeCalls(), IsEmpty());

    // The end of the capture side waits for its beginning.
    std::thread preview([&] {
        // Gives camVynDeinit() time to be waiting already when the right notice arrives.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        custom_notify_callback(0, notice("pipeline_preview", saved));
    });
    EXPECT_EQ(camVynDeinit(nullptr, {}), 0);
    preview.join();
    EXPECT_THAT(takeCalls(), ElementsAre("manager init", "manager deinit"));
    custom_notify_callback(0, notice("pipeline_preview", saved));
    EXPECT_THAT(takeCalls(), IsEmpty()) << "one notice, one initialisation";
}

TEST_F(Initialisation, IsNotMadeUpForAfterItsEnd) {
    InitParamters* const saved = SavedInits::add({}, {}, nullptr);
    EXPECT_EQ(camVynDeinit(nullptr, {}), 0);  // gives up waiting
    // The notice comes after the end, so the saved initialisation must not be carried out any
    // more: the manager hears of the deinit alone.
    custom_notify_callback(0, notice("pipeline_preview", saved));
    EXPECT_THAT(takeCalls(), ElementsAre("manager deinit"));
    EXPECT_EQ(manager.getInitSent(), 0);
}

// The preview side doesn't know that the client closes the capture side.
TEST_F(Initialisation, EndsBeforeTheManagerGoes) {
    struct SlowManager : NotingManager {
        using NotingManager::NotingManager;
        // Notes the deletion in the fixture's list, which outlives this manager.
        ~SlowManager() override { calls.push_back("gone"); }
        void init(const init_info& info) override {
            begun.set_value();
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            NotingManager::init(info);
        }
        std::promise<void> begun;
    };
    auto* const slow = VYN_NEW(SlowManager, calls);
    // Takes the place of the fixture's manager. It has to come from VYN_NEW, since camVynDestroy()
    // deletes it.
    g_manager = slow;
    std::future<void> begun = slow->begun.get_future();
    std::thread preview(
        [&] { custom_notify_callback(0, notice("pipeline_preview", SavedInits::add({}, {}, nullptr))); });
    // Makes sure that init() is under way before the destruction starts. If camVynDestroy() didn't
    // wait for it, "gone" would be noted during the 50 ms sleep, before "manager init".
    begun.wait();
    camVynDestroy();
    preview.join();
    EXPECT_THAT(takeCalls(), ElementsAre("manager init", "gone"));
}

// The parts of a configuration, one line for each enabled pipeline.
std::string configured(const KV& params) {
    VYNPipelineConfig config;
    EXPECT_EQ(parsePreviewConfigure(params, config), 0);
    std::string text;
    for (int i = 0; i < 4; ++i) {
        // The index is the component's fixed place in the configuration, not its number in the
        // parameters: "video" is number 0 there and lands in place 1, "capture" is number 1 and
        // lands in place 3.
        const VYNComponent& component = config.components[i];
        if (!component.enable) continue;
        text += std::to_string(i) + ": " + std::to_string(component.masterWidth) + "x" +
                std::to_string(component.masterHeight) + " " + component.mPipelineToCopyFrom;
        for (const std::string& node : component.algoNodes) text += " " + node;
        text += "\n";
    }
    return text;
}

TEST(PreviewConfiguration, IsReadByComponent) {
    const std::string prefix = "previewcfg_component_";
    // Component 1 has no masterheight, which reads as 0, and masterwidth21 must not be taken for a
    // width of component 1 or 2. Its two algolist1 entries add up to a, b, c, and the disable list
    // then removes b. No pipeline to copy from is given, hence the two blanks in "4000x0  a c".
    const KV two{{"previewcfg_num_component", "2"},
                 {prefix + "componentname0", "video"},
                 {prefix + "componentname1", "capture"},
                 {prefix + "enable0", "true"},
                 {prefix + "enable1", "true"},
                 {prefix + "masterwidth0", "1920"},
                 {prefix + "masterheight0", "1080"},
                 {prefix + "masterwidth1", "4000"},
                 {prefix + "masterwidth21", "7"},
                 {prefix + "pipeline_copyfrom0", "pipeline_default"},
                 {prefix + "algolist1", "a, b"},
                 {prefix + "algolist1", "c"},
                 {"preview_process_disable_algo_list", "b"}};
    const auto with = [&](const std::string& key, const char* value) {
        KV params = two;
        for (auto& param : params)
            if (param.key == key) param.value = value;
        return params;
    };
    EXPECT_EQ(configured(two), "1: 1920x1080 pipeline_default\n3: 4000x0  a c\n");
    // An unknown component name drops that component and leaves the other one alone.
    EXPECT_EQ(configured(with(prefix + "componentname0", "front")), "3: 4000x0  a c\n");
    // Only the exact spelling "true" is seen to enable a component here; "True" leaves it off.
    EXPECT_EQ(configured(with(prefix + "enable1", "True")), "1: 1920x1080 pipeline_default\n");
    // An absurd count must neither run past the four places nor change the outcome.
    EXPECT_EQ(configured(with("previewcfg_num_component", "2000000000")), configured(two));
    for (const char* none : {"0", "-1", "two"}) EXPECT_EQ(configured(with("previewcfg_num_component", none)), "");
}

}  // namespace
