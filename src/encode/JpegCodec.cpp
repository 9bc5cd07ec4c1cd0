/*
 * Turns the picture of one input slot into a JPEG, in hardware or in software, and adds the side
 * images and the gain map that go with it. jpegCodecProcess checks its arguments, takes codecMutex
 * and hands the picture to a JpegEncode, whose isWanted, mark and run must be called in that
 * order. run chooses the encoder, finds a buffer, encodes, reads back the EXIF data, finishes the
 * side images and adds the gain map last. jpegCodecRegister has to come first for hardware to be
 * used, and the output buffers of final and quick encodes stay in globals for the next picture.
 */
#include "encode/JpegCodec.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "encode/ImplicitWaterMark.h"
#include "encode/JpegDecode.h"
#include "encode/JpegExif.h"
#include "encode/SideImages.h"
#include "encode/SoftJpeg.h"
#include "offline/HwSteps.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNUltraHdr.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

namespace android {

bool gHWJpegInit = false;
bool gHWB2yInit = false;
// Holds the JPEG of a final encode, and run passes the same pointer to the caller. The next final
// encode therefore writes over that JPEG or replaces its buffer.
AHardwareBuffer* gCodecBuffer = nullptr;
// Serves one encode: ~JpegEncode deletes it, also when the picture is refused or the encode fails.
VYNBuffer* gGainMapEncodingBuffer = nullptr;

namespace {

constexpr char kHardwareSwitch[] = "persist.vendor.camera.jpeghwencode";
constexpr char kHardwareSupport[] = "com.kelmar.vyn.support.hw_jpeg";
constexpr int kCommonVideo = 9;

constinit std::mutex codecMutex;  // held through each encode; over the codec buffers
AHardwareBuffer* gQuickCodecBuffer = nullptr;
// Read by the MTK choice alone; jpegCodecRegister may replace it from the configuration.
uint32_t supportHWjpegMaxHeight = 8192;

// Looks at the first number alone. A missing key gives the caller's own default, and callers
// differ in it for the same key.
bool isSupported(const char* key, bool unset) {
    const auto values = VYNJsonParser::getInts(key, "");
    return values.empty() ? unset : values[0] != 0;
}

bool isUltraHdrConfigured() { return VYNJsonParser::getJsonValue("com.kelmar.vyn.jpegr.enable", false, ""); }

void releaseCodecBuffer(const char* name, AHardwareBuffer*& buffer) {
    if (!buffer) return;
    VYN_LOGI(ALGO_JPEGCODEC, "release %s: %p", name, buffer);
    VYN_BUFFER_RELEASE(std::exchange(buffer, nullptr));
}

// May change data->metaIndex from 1 to 0 when slot 1 has no tuning buffer. run makes its
// JpegRequest after this choice, so orientation and quality then come from the metadata of index
// 0.
bool isHardwareChosenByMTK(PictralData* data) {
    if (data->metaIndex == 1 && !data->vynInputBuff[1].tdataBuffer) {
        VYN_LOGI(ALGO_INTERFACE, "the metaindex is 1, the tdataBuffer is null, change metaindex to 0");
        data->metaIndex = 0;
    }
    VynBufferDesc image;
    camVynBufferDesc(data->vynInputBuff[0].imageBuffer, &image);
    const bool hasTuning = data->vynInputBuff[std::clamp(data->metaIndex, 0, kMaxInputFrames - 1)].tdataBuffer;
    return image.height <= supportHWjpegMaxHeight && !data->param("super_text_enable", false) &&
           (hasTuning || data->param("burst_shot", false));
}

// One picture on its way through the encoder. It stands in input slot 0 meanwhile, whatever slot it came in.
class JpegEncode {
public:
    // The helpers read slot 0, so the picture is moved there. With index 0 the exchange changes
    // nothing.
    JpegEncode(PictralData* record, int inputIndex, int caller) : data(record), callerType(caller), mIndex(inputIndex) {
        exchangeSlots();
    }
    // The same exchange a second time puts both slots back, on each way out of jpegCodecProcess
    // once this object exists.
    ~JpegEncode() {
        exchangeSlots();
        VYN_DELETE(gGainMapEncodingBuffer);
    }
    JpegEncode(const JpegEncode&) = delete;
    JpegEncode& operator=(const JpegEncode&) = delete;

    bool isWanted();
    void mark(int aigcFlag);
    int run(void** jpegBuffer, void* algoLibHandle, unsigned char quality, int mirror);

private:
    void exchangeSlots() {
        std::swap(data->vynInputBuff[0].imageBuffer, data->vynInputBuff[mIndex].imageBuffer);
        std::swap(data->vynInputBuff[0].tdataBuffer, data->vynInputBuff[mIndex].tdataBuffer);
    }
    void makeRoom(AHardwareBuffer*& buffer);
    int encode(AHardwareBuffer*& buffer, void* algoLibHandle, unsigned char quality, int mirror);
    void correctExif(AHardwareBuffer* jpeg);
    void addGainMap(AHardwareBuffer*& jpeg);
    void makeRoomForGainMap(AHardwareBuffer*& jpeg, size_t mapBytes);

    PictralData* const data;
    const int callerType;
    const int mIndex;
    // Filled by isWanted; mark and the buffer sizes in run depend on it.
    VynBufferDesc mImage;
    bool mOnHardware = false;
};

bool JpegEncode::isWanted() {
    camVynBufferDesc(data->vynInputBuff[0].imageBuffer, &mImage);
    const int outputFormat = data->param("output_format", 0);
    return isJpegInputFormat(mImage.format) && outputFormat != 17 && outputFormat != 35;
}

// The mark suits 8-bit samples only.
void JpegEncode::mark(int aigcFlag) {
    if (callerType != JPEG_CALLER_FINAL || (mImage.format != 17 && mImage.format != 35)) return;
    const int debug = vynGetDebugPropInt("kelmar.vyn.implicitwatermark.debug", -1);
    const bool isConfigured =
        aigcFlag >= 0 && VYNJsonParser::getJsonValue("com.kelmar.vyn.implicitwatermark.enable", 0, "") != 0;
    // A debug value of 1 forces the mark, 0 prevents it, and others, such as the default -1, leave
    // it to the flag and the configuration. With aigcFlag -1 and debug 1 the picture is marked. A
    // failed mark doesn't stop the encode.
    if (debug == 1 || (debug != 0 && isConfigured)) ImplicitWaterMark::addWarkMark(data, 0);
}

// A buffer that can't be had leaves the smaller one in place: the picture may still fit.
void JpegEncode::makeRoom(AHardwareBuffer*& buffer) {
    uint32_t limit = jpegSizeLimit(mImage, data->param("super_text_enable", false));
    VYN_LOGI(ALGO_INTERFACE,
             "imageBuffer:%p, gCodecBuffer: %p, gQuickCodecBuffer: %p, callerType: %d, sizeNoPadding: %d, "
             "inputDesc.width: %d, inputDesc.height: %d, limitSize: %d",
             data->vynInputBuff[0].imageBuffer, gCodecBuffer, gQuickCodecBuffer, callerType, mImage.sizeNoPadding,
             mImage.width, mImage.height, limit);
    if (isQcomPlatform() && !data->param("super_text_enable", false)) {
        constexpr uint32_t kExifRoom = 512'000;
        limit += kExifRoom;
        VYN_LOGI(ALGO_INTERFACE, "room for the EXIF segments: %u", kExifRoom);
    }
    VYN_LOGI(ALGO_INTERFACE, "buffer size: %u", limit);

    VynBufferDesc current;
    camVynBufferDesc(buffer, &current);
    // A group photo keeps the buffer its caller gave, whatever its size. For the others a buffer
    // that is large enough is used again.
    if (buffer && (callerType == JPEG_CALLER_GROUP || current.sizeNoPadding >= limit)) return;
    AHardwareBuffer* const old = buffer;
    if (!replaceOutputBuffer(buffer, limit)) return;
    const char* const name = callerType == JPEG_CALLER_FINAL   ? "gCodecBuffer"
                             : callerType == JPEG_CALLER_QUICK ? "gQuickCodecBuffer"
                                                               : "jpegBuffer";
    if (old) VYN_LOGI(ALGO_INTERFACE, "release %s: %p, callerType: %d", name, old, callerType);
    VYN_LOGI(ALGO_INTERFACE, "allocate %s: %p, callerType: %d", name, buffer, callerType);
}

// buffer refers to the global or to run's own variable for a group photo, so a replacement made
// here reaches run. A hardware failure falls through to the software encoder; a missing buffer or
// a failed replacement gives -1.
int JpegEncode::encode(AHardwareBuffer*& buffer, void* algoLibHandle, unsigned char quality, int mirror) {
    if (!buffer) return -1;
    if (mOnHardware) {
        if (hwJpegEncodec(data, buffer, 0, quality, mirror, callerType) == 0) {
            correctExif(buffer);
            return 0;
        }
        VYN_LOGW(ALGO_INTERFACE, "the hardware made no JPEG, the software encoder does");
        mOnHardware = false;
        VynBufferDesc room;
        camVynBufferDesc(buffer, &room);
        if (!replaceOutputBuffer(buffer, room.width)) return -1;  // the hardware may still write into the old one
    }
    void* out = buffer;
    const int status = sw_jpeg_enc(data, &out, algoLibHandle);
    // The software encoder gets the address of the pointer and may change it, so the pointer is
    // taken back whatever the status.
    buffer = static_cast<AHardwareBuffer*>(out);
    return status;
}

// Called for hardware JPEGs only. On MTK a tuning buffer leads to the maker note being rewritten;
// without one, and on Qualcomm, the EXIF data is. Other platforms keep the JPEG as it is.
void JpegEncode::correctExif(AHardwareBuffer* jpeg) {
    if (isMTKPlatform() && data->vynInputBuff[0].tdataBuffer)
        rewriteExifMakerNote(data, jpeg);
    else if (isMTKPlatform() || isQcomPlatform())
        rewriteExifDataInJpeg(data, jpeg);
}

// The JPEG may have filled its buffer.
void JpegEncode::makeRoomForGainMap(AHardwareBuffer*& jpeg, size_t mapBytes) {
    constexpr size_t kDescriptions = 8192;  // of the picture and of its map
    // Relies on codecSize, the length of the JPEG just encoded. With 5,000,000 bytes of JPEG and
    // 2,250,000 of map, 7,258,192 are needed.
    const size_t needed = data->codecSize + mapBytes + kDescriptions;
    BufferRef old;  // goes after its lock
    const PlaneLock from(jpeg, kLockRead);
    if (!from || needed <= from.planes.size || needed > UINT32_MAX) return;
    // Starting from null makes a second buffer and leaves jpeg alone, so each early return keeps
    // the plain JPEG usable. owned frees the new buffer if it can't be locked.
    AHardwareBuffer* larger = nullptr;
    if (!replaceOutputBuffer(larger, static_cast<uint32_t>(needed))) return;
    BufferRef owned(larger);
    {
        // The inner block ends this lock before the buffer is handed over.
        const PlaneLock to(larger, kLockReadWrite);
        if (!to) return;
        memcpy(to.planes.planes[0].data, from.planes.planes[0].data, data->codecSize);
    }
    old.reset(std::exchange(jpeg, owned.release()));
}

// The plain JPEG stays when this fails.
void JpegEncode::addGainMap(AHardwareBuffer*& jpeg) {
    const UltraHDRInfo* const info = data->pUltraHDRInfo;
    const bool hasLocalMap =
        callerType == JPEG_CALLER_FINAL && gGainMapEncodingBuffer && !gGainMapEncodingBuffer->data.empty();
    const bool isUltraHdr = info && data->param("ultra_hdr_enable", false) &&
                            ((info->pGainmap && info->pGainmap->image) || data->param("dolby_enable", false));
    if (!hasLocalMap && !isUltraHdr) return;
    size_t mapBytes = hasLocalMap ? gGainMapEncodingBuffer->data.size() : 0;
    if (isUltraHdr) {
        const buffer_info_t* const map = info->pGainmap ? info->pGainmap->image : nullptr;
        // One of three channels, made of the picture, has a pixel for 16 of its.
        const size_t own = map ? size_t{map->stride} * map->height : size_t{3} * mImage.width * mImage.height / 16;
        mapBytes = std::max(mapBytes, own);
    }
    makeRoomForGainMap(jpeg, mapBytes);
    // A failure here is logged and goes no further: run still returns the status of the encode,
    // which was 0.
    const int status = VYNUltraHdr::jpegrCodec(data, jpeg, hasLocalMap ? gGainMapEncodingBuffer : nullptr, callerType);
    if (status != 0) VYN_LOGE(ALGO_INTERFACE, "no gain map in the JPEG, status: %d", status);
}

int JpegEncode::run(void** jpegBuffer, void* algoLibHandle, unsigned char quality, int mirror) {
    if (data->param("high_definition_picture_size", 0) == 16320 ||
        (data->param("burst_shot", false) && data->param("first_burst", false)))
        generateQuickView(data);
    mOnHardware = isHWJpegCodec(data, callerType);

    const bool hasSideImages = callerType == JPEG_CALLER_FINAL || callerType == JPEG_CALLER_QUICK;
    const JpegRequest request(*data);
    // Must be joined before run ends: destroying a joinable thread terminates the process, and the
    // lambda uses request by reference. Don't add a return between its start and the join.
    std::thread sideEncoder;
    if (hasSideImages && mOnHardware) {
        try {
            // The last argument is true once in a run with side images: here on the thread, or in
            // the later call if no thread was started.
            sideEncoder = std::thread([this, &request] { paralswEncoder(data, request, true); });
        } catch (const std::system_error&) {
            VYN_LOGW(ALGO_INTERFACE, "no thread for the side images, they are encoded afterwards");
        }
    }

    // The buffer of a group photo is the caller's from the start, also when the encode fails.
    AHardwareBuffer* ofGroup = static_cast<AHardwareBuffer*>(*jpegBuffer);
    // A reference, so that new buffers made by makeRoom, encode or addGainMap land in the global
    // itself.
    AHardwareBuffer*& buffer = callerType == JPEG_CALLER_FINAL   ? gCodecBuffer
                               : callerType == JPEG_CALLER_QUICK ? gQuickCodecBuffer
                                                                 : ofGroup;
    makeRoom(buffer);
    const int status = encode(buffer, algoLibHandle, quality, mirror);
    // After a failure the pointer of a final or quick caller stays untouched. A group caller gets
    // the buffer back even then, because encode may have replaced the one it passed in.
    if (status == 0 || callerType == JPEG_CALLER_GROUP) *jpegBuffer = buffer;
    VYN_LOGI(ALGO_INTERFACE, "%s, jpegBuffer: %p, end", mOnHardware ? "hwJpegEncodec" : "sw_jpeg_enc", *jpegBuffer);
    if (status == 0) {
        decodeInfoFromExif(buffer, data->codecSize, data->pParamsHolder);
        fillGroupInfoFromExif(buffer, data);
    }

    const bool ranBeside = sideEncoder.joinable();
    if (ranBeside) sideEncoder.join();
    // With a thread already joined, this call passes false and does just the remainder; otherwise
    // it does all the work.
    if (hasSideImages) paralswEncoder(data, request, !ranBeside);
    if (status == 0) {
        // This may move the JPEG into a larger buffer, so the caller's pointer is set once more
        // afterwards.
        addGainMap(buffer);
        *jpegBuffer = buffer;
    }
    VYN_LOGI(ALGO_INTERFACE, "SW&HW encode end");
    return status;
}

}  // namespace

JpegRequest::JpegRequest(const PictralData& data) {
    // metaIndex is clamped so that it can't reach outside the metadata array. Values missing from
    // the metadata keep their defaults, and a quality above 100 becomes 100.
    const camera_metadata* metadata = data.logicMetadata[std::clamp(data.metaIndex, 0, kMaxInputFrames - 1)];
    orientation = VYNMetadata::getValue(metadata, ANDROID_JPEG_ORIENTATION, orientation);
    quality = std::min<uint8_t>(VYNMetadata::getValue(metadata, ANDROID_JPEG_QUALITY, quality), 100);
}

uint32_t jpegSizeLimit(const VynBufferDesc& image, bool isSuperText) {
    if (isSuperText) return 3 * image.width * image.height;
    // Small pictures get relatively more room. At a width of 4000, a sizeNoPadding of 18,000,000
    // gives 23,400,000; at 1920 or less the factor is 1.5.
    return static_cast<uint32_t>((image.width < 1921 ? 1.5 : 1.3) * image.sizeNoPadding);
}

int jpegCodecRegister(void* data) {
    VYN_LOGI(ALGO_JPEGCODEC, "init jpeg codec");
    const bool isSwitchedOff = vynGetDebugPropInt(kHardwareSwitch, -1) == 0;
    // A missing key counts as support here but not in isHWJpegCodec, so hardware can be registered
    // and still need another reason to be chosen.
    const bool hasHardwareJpeg = isSupported(kHardwareSupport, true);
    const bool hasBayerStep = isSupported("com.kelmar.vyn.support.b2y", false);
    gHWJpegInit = hasHardwareJpeg && !isSwitchedOff && hwJpegRegisterImpl(data) == 0;
    // The Bayer step needs the same registration, but is tried only where hardware JPEG isn't
    // supported. One call thus registers at most once.
    if (!hasHardwareJpeg && hasBayerStep) gHWB2yInit = hwJpegRegisterImpl(data) == 0;
    if (isMTKPlatform()) {
        const auto bypass = VYNJsonParser::getInts("com.kelmar.vyn.params.rotatemirror.bypass", "");
        // The height limit is the sixth number, and a list of any other length is ignored.
        if (bypass.size() == 6) {
            supportHWjpegMaxHeight = bypass[5];
            VYN_LOGI(ALGO_JPEGCODEC, "supportHWjpegMaxHeight: %u", supportHWjpegMaxHeight);
        }
    }
    // The result isn't checked: without the library addWarkMark returns -1 and pictures are
    // encoded unmarked.
    ImplicitWaterMark::loadLibrary();
    if (isUltraHdrConfigured()) VYNUltraHdr::uhdrLoadLibrary();
    VYN_LOGI(ALGO_JPEGCODEC, "supportHWjpegFlag: %d, gHWJpegInit: %d, supportB2y: %d, gHWB2yInit: %d", hasHardwareJpeg,
             gHWJpegInit, hasBayerStep, gHWB2yInit);
    return 0;
}

int jpegCodecUnregister() {
    VYN_LOGI(ALGO_JPEGCODEC, "deinit jpeg codec");
    // Either flag stands for the same registration, so one call undoes it.
    if (gHWJpegInit || gHWB2yInit) hwJpegUnregisterImpl();
    gHWJpegInit = gHWB2yInit = false;
    releaseCodecBuffer("gCodecBuffer", gCodecBuffer);
    releaseCodecBuffer("gQuickCodecBuffer", gQuickCodecBuffer);
    ImplicitWaterMark::unloadLibrary();
    if (isUltraHdrConfigured()) VYNUltraHdr::uhdrUnloadLibrary();
    return 0;
}

bool isHWJpegCodec(PictralData* data, int callerType) {
    if (!gHWJpegInit) return false;
    const int forced = vynGetDebugPropInt(kHardwareSwitch, -1);
    // The property decides alone when it is 0 or 1, but 1 can't help if registration failed, since
    // gHWJpegInit is tested first.
    if (forced == 0 || forced == 1) return forced == 1;
    if (callerType == JPEG_CALLER_QUICK || callerType == JPEG_CALLER_GROUP || data->param("use_hw_jpeg_rotate", false))
        return true;
    if (isMTKPlatform()) return isHardwareChosenByMTK(data);

    const bool isConfigured = isSupported(kHardwareSupport, false);
    // One of three reasons is enough to go on: the configuration, noise reduction or a camera
    // extension.
    if (!isConfigured && data->noiseReductionFlag == 0 && !data->param("is_from_camera_extension", false)) return false;
    if (data->param("super_text_enable", false)) return false;
    const bool isForOtherSteps = isSupported("com.kelmar.vyn.only.support.postproc.aidl.ipe", false);
    // For kCommonVideo hardware is ruled out only where the key is configured; a picture that came
    // this far through noise reduction alone still gets it.
    return !isForOtherSteps && !(data->capMode == kCommonVideo && isConfigured);
}

int jpegCodecProcess(PictralData* data, void** jpegBuffer, void* algoLibHandle, int inputIndex, int callerType,
                     unsigned char quality, int mirror) {
    const bool hasBuffer =
        callerType == JPEG_CALLER_FINAL || callerType == JPEG_CALLER_QUICK || callerType == JPEG_CALLER_GROUP;
    if (!data || !jpegBuffer || inputIndex < 0 || inputIndex >= kMaxInputFrames || !hasBuffer) return -1;
    VYN_TRACE("jpegCodecProcess");
    AutoTimeCalculater timer("waitLockTime", 20, 0);
    // Taken before the JpegEncode is made, so its destructor exchanges the slots and deletes the
    // gain map buffer while the mutex is still held.
    std::lock_guard lock(codecMutex);
    const int waited = timer.getTimeConsume();
    const int aigcFlag = data->param("aigc_flag", -1);
    JpegEncode encode(data, inputIndex, callerType);
    if (!encode.isWanted()) return -1;
    VYN_LOGI(ALGO_INTERFACE, "callerType=%d, waitLockTime=%llu, aigcFlag=%d", callerType,
             static_cast<unsigned long long>(waited), aigcFlag);
    // The mark changes the pixels themselves, so it has to come before the encode, and after
    // isWanted, which fills in the format it tests.
    encode.mark(aigcFlag);
    return encode.run(jpegBuffer, algoLibHandle, quality, mirror);
}

}  // namespace android
