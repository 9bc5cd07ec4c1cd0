#include "model/ExtensionBlocks.h"
#include "base/VYNJsonParser.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNMemTrace.h>
#include <standin.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>
#include <set>
#include <string>
#include <utility>

namespace {

void* block(size_t size) { return memset(VYN_MALLOC(size), 'b', size); }

// A capture that has ended, and the entries of its result.
class ExtensionBlocks : public testing::Test {
protected:
    ExtensionBlocks() : algo(nullptr, nullptr, nullptr, false) {
        data.pParamsHolder = new VYNParamsHolderImpl;
        data.pVendorTAG = &tags;
        data.allocSideRecords();
        standin::logTo([this](int, const char*, const char* text) { log += text; });
    }
    ~ExtensionBlocks() override {
        standin::logTo(nullptr);
        freeExtensionBlocks(result.params);
    }

    void set(const char* key, const std::string& value) { data.pParamsHolder->set(key, value); }
    void setBlock(const char* name, size_t size) {
        set((std::string(name) + ".addr").c_str(), std::to_string(reinterpret_cast<long>(block(size))));
        set((std::string(name) + ".size").c_str(), std::to_string(size));
    }

    // The blocks' address keys in order, and other entries as key=value.
    std::string deliver() {
        freeExtensionBlocks(result.params);
        result.params.clear();
        log.clear();
        algo.setExtenderFile(&result, &data);
        std::string text;
        for (const auto& pair : result.params) {
            const auto named = [&](const char* ExtensionBlock::*which) {
                return std::any_of(std::begin(kExtensionBlocks), std::end(kExtensionBlocks),
                                   [&](const auto& entry) { return entry.*which == pair.key; });
            };
            if (named(&ExtensionBlock::addressKey))
                text += pair.key + " ";
            else if (!named(&ExtensionBlock::sizeKey))
                text += pair.key + "=" + pair.value + " ";
        }
        return text;
    }
    std::string value(const char* key) const { return VYNParamsHolder::get(result.params, key); }

    std::string log;
    VYNVendorTagMap tags;
    AlgoInterface algo;
    PictralData data;
    callback_data_t result;
};

VYNBuffer* stream(size_t size) {
    auto* made = VYN_NEW(VYNBuffer);
    made->data.resize(size);
    made->size = size + 16;
    return made;
}

}  // namespace

TEST_F(ExtensionBlocks, APlainResultHasOnlyTheBeautyParameters) {
    EXPECT_EQ(deliver(), "fb_param_addr exif_tag_flags=0 extend_data_size=88 ");
    EXPECT_EQ(value("fb_param_size"), "88");
    EXPECT_EQ(value("fb_param_addr"), std::to_string(reinterpret_cast<long>(&data.fbParam)));
}

TEST_F(ExtensionBlocks, LocalHdrComesBeforeUltraHdr) {
    LocalHDRInfo& hdr = *data.pLocalHDRInfo;
    hdr.localHdrValid = hdr.asUltraHdr = 1;
    set("ultra_hdr_enable", "1");
    EXPECT_EQ(deliver().substr(0, 13), "kelmar_scale=");
    EXPECT_EQ(value("exif_tag_flags"), "2097152");
    EXPECT_EQ(log.find("srcLinearMask"), std::string::npos);

    hdr.asUltraHdr = 0;
    EXPECT_EQ(deliver().find("linear_mask"), std::string::npos);
    EXPECT_EQ(value("exif_tag_flags"), "0");

    hdr.linearMaskEncodingBuffer = stream(1000);
    data.capMode = CAP_MODE_PORTRAIT;
    EXPECT_NE(
        deliver().find(" cb_timer_local_hdr_process_result=0 linear_mask_addr local_hdr_data_addr fb_param_addr "),
        std::string::npos);
    EXPECT_EQ(value("linear_mask_size"), "1000") << "the stream is shorter than it says";
    EXPECT_EQ(value("exif_tag_flags"), "262144");
    EXPECT_EQ(value("extend_data_size"), std::to_string(1000 + 144 + 88));
    EXPECT_NE(log.find("srcLinearMaskEncodingBuffer is NULL"), std::string::npos);

    hdr.asUltraHdr = 1;
    hdr.srcLinearMaskEncodingBuffer = stream(10);
    EXPECT_NE(deliver().find(" local_hdr_data_addr src_linear_mask_addr fb_param_addr "), std::string::npos);
}

TEST_F(ExtensionBlocks, UltraHdrInHeifNeedsItsGainMap) {
    set("ultra_hdr_enable", "1");
    EXPECT_EQ(deliver(), "fb_param_addr exif_tag_flags=2097152 extend_data_size=88 ") << "without a record";
    EXPECT_NE(log.find("hdrTransformData is NULL"), std::string::npos);

    data.pUltraHDRInfo = VYN_NEW(UltraHDRInfo);
    data.pUltraHDRInfo->hdrTransformData = static_cast<HdrTransformData*>(block(sizeof(HdrTransformData)));
    data.pUltraHDRInfo->hdrTransformData->first = 1.0f;
    set("heif_enable", "1");
    EXPECT_EQ(deliver(), "hdr_transform_data fb_param_addr exif_tag_flags=0 extend_data_size=2252 ");

    auto* gainmap = data.pUltraHDRInfo->pGainmap = VYN_NEW(UltraHDRGainmap);
    gainmap->pEncodedBuffer = VYN_NEW(VYNData);
    *gainmap->pEncodedBuffer = {static_cast<uint8_t*>(block(50)), 50};
    gainmap->metadata = static_cast<GainmapMetadata*>(block(sizeof(GainmapMetadata)));
    EXPECT_EQ(deliver(),
              "hdr_transform_data uhdr_gainmap_addr uhdr_info_addr fb_param_addr exif_tag_flags=536870912 "
              "extend_data_size=2382 ");
}

TEST_F(ExtensionBlocks, ToolsForALaterEditNeedTheSourceImage) {
    data.pFrontDepth->segment = {block(7), 7};
    data.pRearDepth->depth = block(5);
    data.pRearDepth->depthSize = 5;
    data.filterData = block(3);
    data.filterDataSize = 3;
    data.filterInfo[24] = 1;
    data.basicToneInfo = block(8216);
    data.finalOutWidth = 4000;
    set("upscale_cropped", "1");
    EXPECT_EQ(deliver(), "fb_param_addr exif_tag_flags=0 extend_data_size=88 ");

    data.pSrcUltraHDRInfo->jpegrData = {static_cast<uint8_t*>(block(9)), 9};
    EXPECT_EQ(deliver(),
              "src_image_addr rear_depth_addr rear_depth_config_addr front_segment_addr front_depth_config_addr "
              "src_image_crop_region filter_addr meishe_filter_info basictone_info_addr fb_param_addr "
              "exif_tag_flags=65536 extend_data_size=" +
                  std::to_string(9 + 5 + 27260 + 7 + 544 + 20 + 3 + 128 + 8216 + 88) + " ");

    VYN_FREE(std::exchange(data.pRearDepth->depth, nullptr));
    data.finalOutHeight = 3000;
    const std::string keys = deliver();
    EXPECT_NE(keys.find(" final_out_image_info_addr "), std::string::npos);
    EXPECT_EQ(value("exif_tag_flags"), "0") << "a segmentation is no depth";
    const auto* size = reinterpret_cast<const uint32_t*>(std::stol(value("final_out_image_info_addr")));
    EXPECT_EQ(size[0], 4000u);
    EXPECT_EQ(size[1], 3000u);
}

TEST_F(ExtensionBlocks, WatermarksComeFromTheRecordAndFromItsParameters) {
    data.watermarkImage = block(1000);
    data.watermarkImageSize = 1000;
    data.watermarkCaptureImage.encoded = {static_cast<uint8_t*>(block(11)), 11};
    data.watermarkColorInfo.first = 0.5f;
    setBlock("watermark.director", 40);
    setBlock("watermark.filter", 30);
    set("watermark.filter.size", "many");
    set("watermark.device.size", "7");
    EXPECT_EQ(deliver(),
              "watermark_addr watermark_config_addr watermark_capture_addr watermark_capture_info_addr fb_param_addr "
              "watermark.director.addr watermark.filter.addr exif_tag_flags=131072 extend_data_size=" +
                  std::to_string(1000 + 20 + 11 + 20 + 88 + 40) + " ");
    EXPECT_EQ(value("watermark.filter.size"), "many");
    takeExtensionBlocks(*data.pParamsHolder);
    EXPECT_FALSE(data.pParamsHolder->contains("watermark.director.addr"));

    data.watermarkColorInfo.first = 1;
    EXPECT_NE(deliver().find("fb_param_addr watermark.color.addr exif"), std::string::npos);
}

TEST_F(ExtensionBlocks, GroupPhotosBringTheirFramesSinceVersion15) {
    standin::Phone phone;
    data.groupPhotoDevInfo = block(100);
    set("group_photo_on_off", "1");
    EXPECT_EQ(deliver().find("group_photo"), std::string::npos) << "without a record";
    data.groupInfo = VYN_NEW(GroupPhotoInfo, GroupPhotoInfo{});
    EXPECT_EQ(deliver().find("group_photo"), std::string::npos);
    data.groupInfo->state = 1;
    EXPECT_EQ(deliver(), "fb_param_addr group_photo_info_addr exif_tag_flags=4194304 extend_data_size=81320 ");

    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.vyn.group.photo.version": {"type": "float", "value": [1.5]}})");
    const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
    ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    EXPECT_EQ(deliver().find("group_photo_d"), std::string::npos);
    EXPECT_NE(log.find("GroupPhotoBuffer is NULL"), std::string::npos);
    data.groupPhotoData = static_cast<uint8_t*>(block(60));
    data.groupPhotoDataSize = 60;
    EXPECT_NE(deliver().find(" group_photo_info_addr group_photo_data_addr group_photo_dev_info_addr "),
              std::string::npos);
    EXPECT_EQ(value("extend_data_size"), std::to_string(81232 + 60 + 100 + 88));
}

TEST_F(ExtensionBlocks, SwitchesBecomeFlags) {
    data.capMode = CAP_MODE_MASTER;
    data.faceRestoreResult = block(264);
    for (const char* key :
         {"livephoto_enable", "jpeg_callback_for_defer_job", "defer_job_all_quick_visible", "facerestore_save_result"})
        set(key, "1");
    set("burst_capture_type", "2");
    set("raw_value", "RAW");
    set("capture_mode", "portrait");
    const int flags = 0x800000 | 0x4000000 | 0x8000000 | 0x10000000;
    EXPECT_EQ(deliver(), "fb_param_addr capture_mode_addr facerestore_result_addr exif_tag_flags=" +
                             std::to_string(flags) + " extend_data_size=" + std::to_string(88 + 4 + 264) + " ");
    EXPECT_EQ(value("capture_mode_size"), "9");
    EXPECT_STREQ(reinterpret_cast<const char*>(std::stol(value("capture_mode_addr"))), "portrait");
    set("raw_value", "hq_raw");
    EXPECT_NE(deliver().find(" send_exif_tag_flags=1 "), std::string::npos);
}

// Their copies live and die with the quick picture; what it does not carry stays with the capture alone.
TEST_F(ExtensionBlocks, AQuickPictureGetsWatermarkBlocksOfItsOwn) {
    setBlock("watermark.device", 20);
    set("watermark.params.addr", "0");
    set("aihd_telephoto_addr", std::to_string(reinterpret_cast<long>(block(10))));
    set("aihd_telephoto_size", "10");
    const std::unique_ptr<VYNParamsHolder> quick(data.pParamsHolder->copy());
    copyExtensionBlocks(*quick);
    EXPECT_FALSE(quick->contains("aihd_telephoto_addr"));
    EXPECT_FALSE(quick->contains("watermark.params.addr"));
    const KV copies = takeExtensionBlocks(*quick);
    freeExtensionBlocks(takeExtensionBlocks(*data.pParamsHolder));
    ASSERT_EQ(copies.size(), 2u);
    EXPECT_EQ(memcmp(reinterpret_cast<const void*>(std::stol(copies[0].value)), "bbbbbbbbbbbbbbbbbbbb", 20), 0);
    freeExtensionBlocks(copies);
}

// Every block reaches the client some way, and no array is asked for twice.
TEST(ExtensionTable, ListsAllByteArraysOnce) {
    std::set<int> listed(std::begin(kExtensionArrays), std::end(kExtensionArrays));
    EXPECT_EQ(listed.size(), std::size(kExtensionArrays));
    for (size_t id = 0; id < std::size(kExtensionBlocks); ++id) {
        const ExtensionBlock& entry = kExtensionBlocks[id];
        EXPECT_EQ(entry.arrayKey != nullptr, listed.contains(id)) << entry.addressKey;
        EXPECT_TRUE(entry.fileKey || entry.arrayKey) << entry.addressKey;
    }
}
