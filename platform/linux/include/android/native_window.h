/*
 * Declares the reference counting of a window, where each acquire needs its release, and the
 * setting of its buffers' geometry.
 */
#pragma once

#include <cstdint>

struct ANativeWindow;

extern "C" {

void ANativeWindow_acquire(ANativeWindow* window);
void ANativeWindow_release(ANativeWindow* window);
int32_t ANativeWindow_setBuffersGeometry(ANativeWindow* window, int32_t width, int32_t height, int32_t format);

}  // extern "C"
