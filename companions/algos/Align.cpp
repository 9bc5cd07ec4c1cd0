/*
 * Finds how one picture must be displaced to lie on another, and resamples it by that
 * displacement. The displacement is a grid of nodes with interpolation between them. A search over
 * whole pixels at the coarsest pyramid level gives the start; each level then improves the field
 * by least squares and hands it on, enlarged, to the next finer one. Each improving step warps the
 * other picture by the field so far and measures the difference that is left, so the order of
 * steps matters. Both pyramids must have the same number of levels, with the same sizes.
 */
#include "algos/Align.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

namespace algos {

// Nodes stand at multiples of the spacing, the last one on or past the edge, so that each pixel
// lies inside a cell: width 100 with spacing 16 gives 7 cells and 8 columns, the last at 112.
Field::Field(int width, int height, int spacing, Shift everywhere)
    : mSpacing(spacing),
      mColumns((width + spacing - 1) / spacing + 1),
      mRows((height + spacing - 1) / spacing + 1),
      mShifts(static_cast<size_t>(mColumns) * mRows, everywhere) {}

Field::Shift Field::between(float x, float y) const {
    // The cap keeps column + 1 a real node; a place past the last node continues the slope of the
    // last cell.
    const int column = std::min(static_cast<int>(x / mSpacing), mColumns - 2);
    const int row = std::min(static_cast<int>(y / mSpacing), mRows - 2);
    const float fx = x / mSpacing - column, fy = y / mSpacing - row;
    const auto mix = [&](float Shift::*part) {
        const float above = at(column, row).*part * (1 - fx) + at(column + 1, row).*part * fx;
        const float below = at(column, row + 1).*part * (1 - fx) + at(column + 1, row + 1).*part * fx;
        return above * (1 - fy) + below * fy;
    };
    return {mix(&Shift::x), mix(&Shift::y)};
}

Field Field::scaled(float factor) const {
    Field result = *this;
    // The number of nodes stays. With factor 2, spacing 32 becomes 64 and a shift of 2.5 becomes
    // 5. Rounding means that only a factor which leaves the spacing whole keeps the nodes exactly
    // in place.
    result.mSpacing = std::lround(mSpacing * factor);
    for (Shift& shift : result.mShifts) shift = {shift.x * factor, shift.y * factor};
    return result;
}

namespace {

// Cubic interpolation that passes through the samples: the weights of four neighbours for a place t behind the second.
struct Cubic {
    // The weights add up to 1. At t = 0 only b counts; at t = 0.5 they are -0.0625, 0.5625, 0.5625
    // and -0.0625, so a result can go beyond the range of its samples.
    float a, b, c, d;
    explicit Cubic(float t) {
        a = t * (-0.5f + t * (1 - 0.5f * t));
        b = 1 + t * t * (1.5f * t - 2.5f);
        c = t * (0.5f + t * (2 - 1.5f * t));
        d = t * t * (0.5f * t - 0.5f);
    }
};

// Sizes the buffers in warpRun, which does not check its count; warpRow keeps each run within this
// limit.
constexpr int kLongestRun = 64;

// Pixels whose displacements have the same whole part, so that neighbours lie beside each other in the source.
// x and y are the fractions at the first pixel, dx and dy their change from one pixel to the next.
void warpRun(const Plane& from, int left, int top, Field::Shift fraction, Field::Shift change, int count, float* out) {
    float rows[4][kLongestRun + 3], mixed[kLongestRun + 3];
    // Each pixel needs one neighbour before it and two behind it, hence three more columns and
    // four rows. The coordinates are passed on unclamped and can lie outside the picture near its
    // edges.
    for (int i = 0; i < 4; ++i) loadRow(from, top - 1 + i, left - 1, count + 3, rows[i]);
    for (int i = 0; i < count + 3; ++i) {
        // Column i belongs to pixel i - 1, because the buffers start one neighbour early. Each
        // column is mixed vertically once, with the fraction of its own pixel, and then serves up
        // to four pixels.
        const Cubic weight(fraction.y + change.y * static_cast<float>(i - 1));
        mixed[i] = weight.a * rows[0][i] + weight.b * rows[1][i] + weight.c * rows[2][i] + weight.d * rows[3][i];
    }
    for (int i = 0; i < count; ++i) {
        const Cubic weight(fraction.x + change.x * static_cast<float>(i));
        out[i] = weight.a * mixed[i] + weight.b * mixed[i + 1] + weight.c * mixed[i + 2] + weight.d * mixed[i + 3];
    }
}

// How many pixels keep the whole part of a value that starts at `fraction` and changes by `change` with each.
int runLength(float fraction, float change, int limit) {
    if (change == 0) return limit;
    // From 0.75 with a change of 0.125 the room is 2: the pixels at 0.75 and 0.875 fit, the next
    // reaches 1. A falling value that starts at 0 has no room, yet gets a run of 1, or warpRow
    // would never advance. Comparing before the cast keeps huge values out of the int.
    const float room = (change > 0 ? 1 - fraction : fraction) / std::abs(change);
    return room < limit ? std::max(1, static_cast<int>(std::ceil(room))) : limit;
}

}  // namespace

void warpRow(const Plane& from, const Field& field, int y, int x, int count, float* out) {
    const int spacing = field.spacing();
    const float row = (y + 0.5f) / spacing;
    const int above = std::min(static_cast<int>(row), field.rows() - 2);
    const float weight = row - above;
    // Mixing the nodes above and below first leaves a displacement that is linear in x within a
    // cell, so one change per pixel describes it.
    const auto node = [&](int column) {
        const Field::Shift a = field.at(column, above), b = field.at(column, above + 1);
        return Field::Shift{a.x + (b.x - a.x) * weight, a.y + (b.y - a.y) * weight};
    };
    // The range must end at or before the last node, at (columns - 1) * spacing: x advances only
    // inside a cell.
    for (const int end = x + count; x < end;) {
        const int column = std::min(x / spacing, field.columns() - 2);
        const int cellEnd = std::min(end, (column + 1) * spacing);
        const Field::Shift left = node(column), right = node(column + 1);
        const Field::Shift change{(right.x - left.x) / spacing, (right.y - left.y) / spacing};
        while (x < cellEnd) {
            // Computed anew from the left node for each run, so that rounding errors do not add up
            // along the row.
            const float inCell = x + 0.5f - column * spacing;
            const Field::Shift shift{left.x + change.x * inCell, left.y + change.y * inCell};
            const float wholeX = std::floor(shift.x), wholeY = std::floor(shift.y);
            const Field::Shift fraction{shift.x - wholeX, shift.y - wholeY};
            // The inner call limits the run by y, the outer one by x, so it ends where the first
            // of the two whole parts changes.
            const int run =
                runLength(fraction.x, change.x, runLength(fraction.y, change.y, std::min(cellEnd - x, kLongestRun)));
            warpRun(from, x + static_cast<int>(wholeX), y + static_cast<int>(wholeY), fraction, change, run, out);
            out += run;
            x += run;
        }
    }
}

// ---- pyramid

Pyramid::Pyramid(const Plane& picture, bool onlyDetail) : finest(0) {
    constexpr int kFinestPixels = 4'000'000, kCoarsestSide = 64;
    if (static_cast<int64_t>(picture.width) * picture.height <= kFinestPixels) {
        levels.emplace_back(picture);
    } else {
        // A large picture is halved at once, without a full-size float copy. `finest` counts the
        // halvings before the first kept level: 8000 x 6000 becomes 4000 x 3000, then 2000 x 1500,
        // and gives 2.
        levels.push_back(halved(picture));
        finest = 1;
    }
    while (static_cast<int64_t>(levels.front().width()) * levels.front().height() > kFinestPixels) {
        levels.front() = halved(levels.front().plane());
        ++finest;
    }
    while (std::max(levels.back().width(), levels.back().height()) > kCoarsestSide)
        levels.push_back(halved(levels.back().plane()));

    // From fine to coarse, since each level subtracts the next coarser one, which must still be
    // whole then. The last level has none and makes a smaller one just for this.
    for (size_t i = 0; i < levels.size() && onlyDetail; ++i) {
        FloatImage& level = levels[i];
        const FloatImage smooth = i + 1 < levels.size() ? levels[i + 1] : halved(level.plane());
        std::vector<float> mixed, slow(level.width());
        for (int y = 0; y < level.height(); ++y) {
            doubleRow(smooth, y, level.width(), mixed, slow.data());
            for (int x = 0; x < level.width(); ++x) level.row(y)[x] -= slow[x];
        }
    }
}

// ---- search

namespace {

// The whole displacement with the least difference, at the coarsest level.
Field::Shift searchWhole(const FloatImage& base, const FloatImage& other) {
    // A quarter of each side: at 64 x 48 that is 16 and 12 pixels each way, 33 * 25 displacements.
    // At least three quarters of each side then overlap.
    const int reachX = base.width() / 4, reachY = base.height() / 4;
    Field::Shift best;
    float least = std::numeric_limits<float>::max();
    for (int dy = -reachY; dy <= reachY; ++dy) {
        for (int dx = -reachX; dx <= reachX; ++dx) {
            // Pixel x of the base meets x + dx of the other, so only places that exist in both are
            // compared.
            const int left = std::max(0, -dx), right = base.width() - std::max(0, dx);
            const int top = std::max(0, -dy), bottom = base.height() - std::max(0, dy);
            float sum = 0;
            for (int y = top; y < bottom; ++y) {
                const float *a = base.row(y), *b = other.row(y + dy) + dx;
                for (int x = left; x < right; ++x) sum += (a[x] - b[x]) * (a[x] - b[x]);
            }
            // Of places alike the nearer one: a hand moves little.
            const float far = 1 + 0.05f * (std::abs(dx) + std::abs(dy));
            // The mean over the overlap makes displacements with different overlaps comparable.
            // The added 1 lets the distance decide even when several sums are 0.
            const float difference = (sum + 1) * far / ((right - left) * (bottom - top));
            if (difference >= least) continue;
            least = difference;
            best = {static_cast<float>(dx), static_cast<float>(dy)};
        }
    }
    return best;
}

// Solves linear equations whose last column is the right side; the answer takes its place.
template <int N>
void solve(double (&equations)[N][N + 1]) {
    for (int i = 0; i < N; ++i) {
        // Rows are not swapped, so no pivot may be 0; moveWhole ensures that by what it adds to
        // the diagonal. The pivot is copied because the division overwrites it.
        const double pivot = equations[i][i];
        for (int k = i; k <= N; ++k) equations[i][k] /= pivot;
        for (int row = 0; row < N; ++row) {
            const double factor = equations[row][i];
            for (int k = i; k <= N && row != i; ++k) equations[row][k] -= factor * equations[i][k];
        }
    }
}

// One level of the search: improves the field in a few steps.
class Search {
public:
    // The base is held by reference and must outlive the search. There is one cell fewer than
    // nodes in each direction.
    Search(const FloatImage& base, const FloatImage& other, Field field)
        : mBase(base),
          mOther(other.plane()),
          mField(std::move(field)),
          mCells(static_cast<size_t>(mField.columns() - 1) * (mField.rows() - 1)) {
        for (auto& column : mColumnSums) column.resize(base.width());
        mWarped.resize(base.width());
    }

    void moveWhole();  // as one picture: shifted, turned, stretched
    void moveNodes();  // each node by what is around it
    Field take() { return std::move(mField); }

private:
    // X and Y stand for the base's slopes, D for the difference: XD sums slope x times difference.
    enum Sum { XX, XY, YY, XD, YD, DD, WEIGHT, SUMS };
    using Sums = std::array<float, SUMS>;

    void measure();
    void addRow(int y);
    void closeCells(int row);
    float spread() const;  // the mean square of the differences, without what moves on its own

    const FloatImage& mBase;
    const Plane mOther;
    Field mField;
    std::vector<Sums> mCells;              // between the nodes
    std::vector<float> mColumnSums[SUMS];  // of the rows of cells in progress
    std::vector<float> mWarped;
    float mSpread = 0;  // of the last measurement
};

// The sums of least squares: the base's slopes with each other and with the differences that are left. Differences far
// above the others count little, since something else moved there.
void Search::addRow(int y) {
    const int width = mBase.width();
    warpRow(mOther, mField, y, 0, width, mWarped.data());
    const float *row = mBase.row(y), *other = mWarped.data();
    const float *above = mBase.row(std::max(y - 1, 0)), *below = mBase.row(std::min(y + 1, mBase.height() - 1));
    // At three times the usual difference a pixel counts half: with a spread of 4 the limit is 36,
    // so a difference of 6 weighs 0.5 and one of 18 weighs 0.1. The first measurement knows no
    // spread yet and weighs nearly all alike.
    const float limit = mSpread > 0 ? 9 * mSpread : 1e9f;
    float* sums[SUMS];
    for (int i = 0; i < SUMS; ++i) sums[i] = mColumnSums[i].data();
    // The outermost columns lack a neighbour for the slope and add nothing.
    for (int x = 1; x < width - 1; ++x) {
        const float slopeX = (row[x + 1] - row[x - 1]) * 0.5f, slopeY = (below[x] - above[x]) * 0.5f;
        const float difference = row[x] - other[x];
        const float weight = limit / (limit + difference * difference);
        const float weightedX = weight * slopeX, weightedY = weight * slopeY;
        sums[XX][x] += weightedX * slopeX;
        sums[XY][x] += weightedX * slopeY;
        sums[YY][x] += weightedY * slopeY;
        sums[XD][x] += weightedX * difference;
        sums[YD][x] += weightedY * difference;
        sums[DD][x] += weight * difference * difference;
        sums[WEIGHT][x] += weight;
    }
}

void Search::closeCells(int row) {
    const int columns = mField.columns() - 1;
    for (int column = 0; column < columns; ++column) {
        Sums& cell = mCells[static_cast<size_t>(row) * columns + column];
        // The last cell may reach past the picture: at width 100 and spacing 16 it sums only
        // columns 96 to 99.
        const int left = column * mField.spacing(), right = std::min(left + mField.spacing(), mBase.width());
        for (int i = 0; i < SUMS; ++i)
            cell[i] = std::accumulate(mColumnSums[i].begin() + left, mColumnSums[i].begin() + right, 0.f);
    }
    for (auto& column : mColumnSums) std::fill(column.begin(), column.end(), 0.f);
}

void Search::measure() {
    for (int y = 0; y < mBase.height(); ++y) {
        addRow(y);
        // The last row closes its cells even when they are not full; otherwise the bottom of the
        // picture would be lost.
        if ((y + 1) % mField.spacing() == 0 || y + 1 == mBase.height()) closeCells(y / mField.spacing());
    }
    float squares = 0, weight = 0;
    for (const Sums& cell : mCells) {
        squares += cell[DD];
        weight += cell[WEIGHT];
    }
    // The small addition keeps the spread above 0, on which both the limit in addRow and the
    // damping of the steps rely.
    mSpread = squares / std::max(weight, 1.f) + 0.01f;
}

// Six numbers describe the movement: for x and for y a shift and how it changes across the picture.
void Search::moveWhole() {
    measure();
    constexpr int N = 6;
    double equations[N][N + 1]{};
    const int columns = mField.columns() - 1, rows = mField.rows() - 1;
    const double middleX = columns / 2., middleY = rows / 2.;
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column) {
            const Sums& cell = mCells[static_cast<size_t>(row) * columns + column];
            // Places run from -1 to 1 across the grid. With 7 columns of cells the first cell's
            // middle is at -0.86, and the outer nodes below are at -1 and 1 on the same scale.
            const double place[3] = {1, (column + 0.5 - middleX) / middleX, (row + 0.5 - middleY) / middleY};
            for (int i = 0; i < 3; ++i) {
                for (int j = 0; j < 3; ++j) {
                    const double both = place[i] * place[j];
                    equations[i][j] += both * cell[XX];
                    equations[i][j + 3] += both * cell[XY];
                    equations[i + 3][j] += both * cell[XY];
                    equations[i + 3][j + 3] += both * cell[YY];
                }
                equations[i][N] += place[i] * cell[XD];
                equations[i + 3][N] += place[i] * cell[YD];
            }
        }
    }
    // Without detail nothing moves.
    const double steady = 1e-3 * (equations[0][0] + equations[3][3]) + mSpread;
    for (int i = 0; i < N; ++i) equations[i][i] += steady;
    solve(equations);

    for (int row = 0; row <= rows; ++row) {
        for (int column = 0; column <= columns; ++column) {
            const double x = (column - middleX) / middleX, y = (row - middleY) / middleY;
            Field::Shift& shift = mField.at(column, row);
            // Added, not subtracted: the difference is base minus warped picture, so the solution
            // is what the displacement still lacks.
            shift.x += equations[0][N] + equations[1][N] * x + equations[2][N] * y;
            shift.y += equations[3][N] + equations[4][N] * x + equations[5][N] * y;
        }
    }
}

void Search::moveNodes() {
    // Measured once for all nodes, so a node's step does not depend on those moved before it.
    measure();
    constexpr float kLongestStep = 1.5f;
    constexpr int kReach[] = {1, 3, 3, 1};  // how much the cells around a node count
    const int columns = mField.columns() - 1, rows = mField.rows() - 1;
    for (int row = 0; row <= rows; ++row) {
        for (int column = 0; column <= columns; ++column) {
            Sums sums{};
            for (int i = 0; i < 16; ++i) {
                // The node lies between cells column - 1 and column, so the four cells that touch
                // it count 9 each and the farthest corners 1. Cells outside the grid are left out.
                const int x = column - 2 + i % 4, y = row - 2 + i / 4;
                if (x < 0 || y < 0 || x >= columns || y >= rows) continue;
                const Sums& cell = mCells[static_cast<size_t>(y) * columns + x];
                for (int k = 0; k < SUMS; ++k) sums[k] += kReach[i % 4] * kReach[i / 4] * cell[k];
            }
            // The noise of the slopes must not move a place without detail.
            const float steady = sums[WEIGHT] * mSpread + 1e-3f;
            // With XX = 300, XD = 200, no XY and a steady of 100, the step is 200 / 400 = 0.5
            // instead of 0.67. It also keeps the determinant above 0.
            const float xx = sums[XX] + steady, yy = sums[YY] + steady;
            const float determinant = xx * yy - sums[XY] * sums[XY];
            const float x = (yy * sums[XD] - sums[XY] * sums[YD]) / determinant;
            const float y = (xx * sums[YD] - sums[XY] * sums[XD]) / determinant;
            Field::Shift& shift = mField.at(column, row);
            // Slopes describe the picture only nearby, so a longer step would be a guess; the next
            // steps and levels can go on from here.
            shift.x += std::clamp(x, -kLongestStep, kLongestStep);
            shift.y += std::clamp(y, -kLongestStep, kLongestStep);
        }
    }
}

// A field for a picture of this size that says the same as that of another size.
Field resampled(const Field& field, float factor, int width, int height, int spacing) {
    Field result(width, height, spacing, {});
    for (int row = 0; row < result.rows(); ++row) {
        for (int column = 0; column < result.columns(); ++column) {
            // With factor 2 the node at 32 asks the coarser field at 16, and a shift of 1.5 there
            // becomes 3.
            const Field::Shift shift = field.between(column * spacing / factor, row * spacing / factor);
            result.at(column, row) = {shift.x * factor, shift.y * factor};
        }
    }
    return result;
}

}  // namespace

Field align(const Pyramid& base, const Pyramid& other) {
    constexpr int kWholeSteps = 3, kNodeSteps = 2;
    constexpr int kLargestWhole = 800, kLeastForNodes = 200;  // pixels of the longer side
    const Field::Shift whole = searchWhole(base.levels.back(), other.levels.back());
    Field field;
    for (size_t level = base.levels.size(); level-- > 0;) {
        const FloatImage& picture = base.levels[level];
        const int width = picture.width(), height = picture.height(), side = std::max(width, height);
        const int spacing = side > kLargestWhole ? 32 : side > 100 ? 16 : 8;
        // Only the coarsest level starts from the whole displacement, as the field still has no
        // rows then.
        field = field.rows() ? resampled(field, 2, width, height, spacing) : Field(width, height, spacing, whole);
        Search search(picture, other.levels[level], std::move(field));
        // Small levels move as a whole, large ones by nodes, and those with a longer side of 201
        // to 800 do both, the whole first: at 128 only whole steps, at 512 both, at 1024 only
        // nodes.
        for (int i = 0; i < kWholeSteps && side <= kLargestWhole; ++i) search.moveWhole();
        for (int i = 0; i < kNodeSteps && side > kLeastForNodes; ++i) search.moveNodes();
        field = search.take();
    }
    // Back from the finest level kept to the pixels of the original picture, each halving counting
    // as a factor of 2.
    return field.scaled(static_cast<float>(1 << base.finest));
}

}  // namespace algos
