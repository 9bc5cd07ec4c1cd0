// Which pipelines come out of a capture's algorithm list, and who waits for whom.

#include <pictral/PipelineConstructor.h>
#include <pictral/PipelineRuler.h>
#include <pictral/ProcPipeline.h>

#include "base/VYNJsonParser.h"

#include "standin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pictral/PictralData.h>
#include <pictral/VYNMemTrace.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace android::pipeline {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Gives the units a function that is not null; the tests link units and read their fields but
// never run them.
int run(PictralData*) { return 0; }

// A unit of the sub-algorithm "vyn_subalgo_<algo>" of the algorithm "vyn_algo_<algo>".
struct Unit {
    std::string algo, name;
    std::string area = " ";
    int order = 0;  // above 0: it changes the frame
    bool takesFrames = false;
    std::string face = "modifyNoFace";
    // A unit to wait for by name. The single space matches no unit, so it adds no predecessor.
    std::string after = " ";
};

using Graph = std::map<std::string, std::vector<std::string>>;  // each pipeline with those that it waits for

// Builds pipelines from made-up units. The config file sets devices and times, offer() registers
// creators in the static sAlgoUnitMap, and a PipelineConstructor turns a list of sub-algorithm
// names into units, which graphOf() reduces to names that can be compared. The destructor then
// checks that no unit outlived its constructor.
class Constructor : public testing::Test {
protected:
    // The name of a unit tells where it runs: "gpu..." and "dsp..." on devices of their own, "long..." for 200 ms.
    Constructor() {
        const std::string prefix = "\"com.kelmar.vyn.autoPipeline.", kind = R"(": {"type": "string", "value": [)";
        // The first value is the device, the later ones are times picked by capture mode. For
        // dspRead, "30", "0", "-7" and "x" come out as 30, 1, -7 and 50 in modes 0 to 3. A unit
        // without an entry runs on the CPU and takes 50.
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   "{" + prefix + "deviceList" + kind + R"("CPU", "GPU", "DSP"]},)" + prefix + "gpuRead" + kind +
                       R"("GPU", "50"]},)" + prefix + "dspRead" + kind + R"("DSP", "30", "0", "-7", "x"]},)" + prefix +
                       "dspWrite" + kind + R"("DSP", "50"]},)" + prefix + "longWrite" + kind + R"("CPU", "200"]}})");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        // Must come before any unit is made, since a unit already knows its device once it is
        // constructed.
        EXPECT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    }
    ~Constructor() override {
        // The creators in this static map hold this fixture's address, so they must not outlast
        // it.
        FuncContainer::sAlgoUnitMap.clear();
        for (const auto& unit : made) EXPECT_TRUE(unit.expired()) << "units keep each other alive";
    }

    void offer(const std::vector<Unit>& units) {
        // The creator copies the unit's description, because the vector passed in may be a
        // temporary, and makes a new AlgoUnit on each call. Constructions therefore don't see each
        // other's changes.
        for (const Unit& unit : units)
            FuncContainer::sAlgoUnitMap["vyn_subalgo_" + unit.algo][unit.name] = [this, unit] {
                auto one = std::make_shared<AlgoUnit>("vyn_algo_" + unit.algo, "vyn_subalgo_" + unit.algo, unit.name,
                                                      run, unit.area, unit.order, ALGO_FUNC_PROCESS, unit.order > 0);
                one->mFaceType = unit.face;
                one->mDataContainer.hasDataDependency = one->mDataContainer.isFrameConsumer = unit.takesFrames;
                // Two YUV frames per unit; this is the count of 2 that a frame-taking unit awaits
                // when frames come one by one.
                one->mDataContainer.initializeDependency(2, DATA_TYPE_YUV);
                one->regDependency({unit.after});
                // Only a weak reference is kept, otherwise the fixture itself would keep the units
                // alive and the destructor's check would fail.
                made.push_back(one);
                return one;
            };
    }
    std::vector<std::string> algoList(const std::vector<std::string>& algos) {
        std::vector<std::string> names;
        for (const std::string& algo : algos) names.push_back("vyn_subalgo_" + algo);
        return names;
    }
    static Graph graphOf(const AlgoUnitMap& units) {
        Graph graph;
        // The graph is keyed by function name alone, so names must be unique across a case; a
        // second unit of the same name would overwrite the first.
        for (const auto& [algo, list] : units)
            for (AlgoUnitPtr unit : list) graph[unit->mFuncName] = ProcPipeline(unit).flowDependency;
        return graph;
    }
    Graph link(const std::vector<std::string>& algos, const std::vector<Unit>& units) {
        // The map is static, so units of the previous case would still be found without this.
        FuncContainer::sAlgoUnitMap.clear();
        offer(units);
        auto names = algoList(algos);
        PipelineConstructor constructor(names, &data);
        AlgoUnitMap out;
        constructor.createPipeline(out);
        return graphOf(out);
    }

    standin::Phone phone;
    PictralData data;
    std::vector<std::weak_ptr<AlgoUnit>> made;
};

TEST_F(Constructor, LinksUnits) {
    // In the first case "clasp" and "no" both wait for w1: b has no unit that changes the frame,
    // "unknown" has no units at all, and within a the higher order, 3 against 1, makes w1 the
    // last. w1 and w2 don't wait for each other.
    const struct {
        const char* what;
        std::vector<std::string> algos;
        std::vector<Unit> units;
        // In the copy case the copy runs first, and both the conversion and "write" wait for it,
        // as "write" would otherwise change the frame before it is copied. "read" waits only for
        // the conversion, so it can run beside "write". The copy and the conversion carry the
        // reader's name as a suffix.
        Graph graph;
    } cases[] = {
        {"the last writing unit of the nearest algorithm before comes first",
         {"a", "b", "unknown", "c"},
         {{"a", "w1", " ", 3},
          {"a", "w2", " ", 1},
          {"b", "read"},
          {"c", "clasp", "bufferClasp", 1},
          {"c", "no", "NONE"}},
         {{"w1", {}}, {"w2", {}}, {"read", {}}, {"clasp", {"w1"}}, {"no", {"w1"}}}},
        {"units that change faces run one after another",
         {"a", "b", "c"},
         {{"a", "faceA", " ", 1, false, "modifyFace"},
          {"b", "write", " ", 1},
          {"c", "faceC", " ", 1, false, "modifyBoth"}},
         {{"faceA", {}}, {"write", {}}, {"faceC", {"faceA"}}}},
        {"a unit that reads frames gets a copy while its partner changes them",
         {"a", "b"},
         {{"a", "write", " ", 1},
          {"b", "read", "Upper", 0, true},
          {"copyframe", "doCopyFrameItf"},
          {"raw2yuv", "rtoyProcessParallel"}},
         {{"doCopyFrameItfread", {}},
          {"rtoyProcessParallelread", {"doCopyFrameItfread"}},
          {"write", {"doCopyFrameItfread"}},
          {"read", {"rtoyProcessParallelread"}}}},
        {"without the conversion there is no copy and no half of one",
         {"a", "b"},
         {{"a", "write", " ", 1}, {"b", "read", "Upper", 0, true}, {"copyframe", "doCopyFrameItf"}},
         {{"write", {}}, {"read", {}}}},
        {"partners wait for what the writing unit waits for, and for each other on one device",
         {"a", "b", "c", "d", "e"},
         {{"a", "write", " ", 1},
          {"b", "longWrite", "bufferClasp", 1},
          {"c", "read", "Upper"},
          {"d", "read2", "Upper"},
          {"e", "gpuRead", "Upper"}},
         {{"write", {}}, {"longWrite", {"write"}}, {"read", {"write"}}, {"read2", {"read"}}, {"gpuRead", {"write"}}}},
        {"a device for one unit at a time makes the second one wait",
         {"a", "b"},
         {{"a", "dspWrite", " ", 1}, {"b", "dspRead", "Upper"}},
         {{"dspWrite", {}}, {"dspRead", {"dspWrite"}}}},
        {"units that both change faces are no partners",
         {"a", "b", "c"},
         {{"a", "before", " ", 1},
          {"b", "face", " ", 1, false, "modifyFace"},
          {"c", "r", "Upper", 0, false, "modifyFace"}},
         {{"before", {}}, {"face", {}}, {"r", {"face"}}}},
        {"a unit does not wait for one that waits for it",
         {"a", "b"},
         {{"a", "read", "Lower"}, {"b", "write", " ", 1, false, "modifyNoFace", "read"}},
         {{"read", {}}, {"write", {"read"}}}},
        {"nor does it on a device for one at a time",
         {"a", "b"},
         {{"a", "dspRead", "Lower"}, {"b", "dspWrite", " ", 1, false, "modifyNoFace", "dspRead"}},
         {{"dspRead", {}}, {"dspWrite", {"dspRead"}}}},
    };
    // In the partners case the three readers run beside the 200 ms longWrite and so take over its
    // predecessor, "write". "read" and "read2" share the CPU, so the second waits for the first
    // and reaches "write" through it; gpuRead has its own device and waits for "write" directly.
    for (const auto& one : cases) EXPECT_EQ(link(one.algos, one.units), one.graph) << one.what;
    // The ruler is shared by the whole process, so an entry left behind would affect later
    // constructions too.
    EXPECT_THAT(PipelineRuler::getRuler().getBlackList(), IsEmpty()) << "it lasts for one construction";
}

TEST_F(Constructor, CopyBranchesNameTheirReaders) {
    offer({{"a", "write", " ", 1},
           {"b", "read", "Upper", 0, true},
           {"copyframe", "doCopyFrameItf"},
           {"raw2yuv", "rtoyProcessParallel"}});
    auto names = algoList({"a", "b"});
    PipelineConstructor constructor(names, &data);
    AlgoUnitMap out;
    constructor.createPipeline(out);
    // Indexing the map with a missing name creates an empty list, and at(0) then throws instead of
    // reading beyond it.
    ProcPipeline copy(out["vyn_subalgo_copyframe"].at(0)), reader(out["vyn_subalgo_b"].at(0));
    EXPECT_THAT(copy.copyTargets, ElementsAre("read", "rtoyProcessParallelread"));
    EXPECT_TRUE(reader.isCopyTarget);

    // A later reader behind the copied one works on the same copy.
    auto later = std::make_shared<AlgoUnit>("vyn_algo_c", "vyn_subalgo_c", "later", run, " ", ALGO_FUNC_PROCESS, false);
    later->mDataContainer.isFrameConsumer = true;
    // Without a predecessor it has no link to the copy yet.
    EXPECT_FALSE(constructor.needToSetCopyTarget(later));
    // Waiting for the conversion puts it on the copy's branch. The query also has a side effect:
    // it appends the unit's name to the copy's targets.
    later->fillDependency(out["vyn_subalgo_raw2yuv"].at(0));
    EXPECT_TRUE(constructor.needToSetCopyTarget(later));
    EXPECT_EQ(out["vyn_subalgo_copyframe"][0]->mCopyTargets.back(), "later");
    // One predecessor outside the branch is enough to turn the answer around, even though the
    // conversion is still among them.
    later->fillDependency(out["vyn_subalgo_a"].at(0));
    EXPECT_FALSE(constructor.needToSetCopyTarget(later)) << "it reads what the writing unit made";
}

TEST_F(Constructor, FramesThatComeWithTheCapturesEndAreAwaitedThere) {
    offer({{"a", "merge", " ", 1, true}, {"b", "other", " ", 1}});
    auto names = algoList({"a", "b"});
    for (const bool oneByOne : {true, false}) {
        data.pParamsHolder->set("need_call_add_frame", oneByOne ? "1" : "0");
        PipelineConstructor constructor(names, &data);
        AlgoUnitMap out;
        constructor.createPipeline(out);
        // Runs after createPipeline(), on the finished units. With "0" the awaited count goes from
        // 2 to 0 and the end's pipeline becomes the predecessor; "other" takes no frames and gets
        // neither.
        constructor.clearDataDependency(out);
        const ProcPipeline merge(out["vyn_subalgo_a"].at(0));
        EXPECT_EQ(merge.dataDependency[0].count, oneByOne ? 2 : 0);
        EXPECT_THAT(merge.flowDependency,
                    oneByOne ? std::vector<std::string>{} : std::vector<std::string>{"endCaptureParallelProc"});
        EXPECT_THAT(ProcPipeline(out["vyn_subalgo_b"].at(0)).flowDependency, IsEmpty());
    }
}

TEST_F(Constructor, FramesOfAnotherTypeThanTheLastOnesComeBeforeTheEnd) {
    offer({{"a", "read", " ", 0, true}});
    auto names = algoList({"a"});
    // Only the type set last counts, compared with the unit's YUV: RAW then YUV ends on the same
    // type and gives false, while the four-entry list ends on RAW and gives true.
    const struct {
        std::vector<DataType> types;
        bool isBesideEnd;
    } cases[] = {{{DATA_TYPE_RAW}, true},
                 {{DATA_TYPE_YUV}, false},
                 {{DATA_TYPE_RAW, DATA_TYPE_YUV}, false},
                 {{DATA_TYPE_RAW, DATA_TYPE_YUV, DATA_TYPE_RAW, DATA_TYPE_RAW}, true}};
    for (const auto& [types, isBesideEnd] : cases) {
        PipelineConstructor constructor(names, &data);
        for (const DataType type : types) constructor.setEndCaptureDataType(type);
        // The type is set on the constructor's own unit before createPipeline(), which decides
        // from it whether the execute area names the end's pipeline.
        const AlgoUnitPtr unit = constructor.getAlgoUnitSpListBySubAlgoName(names[0]).at(0);
        unit->setDataType(DATA_TYPE_YUV);
        AlgoUnitMap out;
        constructor.createPipeline(out);
        EXPECT_EQ(AlgoUnit::findAlgoUnit(unit->getExecuteArea(), kEndCapturePipeline), isBesideEnd) << types.size();
    }
}

TEST_F(Constructor, RemovedUnitsAreAwaitedByNobody) {
    offer({{"a", "w1", " ", 1}, {"a", "w2", " ", 2}, {"b", "clasp", "bufferClasp", 1}});
    auto names = algoList({"a", "b"});
    {
        PipelineConstructor constructor(names, &data);
        // Taken out this way, w2 is no candidate when units are linked, so "clasp" falls back on
        // w1.
        constructor.modifyAlgoInfo({"w2"});
        AlgoUnitMap out;
        constructor.createPipeline(out);
        EXPECT_EQ(graphOf(out), (Graph{{"w1", {}}, {"clasp", {"w1"}}}));
    }
    PipelineConstructor constructor(names, &data);
    std::vector<std::string> removed = {"w2"};
    // Here "clasp" does not fall back: it ends up without a predecessor, although w1 is still in
    // the result.
    constructor.setRemoveAlgoUnitList(removed);
    AlgoUnitMap out;
    constructor.createPipeline(out);
    EXPECT_EQ(graphOf(out), (Graph{{"w1", {}}, {"clasp", {}}}));
}

TEST_F(Constructor, ExcessTimeGoesToTheWritingUnitsThatFollow) {
    offer({{"a", "write", " ", 1}, {"b", "longWrite", " ", 1}, {"c", "dspWrite", " ", 1}});
    auto names = algoList({"a", "b", "c"});
    PipelineConstructor constructor(names, &data);
    const auto unitOf = [&](int i) { return constructor.getAlgoUnitSpListBySubAlgoName(names[i]).at(0); };
    const auto reader = [](const char* name) {
        return std::make_shared<AlgoUnit>("vyn_algo_r", "vyn_subalgo_r", name, run, " ", ALGO_FUNC_PROCESS, false);
    };

    // "write" has the default 50, so 50 - 60 leaves it at -10. That rest passes on to longWrite,
    // where 200 - 10 = 190 remains, and time reports it.
    int time = -60;
    constructor.updateNegativeTime(names[0], reader("read"), time);
    EXPECT_EQ(time, 190) << "50 ms and 200 ms are there for 60";
    EXPECT_TRUE(unitOf(0)->mParallelUnit.isParallel);
    EXPECT_EQ(unitOf(0)->expectedTime("CPU"), -10);
    EXPECT_EQ(unitOf(1)->expectedTime("CPU"), 190);

    // dspWrite would have 50 to spare, but its device can't run both units. No time is taken; the
    // reader becomes a predecessor and time is set to 0.
    time = -10;
    constructor.updateNegativeTime(names[2], reader("dspRead"), time);
    EXPECT_EQ(time, 0);
    EXPECT_TRUE(AlgoUnit::findAlgoUnit(unitOf(2)->mDependency, "dspRead")) << "the device serves one at a time";
}

TEST_F(Constructor, UnitsKnowTheirTimes) {
    AlgoUnit plain("plain"), configured("dspRead");
    EXPECT_EQ(plain.mDeviceName, "CPU");
    EXPECT_EQ(configured.mDeviceName, "DSP");
    // Times exist for modes 0 to 3 only; 4 and 36 lie beyond them and give 0, with or without a
    // config entry.
    const struct {
        int mode, plain, configured;
    } cases[] = {{0, 50, 30}, {1, 50, 1}, {2, 50, -7}, {3, 50, 50}, {4, 0, 0}, {36, 0, 0}};
    for (const auto& one : cases) {
        plain.mCapMode = configured.mCapMode = one.mode;
        EXPECT_EQ(plain.expectedTime("GPU"), one.plain) << one.mode;
        EXPECT_EQ(configured.expectedTime("GPU"), one.configured) << one.mode;
    }
    EXPECT_EQ(plain.updateFuncTime("CPU", 5), 0) << "no time in this mode";

    const auto unit = std::make_shared<AlgoUnit>("plain");
    // The sign of the amount does not matter: -20 takes 50 down to 30, and 20 then takes it to 10.
    // An unknown device gives 0, and a copied unit keeps the reduced time.
    EXPECT_EQ(unit->updateFuncTime("CPU", -20), 30);
    EXPECT_EQ(unit->updateFuncTime("CPU", 20), 10);
    EXPECT_EQ(unit->updateFuncTime("fridge", 20), 0);
    EXPECT_EQ(unit->updateFuncTime(std::make_shared<AlgoUnit>("dspRead")), 20);
    EXPECT_EQ(unit->updateFuncTime(unit), 10) << "a unit takes no time from itself";
    EXPECT_EQ(AlgoUnit(*unit).expectedTime("CPU"), 10);
}

TEST_F(Constructor, PredecessorsMayFormARing) {
    const auto a = std::make_shared<AlgoUnit>("a"), b = std::make_shared<AlgoUnit>("b");
    a->mDependency = {b};
    b->mDependency = {a};
    // The search through predecessors has to end even though a and b lead back to each other.
    EXPECT_TRUE(a->isDependenedBy({b}));
    EXPECT_FALSE(AlgoUnit("c").isDependenedBy({a}));
    // Each unit owns the other through mDependency, so neither would be freed unless the ring is
    // cut here.
    a->deleteRefFunobj();
}

TEST_F(Constructor, GuardsTakeTheirRulesBack) {
    PipelineRuler& ruler = PipelineRuler::getRuler();
    // The opposite of the default order, which makes it visible below which function is in force.
    const auto worse = [](int a, int b) { return a > b; };
    {
        SetBlackList black("unit"), again("unit");
        AddParallelDevice first("GPU"), second("GPU");
        RemoveParallelDevice removed("CPU"), unlisted("NPU");
        SetPipelineComp outer(worse);
        {
            // Even with a null function in place getWIndex() must give an answer, here index 1,
            // the 200 ms unit. When this guard ends, the outer function is back, not the default
            // one.
            SetPipelineComp none(nullptr);
            std::vector<AlgoUnitPtr> list = {std::make_shared<AlgoUnit>("plain"),
                                             std::make_shared<AlgoUnit>("longWrite")};
            EXPECT_EQ(ruler.getWIndex(list, list[0], PipelineRuler::getCompFunction()), 1);
        }
        EXPECT_TRUE(PipelineRuler::getCompFunction()(2, 1));
        // The two lists treat duplicates differently: a unit is black-listed once however many
        // guards name it, while a device appears once per guard.
        EXPECT_THAT(ruler.getBlackList(), ElementsAre("unit"));
        EXPECT_THAT(ruler.getParallelDevice(), ElementsAre("GPU", "GPU"));
    }
    EXPECT_FALSE(PipelineRuler::getCompFunction()(2, 1));
    EXPECT_THAT(ruler.getBlackList(), IsEmpty());
    // Guards end in reverse order, so "NPU" is put back before "CPU".
    EXPECT_THAT(ruler.getParallelDevice(), ElementsAre("NPU", "CPU"));

    AlgoUnitMap units = {
        {"x", {std::make_shared<AlgoUnit>("vyn_algo_x", "x", "Upper", run, " ", ALGO_FUNC_PROCESS, 1)}}};
    // Both lookups return a unit even when they find nothing, but one without a function. Callers
    // have to test mFunc, not the pointer.
    EXPECT_FALSE(PipelineRuler::getAlgoUnitBySubAlgoName("Upper", units)->mFunc) << "no unit can have this name";
    EXPECT_FALSE(FuncContainer::getFuncCreator("unknown", "unknown")->mFunc);
}

}  // namespace
}  // namespace android::pipeline
