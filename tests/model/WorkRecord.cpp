// The work record of a capture: who owns its buffers and blocks, what copies share, and where arriving frames go.

#include "base/VYNMemMonitor.h"

#include <pictral/FrameKeepers.h>
#include <pictral/VYNCmdThread.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <thread>

namespace {

// Records are stocked with buffers, metadata and blocks, then copied, cloned or handed on, and the
// fixture counts what is left once they are gone. A plain copy borrows from its source until
// cloneInputs makes it an owner of input buffers. FrameSlots passes records of one frame each
// through VYNCapBufferMgr into one capture, and VYNParalParamMgr lends one clone to several
// threads. The last cases follow requests to a client and a record that a stopped command thread
// refuses.
AHardwareBuffer* newBuffer(uint32_t bytes = 100) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(bytes, 1, 33, &buffer, 0x20003, "test", 1), 0);
    return buffer;
}

// The block is zeroed so that a struct placed in it starts with null pointers, and a release finds
// nothing in members that a case left alone.
template <class T = void>
T* newBlock(size_t size = 64) {
    return static_cast<T*>(memset(VYN_MALLOC(size), 0, size));
}

// The record gets the result of copyMetadata, not the block from allocate_camera_metadata, which
// the unique_ptr frees on return.
camera_metadata* newMetadata() {
    const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> block(allocate_camera_metadata(1, 8),
                                                                                  free_camera_metadata);
    return VYNMetadata::copyMetadata(block.get());
}

// Blocks travel through text parameters as the decimal form of their address, so whoever frees one
// has to turn the number back into a pointer.
std::string addressOf(const void* block) { return std::to_string(reinterpret_cast<int64_t>(block)); }

std::unique_ptr<PictralData> newRecord() {
    auto record = std::make_unique<PictralData>();
    record->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    return record;
}

// The role decides which pointer of the slot gets the buffer: 4, 6 and 7 fill tdataBuffer, 17
// fills subImageBuffer, any other role imageBuffer. Both metadata blocks are filled whatever the
// role, so a slot that only waits for its image has them too.
void fillSlot(PictralData& record, int i, int role = 0, int64_t frameId = 0) {
    VYNBufferInfo& slot = record.vynInputBuff[i];
    slot.role = role;
    slot.frameId = frameId;
    if (role == 4 || role == 6 || role == 7)
        slot.tdataBuffer = newBuffer();
    else if (role == 17)
        slot.subImageBuffer = newBuffer();
    else
        slot.imageBuffer = newBuffer();
    record.logicMetadata[i] = newMetadata();
    record.physicMetadata[i] = newMetadata();
}

// Every case ends without a buffer or a traced byte left.
class WorkRecord : public testing::Test {
protected:
    // A base constructor runs before the members of a derived fixture, so this is set before
    // FrameSlots makes its record. In the same way the destructor below counts only after that
    // record is gone.
    WorkRecord() { VYNMemTrace::s_dumpEnable = true; }
    ~WorkRecord() override {
        EXPECT_EQ(standin::liveBuffers(), 0u);
        EXPECT_EQ(VYNMemTrace::getTotalRefSize(), 0u);
        EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);
    }
};

void fillGainmap(UltraHDRGainmap& gainmap) {
    gainmap.image = VYN_NEW(buffer_info_t);
    // This one comes from plain malloc while its neighbours come from VYN_MALLOC, so the traced
    // byte count would not show its loss.
    gainmap.image->data = malloc(10);
    gainmap.pEncodedBuffer = VYN_NEW(VYNData);
    gainmap.pEncodedBuffer->pData = newBlock<uint8_t>();
    gainmap.metadata = newBlock<GainmapMetadata>(sizeof(GainmapMetadata));
}

// allocSideRecords has to come first, because the lines after it write through pLocalHDRInfo,
// pRearDepth, pFrontDepth and pSrcUltraHDRInfo. The group info and pUltraHDRInfo are made by hand.
void fillSideData(PictralData& record) {
    record.allocSideRecords();
    record.pLocalHDRInfo->gainMapBuffer = newBuffer();
    record.pLocalHDRInfo->linearMaskEncodingBuffer = VYN_NEW(VYNBuffer);
    record.pRearDepth->spotlight = newBlock();
    record.pFrontDepth->negEvImage = {newBlock(), 64};
    record.groupInfo = VYN_NEW(GroupPhotoInfo);
    record.pSrcUltraHDRInfo->jpegrData = {newBlock<uint8_t>(), 64};
    record.pUltraHDRInfo = VYN_NEW(UltraHDRInfo);
    record.pUltraHDRInfo->p010Image = newBuffer();
    record.pUltraHDRInfo->pGainmap = VYN_NEW(UltraHDRGainmap);
    fillGainmap(*record.pUltraHDRInfo->pGainmap);
    record.pUltraHDRInfo->hdrTransformData = newBlock<HdrTransformData>(sizeof(HdrTransformData));
    record.watermarkCaptureImage.image = newBuffer();
    record.watermarkCaptureImage.encoded.pData = newBlock<uint8_t>();
    // These members are all void pointers, so one loop over their addresses can fill them.
    // groupPhotoData is a byte pointer and is filled apart.
    for (void** block :
         {&record.filterData, &record.watermarkImage, &record.meshCoord, &record.groupPhotoDevInfo,
          &record.faceRestoreResult, &record.basicToneInfo, &record.vignetteTable, &record.toneLimitTable})
        *block = newBlock();
    record.groupPhotoData = newBlock<uint8_t>();
    for (int i = 0; i < 5; ++i) {  // the list moves its elements as it grows
        // The reference is good for this round only, since the next element may move the list. A
        // moved element must leave its old place without ownership, or its buffer and blocks would
        // be released twice.
        auto& element = record.watermarkOverlayElements.emplace_back();
        element.image = newBuffer();
        element.encoded.pData = newBlock<uint8_t>();
        fillGainmap(element.gainmap);
    }
}

TEST_F(WorkRecord, GivesBackAllThatItOwns) {
    const auto record = newRecord();
    // 23 is the last slot there is, and a frame count of 1 would cover slot 0 alone.
    for (const int slot : {0, 1, 23}) fillSlot(*record, slot);
    record->frameNum = 1;  // slots beyond the count are released too
    record->vynInputBuff[1].subImageBuffer = newBuffer();
    record->vynInputBuff[1].nativeBlock = newBlock();
    // These buffers and metadata stand in no slot, so the list itself owns them. A record whose
    // need_call_add_frame is false treats its list differently, as a later case shows.
    record->preSentFrames.push_back({newBuffer(), newMetadata(), newMetadata()});

    auto& element = record->sloganInfo.sloganInfos.emplace_back();
    element.sloganAddr = newBlock();
    // Nothing but the text under these keys leads to the blocks. A release that passed over one of
    // the keys would leave traced bytes behind.
    element.reserveValue = {{"waterwarkbmpobj", addressOf(newBlock())}, {"watermark_elements", addressOf(newBlock())}};
    record->sloganInfo.reserveValue = {{"watermark.filter.addr", addressOf(newBlock())}};
    record->depthMap.depthBuffer = newBlock<uint8_t>();

    record->rawImage = VYN_NEW(RawImage);
    record->rawImage->buffer = newBuffer();
    record->superTextImage = newBuffer();
    record->statsDebugData.data = newBlock<uint8_t>();
    fillSideData(*record);

    // Two blocks hang on one parameter: the struct named by the text, and the data it points to,
    // which has to be freed before the struct is.
    auto* awb = newBlock<LocalAwbDebugData>(sizeof(LocalAwbDebugData));
    awb->data = newBlock<uint8_t>();
    record->pParamsHolder->set("local_awb_debuginfo", addressOf(awb));
    record->pParamsHolder->set("thdr_grf_info", addressOf(newBlock()));
    record->pParamsHolder->set("aicutparambmpobj", addressOf(newBlock()));
    // Declared last, the copy is destroyed first. Had it freed anything, the record would free the
    // same block again right after.
    const PictralData copy(record.get());  // names the same blocks and frees none
}

TEST_F(WorkRecord, UnlocksItsRawImage) {
    AHardwareBuffer* buffer = newBuffer();
    // The second reference keeps the buffer alive after the record has gone, so that its state can
    // still be read.
    VYN_BUFFER_ACQUIRE(buffer);
    {
        const auto record = newRecord();
        record->rawImage = VYN_NEW(RawImage);
        record->rawImage->buffer = buffer;
        VynBufferPlanes planes;
        ASSERT_EQ(camVynBufferLockPlanes(buffer, &planes, kLockRead, -1), 0);
        // The lock was taken outside the record, which learns of it through the data pointer alone
        // and has to end it in its destructor.
        record->rawImage->data = planes.planes[0].data;
    }
    EXPECT_EQ(standin::stateOf(buffer).locks, 0);
    // Creation gave one reference and the acquire another. The record gave back one, so one is
    // left for the release below.
    EXPECT_EQ(standin::stateOf(buffer).references, 1);
    VYN_BUFFER_RELEASE(buffer);
}

TEST_F(WorkRecord, SlotsOfABorrowingRecordStayWithTheirOwner) {
    const auto record = newRecord();
    fillSlot(*record, 0);
    AHardwareBuffer* image = record->vynInputBuff[0].imageBuffer;
    {
        PictralData copy(record.get());
        EXPECT_EQ(copy.vynInputBuff[0].imageBuffer, image);
        EXPECT_EQ(copy.inputOwner, OWNS_NOTHING);
        // In a borrowing copy this only clears the copy's pointers. The image keeps its single
        // reference, and the owner's slot still names it.
        copy.releaseInputBuffer(0);
        EXPECT_EQ(copy.vynInputBuff[0].imageBuffer, nullptr);
        EXPECT_EQ(copy.logicMetadata[0], nullptr);
    }
    EXPECT_EQ(standin::stateOf(image).references, 1);
    // Valid slots run from 0 to 23. An index on either side of them must be ignored, however far
    // out it lies.
    for (const int outside : {-1, 24, 1 << 30}) record->releaseInputBuffer(outside);

    // Frames sent ahead are the slots' own when frames do not come one by one.
    record->preSentFrames.push_back({image, record->logicMetadata[0], nullptr});
    // Without this the record would release the list's entry as well as slot 0, and so give back
    // the same image and metadata twice.
    record->pParamsHolder->set("need_call_add_frame", false);
}

TEST_F(WorkRecord, CopiesTakeWhatACaptureStartsWith) {
    const auto record = newRecord();
    fillSlot(*record, 0);
    // The source gets telling values in fields of both kinds, those a copy takes and those it must
    // start without. A field that changes sides in the copy constructor shows in the checks below.
    record->identity = 77;
    record->captureSequenceId = 5;
    record->frameNum = 3;
    record->capModeDeinitDone = true;
    record->hdrDecisionIndex = 2;
    record->mfnrFrameNum = 4;
    record->totalTimeEstimate = 6;
    record->algoFlag = {AlgoType(8)};
    record->algoErrors = {{"a", "1"}};
    record->stepTimes = {{"step", 1, 2}};
    record->appInputImages.resize(2);
    record->appInputImagesClosed.resize(1);
    record->heldImageHashes = {9};
    record->bufferDescs.resize(3);
    record->previewResult.asd.asdText = "scene";
    record->cropRect.right = 100;
    record->cropRect.extraParams = {{"b", "2"}};
    record->upscaleRect.bottom = 200;
    record->sloganInfo.makeupWidth = 5;
    record->depthMap.depthWidth = 5;
    record->codecSize = 5;
    record->outputCount = 5;
    record->finalOutWidth = 5;
    record->allocSideRecords();
    VYNVendorTagMap tags;
    // The tag map is a local of this case and is destroyed before the record, so neither record
    // may free it or touch it in its destructor. The copy takes just the address.
    record->pVendorTAG = record->pVendorTAGExt = &tags;
    record->pParamsHolder->set("key", "text");

    const PictralData copy(record.get());
    // The copy has a parameter holder of its own, filled when it was made. A later change in the
    // source does not reach it.
    record->pParamsHolder->set("key", "changed");
    EXPECT_EQ(copy.param("key"), "text");
    EXPECT_EQ(copy.param("absent", 3), 3);
    EXPECT_FALSE(copy.pParamsHolder->ownsBlocks);
    // Some checks fold several fields into one sum: 77 + 5 = 82 here, then 2 + 4 + 6 = 12, and 2 +
    // 1 + 3 = 6 for the list sizes.
    EXPECT_EQ(copy.identity + copy.captureSequenceId, 82u);
    EXPECT_EQ(copy.frameNum, 3);
    EXPECT_EQ(copy.hdrDecisionIndex + copy.mfnrFrameNum + copy.totalTimeEstimate, 12u);
    EXPECT_EQ(copy.algoFlag, record->algoFlag);
    EXPECT_EQ(copy.algoErrors.size() + copy.stepTimes.size(), 2u);
    EXPECT_EQ(copy.appInputImages.size() + copy.appInputImagesClosed.size() + copy.bufferDescs.size(), 6u);
    EXPECT_EQ(copy.previewResult.asd.asdText, "scene");
    EXPECT_EQ(copy.cropRect.right + copy.upscaleRect.bottom, 300);
    EXPECT_EQ(copy.cropRect.extraParams.size(), 1u);
    EXPECT_EQ(copy.pVendorTAG, &tags);
    EXPECT_EQ(copy.pVendorTAGExt, &tags);

    // From here on stands what a copy must not inherit: progress already made, results of the
    // source and its side records. The source holds 5 in each field of the sum below, so one that
    // slipped through would make it differ from zero.
    EXPECT_TRUE(copy.heldImageHashes.empty());
    EXPECT_FALSE(copy.capModeDeinitDone);
    EXPECT_EQ(copy.sloganInfo.makeupWidth + copy.depthMap.depthWidth + copy.codecSize + copy.outputCount, 0u);
    EXPECT_EQ(copy.finalOutWidth, 0u);
    EXPECT_EQ(copy.sideData, nullptr);
    EXPECT_EQ(copy.pLocalHDRInfo, nullptr);

    // A null source is allowed. Such a record has no parameters to look in, so param must answer
    // with the given default.
    const PictralData empty(nullptr);
    EXPECT_EQ(empty.param("need_call_add_frame", true), true);
}

TEST_F(WorkRecord, ClonedInputsAreItsOwn) {
    const auto record = newRecord();
    for (const int slot : {0, 1}) fillSlot(*record, slot);
    record->vynInputBuff[1].nativeBlock = newBlock();
    *PlaneLock(record->vynInputBuff[1].imageBuffer, kLockReadWrite).planes.planes[0].data = 42;

    PictralData copy(record.get());
    // Cloning replaces each borrowed buffer and metadata block by a duplicate and makes the copy
    // their owner. The native block is not duplicated; its pointer is cleared, because the source
    // will free that block.
    ASSERT_TRUE(copy.cloneInputs());
    EXPECT_EQ(copy.inputOwner, OWNS_ALL);
    EXPECT_EQ(copy.vynInputBuff[1].nativeBlock, nullptr);
    EXPECT_NE(copy.logicMetadata[1], record->logicMetadata[1]);
    // The source's slot is released before the pixel is read, so the 42 must stand in the clone's
    // own memory.
    record->releaseInputBuffer(1);
    EXPECT_EQ(*PlaneLock(copy.vynInputBuff[1].imageBuffer, kLockRead).planes.planes[0].data, 42);

    // Here the copy already owns what it clones, so the former buffers must go once they are
    // duplicated, or the fixture would find them alive.
    ASSERT_TRUE(copy.cloneInputs()) << "of what it owns itself";
    // A clone that fails halfway must not lose track of buffers. Whatever the copy holds
    // afterwards still has to be released with it.
    standin::failAllocations(1, 1);
    EXPECT_FALSE(copy.cloneInputs());
}

// ---- where frames go

class FrameSlots : public WorkRecord {
protected:
    // A frame arrives as a record with one filled slot. If the keeper takes it, the capture owns
    // the buffers and the frame must forget them, or both would release them. If the keeper
    // answers null, the frame stays the owner and releases them on return.
    VYNBufferInfo* add(int role, int64_t frameId, int masterRole = 0) {
        const auto frame = newRecord();
        frame->pParamsHolder->set("master_role", masterRole);
        fillSlot(*frame, 0, role, frameId);
        VYNBufferInfo* slot = keeper.addBuffer(copy.get(), frame.get(), 0);
        if (slot) frame->clearInputs();
        return slot;
    }
    int indexOf(const VYNBufferInfo* slot) const { return slot ? int(slot - copy->vynInputBuff) : -1; }

    std::unique_ptr<PictralData> copy = newRecord();
    VYNCapBufferMgr keeper;
};

TEST_F(FrameSlots, MasterFramesStandBeforeTheOthers) {
    copy->frameNum = 6;
    // For six frames the masters, role 0, take places 0 to 2 and the others, role 2, take 3 to 5.
    // The first arrival has role 2 and goes to 3 although no master has come yet.
    const struct { int role, index; } arrivals[] = {{2, 3}, {0, 0}, {0, 1}, {2, 4}, {2, 5}, {0, 2}};
    int64_t frameId = 0;
    // Each slot is emptied before the next arrival, so the keeper cannot tell a free place by its
    // null buffers and has to keep its own count.
    for (const auto& each : arrivals) {
        EXPECT_EQ(indexOf(add(each.role, ++frameId)), each.index);
        copy->releaseInputBuffer(each.index);  // a pipeline may be done with it before the next one comes
    }
    EXPECT_EQ(keeper.getBufferNum(CAMERA_TYPE_MASTER), 3);
    EXPECT_EQ(keeper.getBufferNum(CAMERA_TYPE_SLAVE), 3);
    EXPECT_EQ(keeper.getBufferNum(CAMERA_TYPE_BOTH), 6);
    keeper.reset();
    EXPECT_EQ(keeper.getBufferNum(CAMERA_TYPE_BOTH), 0);
    // After the reset the places are given out anew, so a master frame starts at 0 again.
    EXPECT_EQ(indexOf(add(0, 7)), 0);
}

TEST_F(FrameSlots, TuningDataAndDepthJoinTheirImageInAnyOrder) {
    copy->frameNum = 4;
    // The frame id ties the parts together: roles 4 and 17 with id 1 go into the slot that role 0
    // opened with id 1.
    VYNBufferInfo* first = add(0, 1);
    EXPECT_EQ(add(4, 1), first);
    EXPECT_EQ(add(17, 1), first);
    EXPECT_TRUE(first->imageBuffer && first->tdataBuffer && first->subImageBuffer);

    // With no image to join, the depth of frame 2 opens a slot, and the tuning data open another.
    // When the image comes it settles in the depth's slot, takes on the role 0 and draws the
    // tuning data over from theirs.
    VYNBufferInfo* waiting = add(17, 2);
    EXPECT_NE(add(4, 2), waiting);
    VYNBufferInfo* second = add(0, 2);
    EXPECT_EQ(second, waiting);
    EXPECT_TRUE(second->imageBuffer && second->tdataBuffer && second->subImageBuffer);
    EXPECT_EQ(second->role, 0);
    EXPECT_NE(copy->logicMetadata[indexOf(second)], nullptr);

    // The id is that of the first image, but role 2 is another camera and gets its own slot, which
    // role 6 then joins.
    VYNBufferInfo* slave = add(2, 1);
    EXPECT_EQ(add(6, 1), slave);
    // Two main frames and one slave frame remain. The slot in which the tuning data waited no
    // longer counts.
    EXPECT_EQ(keeper.getBufferNum(CAMERA_TYPE_BOTH), 3);
}

TEST_F(FrameSlots, TuningDataAheadOfItsCameraLeavesTheMainImageAlone) {
    copy->frameNum = 2;
    VYNBufferInfo* main = add(0, 1);
    // Role 6 belongs to role 2, which has not arrived. The equal frame id must not be enough to
    // put these data into the main image's slot, or role 4 would find its place taken.
    VYNBufferInfo* waiting = add(6, 1);
    EXPECT_NE(waiting, main);
    EXPECT_EQ(add(2, 1), waiting);
    EXPECT_EQ(add(4, 1), main);
    EXPECT_TRUE(main->tdataBuffer && waiting->tdataBuffer && waiting->imageBuffer);
}

TEST_F(FrameSlots, ASingleCameraMayUseAnyTuningRole) {
    copy->frameNum = 1;
    // The image has role 1, which the frame also names as its master role. Role 4 joins it here,
    // though elsewhere it goes with role 0.
    VYNBufferInfo* image = add(1, 1, 1);
    EXPECT_EQ(add(4, 1, 1), image);
}

TEST_F(FrameSlots, AFrameTooManyStaysWithItsRecord) {
    copy->frameNum = 24;
    for (int i = 0; i < kMaxInputFrames; ++i) EXPECT_EQ(indexOf(add(0, i)), i);
    // Once the slots are full an image is turned away, and so are tuning data without an image,
    // since they would need a slot to wait in. The fixture finds no buffer left because add leaves
    // a refused frame its own.
    EXPECT_EQ(add(0, 99), nullptr);
    EXPECT_EQ(add(4, 99), nullptr);
    EXPECT_EQ(keeper.addBuffer(nullptr, copy.get(), 0), nullptr);
    int dumped = 0;
    // The callback runs once for each filled slot, with planes whose data can be read.
    keeper.dumpAll(copy.get(), [&](VynBufferPlanes& planes, int) { dumped += planes.planes[0].data != nullptr; });
    EXPECT_EQ(dumped, kMaxInputFrames);
    keeper.printAllBufferInfo(copy.get());
}

TEST_F(WorkRecord, PipelinesBorrowOneCopyUntilTheLastIsDone) {
    const auto record = newRecord();
    fillSlot(*record, 0);
    record->allocSideRecords();
    VYNParalParamMgr manager;
    // A thread makes itself known under a pipeline's name. Until targets are set there is no copy,
    // so none is needed.
    manager.updateParallelParam(gettid(), "first");
    EXPECT_FALSE(manager.isNeedCopyBuffer());
    manager.updateTargetInfo(record.get(), {"first", "second"});
    ASSERT_TRUE(manager.isNeedCopyBuffer());
    PictralData* copy = manager.getCopyBuffer();
    EXPECT_NE(copy->vynInputBuff[0].imageBuffer, record->vynInputBuff[0].imageBuffer);
    // Only the inputs are duplicated. The side data stay shared and belong to the record, which
    // therefore has to outlive the copy.
    EXPECT_EQ(copy->sideData, record->sideData);

    std::thread([&] {
        // This thread has another id and counts as unknown until it takes the name "second". Then
        // it gets the copy that the first thread uses.
        EXPECT_FALSE(manager.isNeedCopyBuffer());
        manager.updateParallelParam(gettid(), "second");
        EXPECT_EQ(manager.getCopyBuffer(), copy);
        // One of two users is done, so the copy stays. It goes with the second release, after
        // which only the record's own buffer is alive.
        manager.releaseCopyBuffer("first");
        EXPECT_EQ(manager.getCopyBuffer(), copy);
        manager.releaseCopyBuffer("second");
    }).join();
    EXPECT_FALSE(manager.isNeedCopyBuffer());
    EXPECT_EQ(standin::liveBuffers(), 1u);

    standin::failAllocations(0, 1);
    manager.updateTargetInfo(record.get(), {"first"});
    EXPECT_FALSE(manager.isNeedCopyBuffer()) << "half a copy is none";
    // No release follows, so the manager's destructor has to drop the copy. The manager is
    // declared after the record and goes first, while the shared side data still exist.
    manager.updateTargetInfo(record.get(), {"never released"});
}

// ---- command threads

std::vector<std::string> g_request;

TEST(RecordOperations, TheClientIsAskedForThreadsAndMemory) {
    const VYNDataCallback client = [](int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        // One line per request holds the type and then each parameter, as in "10 uxThreadId=12
        // uxValue=131". at(0) would throw if a request came without a result.
        std::string text = std::to_string(type);
        for (const auto& [key, value] : results.at(0).params) text += " " + key + "=" + value;
        g_request.push_back(text);
    };
    VYNMemMonitor& monitor = VYNMemMonitor::getInstance();
    // Of the three calls of prepareEnv only the second leads to a request: the first finds the
    // switch off, the third finds no client.
    monitor.setDataCallback(client);
    monitor.prepareEnv(nullptr);  // its switch is off
    standin::property("vendor.kelmar.camera.debug.memorymonitor.enable", "1");
    monitor.prepareEnv(nullptr);
    monitor.setDataCallback(nullptr);
    monitor.prepareEnv(nullptr);
    // The value 3 reaches the client as 131 and 0 as 0. The call with a null client must leave no
    // entry.
    VYNCmdThread::setUxthread(12, 3, client);
    VYNCmdThread::setUxthread(12, 0, client);
    VYNCmdThread::setUxthread(12, 0, nullptr);
    EXPECT_EQ(g_request, (std::vector<std::string>{"9 key_trigger_gc_times=1", "10 uxThreadId=12 uxValue=131",
                                                   "10 uxThreadId=12 uxValue=0"}));
}

TEST_F(WorkRecord, ARefusedInstructionIsReleased) {
    VYNCmdThread commands;
    // This loop stands in the place of the class's own thread function. getCmd may come back with
    // null after a wait, and the type is read before freeCmd, since the command is gone
    // afterwards.
    const auto work = [](void* thread) -> void* {
        auto& queue = *static_cast<VYNCmdThread*>(thread);
        for (bool running = true; running;) {
            queue.waitCmd();
            VYNCmd* command = queue.getCmd(VYN_STREAM_CAPTURE);
            running = !command || command->type != VYN_EXIT;
            if (command) queue.freeCmd(command);
        }
        return nullptr;
    };
    ASSERT_EQ(pthread_create(&commands.mThread, nullptr, work, &commands), 0);
    // The thread was started by hand, so its flag is set by hand too, before exit is asked to end
    // it.
    commands.mThreadRunning = true;
    ASSERT_EQ(commands.exit(), 0);
    PictralData* record = VYN_NEW(PictralData);
    fillSlot(*record, 0);
    // The record is not freed here. sendCmd takes it over even when it refuses, and the fixture
    // would find its buffer and metadata otherwise.
    EXPECT_NE(commands.sendCmd(VYN_INIT, record, false, VYN_STREAM_CAPTURE), 0);
}

}  // namespace
