// The gain map of a capture with local tone mapping, from its linear mask.

#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "encode/EncodeDump.h"
#include "encode/UltraHdr.h"

#include <pictral/Strips.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VynBuffer.h>

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <mutex>

namespace android {

float gKnee = 0.062745f;
float gHdrRatio = 4.0f;
float gParamS = 0, gKneeAssist = 0, gParamSAssist = 0, gUhdrGainAssist = 0;
// Each index stands for a thousandth of the input: 1001 entries cover 0 to 1, and 8001 cover 0 to
// 8, the range to which gainOf limits a ratio.
std::vector<float> gNewGrayLut(1001), gPowGammaLut(1001), gPowGammaExtLut(1001), gUhdrGainLut(8001);

namespace {

constexpr float kInverseGamma = 0.45454544f;
constexpr int kMostThreads = 4;
constexpr int kOff = -1, kOverrides = 2;  // of the debug property

// A std::mutex is not recursive, so generate, which holds it while it works, writes gHdrRatio
// directly; calling setHdrRatio or hdrRatio there would block forever.
constinit std::mutex toneMutex;  // over the curves and their parameters
bool gLutGroupReady = false;

// ---- how much brighter than SDR white a picture may get

float luxModelScale(const LocalHDRData& data) {
    // The floor of 1 keeps a zero or negative index out of the division below.
    const float lux = std::max(data.luxIndex, 1.0f);
    const float x = std::log2(data.maxRatio * 1023.0f / 65535.0f * 63.0f + 1.0f) / lux * 100.0f;
    const float y = lux <= 210 ? 0.3456f * x + 1.824f : lux <= 340 ? 0.5883f * x + 1.401f : 0.1046f * x + 1.878f;
    // The limit of 7.9 stays below 8, where gUhdrGainLut ends. With maxRatio 4 and luxIndex 200, x
    // is about 1.151 and y about 2.222.
    return std::clamp(y, 1.0f, 7.9f);
}

float ratioModelScale(const LocalHDRData& data) {
    const float lux = data.luxIndex, face = data.faceRatio;
    // Climbs from about 1.2 for a tiny positive maxRatio towards 8, so the scales derived from it
    // stay at 1 or above.
    const float ratioScale = 780.3f / (std::pow(2.0f, -0.1175f * data.maxRatio - 6.829f) + 1.0f) - 772.3f;
    // The boost is kept whole at a face ratio of 1 and shrinks on both sides of it: a ratioScale
    // of 5 becomes 3 for a ratio of 0.5 and also for 2. Zero or less leaves it unchanged.
    const float faceScale = face <= 0 ? ratioScale : (ratioScale - 1) * (face < 1.0f ? face : 1 / face) + 1;
    // The pieces meet, so the scale doesn't jump between neighbouring values: the sloped part
    // gives 3.8 at 200 and 1.34 at 320.
    const float weight = lux < 200 ? 3.8f : lux < 320 ? 7.9f - 0.0205f * lux : 1.34f;
    const float luxScale = (std::sqrt(faceScale) - 1) * weight + 1;
    float scale;
    if (data.isFrontCamera == 1) {
        scale = 1.3f * (std::sqrt(luxScale) - 1) + 1;
    } else {
        scale = face > 0 ? 1.85f * (std::sqrt(luxScale) - 1) + 1 : luxScale;
        if (lux > 320) scale = (scale - 1) * 0.8f + 1;
    }
    VYN_LOGI(LOGIC, "SFEDR Scale ratioScale: %0.6f faceScale: %0.4f luxScale: %0.4f frontScale: %0.4f", ratioScale,
             faceScale, luxScale, scale);
    return scale;
}

// ---- tone curves

void setToneParameters(LocalHDRData& data) {
    const float scale = VYNUltraHdr::edrScaleCalculator(&data);
    // With a knee of 0, gainOf sends every gray through the curve.
    gKnee = data.metaVersion < 3.0f ? getKneePoint(scale) : 0;
    gHdrRatio = scale;
    gParamS = std::pow(1 / scale, kInverseGamma);
    gKneeAssist = 1 - gKnee;
    // This is 1 / gParamS - 1, which makes calFunPowGammaExt run from 1 at x = 0 to scale at x =
    // 1. For a scale of 4, gParamS is about 0.5325 and this about 0.878, and 1.878 to the power of
    // 2.2 is about 4.
    gParamSAssist = (1 - gParamS) / gParamS;
    // Stretches the logarithm of a ratio over 0 to 255: a scale of 4 gives 127.5 for each
    // doubling. At a scale of 1 the logarithm is 0 and can't be divided by.
    gUhdrGainAssist = scale > 1.0f ? 255 / std::log2(scale) : 0;
    VYN_LOGI(LOGIC, "getKneePoint scale: %f, gKnee: %f, gParamS: %f", scale, gKnee, gParamS);
}

// Runs under toneMutex and after the tone parameters are set, because the last two tables are
// computed from them and must be refilled for each capture. The curves of the group depend on x
// alone, so one filling lasts.
void fillTables() {
    if (!gLutGroupReady) {
        createLookupTableGroup();
        gLutGroupReady = true;
    }
    createLookupTable(gPowGammaExtLut, 0, calFunPowGammaExt);
    createLookupTable(gUhdrGainLut, 1, calFunUhdrGain);
}

float at(const std::vector<float>& table, float x) {
    // Inputs outside the table take its first or last entry, so 1.2 reads entry 1000 of a table
    // with 1001.
    return table[std::clamp(saturate<int>(x * 1000), 0, static_cast<int>(table.size()) - 1)];
}

// Chains the tables: mask to gray, gray above the knee to a ratio, ratio to a gain. Below the knee
// the ratio is 1 and the gain 0; a mask of 255 reaches the full scale and so a gain of about 255.
uint8_t gainOf(uint8_t mask) {
    const float gray = at(gNewGrayLut, mask / 255.0f);
    const float ratio = gray < gKnee ? 1.0f : at(gPowGammaExtLut, at(gPowGammaLut, (gray - gKnee) / gKneeAssist));
    return saturate<uint8_t>(at(gUhdrGainLut, std::clamp(ratio, 1.0f, 8.0f)));
}

// ---- the buffers of a record

// Linear mask and gain map: packed rows, whatever stride the buffers report.
class MaskAndMap {
public:
    MaskAndMap(const LocalHDRInfo& info, uint64_t maskUsage)
        : width(info.localHdrData.gainMapWidth),
          height(info.localHdrData.gainMapHeight),
          mMask(info.linearMaskBuffer, maskUsage),
          mMap(info.gainMapBuffer, kLockReadWrite) {
        // A failure is only logged here; callers must test the object before they touch mask() or
        // map().
        if (!*this)
            VYN_LOGE(LOGIC, "failed !! linearMask data: %p, gainMap data: %p", mMask.planes.planes[0].data,
                     mMap.planes.planes[0].data);
    }
    explicit operator bool() const {
        // Multiplied in 64 bits, so that large dimensions can't wrap around and pass the size
        // checks. Both buffers must hold the packed image.
        const uint64_t size = uint64_t{static_cast<uint32_t>(width)} * static_cast<uint32_t>(height);
        return mMask && mMap && width > 0 && height > 0 && size <= mMask.planes.size && size <= mMap.planes.size;
    }
    VynBufferPlanes& maskPlanes() { return mMask.planes; }
    uint8_t* mask() const { return mMask.planes.planes[0].data; }
    uint8_t* map() const { return mMap.planes.planes[0].data; }
    size_t size() const { return size_t(width) * height; }

    const int width, height;

private:
    PlaneLock mMask, mMap;
};

void dumpGainMap(const MaskAndMap& images) {
    const std::string path = dumpBytes(images.map(), images.size(), "jpegr/%s_yuvdump_%dx%d_uhdrGain.yuv",
                                       dumpTime().c_str(), images.width, images.height);
    VYN_LOGE(LOGIC, "save:%s fileSize:%d", path.c_str(), static_cast<int>(images.size()));
}

bool readNumber(const char* path, float& number) {
    std::FILE* const file = std::fopen(path, "re");
    if (!file) return false;
    // Without a number in the file, fscanf leaves the caller's value as it was.
    const bool found = std::fscanf(file, "%f\n", &number) == 1;
    std::fclose(file);
    if (!found) VYN_LOGE(LOGIC, "fail to read file!");
    return found;
}

// Files that replace what a gain map is made from.
void readOverrides(MaskAndMap& images) {
    constexpr char kMask[] = "/sdcard/Documents/sorrel-mask.Gray";
    if (access(kMask, R_OK) == 0) {
        if (VYNDump::loadDataFromFile(images.maskPlanes(), kMask))
            VYN_LOGI(LOGIC, "%s: read :%s  fileSize:%d", __func__, kMask, images.maskPlanes().size);
        else
            VYN_LOGE(LOGIC, "fail to read file!");
    }
    if (readNumber("/sdcard/Documents/knee.txt", gKnee)) VYN_LOGI(LOGIC, "%s: read param gKnee:%f", __func__, gKnee);
    if (readNumber("/sdcard/Documents/max_display_boost.txt", gHdrRatio)) {
        gParamS = std::pow(1 / gHdrRatio, kInverseGamma);
        VYN_LOGI(LOGIC, "%s: read param max_display_boost: %f", __func__, gHdrRatio);
    }
}

int generate(LocalHDRInfo& info, int debug) {
    // The mask is locked for writing only when readOverrides may load a file into it.
    MaskAndMap images(info, debug & kOverrides ? kLockReadWrite : kLockRead);
    if (!images) return -1;
    // Held to the end, since the strips read the curves and another capture would refill them. The
    // overrides must come after setToneParameters, which would overwrite them, and before
    // fillTables, which uses them.
    const std::lock_guard lock(toneMutex);
    setToneParameters(info.localHdrData);
    if (debug & kOverrides) readOverrides(images);
    if (debug != 0) {
        const std::string path =
            dumpBytes(images.mask(), images.maskPlanes().size, "JPEG/%s_yuvdump_%ux%u_linearMask.gray",
                      dumpTime().c_str(), images.width, images.height);
        VYN_LOGI(LOGIC, "dump path: %s", path.c_str());
    }
    fillTables();
    // Strips are ranges of columns, each over the full height, so no two write the same pixel. The
    // lower limit of 1 also covers a core count of -1, which sysconf returns on failure.
    inStrips(images.width, std::clamp(GetCPUCoreCount(), 1, kMostThreads), [&](int begin, int end) {
        paralGainMapProcYChannel(begin, 0, end, images.height, images.width, images.map(), images.mask());
    });
    // Kept with the record, where localMetadata finds it even after another capture has changed
    // gHdrRatio.
    info.gainMapRatio = gHdrRatio;
    if (debug != 0) dumpGainMap(images);
    return 0;
}

// Takes the mask as a finished gain map and copies it without any curve; only the ratio has to be
// chosen. toneMutex is left to setHdrRatio.
int fetch(LocalHDRInfo& info, int debug) {
    const MaskAndMap images(info, kLockRead);
    if (!images) return -1;
    const LocalHDRData& data = info.localHdrData;
    info.gainMapRatio = data.forcedEdrScale > 1.0f ? data.forcedEdrScale : data.hdrRatio;
    setHdrRatio(info.gainMapRatio);
    memcpy(images.map(), images.mask(), images.size());
    if (debug != 0) dumpGainMap(images);
    return 0;
}

}  // namespace

float hdrRatio() {
    const std::lock_guard lock(toneMutex);
    return gHdrRatio;
}

void setHdrRatio(float ratio) {
    const std::lock_guard lock(toneMutex);
    gHdrRatio = ratio;
}

// The curve that a gain map follows below the knee would be flat: there the picture stays as it is.
float getKneePoint(float scale) {
    const float a = 1 / (100 * scale);
    const float b = 1 / std::pow(scale, kInverseGamma);
    // v is the position between knee and white at which gray 254/255 has to lie; the next line
    // solves (254 - k) / (255 - k) = v for the knee k. For a scale of 4, v is about 0.99487 and k
    // about 60.19, which gives 60/255 or 0.235.
    const float v = std::pow((std::pow((0.98f - a) / (1 - a), kInverseGamma) * 1.003937f - b) / (1 - b), kInverseGamma);
    return std::max(std::round((255 * v - 254) / (v - 1)), 0.0f) / 255;
}

float calFunNewGray(float x) { return std::pow(x, 0.625f); }
float calFunPowGamma(float x) { return std::pow(x, 2.2f); }
float calFunPowGammaExt(float x) { return std::pow(gParamSAssist * x + 1, 2.2f); }
// A ratio beyond gHdrRatio gets the gain of gHdrRatio. With a ratio of 4, an x of 2 gives 1 *
// 127.5.
float calFunUhdrGain(float x) { return std::log2(std::min(std::max(x, 1.0f), gHdrRatio)) * gUhdrGainAssist; }

void createLookupTable(std::vector<float>& table, int first, float (*curve)(float)) {
    // Entries before first keep their value; entry 0 of gUhdrGainLut thus stays at the 0 it was
    // constructed with.
    for (size_t i = first; i < table.size(); ++i) table[i] = curve(static_cast<float>(i) / 1000.0f);
}

void createLookupTableGroup() {
    createLookupTable(gNewGrayLut, 0, calFunNewGray);
    createLookupTable(gPowGammaLut, 0, calFunPowGamma);
}

// A mask has only 256 different pixels, so the curves are followed once for each.
int paralGainMapProcYChannel(uint64_t columnStart, uint64_t rowStart, uint64_t columnEnd, uint64_t rowEnd,
                             uint64_t stride, void* out, void* in) {
    std::array<uint8_t, 256> gains;
    for (int mask = 0; mask < 256; ++mask) gains[mask] = gainOf(mask);
    for (uint64_t row = rowStart; row < rowEnd; ++row) {
        const uint8_t* const from = static_cast<const uint8_t*>(in) + row * stride;
        uint8_t* const to = static_cast<uint8_t*>(out) + row * stride;
        for (uint64_t column = columnStart; column < columnEnd; ++column) to[column] = gains[from[column]];
    }
    return 0;
}

int GetCPUCoreCount() { return static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)); }

// The first rule that applies decides: old metadata means no boost, then a forced scale wins over
// both models, and a maxRatio that isn't positive ends at 1 before the models can use it.
float VYNUltraHdr::edrScaleCalculator(LocalHDRData* data) {
    if (data->metaVersion < 2.0f) {
        VYN_LOGI(LOGIC, "SFEDR Meta version less then 2.0");
        return 1.0f;
    }
    if (data->forcedEdrScale >= 1.0f) {
        VYN_LOGI(LOGIC, "SFEDR im force EDR Scale: %0.4f", data->forcedEdrScale);
        return data->forcedEdrScale;
    }
    if (data->maxRatio <= 0) {
        VYN_LOGE(LOGIC, "SFEDR maxRatio ERROR");
        return 1.0f;
    }
    return data->metaVersion >= 3.0f && data->luxModelGate > 0.99f ? luxModelScale(*data) : ratioModelScale(*data);
}

int VYNUltraHdr::generateGainMap(PictralData* data) {
    const int64_t start = getPresentTime();
    const int debug = jpegrDebug();
    // kOff has to be caught before generate, where -1 would count as having the kOverrides bit
    // set.
    if (debug == kOff || !data || !data->pLocalHDRInfo || generate(*data->pLocalHDRInfo, debug) != 0) return -1;
    VYN_LOGI(LOGIC, "generateGainMap proc time: %d ms", static_cast<int>(getPresentTime() - start));
    VYN_LOGI(LOGIC, "generateGainMap end");
    return 0;
}

int VYNUltraHdr::fetchGainMap(PictralData* data) {
    const int64_t start = getPresentTime();
    const int debug = jpegrDebug();
    const int status = debug == kOff || !data || !data->pLocalHDRInfo ? -1 : fetch(*data->pLocalHDRInfo, debug);
    VYN_LOGI(LOGIC, "fetchGainMap proc time: %d ms", static_cast<int>(getPresentTime() - start));
    VYN_LOGI(LOGIC, "fetchGainMap end");
    return status;
}

}  // namespace android
