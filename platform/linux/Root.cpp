// The phone's absolute paths, found below one folder. The linker sends the file calls of the library and of companions
// to the functions __wrap_...; this library's own calls and those of tests reach the real files.

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <linux/dma-buf.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>

#include "Shared.h"
#include "standin.h"

namespace fs = std::filesystem;

namespace {

constexpr char kRootVariable[] = "VYN_ROOT";
std::mutex rootMutex;  // over the variable: changing the environment moves it under its readers

// Without "." and ".."; there is nothing above "/".
std::string plain(const char* path) { return fs::path(path).lexically_normal().string(); }

bool isBelow(std::string_view path, std::string_view folder) {
    // The character after the folder must be a slash, or "/system/lib" would count as below
    // "/sys".
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

bool isOfKernel(std::string_view path) {
    return isBelow(path, "/proc") || isBelow(path, "/sys") || isBelow(path, "/dev");
}

enum Purpose { READ, WRITE };

std::atomic<int> callsUntilDeath = 0;  // 0: lives on
// Two separate plans: reads for opening files and folders, bytes for fread. constinit makes them
// usable before other globals are constructed.
constinit standin::Failures reads, bytes;

// As a phone that loses its battery: nothing of the process runs any more.
void dieIfDue() {
    // With 3, two calls pass and the third kills the process before it has changed anything. At 0
    // the counter stays where it is.
    if (callsUntilDeath > 0 && --callsUntilDeath == 0) kill(getpid(), SIGKILL);
}

bool failsToRead(standin::Failures& plan = reads) {
    if (!plan.next()) return false;
    errno = EIO;
    return true;
}

// Where a path of the phone lies here; nothing, with errno set, if nowhere.
std::optional<std::string> find(const char* path, Purpose purpose) {
    if (!path) {
        errno = EFAULT;
        return std::nullopt;
    }
    // A relative path is left to the current folder of the process.
    if (path[0] != '/') return path;
    const std::string onPhone = plain(path);
    const std::string root = standin::root();
    // A path that already lies in the root, such as one from Phone::path, must not get the root
    // put before it twice.
    if (onPhone == "/dev/null" || (!root.empty() && isBelow(onPhone, root))) return onPhone;

    const std::string here = root + onPhone;
    // A file that the test has put below the root wins over the kernel's own. Writing does not
    // fall back: with the root /tmp/p, a write to /sys/x goes to /tmp/p/sys/x, and without a root
    // it fails with ENOENT.
    if (purpose == READ && isOfKernel(onPhone) && (root.empty() || access(here.c_str(), F_OK) != 0)) return onPhone;
    if (!root.empty()) return here;
    errno = ENOENT;
    return std::nullopt;
}

template <class Call>
int withPath(const char* path, Purpose purpose, Call call) {
    // Counted before the path is looked up, so a write that then fails for want of a place counts
    // too.
    if (purpose == WRITE) dieIfDue();
    const auto here = find(path, purpose);
    return here ? call(here->c_str()) : -1;
}

int openFile(const char* path, int flags, mode_t mode) {
    // Opening read-only with O_CREAT or O_TRUNC still changes the file system, so it is treated as
    // a write.
    const bool writes = (flags & O_ACCMODE) != O_RDONLY || flags & (O_CREAT | O_TRUNC);
    return withPath(path, writes ? WRITE : READ, [&](const char* here) {
        const int fd = open(here, flags, mode);
        // Not every file system reads and writes past the cache.
        return fd < 0 && errno == EINVAL && flags & O_DIRECT ? open(here, flags & ~O_DIRECT, mode) : fd;
    });
}

// Kept out of line because its strings must be destroyed after dlopen returns, which does not go
// with the plain jump that __wrap_dlopen needs for bare names.
__attribute__((noinline)) void* openLibrary(const char* path, int flags) {
    const auto here = find(path, READ);
    // The loader keeps the text for dlerror; there is no such relative path.
    return dlopen(here ? here->c_str() : (std::string(kRootVariable) + " is not set: " + path).c_str(), flags);
}

}  // namespace

extern "C" {

int __wrap_open(const char* path, int flags, ...) {
    mode_t mode = 0;
    // The caller passes a mode only with these flags, and reading an argument that was not passed
    // is undefined. O_TMPFILE consists of several bits, one of them shared with O_DIRECTORY, so
    // all of them are compared.
    if (flags & O_CREAT || (flags & O_TMPFILE) == O_TMPFILE) {
        va_list args;
        va_start(args, flags);
        mode = va_arg(args, mode_t);
        va_end(args);
    }
    return openFile(path, flags, mode);
}

int __wrap___open_2(const char* path, int flags) { return openFile(path, flags, 0); }

FILE* __wrap_fopen(const char* path, const char* mode) {
    // "r+" counts as writing: it can bring the planned death nearer but uses up none of the
    // planned read failures.
    const Purpose purpose = strpbrk(mode, "wa+") ? WRITE : READ;
    if (purpose == WRITE) dieIfDue();
    // Asked before the lookup, so that a path that does not exist also uses up a step of the plan.
    if (purpose == READ && failsToRead()) return nullptr;
    const auto here = find(path, purpose);
    return here ? fopen(here->c_str(), mode) : nullptr;
}

size_t __wrap_fread(void* out, size_t size, size_t count, FILE* file) {
    // A read of zero bytes returns 0 anyway and so does not count in the plan.
    return size > 0 && count > 0 && failsToRead(bytes) ? 0 : fread(out, size, count, file);
}

int __wrap_access(const char* path, int mode) {
    // Asking for write permission looks where a write would go, but as it changes nothing it does
    // not count towards the planned death.
    const auto here = find(path, mode & W_OK ? WRITE : READ);
    return here ? access(here->c_str(), mode) : -1;
}

int __wrap_stat(const char* path, struct stat* out) {
    return withPath(path, READ, [&](const char* here) { return stat(here, out); });
}

int __wrap_mkdir(const char* path, mode_t mode) {
    return withPath(path, WRITE, [&](const char* here) { return mkdir(here, mode); });
}

DIR* __wrap_opendir(const char* path) {
    if (failsToRead()) return nullptr;
    const auto here = find(path, READ);
    return here ? opendir(here->c_str()) : nullptr;
}

int __wrap_rename(const char* from, const char* to) {
    // The target is looked up without withPath, so that a rename counts as one file call and not
    // two.
    const auto toHere = find(to, WRITE);
    return toHere ? withPath(from, WRITE, [&](const char* fromHere) { return rename(fromHere, toHere->c_str()); }) : -1;
}

int __wrap_remove(const char* path) { return withPath(path, WRITE, remove); }
int __wrap_unlink(const char* path) { return withPath(path, WRITE, unlink); }
int __wrap_rmdir(const char* path) { return withPath(path, WRITE, rmdir); }

void* __wrap_dlopen(const char* path, int flags) {
    // The loader looks up a bare name by its caller's search path, so this must stay a plain jump.
    if (!path || !strchr(path, '/')) return dlopen(path, flags);
    return openLibrary(path, flags);
}

int __wrap_ioctl(int fd, unsigned long request, ...) {
    va_list args;
    va_start(args, request);
    void* argument = va_arg(args, void*);
    va_end(args);
    if (request == DMA_BUF_SET_NAME) return standinSetBufferName(fd, static_cast<const char*>(argument));
    return ioctl(fd, request, argument);
}

}  // extern "C"

namespace standin {

void dieAtFileCall(int n) { callsUntilDeath = n; }
void failReads(int after, int count) { reads.plan(after, count); }
void failBytes(int after, int count) { bytes.plan(after, count); }

std::string root() {
    std::lock_guard lock(rootMutex);
    const char* value = getenv(kRootVariable);
    // Copied under the lock, since a later setenv may move or free the text that getenv points to.
    std::string root = value ? plain(value) : "";
    // "/tmp/p/" becomes "/tmp/p", and "/" becomes empty, which means no root.
    if (root.ends_with('/')) root.pop_back();
    return root;
}

Phone::Phone() {
    std::string folder = (fs::temp_directory_path() / "phone-XXXXXX").string();
    // mkdtemp writes the final name over the X's, in the string's own memory.
    if (!mkdtemp(folder.data()))
        throw fs::filesystem_error("no folder for a phone", folder, {errno, std::generic_category()});
    mRoot = folder;
    std::lock_guard lock(rootMutex);
    // The former value is kept so that phones can be nested: the destructor puts it back.
    if (const char* former = getenv(kRootVariable)) {
        mFormerRoot = former;
        mHadRoot = true;
    }
    setenv(kRootVariable, mRoot.c_str(), 1);
}

Phone::~Phone() {
    {
        std::lock_guard lock(rootMutex);
        const char* current = getenv(kRootVariable);
        // If the variable has come to name another folder in the meantime, that setting is left
        // alone.
        if (current && mRoot == current) {
            if (mHadRoot) {
                setenv(kRootVariable, mFormerRoot.c_str(), 1);
            } else {
                unsetenv(kRootVariable);
            }
        }
    }
    // With an error code remove_all reports failures there instead of throwing out of the
    // destructor.
    std::error_code ignored;
    fs::remove_all(mRoot, ignored);
}

// The path has to begin with a slash, as the two are simply joined. ".." cannot climb out:
// "/a/../../b" becomes "/b" below the root.
std::string Phone::path(const char* onPhone) const { return mRoot + plain(onPhone); }

void Phone::file(const char* onPhone, std::string_view content) const {
    const fs::path here = path(onPhone);
    fs::create_directories(here.parent_path());
    std::ofstream out;
    // Any failure from here on throws, also one that shows only when close writes out the rest.
    out.exceptions(std::ios::failbit | std::ios::badbit);
    out.open(here, std::ios::binary);
    out.write(content.data(), static_cast<std::streamsize>(content.size()));
    out.close();
    // The file may be build.prop, and the root is still the same, so the kept values would not be
    // read again by themselves.
    forgetProperties();
}

void Phone::library(const char* onPhone, const char* built) const {
    const fs::path here = path(onPhone);
    fs::create_directories(here.parent_path());
    // A link cannot be created over an existing file. If an older link is there, only the link
    // goes, not the library it points to.
    fs::remove(here);
    // canonical makes the target absolute, as a relative one would be resolved from the link's
    // folder, and throws if the library does not exist.
    fs::create_symlink(fs::canonical(built), here);
}

}  // namespace standin
