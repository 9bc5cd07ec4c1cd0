/*
 * Keeps the list of frames a consuming unit still waits for. initializeDependency fills it, and
 * statisfierDataDependency strikes off one entry per matching frame until none is left.
 */
#include <pictral/DataTypeContainer.h>

#include <algorithm>
#include <tuple>

namespace android::pipeline {
namespace {

constexpr int32_t kAlgoResult = 1, kBaseFrame = 2;

bool awaitsKind(const std::vector<PipDataFrame>& frames, int32_t kind) {
    return std::any_of(frames.begin(), frames.end(),
                       [&](const PipDataFrame& frame) { return frame.frameKind == kind; });
}

}  // namespace

void DataTypeContainer::setDataType(DataType type) {
    dataType = type;
    port.setPortInfo(1, DATA_TYPE_YUV);
}

// With a buffer clasp, one of the n frames is an algorithm result: n = 3 gives one result and two
// base frames, while dataNum stays 3.
void DataTypeContainer::initializeDependency(int n, DataType type) {
    if (!hasDataDependency || !isFrameConsumer) return;
    dataNum = n;
    if (isBufferClasp) {
        frames.push_back({type, EV_TYPE_IGNORE, kAlgoResult});
        --n;
    }
    for (int i = 0; i < n; ++i) frames.push_back({type, EV_TYPE_IGNORE, kBaseFrame});
}

// Only one equal entry goes per call, and an unmatched frame removes nothing. A list that was
// never filled counts as satisfied.
bool DataTypeContainer::statisfierDataDependency(PipDataFrame& frame) {
    const auto values = [](const PipDataFrame& one) { return std::tie(one.dataType, one.evType, one.frameKind); };
    const auto found = std::find_if(frames.begin(), frames.end(),
                                    [&](const PipDataFrame& awaited) { return values(awaited) == values(frame); });
    if (found != frames.end()) frames.erase(found);
    return frames.empty();
}

bool DataTypeContainer::baseFrameCheck() const { return awaitsKind(frames, kBaseFrame); }

bool DataTypeContainer::algoResultFrameCheck() const { return awaitsKind(frames, kAlgoResult); }

}  // namespace android::pipeline
