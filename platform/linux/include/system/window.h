/*
 * Declares how a producer connects to a window and labels its buffers with a transform and a data
 * space.
 */
#pragma once

#include <system/graphics.h>
#include <vndk/window.h>

enum { NATIVE_WINDOW_API_CPU = 2 };

// Bits that combine: both flips together, 3, make a half turn, and adding ROT_90 gives 7, three
// quarter turns.
enum {
    NATIVE_WINDOW_TRANSFORM_FLIP_H = 1,
    NATIVE_WINDOW_TRANSFORM_FLIP_V = 2,
    NATIVE_WINDOW_TRANSFORM_ROT_90 = 4,
};

extern "C" {

int native_window_api_connect(ANativeWindow* window, int api);
int native_window_api_disconnect(ANativeWindow* window, int api);  // frees the buffers that nobody else holds
int native_window_set_buffers_transform(ANativeWindow* window, int transform);
int native_window_set_buffers_data_space(ANativeWindow* window, android_dataspace_t dataspace);

}  // extern "C"
