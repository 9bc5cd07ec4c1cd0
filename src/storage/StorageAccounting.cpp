// Lists of items in memory, what they and the files weigh, and which job is written next.

#include "storage/VYNFileStorage.h"

#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNThreadPool.h>
#include <pictral/VynBuffer.h>

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <utility>

namespace android {
namespace {

// Looks the directory up once for all files. A file that cannot be read adds 0 and does not stop
// the sum.
template <class Files, class Name>
uint64_t sumOfFiles(const JobInfo& job, const std::string& root, const Files& files, Name&& nameOf) {
    const std::string directory = VYNFileStorage::findJobDirectory(job, root);
    uint64_t total = 0;
    for (const auto& file : files) total += VYNFileStorage::getFileSize(directory + "/" + nameOf(file));
    return total;
}

std::string taskName(const Task& task) { return VYNFileStorage::getStr(task); }

std::string firstLine(FILE* file) {
    char text[64] = "";
    if (!fgets(text, sizeof text, file)) return "";
    // Without a line break strcspn returns the length, and the terminator is merely written over
    // itself. A longer line is cut at 63 characters.
    text[strcspn(text, "\n")] = '\0';
    return text;
}

// The total that a line of the statistics holds; 0, and a log line, for one that is no number.
int64_t totalOf(const std::string& line) {
    const size_t odd = line.find_first_not_of("-0123456789");
    if (odd != std::string::npos)
        VYN_LOGE(LOGIC, "char %c is not digit %s", line[odd], line.c_str());
    else if (line.find('-', 1) == std::string::npos)
        return parseNumber<int64_t>(line, 0);
    return 0;
}

// The new total never falls below 0: 100 less 300 gives 0. If the sum or difference overflows, the
// old total is kept.
int64_t changed(int64_t total, int64_t size, bool add) {
    int64_t result;
    const bool overflow =
        add ? __builtin_add_overflow(total, size, &result) : __builtin_sub_overflow(total, size, &result);
    return overflow ? total : std::max<int64_t>(result, 0);
}

}  // namespace

// ---- sizes on disk

uint64_t VYNFileStorage::getFileSize(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) == 0) return status.st_size;
    VYN_LOGE(LOGIC, "Failed to get file size for %s", path.c_str());
    return 0;
}

uint64_t VYNFileStorage::getFileSize(const JobInfo& job, const std::vector<std::string>& names,
                                     const std::string& root) {
    return sumOfFiles(job, root, names, [](const std::string& name) { return name; });
}

uint64_t VYNFileStorage::getFileSize(const JobInfo& job, const std::vector<Task>& tasks, const std::string& root) {
    return sumOfFiles(job, root, tasks, taskName);
}

uint64_t VYNFileStorage::getOneJobMemSize(const JobInfo& job, const std::vector<Task>& tasks, const std::string& root) {
    std::vector<Task> frames;
    // Only the items that carry a frame count, as in the overload for items in memory, which adds
    // up buffer sizes instead of file sizes.
    std::copy_if(tasks.begin(), tasks.end(), std::back_inserter(frames),
                 [](const Task& task) { return task.type == DEFER_ADD; });
    return getFileSize(job, frames, root);
}

uint64_t VYNFileStorage::calculateDirectorySize(const std::string& directory) {
    uint64_t total = 0;
    for (const std::string& name : listFiles(directory.c_str())) total += getFileSize(directory + "/" + name);
    for (const std::string& name : listFolders(directory.c_str()))
        total += calculateDirectorySize(directory + "/" + name);
    return total;
}

void VYNFileStorage::writeJobFileSizeToFile(int64_t size, bool add) {
    // Made with new and never destroyed, so a thread that still runs while the process exits does
    // not meet a dead mutex.
    static std::mutex& oneAtATime = *new std::mutex;
    const std::string directory = "/data/system/camera_fernlow/jobSize/", path = directory + "deferjob_size.txt";
    using File = std::unique_ptr<FILE, int (*)(FILE*)>;
    // Held over both reading and writing. Otherwise two threads could start from the same total,
    // and one of the changes would be lost.
    const std::lock_guard lock(oneAtATime);

    createDirectory(directory);
    int64_t result = 0;
    if (const File file(fopen(path.c_str(), "re"), fclose); file) {
        const std::string line = firstLine(file.get());
        result = changed(totalOf(line), size, add);
        VYN_LOGI(LOGIC, " last size %s, result %lld", line.c_str(), (long long)result);
    } else {
        VYN_LOGE(LOGIC, "open fail erro =%s", strerror(errno));
    }
    // Opening for writing empties the file, so the old total has to be read by now; the reader was
    // closed at the end of the if above. If the file cannot be opened, unique_ptr holds null and
    // calls no fclose.
    if (const File file(fopen(path.c_str(), "we"), fclose); file) fprintf(file.get(), "%lld\n", (long long)result);
}

// ---- lists of items

size_t VYNFileStorage::getJobCount(const std::vector<CacheItem>& items) {
    // Counts the places where the id changes, so the items of a job must stand together: ids 7, 7,
    // 9 give 2, but 7, 9, 7 give 3.
    size_t count = items.empty() ? 0 : 1;
    for (size_t i = 1; i < items.size(); ++i) count += items[i].jobId != items[i - 1].jobId;
    return count;
}

size_t VYNFileStorage::getItemCountByJobId(const std::vector<CacheItem>& items, int64_t jobId) {
    return std::count_if(items.begin(), items.end(), [=](const CacheItem& item) { return item.jobId == jobId; });
}

// Repeated hashes stay in the list, one for each frame, so that BufMap::dec takes off as many
// holds as there were frames. A hash of 0 stays in too; BufMap ignores it.
std::vector<int32_t> VYNFileStorage::getHashList(const std::vector<CacheItem>& items) {
    std::vector<int32_t> hashes;
    for (const CacheItem& item : items)
        if (item.task.type == DEFER_ADD) hashes.push_back(item.imageInfo.hash);
    return hashes;
}

uint64_t VYNFileStorage::getOneJobMemSize(const std::vector<CacheItem>& items) {
    uint64_t total = 0;
    for (size_t i = 0; i < items.size(); ++i) {
        if (items[i].task.type != DEFER_ADD) continue;
        VynBufferDesc desc;
        camVynBufferDesc(items[i].imageInfo.imageBuffer, &desc);
        total += desc.sizeNoPadding;
        VYN_LOGD(LOGIC, "[%zu/%zu] %s %s", i, items.size(), getStr(items[i]).c_str(), desc.toStr().c_str());
    }
    return total;
}

// A job is complete if it has as many items as its first item says, and if all of them agree on
// that number and on the job id. Neither the order nor the types of the items are checked.
bool VYNFileStorage::isValidJob(const std::vector<CacheItem>& items) {
    if (items.empty()) {
        VYN_LOGE(LOGIC, "empty job");
        return false;
    }
    const CacheItem& first = items.front();
    const uint64_t count = first.task.cnt;
    if (items.size() != count) {
        VYN_LOGE(LOGIC, "invalid cnt jobSize(%zu) cnt(%llu)", items.size(), (unsigned long long)count);
        return false;
    }
    for (size_t i = 0; i < items.size(); ++i) {
        if (items[i].jobId != first.jobId) {
            VYN_LOGE(LOGIC, "[%zu/%zu] expect jobId(%lld) get jobId(%lld)", i, items.size(), (long long)first.jobId,
                     (long long)items[i].jobId);
            return false;
        }
        if (items[i].task.cnt != count) {
            VYN_LOGE(LOGIC, "[%zu/%zu] expect cnt(%llu) get cnt(%llu)", i, items.size(), (unsigned long long)count,
                     (unsigned long long)items[i].task.cnt);
            return false;
        }
    }
    return true;
}

void VYNFileStorage::removeByJobId(std::vector<CacheItem>& items, int64_t jobId) {
    std::erase_if(items, [=](const CacheItem& item) { return item.jobId == jobId; });
}

// Moves the items of one job to a new list in their old order. Nothing is released: the copies
// share the pointers of the removed items, and the caller is now the one to give them back.
std::vector<CacheItem> VYNFileStorage::pop(std::vector<CacheItem>& items, int64_t jobId) {
    std::vector<CacheItem> taken;
    for (CacheItem& item : items)
        if (item.jobId == jobId) taken.push_back(item);
    removeByJobId(items, jobId);
    return taken;
}

std::vector<CacheItem> VYNFileStorage::popMin(std::vector<CacheItem>& items) {
    return items.empty() ? std::vector<CacheItem>() : pop(items, getMinJobId(items));
}

int64_t VYNFileStorage::getMinJobId(const std::vector<CacheItem>& items) {
    const auto smallest = std::min_element(items.begin(), items.end(),
                                           [](const CacheItem& a, const CacheItem& b) { return a.jobId < b.jobId; });
    // An empty list gives 0, which looks the same as a job with id 0.
    return smallest == items.end() ? 0 : smallest->jobId;
}

// ---- writing

bool VYNFileStorage::pushToWritePool(std::vector<CacheItem>& items, int64_t jobId, const std::string& root,
                                     BufMap& bufMap, MemMap& memMap, VYNThreadPool& pool, VYNDataCallback callback,
                                     EnvParams& env) {
    const auto first =
        std::find_if(items.begin(), items.end(), [=](const CacheItem& item) { return item.jobId == jobId; });
    if (first == items.end()) return false;
    const JobInfo job{first->jobType, first->groupId, jobId, false};
    // Comes before pop, so that after a failure the items are still in the list for another
    // attempt.
    if (createDirectory(getJobDirectory(job, root)) != 0) return false;

    VYN_LOGI(LOGIC, "Push minJobId(%lld) to writingPool", (long long)jobId);
    const std::vector<CacheItem> taken = pop(items, jobId);
    const auto left = std::make_shared<Leftover>();
    // Must be the full number before the first task is posted: tasks may start at once, and the
    // one that brings the count to 0 ends the job.
    left->count = taken.size();
    left->bufMap = &bufMap;
    left->memMap = &memMap;
    left->hashes = getHashList(taken);
    left->job = job;
    for (const CacheItem& item : taken) pool.postJob(kStorePriority, writeOneTask, item, callback, left, &env, root);
    return true;
}

bool VYNFileStorage::pushMinToWritePool(std::vector<CacheItem>& items, const std::string& root, BufMap& bufMap,
                                        MemMap& memMap, VYNThreadPool& pool, VYNDataCallback callback, EnvParams& env) {
    // For an empty list the id is 0, no item matches it, and the result is false.
    return pushToWritePool(items, getMinJobId(items), root, bufMap, memMap, pool, callback, env);
}

void VYNFileStorage::updateEnvParams(const KV& params, EnvParams& env) {
    // A key that is missing leaves its field marked as not reported, and EnvParams::update then
    // keeps the earlier value.
    EnvData data;
    std::string text;
    // The fallback of -1 becomes all bits set in the unsigned field, which is just the mark for
    // not reported. Text that cannot be parsed therefore changes nothing.
    if (searchByKey(params, "pulvane_pressure_io_level", text)) data.ioLevel = parseNumber<int32_t>(text, -1);
    if (searchByKey(params, "avai_memory", text)) data.availMemory = parseNumber<int64_t>(text, -1);
    env.update(data);
}

// ---- releasing

void VYNFileStorage::releaseParams(std::vector<CacheItem>& items) {
    // Gives back all that an item points to except what is in imageInfo: buffers and frame
    // metadata remain for whoever took the frame.
    for (CacheItem& item : items) {
        VYN_DELETE(item.params);
        VYN_DELETE(item.processDataResult);
        VYN_DELETE(item.sloganInfo);
        VYN_DELETE(item.vendorTags);
        VYN_FREE(item.staticMeta);
        item.staticMeta = nullptr;
        if (item.depthMap) {
            VYN_LOGI(LOGIC, "depthmap buffer:%p", item.depthMap->depthBuffer);
            // Has to be freed before the depth map itself, which holds the only pointer used here.
            VYN_FREE(item.depthMap->depthBuffer);
        }
        VYN_DELETE(item.depthMap);
    }
}

// Gives back everything an item points to, the frame included. Other copies of the item share
// these pointers and must not be used afterwards.
void VYNFileStorage::releaseOneTask(const CacheItem& item, VYNDataCallback callback) {
    if (item.imageInfo.imageBuffer) {
        VYN_BUFFER_RELEASE(item.imageInfo.imageBuffer);
        if (callback) {
            // The message points to this local list, which ends with the block, so the callback
            // has to finish with it before it returns.
            std::vector<image_info_t> images = {item.imageInfo};
            callback_data_t message;
            message.pInputImages = &images;
            callback(CALLBACK_MSG_RELEASE_IMAGES, {message}, nullptr, {});
        }
    }
    VYN_BUFFER_RELEASE(item.imageInfo.tdataBuffer);
    VYN_FREE(item.imageInfo.logicMetadata);
    VYN_FREE(item.imageInfo.physicMetadata);
    if (item.sloganInfo) {
        for (const slogan_info_t& element : item.sloganInfo->sloganInfos)
            VYN_LOGI(LOGIC, "sloganAddr %p", element.sloganAddr);
        // Must come before releaseParams, which deletes the record that lists these blocks.
        releaseSloganBlocks(*item.sloganInfo);
    }
    // The item is const, so a copy is cleared in its place; the caller's item still shows the old
    // pointers.
    std::vector<CacheItem> rest = {item};
    releaseParams(rest);
}

}  // namespace android
