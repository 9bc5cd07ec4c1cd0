#pragma once

// The entry of libquilldng.so, which writes compressed DNG files.

#include <pictral/Export.h>
#include <pictral/PictralData.h>

// Writes the record's raw image into the descriptor and closes it. Where the file stays empty, an uncompressed one is
// written. codecBuffer is the hardware buffer with the encoded picture, of the record's codecSize bytes, or null.
PICTRAL_COMPANION_API void DngSdkWrapperEncode(const int& fd, const android::PictralData* record, void* codecBuffer);
