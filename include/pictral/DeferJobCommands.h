#pragma once

// Stored captures. With version 6 and "capture_job_type" "1" a capture is recorded, and processed when a command asks
// for it, perhaps by a later process. "identity" names it in commands and answers; no other stored one may have it.
//
// The last one or two stay in memory and would go with the process: DJ_CMD_FORCE_WRITE brings them to the disk.
//
// A picture may come twice, never half: a capture stays stored until the client confirms its picture with
// DJ_CMD_FINISH. While two pictures wait for that, no further capture begins; while one does, none that may have ended
// two processes.
//
// CALLBACK_MSG_NOTIFY_ERROR tells of one that has no picture, and why. Three reasons leave it good, so whoever deletes
// on any error loses photos:
//
//   REASON_TIMEOUT                      It can't be read now and waits for a later try.
//   REASON_PROCESS_DEFERJOB_FAILED      There was no picture. DJ_CMD_FINISH with "defer_job_app_save_fail" lets it wait
//                                       for a later try; without that it is deleted.
//   REASON_DISK_FILE_INVALID_AFTER_OTA  The system was updated. The next process has it again.
//
// With the others it is damaged, of another version, or could not be stored, and only takes room until DJ_CMD_DELETE.

#include <cstdint>

namespace android {

// For camVynExcuteDeferJob. What a command answers stands in "resultinfo_defer_job_execute_result", if not said
// otherwise.
enum DeferJobExecuteCmd : int32_t {
    DJ_CMD_START = 0,  // processes one: "identity", or else the one whose turn it is. Those that failed come last
    // The algorithms of stored captures wait, at most until the next live capture. Unfinished live ones end before
    // that.
    DJ_CMD_PAUSE = 1,
    DJ_CMD_RESUME = 2,
    DJ_CMD_STOP = 3,    // the captures in work go back to the stored ones; "stop_scene" says why
    DJ_CMD_FINISH = 5,  // the client has the picture of "identity"; with "defer_job_app_save_fail" it could not keep it
    // Writes what waits in memory. With "is_syn_write_disk" "1" it returns after that, and may not be called out of the
    // data callback.
    DJ_CMD_FORCE_WRITE = 6,
    DJ_CMD_DELETE = 7,                // forgets "identity"
    DJ_CMD_IS_EXIST = 8,              // whether "identity" is stored
    DJ_CMD_GET_NUMBER = 9,            // how many are stored; single shots of bursts may count as less than one
    DJ_CMD_HAS_CACHE = 11,            // whether some are only in memory
    DJ_CMD_APP_START = 12,            // counts captures from 0 again
    DJ_CMD_GET_STORAGE_PATH = 13,     // in "defer_job_storage_path"
    DJ_CMD_PHOTO_STATE = 15,          // "jobs_moved_in_trash_bin", "jobs_moved_out_trash_bin": lists of identities
    DJ_CMD_START_PRE_PROCESSOR = 16,  // looks for people in stored captures while nothing else is done
    DJ_CMD_STOP_PRE_PROCESSOR = 17,
    DJ_CMD_GET_ERROR_JOBS = 18,  // those of earlier processes that are of no use, in "error_job_ids"; its result is 1
    DJ_CMD_L1_BOOST = 19         // runs faster for a while
};

// The result of camVynExcuteDeferJob, also in "resultinfo_defer_job_execute_return_code".
enum DeferJobReturnCode : int32_t {
    DJ_OK = 0,
    DJ_NO_JOB = 1,
    DJ_UNKNOWN_JOB = 4,
    DJ_STOP_REFUSED = 5,  // the user waits for it and it was stopped too often
    DJ_ALREADY_RUNNING = 6,
    DJ_NO_MANAGER = -1
};

}  // namespace android
using android::DeferJobExecuteCmd;
using android::DeferJobReturnCode;
using enum android::DeferJobExecuteCmd;
using enum android::DeferJobReturnCode;
