#pragma once

// References to objects that another process serves. Here all of them live in this one.

#include <cstdint>

struct AIBinder;
struct AIBinder_DeathRecipient;
typedef int32_t binder_status_t;
enum { STATUS_OK = 0, STATUS_UNKNOWN_ERROR = INT32_MIN, STATUS_DEAD_OBJECT = -32 };

extern "C" {

typedef void (*AIBinder_DeathRecipient_onBinderDied)(void* cookie);

void AIBinder_incStrong(AIBinder* binder);
void AIBinder_decStrong(AIBinder* binder);
bool AIBinder_isAlive(const AIBinder* binder);

AIBinder_DeathRecipient* AIBinder_DeathRecipient_new(AIBinder_DeathRecipient_onBinderDied onBinderDied);
// The recipient is called once, on another thread, unless the binder goes first. -32: it is dead already.
binder_status_t AIBinder_linkToDeath(AIBinder* binder, AIBinder_DeathRecipient* recipient, void* cookie);

}  // extern "C"
