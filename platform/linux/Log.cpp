#include <android/log.h>
#include <sys/uio.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <deque>
#include <mutex>
#include <string>

#include "Shared.h"
#include "standin.h"

namespace {

// Never destroyed: threads log while the process ends.
auto& sink() {
    static auto& sink = *new standin::Sink<int, const char*, const char*>;
    return sink;
}

char letter(int priority) {
    constexpr char kLetters[] = "??VDIWE";
    return priority >= 0 && priority < static_cast<int>(sizeof(kLetters)) - 1 ? kLetters[priority] : '?';
}

// The end of the log, for tests that fail.
struct Kept {
    std::mutex mutex;  // over the lines
    std::deque<std::string> lines;
    size_t most = 0;
    pid_t process = 0;
};
auto& kept() {
    static auto& kept = *new Kept;
    return kept;
}
std::atomic<bool> isKept = false;

// A copy of the process, as tests make it to see it die, has nobody who asks for its lines.
bool keep(const iovec* line, size_t parts) {
    if (!isKept) return false;
    std::string text;
    for (size_t i = 0; i < parts; ++i) text.append(static_cast<const char*>(line[i].iov_base), line[i].iov_len);
    const std::lock_guard lock(kept().mutex);
    if (kept().process != getpid()) return false;
    if (kept().lines.size() >= kept().most) kept().lines.pop_front();
    kept().lines.push_back(std::move(text));
    return true;
}

iovec part(const char* text, size_t length) { return {const_cast<char*>(text), length}; }

}  // namespace

int __android_log_write(int priority, const char* tag, const char* text) {
    const int error = errno;
    if (!tag) tag = "";
    if (!text) text = "";
    // One call for the whole line, so that lines of several threads do not mix.
    const char head[] = {letter(priority), '/'};
    const iovec line[] = {part(head, sizeof(head)), part(tag, strlen(tag)), part(": ", 2), part(text, strlen(text)),
                          part("\n", 1)};
    const ssize_t written = keep(line, std::size(line)) ? 0 : writev(STDERR_FILENO, line, std::size(line));
    sink().call(priority, tag, text);
    errno = error;
    return written < 0 ? -1 : 1;
}

int __android_log_print(int priority, const char* tag, const char* format, ...) {
    char text[1024];
    va_list args;
    va_start(args, format);
    const int length = vsnprintf(text, sizeof(text), format, args);
    va_end(args);
    return __android_log_write(priority, tag, length < 0 ? format : text);
}

void standin::logTo(std::function<void(int priority, const char* tag, const char* text)> function) {
    sink().set(std::move(function));
}

void standin::keepLog(size_t lines) {
    const std::lock_guard lock(kept().mutex);
    kept().most = lines;
    kept().process = getpid();
    kept().lines.clear();
    isKept = lines > 0;
}

std::string standin::lastLog() {
    // A signal's handler may ask while the thread that it stopped holds the lock.
    const std::unique_lock lock(kept().mutex, std::try_to_lock);
    std::string text;
    if (!lock) return text;
    for (const std::string& line : kept().lines) text += line;
    kept().lines.clear();
    return text;
}
