#pragma once

#include "Burst.h"
#include "Result.h"

// Takes the burst like an application in a virtual machine, and says at the end what the library still holds.
Result takeByTransactions(const Burst& burst);
