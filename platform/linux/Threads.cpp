// Thread starts that fail as on a phone that is short of memory: std::thread and the like start theirs here, too.

#include "Shared.h"
#include "standin.h"

#include <dlfcn.h>
#include <pthread.h>

#include <cerrno>

namespace {

constinit standin::Failures starts;

}  // namespace

namespace standin {

void failThreads(int after, int count) { starts.plan(after, count); }

}  // namespace standin

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*routine)(void*),
                              void* argument) {
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return starts.next() ? EAGAIN : create(thread, attributes, routine, argument);
}
