// The whole picture comes whatever becomes of the quick one.

#include "client/CaptureClient.h"
#include "fixtures/TestAlgos.h"

#include <pictral/PictralData.h>

using namespace testalgos;

namespace {

// Takes pictures in two modes and checks that the whole one arrives with a brightness of about 100
// and no error code. takePicture counts the quick ones only after camVynDestroy, when none can
// still be under way. The test adds what they need bit by bit, so its steps build on the libraries
// linked before.
class QuickPictures : public CaptureClient {
protected:
    void takePicture(bool isQuickExpected) {
        for (const char* each : {"common", "professional"}) {
            SCOPED_TRACE(each);
            mode = each;
            create();
            init();
            quickPictures = 0;
            take(1, 4,
                 {{"quick_jpeg", "true"},
                  {"quick_jpeg_version", "2"},
                  {"capture_feature_type", "2"},
                  {"preview_width", "128"},
                  {"preview_height", "96"}});
            const Result picture = result();
            EXPECT_EQ(picture.message, PICTURE);
            EXPECT_NEAR(picture.brightness, 100, 2);
            EXPECT_EQ(picture["capture_error_code"], "");
            camVynDestroy();  // finishes the quick one, too
            EXPECT_EQ(quickPictures, isQuickExpected ? 1 : 0);
        }
    }
    void link(const char* name) {
        phone.library((std::string("/odm/lib64/") + name).c_str(), (std::string(COMPANIONS_DIR "/") + name).c_str());
    }
};

TEST_F(QuickPictures, OnlyTheyNeedWhatTheyAreMadeWith) {
    algos = "vyn_algo_mfll,vyn_algo_upscale";
    takePicture(false);
    link("libquillclarity.so");  // chooses the sharpest frame
    takePicture(false);
    link("libquillyuv.so");  // scales it
    takePicture(true);
    standin::gl(false);
    takePicture(true);
    standin::gl(true);
    // A failing upscaler costs the quick picture alone, as takePicture still demands the whole
    // one. The control is put back afterwards so that the failure doesn't outlast this step.
    control().on(REF_PROCESS, ALGO_TYPE_UPSCALE, {.result = -3});
    takePicture(false);
    control().on(REF_PROCESS, ALGO_TYPE_UPSCALE, {});
}

}  // namespace
