#pragma once

#include <atomic>

namespace android {

// What the application has said about itself, written by its commands and read by results on any thread.
struct AppState {
    std::atomic<bool> algoInterfaceInited{false};  // since the last initialisation
    std::atomic<bool> heifEncoderInApp{false};     // it encodes HEIF pictures when asked for that action
    std::atomic<bool> heifEncoderByCallback{false};  // ... or in a transaction of its own
    std::atomic<bool> exchangesWindowBuffers{false};
};
extern constinit AppState g_appState;

}  // namespace android
using android::g_appState;
