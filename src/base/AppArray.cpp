/*
 * Borrows an array of the application for the life of one object. The constructor asks for the
 * lock and takes address and length from the reply, and the destructor sends the same request map
 * back to unlock.
 */
#include "base/AppArray.h"

#include "base/VYNText.h"

#include <pictral/VYNMemTrace.h>

#include <cstring>

namespace android {

AppArray::AppArray(const AppEnvironment& env, const std::string& reference, Type type)
    : mRequest{{"jni_callback_env", env},
               {"jni_data_array", {reference}},
               {"jni_data_type", {type == Ints ? "_INT_BASIC_ARRAY_" : "_BYTE_BASIC_ARRAY_"}}},
      mType(type) {
    TransactMap reply;
    requestAction(JNI_ACTION_LOCK_ARRAY, &mRequest, &reply);
    const auto address = parseNumber<int64_t>(firstValue(reply, "jni_reply_array_ptr"), 0);
    const int size = parseNumber(firstValue(reply, "jni_reply_array_length"), 0);
    // Stored before the check below, so that the unlock request carries the address even when the
    // array counts as empty.
    mRequest["jni_data_array_ptr"] = {std::to_string(address)};
    if (address == 0 || size < 1) return;
    mData = reinterpret_cast<const void*>(address);
    mSize = size;
}

AppArray::~AppArray() {
    TransactMap reply;
    requestAction(JNI_ACTION_UNLOCK_ARRAY, &mRequest, &reply);
}

void* AppArray::copy(const char* file, int line) const {
    if (!mData) return nullptr;
    // Three elements make 12 bytes as Ints and 3 as Bytes; widening first keeps the product out of
    // int range limits.
    const size_t bytes = static_cast<size_t>(mSize) * (mType == Ints ? sizeof(int32_t) : 1);
    void* const block = VYNMemTrace::Native::malloc(bytes, file, line);
    if (block) memcpy(block, mData, bytes);
    return block;
}

}  // namespace android
