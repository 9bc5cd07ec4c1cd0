// The companion library that makes, compresses and applies gain maps.

#include "base/VYNLibrary.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "encode/EncodeDump.h"
#include "encode/UltraHdr.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <atomic>
#include <limits>
#include <mutex>

namespace android {
namespace {

constexpr char kLibrary[] = "/odm/lib64/libquilluhdr.so";

constinit std::mutex libraryMutex;  // over the two below
void* gUhdrLibHandle = nullptr;
// Successful loads minus unloads; the handle is open while this is above 0.
int libraryUsers = 0;
// Atomic, so that uhdrEntries() can read it without taking the mutex.
std::atomic<const UhdrEntries*> foundEntries{nullptr};

template <class Entry>
bool find(void* library, const char* name, Entry& entry) {
    if (vynFindEntry(library, name, entry)) return true;
    VYN_LOG_ALWAYS(ERROR, ALGO_BOKEH, "can not find function %s", name);
    return false;
}

// Only encodeJPEGRExternalAPI4 is required. Without one of the others the library still counts as
// loaded, and the function that needs the entry has to test it for null.
bool findEntries(void* library, UhdrEntries& entries) {
    void* unused = nullptr;
    // Looked up for the log alone; the pointer isn't kept.
    if (!find(library, "encodeJPEGRExternalAPI1", unused)) VYN_LOGI(LOGIC, "encodeJPEGRExternalAPI1 is not suportted");
    if (!find(library, "generateGainMapExternalAPI2", entries.generateGainMap))
        VYN_LOGI(LOGIC, "encodeGainMapExternalAPI2 is not suportted");
    if (!find(library, "compressGainMapExternal", entries.compressGainMap))
        VYN_LOGI(LOGIC, "compressGainMapExternal is not suportted");
    if (!find(library, "compressNV21External", entries.compressNv21))
        VYN_LOGI(LOGIC, "compressNV21External is not suportted");
    if (!find(library, "encodeJPEGRExternalAPI2", entries.encodeFromImages))
        VYN_LOGI(LOGIC, "encodeJPEGRExternalAPI2 is not suportted");
    if (!find(library, "encodeJPEGRExternalAPI4", entries.encode)) {
        VYN_LOGE(LOGIC, "parse encodeJPEGRExternalAPI4 failed!! dlerror:%s", dlerror());
        return false;
    }
    if (!find(library, "applyGainmapExternalAPI", entries.applyGainMap))
        VYN_LOGE(LOGIC, "parse applyGainmapExternalAPI failed!! dlerror:%s", dlerror());
    return true;
}

// The library describes a map with one value for all channels, while GainmapMetadata has three, so
// each value is repeated. The result is the form that applyGainmap reads.
void describe(const UhdrMetadata& from, GainmapMetadata& to) {
    const auto fill = [](float(&channels)[3], float value) {
        std::fill(std::begin(channels), std::end(channels), value);
    };
    // The library gives the version as text; 0 stands in when it isn't a number.
    to.version = parseNumber<float>(from.version, 0);
    fill(to.ratioMin, from.minContentBoost);
    fill(to.ratioMax, from.maxContentBoost);
    // Stored as the reciprocal: 2 becomes 0.5.
    fill(to.gamma, 1 / from.gamma);
    fill(to.epsilonSdr, from.offsetSdr);
    fill(to.epsilonHdr, from.offsetHdr);
    to.displayRatioSdr = from.hdrCapacityMin;
    to.displayRatioHdr = from.hdrCapacityMax;
    to.scale = from.maxContentBoost;
    to.baseImageType = 0;
    VYN_LOGI(LOGIC,
             "version %f ratioMax %f ratioMin %f gamma %f epsilonSdr %f epsilonHdr %f displayRatioSdr %f "
             "displayRatioHdr %f scale %f baseImageType %d",
             to.version, to.ratioMax[0], to.ratioMin[0], to.gamma[0], to.epsilonSdr[0], to.epsilonHdr[0],
             to.displayRatioSdr, to.displayRatioHdr, to.scale, to.baseImageType);
}

}  // namespace

// Before the first successful load this is a table of nulls, so callers test the entry they need
// and not the table.
const UhdrEntries& uhdrEntries() {
    static constexpr UhdrEntries kNone;
    const UhdrEntries* const found = foundEntries;
    return found ? *found : kNone;
}

// The planes give their strides in bytes, the library takes them in samples. A 10-bit row of 8192
// bytes has 4096 samples with sampleBytes 2; 8-bit planes pass 1. The result points into the
// planes, so they must stay locked while it is used.
UhdrImage uhdrImage(const VynBufferPlanes& image, int sampleBytes) {
    const VynBufferPlane &luma = image.planes[0], &chroma = image.planes[1];
    return {luma.data,
            image.width,
            image.height,
            1,
            chroma.data,
            luma.rowStride / sampleBytes,
            chroma.rowStride / sampleBytes,
            UHDR_FORMAT_DEFAULT};
}

int jpegrDebug() { return vynGetDebugPropInt("vendor.kelmar.vyn.debug.jpegr"); }

// Counts its users: only the first call opens the library, and each success needs one
// uhdrUnloadLibrary(). A failure leaves the count at 0, so a later call tries again.
int VYNUltraHdr::uhdrLoadLibrary() {
    const std::lock_guard lock(libraryMutex);
    if (libraryUsers > 0) {
        ++libraryUsers;
        return 0;
    }
    void* const library = vynOpenLibrary(kLibrary, RTLD_LAZY);
    if (!library) {
        VYN_LOGE(LOGIC, "%s dlopen failed!! dlerror:%s", kLibrary, dlerror());
        return -1;
    }
    UhdrEntries entries;
    // The handle isn't stored yet, so it has to be closed here.
    if (!findEntries(library, entries)) {
        dlclose(library);
        VYN_LOGE(LOGIC, "parse lib:%s failed!!", kLibrary);
        return -1;
    }
    // Static, because readers keep a reference to it without the mutex. It is complete before the
    // pointer is published, so they see either no table or a whole one.
    static const UhdrEntries kept = entries;
    foundEntries = &kept;
    gUhdrLibHandle = library;
    libraryUsers = 1;
    VYN_LOGI(LOGIC, "parse lib:%s OK!", kLibrary);
    return 0;
}

int VYNUltraHdr::uhdrUnloadLibrary() {
    VYN_LOGI(LOGIC, "E");
    const std::lock_guard lock(libraryMutex);
    // Without a user this does nothing, so a surplus call can't push the count below 0. The last
    // user closes the handle.
    if (libraryUsers > 0 && --libraryUsers == 0) {
        dlclose(gUhdrLibHandle);
        gUhdrLibHandle = nullptr;
    }
    VYN_LOGI(LOGIC, "X");
    return 0;
}

// Expects both pictures already locked: it only reads their plane pointers and fails when one is
// null. gainMap is required, metadata may be null, and neither is written before the library has
// succeeded.
int VYNUltraHdr::generateUltraHDRGainMap(VynBufferPlanes& p010, VynBufferPlanes& nv21, buffer_info_t* gainMap,
                                         GainmapMetadata* metadata) {
    const int64_t start = getPresentTime();
    if (!p010.planes[0].data || !nv21.planes[0].data) {
        VYN_LOGE(LOGIC, "lockPlanes failed !! p010Planes data: %p, nv21Planes data: %p", p010.planes[0].data,
                 nv21.planes[0].data);
        return -1;
    }
    const auto generate = uhdrEntries().generateGainMap;
    if (!generate || !gainMap) return -1;
    // Read once, so that the inputs and the finished map are dumped together or not at all.
    const bool dumps = jpegrDebug() != 0;
    if (dumps) {
        const std::string time = dumpTime();
        dumpBytes(p010.planes[0].data, p010.size, "JPEG/%s_VYN_Uhdr_origin_gain_p010dump_%ux%u.p010", time.c_str(),
                  p010.width, p010.height);
        dumpBytes(nv21.planes[0].data, nv21.size, "JPEG/%s_VYN_Uhdr_origin_gain_nv21dump_%ux%u.yuv", time.c_str(),
                  nv21.width, nv21.height);
    }
    // Two bytes a sample for the P010 picture, one for NV21.
    UhdrImage hdr = uhdrImage(p010, 2), sdr = uhdrImage(nv21, 1), map;
    UhdrMetadata made;
    UhdrAuxData none;
    const int status = generate(&hdr, &sdr, &none, 1, &made, &map);
    // A status of 0 without data counts as a failure too.
    if (status != 0 || !map.data) {
        VYN_LOGE(LOGIC, "generateGainMapAPI2 failed, result: %d", status);
        return -1;
    }
    // The library's block is handed on without a copy, so whoever holds gainMap has to see to its
    // release.
    gainMap->data = map.data;
    gainMap->format = 3;
    gainMap->width = map.width;
    gainMap->height = map.height;
    // Three bytes a pixel without padding: a width of 1000 gives rows of 3000 bytes.
    gainMap->stride = 3 * gainMap->width;
    if (metadata) describe(made, *metadata);
    if (dumps)
        dumpBytes(gainMap->data, size_t{gainMap->stride} * gainMap->height, "JPEG/%s_VYN_JpegR_GainMAP_dump_%dx%d.rgb",
                  dumpTime().c_str(), gainMap->width, gainMap->height);
    VYN_LOGI(LOGIC, "generateUltraHDRGainMap proc time: %d ms", static_cast<int>(getPresentTime() - start));
    return 0;
}

// Whoever owns `out` owns the block: a former one is not freed here.
int VYNUltraHdr::compressUltraHDRGainMap(buffer_info_t* gainMap, VYNData* out) {
    const int64_t start = getPresentTime();
    const auto compress = uhdrEntries().compressGainMap;
    if (!compress || !gainMap || !out) return -1;
    UhdrImage image;
    image.data = gainMap->data;
    // The library gets the width as the stride, in pixels; gainMap->stride isn't read, so the rows
    // must be without padding.
    image.width = image.lumaStride = gainMap->width;
    image.height = gainMap->height;
    UhdrCompressedImage stream;
    int status = compress(&image, &stream);
    // An empty stream is turned into an error even if the library reports success.
    if (status == 0 && (!stream.data || stream.length <= 0)) status = -1;
    // Written after a failure too, so the status decides whether the stream may be used, not the
    // pointer.
    out->pData = static_cast<uint8_t*>(stream.data);
    out->iSize = stream.length;
    if (status != 0)
        VYN_LOGE(LOGIC, "compressGainMap failed, result: %d", status);
    else
        VYN_LOGI(LOGIC, "compressedGainMap->length: %d, compressedGainMap  proc time: %d ms", stream.length,
                 static_cast<int>(getPresentTime() - start));
    return status;
}

// Applies the map to an 8-bit picture and has the library write 10-bit RGBA with the HLG curve
// into dst. The planes must be locked by the caller.
bool VYNUltraHdr::applyGainmap(VynBufferPlanes& sdr, const buffer_info_t& gainMap, GainmapMetadata* metadata,
                               void* dst) {
    const auto apply = uhdrEntries().applyGainMap;
    if (!apply) {
        VYN_LOGE(LOGIC, "applyGainmap API not found !");
        return false;
    }
    if (!metadata || !dst) {
        VYN_LOGE(LOGIC, "applyGainmap input params error !");
        return false;
    }
    UhdrImage picture = uhdrImage(sdr, 1);
    // The map is passed as RGBA whatever its format field says, and without a stride.
    UhdrImage map{gainMap.data, gainMap.width, gainMap.height, 0, nullptr, 0, 0, UHDR_FORMAT_RGBA};
    // Carries no dimensions, so the library isn't told how large dst is; the caller must provide
    // room for the whole result.
    UhdrImage out{dst, 0, 0, 0, nullptr, 0, 0, UHDR_FORMAT_RGBA10};
    // The library takes one value for all channels, so only the first of each three is used.
    // Metadata from describe() loses nothing by that, since its three are equal.
    UhdrMetadata description{"1.0",
                             metadata->ratioMax[0],
                             metadata->ratioMin[0],
                             metadata->gamma[0],
                             metadata->epsilonSdr[0],
                             metadata->epsilonHdr[0],
                             metadata->displayRatioSdr,
                             metadata->displayRatioHdr,
                             0};
    const int status = apply(&picture, &map, &description, kUhdrOutputHlg, std::numeric_limits<float>::max(), &out);
    if (status != 0) {
        VYN_LOGE(LOGIC, "applyGainmap failed! err code: %d", status);
        return false;
    }
    VYN_LOGI(LOGIC, "applyGainMapV2 end");
    return true;
}

}  // namespace android
