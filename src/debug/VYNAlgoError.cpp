#include <pictral/VYNAlgoError.h>

#include "base/VYNText.h"
#include "encode/EncodeDump.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>

#include <cctype>

namespace android {
namespace {

// In bytes; 0 for a format that isn't known.
int32_t imageSize(uint32_t format, int64_t pixels) {
    switch (format) {
        case kNv21:
        case kNv12:
            return saturate<int32_t>(pixels * 3 / 2);
        case kRaw16:
            return saturate<int32_t>(pixels * 2);
        case kP010:
        case kVendorP010:
            return saturate<int32_t>(pixels * 3);
        case kBlob:
        case kY8:
            return saturate<int32_t>(pixels);
        default:
            return 0;
    }
}

}  // namespace

void VYNAlgoError::setAlgoError(std::string algo, std::string function, int32_t code, std::string table) {
    algoName = std::move(algo);
    funcName = std::move(function);
    errorCode = code;
    errorTable = std::move(table);
    VYN_LOGE(ALGO_DUMP, "AlgoError:%s, %s, error[%d]:%s", algoName.c_str(), funcName.c_str(), errorCode,
             getError2String(errorTable, errorCode).c_str());
}

std::string VYNAlgoError::getError2String(std::string table, int32_t code) {
    const std::string key = "[" + std::to_string(code);
    size_t at = table.find(key);
    while (at != std::string::npos && isdigit(table[at + key.size()])) at = table.find(key, at + 1);  // a longer code
    const size_t colon = table.find(':', at), end = table.find(']', colon);
    if (at == std::string::npos || colon == std::string::npos || end == std::string::npos || end == colon + 1)
        return "Unknow Error,Please contact Algorithm Engineer for analysis";
    return table.substr(colon + 1, end - colon - 1);
}

void VYNAlgoError::setImage(int32_t frameIndex, const void* buffer, int32_t format, int32_t width, int32_t height,
                            std::string name) {
    if (!buffer) {
        VYN_LOGE(ALGO_DUMP, "buff is null, frameIndex: %d", frameIndex);
        return;
    }
    const int64_t pixels = int64_t{width} * height;
    int32_t size = imageSize(format, pixels);
    if (size == 0) {
        VYN_LOGE(ALGO_DUMP, "setImage format: %d not find", format);
        size = saturate<int32_t>(pixels);
    }
    images.push_back({frameIndex, buffer, format, size, width, height, std::move(name)});
}

void VYNAlgoError::setImage(int32_t frameIndex, const VynBufferPlanes* planes, std::string name) {
    if (!planes || !planes->planes[0].data) {
        VYN_LOGE(ALGO_DUMP, "error frameIndex: %d, BufferPlane: %p", frameIndex, planes);
        return;
    }
    const VynBufferPlane& first = planes->planes[0];
    images.push_back({frameIndex, first.data, static_cast<int32_t>(planes->format), static_cast<int32_t>(planes->size),
                      static_cast<int32_t>(first.rowStride), static_cast<int32_t>(first.scanline), std::move(name)});
}

void VYNDump::dumpAlgoError() {
    if (!mDumpEnable) return;
    const std::string folder = fileNamePart(algoName), time = dumpTime();
    const std::string tag = folder + "_" + fileNamePart(funcName) + "_" + std::to_string(errorCode);
    for (const VYNAlgoErrorImage& image : images) {
        const std::string path =
            dumpBytes(image.buffer, std::max(image.size, 0), "%s/IMG%s_%ux%u_idx_%d_%s_%s.%s", folder.c_str(),
                      time.c_str(), image.width, image.height, image.frameIndex, tag.c_str(),
                      fileNamePart(image.name).c_str(), fileExtension(image.format));
        VYN_LOGI(ALGO_DUMP, "success write dump to: %s %u", path.c_str(), image.size);
    }
    const std::string text = detailText + "\n\n" + getError2String(errorTable, errorCode);
    dumpParam(("_" + tag + ".txt").c_str(), text.c_str(), folder);
}

}  // namespace android
