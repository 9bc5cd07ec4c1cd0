#pragma once

#include <pictral/PictralData.h>

#include <string>
#include <vector>

namespace android {

// Where and how text stands in a picture. The configuration of a sensor may have a layout of its own.
struct drawTextInfo {
    int capOriginCoordinate = 1;  // 2 and 3: columns count from the right
    int capPaintDirect = 1;       // not 0: upright; 1 also puts lines below each other
    int fontRatio = 0;            // 0: what suits the picture
    int fontColor = 0, backgroupColor = 200;  // luma; a background of 0 is transparent
    int disableAlign = 0;
    float capXaxisRatio = 0.05f, capYaxisRatio = 0.05f;  // of the picture's width and height

    drawTextInfo(const PictralData& data, const void* metadata);
};

// Into the luma of the capture's picture; nothing when that can't be written.
void drawLines(PictralData& data, const std::vector<std::string>& lines, const drawTextInfo& layout);

}  // namespace android
using android::drawLines;
using android::drawTextInfo;
