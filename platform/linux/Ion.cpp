// Shared memory by descriptor, from anonymous files. There is one heap, so masks and flags choose nothing.

#include <fcntl.h>
#include <ion/ion.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

int ion_open() {
    const int fd = open("/dev/null", O_RDONLY | O_CLOEXEC);
    return fd < 0 ? -errno : fd;
}

int ion_close(int fd) { return close(fd) == 0 ? 0 : -errno; }

int ion_alloc_fd(int fd, size_t size, size_t, unsigned, unsigned, int* out) {
    const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    const size_t whole = (size + page - 1) / page * page;
    if (fd < 0 || !out || whole == 0) return -EINVAL;  // too large a size wraps around to 0
    const int memory = memfd_create("ion", MFD_CLOEXEC);
    if (memory < 0) return -ENOMEM;
    if (ftruncate(memory, static_cast<off_t>(whole)) != 0) {
        close(memory);
        return -ENOMEM;
    }
    *out = memory;
    return 0;
}
