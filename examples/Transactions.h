#pragma once

#include "Burst.h"
#include "Result.h"

// Takes the burst like an application in a virtual machine, and says at the end what the library still holds.
// More parameters may come with those of the burst.
Result takeByTransactions(const Burst& burst, const KV& more);
