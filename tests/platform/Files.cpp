// The phone's paths below one root. Tests are not linked with the wrapped file calls, so they name them.

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <standin.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

extern "C" {
// C linkage and the __wrap_ prefix are what the linker's --wrap option expects, so these names
// must match exactly.
int __wrap_open(const char* path, int flags, ...);
FILE* __wrap_fopen(const char* path, const char* mode);
int __wrap_ioctl(int fd, unsigned long request, ...);
int __wrap_access(const char* path, int mode);
int __wrap_stat(const char* path, struct stat* out);
int __wrap_mkdir(const char* path, mode_t mode);
DIR* __wrap_opendir(const char* path);
int __wrap_rename(const char* from, const char* to);
int __wrap_remove(const char* path);
int __wrap_unlink(const char* path);
int __wrap_rmdir(const char* path);
void* __wrap_dlopen(const char* path, int flags);
}

namespace {

// Reads through the unwrapped standard library, so it sees the machine's own file. A file that
// can't be opened gives an empty text.
std::string readReal(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Reads at most 64 bytes through the wrapped fopen. "(none)" tells a file that can't be opened
// from an empty one.
std::string readOnPhone(const std::string& path) {
    FILE* file = __wrap_fopen(path.c_str(), "r");
    if (!file) return "(none)";
    char text[64];
    const size_t length = fread(text, 1, sizeof(text), file);
    fclose(file);
    return {text, length};
}

TEST(Files, AbsolutePathsLieBelowTheRoot) {
    const standin::Phone phone;
    phone.file("/odm/etc/camera/a.json", "content");
    const std::string root = phone.path("/odm/..");
    // All four mean the same file. The folder x doesn't exist, so ".." has to be resolved in the
    // text and not by the kernel; further ".." at the top stay at the root; and a path that
    // already begins with the root isn't put below it twice.
    for (const std::string& path :
         {std::string("/odm/etc/camera/a.json"), std::string("//odm/./etc/x/../camera//a.json"),
          std::string("/../../odm/etc/camera/a.json"), root + "odm/etc/camera/a.json"}) {
        EXPECT_EQ(readOnPhone(path), "content") << path;
    }
    // A neighbour whose name begins like the root's is not below it.
    EXPECT_EQ(readOnPhone(phone.path("/odm").substr(0, root.size() - 1) + "x/../odm/etc/camera/a.json"), "(none)");
}

TEST(Files, EveryCallActsInsideTheRoot) {
    const standin::Phone phone;
    phone.file("/data/there", "");
    ASSERT_EQ(__wrap_mkdir("/data/store", 0700), 0);
    // The mode travels as a variable argument and counts only with O_CREAT. 0640 loses nothing to
    // the common umask of 022, so it can be compared exactly.
    const int fd = __wrap_open("/data/store/task", O_CREAT | O_WRONLY | O_DIRECT, 0640);
    ASSERT_GE(fd, 0);
    close(fd);
    struct stat state = {};
    // This is the plain stat on the real path, which proves where the file was created; the
    // wrapped calls alone would only agree with each other.
    ASSERT_EQ(stat(phone.path("/data/store/task").c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 0777, 0640u);
    EXPECT_EQ(__wrap_stat("/data/store/task", &state), 0);
    EXPECT_EQ(__wrap_access("/data/store/task", W_OK), 0);
    EXPECT_EQ(__wrap_rename("/data/store/task", "/data/store/done"), 0);
    EXPECT_TRUE(std::filesystem::exists(phone.path("/data/store/done")));

    DIR* folder = __wrap_opendir("/data/store");
    ASSERT_NE(folder, nullptr);
    closedir(folder);
    // The folder still holds "done", so the error of the real rmdir has to come through. It goes
    // only after the file is unlinked.
    EXPECT_EQ(__wrap_rmdir("/data/store"), -1);
    EXPECT_EQ(errno, ENOTEMPTY);
    EXPECT_EQ(__wrap_unlink("/data/store/done"), 0);
    EXPECT_EQ(__wrap_rmdir("/data/store"), 0);
    EXPECT_EQ(__wrap_remove("/data/there"), 0);
    EXPECT_TRUE(std::filesystem::is_empty(phone.path("/data")));
}

TEST(Files, KernelFilesAreReadForRealUnlessThePhoneHasThem) {
    const standin::Phone phone;
    EXPECT_EQ(readOnPhone("/proc/self/comm"), readReal("/proc/self/comm"));
    // /dev/null may be opened for writing even without a file on the phone, unlike the /proc file
    // below.
    const int null = __wrap_open("/dev/null", O_WRONLY);
    EXPECT_GE(null, 0);
    close(null);

    // Writing never reaches the machine's own files.
    const std::string name = readReal("/proc/self/comm");
    EXPECT_EQ(__wrap_fopen("/proc/self/comm", "w"), nullptr);
    EXPECT_EQ(__wrap_open("/proc/self/comm", O_RDWR), -1);
    EXPECT_EQ(__wrap_access("/proc/self/comm", W_OK), -1);
    EXPECT_EQ(readReal("/proc/self/comm"), name);

    // From here on the phone has its own file at this path, and that one comes first.
    phone.file("/proc/self/comm", "camera\n");
    EXPECT_EQ(readOnPhone("/proc/self/comm"), "camera\n");
}

TEST(Files, WithoutARootThereIsNothing) {
    unsetenv("VYN_ROOT");
    // Cleared so that ENOENT can only come from the next call. The path exists on most machines,
    // so falling back to it would succeed and be noticed.
    errno = 0;
    EXPECT_EQ(__wrap_open("/etc/passwd", O_RDONLY), -1);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(__wrap_mkdir("/tmp/pictral-must-not-appear", 0700), -1);
    EXPECT_FALSE(std::filesystem::exists("/tmp/pictral-must-not-appear"));
    // Kernel files don't need a root for reading.
    EXPECT_NE(readOnPhone("/proc/self/comm"), "(none)");

    // Drops an older message, so the one read below belongs to this dlopen.
    dlerror();
    EXPECT_EQ(__wrap_dlopen("/odm/lib64/libany.so", RTLD_NOW), nullptr);
    // Reading the message also clears it, so it's kept for both checks.
    const char* error = dlerror();
    ASSERT_NE(error, nullptr);
    EXPECT_NE(std::string(error).find("VYN_ROOT is not set: /odm/lib64/libany.so"), std::string::npos) << error;
}

TEST(Files, LibrariesOpenByPathOrBareName) {
    const standin::Phone phone;
    Dl_info info = {};
    // Finds the file of the library that holds the wrapped calls. It serves as a sample that is
    // sure to exist and to be loadable.
    ASSERT_NE(dladdr(reinterpret_cast<void*>(&__wrap_dlopen), &info), 0);
    phone.library("/odm/lib64/libcopy.so", info.dli_fname);
    void* library = __wrap_dlopen("/odm/lib64/libcopy.so", RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    // The same address means that the loader recognised the library it already had, rather than
    // loading a second one.
    EXPECT_EQ(dlsym(library, "__wrap_dlopen"), reinterpret_cast<void*>(&__wrap_dlopen));
    dlclose(library);

    EXPECT_EQ(__wrap_dlopen("/odm/lib64/libmissing.so", RTLD_NOW), nullptr);
    // The message names the real path below the root, which shows where the wrapper looked.
    EXPECT_NE(std::string(dlerror()).find(phone.path("/odm/lib64/libmissing.so")), std::string::npos);
    // A name without a slash goes to the loader's usual search, and null stands for the program
    // itself; neither is put below the root.
    for (const char* name : {"libc.so.6", static_cast<const char*>(nullptr)}) {
        void* bare = __wrap_dlopen(name, RTLD_NOW);
        EXPECT_NE(bare, nullptr);
        if (bare) dlclose(bare);
    }
}

TEST(Files, DeviceControlReachesTheDescriptor) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(write(ends[1], "abc", 3), 3);
    int waiting = 0;
    // The third argument is a pointer passed as a variable argument. FIONREAD stores the number of
    // unread bytes there, the 3 written above.
    EXPECT_EQ(__wrap_ioctl(ends[0], FIONREAD, &waiting), 0);
    EXPECT_EQ(waiting, 3);
    close(ends[0]);
    close(ends[1]);
}

TEST(Files, APhoneGoesWithItsFilesAndGivesTheFormerRootBack) {
    const standin::Phone outer;
    outer.file("/data/which", "outer");
    std::string gone;
    {
        const standin::Phone inner;
        inner.file("/data/which", "inner");
        // Kept as text because inner no longer exists when its folder is looked for.
        gone = inner.path("/data");
        EXPECT_EQ(readOnPhone("/data/which"), "inner");
    }
    // The end of the block destroyed inner, which deletes its files and puts back the root it
    // found, so phones have to end in the reverse order of their creation.
    EXPECT_EQ(readOnPhone("/data/which"), "outer");
    EXPECT_FALSE(std::filesystem::exists(gone));
}

}  // namespace
