#pragma once

// Watermark elements name up to three blocks of memory each.

#include <pictral/PictralData.h>

#include <cstdint>

namespace android {

// A client's block may be shorter than its numbers say: the rest of the copy is zeros. Null for null and no size.
void* copyTracedBlock(const void* source, int64_t size);
void copySloganComponent(const slogan_info_t& src, slogan_info_t& dst);  // copies of all three blocks
// Replaces those that are shorter than the size of their element says: algorithms read what it says.
void completeSloganBlocks(slogan_info_v& watermark);
void releaseSloganBlocks(slogan_info_v& watermark);  // frees them and empties the description

}  // namespace android
using android::completeSloganBlocks;
using android::copySloganComponent;
using android::copyTracedBlock;
using android::releaseSloganBlocks;
