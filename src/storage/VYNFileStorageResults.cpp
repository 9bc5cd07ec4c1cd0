// Results of the pre-processor, one file beside the task files of their job.

#include "storage/VYNFileStorage.h"

#include "storage/TaskFormat.h"
#include "storage/VYNSerializeUtils.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNPreProcessorResult.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <set>

namespace android {
namespace {

constexpr char kPrefix[] = "_pp";  // the versions follow

// A file still being written has the same prefix and ends in .tmp; it may be deleted as a result
// but must not be read as one.
bool isFinishedResult(const std::string& name) {
    return VYNFileStorage::isResultName(name) && !VYNFileStorage::endWith(name, ".tmp");
}

void removeResult(const std::string& path) {
    if (remove(path.c_str()) != 0) VYN_LOGE(PRE_PROC, "[ io ] remove failed %s %s", path.c_str(), strerror(errno));
}

bool writeResult(const VYNPreProcessorResult& result, const std::string& path) {
    // The marks enclose the data so that isValidHeadTail can later recognise a cut-off file. A
    // false from the function makes the whole write fail.
    const char* failure = writeWholeFile(path, 0, [&](int fd) {
        // The error state outlives a single write, so an older failure would otherwise be counted
        // against this file. The writes are not checked one by one; hasError answers for them
        // together.
        VYNSerializeUtils::clearError();
        VYNSerializeUtils::serWrite(fd, kHeadMark, sizeof(kHeadMark));
        result.serializeWrite(fd);
        VYNSerializeUtils::serWrite(fd, kTailMark, sizeof(kTailMark));
        return !VYNSerializeUtils::hasError();
    });
    if (!failure) return true;
    VYN_LOGE(PRE_PROC, "[ io ] %s %s.tmp failed errno=%d %s", failure, path.c_str(), errno, strerror(errno));
    return false;
}

}  // namespace

bool VYNFileStorage::isResultName(const std::string& name) { return startWith(name, kPrefix); }

void VYNFileStorage::writePreResToFile(VYNPreProcessorResult* result, const JobInfo& job, const std::string& root,
                                       const ResultFunction& done) {
    VYN_TRACE("writePreRes_%lld", (long long)job.jobId);
    const std::string directory = getJobDirectory(job, root);
    // A result may come before any task file of its job. If no directory can be made, the write
    // below fails and is reported that way.
    createDirectory(directory);
    const std::string path = directory + "/" + kPrefix + result->getResultVersions();
    // A result without nodes leaves no file and is reported as not written; the caller gets it
    // back in either case.
    const bool isWritten = result->getNodeCount() > 0 && writeResult(*result, path);
    if (isWritten) VYN_LOGI(PRE_PROC, "[ io ] %s write done, job[%lld]", path.c_str(), (long long)job.jobId);
    done(result, isWritten);
}

void VYNFileStorage::readPreResFromFile(const JobInfo& job, const std::string& root, const ResultFunction& done) {
    VYN_TRACE("readPreRes_%lld", (long long)job.jobId);
    const std::string directory = getJobDirectory(job, root);
    const std::vector<std::string> names = listFiles(directory.c_str());
    // The first finished file in the directory's order is taken. Its versions are not compared
    // here; getPreResList does that.
    const auto name = std::find_if(names.begin(), names.end(), isFinishedResult);
    if (name == names.end()) {
        VYN_LOGE(PRE_PROC, "[ io ] Not found results in FileSystem");
        return done(nullptr, false);
    }
    const std::string path = directory + "/" + *name;
    if (!isValidHeadTail(path)) {
        VYN_LOGE(LOGIC, "[ io ] %s head-tail check fail", path.c_str());
        return done(nullptr, false);
    }
    std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "rbe"), fclose);
    // The marks were checked through another FILE, so this one starts at 0 and must step over the
    // head mark before the data is parsed.
    if (!file || fseek(file.get(), sizeof(kHeadMark), SEEK_SET) != 0) {
        VYN_LOGE(PRE_PROC, "[ io ] Open %s fail!", path.c_str());
        return done(nullptr, false);
    }
    VYN_LOGI(PRE_PROC, "[ io ] %s loaded, job[%lld]", path.c_str(), (long long)job.jobId);
    auto* result = VYN_NEW(VYNPreProcessorResult, job.jobId, true);
    // The file's name holds versions but no job id, so the id in the data is compared with the job
    // that was asked for.
    if (!result->unSerializeRead(file.get()) || result->getJobId() != job.jobId) {
        VYN_LOGE(PRE_PROC, "[ io ] %s unSerializeRead failed!, job[%lld]", path.c_str(), (long long)job.jobId);
        VYN_DELETE(result);
        // Data that can't be parsed or belongs to another job would fail again at each read, so
        // the file goes. A failed check of the marks above leaves it in place.
        removeResult(path);
        return done(nullptr, false);
    }
    VYN_LOGI(PRE_PROC, "[ io ] %s read done, job[%ld]", path.c_str(), long{result->getJobId()});
    result->setCompleted();
    // From here on the receiver owns the result and must release it.
    done(result, true);
}

void VYNFileStorage::deletePreRes(const JobInfo& job, const std::string& root) {
    const std::string directory = getJobDirectory(job, root);
    // Unfinished files match the prefix too and are removed with the rest; one left over would
    // keep the directory from being removed.
    for (const std::string& name : listFiles(directory.c_str()))
        if (isResultName(name)) removeResult(directory + "/" + name);
    remove(directory.c_str());  // which only succeeds when nothing else is in it
}

void VYNFileStorage::getPreResList(const std::string& root, std::vector<long>& validJobIds,
                                   std::vector<std::string>& orphanDirs) {
    std::set<int64_t> stored;
    // These ids separate directories that belong to a stored job from those that may hold results
    // alone.
    for (const JobInfo& job : getDiskJobInfo(root)) stored.insert(job.jobId);
    // The results of a burst's pictures stand in a directory of their own.
    for (const JobInfo& job : filterJobV1(listFolders(root.c_str()))) {
        const std::string directory = getJobDirectory(job, root);
        const std::vector<std::string> names = listFiles(directory.c_str());
        if (!stored.contains(job.jobId)) {
            // all_of is true for an empty list, so without the first test an empty directory, or
            // one that couldn't be listed, would be handed out as an orphan.
            if (names.empty() || !std::all_of(names.begin(), names.end(), isResultName)) continue;
            VYN_LOGI(PRE_PROC, "[ io ] %s invalidPreResJobs, job[%ld]", directory.c_str(), long{job.jobId});
            orphanDirs.push_back(directory);
            continue;
        }
        bool isValid = false;
        for (const std::string& name : names) {
            if (!isFinishedResult(name)) continue;
            // What follows the prefix is the version text: "_pp12" is checked as "12".
            if (VYNPreProcessorResult::checkResultVersions(name.substr(strlen(kPrefix))))
                isValid = true;
            else
                removeResult(directory + "/" + name);
        }
        // One result with current versions is enough, and the id is added once for the directory
        // however many there are.
        if (!isValid) continue;
        VYN_LOGI(PRE_PROC, "[ io ] %s validPreResJobs, job[%ld]", directory.c_str(), long{job.jobId});
        validJobIds.push_back(job.jobId);
    }
}

}  // namespace android
