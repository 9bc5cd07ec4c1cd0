// Single images without a capture. The application carries the handle of each instance.

#include <pictral/IpuApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDataUtils.h>
#include <pictral/VYNMemTrace.h>

#include "base/AppArray.h"
#include "base/VYNLibrary.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "client/ClientState.h"
#include "client/IpuInstances.h"
#include "manager/IPUManager.h"
#include "model/VYNMemMgr.h"

#include <map>
#include <mutex>
#include <utility>

using namespace android;

namespace {

// Processes single images on instances that the application names by a number. ipuVynCreate builds
// an instance and writes its address into the parameters as create_unitptr_LONG_BASIC_; later
// calls bring it back as common_unitptr_LONG_BASIC_ and look it up in a table. Each call holds a
// shared pointer of its own while it works, so ipuVynDestroy can drop the table's entry while
// another thread is still processing. The algorithm library is opened once and shared by the
// instances.
constexpr char kAlgoLibrary[] = "/odm/lib64/libquillalgos.so";

using Instance = std::shared_ptr<IPUManager>;

// Live instances by handle. Any number may come as a handle, also one whose instance is gone. The table is never
// destroyed: instances that end with the process would call the application.
struct Instances {
    std::mutex mutex;  // over the rest
    std::map<int64_t, Instance> byHandle;
    void* library = nullptr;

    // C++ runs the initialiser of a local static once, even when two threads get here together.
    static Instances& all() {
        static Instances& instances = *new Instances;
        return instances;
    }
};

void custom_ipu_notify_callback(int, const KV&) { VYN_LOGI(LOGIC, "custom_ipu_notify_callback"); }

// Null parameters or a missing key give 0, which is the address of no object.
int64_t handleOf(const IpuParams& params) { return params ? params->get<int64_t>("common_unitptr_LONG_BASIC_", 0) : 0; }

// The copy of the shared pointer is made under the mutex and keeps the manager alive after the
// lock is gone. The handle is only compared with the table's keys and not turned into a pointer,
// so a number that isn't in the table gives null.
Instance instanceOf(const IpuParams& params) {
    Instances& instances = Instances::all();
    const std::lock_guard lock(instances.mutex);
    const auto found = instances.byHandle.find(handleOf(params));
    return found == instances.byHandle.end() ? nullptr : found->second;
}

int noInstance(const char* text) {
    VYN_LOGE(LOGIC, "%s", text);
    return -1;
}

// The output becomes a bitmap of the application.
bool postProcess(const IpuParams& params) {
    const int width = params->get("output_image_width", 0), height = params->get("output_image_height", 0);
    const auto format = static_cast<IpuImageFormat>(params->get("output_image_format", 0));
    auto* const image = reinterpret_cast<void*>(params->get<int64_t>("output_image_addr", 0));
    const std::string env = params->get("jni_callback_env");
    // A bitmap needs all four: both dimensions, the pixels' address and the environment for the
    // callback. Without one of them ipuVynProcess answers -1, although the processing itself went
    // well.
    if (width == 0 || height == 0 || !image || env.empty()) {
        VYN_LOGE(LOGIC, "get output image data failed, widthBool:%d, heightBool:%d, addr:%p, callbackEnv:%s",
                 width != 0, height != 0, image, env.c_str());
        return false;
    }
    const int64_t bitmap = VYNDataUtils::convertOutputImg(params, image, format, width, height, env);
    if (bitmap == 0) return false;
    // The colour space is optional: 0 or a missing key leaves the bitmap as convertOutputImg made
    // it.
    if (const auto colorSpace = params->get<int64_t>("bitmap_color_space", 0); colorSpace != 0)
        VYNDataUtils::setBitmapColorSpace(bitmap, colorSpace, env);
    // The bitmap goes back to the caller through the parameters, since the return value only tells
    // success.
    params->set("refBitmap_BITMAP_OBJECT_", bitmap);
    return true;
}

}  // namespace

namespace android {

int64_t getImgBuff(const IpuParams& params, const std::string& reference) {
    if (reference.empty()) {
        VYN_LOGE(LOGIC, "value from app: %s is null, please check", reference.c_str());
        return 0;
    }
    // The instance is looked up before the application's array is touched, and this pointer keeps
    // it alive until the copy has been stored with it.
    const Instance instance = instanceOf(params);
    if (!instance) return 0;  // nobody would free a copy
    const AppArray array({params->get("jni_callback_env")}, reference, AppArray::Bytes);
    if (!array.data()) {
        VYN_LOGE(LOGIC, "imgBuff reply from app is nullptr, please check");
        return 0;
    }
    void* const copy = array.copy(__FILE_NAME__, __LINE__);
    if (!copy) VYN_LOGE(LOGIC, "imageBuff create fail!");
    instance->storeImageBuff(copy, array.size());
    // A copy that couldn't be made comes out as 0, the same answer as for the failures above.
    return reinterpret_cast<intptr_t>(copy);
}

}  // namespace android

// The caller gets the handle through the parameters; the return value is 0, or -1 when the library
// can't be opened.
int ipuVynCreate(IpuParams params, VYNDataCallback data) {
    VYNCoreLog::initLogInfo();
    Instances& instances = Instances::all();
    void* library;
    {
        const std::lock_guard lock(instances.mutex);
        // A failed open leaves null behind, so the next ipuVynCreate tries again. After a success
        // the handle is reused.
        if (!instances.library) instances.library = vynOpenLibrary(kAlgoLibrary, RTLD_LAZY);
        library = instances.library;
    }
    if (!library) {
        VYN_LOGE(LOGIC, "Failed to dlopen %s in camVynCreate!", kAlgoLibrary);
        reportFrameworkError(FRAMEWORK_NO_ALGO_LIBRARY);
        return -1;
    }
    // Built outside the lock, so calls on other instances needn't wait for the constructor. The
    // deleter pairs VYN_DELETE with VYN_NEW and runs on the thread that lets go of the last
    // reference.
    const Instance instance(VYN_NEW(IPUManager, custom_ipu_notify_callback, data, library),
                            [](IPUManager* manager) { VYN_DELETE(manager); });
    const int64_t handle = reinterpret_cast<intptr_t>(instance.get());
    params->set("create_unitptr_LONG_BASIC_", handle);
    const std::lock_guard lock(instances.mutex);
    instances.byHandle[handle] = instance;
    return 0;
}

int ipuVynInit(IpuParams params) {
    const Instance instance = instanceOf(params);
    if (!instance) return noInstance("IPUManager not exist, ipuVynInit error!");
    VYNCoreLog::initLogInfo();
    initPropertyInfo();
    instance->init(params);
    VYN_LOGI(LOGIC, "ipuVynInit done!");
    return 0;
}

int ipuVynProcess(IpuParams params) {
    const Instance instance = instanceOf(params);
    if (!instance) return noInstance("IPUManager not exist, ipuVynProcess error!");
    VYNMemMgr::displayMemInfo("VYN-Client", true);
    const int result = instance->processImages(params);
    VYN_LOGI(LOGIC, "camVynProcess done! processRet:%d", result);
    // A failure, or parameters that want no output image, end here with the manager's own result.
    // Past this line the result is 0, and only a failed bitmap turns it into -1.
    if (result != 0 || !IPUManager::needOutputImg(params)) return result;
    return postProcess(params) ? result : noInstance("postProcess failed!");
}

// The instance stays in the table, so its handle can still be found until ipuVynDestroy removes
// it.
int ipuVynDeinit(IpuParams params) {
    const Instance instance = instanceOf(params);
    if (!instance) {
        reportFrameworkError(FRAMEWORK_NO_MANAGER);
        return noInstance("IPUManager not exist, camVynDeinit error!");
    }
    instance->deinit(params);
    return 0;
}

// An unknown handle is no error here: a second call for the same instance finds nothing and
// returns 0 as well.
int ipuVynDestroy(IpuParams params) {
    Instance instance;
    {
        Instances& instances = Instances::all();
        const std::lock_guard lock(instances.mutex);
        // The pointer is moved out under the lock and released after it. If erasing dropped the
        // last reference, the destructor would run with the mutex held: calls on other instances
        // would wait for it, and one from this thread into the table would deadlock.
        if (const auto found = instances.byHandle.find(handleOf(params)); found != instances.byHandle.end())
            instance = std::exchange(found->second, nullptr), instances.byHandle.erase(found);
    }
    instance.reset();  // a call that still runs on another thread ends it
    VYNMemTrace::mapPrint(0);
    VYNMemTrace::mapPrint(1);
    return 0;
}
