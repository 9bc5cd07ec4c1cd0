#pragma once

#include <pictral/Export.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

struct VYNAlgoErrorImage {
    int32_t frameIndex = 0;
    const void* buffer = nullptr;  // not owned: valid until the record has been dumped
    int32_t format = 0, size = 0, width = 0, height = 0;
    std::string name;
};

// What an algorithm says of its failure. The texts of its codes come with it: "[code:text]", one after another.
class PICTRAL_API VYNAlgoError {
public:
    void setAlgoError(std::string algo, std::string function, int32_t code, std::string table);  // and logs it
    std::string getError2String(std::string table, int32_t code);
    void setImage(int32_t frameIndex, const void* buffer, int32_t format, int32_t width, int32_t height,
                  std::string name);
    void setImage(int32_t frameIndex, const VynBufferPlanes* planes, std::string name);

    std::string algoName, funcName, detailText, errorTable;
    int32_t errorCode = 0;
    std::vector<VYNAlgoErrorImage> images;
};

}  // namespace android
using android::VYNAlgoError;
using android::VYNAlgoErrorImage;
