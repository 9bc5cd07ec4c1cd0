#pragma once

// Entry of libquillpng.so.

#include <pictral/Export.h>
#include <pictral/VYNFormatConverter.h>

// Writes RGBA pixels as a PNG into *out, without their alpha or as grey values for the other colour types. stride in
// bytes; option is the compression level from 0 to 9, any other number 6. 0 on success; *out changes only then.
PICTRAL_COMPANION_API int rgba2png(const void* rgba, int width, int height, int stride, int option,
                                   android::ColorType colorType, android::VYNBuffer* out);
