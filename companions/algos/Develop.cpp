/*
 * Turns a raw frame into an NV21 picture that takes its place in the record. The mosaic is first
 * brought to 16 bits and, for groups of four, into the usual order; then pairs of rows are
 * developed in parallel. For each pair, samples become light by the levels and gains of Camera,
 * missing colours come from neighbours, and the matrix and Curve lead to luma and chroma. When a
 * file is wanted, the prepared mosaic goes to the record before the slot gets its new picture.
 */
#include "algos/Develop.h"

#include "algos/Algorithms.h"
#include "algos/Images.h"
#include "dng/DngSensor.h"

#include <pictral/VYNCropUtils.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

using android::VYNMetadata;

namespace algos {

namespace {

constexpr uint32_t kRaw16 = 32, kRaw10 = 37, kNv21 = 17;

// What a camera says of its mosaic. The defaults are those of a usual ten-bit sensor in daylight.
struct Camera {
    // Each value keeps its default when the metadata lacks it or has it in another size.
    Camera(const PictralData& record, int frame) {
        const camera_metadata *fixed = record.staticMetadata, *shot = record.logicMetadata[frame];
        // An arrangement that can't be found counts as 0, with red in the top left corner.
        arrangement = std::max(0, android::findArrangement(fixed, record.param("dng_bayer_pattern_type", -1)));
        seesColours = arrangement < 4 && !android::isMonochrome(fixed);
        white = VYNMetadata::getValue<int32_t>(fixed, ANDROID_SENSOR_INFO_WHITE_LEVEL, 1023);
        int32_t levels[4];
        if (VYNMetadata::getRecord(fixed, ANDROID_SENSOR_BLACK_LEVEL_PATTERN, levels, sizeof(levels)) == sizeof(levels))
            std::copy_n(levels, 4, black);
        // Read after the fixed levels, so that those of the shot itself win.
        float given[4];
        if (VYNMetadata::getRecord(shot, ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, given, sizeof(given)) == sizeof(given))
            std::copy_n(given, 4, black);
        // With equal gains and the default matrix all three colours stay alike, and the picture is
        // grey.
        if (!seesColours) {
            gains = {1, 1, 1};
            return;
        }
        // The gains come as red, two greens and blue. Both greens share their mean, since colourAt
        // doesn't tell them apart.
        if (VYNMetadata::getRecord(shot, ANDROID_COLOR_CORRECTION_GAINS, given, sizeof(given)) == sizeof(given))
            gains = {given[0], (given[1] + given[2]) / 2, given[3]};
        camera_metadata_rational_t matrix[9];
        if (VYNMetadata::getRecord(shot, ANDROID_COLOR_CORRECTION_TRANSFORM, matrix, sizeof(matrix)) == sizeof(matrix))
            for (int i = 0; i < 9; ++i)
                if (matrix[i].denominator != 0)
                    colours[i] = static_cast<float>(matrix[i].numerator) / matrix[i].denominator;
    }
    // 0 red, 1 green, 2 blue
    int colourAt(int x, int y) const {
        // Each arrangement lists the top left, top right, bottom left and bottom right pixel of a
        // 2 x 2 cell. Only the lowest bit of x and y counts: in arrangement 0, x = 3 and y = 2
        // give entry 1, green.
        constexpr int kColours[4][4] = {{0, 1, 1, 2}, {1, 0, 2, 1}, {1, 2, 0, 1}, {2, 1, 1, 0}};
        return kColours[arrangement & 3][(y & 1) * 2 + (x & 1)];
    }

    int arrangement;
    bool seesColours;
    int32_t white;
    // By place in the 2 x 2 cell, row by row, while the gains are by colour.
    float black[4] = {64, 64, 64, 64};
    std::array<float, 3> gains{2, 1, 1.8f};
    float colours[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};  // of the camera to those of a screen
};

// Light to what a screen wants, with more contrast in the middle.
class Curve {
public:
    // The sRGB curve, then a term that is 0 at black, middle and white: 0.75 rises to about 0.764
    // and 0.25 falls to about 0.236. A table spares the power function for each pixel.
    Curve() {
        for (int i = 0; i < kSteps; ++i) {
            const float light = static_cast<float>(i) / (kSteps - 1);
            const float screen = light <= 0.0031308f ? 12.92f * light : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f;
            mValues[i] = 255 * (screen + 0.15f * screen * (1 - screen) * (2 * screen - 1));
        }
    }
    float operator()(float light) const {
        // Takes the nearest entry. The matrix can lead below 0 or above 1, which would be outside
        // of the table.
        return mValues[static_cast<int>(std::clamp(light, 0.f, 1.f) * (kSteps - 1) + 0.5f)];
    }

private:
    static constexpr int kSteps = 4096;
    std::array<float, kSteps> mValues;
};

using Colours = std::array<std::vector<float>, 3>;

// Keeps only a reference to the camera, which must live longer. Nothing changes after
// construction, so threads can develop different pairs with one object.
class Developer {
public:
    Developer(const Plane& mosaic, const Camera& camera) : mMosaic(mosaic), mCamera(camera) {}
    void develop(int pair, const Picture& out) const;  // two rows

private:
    // The row must hold width + 2 values; pixel x is at x + 1.
    void loadLight(int y, std::vector<float>& row) const;
    void fillColours(int y, const std::vector<float>* const (&rows)[3], Colours& colours) const;

    const Plane mMosaic;
    const Camera& mCamera;
    const Curve mCurve;
};

// Without the black level, white-balanced, 1 for white: beyond it a pixel has no colour, and none to give to its
// neighbours. With a pixel more on both sides, of the colour that belongs there.
void Developer::loadLight(int y, std::vector<float>& row) const {
    // Rows beyond the edges are mirrored so that even stays even and odd stays odd: -1 becomes 1,
    // and height becomes height - 2. Otherwise the colours wouldn't fit the arrangement.
    const int width = mMosaic.width;
    if (y < 0) y = 1;
    if (y >= mMosaic.height) y = mMosaic.height - 2;
    loadRow(mMosaic, y, 0, width, row.data() + 1);
    for (int column = 0; column < 2; ++column) {
        const float black = mCamera.black[(y & 1) * 2 + column];
        // The lower limit keeps the divisor positive when the levels make no sense. With white
        // 1023, black 64 and gain 2, a sample of 304 becomes 240 * 2 / 959, about 0.5.
        const float factor = mCamera.gains[mCamera.colourAt(column, y)] / std::max(1.f, mCamera.white - black);
        for (int x = column; x < width; x += 2) row[x + 1] = std::clamp((row[x + 1] - black) * factor, 0.f, 1.f);
    }
    // Pixel -1 repeats pixel 1, and pixel width repeats width - 2: two steps away the colour is
    // the same.
    row[0] = row[2];
    row[width + 1] = row[width - 1];
}

// What a pixel doesn't see itself is the mean of its neighbours that do.
void Developer::fillColours(int y, const std::vector<float>* const (&rows)[3], Colours& colours) const {
    // Past the extra pixel, so that x - 1 and x + 1 can be read at both ends.
    const float *above = rows[0]->data() + 1, *row = rows[1]->data() + 1, *below = rows[2]->data() + 1;
    if (!mCamera.seesColours) {
        for (std::vector<float>& colour : colours) std::copy_n(row, mMosaic.width, colour.data());
        return;
    }
    // Pixels of one column parity have the same colour within a row, so the case is chosen twice a
    // row and not for each pixel.
    for (int column = 0; column < 2; ++column) {
        const int own = mCamera.colourAt(column, y), beside = mCamera.colourAt(column + 1, y);
        // A green pixel has one colour to its left and right and the other above and below. As red
        // is 0 and blue 2, 2 - beside is the other one.
        if (own == 1) {
            float *across = colours[beside].data(), *down = colours[2 - beside].data(), *green = colours[1].data();
            for (int x = column; x < mMosaic.width; x += 2) {
                green[x] = row[x];
                across[x] = (row[x - 1] + row[x + 1]) / 2;
                down[x] = (above[x] + below[x]) / 2;
            }
        } else {
            // A red or blue pixel has green on its four sides and the opposite colour at its four
            // corners.
            float *same = colours[own].data(), *other = colours[2 - own].data(), *green = colours[1].data();
            for (int x = column; x < mMosaic.width; x += 2) {
                same[x] = row[x];
                green[x] = (row[x - 1] + row[x + 1] + above[x] + below[x]) / 4;
                other[x] = (above[x - 1] + above[x + 1] + below[x - 1] + below[x + 1]) / 4;
            }
        }
    }
}

void Developer::develop(int pair, const Picture& out) const {
    const int width = mMosaic.width, half = out.planes[1].width;
    std::vector<float> light[4], luma(width), chroma[2] = {std::vector<float>(half), std::vector<float>(half)};
    for (int i = 0; i < 4; ++i) {
        light[i].resize(width + 2);
        // The pair's two rows and one more on either side: pair 3 loads rows 5 to 8. Row i of the
        // pair then finds its neighbours at i and i + 2.
        loadLight(2 * pair - 1 + i, light[i]);
    }
    Colours colours = {std::vector<float>(width), std::vector<float>(width), std::vector<float>(width)};
    for (int i = 0; i < 2; ++i) {
        const int y = 2 * pair + i;
        // With an odd height the last pair has only one row.
        if (y >= mMosaic.height) break;
        fillColours(y, {&light[i], &light[i + 1], &light[i + 2]}, colours);
        for (int x = 0; x < width; ++x) {
            const float* m = mCamera.colours;
            const float r = colours[0][x], g = colours[1][x], b = colours[2][x];
            // The matrix mixes light, so it has to come before the curve.
            const float red = mCurve(m[0] * r + m[1] * g + m[2] * b), green = mCurve(m[3] * r + m[4] * g + m[5] * b);
            const float blue = mCurve(m[6] * r + m[7] * g + m[8] * b);
            luma[x] = 0.299f * red + 0.587f * green + 0.114f * blue;
            // Each of the four pixels over a chroma sample adds a quarter of its colour
            // difference. The factors bring that into about -127.5 to 127.5: full red has a luma
            // of 76.2, and 0.713 * 178.8 is 127.5.
            chroma[0][x / 2] += 0.25f * 0.713f * (red - luma[x]);
            chroma[1][x / 2] += 0.25f * 0.564f * (blue - luma[x]);
        }
        storeRow(out.planes[0], y, luma.data());
    }
    for (int i = 0; i < 2; ++i) {
        // Added once after summing, so that grey ends at 128.
        for (float& sample : chroma[i]) sample += 128;
        storeRow(out.planes[1 + i], pair, chroma[i].data());
    }
}

// A sensor with groups of four pixels of a colour delivers them as they lie unless somebody has put them in order or
// together.
bool isMosaicOfFours(PictralData& record) {
    return android::VYNCropUtils::isNeedQuadToBinning(&record) && !record.param("raw_remosaic_done", false);
}

// Others still read the frame, so its pixels change places in a copy.
BufferRef reordered(AHardwareBuffer* mosaic) {
    BufferRef result = newImageLike(mosaic);
    // The copy is also read, since the pixels are reordered in place.
    const PlaneLock from(mosaic, kLockRead), to(result.get(), kLockReadWrite);
    if (!from || !to) return nullptr;
    const VynBufferPlane &in = from.planes.planes[0], &out = to.planes.planes[0];
    const int width = static_cast<int>(from.planes.width), height = static_cast<int>(from.planes.height);
    // Row by row, as the two buffers may have different strides. Only the 2 bytes of each pixel
    // are copied, not what fills up a row.
    for (int y = 0; y < height; ++y)
        std::copy_n(in.data + static_cast<size_t>(y) * in.rowStride, 2 * width,
                    out.data + static_cast<size_t>(y) * out.rowStride);
    auto* const pixels = reinterpret_cast<uint16_t*>(out.data);
    const int stride = static_cast<int>(out.rowStride / 2);
    android::VYNFormatConverter::remosaic(pixels, pixels, width, height, stride, width, height, stride);
    return result;
}

// The library writes the file after the picture has been encoded.
void keepForFile(PictralData& record, BufferRef mosaic, const VynBufferPlanes& planes) {
    // The record takes over the reference that mosaic held. From planes only sizes and strides are
    // used, because the lock has ended by now.
    auto* raw = VYN_NEW(RawImage);
    raw->buffer = mosaic.release();
    raw->format = RawImage::FORMAT_MOSAIC;
    raw->width = planes.width;
    raw->height = planes.height;
    raw->rowStride = planes.planes[0].rowStride;
    raw->pixelStride = 2;
    record.rawImage = raw;
}

}  // namespace

// Returns DONE without a change for a frame that isn't raw. On NO_PICTURE and NO_MEMORY the slot
// keeps what it had.
int develop(PictralData& record, int frame) {
    VYNBufferInfo& slot = record.vynInputBuff[frame];
    if (!slot.imageBuffer) return NO_PICTURE;
    VynBufferDesc desc;
    camVynBufferDesc(slot.imageBuffer, &desc);
    if (desc.format != kRaw16 && desc.format != kRaw10) return DONE;

    // The slot keeps its own reference, so mosaic needs another one to give up or pass on.
    VYN_BUFFER_ACQUIRE(slot.imageBuffer);
    BufferRef mosaic(slot.imageBuffer);
    if (desc.format == kRaw10)
        mosaic.reset(static_cast<AHardwareBuffer*>(
            android::VYNFormatConverter::unpackOneImage(mosaic.release(), true, desc.width, desc.height)));
    if (isMosaicOfFours(record)) mosaic = reordered(mosaic.get());
    BufferRef picture = newImageLike(slot.imageBuffer, 0, 0, kNv21);
    VynBufferPlanes planes;
    {
        // Both locks end with this block, before the buffers are handed to the record.
        const PlaneLock in(mosaic.get(), kLockRead);
        const Image out(picture.get(), kLockReadWrite);
        if (!in || in.planes.format != kRaw16 || !out) return NO_MEMORY;
        // Outlives the lock for the sake of the sizes; the data pointers in it don't.
        planes = in.planes;
        const Camera camera(record, frame);
        const Developer developer({planes.planes[0].data, static_cast<int>(planes.width),
                                   static_cast<int>(planes.height), planes.planes[0].rowStride, 1, Plane::WORDS},
                                  camera);
        // Rounded up, so 7 rows make 4 pairs. Each pair writes rows of its own, and the parts need
        // no locking among themselves.
        inParts((planes.height + 1) / 2, 8, kToTheEnd, [&](int begin, int end) {
            for (int pair = begin; pair < end; ++pair) developer.develop(pair, out.picture);
        });
    }
    // The client of a stored capture brings the file when it is processed.
    const bool isForFile = record.param("dng_fd", -1) >= 0 || record.param("defer_fd", 0) != 0;
    // An earlier frame's raw image stays. A 16-bit mosaic in the usual order is still the slot's
    // original buffer, which its own reference keeps for the file when the slot is given the
    // picture.
    if (isForFile && !record.rawImage) keepForFile(record, std::move(mosaic), planes);
    replaceImage(slot, std::move(picture));
    return DONE;
}

}  // namespace algos
