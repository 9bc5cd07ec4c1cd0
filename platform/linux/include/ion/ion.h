#pragma once

#include <cstddef>

// Shared memory by descriptor. Results are 0 or a negative errno value, ion_open's is the descriptor.
extern "C" {

int ion_open();
int ion_close(int fd);
int ion_alloc_fd(int fd, size_t size, size_t align, unsigned heapMask, unsigned flags, int* out);

}  // extern "C"
