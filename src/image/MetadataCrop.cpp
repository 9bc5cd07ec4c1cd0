// Faces and lens shading of a frame that is cropped around its centre.

#include "base/AutoTimeCalculater.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

namespace android {
namespace {

// ---- faces

enum FaceValue { Orientation, Left, Top, Width, Height, Gender, FaceValues };
// In the order of FaceValue, which indexes this table, mValues and mPresent alike.
constexpr const char* kFaceTags[FaceValues] = {"com.kelmar.faceInfoOrientation", "com.kelmar.faceInfoRoiLeft",
                                               "com.kelmar.faceInfoRoiTop",      "com.kelmar.faceInfoRoiWidth",
                                               "com.kelmar.faceInfoRoiHeight",   "com.kelmar.faceInfoGender"};
constexpr const char* kFaceCount = "com.kelmar.faceInfoNum";
constexpr const char* kSpaceWidth = "com.kelmar.faceInfoDienmensionWidth";
constexpr const char* kSpaceHeight = "com.kelmar.faceInfoDienmensionHeight";

// What is left of one axis of the space that the face rectangles are given in.
struct Axis {
    // An axis of 4000 with a ratio of 0.5 keeps 2000 and loses an offset of 1000 on each side.
    Axis(int32_t size, float ratio)
        : size(size), cropped(saturate<int32_t>(float(size) * ratio)), offset((int64_t{size} - cropped) >> 1) {}

    // Touching the border of the remaining part is enough. With 4000 and an offset of 1000, a face
    // from 500 to 1100 still shows.
    bool shows(int64_t start, int64_t length) const { return start <= size - offset && start + length >= offset; }
    void move(int32_t& start, int32_t& length) const {
        // The start has to be moved first, as the room for the length is counted from the new one.
        // With an offset of 1000 in 4000, a start of 2800 and a length of 600 become 1800 and 200.
        start = saturate<int32_t>(std::max<int64_t>(0, start - offset));
        length = saturate<int32_t>(std::min<int64_t>(length, size - 2 * offset - start));
    }

    // The cropped size becomes the new size of the face space in the metadata.
    int32_t size, cropped;
    int64_t offset;
};

// Loads the face lists on construction, moves or removes faces in crop and then writes the lists
// back. The lists that are present stay equally long, with mCount entries each, so one index names
// the same face in all of them. The metadata and the tag map must outlive the object.
class Faces {
public:
    Faces(camera_metadata* metadata, const VYNVendorTagMap& tags) : mMetadata(metadata), mTags(tags) {
        mCount = VYNMetadata::getValue<int32_t>(metadata, tags, kFaceCount, 0);
        for (int value = 0; mCount > 0 && value < FaceValues; ++value) read(FaceValue(value));
    }

    // Faces without a rectangle each, or in a space of unknown size, cannot be moved.
    void crop(float ratio) {
        const Axis x(VYNMetadata::getValue<int32_t>(mMetadata, mTags, kSpaceWidth, 0), ratio);
        const Axis y(VYNMetadata::getValue<int32_t>(mMetadata, mTags, kSpaceHeight, 0), ratio);
        if (mCount < 1 || x.size < 1 || y.size < 1) return;
        // Orientation and gender may be missing; the rectangles alone are needed for moving.
        for (FaceValue value : {Left, Top, Width, Height})
            if (!mPresent[value]) return;

        log("before", x.size, y.size);
        // The index stays after a removal, because the next face has slipped into its place.
        for (int face = 0; face < mCount;) {
            if (x.shows(mValues[Left][face], mValues[Width][face]) &&
                y.shows(mValues[Top][face], mValues[Height][face])) {
                x.move(mValues[Left][face], mValues[Width][face]);
                y.move(mValues[Top][face], mValues[Height][face]);
                ++face;
            } else {
                remove(face);
            }
        }
        log("after", x.size, y.size);
        // The space shrinks together with the rectangles. Writing one without the other would put
        // the faces in the wrong place for later readers.
        write(x.cropped, y.cropped);
    }

private:
    void read(FaceValue value) {
        void* data = nullptr;
        size_t count = 0;
        VYNMetadata::getMetadata(mMetadata, mTags, kFaceTags[value], &data, &count);
        // A list with fewer values than there are faces counts as missing, since it could not be
        // indexed by face.
        if (!data || count < size_t(mCount)) return;
        std::vector<int32_t> values(mCount);
        const size_t bytes = values.size() * sizeof(int32_t);
        mPresent[value] = VYNMetadata::getRecord(mMetadata, mTags, kFaceTags[value], values.data(), bytes) == bytes;
        // Stored only when it was read whole, so an absent value keeps an empty list.
        if (mPresent[value]) mValues[value] = std::move(values);
    }

    void remove(int face) {
        // Lists of missing tags are empty and have nothing to erase.
        for (std::vector<int32_t>& list : mValues)
            if (!list.empty()) list.erase(list.begin() + face);
        --mCount;
    }

    void write(int32_t width, int32_t height) const {
        set(kFaceCount, &mCount, 1);
        // Tags that were missing before are not added.
        for (int value = 0; value < FaceValues; ++value)
            if (mPresent[value]) set(kFaceTags[value], mValues[value].data(), mCount);
        set(kSpaceWidth, &width, 1);
        set(kSpaceHeight, &height, 1);
    }
    void set(const char* tag, const int32_t* data, int count) const {
        VYNMetadata::setMetadata(mMetadata, mTags, tag, data, count);
    }

    // Reads the four rectangle lists unchecked, so crop calls it after it has made sure of them. A
    // missing gender is logged as 0.
    void log(const char* when, int width, int height) const {
        for (int i = 0; i < mCount; ++i)
            VYN_LOGI(LOGIC, "%s, %d/%d, dienmension: [%dx%d], rect: [%d %d %d %d], gender: %d", when, i, mCount, width,
                     height, mValues[Left][i], mValues[Top][i], mValues[Width][i], mValues[Height][i],
                     mPresent[Gender] ? mValues[Gender][i] : 0);
    }

    camera_metadata* mMetadata;
    const VYNVendorTagMap& mTags;
    int32_t mCount = 0;
    std::vector<int32_t> mValues[FaceValues];  // one for each face, or none
    bool mPresent[FaceValues]{};
};

// ---- lens shading

constexpr uint32_t kLensShadingMap = 0x11000B;
// The map has 17 x 17 places with 4 values each, 1156 in total.
constexpr int kGrid = 17, kChannels = 4;

using ShadingMap = float[kGrid][kGrid][kChannels];

// A place between two lines of the grid.
struct GridPosition {
    explicit GridPosition(float at)
        : at(at), line(std::clamp(int(std::floor(at * (kGrid - 1))), 0, kGrid - 2)), weight(at * (kGrid - 1) - line) {}

    float at;  // 0 to 1
    int line;
    float weight;  // of the next line
};

std::vector<GridPosition> gridLines(float ratio) {
    std::vector<GridPosition> lines;
    for (int k = 0; k < kGrid; ++k) lines.emplace_back((1 - ratio) / 2 + k * ratio / (kGrid - 1));
    return lines;
}

std::string textOf(const std::vector<GridPosition>& lines) {
    std::string text;
    for (const GridPosition& line : lines) text += (text.empty() ? "" : ", ") + std::to_string(line.at);
    return text;
}

void cropShading(camera_metadata* metadata, float ratio) {
    void* data = nullptr;
    size_t count = 0;
    VYNMetadata::getMetadata(metadata, kLensShadingMap, &data, &count);
    if (!data || count == 0) return;
    // A map of another size would not fit the arrays below.
    if (count != sizeof(ShadingMap) / sizeof(float)) {
        VYN_LOGE(LOGIC, "shading map of %zu values is left as it is", count);
        return;
    }
    // The result gets an array of its own, as later places still need the old values of earlier
    // ones.
    ShadingMap in, out;
    memcpy(in, data, sizeof(in));
    const std::vector<GridPosition> lines = gridLines(ratio);
    VYN_LOGI(LOGIC, "shadingPointOld: %s", textOf(gridLines(1)).c_str());
    VYN_LOGI(LOGIC, "shadingPointNew: %s", textOf(lines).c_str());
    for (int a = 0; a < kGrid; ++a) {
        for (int b = 0; b < kGrid; ++b) {
            // The grid is square and both axes have the same ratio, so one list of lines serves
            // for both.
            const GridPosition &x = lines[a], &y = lines[b];
            const auto &upper = in[y.line], &lower = in[y.line + 1];
            for (int c = 0; c < kChannels; ++c)
                out[b][a][c] = (1 - y.weight) * ((1 - x.weight) * upper[x.line][c] + x.weight * upper[x.line + 1][c]) +
                               y.weight * ((1 - x.weight) * lower[x.line][c] + x.weight * lower[x.line + 1][c]);
            VYN_LOGI(LOGIC,
                     "[%d %d], x: %f [%d %d], y: %f [%d %d], weight[%f, %f], shadingIn val[%f %f %f %f], "
                     "shadingOut val: %f",
                     a, b, x.at, x.line, x.line + 1, y.at, y.line, y.line + 1, x.weight, y.weight, upper[x.line][0],
                     upper[x.line + 1][0], lower[x.line][0], lower[x.line + 1][0], out[b][a][0]);
        }
    }
    // The size hasn't changed, so the new values go straight over the old ones in the metadata's
    // block.
    memcpy(data, out, sizeof(out));
}

}  // namespace

// Gives 0 in every case; a missing block or a refused ratio leaves the metadata as it is and
// differs only in the log.
int VYNFormatConverter::cropMetadata(void* metadata, std::map<std::string, unsigned>& vendorTagMap, float ratio) {
    AutoTimeCalculater timer("VYNFormatConverter::cropMetadata", 0, 0);
    auto* const block = static_cast<camera_metadata*>(metadata);
    if (!block) return 0;
    // The negated form refuses NaN as well.
    if (!(ratio > 0 && ratio <= 1)) {
        VYN_LOGE(LOGIC, "crop ratio %f invalid.", ratio);
        return 0;
    }
    Faces(block, vendorTagMap).crop(ratio);
    cropShading(block, ratio);
    return 0;
}

}  // namespace android
