#include <android/log.h>
#include <sys/uio.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>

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
    const ssize_t written = writev(STDERR_FILENO, line, std::size(line));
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
