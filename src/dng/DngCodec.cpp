/*
 * Writes a capture as a DNG, compressed by a companion library or, failing that, uncompressed by
 * DNGCreator. Registering maps the library when the configuration asks for compression, and each
 * image reads the configuration anew, so it can change between images. If the library leaves the
 * file empty, the image goes to DNGCreator through a copy of the descriptor. The mapping and its
 * entry are shared state, read and set under one mutex.
 */
#include "dng/DngCodec.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNLibrary.h"
#include "dng/DNGCreator.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/companion/quilldng.h>

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <utility>

namespace android {
namespace {

// The companion that compresses. It stays mapped once opened, so its entry may be called without the mutex.
struct DngSdkWrapper {
    std::mutex mutex;
    void* library = nullptr;
    decltype(&DngSdkWrapperEncode) encode = nullptr;
} gDngSdkWrapper;

std::atomic<bool> gIsCompressed = false;  // as the configuration said last

bool readIsCompressed() {
    gIsCompressed = VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.dngsdk.compress.enable", false, "");
    return gIsCompressed;
}

int dngWrapperLoadLib() {
    constexpr char kPath[] = "/odm/lib64/libquilldng.so";
    std::lock_guard lock(gDngSdkWrapper.mutex);
    // A library that is mapped but lacks the entry answers -1 here without being opened again.
    if (gDngSdkWrapper.library) return gDngSdkWrapper.encode ? 0 : -1;
    gDngSdkWrapper.library = vynOpenLibrary(kPath, RTLD_LAZY);
    if (!gDngSdkWrapper.library) {
        VYN_LOGE(ALGO_DNG, "%s dlopen failed %s", kPath, dlerror());
        return -1;
    }
    if (!vynFindEntry(gDngSdkWrapper.library, "DngSdkWrapperEncode", gDngSdkWrapper.encode)) {
        VYN_LOGE(ALGO_DNG, "loadlibrary: find DngSdkWrapperEncode failed");
        return -1;
    }
    VYN_LOGI(ALGO_DNG, "dlsym OK");
    return 0;
}

void dngWrapperUnLoadLib() {
    std::lock_guard lock(gDngSdkWrapper.mutex);
    if (!gDngSdkWrapper.library) return;
    dlclose(std::exchange(gDngSdkWrapper.library, nullptr));
    gDngSdkWrapper.encode = nullptr;
    VYN_LOGI(ALGO_DNG, "close DngSdkWrapper handle");
}

// The companion closes the descriptor and gives no status; it is told by the file. -1: written; else a descriptor of
// the file, which is still empty.
template <class F>
int encodeCompressed(F* encode, int fd, const PictralData* data, void* codecBuffer) {
    // The copy outlives the encoder's closing of fd and refers to the same open file, so it can
    // tell afterwards what was written. Without a copy the encoder isn't tried, and fd itself goes
    // back still open.
    const int file = dup(fd);
    if (file < 0) return fd;
    const off_t start = lseek(file, 0, SEEK_CUR);
    encode(fd, data, codecBuffer);
    struct stat status;
    // A regular file of size 0 shows that nothing was written. The offset is shared between
    // copies, so it is put back to where it stood before the encoder ran. In other cases, a pipe
    // for example, the image counts as written, lest a second one follow it.
    if (fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_size == 0 &&
        lseek(file, start, SEEK_SET) == start)
        return file;
    close(file);
    return -1;
}

}  // namespace

int dngCodecRegister(void*) {
    const bool isCompressed = readIsCompressed();
    if (!isCompressed) {
        VYN_LOGI(ALGO_DNG, "gUseAdobeDngSdk: %d", isCompressed);
        return 0;
    }
    const AutoTimeCalculater timer("dngCodecRegister", 0, 0);
    VYN_TRACE("dngCodecRegister");
    VYN_LOGI(ALGO_DNG, "dngCodecRegister E");
    const int status = dngWrapperLoadLib();
    VYN_LOGI(ALGO_DNG, "dngCodecRegister X");
    return status;
}

int dngCodecUnRegister() {
    if (!gIsCompressed) return 0;
    const AutoTimeCalculater timer("dngCodecUnRegister", 0, 0);
    VYN_TRACE("dngCodecUnRegister");
    VYN_LOGI(ALGO_DNG, "dngCodecUnRegister E");
    dngWrapperUnLoadLib();
    VYN_LOGI(ALGO_DNG, "dngCodecUnRegister X");
    return 0;
}

int dngCodecProcess(const int& fd, const unsigned& width, const unsigned& height, const PictralData* data,
                    void* codecBuffer) {
    int file = fd;
    if (readIsCompressed()) {
        std::unique_lock lock(gDngSdkWrapper.mutex);
        const auto encode = gDngSdkWrapper.encode;
        lock.unlock();
        if (encode) {
            file = encodeCompressed(encode, fd, data, codecBuffer);
            if (file < 0) return 0;
            VYN_LOGW(ALGO_DNG, "no compressed DNG, an uncompressed one is written");
        }
    }
    // Here file is either fd or its copy, and DNGCreator takes it over and closes it.
    return DNGCreator().dngUncompressedEncode(file, width, height, *data, static_cast<AHardwareBuffer*>(codecBuffer));
}

}  // namespace android
