// Does what the test's control asks for and notes who called what.

#include "fixtures/TestAlgos.h"

#include "model/CaptureKind.h"

#include <pictral/AlgoInterface.h>

#include <chrono>
#include <cstring>
#include <set>
#include <string_view>
#include <thread>
#include <utility>

using namespace testalgos;
using android::pipeline::DataFrame;
using android::pipeline::ProcPipeline;
using android::pipeline::ProcPipelineC;
using android::pipeline::SubAlgoInfo;

namespace {

using Func = int (*)(PictralData*);

constexpr std::pair<std::string_view, AlgoType> kAlgoCodes[] = {
#define ALGO(number, enumerator, name, code) {code, enumerator},
#include <pictral/names/AlgoTypes.def>
};

struct SubAlgo {
    SubAlgoType type;
    std::string_view name, code;
};
constexpr SubAlgo kSubAlgos[] = {
#define SUB_ALGO(number, enumerator, name, code) {enumerator, name, code},
#include <pictral/names/SubAlgoTypes.def>
};

std::string algoName(AlgoType type) {
    switch (type) {
#define ALGO(number, enumerator, name, code) \
    case enumerator:                         \
        return std::string_view(name).substr(sizeof("vyn_algo_") - 1).data();
#include <pictral/names/AlgoTypes.def>
        default:
            return std::to_string(type);
    }
}

constexpr const char* kWordNames[WORD_COUNT] = {"",
                                                "init",
                                                "uninit",
                                                "preprocess",
                                                "process",
                                                "cancel",
                                                "cost",
                                                "refInit",
                                                "refUninit",
                                                "refPreprocess",
                                                "refProcess",
                                                "refTexture",
                                                "auxInit",
                                                "auxUninit",
                                                "pipelineInit",
                                                "pipelineUninit",
                                                "addSerialUser",
                                                "deferJobProcess",
                                                "releaseStopped"};

void note(Word word, AlgoType type) { control().note(std::string(kWordNames[word]) + " " + algoName(type)); }

int behave(Word word, AlgoType type, PictralData* record) {
    const Behaviour behaviour = control().behaviour(word, type);
    if (behaviour.delayMs) std::this_thread::sleep_for(std::chrono::milliseconds(behaviour.delayMs));
    return behaviour.run ? behaviour.run(record) : behaviour.result;
}

template <int W, int T>
int called(PictralData* record) {
    note(static_cast<Word>(W), static_cast<AlgoType>(T));
    return behave(static_cast<Word>(W), static_cast<AlgoType>(T), record);
}

template <int T>
int calledPreprocess(PictralData* record, void (*done)(PictralData*)) {
    constexpr auto type = static_cast<AlgoType>(T);
    note(PREPROCESS, type);
    if (control().preprocess) return control().preprocess(record, done);
    const int base = behave(PREPROCESS, type, record);
    if (done) done(record);
    return base;
}

template <int T>
void calledCost(AlgoCost* cost) {
    constexpr auto type = static_cast<AlgoType>(T);
    note(COST, type);
    std::tie(cost->timeOut, cost->memoryOut) = control().costs[type];
}

template <int T, int... W>
void fillEntry(AlgoInterfaceFunc& entry, std::integer_sequence<int, W...>) {
    void* words[WORD_COUNT] = {reinterpret_cast<void*>(T), reinterpret_cast<void*>(called<W + 1, T>)...};
    words[PREPROCESS] = reinterpret_cast<void*>(calledPreprocess<T>);
    words[COST] = reinterpret_cast<void*>(calledCost<T>);
    static_assert(sizeof(words) == sizeof(entry));
    memcpy(&entry, words, sizeof(entry));
}

template <int... T>
void fillTable(AlgoInterfaceFunc* table, std::integer_sequence<int, T...>) {
    (fillEntry<T>(table[T], std::make_integer_sequence<int, WORD_COUNT - 1>()), ...);
}

// Every word of every algorithm, whether a test lets it offer the word or not.
const AlgoInterfaceFunc* allWords() {
    static AlgoInterfaceFunc table[kAlgoTableSize];
    static const bool filled = (fillTable(table, std::make_integer_sequence<int, kAlgoTableSize>()), true);
    return filled ? table : nullptr;
}

int deliver(PictralData* record) {
    control().note("deliver");
    unsigned noFurtherAlgorithm[kAlgoTypeCount]{};
    return record->pAlgoInterface ? record->pAlgoInterface->parallelProcess(record, noFurtherAlgorithm) : -1;
}

void fillDefaults(Control& control) {
    for (const Word word : {INIT, UNINIT, PROCESS, CANCEL})
        std::fill(std::begin(control.offered[word]), std::end(control.offered[word]), true);
    for (const AlgoType type : {ALGO_TYPE_RAW2YUV, ALGO_TYPE_WATERMARK, ALGO_TYPE_UPSCALE})
        for (const Word word : {REF_INIT, REF_UNINIT, REF_PROCESS}) control.offered[word][type] = true;

    for (const auto& [code, type] : kAlgoCodes) {
        if (type == ALGO_TYPE_NONE || code.empty()) continue;
        const SubAlgo* found = nullptr;  // the last one: proper sub-algorithms follow the steps
        for (const SubAlgo& sub : kSubAlgos)
            if (sub.code == code) found = &sub;
        const AlgoInterfaceFunc& words = allWords()[type];
        if (found)
            control.subAlgos[found->type] = {found->type, type, {}, {words.init, words.uninit, nullptr, words.process}};
    }
    control.subAlgos[SUB_ALGO_POST_PROCESS] = {SUB_ALGO_POST_PROCESS, 0, {}, {nullptr, nullptr, nullptr, deliver}};
}

// ---- pipelines

bool isListed(const PictralData& record, AlgoType type) {
    return std::find(record.algoFlag.begin(), record.algoFlag.end(), type) != record.algoFlag.end();
}

bool isMerging(AlgoType type) {
    constexpr AlgoType kMerging[] = {ALGO_TYPE_HDR,  ALGO_TYPE_RAW2YUV,   ALGO_TYPE_MFLL,
                                     ALGO_TYPE_MFNR, ALGO_TYPE_TURBO_HDR, ALGO_TYPE_HYBRIDRAW};
    return std::find(std::begin(kMerging), std::end(kMerging), type) != std::end(kMerging);
}

// A second camera doubles the frames of portraits and of fusion.
int framesToCome(const PictralData& record) {
    const std::set<int> oneCamera = {50, 66, 73, 74, 79};
    const bool fusion = isListed(record, ALGO_TYPE_FUSION);
    const bool portrait =
        record.capMode == 2 && (fusion || !oneCamera.contains(record.param<int>("capture_feature_type", 0)));
    if (portrait) return record.frameNum * (isListed(record, ALGO_TYPE_MOTION_BLUR) ? 1 : 2);
    return record.frameNum * (fusion ? 2 : 1);
}

void standardPipelines(PictralData* record, std::vector<ProcPipeline>* out) {
    if (!isParallelMode(record->capMode)) return;
    std::vector<std::pair<SubAlgoType, AlgoFuncType>> merging, others;
    for (const AlgoType type : record->algoFlag)
        for (const auto& [id, info] : control().subAlgos)
            if (info.mainAlgo == type && type != ALGO_TYPE_NONE)
                for (const AlgoFuncType func : {ALGO_FUNC_INIT, ALGO_FUNC_PROCESS, ALGO_FUNC_UNINIT})
                    (isMerging(type) ? merging : others).push_back({id, func});
    others.push_back({SUB_ALGO_POST_PROCESS, ALGO_FUNC_PROCESS});

    const char* const kEnd = "endCaptureParallelProc";
    std::vector<std::string> beforePostProc = {kEnd};
    if (!merging.empty()) {
        const bool awaitsFrames = record->param("need_call_add_frame") != "0" && record->frameNum > 0;
        const DataFrame frames{DATA_TYPE_IGNORE, EV_TYPE_IGNORE, framesToCome(*record)};
        ProcPipelineC merge = awaitsFrames ? pipelineRecord("mergeFrames", merging, {}, frames)
                                           : pipelineRecord("mergeFrames", merging, {kEnd});
        out->emplace_back(merge);
        beforePostProc.insert(beforePostProc.begin(), "mergeFrames");
    }
    ProcPipelineC postProc = pipelineRecord("postProc", others, beforePostProc);
    out->emplace_back(postProc);
}

class Pipelines : public PipelineManager {
public:
    void getPipelines(PictralData* record, std::vector<ProcPipeline>* out) override {
        control().note("pipelines.get");
        control().pipelines ? control().pipelines(record, out) : standardPipelines(record, out);
    }
    void reportUnfinished(std::vector<ProcPipeline>* left) override {
        std::string names;
        for (const ProcPipeline& pipeline : *left) names += " " + pipeline.pipelineName;
        control().note("pipelines.unfinished" + names);
    }
};

// ---- the objects that follow captures

class Trigger : public VYNCaptureAlgoTriggerInterfaceBase {
public:
    void onCaptureStart(PictralData*) override { control().note("trigger.captureStart"); }
    void onCaptureEnd(PictralData*) override { control().note("trigger.captureEnd"); }
    void onDeferJobReady(int64_t, int64_t job, int32_t, int32_t, const std::vector<AlgoType>&) override {
        control().note("trigger.jobReady " + std::to_string(job));
    }
    void onDeferJobRemoved(int64_t sequence) override {
        control().note("trigger.jobRemoved " + std::to_string(sequence));
    }
    void onAllDeferJobsRemoved() override { control().note("trigger.allJobsRemoved"); }
    void setDeferJobGoverner(android::IVYNDeferJobGoverner* governor, VYNDataCallback) override {
        control().governor = governor;
        control().note(governor ? "trigger.governor" : "trigger.noGovernor");
    }
    void beforeUnit(ProcPipeline* pipeline, int unit, PictralData*) override {
        control().note("trigger.beforeUnit " + pipeline->pipelineName + " " + std::to_string(unit));
    }
    void afterUnit(ProcPipeline* pipeline, int unit, PictralData*) override {
        control().note("trigger.afterUnit " + pipeline->pipelineName + " " + std::to_string(unit));
    }
    void onCaptureRecord(AlgoCaptureProcessDataInfo*) override { control().note("trigger.captureRecord"); }
};

class Client : public AlgoClient {
public:
    ~Client() override { control().note("client.gone"); }
    int init(PictralData* record, VYNCapMode, std::map<std::string, unsigned>*) override {
        return answer("client.init", record);
    }
    int onPreviewDecision(decisionResult_info_t* result, const void* metadata, decisionInput_info_t* input) override {
        const int given = answer("client.previewDecision");
        return control().decide ? control().decide(result, metadata, input) : given;
    }
    int onStartCapture(PictralData* record) override { return answer("client.startCapture", record); }
    int beforeCapture(VYNParamsHolder*) override { return answer("client.beforeCapture"); }
    int onAfterCapture(PictralData* record) override { return answer("client.afterCapture", record); }
    int beforeProcess(PictralData* record) override { return answer("client.beforeProcess", record); }
    int afterProcess(PictralData* record) override { return answer("client.afterProcess", record); }
    int remapInputImages(PictralData* record) override { return answer("client.remapInputImages", record); }
    int prepareCapture(VYNParamsHolder*) override { return answer("client.prepareCapture"); }
    bool needSendFrameToAlgo(PictralData* record) override {
        if (control().seeRecord) control().seeRecord("client.needSendFrameToAlgo", record);
        return control().sendFramesAhead;
    }
    int deinit(const std::vector<params_key_value_t>&) override { return answer("client.deinit"); }

private:
    static int answer(const std::string& call, PictralData* record = nullptr) {
        control().note(call);
        if (record && control().seeRecord) control().seeRecord(call, record);
        const auto found = control().clientResults.find(call);
        return found == control().clientResults.end() ? 0 : found->second;
    }
};

class Decision : public CaptureDecision {
public:
    ProcPipelineC* topology(PictralData*) override {
        control().note("preProcessing");
        return control().preProcessing;
    }
};

// ---- bitmaps

template <int T>
struct Ipu {
    static std::string name() { return algoName(static_cast<AlgoType>(T)); }
    static void init(std::shared_ptr<VYNParamsHolder>) { control().note("ipu.init " + name()); }
    static void uninit(std::shared_ptr<VYNParamsHolder>) { control().note("ipu.uninit " + name()); }
    // The test's function gets a record with the bitmap's parameters.
    static int process(std::shared_ptr<VYNParamsHolder> params) {
        control().note("ipu.process " + name());
        PictralData record;
        record.pParamsHolder = params.get();
        const int status = behave(PROCESS, static_cast<AlgoType>(T), &record);
        record.pParamsHolder = nullptr;
        return status;
    }
};

template <int... T>
void appendIpuEntries(std::vector<IPUAlgoInterfaceFunc>& out, std::integer_sequence<int, T...>) {
    (out.push_back({T, Ipu<T>::init, Ipu<T>::uninit, Ipu<T>::process}), ...);
}

}  // namespace

Control& testalgos::control() {
    static Control* const control = [] {
        auto* made = new Control;
        fillDefaults(*made);
        return made;
    }();
    return *control;
}

PICTRAL_COMPANION_API Control* testAlgosControl() { return &control(); }

PICTRAL_COMPANION_API int getAlgoWrapperList(AlgoInterfaceFunc* table, size_t bytes) {
    if (bytes != sizeof(AlgoInterfaceFunc) * kAlgoTableSize) return -1;
    memcpy(table, allWords(), bytes);
    for (int type = 0; type < kAlgoTableSize; ++type)
        for (int word = INIT; word < WORD_COUNT; ++word)
            if (!control().offered[word][type])
                memset(reinterpret_cast<char*>(&table[type]) + word * sizeof(uintptr_t), 0, sizeof(uintptr_t));
    return kAlgoTableSize;
}

PICTRAL_COMPANION_API int getIPUAlgoWrapperList(std::vector<IPUAlgoInterfaceFunc>* entries) {
    appendIpuEntries(*entries, std::make_integer_sequence<int, kAlgoTableSize>());
    return static_cast<int>(entries->size());
}

PICTRAL_COMPANION_API void ipuHdrConvertRegister(std::shared_ptr<VYNParamsHolder>) {
    control().note("hdrConvert.register");
}
PICTRAL_COMPANION_API void ipuHdrConvertUnregister(std::shared_ptr<VYNParamsHolder>) {
    control().note("hdrConvert.unregister");
}
PICTRAL_COMPANION_API int ipuHdrConvertProcess(std::shared_ptr<VYNParamsHolder> params, void*& image) {
    return control().convertHdr ? control().convertHdr(*params, image) : -1;
}

PICTRAL_COMPANION_API void InitItfLogInfoFunc() { control().note("initLog"); }
PICTRAL_COMPANION_API AlgoClient* createClient(int captureMode) {
    control().note("client.create " + std::to_string(captureMode));
    return new Client;
}
PICTRAL_COMPANION_API CaptureDecision* getPreProcCaptureDecision() { return new Decision; }

PICTRAL_COMPANION_API PipelineManager* getPipelineInstance() {
    static Pipelines pipelines;
    return &pipelines;
}
PICTRAL_COMPANION_API VYNCaptureAlgoTriggerInterfaceBase* getAlgoTriggerInstance() {
    static Trigger trigger;
    return &trigger;
}

PICTRAL_COMPANION_API SubAlgoInfo* getSubAlgoInfoById(SubAlgoType type) {
    const auto found = control().subAlgos.find(type);
    return found == control().subAlgos.end() ? nullptr : &found->second;
}
PICTRAL_COMPANION_API SubAlgoInfo* getSubAlgoInfoByMainAlgo(AlgoType type) {
    for (auto& [id, info] : control().subAlgos)
        if (type != ALGO_TYPE_NONE && info.mainAlgo == type) return &info;
    return nullptr;
}
PICTRAL_COMPANION_API void getEachSubAlgoUninit(std::map<std::string, Func>* byName) {
    for (const SubAlgo& sub : kSubAlgos) {
        const auto found = control().subAlgos.find(sub.type);
        if (found != control().subAlgos.end() && found->second.func[ALGO_FUNC_UNINIT])
            (*byName)[std::string(sub.name)] = found->second.func[ALGO_FUNC_UNINIT];
    }
}
PICTRAL_COMPANION_API int checkSubAlgoUnique() { return 0; }

PICTRAL_COMPANION_API int afterProcess(PictralData* data) { return control().findText ? control().findText(data) : -1; }
PICTRAL_COMPANION_API int joinJpeg(callback_data_t* main, callback_data_t* text, float corners[8], int,
                                   AHardwareBuffer* out) {
    return control().joinText ? control().joinText(main, text, corners, out) : -1;
}
