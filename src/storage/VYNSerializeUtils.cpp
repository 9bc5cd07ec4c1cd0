/*
 * Writes strings, key and value lists and raw blocks as binary fields, with the length before the
 * bytes and numbers in the machine's own byte order, and reads them back. Transfers end in
 * serWrite or serRead, which do no more input or output once the mark is set. No field says what
 * it is, so a reader has to ask for the same fields in the same order as the writer. Texts within
 * a list have lengths of 32 bits, single strings and blocks of 64.
 */
#include "storage/VYNSerializeUtils.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <sys/stat.h>

#include <cerrno>
#include <memory>
#include <utility>

namespace android {
namespace {

// One mark for each thread, so a failure in one does not spoil the record that another is working
// on.
thread_local bool failed = false;

// What a file can still give, so that no damaged length is believed.
uint64_t leftIn(FILE* file) {
    struct stat status;
    // ftello counts what the caller has consumed, whereas the descriptor's own offset would
    // include what stdio has read ahead. At 40 in a file of 100 bytes, 60 are left; if the
    // position or the size is unknown, the answer is 0.
    const off_t position = ftello(file);
    if (position < 0 || fstat(fileno(file), &status) != 0 || status.st_size < position) return 0;
    return status.st_size - position;
}

// The length is checked before the text grows, so a damaged length of some billions costs no
// memory.
void readText(FILE* file, std::string& text, uint64_t length) {
    if (length > leftIn(file)) return VYNSerializeUtils::setError();
    text.resize(length);
    VYNSerializeUtils::serRead(text.data(), 1, length, file);
}

}  // namespace

void VYNSerializeUtils::clearError() { failed = false; }
bool VYNSerializeUtils::hasError() { return failed; }
void VYNSerializeUtils::setError() { failed = true; }

void VYNSerializeUtils::serWrite(int fd, const void* data, size_t size) {
    if (failed || writeAll(fd, data, size)) return;
    VYN_LOGE(LOGIC, "VYN SerWrite Error!!!, accept: %zu, errno: %d", size, errno);
    setError();
}

// The result counts whole elements. A 4 byte length is read as one element, so with 3 bytes left
// fread gives 0 instead of 1 and the mark is set.
void VYNSerializeUtils::serRead(void* data, size_t size, size_t count, FILE* file) {
    const size_t result = failed ? 0 : fread(data, size, count, file);
    if (result == count) return;
    // Only the first failure is logged; later calls under the mark stay silent.
    if (!failed) VYN_LOGE(LOGIC, "VYN serRead Error!!!, res: %zu, accept: %zu, errno: %d", result, count, errno);
    setError();
}

void VYNSerializeUtils::serializeKVWrite(int fd, const KV& list) {
    const auto count = static_cast<uint32_t>(list.size());
    serWrite(fd, &count, sizeof(count));
    for (const auto& [key, value] : list) {
        for (const std::string* text : {&key, &value}) {
            const auto length = static_cast<uint32_t>(text->size());
            serWrite(fd, &length, sizeof(length));
            serWrite(fd, text->data(), length);
        }
    }
}

void VYNSerializeUtils::unSerializeKVRead(FILE* file, KV& list) {
    uint32_t count = 0;
    serRead(&count, sizeof(count), 1, file);
    // A damaged count cannot keep the loop going, as the first failed read ends it. Pairs read
    // until then stay in the list.
    for (; count > 0 && !failed; --count) {
        params_key_value_t pair;
        for (std::string* text : {&pair.key, &pair.value}) {
            uint32_t length = 0;
            serRead(&length, sizeof(length), 1, file);
            readText(file, *text, length);
        }
        if (!failed) list.push_back(std::move(pair));
    }
}

// Must match serializeKVWrite byte for byte: one pair of "a" and "12" takes 4 + 2 * 4 + 1 + 2 =
// 15.
size_t VYNSerializeUtils::memSizeofSKV(const KV& list) {
    size_t size = sizeof(uint32_t);
    for (const auto& [key, value] : list) size += 2 * sizeof(uint32_t) + key.size() + value.size();
    return size;
}

void VYNSerializeUtils::serializeStringWrite(int fd, const std::string& text) {
    serializeBufferWrite(fd, text.data(), text.size());
}

void VYNSerializeUtils::unSerializeStringRead(FILE* file, std::string& text) {
    uint64_t length = 0;
    serRead(&length, sizeof(length), 1, file);
    readText(file, text, length);
}

void VYNSerializeUtils::serializeBufferWrite(int fd, const void* data, uint64_t size) {
    serWrite(fd, &size, sizeof(size));
    if (data && size > 0) serWrite(fd, data, size);
}

// The block goes to the caller only when it has been read completely. In all other cases the size
// is 0 and *data is left untouched.
void VYNSerializeUtils::unSerializeBufferRead(FILE* file, uint64_t* size, void** data) {
    *size = 0;
    uint64_t length = 0;
    serRead(&length, sizeof(length), 1, file);
    if (failed) return;
    if (length == 0) {
        VYN_LOGI(LOGIC, "unSerializeBufferRead, not invalid with read size: %zu !!", size_t{length});
        return;
    }
    // The owner frees the block if the read below fails.
    std::unique_ptr<void, NativeFree> block(length <= leftIn(file) ? VYN_MALLOC(length) : nullptr);
    if (!block) return setError();
    serRead(block.get(), 1, length, file);
    if (failed) return;
    *size = length;
    *data = block.release();
}

}  // namespace android
