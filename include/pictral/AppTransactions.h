#pragma once

// The door for an application that runs in a virtual machine: it sends its commands as transactions and gets its
// results as transactions of the library. Each is a pair of maps from names to texts; a name ends with the type of its
// value.

#include <pictral/AppRequests.h>

namespace android {

#define TRANSACT_KEY(name, words, type) inline constexpr char name[] = words "_" #type "_";
#include <pictral/names/TransactKeys.def>

// Commands of the application.
enum AppCommand : int32_t {
    APP_CMD_CREATE = 2,
    APP_CMD_DESTROY = 3,
    APP_CMD_ALGO_INIT = 4,
    APP_CMD_UNINIT = 5,
    APP_CMD_ADD_FRAME = 6,
    APP_CMD_PROCESS_IMAGES = 7,
    APP_CMD_PREVIEW_DECISION = 8,
    APP_CMD_ADD_PREVIEW_FRAME = 9,
    APP_CMD_NOTHING = 10,
    APP_CMD_ATTACH_PREVIEW_SURFACE = 12,
    APP_CMD_DETACH_PREVIEW_SURFACE = 13,
    APP_CMD_STOP = 14,
    APP_CMD_CLEAR = 15,
    APP_CMD_RELEASE_BUFFER = 16,
    APP_CMD_GET_RUNTIME_INFO = 17,
    APP_CMD_ENABLE_PIPELINE = 18,
    APP_CMD_ENABLE_ALGO_NODE = 19,
    APP_CMD_BEFORE_CAPTURE = 20,
    APP_CMD_PROCESS_BITMAP = 21,
    APP_CMD_START_CAPTURE = 22,
    APP_CMD_GET_VERSION = 23,
    APP_CMD_GET_DUMP_ALGO_LIST = 24,
    APP_CMD_SET_DUMP_FLAG = 25,
    APP_CMD_EXECUTE_DEFER_JOB = 26,
    IPU_CMD_CREATE = 4098,  // single images
    IPU_CMD_ALGO_INIT = 4099,
    IPU_CMD_PROCESS_IMAGE = 4100,
    IPU_CMD_ALGO_UNINIT = 4101,
    IPU_CMD_DESTROY = 4102
};

// Transactions to the application.
enum AppTransaction : int32_t {
    TRANSACTION_TO_VISTREL_SET_METADATA_REF = 2,
    TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE = 3,
    TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW = 4,
    TRANSACTION_TO_VISTREL_CLOSE_OBJECT = 5,
    TRANSACTION_TO_VISTREL_BUF_MANIPULATE = 7,
    TRANSACTION_TO_VISTREL_CHECK_OBJECT = 8,
    TRANSACTION_TO_VISTREL_DEBUG_TRIGGER_GC = 10,
    TRANSACTION_TO_VISTREL_SET_UX_THREAD = 11,
    TRANSACTION_TO_VISTREL_REPORT_MSG_TO_QRB = 12,
    TRANSACTION_TO_VISTREL_NOTIFY_ERR = 13,
    TRANSACTION_TO_VISTREL_NOTIFY_PROC_START = 14,
    TRANSACTION_TO_VISTREL_GET_QUICK_WATERMARK = 15,
    TRANSACTION_TO_VISTREL_NOTIFY_STOP_RESULT = 16,
    TRANSACTION_TO_VISTREL_GET_VENDOR_TAG_IDS = 17,
    TRANSACTION_TO_VISTREL_MANAGE_WAKELOCK = 18,
    TRANSACTION_TO_VISTREL_GET_DECISION = 19
};

using OnTransactFunc = int (*)(int code, TransactMap& request, TransactMap& reply);

}  // namespace android
using android::AppCommand;
using android::AppTransaction;
using android::OnTransactFunc;
using enum android::AppCommand;
using enum android::AppTransaction;

extern "C" {
// A later function replaces the earlier one.
PICTRAL_API void setOnTransactCallback(OnTransactFunc function);
// 0 for a known command, whatever it did: its outcome stands in "out". -1 for an unknown one.
PICTRAL_API int onTransact(int code, TransactMap& in, TransactMap& out);
}
