#pragma once

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <mutex>
#include <vector>

namespace android::pipeline {

class AlgoUnit;

struct PipDataFrame {
    DataType dataType;
    EVType evType;
    int32_t frameKind;  // 1 an algorithm's result, 2 a base frame
};

// The frames that an algorithm unit waits for, and its output port. Companions set the flags directly; readers who need
// a consistent view of frames hold the mutex, the operations take no lock.
class PICTRAL_API DataTypeContainer {
public:
    class PICTRAL_API DataPort {
    public:
        DataPort() = default;
        ~DataPort() {
            portNum = 0;
            portType = DATA_TYPE_INVAILD;
        }
        void setPortInfo(int num, DataType type) {
            portNum = num;
            portType = type;
        }
        void setDataType(DataType type) { portType = type; }
        int getPortNum() const { return portNum; }
        DataType getPortType() const { return portType; }

        int32_t portNum = 0;
        DataType portType = DATA_TYPE_IGNORE;
    };

    DataType getDataType() const { return dataType; }
    void setDataType(DataType type);
    int getPortNum() const { return port.getPortNum(); }
    DataType getPortType() const { return port.getPortType(); }
    void setPortInfo(int num, DataType type) { port.setPortInfo(num, type); }
    void setPortInfo(int num) { port.setPortInfo(num, dataType); }
    void initializeDependency(int n, DataType type);
    bool statisfierDataDependency(PipDataFrame& frame);  // true when no frame is awaited any more
    bool statisfierDataDependency(PipDataFrame&& frame) { return statisfierDataDependency(frame); }
    void statisfierRelateDataDependency(AlgoUnit*, PipDataFrame&&) {}
    bool baseFrameCheck() const;
    bool algoResultFrameCheck() const;

    int32_t dataNum = 0;
    std::vector<PipDataFrame> frames;
    bool hasDataDependency = false;
    bool isFrameConsumer = false;
    bool isBufferClasp = false;
    DataType dataType = DATA_TYPE_IGNORE;
    std::mutex mutex;
    DataPort port;
};

}  // namespace android::pipeline
