#pragma once

#ifdef __cplusplus
extern "C" {
#endif

int security_getenforce(void);  // 1 enforcing, 0 permissive, -1 unknown

#ifdef __cplusplus
}
#endif
