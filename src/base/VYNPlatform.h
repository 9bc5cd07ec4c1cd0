#pragma once

#include <cstdint>
#include <string>

namespace android {

int getPlatform();  // 1 or 2, worked out once per process
bool isQcomPlatform();
bool isMTKPlatform();
bool isMpVersion();  // a mass-production system that is no preview
bool isAsyncProcessEnable();
int64_t getSystemMemInfo(const std::string& key);  // kB of a line of /proc/meminfo; 0 when absent
int64_t getPresentTime();                          // wall clock, ms
int getClockTimeMs(int32_t& out);                  // monotonic clock, low 32 bits; the result of the clock call
int getClockTimeNs(int64_t& out);
int64_t getMonoToBoottimeOffset();  // ns
void getFormatTime(char* buffer);   // local time as 14 digits, into at least 15 bytes

}  // namespace android
using android::getClockTimeMs;
using android::getClockTimeNs;
using android::getFormatTime;
using android::getMonoToBoottimeOffset;
using android::getPlatform;
using android::getPresentTime;
using android::getSystemMemInfo;
using android::isAsyncProcessEnable;
using android::isMpVersion;
using android::isMTKPlatform;
using android::isQcomPlatform;
