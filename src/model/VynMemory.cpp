/*
 * Gives out heap blocks and mapped ION memory, and names dma-buf descriptors for the kernel. Each
 * ION block is entered in one table under its descriptor and address. Freeing and clearing find
 * the size there, so callers pass only that pair, and a pair not in the table is refused with
 * -EINVAL.
 */
#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <ion/ion.h>
#include <linux/dma-buf.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <utility>

namespace {

// Sizes of the ION blocks given out, by descriptor and address.
struct IonBlocks {
    std::mutex mutex;
    std::map<std::pair<int, void*>, size_t> sizes;
};
IonBlocks& ionBlocks() {
    // Never destroyed, so blocks can still be freed while the process runs its exit handlers.
    static auto& instance = *new IonBlocks;
    return instance;
}

int allocateIonFd(size_t size) {
    const int device = ion_open();
    if (device < 0) return -1;
    int fd = -1;
    if (ion_alloc_fd(device, size, 0, 0, 0, &fd) != 0) fd = -1;
    // The buffer's descriptor stays valid without the device, which is needed only for the
    // allocation.
    ion_close(device);
    return fd;
}

}  // namespace

int camVynSetDmaBufNameToKernel(int fd, const char* name) {
    if (fd < 0 || !name) return -EINVAL;
    char text[DMA_BUF_NAME_LEN] = {};
    // Copies one byte less than the array holds, so a name that is too long is cut and still ends
    // in a zero.
    strncpy(text, name, sizeof(text) - 1);
    if (ioctl(fd, DMA_BUF_SET_NAME, text) == 0) return 0;
    // Saved first, since logging may change errno.
    const int error = errno;
    VYN_LOGD(ION_MAP, "name buffer %d failed: %s", fd, strerror(error));
    return -error;
}

void* camVynMemAlloc(size_t size) { return VYN_MALLOC(size); }

void camVynMemFree(void* block) { VYN_FREE(block); }

int camVynAllocION(size_t size, int* fd, void** address) {
    if (size == 0 || !fd || !address) return -EINVAL;
    const int memory = allocateIonFd(size);
    void* mapped = memory < 0 ? MAP_FAILED : mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, memory, 0);
    if (mapped == MAP_FAILED) {
        VYN_LOGE(ION_MAP, "ION allocation of %zu bytes failed: %s", size, strerror(errno));
        // A failed mapping must not leave the descriptor open, and fd and address stay unwritten
        // on failure.
        if (memory >= 0) close(memory);
        return -ENOMEM;
    }
    std::lock_guard lock(ionBlocks().mutex);
    ionBlocks().sizes[{memory, mapped}] = size;
    *fd = memory;
    *address = mapped;
    return 0;
}

int camVynFreeION(int fd, void* address) {
    size_t size = 0;
    {
        std::lock_guard lock(ionBlocks().mutex);
        // Taking the entry out under the lock lets only one of two calls for the same block go on.
        // It must also be gone before the unmapping and closing, because the system may then give
        // the same address and descriptor to a new block.
        const auto block = ionBlocks().sizes.extract({fd, address});
        if (!block) return -EINVAL;
        size = block.mapped();
    }
    munmap(address, size);
    close(fd);
    return 0;
}

int camVynResetION(int fd, void* address) {
    // Held during the memset too, so that camVynFreeION() cannot unmap the block halfway through.
    std::lock_guard lock(ionBlocks().mutex);
    const auto block = ionBlocks().sizes.find({fd, address});
    if (block == ionBlocks().sizes.end()) return -EINVAL;
    memset(address, 0, block->second);
    return 0;
}
