#pragma once

#include <string>

struct json_object;

namespace android {

// The JSON text of a file, decrypted where needed; null when it cannot be read or is no JSON. The caller owns the
// object.
json_object* vynJsonFromFile(const char* path);
json_object* vynJsonFromFd(int fd, const char* path);  // from the file's start; the descriptor stays open
const char* vynJsonLastError();                        // of the calling thread

// Decrypts a file's content in place. 0, also for text that is not encrypted; -1 without the security library.
int vynDecryptBuff(std::string& content);
void loadKmSecurityLib();
void unloadKmSecurityLib();

}  // namespace android
using android::loadKmSecurityLib;
using android::unloadKmSecurityLib;
using android::vynDecryptBuff;
using android::vynJsonFromFd;
using android::vynJsonFromFile;
using android::vynJsonLastError;
