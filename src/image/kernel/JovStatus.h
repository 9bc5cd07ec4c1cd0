#pragma once

namespace jov {

// What the checked entries of the image kernels return. Nothing is written unless it is Ok.
enum Status : int { Ok = 0, InvalidArgument = 0x301, Unsupported = 0x600 };

}  // namespace jov
