/*
 * Averages several frames into the view of the base, with a weight for each block that fades out
 * what doesn't fit. merge() takes a Merger through steps that feed each other: alignment gives the
 * fields, comparison the differences, weighing the weights, and blend() writes the mean row by
 * row. In between, cleanWhatIsAlone() finds the blocks with too few frames to average. The steps
 * must run once and in this order, since compareColour() adds to what is there and weighFrames()
 * changes the details in place. Parts that inParts() hands out write to separate blocks, frames or
 * rows and share the rest for reading.
 */
#include "algos/Merge.h"

#include "algos/Align.h"
#include "algos/Filters.h"
#include "algos/Noise.h"

#include <algorithm>
#include <array>
#include <memory>

namespace algos {

namespace {

// Must be a multiple of 4: chroma is compared in blocks of half the side, and spread() starts half
// of such a block before the picture. With 8 these are 4 and 2.
constexpr int kBlock = 8;  // pixels; what moved is told apart block by block
constexpr int kShades = 16;

// How a frame differs from the base in a block: the mean square, and the squares of the means of luma and chroma. The
// first tells things with detail, the others what is only a little brighter or of another colour.
enum Kind { ENERGY, SHADE, COLOUR, KINDS };
using Difference = std::array<float, KINDS>;

// What noise makes of a difference: its middle, and the step from there to what one in six stays below.
struct Usual {
    float middle = 0, step = 0;
};

// A difference up to begin steps above the middle leaves the full weight, one at end leaves none,
// and between them the weight falls evenly. ENERGY at variance 1 has the middle 2 and the step
// 0.35: 2 + 4 * 0.35 = 3.4 still gives 1, and 2 + 9 * 0.35 = 5.15 gives 0.
struct Rule {
    Usual ofNoise;     // of a variance of 1 in each pixel, without any likeness between neighbours
    float coarsest;    // how many times as much the coarsest noise makes
    float begin, end;  // steps from the middle at which a difference begins to count and at which it surely is one
    float slack;       // what an inexact alignment explains, as part of the mean square of the slopes
};
// In the order of Kind. The difference of two frames with independent noise of variance 1 has
// variance 2, the middle of ENERGY. The mean over 64 pixels has 2 / 64 = 0.031, and half of its
// squares stay below 0.455 times that, 0.0142. Colour adds the squares of two planes with 16
// samples each: 1.386 * 2 / 16 = 0.173. Another block size needs other numbers here.
constexpr Rule kRules[KINDS] = {
    {{2, 0.35f}, 4, 4, 9, 0.04f}, {{0.0142f, 0.0128f}, 16, 37, 117, 0.01f}, {{0.173f, 0.13f}, 16, 16, 47, 0.01f}};

struct Block {
    float brightness = 0, detail = 0;  // mean, and mean square of the slopes
};

// The picture belongs to the caller and must outlive the Merger. Differences and weights are
// stored row after row like mBlocks, so one index serves all three; the weights are empty until
// weigh() has run.
struct Other {
    const Picture* picture = nullptr;
    Field fields[2];  // of luma and of chroma
    std::vector<Difference> differences;
    std::vector<float> weights;
};

// Sums of the columns of a row of blocks, and from them of the blocks.
class ColumnSums {
public:
    ColumnSums(int width, int block) : mBlock(block), mSums(width) {}
    float* data() { return mSums.data(); }
    // The last block may be cut off by the border, so the sum is divided by the pixels it really
    // has. With 9 columns and blocks of 8, block 1 has one column. A chroma plane may even end
    // before the last block; then nothing is summed, and the 1 avoids 0 / 0.
    float mean(int column, int rows) const {
        const int left = column * mBlock, right = std::min<int>(left + mBlock, mSums.size());
        float sum = 0;
        for (int x = left; x < right; ++x) sum += mSums[x];
        return sum / std::max(1, (right - left) * rows);
    }

private:
    int mBlock;
    std::vector<float> mSums;
};

class Merger {
public:
    Merger(const std::vector<Picture>& frames, size_t base, const Stop& stop)
        : mBase(frames[base]),
          mStop(stop),
          mWidth(mBase.planes[0].width),
          mHeight(mBase.planes[0].height),
          mColumns((mWidth + kBlock - 1) / kBlock),
          mRows((mHeight + kBlock - 1) / kBlock),
          mSampleStep((mBase.planes[0].top() + 1) / 256),
          mShadesPerSample(kShades / (mBase.planes[0].top() + 1)),
          mBlocks(static_cast<size_t>(mColumns) * mRows) {
        // The base is known by its address in the vector, not by its content, so an equal picture
        // elsewhere in it still counts as another frame. The differences start at 0, which
        // compareColour() needs.
        for (const Picture& frame : frames)
            if (&frame != &mBase) mOthers.push_back({&frame, {}, std::vector<Difference>(mBlocks.size()), {}});
    }

    bool alignFrames();
    bool compareFrames();
    bool weighFrames();
    void cleanWhatIsAlone();
    bool blend(const Picture& out);

private:
    void describeBase(int row);
    void compare(Other& other, int row) const;
    void compareColour(Other& other, int row) const;
    void forgetNoiseInDetail(const Noise& grain);
    using ByShade = std::array<Usual, kShades>;
    ByShade usual(Kind kind, const Noise& grain) const;
    float weightOf(const Difference& difference, const Block& block, const ByShade (&usual)[KINDS]) const;
    void weigh(Other& other, const ByShade (&usual)[KINDS]) const;
    bool isInside(const Other& other, int column, int row) const;
    struct Rows;
    void blendRow(int plane, int y, Rows& rows) const;
    void addCleaned(int plane, int y, Rows& rows) const;
    void spread(const std::vector<float>& blocks, int y, int block, std::vector<float>& row) const;
    // The shades here index the tables that usual() makes, and both use mShadesPerSample; the
    // clamp keeps the index within the table.
    int shadeOf(const Block& block) const {
        return std::clamp(static_cast<int>(block.brightness * mShadesPerSample), 0, kShades - 1);
    }

    const Picture& mBase;
    const Stop& mStop;
    // Members are initialised in the order of declaration. The blocks are counted from the pixels,
    // and mBlocks gets its size from that count, so these have to stay above it.
    const int mWidth, mHeight, mColumns, mRows;  // pixels, blocks
    const float mSampleStep;                     // the difference of two neighbouring shades of eight bits
    const float mShadesPerSample;
    std::vector<Block> mBlocks;
    std::vector<Other> mOthers;
    std::vector<float> mAlone;             // how much of a block only the base shows; empty: nothing
    std::unique_ptr<Cleaner> mCleaned[2];  // of the base, luma and chroma
};

// Buffers for one row of one plane. Each part in blend() makes its own, so that parts don't write
// into each other's; weights holds mAlone first and then the weights of one frame after another.
struct Merger::Rows {
    explicit Rows(int width) : sum(width), total(width), warped(width), weights(width) {}
    std::vector<float> sum, total, warped, weights;
};

bool Merger::alignFrames() {
    const int count = static_cast<int>(mOthers.size());
    std::unique_ptr<Pyramid> base;
    std::vector<std::unique_ptr<Pyramid>> pyramids(count);
    // Index 0 is the base, and i is the other frame i - 1. The second argument is ignored here and
    // in search, so both rely on parts of a single index.
    const auto build = [&](int i, int) {
        auto& pyramid = i == 0 ? base : pyramids[i - 1];
        pyramid = std::make_unique<Pyramid>(i == 0 ? mBase.planes[0] : mOthers[i - 1].picture->planes[0]);
    };
    const auto search = [&](int i, int) {
        mOthers[i].fields[0] = align(*base, *pyramids[i]);
        // Chroma has half the size of luma, so a shift of 3 pixels in luma is one of 1.5 there.
        mOthers[i].fields[1] = mOthers[i].fields[0].scaled(0.5f);
        // Each pyramid is needed for one search, so its memory is given back at once; that of the
        // base serves them all.
        pyramids[i].reset();
    };
    // The search may begin only after the whole first round, as it needs the base and its own
    // pyramid. If that round was stopped, some may be missing, and && skips the search.
    return inParts(count + 1, 1, mStop, build) && inParts(count, 1, mStop, search);
}

// ---- what moved

void Merger::describeBase(int row) {
    const Plane& luma = mBase.planes[0];
    std::vector<float> rows[3];
    for (auto& samples : rows) samples.resize(mWidth + 2);
    ColumnSums sums(mWidth, kBlock), slopes(mWidth, kBlock);
    const int top = row * kBlock, bottom = std::min(top + kBlock, mHeight);
    for (int y = top; y < bottom; ++y) {
        // One pixel more on each side and a row above and below, so that pixels at the border have
        // neighbours for their slopes too. The pointers below skip the extra pixel, which makes
        // index -1 valid.
        for (int i = 0; i < 3; ++i) loadRow(luma, y - 1 + i, -1, mWidth + 2, rows[i].data());
        const float *above = rows[0].data() + 1, *middle = rows[1].data() + 1, *below = rows[2].data() + 1;
        float *sum = sums.data(), *slope = slopes.data();
        for (int x = 0; x < mWidth; ++x) {
            const float across = middle[x + 1] - middle[x - 1], down = below[x] - above[x];
            sum[x] += middle[x];
            // The neighbours are two pixels apart, so half their difference is the slope, and its
            // square takes the 0.25. A ramp of 3 per pixel across gives 0.25 * 6 * 6 = 9.
            slope[x] += 0.25f * (across * across + down * down);
        }
    }
    for (int column = 0; column < mColumns; ++column)
        mBlocks[static_cast<size_t>(row) * mColumns + column] = {sums.mean(column, bottom - top),
                                                                 slopes.mean(column, bottom - top)};
}

// One pass over the rows yields both values. They differ where signs change: +5 and -5 in equal
// number give a mean square of 25 but a mean of 0, while an even +2 gives 4 for both.
void Merger::compare(Other& other, int row) const {
    std::vector<float> base(mWidth), warped(mWidth);
    ColumnSums sums(mWidth, kBlock), squares(mWidth, kBlock);
    const int top = row * kBlock, bottom = std::min(top + kBlock, mHeight);
    for (int y = top; y < bottom; ++y) {
        loadRow(mBase.planes[0], y, 0, mWidth, base.data());
        warpRow(other.picture->planes[0], other.fields[0], y, 0, mWidth, warped.data());
        const float *a = warped.data(), *b = base.data();
        float *sum = sums.data(), *square = squares.data();
        for (int x = 0; x < mWidth; ++x) {
            const float difference = a[x] - b[x];
            sum[x] += difference;
            square[x] += difference * difference;
        }
    }
    for (int column = 0; column < mColumns; ++column) {
        Difference& difference = other.differences[static_cast<size_t>(row) * mColumns + column];
        const float mean = sums.mean(column, bottom - top);
        difference[ENERGY] = squares.mean(column, bottom - top);
        difference[SHADE] = mean * mean;
    }
}

void Merger::compareColour(Other& other, int row) const {
    constexpr int kHalf = kBlock / 2;
    // Without chroma planes the loop does nothing and COLOUR stays 0, which lowers no weight
    // later. With them, the squares of the planes are added up, so that opposite changes can't
    // cancel out.
    for (int i = 1; i < mBase.count; ++i) {
        const Plane& plane = mBase.planes[i];
        std::vector<float> base(plane.width), warped(plane.width);
        ColumnSums sums(plane.width, kHalf);
        const int top = row * kHalf, bottom = std::min(top + kHalf, plane.height);
        for (int y = top; y < bottom; ++y) {
            loadRow(plane, y, 0, plane.width, base.data());
            warpRow(other.picture->planes[i], other.fields[1], y, 0, plane.width, warped.data());
            const float *a = warped.data(), *b = base.data();
            float* sum = sums.data();
            for (int x = 0; x < plane.width; ++x) sum[x] += a[x] - b[x];
        }
        for (int column = 0; column < mColumns; ++column) {
            const float mean = sums.mean(column, bottom - top);
            other.differences[static_cast<size_t>(row) * mColumns + column][COLOUR] += mean * mean;
        }
    }
}

bool Merger::compareFrames() {
    // A row of blocks writes only its own entries in mBlocks and in the differences, so rows can
    // be worked on at once without a lock.
    return inParts(mRows, 2, mStop, [this](int begin, int end) {
        for (int row = begin; row < end; ++row) {
            describeBase(row);
            for (Other& other : mOthers) {
                compare(other, row);
                compareColour(other, row);
            }
        }
    });
}

void Merger::forgetNoiseInDetail(const Noise& grain) {
    // Noise of variance v without likeness between neighbours adds 0.25 * (2v + 2v) = v to the
    // detail. Taking off 1.5v brings plain areas to about 0, else noise would pass for slopes and
    // earn slack. Below 0 the slack would turn into a penalty.
    for (Block& block : mBlocks) block.detail = std::max(0.f, block.detail - 1.5f * grain.variance(block.brightness));
}

// A shift of d pixels across a slope s makes a difference of d * s, so a slack of 0.04 forgives
// about 0.2 pixels: a detail of 100 takes 4 off. The result may be negative, which just means
// nothing is left to explain.
float excess(const Difference& difference, const Block& block, int kind) {
    return difference[kind] - kRules[kind].slack * block.detail;
}

// Noise may be coarser than the grain of the base tells. How much coarser is seen in the middle of all differences,
// since most of a scene stands still.
Merger::ByShade Merger::usual(Kind kind, const Noise& grain) const {
    constexpr size_t kLooked = 200'000;
    const Rule& rule = kRules[kind];
    // Keeps middle and step above 0 even for a picture without noise, since both are divided by.
    const float leastVariance = 0.15f * mSampleStep * mSampleStep;  // of rounding
    ByShade usual;
    for (int shade = 0; shade < kShades; ++shade) {
        const float variance = std::max(grain.variance((shade + 0.5f) / mShadesPerSample), leastVariance);
        usual[shade] = {rule.ofNoise.middle * variance, rule.ofNoise.step * variance};
    }

    std::vector<float> found;
    // Takes at most about kLooked samples, spread over all frames. With 5 frames of 187,500
    // blocks, 937,500 / 200,000 + 1 = 5, so each fifth block is looked at. At least one frame and
    // one block are needed, or there is no middle to read.
    const size_t every = mOthers.size() * mBlocks.size() / kLooked + 1;
    for (const Other& other : mOthers)
        for (size_t i = 0; i < mBlocks.size(); i += every)
            found.push_back(excess(other.differences[i], mBlocks[i], kind) / usual[shadeOf(mBlocks[i])].middle);
    const auto middle = found.begin() + static_cast<ptrdiff_t>(found.size() / 2);
    std::nth_element(found.begin(), middle, found.end());
    // 1 means as noisy as the grain tells, and it never goes below. The upper limit holds when
    // most of the scene moves: a middle of 50 would make ENERGY take the movement for noise, but
    // counts as 4.
    const float coarseness = std::clamp(*middle, 1.f, rule.coarsest);
    for (Usual& shade : usual) shade = {shade.middle * coarseness, shade.step * coarseness};
    return usual;
}

// The shift at the middle of the block stands for all of it. It may stick out by one pixel: block
// 0 has its middle at 4, so a shift of -1 gives 3 and passes, while -1.5 gives 2.5 and fails.
bool Merger::isInside(const Other& other, int column, int row) const {
    constexpr float kHalf = kBlock / 2, kBeyond = 1;
    const float x = column * kBlock + kHalf, y = row * kBlock + kHalf;
    const Field::Shift shift = other.fields[0].between(x, y);
    return x + shift.x >= kHalf - kBeyond && y + shift.y >= kHalf - kBeyond &&
           x + shift.x <= mWidth - kHalf + kBeyond && y + shift.y <= mHeight - kHalf + kBeyond;
}

float Merger::weightOf(const Difference& difference, const Block& block, const ByShade (&usual)[KINDS]) const {
    float weight = 1;
    for (int kind = 0; kind < KINDS; ++kind) {
        const Rule& rule = kRules[kind];
        const Usual& noise = usual[kind][shadeOf(block)];
        const float steps = (excess(difference, block, kind) - noise.middle) / noise.step;
        // The least of the three kinds decides, so one clear sign of movement is enough. ENERGY at
        // 6.5 steps gives (9 - 6.5) / (9 - 4) = 0.5. Small differences would give more than 1, but
        // the weight starts there.
        weight = std::min(weight, (rule.end - steps) / (rule.end - rule.begin));
    }
    return std::max(weight, 0.f);
}

void Merger::weigh(Other& other, const ByShade (&usual)[KINDS]) const {
    // Starts at 0, so blocks that reach outside the other picture keep no weight.
    std::vector<float> weights(mBlocks.size());
    for (int row = 0; row < mRows; ++row) {
        for (int column = 0; column < mColumns; ++column) {
            const size_t i = static_cast<size_t>(row) * mColumns + column;
            if (isInside(other, column, row)) weights[i] = weightOf(other.differences[i], mBlocks[i], usual);
        }
    }
    // The border of what moved lies in the blocks around it.
    other.weights = weights;
    // Each block takes the least of itself and its neighbours, read from the copy. Reading from
    // other.weights would pass a low value on from block to block; so a single 0 reaches just the
    // 3 x 3 blocks around it.
    for (int row = 0; row < mRows; ++row)
        for (int column = 0; column < mColumns; ++column)
            for (int y = std::max(row - 1, 0); y <= std::min(row + 1, mRows - 1); ++y)
                for (int x = std::max(column - 1, 0); x <= std::min(column + 1, mColumns - 1); ++x) {
                    float& weight = other.weights[static_cast<size_t>(row) * mColumns + column];
                    weight = std::min(weight, weights[static_cast<size_t>(y) * mColumns + x]);
                }
}

bool Merger::weighFrames() {
    const Noise grain(mBase.planes[0]), colourGrain(mBase.planes[mBase.count > 1]);
    // Has to come before usual(), which subtracts the slack from the differences, and must run
    // once, as each run takes off more.
    forgetNoiseInDetail(grain);
    const ByShade all[KINDS] = {usual(ENERGY, grain), usual(SHADE, grain), usual(COLOUR, colourGrain)};
    return inParts(static_cast<int>(mOthers.size()), 1, mStop, [&](int i, int) { weigh(mOthers[i], all); });
}

// ---- mean

// Where the other frames show something else the base has to stand for itself, and would stay as noisy as it came.
void Merger::cleanWhatIsAlone() {
    constexpr float kEnough = 4;  // frames
    mAlone.assign(mBlocks.size(), 0);
    for (size_t i = 0; i < mBlocks.size(); ++i) {
        float frames = 0;
        for (const Other& other : mOthers) frames += other.weights[i];
        // With 4 or more other frames, weights that add up to 4 leave 0, and a sum of 1 leaves
        // 0.75. With 2 others a sum of 2 is already enough, so a short series isn't cleaned where
        // all of it fits.
        mAlone[i] = std::max(0.f, 1 - frames / std::min<float>(kEnough, mOthers.size()));
    }
    // An empty mAlone tells blendRow() to skip the cleaning, so the cleaners may stay unset; where
    // it isn't empty, they exist.
    if (std::all_of(mAlone.begin(), mAlone.end(), [](float alone) { return alone == 0; })) return mAlone.clear();
    mCleaned[0] = std::make_unique<Cleaner>(mBase.planes, 1);
    if (mBase.count > 1) mCleaned[1] = std::make_unique<Cleaner>(mBase.planes + 1, 2);
}

// The values of the blocks along a row of pixels. They change evenly from middle to middle, so that no border shows.
void Merger::spread(const std::vector<float>& blocks, int y, int block, std::vector<float>& row) const {
    // Counted in blocks from the middle of the first: with blocks of 8, row 11 is at 11.5 / 8 -
    // 0.5 = 0.94, nearly the middle of block 1. Beyond the outer middles the value stays the same.
    const float place = std::clamp((y + 0.5f) / block - 0.5f, 0.f, mRows - 1.f);
    const int first = std::min(static_cast<int>(place), std::max(mRows - 2, 0));
    const float* above = blocks.data() + static_cast<size_t>(first) * mColumns;
    const float* below = above + (mRows > 1 ? mColumns : 0);
    const auto at = [&](int column) {
        column = std::clamp(column, 0, mColumns - 1);
        return above[column] + (below[column] - above[column]) * (place - first);
    };
    const int width = static_cast<int>(row.size());
    float left = at(-1);
    // Each turn covers the pixels from the middle of one block to that of the next, so the first
    // starts half a block outside. From 0 to 1 over 8 pixels the values run 0.0625, 0.1875 and so
    // on to 0.9375. Columns outside repeat the nearest.
    for (int column = 0, x = -block / 2; x < width; ++column, x += block) {
        const float right = at(column), change = (right - left) / block;
        for (int i = std::max(0, -x); i < std::min(block, width - x); ++i) row[x + i] = left + change * (i + 0.5f);
        left = right;
    }
}

void Merger::addCleaned(int plane, int y, Rows& rows) const {
    const int width = static_cast<int>(rows.sum.size());
    spread(mAlone, y, plane == 0 ? kBlock : kBlock / 2, rows.weights);
    float cleaned[2][Cleaner::kSpan];
    float* const out[] = {cleaned[0], cleaned[1]};
    // The chroma cleaner fills both channels, of which plane 1 takes the first and plane 2 the
    // second; luma has just the first.
    const float* channel = cleaned[plane == 2];
    for (int x = 0; x < width; x += Cleaner::kSpan) {
        const int count = std::min(Cleaner::kSpan, width - x);
        const float* alone = rows.weights.data() + x;
        if (std::all_of(alone, alone + count, [](float part) { return part == 0; })) continue;
        mCleaned[plane != 0]->clean(y, x, count, out);
        // The sum still holds the base alone, so this moves it towards the cleaned value: 100 and
        // 90 with a part of 0.75 give 92.5.
        for (int i = 0; i < count; ++i) rows.sum[x + i] += alone[i] * (channel[i] - rows.sum[x + i]);
    }
}

void Merger::blendRow(int plane, int y, Rows& rows) const {
    const int width = static_cast<int>(rows.sum.size());
    loadRow(mBase.planes[plane], y, 0, width, rows.sum.data());
    // Must come before the other frames are added, as it mixes with the plain base and uses
    // rows.weights, which they overwrite.
    if (!mAlone.empty()) addCleaned(plane, y, rows);
    // The base counts once, whatever the others weigh, so the division below can't be by 0. A base
    // of 100 with 104 at weight 1 and 110 at 0.5 gives (100 + 104 + 55) / 2.5 = 103.6.
    std::fill(rows.total.begin(), rows.total.end(), 1.f);
    float *sum = rows.sum.data(), *total = rows.total.data();
    const float *weights = rows.weights.data(), *warped = rows.warped.data();
    for (const Other& other : mOthers) {
        spread(other.weights, y, plane == 0 ? kBlock : kBlock / 2, rows.weights);
        warpRow(other.picture->planes[plane], other.fields[plane != 0], y, 0, width, rows.warped.data());
        for (int x = 0; x < width; ++x) {
            sum[x] += weights[x] * warped[x];
            total[x] += weights[x];
        }
    }
    for (int x = 0; x < width; ++x) sum[x] /= total[x];
}

bool Merger::blend(const Picture& out) {
    for (int plane = 0; plane < mBase.count; ++plane) {
        const bool done = inParts(mBase.planes[plane].height, 16, mStop, [&](int begin, int end) {
            Rows rows(mBase.planes[plane].width);
            for (int y = begin; y < end; ++y) {
                blendRow(plane, y, rows);
                storeRow(out.planes[plane], y, rows.sum.data());
            }
        });
        if (!done) return false;
    }
    return true;
}

}  // namespace

bool merge(const std::vector<Picture>& frames, size_t base, const Picture& out, const Stop& stop) {
    Merger merger(frames, base, stop);
    // A single frame goes straight to blend(), which then gives back the base. The steps in
    // between need at least one other frame: usual() takes a middle of the differences, and
    // cleanWhatIsAlone() divides by the number of frames.
    if (frames.size() > 1) {
        if (!merger.alignFrames() || !merger.compareFrames() || !merger.weighFrames()) return false;
        merger.cleanWhatIsAlone();
    }
    return merger.blend(out);
}

}  // namespace algos
