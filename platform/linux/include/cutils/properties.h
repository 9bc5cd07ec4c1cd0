#pragma once

#include <sys/system_properties.h>

#define PROPERTY_VALUE_MAX PROP_VALUE_MAX

#ifdef __cplusplus
extern "C" {
#endif

// As __system_property_get; an unset property gives the default, which may be null.
int property_get(const char* name, char* value, const char* defaultValue);

#ifdef __cplusplus
}
#endif
