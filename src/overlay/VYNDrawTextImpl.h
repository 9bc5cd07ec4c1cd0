#pragma once

#include <cstdint>
#include <string>

namespace android {

// Writes text into the luma plane of a picture, upright or running up. Characters that don't fit are left out.
class VYNDrawTextImpl {
public:
    VYNDrawTextImpl(int width, int height) : mImageWidth(width), mImageHeight(height) {}  // bytes in a row, rows

    // Ratio: image pixels for one of the font, 0 for what suits the picture. A back colour of 0 is transparent. From an
    // origin with bit 2 set columns count from the right.
    void setParams(uint8_t originCoordinate, bool paintDirect, uint8_t ratio, uint8_t charColor, uint8_t backColor);

    // "HL*SS" and "HL*SE" in the text begin and end a highlighted part.
    void drawText2YUV(uint8_t* plane, const std::string& text, int x, int y);

    uint16_t cellWidth() const { return mCharRatioX; }
    uint16_t cellHeight() const { return mCharRatioY; }

private:
    bool backColorSwitch(const std::string& text, size_t& position);
    void drawChar(uint8_t* plane, const uint8_t* glyph, int x, int y) const;
    const uint8_t* glyphOf(char character) const;

    const int32_t mImageWidth, mImageHeight;
    bool mPaintDirect = true;
    uint8_t mOriginCoordinate = 0, mCharColor = 0, mBackColor = 0, mNormalBackColor = 0;
    uint8_t mCharX = 24, mCharY = 12, mRatio = 1;
    uint16_t mCharRatioX = 24, mCharRatioY = 12;
};

}  // namespace android
using android::VYNDrawTextImpl;
