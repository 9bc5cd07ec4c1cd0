/*
 * Runs image algorithms on one application image at a chosen scale and hands the results back
 * through the parameters. init converts the image to NV21, or to P010 when a gain map is to be
 * applied, and starts the algorithms; each processImages call scales that origin if needed, runs
 * them and copies the parameters to the caller; deinit releases everything. m_paramsHolder is the
 * channel between manager, algorithms and HDR conversion, so image addresses are published in it
 * again whenever an image changes. Arrays passed to storeImageBuff are owned here and are freed
 * once no parameter names them.
 */
#include "manager/IPUManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/RequestActions.h"
#include "base/VYNLibrary.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/PixelFormats.h"

#include <pictral/AutoMemCalculator.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNUltraHdr.h>

#include <system/graphics.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

namespace android {
namespace {

constexpr float kDefaultScale = 0.5f;
// What init has found out. Later calls may bring keys of the same names.
constexpr const char* kKeysOfInit[] = {"bitmap_color_space",  "input_gainmap_data", "input_gainmap_width",
                                       "input_gainmap_height", "dump_path",          "dump_type"};
// createImage looks formats up here and falls back to NV21 for a code that isn't listed.
constexpr struct {
    IpuImageFormat code;
    uint32_t format;
} kFormats[] = {{IPU_FORMAT_NV21, kNv21},
                {IPU_FORMAT_YUV_420_888, kNv12},
                {IPU_FORMAT_P010, kVendorP010},
                {IPU_FORMAT_BLOB, kBlob},
                {IPU_FORMAT_Y8, kY8},
                {IPU_FORMAT_YV12, kYv12},
                {IPU_FORMAT_BITMAP, HAL_PIXEL_FORMAT_RGB_888},
                {IPU_FORMAT_Y16, kY16},
                {IPU_FORMAT_RAW10, kRaw10}};
enum HdrConvert { CONVERT_ORIGIN = 0, CONVERT_OUTPUT = 1 };

bool names(const IPUManager::Params& params, std::initializer_list<const char*> algos) {
    // The names are looked for as parts of the whole list, without splitting it, so a longer name
    // that contains one of them counts too.
    const std::string list = params->get("capture_algo_list");
    return std::any_of(algos.begin(), algos.end(), [&](const char* algo) { return containsSubStr(list, algo); });
}

std::string addressOf(const BufferRef& image) {
    // Decimal text, as parameters hold addresses; an empty reference gives "0".
    return std::to_string(reinterpret_cast<intptr_t>(image.get()));
}

// Chroma is shared by blocks of 2x2 pixels, so an odd size loses its last column or row: 1001
// becomes 1000.
uint32_t even(uint32_t size) { return size & ~1u; }

void logImage(const char* name, const VYNParamsHolder& params, const std::string& prefix, const char* address) {
    VYN_LOGI(LOGIC, "%s:%p, imgWidth:%d, imgHeight:%d, imgFormat:%d", name,
             reinterpret_cast<void*>(params.get<int64_t>(prefix + address, 0)), params.get(prefix + "width", 0),
             params.get(prefix + "height", 0), params.get(prefix + "format", 0));
}

}  // namespace

IPUManager::IPUManager(VYNNotifyCallback notify, VYNDataCallback data, void* library)
    : m_ipuAlgoInterface(library), m_hdrConvertUtil(notify, data, library) {
    if (library && vynFindEntry(library, "InitItfLogInfoFunc", m_pInitItfLogInfoFunc))
        VYN_LOGI(ALGO_INTERFACE, "Get m_pInitItfLogInfoFunc sucessfully!");
    else if (library)
        VYN_LOGE(ALGO_INTERFACE,
                 "Get m_pInitItfLogInfoFunc failed, no function getAlgoWrapperList in libquillalgos.so!");
    VYNMemTrace::memTraceInit();
    AutoTimeCalculater::sDebugSwitch = vynGetDebugPropInt("vendor.camera.autotime.debug.switch");
    AutoTimeCalculater::sDebugMode = vynGetDebugPropInt("persist.vendor.camera.capture.debug.mode");
}

IPUManager::~IPUManager() { reset(); }

// ---- the application's image

void IPUManager::init(const Params& params) {
    VYN_LOGI(LOGIC, "init E");
    setLDPath();
    setADSPPath();
    AutoMemCalculator::init();
    if (m_pInitItfLogInfoFunc) {
        m_pInitItfLogInfoFunc();
        VYN_LOGI(LOGIC, "VYN Log Init Success!");
    }
    // Set aside because reset() frees the member's blocks, and the origin may lie in one of them.
    std::vector<Block> arrays = std::exchange(m_imageBuffs, {});  // they came with this call
    reset();
    m_imageBuffs = std::move(arrays);
    // Must follow reset(), which still needs the former parameters to let go of the former image's
    // references and then clears them.
    m_paramsHolder->update(*params);
    // The rectangle in the origin's coordinates. scaleFocus starts from this copy, since the
    // parameter itself gets overwritten with scaled values.
    m_focus = m_paramsHolder->get("focus_rect");
    // Values that the application sent under these names are dropped; the ones found below take
    // their place.
    for (const char* key : kKeysOfInit) m_paramsHolder->remove(key);
    chooseDumps();

    const int64_t data = originData();
    const auto format = static_cast<IpuImageFormat>(m_paramsHolder->get("origin_image_format", 0));
    const std::string env = m_paramsHolder->get("jni_callback_env");
    const bool isConverted = convertOrigin(data);
    Gainmap gainmap;
    const bool hasGainmap = isConverted && VYNDataUtils::getGainmap(data, format, gainmap.image, gainmap.object, env);
    // HDR is chosen only when there is a gain map and one of these two algorithms is listed. In
    // other cases the image stays NV21, and the gain map travels beside it as parameters.
    if (hasGainmap && names(params, {"vyn_algo_bokeh", "vyn_algo_single_portrait"})) {
        m_isHdr = true;
        // Tells the HDR conversion through the parameters that processing is in P010, before it is
        // initialised with them.
        publish();
        m_hdrConvertUtil.init(m_paramsHolder);
        VYNUltraHdr::uhdrLoadLibrary();
        if (!convertOriginImgFmt(gainmap)) {
            // Undoes the two steps above here, because with m_isHdr false again reset() won't do
            // it.
            m_hdrConvertUtil.uninit(m_paramsHolder);
            VYNUltraHdr::uhdrUnloadLibrary();
            m_isHdr = false;
        }
    }
    if (hasGainmap && !m_isHdr) {
        m_paramsHolder->set("input_gainmap_data", reinterpret_cast<intptr_t>(gainmap.image.data));
        m_paramsHolder->set("input_gainmap_width", gainmap.image.width);
        m_paramsHolder->set("input_gainmap_height", gainmap.image.height);
        // Ownership of the pixels moves to m_imageBuffs. As input_gainmap_data names their
        // address, freeFormerArrays keeps them and marks them as belonging to the initialisation.
        storeImageBuff(std::exchange(gainmap.image.data, nullptr),
                       size_t{4} * gainmap.image.width * gainmap.image.height);
    }
    m_paramsHolder->set("bitmap_color_space",
                        int64_t{data ? VYNDataUtils::getBitmapColorSpace(data, format, env, true) : 0});
    publish();
    // Algorithms without an output image get the origin at full size already now. For the others
    // m_inputScale stays 0, so the first processImages call scales.
    if (!isConverted)
        VYN_LOGE(LOGIC, "convertToNv21 failed!");
    else if (!needOutputImg(m_paramsHolder) && scaleImage(1))
        scaleFocus(1);
    // Reached after a failed conversion too; the parameters then describe an input with address 0
    // and no size.
    m_ipuAlgoInterface.init(m_paramsHolder);
    freeFormerArrays(true);
}

int64_t IPUManager::originData() const {
    for (const auto& [key, value] : m_paramsHolder->getParamsMap())
        if (containsSubStr(key, "_init_origin_"))
            if (const auto data = parseNumber<int64_t>(value, 0)) return data;
    VYN_LOGE(LOGIC, "get origin image data failed! please check");
    return 0;
}

bool IPUManager::convertOrigin(int64_t data) {
    const int width = m_paramsHolder->get("origin_image_width", 0), height = m_paramsHolder->get("origin_image_height", 0);
    const auto format = static_cast<IpuImageFormat>(m_paramsHolder->get("origin_image_format", 0));
    // NV21 needs at least one block of 2x2 pixels.
    if (data == 0 || width < 2 || height < 2) return false;
    if (format != IPU_FORMAT_BITMAP && !isOwnBlock(data, width, height)) return false;
    void* image = nullptr;
    const bool isConverted =
        VYNDataUtils::convertToNv21(image, data, format, width, height, m_paramsHolder->get("jni_callback_env"));
    // Takes the image before the result is looked at, so one left by a failed conversion is
    // released as well. m_originImg changes only on success.
    BufferRef made(static_cast<AHardwareBuffer*>(image));
    if (isConverted) m_originImg = std::move(made);
    return isConverted;
}

// Only copies that were made for this image are read, and only when they hold all of it.
bool IPUManager::isOwnBlock(int64_t data, int width, int height) const {
    // One byte of luma per pixel and half a byte of chroma: 4000x3000 needs 18,000,000 bytes. The
    // product is formed in 64 bits, as large sizes would overflow an int.
    const int64_t needed = int64_t{width} * height * 3 / 2;
    return std::any_of(m_imageBuffs.begin(), m_imageBuffs.end(), [&](const Block& block) {
        return reinterpret_cast<intptr_t>(block.data.get()) == data && static_cast<int64_t>(block.size) >= needed;
    });
}

// Path and type are chosen here rather than by the caller, and as keys of init they survive later
// calls. packageFolder gets the application's package name and a default to work with.
void IPUManager::chooseDumps() {
    const std::string package = packageFolder(m_paramsHolder->get("package_name"), "com.pendros.gallery3d");
    const int type = vynGetDebugPropInt("vendor.kelmar.ipu.dump.type");
    VYN_LOGI(LOGIC, "dumpType: %d, packageName: %s", type, package.c_str());
    m_paramsHolder->set("dump_path", "/sdcard/Android/data/" + package + "/files/dump/");
    m_paramsHolder->set("dump_type", type);
}

// With its gain map the origin becomes a 10-bit image. Without one it stays as it is: false.
bool IPUManager::convertOriginImgFmt(const Gainmap& gainmap) {
    VYN_LOGI(LOGIC, "convertOriginImgFmt E");
    BufferRef converted;
    {
        // The inner scope ends this lock before m_originImg is replaced; the planes belong to the
        // old image.
        PlaneLock origin(m_originImg.get(), kLockReadWrite);
        if (!origin) return false;
        GainmapMetadata metadata{};
        VYNDataUtils::getGainMapInfo(gainmap.object, &metadata, m_paramsHolder->get("jni_callback_env"));
        const uint32_t width = origin.planes.width, height = origin.planes.height;
        // Four bytes per pixel for the 10-bit RGBA between the two steps: 4000x3000 takes
        // 48,000,000 bytes, freed at the end of the scope.
        const std::unique_ptr<void, NativeFree> rgba(VYN_MALLOC(size_t{4} * width * height));
        if (!rgba) {
            VYN_LOGE(LOGIC, "VYN_MEM_MALLOC rgbaData failed!");
            return false;
        }
        if (!VYNUltraHdr::applyGainmap(origin.planes, gainmap.image, &metadata, rgba.get())) {
            VYN_LOGE(LOGIC, "applyGainMap failed!");
            return false;
        }
        void* p010 = nullptr;
        const bool isMade = VYNDataUtils::a2b10g10r10ToP010(p010, rgba.get(), width, height);
        // Owned from here on, so the early returns release it, even when the conversion has failed
        // after creating it.
        converted.reset(static_cast<AHardwareBuffer*>(p010));
        if (!isMade || !converted) return false;
        dumpHdr(origin.planes, gainmap, rgba.get(), p010);
    }
    // On failure the origin hasn't been touched yet, and init goes on with it in NV21.
    if (!convertHdr(CONVERT_ORIGIN, converted)) return false;
    m_originImg = std::move(converted);
    VYN_LOGI(LOGIC, "convertOriginImgFmt X");
    return true;
}

void IPUManager::dumpHdr(const VynBufferPlanes& origin, const Gainmap& gainmap, const void* rgba, void* p010) const {
    const int type = m_paramsHolder->get("dump_type", 0);
    // Only types 1 and 2 write these files. Their names carry the time, the size and the first
    // plane's row and pixel strides, which a reader needs to make sense of the raw bytes.
    if (type != 1 && type != 2) return;
    char time[16];
    getFormatTime(time);
    const std::string start = m_paramsHolder->get("dump_path") + time + "_";
    const auto size = [](uint32_t width, uint32_t height) {
        return std::to_string(width) + "x" + std::to_string(height);
    };
    const auto strides = [&](const VynBufferPlanes& planes) {
        return size(planes.planes[0].rowStride, planes.planes[0].pixelStride);
    };
    const std::string image = size(origin.width, origin.height);
    VYNDump::dumpImage((start + image + "_primary_" + strides(origin) + ".yv12").c_str(), origin.planes[0].data,
                       origin.size);
    const buffer_info_t& map = gainmap.image;
    VYNDump::dumpImage((start + "gainmap_" + size(map.width, map.height) + ".rgba").c_str(), map.data,
                       size_t{4} * map.width * map.height);
    VYNDump::dumpImage((start + image + "_generate_1010102.rgba").c_str(), rgba,
                       size_t{4} * origin.width * origin.height);
    const PlaneLock lock(static_cast<AHardwareBuffer*>(p010), kLockRead);
    if (lock)
        VYNDump::dumpImage((start + image + "_" + strides(lock.planes) + ".p010").c_str(), lock.planes.planes[0].data,
                           lock.planes.size);
}

// After a call: the application sends its arrays with each one. Algorithms find those that a parameter names, and may
// go on using the ones that they were initialised with.
void IPUManager::freeFormerArrays(bool isInit) {
    const std::map<std::string, std::string> params = m_paramsHolder->getParamsMap();
    std::vector<Block> kept;
    for (Block& block : m_imageBuffs) {
        const std::string address = addressText(block.data.get());
        const bool isNamed =
            std::any_of(params.begin(), params.end(), [&](const auto& param) { return param.second == address; });
        // With isInit the marks are set afresh: a block marked earlier that no parameter names any
        // more loses its mark and is freed. Without it, a block of the last initialisation stays
        // even unnamed, while an unnamed block of a later call goes.
        if (isInit) block.isOfInit = isNamed;
        if (isNamed || block.isOfInit) kept.push_back(std::move(block));
    }
    // The blocks that were not moved to the new list are freed by this assignment.
    m_imageBuffs = std::move(kept);
}

void IPUManager::storeImageBuff(void* block, size_t size) {
    // Takes ownership, so the block must be one that NativeFree can release, and the caller must
    // not free it. Null is ignored.
    if (block) m_imageBuffs.push_back({std::unique_ptr<void, NativeFree>(block), size});
}

// ---- images for the algorithms

IPUManager::Size IPUManager::originSize() const {
    // A missing size gives zeros, for which allocate() returns null.
    const Size size{m_paramsHolder->get("origin_image_width", 0u), m_paramsHolder->get("origin_image_height", 0u)};
    if (size.width == 0 || size.height == 0) VYN_LOGE(LOGIC, "get origin image w/h failed! please check");
    return size;
}

IPUManager::Size IPUManager::scaledSize(float factor) const {
    const Size origin = originSize();
    // The fraction is cut off before rounding down to even: 1022x766 at 0.25 is 255.5x191.5, then
    // 255x191, and finally 254x190.
    return {even(static_cast<uint32_t>(origin.width * factor)), even(static_cast<uint32_t>(origin.height * factor))};
}

// The caller owns the result, which is null for a size of zero. The format follows m_isHdr, so HDR
// must be decided before an image is made.
AHardwareBuffer* IPUManager::allocate(Size size) const {
    AHardwareBuffer* image = nullptr;
    if (size.width > 0 && size.height > 0)
        createImage(image, m_isHdr ? IPU_FORMAT_P010 : IPU_FORMAT_NV21, size.width, size.height);
    return image;
}

int IPUManager::createImage(AHardwareBuffer*& image, IpuImageFormat format, uint32_t width, uint32_t height) {
    const auto found = std::find_if(std::begin(kFormats), std::end(kFormats),
                                    [format](const auto& each) { return each.code == format; });
    return VYNMemTrace::HardwareBuff::allocate(width, height, found == std::end(kFormats) ? kNv21 : found->format,
                                               &image, kImageUsage, __FILE_NAME__, __LINE__);
}

void IPUManager::destroyImage(AHardwareBuffer*& image) {
    // The caller's pointer is null afterwards, so a second call does nothing.
    if (image) VYN_BUFFER_RELEASE(std::exchange(image, nullptr));
}

bool IPUManager::scaleImage(float factor) {
    VYN_LOGI(LOGIC, "scaleImage E");
    // The input image is about to change, so the algorithms have to initialise again.
    // processImages sets this back to 0 when the scale stays the same.
    m_paramsHolder->set("need_algo_reinit", 1);
    if (m_inputImg && !VYNDataUtils::isEqual(factor, m_inputScale, 1e-6f))
        VYN_LOGI(LOGIC, "scaleSize: %f != lastScaleSize: %f, release pInputImg: %p", factor, m_inputScale,
                 static_cast<void*>(m_inputImg.get()));
    m_inputScale = factor;
    // The former image goes before the new one is allocated, so the two don't take up memory
    // together. At a factor of 1 it stays empty, and publish() names the origin instead.
    m_inputImg.reset();
    if (VYNDataUtils::isEqual(factor, 1, 1e-6f)) {
        VYN_LOGI(LOGIC, "no need scale, transmit pOriginImg to algo");
    } else {
        m_inputImg.reset(allocate(scaledSize(factor)));
        PlaneLock from(m_originImg.get(), kLockRead), to(m_inputImg.get(), kLockReadWrite);
        if (!from || !to || VYNFormatConverter::scale(from.planes, to.planes, nullptr, false) != 0) {
            VYN_LOGE(LOGIC, "the image can't be scaled by %f", factor);
            // Zero stands for "no input": publish() then gives no address, and the next
            // processImages call tries again because its factor differs.
            m_inputScale = 0;
        } else if (vynGetDebugPropInt("persist.vendor.camera.ipu.scale.dump") != 0) {
            const auto dump = [this](const char* name, const VynBufferPlanes& planes) {
                const VynBufferPlane& first = planes.planes[0];
                VYNDump::dumpImage((m_paramsHolder->get("dump_path") + name + std::to_string(first.rowStride) + "x" +
                                    std::to_string(first.pixelStride) + ".nv21")
                                       .c_str(),
                                   first.data, planes.size);
            };
            dump("after_scale_", to.planes);
            dump("origin_scale_", from.planes);
        }
    }
    // Needed after a failure too, or the parameters would go on naming the image released above.
    publish();
    logImage("inputImgAddr", *m_paramsHolder, "input_image_", "data");
    VYN_LOGI(LOGIC, "scaleImage X");
    return m_inputScale > 0;
}

void IPUManager::scaleFocus(float factor) {
    constexpr const char* kEdges[] = {"refocus_rect_left", "refocus_rect_top", "refocus_rect_width",
                                      "refocus_rect_height"};
    if (m_focus.empty()) return;
    std::vector<int> rect = VYNDataUtils::splitStringToArray(m_focus);
    // Each call scales the original rectangle, so factors don't pile up: a left edge of 100 is 50
    // at 0.5, and 25 at 0.25 whatever came before. Fractions are cut off.
    for (int& value : rect) value = static_cast<int>(value * factor);
    m_paramsHolder->set("focus_rect", VYNDataUtils::convertArrayToString(rect));
    // The separate edges are updated only from exactly four values, in the order of kEdges;
    // focus_rect has been scaled by then in either case.
    if (rect.size() != std::size(kEdges)) {
        VYN_LOGE(LOGIC, "failed to update the refocus area during downsampling, please check");
        return;
    }
    for (size_t i = 0; i < rect.size(); ++i) m_paramsHolder->set(kEdges[i], rect[i]);
}

void IPUManager::createOutputImg(float factor) {
    VYN_LOGI(LOGIC, "createOutputImg E");
    // Dropped first, so nothing of an earlier scale remains when the algorithms need no output
    // image or the allocation fails. processImages sees the empty reference and calls this again
    // next time.
    m_outputImg.reset();
    if (needOutputImg(m_paramsHolder)) m_outputImg.reset(allocate(scaledSize(factor)));
    m_outputScale = factor;
    publish();
    logImage("outputImg", *m_paramsHolder, "output_image_", "addr");
    VYN_LOGI(LOGIC, "createOutputImg X");
}

bool IPUManager::needOutputImg(const Params& params) {
    // One of these names in the list is enough to do without an output image, even if other
    // algorithms are listed as well.
    return !names(params, {"vyn_algo_face_info", "vyn_algo_face_beauty"});
}

// The application's map may hold keys of an earlier call, or what it likes: those that name the manager's images are
// always the manager's.
void IPUManager::publish() {
    const auto describe = [this](const std::string& prefix, const char* address, const BufferRef& image, Size size) {
        m_paramsHolder->set(prefix + address, addressOf(image));
        m_paramsHolder->set(prefix + "format", int{m_isHdr ? IPU_FORMAT_P010 : IPU_FORMAT_NV21});
        // Without an image the size is 0 by 0, matching the address "0".
        m_paramsHolder->set(prefix + "width", image ? size.width : 0);
        m_paramsHolder->set(prefix + "height", image ? size.height : 0);
    };
    m_paramsHolder->set("process_in_p010", m_isHdr);
    m_paramsHolder->set("output_image_update", 0);
    const bool hasInput = m_inputScale > 0;
    const BufferRef none;
    // The input is one of three: none while the scale is 0, the scaled image if there is one,
    // otherwise the origin itself at a scale of 1.
    describe("input_image_", "data", !hasInput ? none : m_inputImg ? m_inputImg : m_originImg,
             hasInput ? scaledSize(m_inputScale) : Size{});
    describe("output_image_", "addr", m_outputImg, m_outputImg ? scaledSize(m_outputScale) : Size{});
}

// ---- processing

void IPUManager::takeParams(const Params& params) {
    // Copied before the update, which may overwrite the keys of init; the loop below puts them
    // back from here.
    const std::map<std::string, std::string> own = m_paramsHolder->getParamsMap();
    const std::string scaledFocus = m_paramsHolder->get("focus_rect");  // callers may send the last call's results again
    m_paramsHolder->update(*params);
    // If the last call turned 100 into 50 and the caller sends that 50 back, m_focus keeps the
    // 100, so the next scaling gives 50 and not 25. A rectangle that differs is taken as a new one
    // in the origin's coordinates.
    if (const std::string focus = m_paramsHolder->get("focus_rect"); focus != scaledFocus) m_focus = focus;
    for (const char* key : kKeysOfInit)
        if (const auto found = own.find(key); found != own.end())
            m_paramsHolder->set(key, found->second);
        else
            m_paramsHolder->remove(key);
    publish();
}

int IPUManager::processImages(const Params& params) {
    VYN_LOGI(LOGIC, "processImages E");
    takeParams(params);
    if (!m_originImg) {
        VYN_LOGE(LOGIC, "there is no image to process");
        return -1;
    }
    float factor = m_paramsHolder->get("scaleSize", kDefaultScale);
    // Written as a negation so that NaN, for which both comparisons are false, ends up at 1 too.
    // Exactly 1 is allowed.
    if (!(factor > 0 && factor <= 1)) {
        VYN_LOGE(LOGIC, "scaleSize out of range:%f, is limited in (0, 1)", factor);
        factor = 1;
    }
    // At an unchanged scale the input image is used again. After a failed or missing scaling
    // m_inputScale is 0, which no permitted factor equals.
    if (factor == m_inputScale)
        m_paramsHolder->set("need_algo_reinit", 0);
    else if (!scaleImage(factor))
        return -1;
    // Needed at an unchanged scale too, since takeParams may have brought the rectangle back
    // unscaled.
    scaleFocus(factor);
    if (factor != m_outputScale || !m_outputImg) createOutputImg(factor);
    if (m_paramsHolder->get("dump_type", 0) != 0) VYNDataUtils::printfParams(m_paramsHolder, "processImages");

    const bool isDone = m_ipuAlgoInterface.process(m_paramsHolder);
    // If the algorithms were told to initialise again, this call's arrays become those of the
    // initialisation. Must follow process(), which may still read arrays that are freed here.
    freeFormerArrays(m_paramsHolder->get("need_algo_reinit", false));
    const bool hasOutput = isDone && (!m_isHdr || convertOutput());
    // The caller gets addresses, sizes and results in its own map, after a failure as well; the
    // return value tells whether there is an output.
    params->update(*m_paramsHolder);
    VYN_LOGI(LOGIC, "processImages X");
    return hasOutput ? 0 : -1;
}

bool IPUManager::convertOutput() {
    const void* const former = m_outputImg.get();
    const bool hasOutput = convertHdr(CONVERT_OUTPUT, m_outputImg);
    if (m_paramsHolder->get("output_image_update", false))
        VYN_LOGI(ALGO_WATERMARK, "outputImage is update, set m_outputImg from %p to %p", former,
                 static_cast<void*>(m_outputImg.get()));
    // The conversion may have put another image in place, so the address published before
    // processing could be out of date.
    m_paramsHolder->set("output_image_addr", addressOf(m_outputImg));
    m_paramsHolder->set("output_image_update", 0);
    return hasOutput;
}

// The conversion may end the image and bring one of its own. False when it has failed then: there is none any more. An
// image that it leaves alone stays as it is.
bool IPUManager::convertHdr(int type, BufferRef& image) {
    m_paramsHolder->set("ipu_hdrconvert_type", type);
    // The conversion gets the pointer by reference; whether it has changed afterwards tells if the
    // image was replaced.
    void* converted = image.get();
    const bool isDone = m_hdrConvertUtil.process(m_paramsHolder, converted);
    // An unchanged pointer counts as success whatever the conversion returned, because the image
    // is still there and still owned.
    if (converted == image.get()) return true;
    // The former image has already been ended by the conversion, so ownership is given up without
    // releasing it a second time.
    image.release();
    image.reset(static_cast<AHardwareBuffer*>(converted));
    if (!isDone) image.reset();
    return image != nullptr;
}

// ---- end

void IPUManager::deinit(const Params& params) {
    VYN_LOGI(LOGIC, "deinit E");
    takeParams(params);
    // Comes before reset(), so the algorithms end while the images and parameters they were given
    // still exist.
    m_ipuAlgoInterface.uninit(m_paramsHolder);
    reset();
    VYN_LOGI(LOGIC, "deinit X");
}

void IPUManager::reset() {
    // The exchange makes sure that each HDR start is ended once, though init, deinit and the
    // destructor all come through here. It precedes clear() because uninit is passed the
    // parameters.
    if (std::exchange(m_isHdr, false)) {
        m_hdrConvertUtil.uninit(m_paramsHolder);
        VYNUltraHdr::uhdrUnloadLibrary();
    }
    m_outputImg.reset();
    m_inputImg.reset();
    m_originImg.reset();
    m_inputScale = m_outputScale = 0;
    m_imageBuffs.clear();
    // Both values are read from the parameters, so this has to happen before they are cleared.
    deleteGlobalRef({m_paramsHolder->get("jni_callback_env")}, m_paramsHolder->get<int64_t>("bitmap_color_space", 0));
    m_paramsHolder->clear();
    m_focus.clear();
}

}  // namespace android
