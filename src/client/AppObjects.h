#pragma once

// What the library does with objects of the application: finds the native pointers behind them, reads its metadata and
// arrays, and makes its own threads known to the application's virtual machine. References are decimal texts.

#include "base/AppArray.h"
#include "base/RequestActions.h"

#include <pictral/AppRequests.h>
#include <pictral/PictralApi.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

using AppReferences = std::vector<std::string>;

// The pointer behind a reference, 0 without an answer. It is valid as long as the application keeps the object alive.
int64_t getPtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs, JNIAction action,
                           const std::string& inKey, const std::string& outKey);
int64_t getHardwareBufferPtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs);
int64_t getSufacePtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs);
// Metadata stands in a holder, whose address this is.
int64_t getMetadataPtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs);

// The block in a holder, as long as the application keeps that; null for 0 and for an empty holder.
camera_metadata* metadataInHolder(int64_t holder);
// Of a block that its owner may just be writing; null when that doesn't end.
camera_metadata* copyMetadataStruct(const camera_metadata* source);

void printObjectInfo(const object_info_t& objects);

// How a thread may call into the application.
struct attach_jvm_t {
    int64_t env = 0;           // 0: not at all
    bool isJvmThread = false;  // the thread is the application's own and stays attached
};

// Around each call into the application by the thread of the record, or by any thread without one. A thread with a
// record stays attached for thousands of calls; then the application may free what it gathered for the thread.
void attachJVMThread(JavaThreadAttachInfo* info, attach_jvm_t& out);
void dettachJVMThread(JavaThreadAttachInfo* info, bool isJvmThread);

}  // namespace android
using android::AppReferences;
using android::attach_jvm_t;
using android::attachJVMThread;
using android::copyMetadataStruct;
using android::dettachJVMThread;
using android::getHardwareBufferPtrFromOjectRef;
using android::getMetadataPtrFromOjectRef;
using android::getPtrFromOjectRef;
using android::getSufacePtrFromOjectRef;
using android::metadataInHolder;
using android::printObjectInfo;
