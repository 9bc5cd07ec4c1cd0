// Where faces, objects and the focus window of a capture are in the output of a step.

#include "offline/HardwareTest.h"
#include "offline/HwRequest.h"

namespace {

constexpr char kFaces[] = "com.kelmar.vyn.capture.HalInputFaceROI";
constexpr char kObjects[] = "com.kelmar.vyn.capture.HalInputMultiObjects";
// Byte offsets in the two records: the number of rectangles, the first face, the first object and
// the first object's type. Faces follow each other every 24 bytes and objects every 1204, which
// the tests pass as the stride.
constexpr size_t kCount = 8, kFirstFace = 260, kFirstObject = 96, kFirstType = 44;

// Writes regions as raw bytes into the metadata of slot 0, has coordinateROI() change them there,
// and reads them back.
class HardwareRegions : public HardwareTest {
protected:
    using Params = std::vector<std::pair<const char*, const char*>>;

    // A frame of 4000 x 3000 of which the output shows all.
    HardwareRegions() { create({}, CAP_MODE_COMMON); }
    // Starts from a new record, so regions and tags of a test have to be set after this call.
    void create(const Params& params, VYNCapMode mode) {
        reset();
        data->capMode = mode;
        add(kNv21);
        for (const auto& [key, value] : params) data->pParamsHolder->set(key, value);
        set<int32_t>(0, tagOf("org.quic.camera2.ref.cropsize.RefCropSize"), {4000, 3000});
        std::vector<uint8_t> regions(64);
        // The window equals the reference size, so the crop itself neither shifts nor scales; what
        // changes comes from the zoom or the output size.
        const RECT window{0, 0, 4000, 3000};
        memcpy(&regions[16], &window, sizeof(window));
        set(0, tagOf("com.qti.cropregions.crop_regions", TYPE_BYTE), regions);
    }
    void put(const char* name, size_t size, size_t first, size_t stride, const std::vector<RECT>& rects) {
        std::vector<uint8_t> record(size);
        record[kCount] = uint8_t(rects.size());
        for (size_t i = 0; i < rects.size(); ++i) memcpy(&record[first + i * stride], &rects[i], sizeof(RECT));
        if (first == kFirstObject) record[kFirstType + 4] = 4;  // the second one is the whole scene
        set(0, tagOf(name, TYPE_BYTE), record);
    }
    // The buffer has the size of the longer record and so serves both. Rectangles come back as
    // text, left, top, width and height, so that whole lists can be compared and a mismatch is
    // readable.
    std::vector<std::string> take(const char* name, size_t first, size_t stride) {
        std::vector<uint8_t> record(12128);
        VYNMetadata::getRecord(data->logicMetadata[0], tags, name, record.data(), record.size());
        std::vector<std::string> rects;
        for (size_t i = 0; i < record[kCount]; ++i) {
            RECT rect;
            memcpy(&rect, &record[first + i * stride], sizeof(rect));
            rects.push_back(std::to_string(rect.left) + " " + std::to_string(rect.top) + " " +
                            std::to_string(rect.width) + " " + std::to_string(rect.height));
        }
        return rects;
    }
    // With the default size input and output are equal, so only the zoom can drop a face.
    void coordinate(uint32_t width = 4000, uint32_t height = 3000) {
        const OfflineBufferInfos infos{17, 4000, 3000, 4032, 3008, 17, width, height, 0, 0};
        coordinateROI(data.get(), &infos, data->logicMetadata[0], false);
    }
};

// Three faces: in the middle of the picture, at the edge of its half, and in its corner.
TEST_F(HardwareRegions, FacesOutsideTheZoomedPictureAreLeftOut) {
    struct Case {
        const char* name;
        VYNCapMode mode;
        int32_t role;
        Params params;
        size_t kept;
    };
    // Holds for all cases, so the plain portrait case, which keeps three faces, shows that this
    // entry alone doesn't crop.
    configure({{"com.kelmar.vyn.support.bokeh2x.binning", 1}});
    for (const Case& test : {
             Case{"not zoomed", CAP_MODE_COMMON, 1, {}, 3},
             Case{"twice", CAP_MODE_COMMON, 1, {{"zoom_ratio", "2"}}, 2},
             Case{"a bit more", CAP_MODE_COMMON, 1, {{"zoom_ratio", "2.1"}}, 1},
             Case{"by another camera", CAP_MODE_COMMON, 2, {{"zoom_ratio", "2"}}, 3},
             Case{"half of it in the sensor",
                  CAP_MODE_COMMON,
                  1,
                  {{"zoom_ratio", "4"}, {"capture_feature_type", "52"}},
                  2},
             Case{"front camera", CAP_MODE_FRONT_COMMON, 1, {{"zoom_ratio", "3"}}, 3},
             Case{"portrait", CAP_MODE_PORTRAIT, 1, {{"zoom_ratio", "3"}}, 3},
             Case{"portrait of a binned sensor",
                  CAP_MODE_PORTRAIT,
                  1,
                  {{"operation_mode", "32816"}, {"previewdecision_sensor_mode", "3"}},
                  2},
         }) {
        SCOPED_TRACE(test.name);
        create(test.params, test.mode);
        set<int32_t>(0, tagOf("com.kelmar.vyn.sat.snapshot.master.pipeline"), {test.role});
        // Zoomed twice, the picture shows 1000 to 3000 across and 750 to 2250 down. The second
        // face ends exactly at 1000 and 750 and is kept; at 2.1 the left edge is near 1048 and it
        // goes.
        put(kFaces, 12072, kFirstFace, 24, {{1900, 1400, 200, 200}, {900, 700, 100, 50}, {10, 10, 50, 50}});
        coordinate();
        EXPECT_EQ(take(kFaces, kFirstFace, 24).size(), test.kept);
    }
}

TEST_F(HardwareRegions, AllMoveAlike) {
    const RECT place{2000, 1500, 400, 300};
    put(kFaces, 12072, kFirstFace, 24, {place, {3900, 2900, 400, 400}});
    put(kObjects, 12128, kFirstObject, 1204, {place, place, {-100, 100, 50, 50}});
    set<int32_t>(0, tagOf("com.kelmar.af.focus.roi"), {7, 2000, 1500, 2400, 1800, 9});
    // An output of 16:9 shows 2250 of the 3000 rows, so 375 are cut off at the top before halving:
    // 1500 becomes 562.5, rounded to 563.
    coordinate(2000, 1125);  // half the size, without a strip above and below
    // The second face would start at 1950 and 1263. It is clipped to 2000 x 1125, which leaves a
    // width of 50 and no height, yet it stays in the list.
    EXPECT_EQ(take(kFaces, kFirstFace, 24), (std::vector<std::string>{"1000 563 200 150", "1950 1125 50 0"}));
    const auto objects = take(kObjects, kFirstObject, 1204);
    // The third object lies left of the picture but still counts: objects are not dropped as faces
    // are.
    ASSERT_EQ(objects.size(), 3u);
    EXPECT_EQ(objects[0], "1000 563 200 150");
    // Its type marks it as the whole scene, so its numbers stay.
    EXPECT_EQ(objects[1], "2000 1500 400 300");
    int32_t focus[6];
    VYNMetadata::getRecord(data->logicMetadata[0], tags, "com.kelmar.af.focus.roi", focus, sizeof(focus));
    // Here the four inner numbers are left, top, right and bottom, so all are moved as points:
    // 1800 becomes 712.5 and then 713. The first and the last number are no coordinates and stay.
    EXPECT_EQ((std::vector(focus, focus + 6)), (std::vector{7, 1000, 563, 1200, 713, 9}));
}

TEST_F(HardwareRegions, NothingMovesWhereTheCropIsUnknown) {
    put(kFaces, 12072, kFirstFace, 24, {{2000, 1500, 400, 300}});
    // The window would take bytes 16 to 31, so a record of 20 bytes is too short for it. With a
    // window the face would have become 1000 750 200 150.
    set<uint8_t>(0, tagOf("com.qti.cropregions.crop_regions"), std::vector<uint8_t>(20));
    coordinate(2000, 1500);
    EXPECT_EQ(take(kFaces, kFirstFace, 24), std::vector<std::string>{"2000 1500 400 300"});
}

}  // namespace
