#pragma once

#include <pictral/PictralData.h>

namespace algos {

// Makes a picture of a frame when that is a raw one, and leaves others alone. The first raw image goes to the record
// when the client wants it as a file.
int develop(PictralData& record, int frame);

}  // namespace algos
