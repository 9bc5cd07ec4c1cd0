#pragma once

#include <pictral/PictralApi.h>

#include <memory>

namespace standin {
class OfflineCamera;
}

// The phone's camera hardware, where the user wants the phone to have it. The library finds it by itself.
class Hardware {
public:
    explicit Hardware(bool isWanted);
    ~Hardware();

    KV vendorTags() const;  // the names and numbers of what the camera tells, for camVynInit
    void report() const;    // who encoded the picture

private:
    std::unique_ptr<standin::OfflineCamera> mCamera;
};
