/*
 * Draws text into an 8-bit plane from bitmap characters, enlarged by a whole factor. setParams
 * chooses font and factor by the picture's size, and drawText2YUV then steps through the text, to
 * the right when painting direct and up otherwise, with one drawChar for a character. The back
 * colour is state: a start mark changes it until an end mark or the next setParams, even across
 * texts.
 */
#include "overlay/VYNDrawTextImpl.h"

#include "overlay/GlyphTables.h"

#include <pictral/VYNCoreLog.h>

#include <cstddef>
#include <cstring>

namespace android {
namespace {

constexpr int kLowPicture = 960;  // rows; smaller ones get smaller characters
constexpr uint8_t kHighlight = 255, kMirrored = 2;
constexpr char kStart[] = "HL*SS", kEnd[] = "HL*SE";
constexpr size_t kMarkerLength = 5;

}  // namespace

void VYNDrawTextImpl::setParams(uint8_t originCoordinate, bool paintDirect, uint8_t ratio, uint8_t charColor,
                                uint8_t backColor) {
    mOriginCoordinate = originCoordinate;
    mPaintDirect = paintDirect;
    mCharColor = charColor;
    mBackColor = mNormalBackColor = backColor;
    const bool isLow = mImageHeight < kLowPicture;
    // The turned characters are wider than high, 24 by 12 or 40 by 20, because they are read lying
    // on their side.
    mCharX = paintDirect ? (isLow ? 12 : 24) : (isLow ? 24 : 40);
    mCharY = paintDirect ? (isLow ? 24 : 48) : (isLow ? 12 : 20);
    const float length = paintDirect ? mImageWidth : mImageHeight, cell = paintDirect ? mCharX : mCharY;
    // About 50 characters fill the length, rounded up from .8 on: 4000 pixels in cells of 24 give
    // 3.33 and factor 3, 4600 give 3.83 and factor 4.
    mRatio = ratio ? ratio : static_cast<uint8_t>(static_cast<int>(length / cell / 50 + 0.2));
    mCharRatioX = mRatio * mCharX;
    mCharRatioY = mRatio * mCharY;
    VYN_LOGI(LOGIC,
             "set mPaintDirect:%d mOriginCoordinate:%d, mRatio:%d, mCharColor:%d,BackColor:%d, mCharX:%d, mCharY:%d, "
             "mCharRatioX: %d, mCharRatioY: %d",
             mPaintDirect, mOriginCoordinate, mRatio, mCharColor, mBackColor, mCharX, mCharY, mCharRatioX, mCharRatioY);
}

const uint8_t* VYNDrawTextImpl::glyphOf(char character) const {
    const auto code = static_cast<unsigned char>(character);
    // Characters outside 32 to 126 get number 0, the space.
    const size_t number = code < 32 || code > 126 ? 0 : code - 32;
    const auto in = [number](const auto& table) { return table.data() + number * (table.size() / 95); };
    if (mPaintDirect) return mCharX == 12 ? in(ASCII_12x24Hori) : in(ASCII_24x48Hori);
    return mCharX == 24 ? in(ASCII_12x24) : in(ASCII_20x40);
}

void VYNDrawTextImpl::drawChar(uint8_t* plane, const uint8_t* glyph, int x, int y) const {
    // This is the one check before memset writes, so it must cover the whole enlarged cell.
    if (x < 0 || y < 0 || x + mCharRatioX > mImageWidth || y + mCharRatioY > mImageHeight) {
        VYN_LOGD(LOGIC, "X:%d, mImageWidth: %d, mCharRatioX:%d Y:%d mImageHeight:%d, mCharRatioY:%d", x, mImageWidth,
                 mCharRatioX, y, mImageHeight, mCharRatioY);
        return;
    }
    for (int row = 0, bit = 0; row < mCharY; ++row)
        for (int column = 0; column < mCharX; ++column, ++bit) {
            // Bits run on from row to row without padding, lowest first: bit 13 is bit 5 of byte
            // 1.
            const uint8_t colour = glyph[bit / 8] >> bit % 8 & 1 ? mCharColor : mBackColor;
            if (colour == 0 && !(glyph[bit / 8] >> bit % 8 & 1)) continue;
            const int left = x + column * mRatio;
            // In a mirrored row of 100, a block of 2 at 10 goes to 88 and 89.
            const int from = mOriginCoordinate & kMirrored ? mImageWidth - left - mRatio : left;
            for (int i = 0; i < mRatio; ++i)
                memset(plane + ptrdiff_t{y + row * mRatio + i} * mImageWidth + from, colour, mRatio);
        }
}

bool VYNDrawTextImpl::backColorSwitch(const std::string& text, size_t& position) {
    const bool starts = text.compare(position, kMarkerLength, kStart) == 0;
    if (!starts && text.compare(position, kMarkerLength, kEnd) != 0) return false;
    mBackColor = starts ? kHighlight : mNormalBackColor;
    position += kMarkerLength;
    return true;
}

void VYNDrawTextImpl::drawText2YUV(uint8_t* plane, const std::string& text, int x, int y) {
    // An end mark without a start mark in the same text is drawn as it stands.
    const bool hasMarkers = text.find(kStart) != std::string::npos;
    for (size_t position = 0; position < text.size(); ++position) {
        if (hasMarkers && backColorSwitch(text, position) && position >= text.size()) return;
        drawChar(plane, glyphOf(text[position]), x, y);
        (mPaintDirect ? x : y) += mPaintDirect ? mCharRatioX : -mCharRatioY;
    }
}

}  // namespace android
