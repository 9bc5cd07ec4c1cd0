#pragma once

#include "base/VYNJsonParser.h"

namespace android::VYNPreProcessorCore {

struct ConfigKey {
    const char* name;
    int unset;
};
constexpr ConfigKey PP_ACCESSOR_RETRY_TIMEOUT{"com.kelmar.vyn.preprocessor.accessor.retry.timeout", 2};  // seconds
// The sizes of the queue of jobs and of the cache of results. The names say it the other way round.
constexpr ConfigKey PP_DATAMGR_RES_SIZE{"com.kelmar.vyn.preprocessor.datamgr.res.size", 3};
constexpr ConfigKey PP_DATAMGR_PENDING_SIZE{"com.kelmar.vyn.preprocessor.datamgr.pending.size", 3};
// Not 0: the application starts and stops the work.
constexpr ConfigKey PP_EXTEND_TRIGGER_ENABLE{"com.kelmar.vyn.preprocessor.extend.trigger.enable", 0};

inline int configValue(const ConfigKey& key) { return VYNJsonParser::getJsonValue<int>(key.name, key.unset, ""); }

}  // namespace android::VYNPreProcessorCore
