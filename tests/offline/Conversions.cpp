// What goes to the camera service and comes back, in its own forms.

#include "offline/HardwareTest.h"
#include "offline/OfflineCameraClient.h"
#include "offline/OfflineConversions.h"

#include <cutils/native_handle.h>
#include <fcntl.h>

using namespace vendor::qti::hardware::camera::offlinecamera::implementation;
using aidl::android::hardware::camera::common::Status;

namespace {

// Metadata, handles and status codes pass through the conversions at the border to the camera
// service, and the cases check who owns the result as well as what it holds. The later cases ask a
// registered service for its modes and follow tags from one camera's result, in slot 0, into the
// metadata of the capture, in slot 1.
class Conversions : public HardwareTest {};

TEST_F(Conversions, DamagedMetadataAreRefused) {
    add(kNv21);
    CameraMetadata sent;
    convertToAidl(data->logicMetadata[0], &sent);
    const camera_metadata* block = nullptr;
    EXPECT_TRUE(convertFromAidl(sent, &block));
    // Metadata are not copied on the way back: the block lies in the bytes of sent and is good
    // only as long as those are.
    EXPECT_EQ(static_cast<const void*>(block), sent.metadata.data());
    // One byte too many, eight too few, and seven, which is less than a metadata header.
    for (const size_t size : {sent.metadata.size() + 1, sent.metadata.size() - 8, size_t{7}}) {
        CameraMetadata damaged = sent;
        damaged.metadata.resize(size);
        EXPECT_FALSE(convertFromAidl(damaged, &block)) << size;
        // The pointer still held the good block from above. A refusal has to clear it, so that a
        // caller cannot go on with it.
        EXPECT_EQ(block, nullptr);
    }
    // Empty metadata are no failure: the answer is yes, with a null block.
    EXPECT_TRUE(convertFromAidl(CameraMetadata(), &block));
    EXPECT_EQ(block, nullptr);
}

TEST_F(Conversions, HandlesShareOrCopyTheirDescriptors) {
    const AHardwareBuffer* const buffer = add(kNv21);
    const native_handle_t* const handle = AHardwareBuffer_getNativeHandle(buffer);
    const NativeHandle copy = convertToAidl(handle, true);
    ASSERT_EQ(copy.fds.size(), 1u);
    EXPECT_NE(copy.fds[0].get(), handle->data[0]);
    EXPECT_EQ(standin::bufferOf(copy.fds[0].get()), buffer);
    // The handle made here names the descriptors of copy without owning them, so it is deleted but
    // not closed.
    native_handle_t* const shared = convertFromAidl(copy);
    EXPECT_EQ(shared->data[0], copy.fds[0].get());
    native_handle_delete(shared);
    EXPECT_EQ(convertFromAidl(NativeHandle()), nullptr);

    native_handle_t* const clone = native_handle_clone(handle);
    // The number is noted now because the clone is deleted below. With false the descriptor passes
    // to taken, whose end closes it, and native_handle_delete frees only the struct.
    const int fd = clone->data[0];
    { const NativeHandle taken = convertToAidl(clone, false); }
    native_handle_delete(clone);
    EXPECT_EQ(fcntl(fd, F_GETFD), -1);
}

TEST_F(Conversions, FailuresSayWhatTheyAre) {
    EXPECT_TRUE(convertToScopedAStatus(Status::OK).isOk());
    // A code without a name, here 9, is reported as its number.
    for (const auto& [code, text] : {std::pair(1, "ILLEGAL_ARGUMENT"), {4, "OPERATION_NOT_SUPPORTED"}, {9, "9"}}) {
        const auto status = convertToScopedAStatus(Status(code));
        EXPECT_EQ(status.getServiceSpecificError(), code);
        EXPECT_STREQ(status.getMessage(), text);
    }
}

TEST_F(Conversions, TheServiceSaysWhichStepsItHas) {
    EXPECT_TRUE(OfflineCameraClient::getSupportedOpModes().empty()) << "not connected yet";
    registerHardware();
    const auto modes = OfflineCameraClient::getSupportedOpModes();
    EXPECT_EQ(std::count(modes.begin(), modes.end(), OFFLINERAW2RAW), 1);
    EXPECT_EQ(std::count(modes.begin(), modes.end(), OFFLINEQLL), 0);
}

// Of a result of one camera, the capture as a whole takes over a few tags; the tone curve only for images that need it.
TEST_F(Conversions, ResultsReachTheCapture) {
    for (int i = 0; i < 2; ++i) add(kNv21);
    set<float>(0, ANDROID_STATISTICS_LENS_SHADING_MAP, {1, 2, 3, 4});
    set<float>(0, ANDROID_TONEMAP_CURVE_GREEN, {0, 0, 1, 1});
    set<int32_t>(0, ANDROID_SENSOR_SENSITIVITY, {100});
    updateResultPhysicToLogic(data.get(), data->logicMetadata[0], data->logicMetadata[1]);
    // get reads the first value of a tag, here the 1 of {1, 2, 3, 4}. The sensitivity is not taken
    // over, so it reads as 0.
    EXPECT_EQ(get<float>(1, ANDROID_STATISTICS_LENS_SHADING_MAP), 1);
    EXPECT_EQ(get<int32_t>(1, ANDROID_SENSOR_SENSITIVITY), 0);

    const auto gamma = [&] {
        return getGammaFromOfflineMetadata(data.get(), data->logicMetadata[0], data->logicMetadata[1]);
    };
    void* curve = nullptr;
    // Without ultra_hdr_enable the curve stays out of the capture's metadata. With it the curve is
    // copied, and yet the answer remains false until the result also has the vendor's gamma table.
    EXPECT_FALSE(gamma());
    EXPECT_NE(VYNMetadata::getMetadata(data->logicMetadata[1], ANDROID_TONEMAP_CURVE_GREEN, &curve), 0);
    data->pParamsHolder->set("ultra_hdr_enable", "1");
    EXPECT_FALSE(gamma());
    EXPECT_EQ(VYNMetadata::getMetadata(data->logicMetadata[1], ANDROID_TONEMAP_CURVE_GREEN, &curve), 0);
    set<float>(0, tags.at("com.kelmar.ipe.gamma.info"), std::vector<float>(257, 0.5f));
    EXPECT_TRUE(gamma());
    EXPECT_EQ(get<float>(1, tags.at("com.kelmar.ipe.gamma.info")), 0.5f);
}

}  // namespace
