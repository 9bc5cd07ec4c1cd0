/*
 * Drives the extension library through one write: the constructor opens the file object over the
 * caller's buffer and begins writing, tag and data calls add to it, and ending the write gives the
 * final position. The buffer is used in place, so it must outlive the write.
 */
#include "base/FileExtender.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/companion/quillextfile.h>

#include <utility>

namespace android {
namespace {

constexpr int kInfo = 4;
constexpr const char* kTag = "FileExtender";

}  // namespace

FileExtender::FileExtender(unsigned char* data, int capacity, int dataLength) : mFile(quillExtCreate()) {
    VYN_LOG_PLATFORM(kInfo, kTag, "create FileExtender");
    if (!mFile) return;
    quillExtSetFindMore(mFile, false);
    // The writer stays null when the source is refused; setters then return -1 and ending returns
    // 0.
    if (quillExtSetSource(mFile, data, capacity, dataLength) == 0) mWriter = quillExtBeginWrite(mFile);
}

FileExtender::~FileExtender() {
    VYN_LOG_PLATFORM(kInfo, kTag, "~FileExtender");
    // The write has to end while the file object still exists.
    endWriteExtendsionData();
    if (mFile) quillExtDestroy(mFile);
}

int FileExtender::setExtensionTag(const std::string& tag) {
    VYN_LOG_PLATFORM(kInfo, kTag, "setExtensionTag, tag: %s", tag.c_str());
    return mWriter ? quillExtSetTag(mWriter, tag.c_str()) : -1;
}

int FileExtender::setExtensionData(const std::string& key, unsigned char* data, unsigned long size) {
    VYN_LOG_PLATFORM(kInfo, kTag, "setExtensionData, key: %s, buffer: %p, size: %zu", key.c_str(), data, size);
    // Refuses sizes beyond 32 bits, since the cast would cut 0x100000001 down to 1.
    if (!mWriter || size != static_cast<uint32_t>(size)) return -1;
    return quillExtAdd(mWriter, key.c_str(), data, static_cast<uint32_t>(size));
}

unsigned long FileExtender::endWriteExtendsionData() {
    // Clearing the writer first makes a second end, such as the destructor's, do nothing.
    return mWriter ? quillExtEndWrite(std::exchange(mWriter, nullptr)) : 0;
}

}  // namespace android
