#include "base/VYNJsonFile.h"

#include "base/VYNLibrary.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/companion/quillsecure.h>

#include <dlfcn.h>
#include <fcntl.h>
#include <json-c/json.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string_view>

namespace android {
namespace {

constexpr size_t kMaxFileSize = 32u << 20;
constexpr const char* kBlanks = " \t\r\n";
constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

thread_local char t_lastError[256] = "";

json_object* failed(const char* path, const char* what) {
    snprintf(t_lastError, sizeof t_lastError, "%s: %s", path ? path : "", what);
    return nullptr;
}

struct SecurityLibrary {
    std::mutex mutex;  // over all members and every call into the library
    void* handle = nullptr;
    decltype(&quillSecureIsEncrypted) isEncrypted = nullptr;
    decltype(&quillSecureDecrypt) decrypt = nullptr;

    void close() {
        if (handle) dlclose(handle);
        handle = nullptr;
        isEncrypted = nullptr;
        decrypt = nullptr;
    }
};

SecurityLibrary& securityLibrary() {
    static auto* library = new SecurityLibrary;
    return *library;
}

std::string_view withoutMark(std::string_view text) {
    if (text.starts_with(kUtf8Mark)) text.remove_prefix(kUtf8Mark.size());
    return text;
}

bool isPlainJson(std::string_view text) {
    text = withoutMark(text);
    const size_t first = text.find_first_not_of(kBlanks);
    return first != text.npos && (text[first] == '{' || text[first] == '[');
}

bool readWhole(int fd, std::string& content) {
    constexpr size_t kStep = 64u << 10;
    while (content.size() <= kMaxFileSize) {
        const size_t have = content.size();
        content.resize(have + kStep);
        ssize_t got;
        do {
            got = pread(fd, content.data() + have, kStep, static_cast<off_t>(have));
        } while (got < 0 && errno == EINTR);
        content.resize(have + std::max<ssize_t>(got, 0));
        if (got <= 0) return got == 0;
    }
    errno = EFBIG;
    return false;
}

json_object* parse(std::string_view text, const char* path) {
    text = withoutMark(text);
    json_tokener* tokener = json_tokener_new();
    if (!tokener) return failed(path, "out of memory");
    json_object* object = json_tokener_parse_ex(tokener, text.data(), static_cast<int>(text.size()));
    size_t end = json_tokener_get_parse_end(tokener);
    if (json_tokener_get_error(tokener) == json_tokener_continue) {  // a bare number ends only with the text
        object = json_tokener_parse_ex(tokener, "", 1);
        end = text.size();
    }
    const json_tokener_error error = json_tokener_get_error(tokener);
    json_tokener_free(tokener);
    if (error != json_tokener_success) return failed(path, json_tokener_error_desc(error));
    if (text.find_first_not_of(kBlanks, end) != text.npos) {
        json_object_put(object);
        return failed(path, "text follows the JSON value");
    }
    return object;
}

}  // namespace

json_object* vynJsonFromFile(const char* path) {
    const int fd = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
    if (fd < 0) return failed(path, path ? strerror(errno) : "no path");
    json_object* object = vynJsonFromFd(fd, path);
    close(fd);
    return object;
}

json_object* vynJsonFromFd(int fd, const char* path) {
    std::string content;
    if (!readWhole(fd, content)) return failed(path, strerror(errno));
    if (vynDecryptBuff(content) != 0) return failed(path, "cannot be decrypted");
    return parse(content, path);
}

const char* vynJsonLastError() { return t_lastError; }

int vynDecryptBuff(std::string& content) {
    if (isPlainJson(content)) return 0;
    SecurityLibrary& library = securityLibrary();
    std::lock_guard lock(library.mutex);
    if (!library.handle) return -1;
    if (!library.isEncrypted(content.data(), content.size())) return 0;
    std::string text(content.size(), '\0');
    size_t size = text.size();
    if (library.decrypt(content.data(), content.size(), text.data(), &size) != 0 || size > text.size()) return -1;
    text.resize(size);
    content = std::move(text);
    return 0;
}

void loadKmSecurityLib() {
    constexpr const char* kPath = "/odm/lib64/libquillsecure.so";
    SecurityLibrary& library = securityLibrary();
    std::lock_guard lock(library.mutex);
    if (library.handle) return;
    library.handle = vynOpenLibrary(kPath, RTLD_NOW);
    if (!library.handle) {
        VYN_LOGW(LOGIC, "open %s failed: %s", kPath, dlerror());
        return;
    }
    if (!vynFindEntry(library.handle, "quillSecureIsEncrypted", library.isEncrypted) ||
        !vynFindEntry(library.handle, "quillSecureDecrypt", library.decrypt)) {
        VYN_LOGE(LOGIC, "%s lacks an entry: %s", kPath, dlerror());
        library.close();
    }
}

void unloadKmSecurityLib() {
    SecurityLibrary& library = securityLibrary();
    std::lock_guard lock(library.mutex);
    library.close();
}

}  // namespace android
