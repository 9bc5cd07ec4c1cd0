#pragma once

// The neural-network runtime, libZOLT.so. Its skeleton is the part that runs on the signal processor. Results of the
// functions that load and unload it are 0 for success.

#include <pictral/Export.h>

namespace ZOLT {

struct Interpreter {
    virtual ~Interpreter() = default;
};
struct ITensor {
    virtual ~ITensor() = default;
};
enum HalideBackend_t : int {};
enum HalideTypeCode_t : int {};

namespace entries {
using InitSkelNoPermanent = int();
using UInitSkelNoPermanent = int();
using CheckNoPermanentState = int();  // not 0: the skeleton may be unloaded while the process lives
using InitSkel = int(void** skel);
using UInitSkel = int(void** skel);
using CreateInterpreter = Interpreter*();
using CreateTensor = ITensor*(void*, unsigned long, int, HalideBackend_t, HalideTypeCode_t, void*, int, bool);
using CreateQuantizationTensor = ITensor*(void*, unsigned long, int, HalideBackend_t, HalideTypeCode_t, unsigned long,
                                          float, void*, int, bool);
}  // namespace entries

}  // namespace ZOLT
