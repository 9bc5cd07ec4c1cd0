#include "debug/VYNDump.h"

// What isn't written or read back yet.
namespace android {

void VYNDump::dumpProcess(unsigned, const char*, PictralData*, unsigned) {}
void VYNDump::dumpInitParam(PictralData*, VYNCapMode) {}
int VYNDump::replaceInitParam(PictralData*, VYNCapMode&) { return -1; }
void VYNDump::dumpInputInfo(const void*, const KV&) {}
void VYNDump::replaceInputInfo(const void*&, KV&) {}
void VYNDump::dumpResultInfo(const decisionResult_info_t&) {}
void VYNDump::replaceResultInfo(decisionResult_info_t&) {}

}  // namespace android
