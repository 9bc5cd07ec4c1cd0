#pragma once

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>

namespace android {

// Fields of the store's small files. A failure is logged and sets the calling thread's mark: clear it before a record
// and look at it afterwards, and every writer and reader in between may go on without a result.
class VYNSerializeUtils {
public:
    static void clearError();
    static bool hasError();
    static void setError();

    static void serWrite(int fd, const void* data, size_t size);
    static void serRead(void* data, size_t size, size_t count, FILE* file);  // what is missing stays as it was
    static void serializeKVWrite(int fd, const KV& list);
    static void unSerializeKVRead(FILE* file, KV& list);  // appends
    static size_t memSizeofSKV(const KV& list);
    static void serializeStringWrite(int fd, const std::string& text);
    static void unSerializeStringRead(FILE* file, std::string& text);
    static void serializeBufferWrite(int fd, const void* data, uint64_t size);
    // A new traced block, unless the file says 0 or more than it holds.
    static void unSerializeBufferRead(FILE* file, uint64_t* size, void** data);
};

}  // namespace android
using android::VYNSerializeUtils;
