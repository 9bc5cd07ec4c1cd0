// What the companion algorithm library is told outside of a capture: its table, its end, the hardware it may use.

#include <pictral/ZOLTLoad.h>
#include "algo/AlgoRun.h"
#include "base/VYNJsonParser.h"
#include "base/VYNLibrary.h"
#include "base/VYNPlatformClients.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "base/VYNTimer.h"
#include "base/VYNUtils.h"
#include "dng/DngCodec.h"
#include "encode/JpegCodec.h"
#include "model/Names.h"
#include "reference/process/VYNRefFrameProcessor.h"
#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <android/fdsan.h>
#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <type_traits>

namespace android {
namespace {

// Turns the entries of the included list into checks at compile time; no code comes of them. The
// name must be a string literal, since it is joined to the message.
#define ALGO(number, enumerator, name, code)      \
    static_assert(number < ALGO_TYPE_PRE_RAW2YUV, \
                  name " has no place in the companions' table: take a number below 92");
#include <pictral/names/AlgoTypes.def>

constexpr char kLibraryFolder[] = "/odm/lib64";

// Nothing is remembered here, so the answer may differ between initResource and deinitResource. A
// missing property counts as no.
bool isMonkeyTest() {
    std::string value;
    return vynGetDebugProp("kelmar.autotest.monkeyRunning", value) && value == "true";
}

// The number that a new descriptor gets; -1 when there is none.
int highestFd() {
    // The system hands out the lowest free number: with 0 to 599 taken this gives 600, but a gap
    // further down gives the gap's number, even if higher ones are open.
    const int fd = open("/dev/null", O_RDONLY | O_CLOEXEC);
    if (fd < 0) {
        VYN_LOGE(ALGO_INTERFACE, "fdtrack failed to open /dev/null: %s", strerror(errno));
        return -1;
    }
    close(fd);
    return fd;
}

// The number of descriptors from which they are tracked (0), and from which the process ends (1).
int fdThreshold(int which) {
    constexpr int kDefaults[] = {512, 4096};
    const void* values = nullptr;
    size_t count = 0;
    VYNJsonParser::getJsonMetadata("com.kelmar.monkey.params.threshold", &values, &count, "");
    // The configured values replace the defaults only as a pair of 32-bit numbers; with one or
    // three entries both defaults apply.
    return count == 2 ? static_cast<const int32_t*>(values)[which] : kDefaults[which];
}

}  // namespace

// The thread that last entered init or uninit, shared by all instances.
std::atomic<int> AlgoInterface::m_curThreadId{0};
thread_local std::vector<params_key_value_t> gReserveValue;

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"
// Holds nothing but checks at compile time. The companion library fills the table through a bare
// pointer and a size in bytes, so the build stops if the table changes its size, if a member moves
// in front of it, or if a virtual method puts a table pointer there.
struct AlgoInterfaceLayout {
    static_assert(!std::is_polymorphic_v<AlgoInterface> && offsetof(AlgoInterface, mAlgoTable) == 0);
    static_assert(sizeof(AlgoInterface::mAlgoTable) == 14136);
};
#pragma GCC diagnostic pop

// ---- life

AlgoInterface::AlgoInterface(NotifyCallback, VYNDataCallback dataCallback, void* algoLibHandle, bool withRefFrame)
    : mDataCallback(dataCallback), mAlgoLibHandle(algoLibHandle) {
    // The processor gets this object before the loader and the algorithm table below are set up,
    // so its constructor can't count on them. The capture methods check both pointers, as an
    // instance may go without.
    if (withRefFrame) {
        mRefFrameSelector = VYN_NEW(VYNRefFrameSelector);
        mRefFrameProcessor = VYN_NEW(VYNRefFrameProcessor, this);
    }

    mZOLTLoad = VYN_NEW(ZOLT::ZOLTLoad, kLibraryFolder);
    // A skel that can be unloaded isn't held for the object's whole life: openIspDev fetches a
    // loader for the first user, and closeIspDev unloads it after the last. One that can't be
    // unloaded is initialised here and stays until the destructor.
    if (mZOLTLoad->IsSkelUnLoadable()) {
        VYN_DELETE(mZOLTLoad);
        VYN_LOGI(ALGO_INTERFACE, "zolt is loadable, unload skel to avoid permanent!");
    } else {
        mZOLTLoad->InitSkel();
        VYN_LOGI(ALGO_INTERFACE, "zolt init skel successfull!");
    }

    if (mAlgoLibHandle) {
        quillalgos::getAlgoWrapperList* getAlgoWrapperList;
        if (vynFindEntry(mAlgoLibHandle, "getAlgoWrapperList", getAlgoWrapperList)) {
            // The size is in bytes, not entries. If the function is missing, construction still
            // goes on, and the object works without the companion's algorithms.
            const int size = getAlgoWrapperList(mAlgoTable, sizeof(mAlgoTable));
            VYN_LOGI(ALGO_INTERFACE, "Get g_wrapperAlgoList sucessfully! arr size: %d", size);
        } else {
            VYN_LOGE(ALGO_INTERFACE,
                     "Get g_wrapperAlgoList failed, no function getAlgoWrapperList in libquillalgos.so!");
        }
    }
    if (VYNUtils::isSystemCamera()) initWakelockGuard();
}

AlgoInterface::~AlgoInterface() {
    VYN_DELETE(mRefFrameProcessor);                                       // its records name the selector
    // The count is read once, and as many closings follow, so the last one unregisters the codecs
    // and releases the wakelock. This has to happen before the wakelock is deleted below.
    for (uint32_t users = ispUsers(); users > 0; --users) closeIspDev();  // initialised and never given up
    VYN_DELETE(mRefFrameSelector);
    if (mZOLTLoad && !mZOLTLoad->IsSkelUnLoadable()) {
        mZOLTLoad->UInitSkel();
        VYN_DELETE(mZOLTLoad);
    }
    VYN_DELETE(mIspWakelock);
}

// Forgets the initialisations without calling the algorithms' own uninit. A later uninit finds a
// count of 0 and skips them, and the next init runs their init again. The count of ISP users stays
// as it is.
void AlgoInterface::reset() {
    VYN_LOGI(ALGO_INTERFACE, " AlgoInterface::reset");
    std::fill(std::begin(m_initFlag), std::end(m_initFlag), 0);
    std::lock_guard lock(mTimerMutex);
    mWatchdogs.clear();
}

// Returns a copy, so changes to it don't reach the table that init and uninit use.
std::vector<AlgoInterfaceFunc> AlgoInterface::getWrapperAlgoList() {
    return {std::begin(mAlgoTable), std::end(mAlgoTable)};
}

void AlgoInterface::onStartCapture(void* data) {
    auto* const record = static_cast<PictralData*>(data);
    // A record without a job type reads as -1 and is initialised too; just type 1 is left out.
    if (mRefFrameProcessor && record && record->param<int>("capture_job_type", -1) != 1)
        mRefFrameProcessor->init(record, VYN_QUICK_INIT, false);
}

void AlgoInterface::onUnintAllAlgo() {
    if (mRefFrameSelector) VYNRefFrameSelector::clearBuffer(nullptr);
    if (mRefFrameProcessor) mRefFrameProcessor->uninit();
}

// ---- shared resources of the algorithms and codecs

void AlgoInterface::initWakelockGuard() {
    // Read once per process: the first call settles the type for all instances. With 2 the lock
    // has a time limit, with 1 it has none, and with any other number there is no guard.
    static const int type = VYNJsonParser::getJsonValue("com.kelmar.vyn.isp.wakelock.type", 0, "");
    constexpr char kName[] = "CAMERA_VYN_ISP";
    // Captures this object, so the guard must not outlive it; the destructor deletes it.
    const auto onStateChange = [this](bool acquired, const std::string& name) {
        callbackEnableISPWakeLock(acquired, name);
    };
    // The guard is replaced under the mutex under which openIspDev and closeIspDev use it.
    std::lock_guard lock(mIspUserMutex);
    VYN_DELETE(mIspWakelock);
    if (type == 2) {
        mIspWakelock =
            VYN_NEW(WakelockGuard, kName, onStateChange, 60'000, [] { VYN_LOGE(LOGIC, "on ISP WAKELOCK TIMEOUT !"); });
    } else if (type == 1) {
        mIspWakelock = VYN_NEW(WakelockGuard, kName, onStateChange);
    }
}

void AlgoInterface::callbackEnableISPWakeLock(bool acquired, const std::string& name) {
    if (!mDataCallback) return;
    callback_data_t result;
    // The action is the reverse of the flag: "0" reports that the lock was acquired, "1" that it
    // was released.
    result.params = {{"wakelock_name", name}, {"wakelock_action", acquired ? "0" : "1"}};
    mDataCallback(CALLBACK_MSG_WAKELOCK, {result}, nullptr, {});
}

// The first user registers the codecs and takes the wakelock; later ones merely refresh it. The
// mutex is held to the end, so a second user can't get through before the registration is
// complete.
void AlgoInterface::openIspDev(void* data) {
    std::lock_guard lock(mIspUserMutex);
    const uint32_t before = mIspUserCount++;
    if (before == 0) {
        if (!mZOLTLoad) mZOLTLoad = ZOLT::ZOLTLoad::getInstance(kLibraryFolder);
        if (mIspWakelock) mIspWakelock->acquire();
        jpegCodecRegister(data);
        dngCodecRegister(data);
    } else if (mIspWakelock) {
        mIspWakelock->update();
    }
    VYN_LOGI(ALGO_ISPDEVICE, "mInitFlag %d -> %d", before, mIspUserCount);
}

// The counterpart of openIspDev: from 2 to 1 nothing is released, from 1 to 0 everything is. At 0
// the count stays put, as an unsigned number would wrap around to a huge one.
void AlgoInterface::closeIspDev() {
    std::lock_guard lock(mIspUserMutex);
    const uint32_t before = mIspUserCount;
    if (before > 0) --mIspUserCount;
    if (before == 1) {
        jpegCodecUnregister();
        dngCodecUnRegister();
        if (mIspWakelock) mIspWakelock->release();
        if (mZOLTLoad && mZOLTLoad->IsSkelUnLoadable()) {
            mZOLTLoad->UnLoadSkel();
            // Tells the next openIspDev to fetch the loader anew.
            mZOLTLoad = nullptr;
        }
    }
    VYN_LOGI(ALGO_ISPDEVICE, "mInitFlag %d -> %d", before, mIspUserCount);
}

// More ends may come than initialisations, after a stop for example. They leave the other users alone, whose pictures
// stand in the encoders' buffers.
void AlgoInterface::beginIspUse(void* data) {
    openIspDev(data);
    // Counts the uses begun here, while mIspUserCount also includes direct calls of openIspDev.
    // With one of each, a first endIspUse takes the users from 2 to 1, and a second one returns
    // early, leaving the direct user its codecs.
    ++mInitialisations;
}

void AlgoInterface::endIspUse() {
    if (mInitialisations == 0) return;
    --mInitialisations;
    closeIspDev();
}

void AlgoInterface::initResource(void* data) {
    VYN_LOGI(ALGO_INTERFACE, "E");
    // Comes first, so that tracking, if it starts, already covers descriptors opened by the steps
    // after it.
    initFdsanAndFdtrack();
    beginIspUse(data);
    VYN_LOGI(ALGO_INTERFACE, "X");
}

void AlgoInterface::deinitResource(void*) {
    VYN_LOGI(ALGO_INTERFACE, "E");
    checkFdtraceStatus();
    endIspUse();
    VYN_LOGI(ALGO_INTERFACE, "X");
}

// ---- algorithms of the older manager

void AlgoInterface::init(void* data) {
    VYN_TRACE("AlgoInterface::init");
    auto* const record = static_cast<PictralData*>(data);
    if (!record) {
        VYN_LOGE(ALGO_INTERFACE, "AlgoInterface::params is null");
        return;
    }
    m_curThreadId = gettid();
    // With this flag the call touches the algorithms alone: no ISP use is begun, and the callback
    // isn't told that init is done.
    const bool algosOnly = record->param<bool>("init_or_uninit_only_algo", false);
    VYN_LOGI(ALGO_INTERFACE, "init mode: %d, vendorTAG size: %d, cameraId: %d, algoFlagSize: %d", record->capMode,
             static_cast<int>(record->pVendorTAG ? record->pVendorTAG->size() : 0), record->cameraId,
             static_cast<int>(record->algoFlag.size()));
    // Needs its name: it watches until the end of the method, whereas a temporary would be gone
    // after this line.
    const StageWatchdog watchdog(*this, VYN_TIMER_INIT);
    AlgoRun& run = *AlgoRun::ofThread();
    run.begin();
    if (!algosOnly) beginIspUse(data);

    for (const AlgoType type : record->algoFlag) {
        // The type serves as an index into m_initFlag, so numbers from the count on are passed
        // over.
        if (type >= kAlgoTypeCount) continue;
        const int64_t start = steadyMs();
        run.currentAlgo = type;
        // Counts every request, but calls the algorithm only when the count was 0. A type listed
        // twice is initialised once and stands at 2 afterwards. One without an init function is
        // counted as well.
        const uint32_t before = m_initFlag[type]++;
        const auto initAlgo = word(type, &AlgoInterfaceFunc::init);
        if (before == 0 && initAlgo) initAlgo(record);
        VYN_LOGI(ALGO_INTERFACE, "init_size: %d, initAlgo: %s %d, m_initFlag: %d",
                 static_cast<int>(record->algoFlag.size()), algoTypeToString(type).c_str(), type, m_initFlag[type]);
        run.returned(type, steadyMs() - start);
    }
    if (!algosOnly && mDataCallback) {
        VYN_LOGI(ALGO_INTERFACE, "algoInterface init done");
        mDataCallback(CALLBACK_MSG_ALGO_INIT_DONE, {}, nullptr, {});
    }
}

// A snapshot: the number may change as soon as the lock is gone.
uint32_t AlgoInterface::ispUsers() {
    std::lock_guard lock(mIspUserMutex);
    return mIspUserCount;
}

void AlgoInterface::uninit(void* data) {
    VYN_TRACE("AlgoInterface::uninit");
    VYN_LOGI(ALGO_INTERFACE, "AlgoInterface::uninit start");
    auto* const record = static_cast<PictralData*>(data);
    if (!record) {
        VYN_LOGI(ALGO_INTERFACE, "AlgoInterface uninit params is null");
        return;
    }
    m_curThreadId = gettid();
    const bool algosOnly = record->param<bool>("init_or_uninit_only_algo", false);
    // This call's own ISP use ends further down and is still counted here, hence the 1. With
    // algorithms only there is no such use, hence the 0.
    const bool releaseAll = ispUsers() <= (algosOnly ? 0u : 1u);  // nobody uses the interface afterwards
    const StageWatchdog watchdog(*this, VYN_TIMER_UNINIT);
    AlgoRun& run = *AlgoRun::ofThread();
    run.begin();

    for (const AlgoType type : record->algoFlag) {
        if (type >= kAlgoTypeCount) continue;
        const int64_t start = steadyMs();
        run.currentAlgo = type;
        const uint32_t before = m_initFlag[type];
        // When the last user leaves, the count drops to 0 at once, say from 3, and the algorithm's
        // uninit runs. Otherwise 3 becomes 2 and nothing is called. A count that was already 0
        // leads to no call, so a type listed twice isn't ended twice.
        if (before > 0) m_initFlag[type] = releaseAll ? 0 : before - 1;
        const auto uninitAlgo = word(type, &AlgoInterfaceFunc::uninit);
        if (before > 0 && m_initFlag[type] == 0 && uninitAlgo) uninitAlgo(record);
        VYN_LOGI(ALGO_INTERFACE, "uninit_size: %d, uinitAlgo: %s %d, m_initFlag: %d",
                 static_cast<int>(record->algoFlag.size()), algoTypeToString(type).c_str(), type, m_initFlag[type]);
        run.returned(type, steadyMs() - start);
    }
    // After the loop, so the codecs stay registered while the algorithms shut down.
    if (!algosOnly) endIspUse();
    VYN_LOGI(ALGO_INTERFACE, "AlgoInterface::uninit mode: %d end", record->capMode);
}

// ---- leaks of file descriptors, in automated test runs only

void AlgoInterface::initFdsanAndFdtrack() {
    if (!isMonkeyTest()) {
        // Drops the tracking library that an earlier call loaded, once the test run is over.
        if (mFdtrackHandle) dlclose(mFdtrackHandle);
        mFdtrackHandle = nullptr;
        return;
    }
    if (mFdtrackHandle) return;
    // From here on, closing a descriptor that belongs to another owner ends the process. The call
    // returns the former level, and that is what the log shows.
    const int level = android_fdsan_set_error_level(ANDROID_FDSAN_ERROR_LEVEL_FATAL);
    VYN_LOGI(ALGO_INTERFACE, "fdtrack hal set fdsans level:%d", level);
    const int threshold = fdThreshold(0);
    // Also leaves when no descriptor could be opened, since -1 is below the threshold. With the
    // default, 512 is still quiet and 513 loads the library.
    if (highestFd() <= threshold) return;
    VYN_LOGI(ALGO_INTERFACE, "fdtrack fd count above threshold of %d, starting fd backtraces", threshold);
    mFdtrackHandle = vynOpenLibrary("libfdtrack.so", RTLD_NOW);
    if (!mFdtrackHandle) VYN_LOGE(ALGO_INTERFACE, "fdtrack load libfdtrack.so failed: %s", dlerror());
}

void AlgoInterface::checkFdtraceStatus() {
    // Without the tracking library nothing would handle the signal sent below.
    if (!mFdtrackHandle || !isMonkeyTest()) return;
    const int fd = highestFd();
    if (fd < 0) return;
    if (fd <= fdThreshold(1)) {
        VYN_LOGI(ALGO_INTERFACE, "fdtrack current max fd = %d", fd);
        return;
    }
    VYN_LOGE(ALGO_INTERFACE, "fdtrack aborting due to fd leak: check logs for fd backtraces pid:%d", getpid());
    // Has to precede the signal, after which the process doesn't live on.
    printFD();
    constexpr int kFdtrackSignal = 39;  // its handler in the tracking library writes the backtraces and aborts
    sigval value{};
    value.sival_int = 1;
    sigqueue(getpid(), kFdtrackSignal, value);
    // Keeps this thread from going on to release resources while the handler writes its
    // backtraces, which may happen on another thread.
    sleep(5);
}

void printFD() {
    VYN_LOGE(ALGO_INTERFACE, "begin");
    // The pointer closes the folder on every way out. The folder's own descriptor appears in the
    // list too.
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc/self/fd"), closedir);
    if (!folder) return;
    while (const dirent* entry = readdir(folder.get())) {
        if (entry->d_name[0] == '.') continue;
        char path[4096];
        // readlink adds no terminator, so one byte is held back for it; longer targets are cut at
        // 4095 bytes.
        const ssize_t length =
            readlink(("/proc/self/fd/" + std::string(entry->d_name)).c_str(), path, sizeof(path) - 1);
        // A descriptor may have been closed since the folder was read; it is skipped.
        if (length < 0) continue;
        path[length] = '\0';
        VYN_LOGE(ALGO_INTERFACE, "fd: %spath: %s", entry->d_name, path);
    }
}

}  // namespace android
