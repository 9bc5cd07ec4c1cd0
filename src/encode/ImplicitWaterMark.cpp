/*
 * Binds a watermark library at run time and uses it to put a text mark into an input picture, in
 * place. loadLibrary fills mLib with three entry points and the handle; addWarkMark refuses to
 * work until all three are there. For each picture it locks the buffer, creates a library context,
 * adds the mark and destroys the context again. mLib is shared by all calls and has no lock of its
 * own.
 */
#include "encode/ImplicitWaterMark.h"

#include "base/VYNLibrary.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "encode/EncodeDump.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>
#include <pictral/companion/quillmark.h>

#include <string>

namespace android {
namespace {

constexpr char kLibrary[] = "/odm/lib64/libquillmark.so";

// The entries stay valid when the handle is closed.
struct {
    decltype(&quillmark::init) init;
    decltype(&quillmark::destroy) destroy;
    decltype(&quillmark::addTextWatermarkColorImage) addTextWatermarkColorImage;
    void* handle;

    // findEntries stops at the first entry it can't find, so one pointer being set says nothing
    // about the others.
    bool isBound() const { return init && destroy && addTextWatermarkColorImage; }
} mLib{};

// dlerror is read right after each failure, because a later call into the loader could replace the
// message.
bool findEntries(void* library) {
    if (!vynFindEntry(library, "init", mLib.init)) {
        VYN_LOGE(LOGIC, "init function load failed, dlerror:%s", dlerror());
        return false;
    }
    if (!vynFindEntry(library, "destroy", mLib.destroy)) {
        VYN_LOGE(LOGIC, "destroy function load fail, dlerror:%s", dlerror());
        return false;
    }
    if (!vynFindEntry(library, "addTextWatermarkColorImage", mLib.addTextWatermarkColorImage)) {
        VYN_LOGE(LOGIC, "addTextWatermarkColorImage function load fail, dlerror:%s", dlerror());
        return false;
    }
    return true;
}

WatermarkRequest requestFor(const VynBufferPlanes& image, int aigcFlag) {
    const VynBufferPlane& luma = image.planes[0];
    WatermarkRequest request;
    request.width = image.width;
    request.height = image.height;
    // The strides are passed when the buffer is padded, for example when a width of 4000 has rows
    // of 4096 bytes. Otherwise the request keeps its defaults for both.
    if (luma.rowStride != image.width || luma.scanline != image.height) {
        request.rowStride = luma.rowStride;
        request.scanline = luma.scanline;
    }
    request.text = "TORV AI";
    request.aigcFlag = aigcFlag;
    request.inputData = request.outputData = luma.data;
    return request;
}

}  // namespace

int ImplicitWaterMark::loadLibrary() {
    VYN_TRACE("ImplicitWaterMark::loadLibrary");
    if (mLib.handle) return 0;
    void* const library = vynOpenLibrary(kLibrary, RTLD_LAZY);
    if (!library) {
        VYN_LOGE(LOGIC, "%s dlopen failed, dlerror:%s", kLibrary, dlerror());
        return -1;
    }
    // The handle is stored only after all entries are found. A library that lacks one is closed
    // here and the next loadLibrary tries again from the start.
    if (!findEntries(library)) {
        dlclose(library);
        VYN_LOGE(LOGIC, "parse lib:%s failed!!", kLibrary);
        return -1;
    }
    VYN_LOGI(LOGIC, "parse lib:%s OK!", kLibrary);
    mLib.handle = library;
    return 0;
}

int ImplicitWaterMark::unloadLibrary() {
    VYN_TRACE("ImplicitWaterMark::unloadLibrary");
    VYN_LOGI(LOGIC, "E");
    if (mLib.handle) dlclose(mLib.handle);
    mLib.handle = nullptr;
    VYN_LOGI(LOGIC, "X");
    return 0;
}

// Returns -1 when nothing could be tried: no data, no bound library or no lock. The library's own
// status goes to the log and doesn't change the 0. inputIndex isn't checked, so the caller must
// keep it within the input slots.
int ImplicitWaterMark::addWarkMark(PictralData* data, int inputIndex) {
    VYN_TRACE("ImplicitWaterMark::addWarkMark");
    VYN_LOGI(LOGIC, "addWarkMark start, inputIndex:%d", inputIndex);
    const int64_t start = getPresentTime();
    if (!data) {
        VYN_LOGE(LOGIC, "param is null");
        return -1;
    }
    if (!mLib.isBound()) return -1;
    // Held until the return, since the request and both dumps use addresses inside the locked
    // planes. It is for writing too, because input and output are the same memory.
    const PlaneLock lock(data->vynInputBuff[inputIndex].imageBuffer, kLockReadWrite);
    const VynBufferPlanes& image = lock.planes;
    if (!lock) {
        VYN_LOGE(LOGIC, "jpegPlanes data is null");
        return -1;
    }
    const bool dumps = vynGetDebugPropInt("kelmar.vyn.dump.implicitwatermark.yuv") == 1;
    const std::string title = dumps ? dumpTitle(*data) : std::string();
    const auto dump = [&](const char* state) {
        if (!dumps) return;
        const std::string path = dumpBytes(image.planes[0].data, image.size, "%s_%ux%u_implicitwatermark_%s.yuv",
                                           title.c_str(), image.width, image.height, state);
        VYN_LOGI(LOGIC, "dump %s YUV to file, path:%s", state, path.c_str());
    };

    dump("input");
    void* context = nullptr;
    mLib.init(&context);
    WatermarkRequest request = requestFor(image, data->param("aigc_flag", -1));
    const int status = mLib.addTextWatermarkColorImage(&request, context);
    dump("output");
    mLib.destroy(context);
    VYN_LOGI(LOGIC, "addWarkMark proc time: %d ms ret:%d", static_cast<int>(getPresentTime() - start), status);
    return 0;
}

}  // namespace android
