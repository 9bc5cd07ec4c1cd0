#pragma once

#include <pictral/Export.h>

// BINC, the lossless compressor of the debug data that pictures carry. Both calls may run on any number of threads at
// once. A source file cannot include this header and zlib's, which has a function of the same name.
extern "C" {

// *outLength holds the room of out and receives the compressed length. 0; -1 for an empty input, a missing address or
// too little room, when out holds nothing of use; -2 without memory.
PICTRAL_API int compress(const unsigned char* in, int inLength, unsigned char* out, int* outLength);

// *outLength holds the room of out and receives the length produced. Without out it receives the length that the
// stream promises, and the result is -1. Otherwise 0, -2 without memory, or another negative value for a damaged
// stream or too little room. A stream that ends in a repetition is cut to the room with result 0, so compare lengths.
PICTRAL_API int decompress(const void* in, int inLength, unsigned char* out, int* outLength);
}
