#pragma once

// What the camera's sensor sees before anybody makes a picture of it.

#include "Picture.h"

// One of ten bits, with a red, a green or a blue filter over each pixel.
constexpr int kSensorBlack = 64, kSensorWhite = 1023;
constexpr int kSensorNeutral[] = {9, 18, 10};  // how strongly white light comes through the filters

// The samples as the camera delivers them; the caller has the buffer's one reference. Null without memory.
AHardwareBuffer* exposeSensor(const Picture& picture, bool isInDisplayP3);
