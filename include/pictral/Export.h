#pragma once

// Marks what clients and companion libraries may use; a release build exports nothing else.
#define PICTRAL_API __attribute__((visibility("default")))

// Marks the entries that a companion library offers for look-up by name.
#define PICTRAL_COMPANION_API extern "C" __attribute__((visibility("default")))

// Keeps a part of an exported class inside the library.
#define PICTRAL_LOCAL __attribute__((visibility("hidden")))
