#include <pictral/VYNDump.h>

namespace android {

// Initialisations and decisions are not written or read back yet.
void VYNDump::dumpInitParam(PictralData*, VYNCapMode) {}
int VYNDump::replaceInitParam(PictralData*, VYNCapMode&) { return -1; }
int VYNDump::dumpInputInfo(const void*, const KV&) { return -1; }
int VYNDump::replaceInputInfo(const void*&, KV&) { return -1; }
int VYNDump::dumpResultInfo(const decisionResult_info_t&) { return -1; }
int VYNDump::replaceResultInfo(decisionResult_info_t&) { return -1; }

}  // namespace android
