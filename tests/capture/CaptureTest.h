/*
 * Drives the process-wide capture manager with hand-built records. A test calls bind() first,
 * which creates the algorithm interface and passes it to the manager with the pool and the data
 * callback. After that, start(), frame() and end() each build a fresh record from the fixture's
 * fields and make one manager call with it. Changing those fields between calls plays a different
 * capture.
 */
#pragma once

// Captures as the capture manager's worker hands them over: a start, single frames, and the end.

#include "algo/AlgoTest.h"
#include "base/VYNErrorCode.h"

#include <pictral/VYNCaptureModeManager.h>

#include <memory>
#include <string>
#include <vector>

inline const KV kCancel = {{"need_clear_pipeline", "1"}};

class CaptureTest : public AlgoTest {
protected:
    ~CaptureTest() override {
        // The manager is a singleton that outlives the test, while the pool is destroyed right
        // after this body. It has to let go here, before the buffers are counted.
        manager.uninit();
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }

    void bind() {
        makeInterface();
        manager.init(testalgos::library(), &pool, algos.get(), onData);
    }

    // A command of the capture that identity, sequence, mode and list describe.
    std::unique_ptr<PictralData> command(const KV& params = {}) {
        auto record = capture(list, params);
        record->pParamsHolder->set("is_vyn_parallel_mode", "1");
        for (const auto& [key, value] : always) record->pParamsHolder->set(key, value);
        record->identity = identity;
        record->captureSequenceId = sequence;
        record->capMode = mode;
        record->pAlgoInterface = algos.get();
        return record;
    }
    void start(int frames, const KV& params = {}) {
        const auto record = command(params);
        record->frameNum = frames;
        manager.startCapture(record.get());
    }
    void frame(int64_t frameId, int role = 0, const KV& params = {}) {
        const auto record = command(params);
        VYNBufferInfo& slot = addFrame(*record, frameId, role);
        slot.dataType = DATA_TYPE_YUV;
        slot.evType = EV_TYPE_EV0;
        // A companion frame carries its data in the other pointer, so what addFrame() left in
        // imageBuffer moves to tdataBuffer.
        if (isCompanionRole(role)) std::swap(slot.imageBuffer, slot.tdataBuffer);
        EXPECT_TRUE(manager.addFrameBuff(record.get()));
    }
    bool end(const KV& params = {}) {
        const auto record = command(params);
        return manager.endCapture(record.get());
    }
    void cancel() { EXPECT_TRUE(end(kCancel)); }

    // "type:value" for each error that the next result would carry.
    static std::string errors() {
        KV codes;
        bool trigger = false;
        VYNErrorCode::getErrorCodeList(codes, trigger);
        return VYNParamsHolder::get(codes, "capture_error_code");
    }

    VYNThreadPool pool{4, "CapThread_"};
    VYNCaptureModeManager& manager = *VYNCaptureModeManager::getInstance();
    std::vector<AlgoType> list = {ALGO_TYPE_MFLL, ALGO_TYPE_AI_DEBLUR};
    KV always;
    int64_t identity = 70;
    uint64_t sequence = 1;
    VYNCapMode mode = CAP_MODE_COMMON;
};
