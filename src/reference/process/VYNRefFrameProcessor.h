#pragma once

#include <pictral/PictralData.h>
#include <pictral/VYNCmdThread.h>

#include <vector>

namespace android {

class AlgoInterface;

// Makes the quick result of a capture from its reference frame, on threads of its own.
class VYNRefFrameProcessor {
public:
    explicit VYNRefFrameProcessor(AlgoInterface* algoInterface);
    ~VYNRefFrameProcessor();

    void init(PictralData* data, VYNCmdType type, bool flag);
    void uninit();
    void preCallback(PictralData* data);
    // Takes over the buffers and metadata copies of the lists.
    void process(PictralData* data, std::vector<VYNBufferInfo>& buffers, std::vector<void*>& logicMetadata,
                 std::vector<void*>& physicMetadata, rect_info_t* crop);
    void setExtenderFileToQuickJpeg(callback_data_t* result, PictralData* data);

private:
    AlgoInterface* mAlgoInterface;
};

}  // namespace android
using android::VYNRefFrameProcessor;
