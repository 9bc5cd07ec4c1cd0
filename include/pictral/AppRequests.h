#pragma once

// What the library asks of the application that uses it: to do something with the application's own objects, which live
// in its virtual machine. The application answers on the calling thread, and the reply is complete when the call
// returns.

#include <pictral/Export.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

struct camera_metadata;

namespace android {

enum JNIAction : int32_t {
    JNI_ACTION_LOCK_BITMAP = 0,
    JNI_ACTION_UNLOCK_BITMAP = 1,
    JNI_ACTION_GET_BITMAP_INFO = 2,
    JNI_ACTION_GET_METADATA = 3,  // the pointers behind metadata, surfaces and hardware buffers
    JNI_ACTION_GET_SURFACE = 4,
    JNI_ACTION_GET_HARDWARE_BUFFER = 5,
    JNI_ACTION_NEW_GLOBAL_REF = 6,
    JNI_ACTION_DELETE_GLOBAL_REF = 7,
    JNI_ACTION_ATTACH_THREAD = 8,
    JNI_ACTION_DETACH_THREAD = 9,
    JNI_ACTION_LOCK_ARRAY = 11,
    JNI_ACTION_UNLOCK_ARRAY = 12,
    JNI_ACTION_NEW_ARRAY = 13,
    JNI_ACTION_GET_HEIF_FLAG = 14,
    JNI_ACTION_DO_HEIFPROCESS = 15,
    JNI_ACTION_ATTACH_BUFFER = 16,  // to a buffer queue
    JNI_ACTION_RETURN_RESULT = 17,
    JNI_ACTION_NEW_BITMAP = 18,
    JNI_ACTION_GET_COLOR_SPACE = 19,
    JNI_ACTION_SET_COLOR_SPACE = 20,
    JNI_ACTION_SET_GAINMAP = 21,
    JNI_ACTION_GET_GAINMAP = 22,
    JNI_ACTION_GET_GAINMAP_INFO = 23
};

// Texts by name; numbers, object references and addresses are decimal.
using TransactMap = std::map<std::string, std::vector<std::string>>;
using RequestActionFunc = int (*)(JNIAction action, TransactMap* request,
                                  TransactMap* reply);  // its result is not used

// The metadata in a holder of the application, by the holder's address: a copy that the caller frees, or with another
// kind than 2 the block itself, as long as the application keeps it. Null for 0 and for an empty holder.
PICTRAL_API camera_metadata* copyMetadata(long holder);
PICTRAL_API camera_metadata* getMetadataPtr(const std::string& holder, int kind);

}  // namespace android
using android::copyMetadata;
using android::getMetadataPtr;
using android::JNIAction;
using android::RequestActionFunc;
using android::TransactMap;
using enum android::JNIAction;

// A later function replaces the earlier one.
extern "C" PICTRAL_API void setRequestActionCallback(RequestActionFunc function);
