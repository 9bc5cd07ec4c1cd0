/*
 * Decides where and how debug text stands in a picture and draws it line by line into the luma
 * plane. The layout starts from the defaults in the header, which the configuration of the sensor
 * named in the metadata may replace as a whole. drawLines locks the first input image, turns the
 * layout's ratios into a start position and moves on by one cell after each line.
 */
#include "overlay/TextLayout.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "overlay/VYNDrawTextImpl.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <cstring>

namespace android {

drawTextInfo::drawTextInfo(const PictralData& data, const void* metadata) {
    char sensor[64]{};
    const VYNVendorTagMap none;
    // An empty map stands in when the capture has no vendor tags, because the lookup takes a
    // reference.
    const VYNVendorTagMap& tags = data.pVendorTAG ? *data.pVendorTAG : none;
    // One byte less than the buffer, which was zeroed, so the name stays terminated even at full
    // length.
    if (VYNMetadata::getRecord(static_cast<const camera_metadata*>(metadata), tags, "com.kelmar.SensorName", sensor,
                               sizeof sensor - 1) == 0) {
        VYN_LOGE(LOGIC, "get com.kelmar.SensorName fail!");
        return;
    }
    if (strcmp(sensor, "none") == 0) return;
    constexpr size_t kValues = 8;
    const void* entry = nullptr;
    size_t count = 0;
    // All eight values must be there before any is taken, so a short entry leaves the defaults
    // untouched rather than half replaced.
    if (!VYNJsonParser::getJsonMetadata("vyn.params.draw.text.info", &entry, &count, sensor) || !entry ||
        count < kValues) {
        VYN_LOGI(LOGIC, "get vyn.params.draw.text.info fail, sensorName: %s", sensor);
        return;
    }
    const auto* values = static_cast<const int32_t*>(entry);
    capOriginCoordinate = values[0];
    capPaintDirect = values[1];
    // The configuration gives whole percents: 25 becomes 0.25.
    capXaxisRatio = values[2] / 100.f;
    capYaxisRatio = values[3] / 100.f;
    fontRatio = values[4];
    fontColor = values[5];
    backgroupColor = values[6];
    disableAlign = values[7];
    VYN_LOGD(LOGIC,
             "capOriginCoordinate: %d, capPaintDirect: %d,capXaxisRatio: %2f, capYaxisRatio:%2f, fontRatio: %d, "
             "fontColor: %d, backgroupColor: %d, disableAlign:%d",
             capOriginCoordinate, capPaintDirect, capXaxisRatio, capYaxisRatio, fontRatio, fontColor, backgroupColor,
             disableAlign);
}

void drawLines(PictralData& data, const std::vector<std::string>& lines, const drawTextInfo& layout) {
    const int64_t begin = getPresentTime();
    const PlaneLock lock(data.vynInputBuff[0].imageBuffer, kLockReadWrite);
    if (!lock) return;
    const VynBufferPlane& luma = lock.planes.planes[0];
    VYNDrawTextImpl text(luma.rowStride, luma.scanline);
    // Ratios are taken of the row stride and the scanline count, so padding counts in: a stride of
    // 4096 and a ratio of 0.25 start at column 1024.
    int x = static_cast<int>(luma.rowStride * layout.capXaxisRatio);
    int y = static_cast<int>(luma.scanline * layout.capYaxisRatio);
    // Must come before the loop, which steps by the cell size that belongs to these parameters.
    text.setParams(layout.capOriginCoordinate, layout.capPaintDirect != 0, layout.fontRatio, layout.fontColor,
                   layout.backgroupColor);
    for (size_t i = 0; i < lines.size(); ++i) {
        VYN_LOGD(LOGIC, "capture drawtext i:%zu, capText: %s", i, lines[i].c_str());
        text.drawText2YUV(luma.data, lines[i], x, y);
        // With 1 the next line goes below; with other values it goes beside the last one, as
        // turned text needs.
        if (layout.capPaintDirect == 1)
            y += text.cellHeight();
        else
            x += text.cellWidth();
    }
    VYN_LOGD(LOGIC, "capture drawtext cost time: %dms", static_cast<int>(getPresentTime() - begin));
}

}  // namespace android
