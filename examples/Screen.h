#pragma once

// What a phone has beside the library: a screen with a window for the preview, and its maker's metadata tags.

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <vector>

class Screen {
public:
    Screen();
    ~Screen();
    Screen(const Screen&) = delete;
    Screen& operator=(const Screen&) = delete;

    ANativeWindow* window() const { return mWindow; }
    int refresh();  // shows what has come; gives how many pictures that were
    // The picture on the screen as a JPEG; empty when there was none yet.
    std::vector<uint8_t> photograph() const;

private:
    ANativeWindow* const mWindow;
    AHardwareBuffer* mShown = nullptr;  // the window's, until the next one comes
};

// Names and numbers of the tags that cameras and library exchange.
KV makersTags();
