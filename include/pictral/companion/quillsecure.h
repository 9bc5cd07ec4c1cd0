#pragma once

// Entries of libquillsecure.so, which decrypts configuration files. Both are required.

#include <pictral/Export.h>

#include <cstddef>

PICTRAL_COMPANION_API int quillSecureIsEncrypted(const void* data, size_t size);  // 1 or 0

// 0 on success. outSize holds the room at out (size is always enough), afterwards the length of the text.
PICTRAL_COMPANION_API int quillSecureDecrypt(const void* data, size_t size, void* out, size_t* outSize);
