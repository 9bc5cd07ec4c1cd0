#pragma once

#include "base/RequestActions.h"

#include <string>

namespace android {

// The elements of an array of the application, until the end of the scope.
class AppArray {
public:
    enum Type { Bytes, Ints };

    AppArray(const AppEnvironment& env, const std::string& reference, Type type);
    ~AppArray();
    AppArray(const AppArray&) = delete;
    AppArray& operator=(const AppArray&) = delete;

    const void* data() const { return mData; }  // null for an empty array
    int size() const { return mSize; }          // in elements

    // A traced block with the same content, which the caller frees; null for an empty array.
    void* copy(const char* file, int line) const;

private:
    TransactMap mRequest;
    const void* mData = nullptr;
    int mSize = 0;
    Type mType;
};

}  // namespace android
using android::AppArray;
