// The stable graphics mapper. Nothing is asked of it but its version.

#include <android/hardware/graphics/mapper/IMapper.h>
#include <pictral/Export.h>

PICTRAL_API uint32_t ANDROID_HAL_MAPPER_VERSION = 5;

PICTRAL_COMPANION_API int AIMapper_loadIMapper(AIMapper** out) {
    static AIMapper mapper{ANDROID_HAL_MAPPER_VERSION};
    *out = &mapper;
    return 0;
}
