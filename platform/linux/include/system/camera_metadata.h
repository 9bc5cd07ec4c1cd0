#pragma once

// Camera metadata: tagged values in one contiguous block, which can be copied, stored and sent as it stands.
// Functions that give an int return 0 on success. A block from a file or a service is safe for them only after
// validate_camera_metadata_structure has accepted it.

#include <cstddef>
#include <cstdint>

enum { TYPE_BYTE, TYPE_INT32, TYPE_FLOAT, TYPE_INT64, TYPE_DOUBLE, TYPE_RATIONAL, NUM_TYPES };

enum camera_metadata_tag : uint32_t {
#define CAMERA_TAG(id, name, type) name = id,
#include <system/camera_metadata_tags.def>
};

// Values of the tags that stand for a choice.
enum {
    ANDROID_CONTROL_AE_MODE_OFF = 0,
    ANDROID_CONTROL_AE_MODE_ON = 1,
    ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH = 3,
    ANDROID_CONTROL_AWB_MODE_OFF = 0,
    ANDROID_CONTROL_AWB_MODE_AUTO = 1,
    ANDROID_CONTROL_CAPTURE_INTENT_PREVIEW = 1,
    ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE = 2,
    ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT = 4,
    ANDROID_FLASH_MODE_OFF = 0,
    ANDROID_FLASH_MODE_SINGLE = 1,
    ANDROID_FLASH_STATE_UNAVAILABLE = 0,
    ANDROID_FLASH_STATE_FIRED = 3,
    ANDROID_NOISE_REDUCTION_MODE_OFF = 0,
    ANDROID_NOISE_REDUCTION_MODE_FAST = 1,
    ANDROID_NOISE_REDUCTION_MODE_HIGH_QUALITY = 2,
    ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MONOCHROME = 12,
    ANDROID_REQUEST_AVAILABLE_CAPABILITIES_ULTRA_HIGH_RESOLUTION_SENSOR = 16,
    ANDROID_REQUEST_AVAILABLE_DYNAMIC_RANGE_PROFILES_MAP_STANDARD = 1,
    ANDROID_SENSOR_PIXEL_MODE_DEFAULT = 0,
    ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGGB = 0,
    ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GRBG = 1,
    ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GBRG = 2,
    ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_BGGR = 3,
    ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGB = 4,
    ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_MONO = 5,
    ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_NIR = 6,
    ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_UNKNOWN = 0,
    ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_REALTIME = 1,
    ANDROID_SHADING_MODE_OFF = 0,
    ANDROID_SHADING_MODE_FAST = 1
};

struct camera_metadata;
typedef struct camera_metadata camera_metadata_t;

struct camera_metadata_rational_t {
    int32_t numerator, denominator;
};

// One entry; data points into the block.
struct camera_metadata_entry_t {
    size_t index;
    uint32_t tag;
    uint8_t type;
    size_t count;
    union {
        uint8_t* u8;
        int32_t* i32;
        float* f;
        int64_t* i64;
        double* d;
        camera_metadata_rational_t* r;
    } data;
};
struct camera_metadata_ro_entry_t {
    size_t index;
    uint32_t tag;
    uint8_t type;
    size_t count;
    union {
        const uint8_t* u8;
        const int32_t* i32;
        const float* f;
        const int64_t* i64;
        const double* d;
        const camera_metadata_rational_t* r;
    } data;
};
typedef camera_metadata_entry_t camera_metadata_entry;
typedef camera_metadata_ro_entry_t camera_metadata_ro_entry;

extern "C" {

size_t calculate_camera_metadata_size(size_t entries, size_t data);
size_t get_camera_metadata_size(const camera_metadata_t* block);  // of the whole block, unused room included
size_t get_camera_metadata_entry_count(const camera_metadata_t* block);
size_t get_camera_metadata_data_count(const camera_metadata_t* block);

// Blocks of their own come from malloc.
camera_metadata_t* allocate_camera_metadata(size_t entries, size_t data);
camera_metadata_t* clone_camera_metadata(const camera_metadata_t* source);
void free_camera_metadata(camera_metadata_t* block);

// Into the caller's memory, aligned to 8; null when it is too small. A copy has no room for further entries.
camera_metadata_t* place_camera_metadata(void* memory, size_t bytes, size_t entries, size_t data);
camera_metadata_t* copy_camera_metadata(void* memory, size_t bytes, const camera_metadata_t* source);

// Accepts a block that lies whole within *bytes; null: within the size that it states itself.
int validate_camera_metadata_structure(const camera_metadata_t* block, const size_t* bytes);

// -2: no such tag. Of several entries with the tag, the first.
int find_camera_metadata_entry(camera_metadata_t* block, uint32_t tag, camera_metadata_entry_t* out);
int find_camera_metadata_ro_entry(const camera_metadata_t* block, uint32_t tag, camera_metadata_ro_entry_t* out);
int get_camera_metadata_entry(camera_metadata_t* block, size_t index, camera_metadata_entry_t* out);
int get_camera_metadata_ro_entry(const camera_metadata_t* block, size_t index, camera_metadata_ro_entry_t* out);

// A change fails whole, leaving the block as it was, when there is no room. Entries taken before a change are stale.
int append_camera_metadata(camera_metadata_t* block, const camera_metadata_t* source);
int add_camera_metadata_entry(camera_metadata_t* block, uint32_t tag, const void* data, size_t count);
int update_camera_metadata_entry(camera_metadata_t* block, size_t index, const void* data, size_t count,
                                 camera_metadata_entry_t* out);
int delete_camera_metadata_entry(camera_metadata_t* block, size_t index);
int sort_camera_metadata(camera_metadata_t* block);  // makes look-ups fast

}  // extern "C"
