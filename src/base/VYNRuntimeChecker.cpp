// Looks at start whether the files that the algorithms need are there.

#include "base/VYNJsonParser.h"
#include "base/VYNPlatformClients.h"

#include <pictral/VYNCoreLog.h>

#include <sys/stat.h>
#include <unistd.h>

namespace android {
namespace {

bool isReadableFile(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode) && access(path.c_str(), R_OK) == 0;
}

}  // namespace

void VYNRuntimeChecker::checkResources() {
    VYN_LOGI(LOGIC, "resources detection E");
    const json_file_info list{"/odm/etc/camera/config/", "kelmar_camera_algo_res_config"};
    if (VYNJsonParser::getJsonFileParam(&list, JSON_FILE_RESOURCE) == 0)
        for (const std::string& path : VYNJsonParser::getResourceTexts())
            if (!isReadableFile(path)) VYN_LOGE(LOGIC, "resource %s not found", path.c_str());
    VYN_LOGI(LOGIC, "resources detection X");
}

}  // namespace android
