#pragma once

#include <pictral/PictralData.h>

namespace algos {

// Lays the elements of the record's watermark description over the first image, upright as the client will show it.
int draw(PictralData& record);

}  // namespace algos
