// The names of the store, what is found in it, and its directories.

#include "storage/VYNFileStorage.h"

#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "storage/TaskFormat.h"

#include <pictral/VYNCoreLog.h>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <functional>
#include <memory>
#include <string_view>
#include <tuple>
#include <utility>

namespace android {

namespace {

constexpr char kUnfinished[] = ".tmp";  // a file that is still being written
constexpr char kDeleted[] = ".del";     // a job that is being deleted
// The name of a file in a job's directory that says what it has to say by its length: three bytes
// stand for the number 3.
constexpr char kEndedProcesses[] = "/processing";
// The build stands in the name of an entry of the root, behind this prefix; nothing reads the
// entry's content.
constexpr char kBuildPrefix[] = "ota_version_";

// To be asked before another call can change errno.
const char* errorText() { return strerror(errno); }

// False when the directory can't be read.
bool eachEntry(const char* directory, const std::function<bool(const dirent&)>& use) {
    // Closes the directory on each way out, also when the callback ends the walk early.
    const std::unique_ptr<DIR, int (*)(DIR*)> open(opendir(directory), closedir);
    if (!open) return false;
    for (;;) {
        // readdir() gives null both at the end and on an error, and only errno tells them apart.
        // It is cleared before each call, since the callback may have left a value in it.
        errno = 0;
        const dirent* const entry = readdir(open.get());
        if (!entry) return errno == 0;
        // A callback that has found what it wants ends the walk, which still counts as a directory
        // that could be read.
        if (!use(*entry)) return true;
    }
}

// A file that already exists keeps its content, since nothing truncates it, and counts as a
// success.
bool createFile(const std::string& path) {
    const int fd = open(path.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0644);
    if (fd >= 0) return close(fd) == 0;
    VYN_LOGE(LOGIC, "Cannot create a New file %s. error=%s", path.c_str(), errorText());
    return false;
}

// Some file systems don't tell an entry's kind.
bool isOfKind(const std::string& directory, const dirent& entry, unsigned char kind) {
    if (entry.d_type != DT_UNKNOWN) return entry.d_type == kind;
    struct stat status;
    // An entry that has vanished since it was listed, or can't be looked at, is of neither kind.
    if (stat((directory + "/" + entry.d_name).c_str(), &status) != 0) return false;
    return kind == DT_DIR ? S_ISDIR(status.st_mode) : S_ISREG(status.st_mode);
}

// Gives bare names in the order of the directory, which is not sorted. A directory that can't be
// read gives an empty or shortened list, so a caller that must tell this from an empty directory
// has to look at errno.
std::vector<std::string> listEntries(const char* directory, unsigned char kind) {
    std::vector<std::string> names;
    eachEntry(directory, [&](const dirent& entry) {
        const bool isSelf = !strcmp(entry.d_name, ".") || !strcmp(entry.d_name, "..");
        if (!isSelf && isOfKind(directory, entry, kind)) names.push_back(entry.d_name);
        return true;
    });
    return names;
}

// Takes a word and the number behind it from a name; false when they don't stand there or the number doesn't fit.
template <class T>
bool takeNumber(std::string_view& name, std::string_view word, T& number) {
    // With "job_3_7_42" and the word "job_", the number becomes 3 and "_7_42" is left for the next
    // call. A name that doesn't begin with the word is left as it was.
    if (!name.starts_with(word)) return false;
    name.remove_prefix(word.size());
    // from_chars() needs no terminating zero, skips no blanks and leaves the number alone when the
    // digits overflow its type. The name moves on even then, so after a failure what is left of it
    // is of no use.
    const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), number);
    name.remove_prefix(end - name.data());
    return error == std::errc();
}

// Type, group and id must stand in the order in which getJobName() writes them. Nothing may follow
// the id, so "job_3_7_42.del" is no job.
bool readJob(std::string_view name, JobInfo& job) {
    return takeNumber(name, "job_", job.jobType) && takeNumber(name, "_", job.groupId) &&
           takeNumber(name, "_", job.jobId) && name.empty();
}

// Reads "job42" and sets the id alone; type and group stay as the caller initialised them.
// "job_3_7_42" fails here, since no digit follows "job", so a name can't have both forms.
bool readOldJob(std::string_view name, JobInfo& job) { return takeNumber(name, "job", job.jobId) && name.empty(); }

// Reads names such as "type1_role0_queueTiming2_frameIndex5_cnt9". Because nothing may follow the
// last number, the same name with ".tmp" behind it is no finished task.
bool readTask(std::string_view name, Task& task) {
    return takeNumber(name, "type", task.type) && takeNumber(name, "_role", task.role) &&
           takeNumber(name, "_queueTiming", task.queueTiming) && takeNumber(name, "_frameIndex", task.frameIndex) &&
           takeNumber(name, "_cnt", task.cnt) && name.empty();
}

// The name must end in ".tmp", which is not checked here: of a shorter name the subtraction would
// wrap around and the whole name would come back.
std::string finalName(const std::string& name) { return name.substr(0, name.size() - strlen(kUnfinished)); }

// Serves both for sorting and for comparing, so that equal jobs are neighbours after a sort. The
// id counts first, then type and group.
auto orderOf(const JobInfo& job) { return std::tuple(job.jobId, job.jobType, job.groupId); }

void sortById(std::vector<JobInfo>& jobs) {
    std::sort(jobs.begin(), jobs.end(), [](const JobInfo& a, const JobInfo& b) { return orderOf(a) < orderOf(b); });
}

// The files of one job's directory.
struct StoredFiles {
    explicit StoredFiles(const std::string& directory) {
        // Cleared so that the failure of an earlier call isn't taken for one of this listing; for
        // the same reason isUnknown is set right after it, before the names are worked on.
        errno = 0;
        names = VYNFileStorage::listFiles(directory.c_str());
        isUnknown = isOutOfResources();
        tasks = VYNFileStorage::filterTask(names);
    }

    // The name of a task file carries the number of files that belong to the job. With cnt 5 there
    // must be five finished ones; those with ".tmp" are not in tasks and don't count.
    bool isComplete() const { return !tasks.empty() && tasks.front().cnt == tasks.size(); }
    bool has(int32_t type) const {
        return std::any_of(tasks.begin(), tasks.end(), [type](const Task& task) { return task.type == type; });
    }

    // The temporary name of a task that has no finished file; "" when every task has one. Others are no harm: results
    // of the pre-processor, or a second try beside the first one's success.
    std::string unfinishedTask() const {
        // "type1_..._cnt9.tmp" is reported only as long as "type1_..._cnt9" is not among the names
        // too.
        for (const std::string& name : names)
            if (isTemporaryTask(name) && !hasFinal(name)) return name;
        return "";
    }

    // Not the plain opposite of holdsOnlyResults(): for an empty directory both are false.
    bool holdsMoreThanResults() const { return !names.empty() && !holdsOnlyResults(); }
    bool holdsOnlyResults() const {
        // all_of() is true for an empty list, hence the first test. Without it an empty job
        // directory would pass for one of results, and getDiskJobInfo() would leave it out in
        // place of listing it as not valid.
        return !names.empty() && std::all_of(names.begin(), names.end(), VYNFileStorage::isResultName);
    }

    // The temporary files that may go. That of a task without a finished file is kept, because it
    // is what unfinishedTask() recognises an interrupted job by.
    std::vector<std::string> leftovers() const {
        std::vector<std::string> left;
        for (const std::string& name : names)
            if (VYNFileStorage::endWith(name, kUnfinished) && (!isTemporaryTask(name) || hasFinal(name)))
                left.push_back(name);
        return left;
    }

    std::vector<std::string> names;
    std::vector<Task> tasks;
    bool isUnknown;  // the directory could not be looked into now

private:
    // Cuts the suffix off and lets filterTask() judge the rest; the order matters, as finalName()
    // relies on the suffix.
    static bool isTemporaryTask(const std::string& name) {
        return VYNFileStorage::endWith(name, kUnfinished) && !VYNFileStorage::filterTask({finalName(name)}).empty();
    }
    bool hasFinal(const std::string& name) const {
        return std::find(names.begin(), names.end(), finalName(name)) != names.end();
    }
};

std::vector<JobInfo> listJobs(const std::string& root) {
    const std::vector<std::string> folders = VYNFileStorage::listFolders(root.c_str());
    std::vector<JobInfo> jobs = VYNFileStorage::filterJobV1(folders);
    // Adds the old form to the list and sorts the whole of it again, which unique() below needs,
    // as it only drops equal neighbours.
    VYNFileStorage::filterJob(folders, jobs);
    // A directory of each form may stand for one job.
    const auto isSame = [](const JobInfo& a, const JobInfo& b) { return orderOf(a) == orderOf(b); };
    jobs.erase(std::unique(jobs.begin(), jobs.end(), isSame), jobs.end());
    return jobs;
}

// A look that fails says nothing: whoever opens the directory then learns why.
bool mayExist(const std::string& path) { return VYNFileStorage::isExist(path) || isOutOfResources(); }

// The old form knows neither type nor group, so jobs that differ only in these share this path.
std::string oldJobDirectory(const JobInfo& job, const std::string& root) {
    return root + "/job" + std::to_string(job.jobId);
}

IOResultType checkTaskFile(const std::string& path) {
    // Lets isOutOfResources() below speak of these two checks and not of something earlier.
    errno = 0;
    const bool hasMarks = VYNFileStorage::isValidHeadTail(path);
    if (hasMarks && VYNFileStorage::isValidVersion(path)) return IO_OK;
    // Comes before the verdict: a file that could not be opened for want of descriptors must not
    // be reported as damaged.
    if (isOutOfResources()) return IO_NO_MEMORY;
    VYN_LOGE(LOGIC, "%s %s check fail", path.c_str(), hasMarks ? "version" : "head-tail");
    return hasMarks ? IO_WRONG_VERSION : IO_WRONG_HEADTAIL;
}

// remove() takes files as well as directories, but a directory only when it is empty.
bool removeEntry(const std::string& path) {
    if (remove(path.c_str()) == 0) return true;
    VYN_LOGE(LOGIC, "remove failed %s %s", path.c_str(), errorText());
    return false;
}

}  // namespace

// Type 3, group 7 and id 42 give "3_7_42". readJob() takes the numbers in this order, so both must
// change together.
std::string VYNFileStorage::getJobName(const JobInfo& job) {
    return std::to_string(job.jobType) + "_" + std::to_string(job.groupId) + "_" + std::to_string(job.jobId);
}

std::string VYNFileStorage::getJobDirectory(const JobInfo& job, const std::string& root) {
    return root + "/job_" + getJobName(job);
}

// Prefers the new form. When both directories are there, the new one is taken only if it holds
// something besides results; when it stands alone, it is taken whatever it holds. Gives "" when
// there is neither, which callers have to expect.
std::string VYNFileStorage::findJobDirectory(const JobInfo& job, const std::string& root) {
    const std::string directory = getJobDirectory(job, root), old = oldJobDirectory(job, root);
    const bool isThere = mayExist(directory), isOldThere = mayExist(old);
    // The results of an old job stand in a directory of the new form.
    if (isThere && (!isOldThere || StoredFiles(directory).holdsMoreThanResults())) return directory;
    return isOldThere ? old : "";
}

// Goes by the id alone and puts directories with the job's tasks before those that hold only
// results. If findJobDirectory() found a directory with more than results, no other one with tasks
// is added; otherwise each one with this id is.
std::vector<std::string> VYNFileStorage::findJobDirectories(const JobInfo& job, const std::string& root) {
    std::string named = findJobDirectory(job, root);
    if (StoredFiles(named).holdsOnlyResults()) named.clear();  // the job is known by another type or group
    std::vector<std::string> jobs, results;
    for (const std::string& folder : listFolders(root.c_str())) {
        const std::string directory = root + "/" + folder;
        // A single name fits at most one of the two forms, so this list has one element or none.
        std::vector<JobInfo> other = filterJobV1({folder});
        filterJob({folder}, other);
        if (other.empty() || other.front().jobId != job.jobId) continue;
        if (StoredFiles(directory).holdsOnlyResults())
            results.push_back(directory);
        else if (named.empty() || directory == named)
            jobs.push_back(directory);
    }
    if (jobs.empty() && !named.empty()) jobs.push_back(named);  // the store could not be listed
    jobs.insert(jobs.end(), results.begin(), results.end());
    return jobs;
}

std::vector<std::string> VYNFileStorage::listFiles(const char* directory) { return listEntries(directory, DT_REG); }
std::vector<std::string> VYNFileStorage::listFolders(const char* directory) { return listEntries(directory, DT_DIR); }

// Stops at the first hit and so gives one name at most, of an entry of whatever kind. If several
// would match, the order of the directory decides.
std::vector<std::string> VYNFileStorage::getStartFilename(const char* directory, const std::string& prefix) {
    std::vector<std::string> found;
    eachEntry(directory, [&](const dirent& entry) {
        if (startWith(entry.d_name, prefix)) found.push_back(entry.d_name);
        return found.empty();
    });
    return found;
}

// Drops names of another form. At this point valid only says that the name could be read;
// getDiskJobInfo() later sets it by the files.
std::vector<JobInfo> VYNFileStorage::filterJobV1(const std::vector<std::string>& names) {
    std::vector<JobInfo> jobs;
    for (const std::string& name : names)
        if (JobInfo job{.valid = true}; readJob(name, job)) jobs.push_back(job);
    sortById(jobs);
    return jobs;
}

// Appends to what the caller already has and sorts everything together.
void VYNFileStorage::filterJob(const std::vector<std::string>& names, std::vector<JobInfo>& jobs) {
    for (const std::string& name : names)
        if (JobInfo job{.valid = true}; readOldJob(name, job)) jobs.push_back(job);
    sortById(jobs);
}

// Keeps the order of the names and drops those that are no finished task files.
std::vector<Task> VYNFileStorage::filterTask(const std::vector<std::string>& names) {
    std::vector<Task> tasks;
    for (const std::string& name : names)
        if (Task task; readTask(name, task)) tasks.push_back(task);
    return tasks;
}

// Also false when the path could not be looked at, which is why mayExist() asks for the reason as
// well.
bool VYNFileStorage::isExist(const std::string& path) { return access(path.c_str(), F_OK) == 0; }
bool VYNFileStorage::startWith(const std::string& text, const std::string& prefix) { return text.starts_with(prefix); }
bool VYNFileStorage::endWith(const std::string& text, const std::string& suffix) { return text.ends_with(suffix); }

// Ends deletions that were broken off, then removes temporary files that nobody needs. It must not
// run while a result is being written, since that file's temporary name would be removed too.
void VYNFileStorage::cleanStore(const std::string& root) {
    // Such a name can't be read as a job, so the loop over listJobs() below would not meet these
    // directories.
    for (const std::string& folder : listFolders(root.c_str()))
        if (startWith(folder, "job") && endWith(folder, kDeleted)) deleteDirectory(root + "/" + folder, root);
    for (const JobInfo& job : listJobs(root)) {
        const std::string directory = findJobDirectory(job, root);
        for (const std::string& name : StoredFiles(directory).leftovers()) removeEntry(directory + "/" + name);
    }
}

std::vector<JobInfo> VYNFileStorage::getDiskJobInfo(const std::string& root) {
    VYN_TRACE("VYNFileStorage::getDiskJobInfo");
    std::vector<JobInfo> jobs;
    for (JobInfo job : listJobs(root)) {
        const StoredFiles files(findJobDirectory(job, root));
        // A directory that can't be looked into now is left out, as calling its job incomplete
        // would be a guess.
        if (files.isUnknown || files.holdsOnlyResults()) continue;
        job.valid = files.isComplete();
        jobs.push_back(job);
    }
    return jobs;
}

// Stricter than getDiskJobInfo(): a job with all five of its five files is still invalid here if a
// further task has only a temporary file. Jobs that can't be judged now go into neither list.
void VYNFileStorage::getListValidJobList(std::vector<int64_t>& valid, std::vector<int64_t>& invalid,
                                         const std::string& root) {
    for (const JobInfo& job : listJobs(root)) {
        const StoredFiles files(findJobDirectory(job, root));
        if (files.isUnknown || files.holdsOnlyResults()) continue;
        (files.isComplete() && files.unfinishedTask().empty() ? valid : invalid).push_back(job.jobId);
    }
}

// The count is the length of the file, and 0 means that there is no file.
int32_t VYNFileStorage::endedProcesses(const JobInfo& job, const std::string& root) {
    const std::string path = findJobDirectory(job, root) + kEndedProcesses;
    // An empty one was only begun, or is of an older version.
    return isExist(path) ? std::max(1, static_cast<int32_t>(getFileSize(path))) : 0;
}

void VYNFileStorage::setEndedProcesses(const JobInfo& job, int32_t count, const std::string& root) {
    const std::string directory = findJobDirectory(job, root);
    // Without this an unknown job would lead to a path right below the root of the file system.
    if (directory.empty()) return;
    const std::string path = directory + kEndedProcesses;
    // Zero has to remove the file, since endedProcesses() takes an empty one for 1.
    if (count == 0) {
        remove(path.c_str());
        return;
    }
    const int fd = open(path.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0644);
    // Sets the length in one call, whether the file grows or shrinks, so no bytes need to be
    // written. A negative count fails here and is logged.
    if (fd < 0 || ftruncate(fd, count) != 0) VYN_LOGE(LOGIC, "Cannot write %s. error=%s", path.c_str(), errorText());
    if (fd >= 0) close(fd);
}

// Goes from cheap checks to costly ones and opens the task files last. The caller's list is
// changed only together with IO_OK.
IOResultType VYNFileStorage::checkStoredJob(const JobInfo& job, const std::string& root, std::vector<Task>& tasks) {
    const auto id = static_cast<long long>(job.jobId);
    const std::string directory = findJobDirectory(job, root);
    if (directory.empty()) {
        VYN_LOGE(LOGIC, "Not found jobId(%lld) in FileSystem", id);
        return IO_NOT_FOUND;
    }
    StoredFiles files(directory);
    // Must come before the checks of the list, which is empty or short in this case and would pass
    // for a job with missing tasks.
    if (files.isUnknown) return IO_NO_MEMORY;
    // Comes before the count, as an interrupted job mostly fails both: with cnt 5, four files and
    // one temporary file, the answer is IO_UNFINISHED and not IO_WRONG_COUNT.
    if (const std::string name = files.unfinishedTask(); !name.empty()) {
        VYN_LOGE(LOGIC, "Found Tasks(%lld), end with tmp not valid: %s", id, name.c_str());
        return IO_UNFINISHED;
    }
    if (files.tasks.empty()) {
        VYN_LOGE(LOGIC, "Not found Tasks(%lld)", id);
        return IO_WRONG_COUNT;
    }
    if (!files.isComplete()) {
        VYN_LOGE(LOGIC, "Found Tasks(%lld), expect=%llu get=%zu", id, (unsigned long long)files.tasks.front().cnt,
                 files.tasks.size());
        return IO_WRONG_COUNT;
    }
    // A replay would wait for ever for a call that was not stored.
    for (const int32_t type : {DEFER_INIT, DEFER_START, DEFER_END}) {
        if (files.has(type)) continue;
        VYN_LOGE(LOGIC, "Not found %s of Tasks(%lld)", getTaskTypeStr(type), id);
        return IO_WRONG_COUNT;
    }
    // getStr() has to give back the very name that the task was read from, as it is the path of
    // the file. The first bad file decides the result.
    for (const Task& task : files.tasks)
        if (const IOResultType result = checkTaskFile(directory + "/" + getStr(task)); result != IO_OK) return result;
    tasks = std::move(files.tasks);
    return IO_OK;
}

std::string VYNFileStorage::currentBuild() {
    const std::string date = vynGetProp("ro.build.date.utc");
    // Never empty, because storedBuild() gives "" for a store that has no build yet.
    return date.empty() ? "0" : date;
}

// Has three answers: null when the root can't be read, "" when no entry has the prefix, else what
// follows it, so "ota_version_123" gives "123".
std::optional<std::string> VYNFileStorage::storedBuild(const std::string& root) {
    std::string build;
    const bool isRead = eachEntry(root.c_str(), [&](const dirent& entry) {
        if (!startWith(entry.d_name, kBuildPrefix)) return true;
        // Copied at once, since the entry belongs to the open directory and is gone after the
        // walk.
        build = entry.d_name + strlen(kBuildPrefix);
        return false;
    });
    if (isRead) return build;
    VYN_LOGE(LOGIC, "Cannot open  %s  error=%d", root.c_str(), errno);
    return std::nullopt;
}

bool VYNFileStorage::nameBuild(const std::string& root) {
    const std::optional<std::string> former = storedBuild(root);
    const std::string build = currentBuild(), prefix = root + "/" + kBuildPrefix;
    // An unreadable root is a failure; a build that is already the right one is a success without
    // any change on the disk.
    if (!former || *former == build) return former.has_value();
    if (former->empty()) return createFile(prefix + build);
    // Renaming changes the name in one step, so there is no moment with two builds or with none.
    const bool isMoved = rename((prefix + *former).c_str(), (prefix + build).c_str()) == 0;
    if (isMoved)
        VYN_LOGI(LOGIC, "Rename file %s -> %s", (prefix + *former).c_str(), (prefix + build).c_str());
    else
        VYN_LOGE(LOGIC, "Cannot rename file %s -> %s. error=%s", (prefix + *former).c_str(), (prefix + build).c_str(),
                 errorText());
    return isMoved;
}

// Makes each missing part of an absolute path, and gives 0 or -1. After a failure the parts
// already made stay.
int VYNFileStorage::createDirectory(std::string path) {
    if (isExist(path)) return 0;
    if (path.size() < 2 || path.front() != '/') return -1;
    // The loop makes what stands before each slash, so the last part needs one too: "/a/b" becomes
    // "/a/b/", and "/a" and then "/a/b" are made. The search starts at 1 to pass over the root.
    if (path.back() != '/') path += '/';
    for (size_t slash = path.find('/', 1); slash != std::string::npos; slash = path.find('/', slash + 1)) {
        const std::string part = path.substr(0, slash);
        // EEXIST is no failure: somebody else may have made the directory since isExist() looked.
        if (isExist(part) || mkdir(part.c_str(), 0775) == 0 || errno == EEXIST) continue;
        VYN_LOGE(LOGIC, "mkdir %s failed, errno = %s", part.c_str(), errorText());
        return -1;
    }
    return 0;
}

// A new or changed name in a directory is sure to outlast a power failure only after an fsync() of
// the directory itself.
bool VYNFileStorage::syncDirectory(const std::string& path) {
    const int fd = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool isSynced = fd >= 0 && fsync(fd) == 0;
    // Logged before close(), which could change errno.
    if (!isSynced) VYN_LOGE(LOGIC, "sync %s failed, errno = %s", path.c_str(), errorText());
    if (fd >= 0) close(fd);
    return isSynced;
}

void VYNFileStorage::deleteDirectory(const std::string& directory, const std::string& root) {
    // Only paths that begin with these two prefixes are deleted. The slash added in the next test
    // lets it also find a ".." at the very end, as in "/store/job_1/..".
    const bool isInStore = startWith(directory, root + "/job") || startWith(directory, root + "/backup");
    if (!isInStore || containsSubStr(directory + "/", "/../")) {
        VYN_LOGE(LOGIC, "invalid dir(%s)", directory.c_str());
        return;
    }
    if (!isExist(directory)) {
        VYN_LOGE(LOGIC, "not found dir(%s)", directory.c_str());
        return;
    }
    const std::string inside = directory.back() == '/' ? directory : directory + "/";
    // Folders first, then files, then the directory, which has to be empty by then. Each path
    // handed down keeps the prefix and so passes the test above again.
    for (const std::string& folder : listFolders(inside.c_str())) deleteDirectory(inside + folder, root);
    for (const std::string& file : listFiles(inside.c_str())) removeEntry(inside + file);
    if (removeEntry(inside)) VYN_LOGI(LOGIC, "deleteDirectory %s successfully", directory.c_str());
}

// Renames first and deletes afterwards, so the job disappears in one step. If the process dies in
// between, a ".del" directory is left that no listing takes for a job and that cleanStore()
// removes. The path must not end in a slash, or the new name would lie inside the directory.
bool VYNFileStorage::deleteJob(const std::string& directory, const std::string& root) {
    const std::string deleted = directory + kDeleted;
    // Has to go first, because moveDirectory() refuses a target that exists.
    if (isExist(deleted)) deleteDirectory(deleted, root);  // of a killed process
    const bool isMoved = moveDirectory(directory, deleted);
    // Before the files go, so that a power failure doesn't bring the job back under its own name
    // with a part of them.
    if (isMoved) syncDirectory(root);
    // If the rename failed, the files are deleted where they are.
    deleteDirectory(isMoved ? deleted : directory, root);
    // Speaks of the job's own name only; it is also true when there was no such directory to begin
    // with.
    return !isExist(directory);
}

bool VYNFileStorage::moveDirectory(const std::string& from, const std::string& to) {
    if (!isExist(from)) {
        VYN_LOGE(LOGIC, "old path: %s not existed!", from.c_str());
        return false;
    }
    // rename() would silently replace an empty directory, so an existing target is refused here.
    if (isExist(to)) {
        VYN_LOGE(LOGIC, "new path: %s existed!", to.c_str());
        return false;
    }
    if (rename(from.c_str(), to.c_str()) == 0) return true;
    VYN_LOGE(LOGIC, "rename failed, %s %s: %s", from.c_str(), to.c_str(), errorText());
    return false;
}

}  // namespace android
