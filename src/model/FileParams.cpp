/*
 * Asks the client for the files of a capture that is processed late, and closes the descriptors
 * that a record's parameters still name. What askForFiles gives back are parameters again, under
 * the keys that closeDescriptors later looks up in a record. Both walk kFileParams, so the two
 * agree on which parameters are files.
 */
#include "model/FileParams.h"

#include "base/AppMessages.h"
#include "base/VYNText.h"

#include <pictral/PictralData.h>
#include <pictral/VYNCoreLog.h>

#include <unistd.h>

#include <cstring>
#include <map>
#include <vector>

namespace android {

KV askForFiles(VYNDataCallback callback, const ProcessStart& start) {
    // A flat list in which each key is followed by its value; a key without one would shift all
    // pairs behind it.
    std::vector<std::string> question = {"job_type",
                                         std::to_string(start.jobType),
                                         "job_gid",
                                         std::to_string(start.groupId),
                                         "identity",
                                         std::to_string(start.identity),
                                         "tracking_trigger_timestamp",
                                         std::to_string(start.triggerTimestamp),
                                         "capture_job_type",
                                         "1",
                                         "defer_job_trigger_type",
                                         std::to_string(start.triggerType),
                                         "defer_job_start_process_time",
                                         std::to_string(start.time),
                                         "picture_title",
                                         start.pictureTitle,
                                         "defer_job_parallel_identity",
                                         std::to_string(start.parallelIdentity),
                                         "defer_job_parallel_picture_title",
                                         start.parallelPictureTitle};
    std::map<std::string, std::vector<std::string>> answer;
    callbackToApp(callback, CALLBACK_MSG_PROC_START, &question, &answer);
    KV files;
    // A key whose number falls back to -1 is left out, so the result names only descriptors from 0
    // up and may be empty.
    for (const char* const key : kFileParams)
        if (const int fd = parseNumber(firstValue(answer, key), -1); fd >= 0)
            files.push_back({key, std::to_string(fd)});
    return files;
}

void closeDescriptors(PictralData& data) {
    for (const char* const key : kFileParams) {
        const int fd = data.param(key, -1);
        if (fd < 0) continue;
        // Set to -1 before the close: the system may give the same number to the next file that is
        // opened, and a second call would then close that one.
        data.pParamsHolder->set(key, -1);
        close(fd);
        // The key up to its underscore: "dng_fd" is logged as dng.
        VYN_LOGI(LOGIC, "release %.*s fd:%d", static_cast<int>(strcspn(key, "_")), key, fd);
    }
}

}  // namespace android
