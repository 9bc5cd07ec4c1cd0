#include "model/FileParams.h"

#include <pictral/PictralData.h>
#include <pictral/VYNCoreLog.h>

#include <unistd.h>

#include <cstring>

namespace android {

void closeDescriptors(PictralData& data) {
    for (const char* const key : kFileParams) {
        const int fd = data.param(key, -1);
        if (fd < 0) continue;
        data.pParamsHolder->set(key, -1);
        close(fd);
        VYN_LOGI(LOGIC, "release %.*s fd:%d", static_cast<int>(strcspn(key, "_")), key, fd);
    }
}

}  // namespace android
