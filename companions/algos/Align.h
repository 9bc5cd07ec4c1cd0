#pragma once

#include "algos/Plane.h"

#include <vector>

namespace algos {

// Where the pixels of a picture are found in another one: displacements at the nodes of a grid, linear between them.
class Field {
public:
    struct Shift {
        float x = 0, y = 0;
    };

    Field() = default;
    Field(int width, int height, int spacing, Shift everywhere);

    int columns() const { return mColumns; }
    int rows() const { return mRows; }
    int spacing() const { return mSpacing; }
    Shift& at(int column, int row) { return mShifts[static_cast<size_t>(row) * mColumns + column]; }
    const Shift& at(int column, int row) const { return mShifts[static_cast<size_t>(row) * mColumns + column]; }
    Shift between(float x, float y) const;  // at a place of the picture

    // The same field for a picture with `factor` times the pixels in each direction, nodes and all.
    Field scaled(float factor) const;

private:
    int mSpacing = 1, mColumns = 0, mRows = 0;
    std::vector<Shift> mShifts;
};

// What `from` shows where the other picture has the pixels x to x + count of row y.
void warpRow(const Plane& from, const Field& field, int y, int x, int count, float* out);

// A picture in halves of its size, down to a few dozen pixels, as the search needs it.
class Pyramid {
public:
    // Without what changes slowly across a level, pictures of different exposure can be compared.
    explicit Pyramid(const Plane& picture, bool onlyDetail = false);
    std::vector<FloatImage> levels;  // the finest first
    int finest;                      // its size is the picture's divided by 2 to the power of this
};

// The field from the base to another frame of the same size: found by a search from coarse to fine, to a fraction of a
// pixel. Places without detail follow the movement of the whole.
Field align(const Pyramid& base, const Pyramid& other);

}  // namespace algos
