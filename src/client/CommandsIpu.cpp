#include "client/Commands.h"

namespace android {

// Single images are not processed yet.
void ipu_cmd_create(TransactMap&, TransactMap&) {}
void ipu_cmd_algoInit(TransactMap&, TransactMap&) {}
void ipu_cmd_processImage(TransactMap&, TransactMap&) {}
void ipu_cmd_algoUninit(TransactMap&, TransactMap&) {}
void ipu_cmd_destroy(TransactMap&, TransactMap&) {}

}  // namespace android
