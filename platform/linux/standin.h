#pragma once

// What tests ask of the phone's stand-in. Every function may be called at any time from any thread.

#include <android/binder_auto_utils.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct AHardwareBuffer;
struct AHardwareBuffer_Planes;
struct ANativeWindow;
struct camera_metadata;

namespace standin {

// A phone's file system in a temporary folder, which is removed with the object. The newest one counts.
struct Phone {
    Phone();
    ~Phone();
    Phone(const Phone&) = delete;
    Phone& operator=(const Phone&) = delete;

    std::string path(const char* onPhone) const;                     // where "/odm/..." really is
    void file(const char* onPhone, std::string_view content) const;  // with its folders
    void library(const char* onPhone, const char* built) const;      // link to a built companion

private:
    std::string mRoot;
    std::string mFormerRoot;
    bool mHadRoot = false;
};

// The process is killed before the library's n-th call from now on that opens a file for writing, makes a directory,
// renames or removes. 0: never.
void dieAtFileCall(int n);

void property(const char* name, const char* value);  // null: unset
void enforcing(int state);                           // what security_getenforce answers: 1, 0, or -1 for unknown
// Listeners of the log and of the tracer are called by one thread at a time, and not again once another one is set.
void logTo(std::function<void(int priority, const char* tag, const char* text)> sink);  // null: none
// The last lines are kept in place of being written; 0: written again. Asking for them begins anew.
void keepLog(size_t lines);
std::string lastLog();
void traceTo(std::function<void(char kind, const char* name, int32_t value)> sink);     // kinds B E S F C

void failAllocations(int after, int count);                      // the next `after` succeed, then `count` give -12
void failLocks(int after, int count);                            // likewise, -22
void failReads(int after, int count);                            // likewise, EIO for fopen and opendir
void failBytes(int after, int count);                            // likewise, EIO for fread
void failThreads(int after, int count);                          // likewise, EAGAIN for the start of a thread
void alignment(uint32_t format, uint32_t width, uint32_t rows);  // another phone's padding; 0, 0: back to this one's

struct BufferState {
    int references, locks;
    std::string name;
};
BufferState stateOf(const AHardwareBuffer* buffer);
AHardwareBuffer* bufferOf(int fd);  // borrowed; null when no buffer has this memory
size_t liveBuffers();               // for leak tests at the end of a case
// The planes of an image that lies in this memory as it would in a buffer of its own; none for an unknown format.
AHardwareBuffer_Planes planesAt(void* memory, uint32_t format, uint32_t width, uint32_t height);

struct Frame {
    AHardwareBuffer* buffer;
    int64_t timestamp;
    int transform, dataspace;
};
ANativeWindow* newWindow();                         // one reference
void holdFrames(ANativeWindow* window, bool hold);  // queued buffers stay away: the queue runs full
// Queued since the last call. The buffers stay valid until the next call or the end of the window.
std::vector<Frame> takeFrames(ANativeWindow* window);

void tagTypes(std::initializer_list<std::pair<uint32_t, int>> types);  // vendor tags: id, type
void tagTypes(const camera_metadata* block);                           // learn from a recorded block

void mapper4(bool present);         // true at start
void gl(bool present);              // likewise; false: no display to draw with
void failGl(int after, int count);  // as failAllocations, for calls that need memory of the GPU

// Services of the phone. One without a binder is declared, but doesn't run.
void addService(const char* name, ndk::SpAIBinder binder, int afterMs = 0);
void killService(const char* name);    // death notices are sent, and further calls fail
void removeService(const char* name);  // the phone never had it

}  // namespace standin
