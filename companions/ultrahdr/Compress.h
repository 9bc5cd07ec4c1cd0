#pragma once

#include <pictral/companion/quilluhdr.h>

namespace uhdr {

// Into a new block with `spare` bytes behind the stream; false when the image can't be encoded.
bool compressNv21(const UhdrImage& image, int quality, int spare, UhdrCompressedImage& out);
bool compressRgb(const UhdrImage& image, int quality, UhdrCompressedImage& out);  // a gray JPEG for gray pixels

}  // namespace uhdr
