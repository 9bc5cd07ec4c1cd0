/*
 * Fills PictralData records from key-value lists. takeParams copies the pairs into the record's
 * parameter holder, and the other take functions read typed fields back out of that holder, so
 * they find nothing until it has run. limitMetaIndex comes last, since it needs the final
 * frameNum.
 */
#include "manager/WorkRecords.h"

#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/Names.h"

#include <pictral/companion/quillalgos.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

namespace android {

RecordPtr makeRecord(VYNVendorTagMap* vendorTags) {
    RecordPtr record(VYN_NEW(PictralData));
    record->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    record->pParamsHolder->ownsBlocks = false;
    record->pVendorTAG = vendorTags;
    return record;
}

void takeParams(PictralData& record, const KV& params) {
    for (const auto& [key, value] : params)
        if (!isManagersParam(key)) record.pParamsHolder->set(key, value);
    // Reads from the holder and not from the list, so it has to follow the loop; with duplicate
    // keys the ids then agree with the stored parameters.
    takeCameraIds(record);
}

void takeCameraIds(PictralData& record) {
    readNumber(record.param("camera_id"), record.cameraId);
    readNumber(record.param("logic_camera_id"), record.logicCameraId);
}

void takeIdentity(PictralData& record) { readNumber(record.param("identity"), record.identity); }

void takeFrameFields(PictralData& record) {
    readNumber(record.param("app_algo_flag"), record.appAlgoFlag);
    int32_t number = 0;  // counted from 1
    // Raising the number to 1 before subtracting keeps the index from going negative: 3 becomes 2,
    // while 0 and -5 both become 0. The upper end is left to limitMetaIndex.
    if (readNumber(record.param("meta_index"), number)) record.metaIndex = std::max(number, 1) - 1;
}

VYNCapMode captureModeOf(const PictralData& record, VYNCapMode other) {
    const std::string name = record.param("capture_mode");
    // Uses the record's cameraId field, so takeCameraIds must have run before.
    return name.empty() || record.param("camera_id").empty() ? other : getVYNCapMode(name, record.cameraId);
}

bool isDeferred(const PictralData& record) { return record.param("capture_job_type", -1) == 1; }

std::vector<std::string> splitNames(const std::string& list) {
    std::vector<std::string> names;
    splitString(list, names, ",");
    return names;
}

std::string takeAlgos(PictralData& record, std::vector<std::string>& names, const std::string& disabled,
                      AlgoPiece piece) {
    vectorAbandon(disabled, names);
    std::string text;
    for (size_t i = 0; i < names.size(); ++i) {
        const AlgoType type = algoStringToType(names[i]);
        // Keeps algoFlag within the algorithm table. A skipped name still counts for position and
        // size: with an unknown name in the middle of three, the pieces get positions 0 and 2 and
        // size 3.
        if (type < 1 || type >= kAlgoTableSize) continue;
        record.algoFlag.push_back(type);
        text += piece(static_cast<int>(i), type, static_cast<int>(names.size()));
    }
    return text;
}

void limitMetaIndex(PictralData& record) {
    // The inner max gives clamp a valid range when there are no frames. With 4 frames index 9
    // becomes 3, and with 0 frames the index becomes 0.
    record.metaIndex = std::clamp(record.metaIndex, 0, std::max(record.frameNum - 1, 0));
}

void setAddress(VYNParamsHolder& params, const std::string& key, const void* address) {
    params.set(key, static_cast<int64_t>(reinterpret_cast<intptr_t>(address)));
}

std::string formatText(const char* format, ...) {
    char text[256];
    va_list args;
    va_start(args, format);
    // Cuts longer text to 255 characters, as the last byte is for the terminator.
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    return text;
}

}  // namespace android
