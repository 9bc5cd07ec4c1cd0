#pragma once

#include <pictral/Export.h>

#include <cstdint>
#include <string>

struct AHardwareBuffer;

namespace android {

// An output buffer of a preview pipeline, for its nodes to write into. The pipeline guards the flag.
class PICTRAL_API VYNAlgoNodeBuffer {
public:
    VYNAlgoNodeBuffer(uint32_t width, uint32_t height, uint32_t format, const std::string& name);
    ~VYNAlgoNodeBuffer();
    VYNAlgoNodeBuffer(const VYNAlgoNodeBuffer&) = delete;
    VYNAlgoNodeBuffer& operator=(const VYNAlgoNodeBuffer&) = delete;

    AHardwareBuffer* getBuffer() const { return m_buffer; }  // null when there was no memory
    bool isIdleState() const { return m_idle; }
    void setIdleState(bool idle) { m_idle = idle; }

private:
    AHardwareBuffer* m_buffer = nullptr;
    bool m_idle = false;
};

}  // namespace android
using android::VYNAlgoNodeBuffer;
