#pragma once

// A capture whose first frames carry the crop tags of either platform.

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include <pictral/VYNCropUtils.h>

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

class CropTest : public testing::Test {
protected:
    enum Platform { Qualcomm, MediaTek };
    using Words = std::vector<int32_t>;
    using Params = std::map<std::string, std::string>;
    struct Camera {
        int32_t id, master;
        RECT crop, fov, active;
    };

    // The platform is settled by the first question for it, so a process has but one.
    bool runsOn(Platform platform) {
        standin::property("ro.hardware", platform == Qualcomm ? "qcom" : "mt6991");
        return isQcomPlatform() == (platform == Qualcomm);
    }

    void configure(const std::string& entries) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", "{" + entries + "}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }

    // A new capture with two frames of this size.
    void create(uint32_t width, uint32_t height, const Params& params = {}) {
        data = std::make_unique<PictralData>();
        data->pVendorTAG = &tags;
        data->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        for (const auto& [key, value] : params) data->pParamsHolder->set(key, value);
        data->frameNum = 2;
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, 17, &data->vynInputBuff[i].imageBuffer,
                                                          0x20003, "test", 1),
                      0);
            const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> made(
                allocate_camera_metadata(16, 300000), free_camera_metadata);
            const std::vector<uint8_t> room(280000);
            add_camera_metadata_entry(made.get(), tagOf("room", TYPE_BYTE), room.data(), room.size());
            data->logicMetadata[i] = VYNMetadata::copyMetadata(made.get());
            VYNMetadata::setMetadata(data->logicMetadata[i], tagOf("room", TYPE_BYTE), room.data(), 8);
        }
    }

    uint32_t tagOf(const std::string& name, int type) {
        const auto [tag, isNew] = tags.emplace(name, 0x80000000 + uint32_t(tags.size()));
        if (isNew) standin::tagTypes({{tag->second, type}});
        return tag->second;
    }
    void setBytes(const std::string& name, const void* bytes, size_t size, int index = 0) {
        ASSERT_EQ(VYNMetadata::setMetadata(data->logicMetadata[index], tagOf(name, TYPE_BYTE), bytes, int(size)), 0);
    }
    void setWords(const std::string& name, const Words& words, int index = 0) {
        if (!words.empty()) setBytes(name, words.data(), 4 * words.size(), index);
    }
    void setRegions(const RECT& crop, const RECT& active) {
        setWords("com.qti.cropregions.crop_regions", {9, 9, 9, 9, crop.left, crop.top, crop.width, crop.height, 9, 9, 9,
                                                      9, active.left, active.top, active.width, active.height});
    }

    // A record of several cameras, in the form of the tag. A smaller size cuts it off.
    void setCameras(const std::string& name, const std::vector<Camera>& cameras, int inputs, size_t size = 0,
                    int index = 0) {
        const bool isZoom = name == "com.kelmar.vyn.optical.zoom.param";
        const size_t stride = isZoom ? 136 : 13896;
        std::vector<uint8_t> record(isZoom ? 8 + cameras.size() * stride : 111192);
        record[4] = uint8_t(inputs);
        for (size_t i = 0; i < cameras.size(); ++i) {
            auto put = [&](size_t at, const auto& value) { memcpy(&record[i * stride + at], &value, sizeof(value)); };
            put(isZoom ? 12 : 20, cameras[i].id);
            put(isZoom ? 20 : 24, cameras[i].master);
            if (isZoom)
                put(40, cameras[i].crop);
            else
                put(52, cameras[i].crop.width);
            put(isZoom ? 56 : 76, cameras[i].fov);
            put(isZoom ? 92 : 176, cameras[i].active);
        }
        setBytes(name, record.data(), size ? size : record.size(), index);
    }

    void setTurbo(const __tag_rect& rect) { static_cast<__tag_rect&>(data->cropRect) = rect; }

    standin::Phone phone;
    VYNVendorTagMap tags;
    std::unique_ptr<PictralData> data;  // frees what it owns before the tags go
};

// For what both platforms answer in their own way.
class EachPlatformCropTest : public CropTest, public testing::WithParamInterface<int> {
protected:
    void SetUp() override {
        if (!runsOn(Platform(GetParam()))) GTEST_SKIP() << "this process is the other platform's";
    }
};
