// Deleted jobs that stay for the developers, by the reason of their deletion and by picture.

#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/PixelFormats.h"
#include "storage/VYNIOController.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <functional>

namespace android {
namespace {

// Reasons and titles come from the client.
bool isFolderName(const std::string& name) {
    // The name must be a single path component: "a/b" would lead into another folder and ".." out
    // of the intended one. Callers put a name of their own in place of a refused one.
    return !name.empty() && name != "." && name != ".." && !containsSubStr(name, "/");
}

// Only the first file whose name starts with "type3" is asked for a title. If that title is
// missing or no folder name, the search ends all the same and the job's number is used: job 42
// gives "IMG_UNKOWN42".
std::string pictureName(const JobInfo& job, const std::string& directory) {
    for (const std::string& name : VYNFileStorage::listFiles(directory.c_str())) {
        if (!VYNFileStorage::startWith(name, "type3")) continue;
        KV title;
        VYNFileStorage::loadKVSelect((directory + "/" + name).c_str(), title, "picture_title", "");
        if (!title.empty() && isFolderName(title.front().value)) return title.front().value;
        break;
    }
    return "IMG_UNKOWN" + std::to_string(job.jobId);
}

const char* extensionOf(uint32_t format) {
    switch (format) {
        case kRaw16:
            return ".raw16";
        case kRaw10:
            return ".raw10";
        case kYv12:
            return ".yv12";
        default:
            return ".raw";
    }
}

// Bare pixels carry no header, so the file name has to tell how to read them. A picture of 64 x 48
// with a stride of 80 gets "_64x48_stride_80_format_", followed by the format's number, the task
// and the extension. If the lock fails, no file is written.
void dumpPixels(AHardwareBuffer* buffer, const std::string& begin, const Task& task) {
    const PlaneLock lock(buffer, kLockReadWrite);
    if (!lock) return;
    const VynBufferPlanes& planes = lock.planes;
    const std::string path = begin + "_" + std::to_string(planes.width) + "x" + std::to_string(planes.height) +
                             "_stride_" + std::to_string(planes.planes[0].rowStride) + "_format_" +
                             std::to_string(planes.format) + "_" + VYNFileStorage::getStr(task) +
                             extensionOf(planes.format);
    VYNDump::dumpImage(path.c_str(), planes.planes[0].data, planes.size);
}

}  // namespace

// Mode 2 and above keeps every job, mode 1 all but those with the two reasons named here, and
// lower modes none.
bool VYNIOController::isKept(const std::string& reason) const {
    return mKeepMode >= 2 || (mKeepMode == 1 && reason != "media_has_been_deleted" && reason != "finish");
}

// The property is read once for a reason and then remembered in mKeepLimits, so a later change of
// it has no effect on this controller.
size_t VYNIOController::keepLimit(const std::string& reason) {
    constexpr int kDefault = 10;
    // The default is entered at once, which is why a negative count needs no assignment: -1 leaves
    // 10 in place. A count of 0 is accepted and keeps nothing.
    const auto [entry, isNew] = mKeepLimits.try_emplace(reason, kDefault);
    if (isNew) {
        const std::string name = "vendor.kelmar.camera.debug.keep_raw_data." + reason + "_max_count";
        const int count = parseNumber<int>(vynGetProp(name.c_str()), kDefault);
        if (count < 0)
            VYN_LOGW(LOGIC, "count=%d is negative, set to default=%d!", count, kDefault);
        else
            entry->second = count;
    }
    return entry->second;
}

// Moves one directory of the job to backup, reason, picture and job name below the root, removes
// the job's other directories and then trims the reason's folder to its limit.
void VYNIOController::keepJob(const JobInfo& job, std::string reason) {
    // The reason becomes a folder, a key of mKeepLimits and part of a property name, so it is
    // replaced before any of these uses.
    if (!isFolderName(reason)) reason = "unkown";
    VYN_LOGI(LOGIC, "deleteReason=%s", reason.c_str());
    const size_t limit = keepLimit(reason);
    const std::vector<std::string> directories = VYNFileStorage::findJobDirectories(job, mRoot);
    if (directories.empty()) {
        VYN_LOGE(LOGIC, "Not found jobId(%lld) in FileSystem", (long long)job.jobId);
        return;
    }
    const std::string& directory = directories.front();
    const std::string reasonDirectory = mRoot + "/backup/" + reason;
    const std::string name = pictureName(job, directory), pictureDirectory = reasonDirectory + "/" + name;
    const std::string destination = pictureDirectory + "/job_" + VYNFileStorage::getJobName(job);
    VYNFileStorage::createDirectory(pictureDirectory);
    VYN_LOGI(LOGIC, "move job %s to %s", directory.c_str(), destination.c_str());
    const bool isMoved = VYNFileStorage::moveDirectory(directory, destination);
    if (isMoved) VYNFileStorage::syncDirectory(mRoot);
    // The comparison is by address, as directory refers to an element of this very list. The moved
    // directory is skipped; after a failed move it is deleted like the rest, so the job leaves the
    // store either way.
    for (const std::string& rest : directories)
        if (&rest != &directory || !isMoved) VYNFileStorage::deleteJob(rest, mRoot);
    if (isMoved && mUnpackKept) unpackJob(destination, pictureDirectory + "/unpack", name);

    // Folders of pictures are counted, not jobs: several jobs with one title share a folder and go
    // together, with what was unpacked from them.
    std::vector<std::string> kept = VYNFileStorage::listFolders(reasonDirectory.c_str());
    // Names are sorted downwards as text and the smallest go first. With a limit of 2, IMG_3,
    // IMG_2 and IMG_1 lose IMG_1. The folder just filled has no privilege and may be the one that
    // goes.
    std::sort(kept.begin(), kept.end(), std::greater<>());
    for (; kept.size() > limit; kept.pop_back())
        VYNFileStorage::deleteDirectory(reasonDirectory + "/" + kept.back(), mRoot);
}

void VYNIOController::unpackJob(const std::string& jobDir, const std::string& outDir, const std::string& name) {
    VYNFileStorage::createDirectory(outDir);
    VYN_LOGI(LOGIC, "unpack job to %s", outDir.c_str());
    for (const Task& task : VYNFileStorage::filterTask(VYNFileStorage::listFiles(jobDir.c_str()))) {
        CacheItem item;
        VYNFileStorage::loadAddFrameGroup((jobDir + "/" + VYNFileStorage::getStr(task)).c_str(), &item, kReadAll);
        if (item.imageInfo.imageBuffer) dumpPixels(item.imageInfo.imageBuffer, outDir + "/" + name, task);
        // Done inside the loop, so that the data of a single task is held at a time, however many
        // the job has.
        VYNFileStorage::releaseOneTask(item, nullptr);
    }
}

}  // namespace android
