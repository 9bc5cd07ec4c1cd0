/*
 * Carries the outcome of a capture from the library's thread to the one that waits, then saves and
 * reports it. onResult() copies what the callback brings with readResult() and fulfils g_result;
 * waitForResult() shows progress until that has happened, and report() writes the file. The
 * promise is fulfilled once and its future taken once, so this path serves a single capture in a
 * run of the program.
 */
#include "Result.h"

#include <pictral/VynBuffer.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <future>
#include <sstream>
#include <string_view>
#include <utility>

namespace {

std::promise<Result> g_result;

// Its description stands in the picture's XMP data.
bool hasGainMap(const std::vector<uint8_t>& jpeg) {
    constexpr std::string_view kName = "hdrgm:Version";
    return std::search(jpeg.begin(), jpeg.end(), kName.begin(), kName.end()) != jpeg.end();
}

}  // namespace

// Gives the first value with that key. A missing key and an empty value look the same to the
// caller.
std::string find(const KV& params, const std::string& key) {
    for (const auto& param : params)
        if (param.key == key) return param.value;
    return {};
}

Result readResult(int type, const callback_data_t& from) {
    constexpr uint64_t kRaw = 2;
    Result result;
    KV info;
    camVynSetResultInfo(from, type, info);
    result.times = find(info, "resultinfo_vyn_proc_times");
    result.errors = find(info, "framework_error_code") + find(info, "capture_error_code");
    // A message without a picture leaves the file empty, by which hasPicture() knows a failure;
    // times and errors are filled in either way.
    if (type == CALLBACK_MSG_CAPTURE_RESULT && from.codecSize > 0) {
        const PlaneLock lock(from.image.imageBuffer, kLockRead);
        const uint8_t* bytes = lock.planes.planes[0].data;
        if (lock) result.file.assign(bytes, bytes + from.codecSize);
        result.isRaw = from.outputFormat == kRaw;
        result.width = static_cast<int>(from.imageWidth);
        result.height = static_cast<int>(from.imageHeight);
    }
    return result;
}

RawFile::RawFile() : mFile(memfd_create("raw", MFD_CLOEXEC)) {}
RawFile::~RawFile() { close(mFile); }

// The copy refers to the same file in memory, so what the library writes is still there for
// content() after it has closed its descriptor.
std::string RawFile::descriptor() const { return std::to_string(fcntl(mFile, F_DUPFD_CLOEXEC, 0)); }

std::vector<uint8_t> RawFile::content() const {
    // lseek gives the size, or -1 on failure, which becomes an empty result here.
    std::vector<uint8_t> content(std::max<off_t>(0, lseek(mFile, 0, SEEK_END)));
    for (size_t done = 0; done < content.size();) {
        const ssize_t count = pread(mFile, &content[done], content.size() - done, static_cast<off_t>(done));
        // pread may bring less than was asked for, hence the loop. An error or an early end gives
        // nothing rather than half a picture.
        if (count <= 0) return {};
        done += count;
    }
    return content;
}

// Called on a thread of the library.
void onResult(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
    if (results.empty()) return;
    // Released images are an ordinary message; only with this mark do they mean that no picture
    // will come.
    const bool isFailure =
        type == CALLBACK_MSG_RELEASE_IMAGES && find(results.front().params, "capture_ended_without_picture") == "true";
    // A failure fulfils the promise as well, or waitForResult() would never return.
    if (type == CALLBACK_MSG_CAPTURE_RESULT || isFailure) g_result.set_value(readResult(type, results.front()));
}

void showProgress(const std::function<bool()>& wait) {
    const char* progress = "Processing";
    do {
        fputs(progress, stdout);
        fflush(stdout);
        progress = ".";
    } while (!wait());
    puts("");
}

Result waitForResult() { return waitFor(g_result.get_future()); }

Result waitFor(std::future<Result> result) {
    // wait_for returns as soon as the result is there, so the last dot costs no full second.
    showProgress([&] { return result.wait_for(std::chrono::seconds(1)) == std::future_status::ready; });
    return result.get();
}

bool report(const Result& result, const Options& options) {
    if (!result.errors.empty()) fprintf(stderr, "The library reports errors: %s\n", result.errors.c_str());
    if (!result.hasPicture()) {
        fputs(
            "There is no picture. For the library's log see "
            "examples/phone/odm/etc/camera/config/kelmar_camera_vyn_log\n",
            stderr);
        return false;
    }
    if (!writeFile(options.output, result.file)) return false;
    std::istringstream stages(result.times);
    for (std::string stage; std::getline(stages, stage, ',');) {
        // The last colon separates the time, so a name may contain colons itself: "a:b:120" prints
        // 120 ms for "a:b".
        const size_t colon = stage.rfind(':');
        printf("%8s ms  %s\n", stage.substr(colon + 1).c_str(), stage.substr(0, colon).c_str());
    }
    if (options.isHdr && !hasGainMap(result.file))
        puts("Nothing in it is brighter than white: it is a plain JPEG, not an Ultra HDR one");
    printf("The picture of %d x %d is in %s\n", result.width, result.height, options.output.c_str());
    return true;
}
