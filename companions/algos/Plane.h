#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace algos {

// The samples of one kind in an image: luma, one of the two chroma channels, or a working image. A view.
struct Plane {
    enum Kind : uint8_t { BYTES, WORDS, FLOATS };

    uint8_t* data = nullptr;
    int width = 0, height = 0;
    ptrdiff_t stride = 0;  // bytes
    int step = 1;          // samples from one to the next: 2 where two channels alternate
    Kind kind = BYTES;

    float top() const { return kind == BYTES ? 255.f : 1023.f; }  // the largest sample
    template <class T>
    T* row(int y) const {
        return reinterpret_cast<T*>(data + y * stride);
    }
};

// Luma, and unless the picture is grey two chroma channels of half its size: red and blue.
struct Picture {
    Plane planes[3];
    int count = 0;
};

// Rows as floats; outside the image its edge repeats. Storing rounds and limits to what a sample holds.
void loadRow(const Plane& plane, int y, int x, int count, float* out);
void storeRow(const Plane& plane, int y, const float* in);

// A working image that owns its samples.
class FloatImage {
public:
    FloatImage() = default;
    FloatImage(int width, int height, float value = 0)
        : mSamples(static_cast<size_t>(width) * height, value), mWidth(width), mHeight(height) {}
    explicit FloatImage(const Plane& source, int margin = 0);  // with the edge repeated all around

    int width() const { return mWidth; }
    int height() const { return mHeight; }
    float* row(int y) { return mSamples.data() + static_cast<size_t>(y) * mWidth; }
    const float* row(int y) const { return mSamples.data() + static_cast<size_t>(y) * mWidth; }
    Plane plane() const;

private:
    std::vector<float> mSamples;
    int mWidth = 0, mHeight = 0;
};

// Half the size; each pixel is a smooth mean around its four. The first makes some rows of it.
void halve(const Plane& image, FloatImage& half, int begin, int end);
FloatImage halved(const Plane& image);
// A row of the picture twice as large, as smooth as the small one; mixed is room to work in.
void doubleRow(const FloatImage& half, int y, int width, std::vector<float>& mixed, float* out);

// Calls work(begin, end) for all parts of `count` things, `atOnce` at a time, on every core. It returns false, with
// parts left out, as soon as `stop` says so; stop is asked before each part, by any of the threads.
using Stop = std::function<bool()>;
inline const Stop kToTheEnd = [] { return false; };
bool inParts(int count, int atOnce, const Stop& stop, const std::function<void(int begin, int end)>& work);

}  // namespace algos
