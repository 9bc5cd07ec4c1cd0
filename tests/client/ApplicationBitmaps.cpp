// Single images of an application, without a capture.

#include "ApplicationTest.h"
#include "manager/IPUManager.h"

#include <pictral/IpuApi.h>
#include <pictral/PictralData.h>
#include <pictral/VYNMemTrace.h>

#include <gmock/gmock.h>

#include <algorithm>

namespace {

// Fixture for tests that work on one image unit by IPU_CMD codes. A test calls init() with an
// array or bitmap, then process() as often as it likes, and reads the status with result(). The
// unit's handle goes along with each command through ipu(), so unit and initialisation are
// separate things: IPU_CMD_ALGO_UNINIT ends the second and leaves the first for the destructor.
class ApplicationBitmaps : public Application {
protected:
    // The member initialisers have run by now, so the create command itself goes out with handle
    // "0"; the answer's handle then replaces it for all that follows.
    ApplicationBitmaps() {
        testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_BOKEH, {.run = brighten});
        handle = ipu(IPU_CMD_CREATE, "create")["create_unitptr_LONG_BASIC_"].at(0);
    }
    // Runs before the destructor of Application, which counts what is still on loan: the unit has
    // to be gone by then. The hook is taken out because it is kept by testalgos::control(), not by
    // the fixture. Destroying the same handle twice must answer "0" both times.
    ~ApplicationBitmaps() override {
        testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_BOKEH, {});
        EXPECT_EQ(result(ipu(IPU_CMD_DESTROY, "destroy"), "destroy"), "0");
        EXPECT_EQ(result(ipu(IPU_CMD_DESTROY, "destroy"), "destroy"), "0");  // it is gone
    }

    // The output is the input, 50 brighter.
    static int brighten(PictralData* record) {
        // Images travel as addresses in the parameters; a missing key gives 0 and so a null
        // pointer.
        const auto image = [record](const char* key) {
            return reinterpret_cast<AHardwareBuffer*>(record->pParamsHolder->get<int64_t>(key, 0));
        };
        // The output is locked for reading too, since the loop below adds to what is already in
        // it.
        const PlaneLock from(image("input_image_data"), kLockRead), to(image("output_image_addr"), kLockReadWrite);
        // The copy takes from.planes.size bytes in one go, starting at the first plane, so both
        // images need the same layout size.
        if (!from || !to || from.planes.size != to.planes.size) return -5;
        memcpy(to.planes.planes[0].data, from.planes.planes[0].data, from.planes.size);
        const VynBufferPlane& luma = to.planes.planes[0];
        // Goes row by row with rowStride, so padding behind the 64 visible pixels keeps its value.
        // The greys of these tests stay below 255: 100 becomes 150 and 128 becomes 178.
        for (uint32_t y = 0; y < to.planes.height; ++y)
            for (uint32_t x = 0; x < to.planes.width; ++x) luma.data[y * luma.rowStride + x] += 50;
        return 0;
    }

    // The second argument is ignored and only makes some calls easier to read. Parameters are
    // written after the handle, so a caller could replace even that.
    TransactMap ipu(int code, const char*, std::map<std::string, std::string> params = {}) {
        TransactMap in{{"common_unitptr_LONG_BASIC_", {handle}}};
        for (const auto& [key, value] : params) in[key] = {value};
        return send(code, in);
    }
    // Takes a copy because operator[] may insert. An answer without this status yields an empty
    // list, where at(0) throws, so a missing status cannot pass for success.
    static std::string result(TransactMap out, const std::string& command) {
        return out[command + "_result_INT_BASIC_"].at(0);
    }
    // The key says what the object is: kArray goes with format 0 in these tests, kBitmap with
    // format 5. The size is that of the fixture, whatever the object really holds.
    std::string init(const std::string& key, int64_t object, int format, const char* algos = "[vyn_algo_bokeh]") {
        return result(ipu(IPU_CMD_ALGO_INIT, "", {{"origin_image_width", std::to_string(kWidth)},
                                                  {"origin_image_height", std::to_string(kHeight)},
                                                  {"origin_image_format", std::to_string(format)},
                                                  {"capture_algo_list", algos},
                                                  {key, std::to_string(object)}}),
                      "algoinit");
    }
    // insert() leaves an existing key alone, so "1" is the scale only when the caller gives none.
    TransactMap process(std::map<std::string, std::string> params = {}) {
        params.insert({"scaleSize", "1"});
        return ipu(IPU_CMD_PROCESS_IMAGE, "", std::move(params));
    }
    // By default 64 * 48 * 3 / 2 = 4608 bytes: 3072 of luma and 1536 of chroma at half resolution.
    // All are 128, which is a colourless mid grey.
    int64_t grey(size_t bytes = kWidth * kHeight * 3 / 2) {
        const std::vector<uint8_t> pixels(bytes, 128);
        return app.addArray(pixels.data(), static_cast<int>(bytes), 1);
    }

    // The destructor destroys whatever unit this names, so a test that changes it has to put its
    // own handle back.
    std::string handle = "0";
    static constexpr char kArray[] = "ipu_init_origin_BYTE_BASIC_ARRAY_", kBitmap[] = "ipu_init_origin_BITMAP_OBJECT_";
    static constexpr char kResult[] = "refBitmap_BITMAP_OBJECT_";
};

TEST_F(ApplicationBitmaps, ComeBackProcessed) {
    ASSERT_EQ(init(kArray, grey(), 0), "0");
    // Addresses are the library's business, whatever the application sends.
    const std::map<std::string, std::string> foreign{
        {"output_image_addr", "4096"}, {"output_image_update", "1"}, {"input_image_data", "4096"},
        {"input_gainmap_data", "4096"}, {"bitmap_color_space", "77"}, {"dump_path", "/tmp/"}};
    // Both rounds start from the same initialisation. Had the first changed the original, the
    // second would give 128 + 50 + 50 = 228 instead of 178.
    for (int i = 0; i < 2; ++i) {
        TransactMap out = process(foreign);
        ASSERT_EQ(result(out, "processImage"), "0");
        FakeApplication::Bitmap& bitmap = app.bitmap(std::stoll(out[kResult].at(0)));
        EXPECT_EQ(bitmap.width, kWidth);
        EXPECT_EQ(bitmap.height, kHeight);
        // The last pixel is right only if size and stride are; the tolerance allows for rounding
        // between colour formats.
        EXPECT_NEAR(*bitmap.pixel(kWidth - 1, kHeight - 1), 178, 3);
    }
    // After this the unit still exists, but has no image to process, hence the -1 below.
    EXPECT_EQ(result(ipu(IPU_CMD_ALGO_UNINIT, "", foreign), "uninit"), "0");
    EXPECT_EQ(result(process(), "processImage"), "-1");
}

TEST_F(ApplicationBitmaps, HaveAFormatForEachOfTheirCodes) {
    // 99 is not among the named codes here and must fall back to 17, the format that the fixture's
    // own frames use by default.
    for (const auto& [code, format] :
         {std::pair{IPU_FORMAT_RAW10, 37u}, {IPU_FORMAT_P010, 0x7FA30C0Au}, {IpuImageFormat(99), 17u}}) {
        AHardwareBuffer* image = nullptr;
        ASSERT_EQ(IPUManager::createImage(image, code, 64, 48), 0);
        VynBufferDesc desc;
        camVynBufferDesc(image, &desc);
        EXPECT_EQ(std::tuple(desc.format, desc.width, desc.height), std::tuple(format, 64u, 48u));
        // destroyImage() sets the caller's pointer to null, so the address is kept to ask for the
        // remaining references. The second call gets that null and must do nothing.
        const AHardwareBuffer* const gone = image;
        IPUManager::destroyImage(image);
        IPUManager::destroyImage(image);
        EXPECT_EQ(image, nullptr);
        EXPECT_EQ(standin::stateOf(gone).references, 0);
    }
}

// The user may point to one place after the other.
TEST_F(ApplicationBitmaps, AreSharpWhereTheApplicationPointsTo) {
    // Static, so that a lambda without captures reaches it; cleared because it would keep its text
    // if the test ran again in the same process.
    static std::string places;
    places.clear();
    const auto notePlace = [](PictralData* record) {
        places += record->pParamsHolder->get("refocus_rect_left") + " ";
        return 0;
    };
    phone.library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");  // scales the image
    ASSERT_EQ(init(kArray, grey(), 0), "0");
    // Replaces the brighten hook of the constructor.
    testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_BOKEH, {.run = notePlace});
    // Places are given for the full image and reach the algorithm scaled: 20 * 0.5 = 10, then 40 *
    // 0.5 = 20. The third call names no place and gets the last one, 20 again. The fourth, at full
    // scale, gets 40, which shows that the place is remembered unscaled.
    process({{"scaleSize", "0.5"}, {"focus_rect", "[20,0,8,8]"}});
    process({{"scaleSize", "0.5"}, {"focus_rect", "[40,0,8,8]"}});
    process({{"scaleSize", "0.5"}});
    process({{"scaleSize", "1"}});
    EXPECT_EQ(places, "10 20 20 40 ");

    // Others keep their parameters, which tell the place in the scaled image.
    const auto params = std::make_shared<VYNParamsHolderImpl>();
    for (const auto& [key, value] :
         KV{{"common_unitptr_LONG_BASIC_", handle}, {"scaleSize", "0.5"}, {"focus_rect", "[60,0,8,8]"}})
        params->set(key, value);
    // The same parameters go in twice. The first call rewrites 60 and 8 to 30 and 4; scaling them
    // again in the second would give 15 and 2.
    for (int i = 0; i < 2; ++i) {
        ipuVynProcess(params);
        EXPECT_EQ(params->get("focus_rect"), "[30, 0, 4, 4]");
    }
}

// Arrays of earlier calls go, but for those that the algorithms were initialised with.
TEST_F(ApplicationBitmaps, MayBeProcessedForEver) {
    static constexpr char kMask[] = "mask_BYTE_BASIC_ARRAY_";
    static const uint8_t* first;
    first = nullptr;
    // Remembers where the mask of the first call lies and reads that place in all four calls. It
    // must still hold 1 while the later masks hold 2, 3 and 4, so this array may be neither freed
    // nor overwritten.
    const auto readFirstMask = [](PictralData* record) {
        if (!first) first = reinterpret_cast<const uint8_t*>(record->pParamsHolder->get<int64_t>(kMask, 0));
        EXPECT_EQ(first[0], 1);
        return 0;
    };
    testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_BOKEH, {.run = readFirstMask});
    const auto processWith = [this](uint8_t value) {
        const std::vector<uint8_t> mask(kWidth * kHeight, value);
        const int64_t array = app.addArray(mask.data(), static_cast<int>(mask.size()), 1);
        EXPECT_EQ(result(process({{kMask, std::to_string(array)}}), "processImage"), "0");
    };
    VYNMemTrace::s_dumpEnable = true;
    ASSERT_EQ(init(kArray, grey(), 0), "0");
    for (const uint8_t value : {1, 2}) processWith(value);
    // Measured after two calls, when the mask that is kept and a later one have both been made.
    // From here on a call has to give back as much as it takes, or the 3072 bytes of each mask
    // would add up.
    const uint64_t before = VYNMemTrace::s_nativeUsingSize;
    for (const uint8_t value : {3, 4}) processWith(value);
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, before);
    // A static switch, so it would stay on for the tests that follow.
    VYNMemTrace::s_dumpEnable = false;
}

TEST_F(ApplicationBitmaps, KeepTheirColourSpace) {
    FakeApplication::Bitmap white(kWidth, kHeight);
    std::fill(white.pixels.begin(), white.pixels.end(), 100);
    white.colorSpace = 55;
    const int64_t object = app.add(white);
    // The second initialisation comes without an uninit between them. One uninit at the end must
    // then be enough for nothing to be on loan.
    for (int i = 0; i < 2; ++i) ASSERT_EQ(init(kBitmap, object, 5), "0");  // the second ends the first
    TransactMap out = process();
    ASSERT_EQ(result(out, "processImage"), "0");
    const FakeApplication::Bitmap& bitmap = app.bitmap(std::stoll(out[kResult].at(0)));
    // The handle need not be 55 again, but there has to be a colour space.
    EXPECT_NE(bitmap.colorSpace, 0);
    ipu(IPU_CMD_ALGO_UNINIT, "");
    EXPECT_EQ(app.onLoan(), "");
}

// The conversion ends the image that it is given when it has a better one, which it may lack memory for.
TEST_F(ApplicationBitmaps, WithAGainMapSurviveAFailedConversion) {
    phone.library("/odm/lib64/libquilluhdr.so", COMPANIONS_DIR "/libquilluhdr.so");
    app.answer(JNI_ACTION_GET_GAINMAP_INFO,
               TransactMap{{"jni_data_gainmap_info", {"1", "4", "1", "0.015625", "0.015625", "1", "4"}}});
    testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_BOKEH, {});
    FakeApplication::Bitmap grey(kWidth, kHeight);
    std::fill(grey.pixels.begin(), grey.pixels.end(), 100);
    grey.gainmap = 55;
    grey.gainmapBitmap = app.add(FakeApplication::Bitmap(kWidth, kHeight));
    const int64_t object = app.add(grey);
    // With 1 the original cannot be converted and processing fails. With 0 only the output's
    // conversion fails, and the result falls back to ARGB_8888. With -1 no conversion fails and
    // the result is RGBA_1010102.
    for (const int failing : {1, 0, -1}) {  // the type of the conversion: of the original, of the output
        SCOPED_TRACE(failing);
        testalgos::control().convertHdr = [failing](VYNParamsHolder& params, void*& image) {
            // A conversion without a type would read as -1 and fail in the last round, so that
            // round also relies on the type being set.
            if (params.get("ipu_hdrconvert_type", -1) != failing) return 0;
            // Releases the image and leaves the caller a null pointer along with the error, so the
            // caller must not count on its image after a failure.
            VYN_BUFFER_RELEASE(std::exchange(image, nullptr));
            return -1;
        };
        ASSERT_EQ(init(kBitmap, object, 5), "0");
        // The second round shows that the first left the initialisation usable, or failing in the
        // same way.
        for (int i = 0; i < 2; ++i) {
            TransactMap out = process();
            EXPECT_EQ(result(out, "processImage"), failing == 1 ? "-1" : "0");
            if (failing != 1) {
                EXPECT_EQ(app.bitmap(std::stoll(out[kResult].at(0))).config,
                          failing == 0 ? "ARGB_8888" : "RGBA_1010102");
            }
        }
    }
    testalgos::control().convertHdr = nullptr;
}

TEST_F(ApplicationBitmaps, FailuresAreTold) {
    // A failure has to leave the bitmap's key out altogether, not just report -1.
    const auto expectNothing = [](const char* what, TransactMap out) {
        EXPECT_EQ(result(out, "processImage"), "-1") << what;
        EXPECT_EQ(out.count(kResult), 0u) << what;
    };
    expectNothing("not initialised", process());
    // 3072 bytes cover the luma but not the 1536 bytes of chroma. The status of init() is not
    // looked at; what counts is that process() fails.
    init(kArray, grey(kWidth * kHeight), 0);
    expectNothing("too short", process());
    init(kArray, 4096, 0);
    expectNothing("no array", process());
    init(kArray, grey(), 0);
    testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_BOKEH, {.result = -7});
    expectNothing("failed algorithm", process());
    // No new init(): a failed algorithm must not spoil the initialisation for the next call.
    testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_BOKEH, {.run = brighten});
    EXPECT_EQ(result(process(), "processImage"), "0");

    // With no algorithm that is known there is nothing to run, which is a failure; an unknown one
    // beside a known one, as below, is passed over.
    for (const char* const algos : {"[]", "[vyn_algo_unknown]"}) {
        init(kArray, grey(), 0, algos);
        expectNothing(algos, process());
    }
    init(kArray, grey(), 0, "[vyn_algo_unknown,vyn_algo_bokeh]");
    EXPECT_EQ(result(process(), "processImage"), "0");

    // With a handle that no create command gave out, the commands answer -1, except destroy, which
    // treats it like a unit that is already gone.
    const std::string own = std::exchange(handle, "4096");
    expectNothing("unknown handle", process());
    EXPECT_EQ(init(kArray, grey(), 0), "-1");
    EXPECT_EQ(result(ipu(IPU_CMD_ALGO_UNINIT, ""), "uninit"), "-1");
    EXPECT_EQ(result(ipu(IPU_CMD_DESTROY, ""), "destroy"), "0");
    handle = own;
}

// With the algorithms of captures, in place.
TEST_F(Application, HasABitmapProcessedInPlace) {
    begin();
    FakeApplication::Bitmap grey(kWidth, kHeight);
    std::fill(grey.pixels.begin(), grey.pixels.end(), 100);
    const int64_t object = app.add(grey);
    // Gives back a pixel of the very object that was sent in, so a change shows that the work was
    // done in place.
    const auto process = [&](int64_t metadata) {
        send(APP_CMD_PROCESS_BITMAP, {{g_KeyProcBitmap_params, list({{"capture_algo_list", "[vyn_algo_mfll]"}})},
                                      {g_KeyProcBitmap_bitmap, {std::to_string(object)}},
                                      {g_KeyProcBitmap_logicMeta, {std::to_string(metadata)}}});
        return *app.bitmap(object).pixel(0, 0);
    };
    testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_MFLL, {.run = [](PictralData* record) {
        const PlaneLock lock(record->vynInputBuff[0].imageBuffer, kLockReadWrite);
        // Fills just the first row, which is enough for the pixel at 0, 0 that is looked at.
        memset(lock.planes.planes[0].data, 200, lock.planes.planes[0].rowStride);
        return 0;
    }});
    EXPECT_EQ(process(0), 100);  // refused without metadata
    EXPECT_NEAR(process(metadataObject), 200, 3);
    EXPECT_EQ(app.onLoan(), "");
    testalgos::control().on(testalgos::PROCESS, android::ALGO_TYPE_MFLL, {});
}

}  // namespace
