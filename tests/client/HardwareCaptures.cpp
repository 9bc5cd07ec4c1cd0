// Whole captures on a phone with camera hardware.

#include "client/CaptureClient.h"
#include "fixtures/TestAlgos.h"

#include <pictral/PictralData.h>

#include "OfflineCamera.h"

#include <algorithm>

using namespace testalgos;

namespace {

// Sends whole captures through a standin::OfflineCamera and compares the delivered picture with
// the work that the camera counted. SetUp() writes the hw_jpeg setting before create() and init(),
// and the tests then go through expectPicture().
class HardwareCaptures : public CaptureClient {
protected:
    void SetUp() override {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   R"({"com.kelmar.vyn.support.hw_jpeg": {"type": "int", "value": [1]}})");
        create();
        init();
    }
    // Runs before the members are destroyed, so the camera still exists while the capture side
    // ends.
    ~HardwareCaptures() override { deinit(); }

    void expectPicture(int64_t identity) {
        take(identity, 4);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_EQ(picture["capture_error_code"], "");
        EXPECT_FALSE(picture.jpeg.empty());
        EXPECT_NEAR(picture.brightness, 100, 2);
    }

    standin::OfflineCamera camera;
};

TEST_F(HardwareCaptures, AnAlgorithmMayAskForTheImageProcessor) {
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [](PictralData* data) {
                     data->noiseReductionFlag = 1;
                     return 0;
                 }});
    expectPicture(1);
    std::vector<int> modes;
    for (const auto& request : camera.requests()) modes.push_back(request.configuration.mode);
    EXPECT_EQ(modes, (std::vector{2, 1}));  // processor, encoder
}

TEST_F(HardwareCaptures, ADeathBetweenRequestAndAnswerCostsNoPicture) {
    expectPicture(1);
    EXPECT_EQ(camera.counts().jpegs, 1);
    camera.behave({.dies = true});
    // The picture must arrive complete although the camera's count stays at 1, so its JPEG came
    // from elsewhere. After start() the third picture raises the count to 2.
    expectPicture(2);
    EXPECT_EQ(camera.counts().jpegs, 1);
    camera.start();
    expectPicture(3);
    EXPECT_EQ(camera.counts().jpegs, 2);
}

}  // namespace
