#pragma once

// Captures that the library has written to a folder of the phone with all that they consumed, so that developers can
// take them again.

#include "Burst.h"

#include <string>

std::string caseFolder(const std::string& name);
// Before a capture is recorded, and after it: whether its frames have all arrived there.
void forgetCase(const std::string& name);
bool isWholeCase(const std::string& name, int frameCount);
// What a request says when it has to do with a case; nothing for an empty name.
KV recordingParams(const std::string& name);
KV replayParams(const std::string& name);
// Frames like the recorded ones, but black: the library puts the recorded images into their place.
bool forEachBlankFrame(const std::string& name, const Shot& shot, const Burst::FrameFunc& take);
