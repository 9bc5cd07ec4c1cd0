#pragma once

// How the capture managers make work records out of the parameter lists of their clients.

#include <pictral/PictralData.h>
#include <pictral/VYNMemTrace.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace android {

struct RecordDelete {
    void operator()(PictralData* record) const { VYN_DELETE(record); }
};
using RecordPtr = std::unique_ptr<PictralData, RecordDelete>;

// An empty record with parameters of its own. Clients hand one list to several calls, so only the record that is
// processed in the end may own the blocks which the list names by address: that one sets ownsBlocks.
RecordPtr makeRecord(VYNVendorTagMap* vendorTags);

// Copies every pair into the record's parameters, where the last of a key wins, and takes the camera ids from them.
// Fields that the parameters do not name stay as they are.
void takeParams(PictralData& record, const KV& params);
// Whether the frames go to the algorithms one by one also says who owns them. The manager decides it when they come.
inline bool isManagersParam(const std::string& key) { return key == "need_call_add_frame"; }
void takeCameraIds(PictralData& record);
void takeIdentity(PictralData& record);
void takeFrameFields(PictralData& record);  // the application's flag and the base frame
// The mode that the parameters name together with a camera, else the other one.
VYNCapMode captureModeOf(const PictralData& record, VYNCapMode other);
bool isDeferred(const PictralData& record);  // a capture that is stored first and processed later

// Takes the disabled names out of the list and appends the algorithms of the others to the record's. Gives a text for
// the log: one piece for each algorithm, made by a function of (position in the list, type, size of the list).
using AlgoPiece = std::string (*)(int index, AlgoType type, int size);
std::string takeAlgos(PictralData& record, std::vector<std::string>& names, const std::string& disabled,
                      AlgoPiece piece);
std::vector<std::string> splitNames(const std::string& list);

// Keeps the base frame among the record's frames.
void limitMetaIndex(PictralData& record);

// Addresses travel as decimal text.
void setAddress(VYNParamsHolder& params, const std::string& key, const void* address);
template <class T>
T* getAddress(const PictralData& record, const std::string& key) {
    return reinterpret_cast<T*>(record.param<int64_t>(key, 0));
}

// Text of a printf format, for log pieces.
std::string formatText(const char* format, ...) __attribute__((format(printf, 1, 2)));

}  // namespace android
using android::captureModeOf;
using android::formatText;
using android::getAddress;
using android::isDeferred;
using android::limitMetaIndex;
using android::makeRecord;
using android::RecordPtr;
using android::setAddress;
using android::splitNames;
using android::takeAlgos;
using android::takeCameraIds;
using android::takeFrameFields;
using android::takeIdentity;
using android::takeParams;
