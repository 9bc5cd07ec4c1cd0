#pragma once

#define PROP_VALUE_MAX 92

#ifdef __cplusplus
extern "C" {
#endif

// The length of the value; 0 and an empty text when the property is unset. `value` has room for PROP_VALUE_MAX.
int __system_property_get(const char* name, char* value);

#ifdef __cplusplus
}
#endif
