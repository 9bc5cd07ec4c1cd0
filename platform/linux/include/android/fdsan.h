#pragma once

#ifdef __cplusplus
extern "C" {
#endif

enum android_fdsan_error_level {
    ANDROID_FDSAN_ERROR_LEVEL_DISABLED = 0,
    ANDROID_FDSAN_ERROR_LEVEL_WARN_ONCE = 1,
    ANDROID_FDSAN_ERROR_LEVEL_WARN_ALWAYS = 2,
    ANDROID_FDSAN_ERROR_LEVEL_FATAL = 3,
};

// Answers the level that was in force before.
enum android_fdsan_error_level android_fdsan_set_error_level(enum android_fdsan_error_level level);

#ifdef __cplusplus
}
#endif
