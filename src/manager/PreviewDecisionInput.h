#pragma once

// What the preview decisions of both capture managers have in common: the input out of the preview's parameters, the
// answer as text, and the dumps and replays for debugging.

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

namespace android {

// The input of one decision with the parameters that it brings along.
class PreviewDecisionInput {
public:
    PreviewDecisionInput();
    ~PreviewDecisionInput();
    PreviewDecisionInput(const PreviewDecisionInput&) = delete;
    PreviewDecisionInput& operator=(const PreviewDecisionInput&) = delete;

    bool isValid() const { return info.mParamsHolder != nullptr; }  // false: no memory for the parameters
    VYNParamsHolder& params() { return *info.mParamsHolder; }
    void take(const params_key_value_t& param);  // fills the field that the key names and keeps the pair

    decisionInput_info_t info;

private:
    std::string mCaptureMode;  // info points to its characters
};

void resetDecision(decisionResult_info_t& result);  // what no decision takes over from the last one

// The answer as text parameters. Each manager writes its own choice of them in its own order.
struct DecisionAnswer {
    decisionResult_info_t& result;
    const decisionInput_info_t& input;
    const std::string& captureMode;
    uint64_t lastSequenceId;  // of the captures; all bits set before the first
};
using DecisionText = std::string (*)(const DecisionAnswer&);
struct DecisionRow {
    const char* key;
    DecisionText text;
};
std::vector<DecisionRow> decisionRows(std::initializer_list<const char*> keys);
void appendAnswer(const DecisionAnswer& answer, const std::vector<DecisionRow>& rows);

// Writes the inputs and results of decisions to files, or reads them back, as a debug property says.
class DecisionDump {
public:
    explicit DecisionDump(int64_t& lastDumpTime);  // of the manager, ms
    // Replayed inputs replace the given ones until the end of the decision.
    void takeInput(const void*& metadata, KV& params);
    void takeResult(decisionResult_info_t& result);
    bool isReplay() const { return mSwitch == 2 || mSwitch == 3; }

private:
    int64_t& mLastDumpTime;
    const int64_t mNow;
    const int mSwitch;
    bool mInputDumped = false;
    MetaRef mReplayedMetadata;
};

}  // namespace android
using android::appendAnswer;
using android::DecisionAnswer;
using android::DecisionDump;
using android::DecisionRow;
using android::decisionRows;
using android::PreviewDecisionInput;
using android::resetDecision;
