// Gamma curves: their files, and the choice of one for a scene.

#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/PreviewGamma.h>

#include "CameraTags.h"

#include <gtest/gtest.h>
#include <json-c/json.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

// JSON text of an array that repeats one value. A curve that is flat can be recognised by any of
// its points, and a length other than kGammaPoints makes a damaged table.
std::string table(int value, int length = kGammaPoints) {
    std::string text = "[";
    for (int i = 0; i < length; ++i) text += (i ? "," : "") + std::to_string(value);
    return text + "]";
}
std::string noface(int low, int high, int value) {
    return R"({"luxLow":)" + std::to_string(low) + R"(,"luxHigh":)" + std::to_string(high) + R"(,"gammaTable":)" +
           table(value) + "}";
}
std::string face(int low, int high, double ratioLow, double ratioHigh, int value) {
    return R"({"luxLow":)" + std::to_string(low) + R"(,"luxHigh":)" + std::to_string(high) +
           R"(,"faceLightRatioLow":)" + std::to_string(ratioLow) + R"(,"faceLightRatioHigh":)" +
           std::to_string(ratioHigh) + R"(,"gammaTable":)" + table(value) + "}";
}
// One camera's member of the file without the outer braces, so several can be joined with commas.
// Both lists come as entries already joined, and an empty string makes an empty array.
std::string set(const std::string& name, const std::string& noface, const std::string& face) {
    return "\"" + name + R"(": {"NofaceGammaSet": [)" + noface + R"(], "FaceGammaSet": [)" + face + "]}";
}

class Gamma : public testing::Test {
protected:
    void previewFile(const char* kind, const std::string& sets) const {
        phone.file((std::string("/odm/etc/camera/gamma_preview_") + kind + "_conf.json").c_str(), "{" + sets + "}");
    }
    // The value of all points of the table, -7 for an untouched one.
    static int choose(int lux, int faces = 0, float light = 0, int camera = GAMMA_CAMERA_MAIN) {
        // No table in these tests holds -7, so it shows that process() wrote nothing. Its return
        // value goes to result, because an untouched table can come with 0 as well as with -1.
        std::vector<int> chosen(kGammaPoints, -7);
        const GetPresetGammaParams scene{faces, lux, light, camera, GAMMA_PREVIEW_SDR};
        result = PreviewGetPresetGamma::process(chosen.data(), &scene);
        // The curves are flat, and so is a mix of two of them. A differing point would mean that
        // the table was written in part.
        EXPECT_EQ(std::count(chosen.begin(), chosen.end(), chosen[0]), kGammaPoints);
        return chosen[0];
    }

    standin::Phone phone;
    static inline int result = 0;
};

TEST_F(Gamma, SceneWithoutFacesGetsTheCurveOfItsBrightness) {
    previewFile("sdr", set("MainGammaSet", noface(0, 100, 100) + "," + noface(200, 400, 201), "") + "," +
                           set("TeleGammaSet", noface(50, 60, 7), ""));
    ASSERT_EQ(PreviewGammaParser::getInstance().parseSdrGammaParams("/odm/etc/camera/gamma_preview_sdr_conf.json"), 0);
    const struct {
        int lux, value;
    } cases[] = {{-5, -7}, {50, 100}, {100, 100}, {150, 151}, {200, 201}, {250, 201}, {500, 201}};
    // 150 lies halfway between the end of the first range, 100, and the start of the second, 200:
    // (100 + 201) / 2 = 150.5, rounded to 151. Above the last range its curve is kept, below the
    // first one the table stays untouched, and that is no error.
    for (const auto& [lux, value] : cases) {
        EXPECT_EQ(choose(lux), value) << lux;
        EXPECT_EQ(result, 0);
    }
    EXPECT_EQ(choose(-5, 0, 0, GAMMA_CAMERA_TELE), 7) << "the only one serves every scene";
    // A camera that the file doesn't name is an error, and so is a face when the camera's list for
    // faces is empty.
    EXPECT_EQ(choose(50, 0, 0, GAMMA_CAMERA_FRONT), -7);
    EXPECT_EQ(result, -1);
    EXPECT_EQ(choose(50, 1), -7);
    EXPECT_EQ(result, -1);
}

TEST_F(Gamma, SceneWithFacesIsChosenByLuxThenByFaceLight) {
    previewFile("sdr",
                set("MainGammaSet", "",
                    face(0, 100, 0, 0.5, 10) + "," + face(0, 100, 0.5, 1, 20) + "," + face(200, 300, 0, 1, 40)) +
                    "," +
                    set("FrontGammaSet", "",
                        face(0, 1000, 0, 0.2, 1) + "," + face(0, 1000, 0.4, 0.6, 3) + "," + face(0, 1000, 0.6, 1, 5)) +
                    "," + set("TeleGammaSet", "", face(0, 100, 0, 1, 1) + "," + face(0, 200, 0, 1, 2)));
    ASSERT_EQ(PreviewGammaParser::getInstance().parseSdrGammaParams("/odm/etc/camera/gamma_preview_sdr_conf.json"), 0);
    // Lux picks the range, then the light picks the entry in it. At lux 150 and light 0.1 the
    // neighbours give 10 and 40, and halfway between them is 25. For the front camera 0.3 lies
    // midway between 0.2 and 0.4, so 1 and 3 make 2. Too much light takes the last entry, too
    // little takes none.
    const struct {
        int lux;
        float light;
        int camera, value;
    } cases[] = {{50, 0.7f, GAMMA_CAMERA_MAIN, 20},
                 {50, 3, GAMMA_CAMERA_MAIN, 20},
                 {150, 0.1f, GAMMA_CAMERA_MAIN, 25},
                 {220, 7, GAMMA_CAMERA_MAIN, 40},
                 {999, 0.1f, GAMMA_CAMERA_MAIN, 40},
                 {-1, 0.1f, GAMMA_CAMERA_MAIN, -7},
                 {500, 0.3f, GAMMA_CAMERA_FRONT, 2},
                 {2000, 0.5f, GAMMA_CAMERA_FRONT, 3},
                 {2000, 0.9f, GAMMA_CAMERA_FRONT, 5},
                 {-1, 0.5f, GAMMA_CAMERA_FRONT, -7},
                 {500, -0.5f, GAMMA_CAMERA_FRONT, -7},
                 {120, -1, GAMMA_CAMERA_MAIN, 40}};  // only one of the two neighbours knows a curve for it
    for (const auto& each : cases) {
        EXPECT_EQ(choose(each.lux, 2, each.light, each.camera), each.value) << each.lux << " " << each.light;
        EXPECT_EQ(result, 0);
    }
    // Ranges must either be the same or lie apart: 0 to 100 and 0 to 200 both start at 0, so no
    // order of brightness can be made of them.
    choose(50, 1, 0.5f, GAMMA_CAMERA_TELE);
    EXPECT_EQ(result, -1) << "the last entry shares one end of its lux range";
}

TEST_F(Gamma, DamagedFileKeepsWhatWasReadBefore) {
    // The table holds 256 values and is too short. Its entry still counts with its lux range, but
    // the table stays at zero.
    const std::string shortTable = R"({"luxLow":1,"luxHigh":2,"gammaTable":)" + table(9, 256) + "}";
    // The order of the cameras matters: the front one is sound, the main one has an object where a
    // list belongs, and reading ends there. So the sound entry behind it isn't reached, which
    // leaves two cameras without faces and one with.
    previewFile("hdr", set("FrontGammaSet", noface(0, 10, 1), face(0, 10, 0, 1, 1)) + R"(, "MainGammaSet": )" +
                           R"({"NofaceGammaSet": [)" + shortTable + R"(], "FaceGammaSet": {}}, )" +
                           set("TeleGammaSet", noface(0, 10, 1), ""));
    PreviewGammaParser& parser = PreviewGammaParser::getInstance();
    EXPECT_EQ(parser.parseGammaConfig(), -1) << "there is no file for SDR";
    const auto& without = PreviewGammaParser::mPreviewNofaceHdrGamma;
    ASSERT_EQ(without.size(), 2u);
    ASSERT_EQ(without.at("MainGammaSet").size(), 1u);
    EXPECT_EQ(without.at("MainGammaSet")[0].luxHigh, 2);
    EXPECT_EQ(without.at("MainGammaSet")[0].gammaTable[0], 0);
    EXPECT_EQ(PreviewGammaParser::mPreviewFaceHdrGamma.size(), 1u);

    previewFile("sdr", set("MainGammaSet", noface(0, 10, 5), face(0, 10, 0, 1, 5)));
    // The file for HDR is empty now. Reading it again would change the two entries found before,
    // so their number shows that it isn't opened a second time, while the new file for SDR is.
    previewFile("hdr", "");
    EXPECT_EQ(parser.parseGammaConfig(), 0);
    EXPECT_EQ(without.size(), 2u) << "a file is read once";
    EXPECT_EQ(choose(0), 5);
}

TEST_F(Gamma, OtherUsesReadTheirFileAtEachCall) {
    phone.file("/odm/etc/camera/gamma_quick_hdr_conf.json",
               "{" + set("UWGammaSet", noface(0, 100, 3) + "," + noface(100, 200, 4), "") + "}");
    std::vector<NofaceGammaParams> without;
    std::vector<FaceGammaParams> with;
    // A camera without a set in the file is no error and yields no entries. An unknown camera, an
    // unknown mode or a missing file gives -1.
    const struct {
        int mode, camera, result;
        size_t entries;
    } cases[] = {{GAMMA_QUICK_HDR, GAMMA_CAMERA_ULTRA_WIDE, 0, 2},
                 {GAMMA_QUICK_HDR, GAMMA_CAMERA_MAIN, 0, 0},
                 {GAMMA_QUICK_HDR, 3, -1, 0},
                 {GAMMA_QUICK_SDR, GAMMA_CAMERA_MAIN, -1, 0},
                 {7, GAMMA_CAMERA_MAIN, -1, 0},
                 {-1, GAMMA_CAMERA_MAIN, -1, 0}};
    for (const auto& each : cases) {
        // Emptied before each call, so that the size counts the entries of this call alone.
        without.clear();
        EXPECT_EQ(GammaConfigParams::parse(each.mode, each.camera, without, with), each.result);
        EXPECT_EQ(without.size(), each.entries);
    }

    GammaConfigParams* const reader = GammaConfigParams::getInstance();
    EXPECT_EQ(reader, GammaConfigParams::getInstance());
    // json-c counts references, and json_object_put gives this one back when the test ends, also
    // after a failed check.
    const std::unique_ptr<json_object, decltype(&json_object_put)> object(
        json_tokener_parse(R"({"lux": 7, "ratio": 1.5, "on": true, "two": [1.5, 2]})"), json_object_put);
    // The type of the last argument decides how the value is read, and the argument itself comes
    // back when the key is missing.
    EXPECT_EQ(reader->getConfigParams(object.get(), "lux", 1), 7);
    EXPECT_EQ(reader->getConfigParams(object.get(), "ratio", 1.0F), 1.5F);
    EXPECT_TRUE(reader->getConfigParams(object.get(), "on", false));
    EXPECT_EQ(reader->getConfigParams(object.get(), "missing", 3), 3);
    float two[2]{};
    EXPECT_EQ(reader->getConfigParams(object.get(), "two", two, 2), 0);
    EXPECT_EQ(two[0], 1.5F);
    // The length has to match: two values don't go into an array of one, and reading fails instead
    // of cutting them off.
    EXPECT_EQ(reader->getConfigParams(object.get(), "two", two, 1), -1);
    GammaConfigParams::release();

    std::vector<int> chosen(kGammaPoints);
    GetPresetGammaFP32::Output output{{}, chosen.data()};
    // No faces and lux 150, so the entry for 100 to 200 with the value 4 applies. The class finds
    // the file by itself, without the lists read above.
    GetPresetGammaParams scene{0, 150, 0, GAMMA_CAMERA_ULTRA_WIDE, GAMMA_QUICK_HDR};
    EXPECT_EQ(GetPresetGammaFP32().process(&output, &scene), 0);
    EXPECT_EQ(chosen[256], 4);
}

TEST_F(Gamma, FrameGetsTheCamerasOwnCurveOrATunedOne) {
    // Each table has a value of its own, so a result tells its source: 1 and 2 are HDR without and
    // with faces, 3 is SDR without, 4 and 5 are SDR with faces by their light.
    previewFile("hdr", set("MainGammaSet", noface(0, 100, 1), face(0, 100, 0, 1, 2)));
    previewFile("sdr", set("MainGammaSet", noface(0, 100, 3), face(0, 100, 0, 0.5, 4) + "," + face(0, 100, 0.5, 1, 5)));
    ASSERT_EQ(PreviewGammaParser::getInstance().parseGammaConfig(), 0);
    const CameraTags tags;
    std::vector<int> hlg(kGammaPoints, -7), srgb(kGammaPoints, -7);
    EXPECT_EQ(getPreviewGamma(nullptr, tags.ids, 0, hlg.data(), srgb.data()), -1);

    const CameraTags::Block block = CameraTags::newBlock();
    EXPECT_EQ(getPreviewGamma(block.get(), tags.ids, 0, hlg.data(), srgb.data()), 0);
    EXPECT_EQ(hlg[0], -7) << "the camera says nothing";
    EXPECT_EQ(srgb[0], 3);

    // A straight line of few points, as cameras give it, then the whole table.
    tags.set<uint32_t, float>(block, ANDROID_TONEMAP_CURVE_GREEN, {0, 0, 1, 1});
    getPreviewGamma(block.get(), tags.ids, 0, hlg.data(), srgb.data());
    // 51 of 255 steps is a fifth of the way, and 1023 / 5 = 204.6 is rounded to 205.
    EXPECT_EQ(hlg[51], 205);
    EXPECT_EQ(hlg[255], 1023);
    // 256 points as pairs of x and y, so the height of point i is at 2 * i + 1.
    std::vector<float> curve(512);
    curve[2 * 254 + 1] = 1000 / 1023.f;
    curve[2 * 255 + 1] = 1020 / 1023.f;
    tags.set(block, uint32_t{ANDROID_TONEMAP_CURVE_GREEN}, curve);
    getPreviewGamma(block.get(), tags.ids, 0, hlg.data(), srgb.data());
    EXPECT_EQ(hlg[254], 1000);
    // The table has one point more than the curve. It gets the full 1023 and doesn't repeat the
    // 1020 of point 255.
    EXPECT_EQ(hlg[256], 1023);

    std::vector<float> isp(kGammaPoints);
    tags.set(block, "com.kelmar.ipe.gamma.info", isp);
    getPreviewGamma(block.get(), tags.ids, 0, hlg.data(), srgb.data());
    // A curve of nothing but zeros counts as none, and the tuned one from the file, 1, takes its
    // place. With a single value above zero the camera's own is used, with its fraction cut off:
    // 300.7 becomes 300.
    EXPECT_EQ(hlg[50], 1);
    isp[50] = 300.7f;
    tags.set(block, "com.kelmar.ipe.gamma.info", isp);
    getPreviewGamma(block.get(), tags.ids, 0, hlg.data(), srgb.data());
    EXPECT_EQ(hlg[50], 300);

    // Faces; a record that is cut off counts as missing.
    PlatformFaceROIInfo faces{};
    faces.faceCount = 7;
    std::vector<uint8_t> bytes(sizeof(faces));
    memcpy(bytes.data(), &faces, sizeof(faces));
    // A light below zero finds no curve in a list of several. The 4 expected at the end belongs to
    // the range 0 to 0.5, so the sign must not reach the choice.
    tags.set<const char*, float>(block, "com.kelmar.aec.faceLumaRatio", {-0.3f});
    tags.set(block, "com.kelmar.PlatformFaceROIInfoVYN", std::vector<uint8_t>(bytes.begin(), bytes.begin() + 100));
    getPreviewGamma(block.get(), tags.ids, 0, hlg.data(), srgb.data());
    // 3 is the curve without faces: the first 100 bytes already hold data, but the record is used
    // whole or not at all.
    EXPECT_EQ(srgb[0], 3);
    tags.set(block, "com.kelmar.PlatformFaceROIInfoVYN", bytes);
    getPreviewGamma(block.get(), tags.ids, 0, hlg.data(), srgb.data());
    EXPECT_EQ(srgb[0], 4);
}

}  // namespace
