// Threads that don't start, as on a phone that is short of memory. The linker sends the library's calls to the
// functions __wrap_..., also those that std::thread makes: with GNU's standard library to a function of its own.

#include "Shared.h"
#include "standin.h"

#include <pthread.h>

#include <cerrno>
#include <system_error>
#include <thread>
#include <utility>

namespace {

constinit standin::Failures failures;

}  // namespace

namespace standin {

void failThreads(int after, int count) { failures.plan(after, count); }

}  // namespace standin

#ifdef __GLIBCXX__
using State = std::thread::_State_ptr;
#define START_THREAD "_ZNSt6thread15_M_start_threadESt10unique_ptrINS_6_StateESt14default_deleteIS1_EEPFvvE"
void startThread(std::thread* thread, State state, void (*depend)()) __asm__(START_THREAD);
void wrappedStartThread(std::thread* thread, State state, void (*depend)()) __asm__("__wrap_" START_THREAD);

void wrappedStartThread(std::thread* thread, State state, void (*depend)()) {
    if (failures.next()) throw std::system_error(EAGAIN, std::generic_category());
    startThread(thread, std::move(state), depend);
}
#endif

extern "C" int __wrap_pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*routine)(void*),
                                     void* argument) {
    return failures.next() ? EAGAIN : pthread_create(thread, attributes, routine, argument);
}
