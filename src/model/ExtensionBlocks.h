#pragma once

// The side data that a result carries beside its picture. Its parameters name each block by address and size; the
// client gets the blocks behind the JPEG or as byte arrays of their own.

#include <pictral/PictralData.h>

#include <cstdint>
#include <initializer_list>

namespace android {

enum ExtensionFlags : uint8_t {
    EXT_WATERMARK_GROUP = 1,  // in the file under "wtmk", the others under "jxrs"
    EXT_WHEN_PRESENT = 2,     // the others stand in the file even when empty
    EXT_IN_QUICK_JPEG = 4,    // also behind the quick picture of a deferred capture
    EXT_HANDED_OVER = 8,      // a traced block that no record owns: see freeExtensionBlocks
    EXT_CLIENT_WATERMARK = EXT_WATERMARK_GROUP | EXT_WHEN_PRESENT | EXT_IN_QUICK_JPEG | EXT_HANDED_OVER,
};

enum ExtensionBlockId : uint8_t {
#define EXTENSION_BLOCK(id, ...) id,
#include "model/ExtensionBlocks.def"
};

struct ExtensionBlock {
    const char *addressKey, *sizeKey;  // in the result's parameters
    const char* fileKey;               // null: not in files
    const char* arrayKey;              // of the client's byte array; null: none
    uint8_t flags;
};
// Indexed by ExtensionBlockId; in the order of the file.
inline constexpr ExtensionBlock kExtensionBlocks[] = {
#define EXTENSION_BLOCK(id, addressKey, sizeKey, fileKey, arrayKey, flags) \
    {addressKey, sizeKey, fileKey, arrayKey, flags},
#include "model/ExtensionBlocks.def"
};

// The order in which the client is asked for byte arrays.
inline constexpr ExtensionBlockId kExtensionArrays[] = {
    EXT_LINEAR_MASK,
    EXT_SRC_LINEAR_MASK,
    EXT_LOCAL_HDR_DATA,
    EXT_SRC_IMAGE,
    EXT_SRC_IMAGE_BLOCK,
    EXT_SRC_CROP_REGION,
    EXT_HDR_TRANSFORM,
    EXT_FINAL_OUT_SIZE,
    EXT_WATERMARK,
    EXT_WATERMARK_COLOR,
    EXT_WATERMARK_CONFIG,
    EXT_WATERMARK_CAPTURE,
    EXT_WATERMARK_CAPTURE_INFO,
    EXT_REAR_DEPTH,
    EXT_REAR_SPOTLIGHT,
    EXT_FRONT_DEPTH,
    EXT_FRONT_SEGMENT,
    EXT_FRONT_HAIR_MASK,
    EXT_FRONT_MATTE_INFO,
    EXT_FRONT_NEG_EV_IMAGE,
    EXT_FILTER,
    EXT_REAR_DEPTH_CONFIG,
    EXT_FRONT_DEPTH_CONFIG,
    EXT_MESH_COORD,
    EXT_MESH_COORD_CONFIG,
    EXT_FILTER_INFO,
    EXT_GROUP_PHOTO_INFO,
    EXT_GROUP_PHOTO_DATA,
    EXT_GROUP_PHOTO_DEVICE,
    EXT_FACE_RESTORE,
    EXT_WATERMARK_MASTER,
    EXT_UHDR_GAINMAP,
    EXT_UHDR_INFO,
    EXT_BASIC_TONE,
    EXT_VIGNETTE_TABLE,
    EXT_TONE_LIMIT_TABLE,
};

// What "exif_tag_flags" tells the client's gallery of a picture.
enum ExifTagFlag : int32_t {
    TAG_FLAG_DEPTH = 0x10000,
    TAG_FLAG_WATERMARK = 0x20000,
    TAG_FLAG_LOCAL_HDR = 0x40000,
    TAG_FLAG_ULTRA_HDR = 0x200000,
    TAG_FLAG_GROUP_PHOTO = 0x400000,
    TAG_FLAG_LIVE_PHOTO = 0x800000,
    TAG_FLAG_BURST = 0x4000000,
    TAG_FLAG_FACE_RESTORE = 0x8000000,
    TAG_FLAG_DEFERRED_QUICK = 0x10000000,
    TAG_FLAG_HEIF_GAINMAP = 0x20000000,
};

// Names the blocks of a record in the parameters of its result. Nothing is copied: a block stays where it is until the
// data callback has returned.
class ExtensionEntries {
public:
    explicit ExtensionEntries(KV& params) : mParams(params) {}

    // False, without entries, for a null address.
    bool add(ExtensionBlockId id, const void* address, int64_t size);
    // Those that the capture's parameters name already.
    void addNamed(const PictralData& data, std::initializer_list<ExtensionBlockId> ids);

    void addWatermark(const PictralData& data);
    void addWatermarkCapture(const PictralData& data);
    void addWatermarkColor(const PictralData& data);

    void finish(const PictralData& data);  // "exif_tag_flags" and "extend_data_size"

    uint32_t total = 0;  // bytes of all blocks
    int32_t flags = 0;   // of ExifTagFlag

private:
    KV& mParams;
};

// The blocks that no record owns are freed by the sender of a result, once the data callback has returned; it then
// takes them out of the capture's parameters, too. The end of a capture frees what is still there.
void freeExtensionBlocks(const KV& params);
KV takeExtensionBlocks(VYNParamsHolder& params);  // the pairs that it took out
// Gives the parameters of a quick picture, copied from those of its capture, blocks of their own.
void copyExtensionBlocks(VYNParamsHolder& params);

}  // namespace android
using android::copyExtensionBlocks;
using android::ExifTagFlag;
using android::ExtensionBlock;
using android::ExtensionBlockId;
using android::ExtensionEntries;
using android::ExtensionFlags;
using android::freeExtensionBlocks;
using android::kExtensionArrays;
using android::kExtensionBlocks;
using android::takeExtensionBlocks;
using enum android::ExifTagFlag;
using enum android::ExtensionBlockId;
using enum android::ExtensionFlags;
