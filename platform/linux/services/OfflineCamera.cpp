/*
 * Serves an offline camera interface: clients open a session, configure its streams and hand in
 * requests, and a worker thread makes the pictures and calls the clients back. Requests go from a
 * session through jobOf() to take(), which numbers and queues them; work() fetches them one at a
 * time, answer() runs a Picture over the pixels and send() delivers the results. The control
 * methods, the service and its sessions share one Books, whose mutex also guards the job queue. As
 * the Books outlive a service, scripted manners, recorded requests and counts go on through die()
 * and start().
 */
#include "OfflineCamera.h"

#include "OfflineImages.h"
#include "standin.h"

#include <aidl/vendor/qti/hardware/camera/offlinecamera/IOfflineCameraService.h>
#include <android/log.h>
#include <system/graphics.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <thread>

using aidl::android::hardware::camera::device::BufferRequestStatus;
using aidl::android::hardware::camera::device::BufferStatus;
using aidl::android::hardware::camera::device::Stream;
using aidl::android::hardware::camera::device::StreamBuffer;
using namespace aidl::vendor::qti::hardware::camera::offlinecamera;

namespace standin {
namespace {

// Adding, killing and removing the service all go by this name, so the three must use the same
// one.
constexpr char kName[] = "vendor.qti.hardware.camera.offlinecamera.IOfflineCameraService/default";
constexpr int32_t kFailure = 6;

// Picture compares these with the mode of the configuration. A mode that isn't listed isn't
// refused: it's handled like YUV_TO_YUV, with three planes in and three planes out.
enum Mode : int32_t {
    BAYER_TO_YUV = 0,
    YUV_TO_JPEG = 1,
    YUV_TO_YUV = 2,
    MERGE = 3,
    RAW_TO_RAW = 5,
    RAW_TO_JPEG = 6,
    BAYER_TO_YUV_HDR = 0x8008,
};
// What clients are told. BAYER_TO_YUV_HDR isn't among them, though read() takes raw input for it
// as for BAYER_TO_YUV.
constexpr int32_t kModes[] = {BAYER_TO_YUV, YUV_TO_JPEG, YUV_TO_YUV, MERGE, RAW_TO_RAW, RAW_TO_JPEG};

// Ids follow from the position in this list: the first is 0x80100000, the second 0x80100001. A
// name put in the middle moves the ids of those after it.
constexpr struct {
    const char* name;
    int type;
} kVendorTags[] = {
    {"com.kelmar.BracketMode", TYPE_INT32},
    {"com.kelmar.SunsetStatus", TYPE_INT32},
    {"com.kelmar.ais.state", TYPE_INT32},
    {"com.kelmar.group.photo.additional.frames", TYPE_INT32},
    {"com.kelmar.ipe.gamma.info", TYPE_FLOAT},
    {"com.kelmar.ipe.sequence", TYPE_INT32},
    {"com.kelmar.isAIDLsnapshot", TYPE_INT32},
    {"com.kelmar.mirror.enable", TYPE_INT32},
    {"com.kelmar.quad2binning", TYPE_INT32},
    {"com.kelmar.rotation.enable", TYPE_INT32},
    {"com.kelmar.vyn.feature.type", TYPE_INT32},
    {"com.kelmar.vyn.offline.isp.feature", TYPE_INT32},
    {"com.kelmar.vyn.quickjpeg.featuretype", TYPE_INT32},
    {"com.qti.chi.OfflineCamera.NumHWInputFrames", TYPE_INT32},
    {"com.qti.sensorbps.mode_index", TYPE_INT32},
    {"org.quic.camera.overrideIPEScaleProfile.OverrideIPEScaleProfile", TYPE_INT32},
};
constexpr uint32_t kFirstVendorTag = 0x80100000;

bool isJpegMode(int32_t mode) { return mode == YUV_TO_JPEG || mode == RAW_TO_JPEG; }

using Callback = std::shared_ptr<IOfflineCameraCallback>;
using Bytes = std::vector<uint8_t>;

ndk::ScopedAStatus failure(const char* why) {
    return ndk::ScopedAStatus::fromServiceSpecificErrorWithMessage(kFailure, why);
}

// A buffer of the client, found by its descriptor while the client still has it.
struct Release {
    void operator()(AHardwareBuffer* buffer) const { AHardwareBuffer_release(buffer); }
};
using Buffer = std::unique_ptr<AHardwareBuffer, Release>;
// Takes a reference of its own, so that the buffer lasts while the job waits in the queue. Null
// when there is no descriptor or bufferOf() gives none; the job is queued all the same, and its
// picture fails later in make() or read().
Buffer borrow(const StreamBuffer& from) {
    AHardwareBuffer* const buffer = from.buffer.fds.empty() ? nullptr : bufferOf(from.buffer.fds[0].get());
    if (buffer) AHardwareBuffer_acquire(buffer);
    return Buffer(buffer);
}

// All that the worker needs for one request, so that it can be answered even after its session was
// closed. jobOf() fills it in, except for the manners and the frame number, which come from
// take().
struct Job {
    Callback callback;
    OfflineCamera::Manners manners;
    OfflineCamera::Request request;
    std::vector<Buffer> inputs;
    Buffer output;
};

// The count is of values, not of bytes: three int32_t are 12 bytes of data with a count of 3.
struct ResultTag {
    uint32_t tag;
    Bytes data;
    size_t count;
};

// Points into the bytes, so it holds only while they stay unchanged. Metadata that are empty or
// fail the check give null and are treated as absent. The size goes in so that a block claiming to
// be longer than its bytes is turned down.
const camera_metadata* blockOf(const Bytes& bytes) {
    const auto* const block = reinterpret_cast<const camera_metadata*>(bytes.data());
    const size_t size = bytes.size();
    return !bytes.empty() && validate_camera_metadata_structure(block, &size) == 0 ? block : nullptr;
}

// What the camera says of a picture: what was said of its request, and what is always told.
Bytes resultBlock(const OfflineCamera::Request& request, const std::vector<ResultTag>& tags) {
    const camera_metadata* source = blockOf(request.metadata);
    if (!source) source = blockOf(request.configuration.configureSetting.metadata);
    // A block can't grow, so its room is reckoned beforehand. The spare 8 entries and 256 bytes
    // take the two fixed tags, 72 bytes of matrix and 16 of black level. The 8 bytes more for each
    // tag cover the rounding of its data to a multiple of eight, as when 12 bytes take up 16.
    size_t entries = 8 + tags.size(), data = 256;
    for (const ResultTag& tag : tags) data += tag.data.size() + 8;
    if (source) {
        entries += get_camera_metadata_entry_count(source);
        data += get_camera_metadata_data_count(source);
    }
    // The block is laid out inside the vector, which can then be sent as it is.
    Bytes bytes(calculate_camera_metadata_size(entries, data));
    camera_metadata* const block = place_camera_metadata(bytes.data(), bytes.size(), entries, data);
    // Has to come before the tags below, since put() looks for what is already there.
    if (source) append_camera_metadata(block, source);

    // A tag may stand in the block just once here: one that the request brought along is either
    // kept or overwritten, as `replace` says. The fixed tags give way to the request, the added
    // ones win over it.
    const auto put = [block](uint32_t tag, const void* value, size_t count, bool replace) {
        camera_metadata_entry_t entry;
        if (find_camera_metadata_entry(block, tag, &entry) != 0)
            add_camera_metadata_entry(block, tag, value, count);
        else if (replace)
            update_camera_metadata_entry(block, entry.index, value, count, nullptr);
    };
    // The identity matrix in fractions, row by row, and the same black level of 64 that readRaw()
    // falls back on when the metadata name none.
    constexpr camera_metadata_rational_t kOne{1, 1}, kNone{0, 1};
    constexpr camera_metadata_rational_t kSame[] = {kOne, kNone, kNone, kNone, kOne, kNone, kNone, kNone, kOne};
    constexpr float kBlack[] = {64, 64, 64, 64};
    put(ANDROID_COLOR_CORRECTION_TRANSFORM, kSame, std::size(kSame), false);
    put(ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, kBlack, std::size(kBlack), false);
    for (const auto& [tag, value, count] : tags) put(tag, value.data(), count, true);
    return bytes;
}

// ---- the steps

// Works on the pixels of one request. False when it is of a kind that the hardware can't do.
class Picture {
public:
    // Keeps a reference to the job and a pointer into its metadata, so the job must stay in place
    // and unchanged as long as the Picture is used.
    Picture(const Job& job, const Sensor& sensor)
        : mJob(job), mSensor(sensor), mMode(job.request.configuration.mode), mMetadata(blockOf(job.request.metadata)) {}

    // The first stream gives the size of every input, the last one that of the output, hence at
    // least two. All inputs go through read() to a common form, are averaged if there are several,
    // whatever the mode, and then written. RAW_TO_RAW leaves before that, as its samples must stay
    // as they are.
    bool make(const std::optional<uint32_t>& jpegLength) {
        const auto& streams = mJob.request.configuration.streams;
        if (streams.size() < 2 || mJob.inputs.empty() || !mJob.output) return false;
        mInput = {streams.front().width, streams.front().height};
        mOutput = {streams.back().width, streams.back().height};
        // The input needs a whole cell of 2 x 2 pixels, because readRaw() makes one sample of each
        // cell.
        if (mInput.width < 2 || mInput.height < 2 || mOutput.width < 1 || mOutput.height < 1) return false;
        if (mMode == RAW_TO_RAW) return unpack();

        std::vector<Image> images;
        for (const Buffer& buffer : mJob.inputs)
            if (auto image = read(buffer.get())) images.push_back(std::move(*image));
        // One unreadable input fails the whole picture; no mean is taken of the others.
        if (images.size() != mJob.inputs.size()) return false;
        Image image = images.size() == 1 ? std::move(images.front()) : meanOf(images);
        return isJpegMode(mMode) ? writeJpeg(std::move(image), jpegLength) : write(std::move(image));
    }

private:
    std::optional<Image> read(AHardwareBuffer* buffer) const {
        if (!buffer) return std::nullopt;
        auto view = viewOf(buffer, mInput);
        if (!view) return std::nullopt;
        const bool takesRaw = mMode == BAYER_TO_YUV || mMode == BAYER_TO_YUV_HDR || mMode == RAW_TO_JPEG;
        // The mode settles what an input has to be: a raw format for the three raw modes, three
        // planes for the others. A buffer of the other kind fails here, before its pixels are
        // touched.
        if (isRawFormat(view->format) != takesRaw || (!takesRaw && view->planes.planeCount != 3)) return std::nullopt;
        if (takesRaw) return readRaw(*view, mInput, mMetadata, mSensor);
        // For a JPEG, 8-bit planes are placed by planesAt() from the stream's size, not where the
        // buffer itself says they are. 10-bit input keeps the buffer's own layout.
        if (mMode == YUV_TO_JPEG && !is10BitFormat(view->format)) view = packedViewOf(buffer, mInput);
        if (!view) return std::nullopt;
        return readYuv(*view, mInput);
    }

    bool write(Image image) const {
        const auto view =
            mMode == MERGE ? packedViewOf(mJob.output.get(), mOutput) : viewOf(mJob.output.get(), mOutput);
        if (!view || view->planes.planeCount != 3) return false;
        // The region is in shares of the whole, so it also fits raw input, whose image has half
        // the size by now: 4000 x 3000 sensor pixels arrive here as 2000 x 1500 samples.
        writeYuv(resized(std::move(image), cropOf(mMetadata, mInput, mOutput), mOutput), *view);
        return true;
    }

    // The length stands in the last bytes of the buffer.
    bool writeJpeg(Image image, const std::optional<uint32_t>& claimedLength) const {
        AHardwareBuffer_Desc desc;
        AHardwareBuffer_describe(mJob.output.get(), &desc);
        void* memory = nullptr;
        // The buffer must be a single row, with its width as its size in bytes. The last 4 bytes
        // are kept for the length: a width of 1000 leaves 996 for the picture. Testing the width
        // first keeps that subtraction from wrapping round, and locking last means that no early
        // return has to unlock.
        if (desc.height != 1 || desc.width < sizeof(uint32_t) ||
            AHardwareBuffer_lock(mJob.output.get(), AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN, -1, nullptr, &memory) != 0)
            return false;
        auto* const bytes = static_cast<uint8_t*>(memory);
        const size_t room = desc.width - sizeof(uint32_t);
        // Of the JPEG modes, only RAW_TO_JPEG crops, and only if the output is smaller than the
        // input in either direction. Otherwise the crop region of the metadata isn't looked at.
        const bool isCropped = mMode == RAW_TO_JPEG && (mOutput.width < mInput.width || mOutput.height < mInput.height);
        const Region region = isCropped ? cropOf(mMetadata, mInput, mOutput) : Region();
        const bool isDisplayP3 = int(mJob.request.configuration.streams.front().dataSpace) == HAL_DATASPACE_DISPLAY_P3;
        const auto length = uint32_t(
            standin::writeJpeg(resized(std::move(image), region, mOutput), mMetadata, isDisplayP3, {bytes, room}));
        // A scripted length is told in place of the real one, but success still depends on what
        // was really written.
        const uint32_t told = claimedLength.value_or(length);
        // Copied bytewise, as the place needn't be aligned for a uint32_t: a width of 1001 puts it
        // at byte 997.
        memcpy(bytes + room, &told, sizeof(told));
        AHardwareBuffer_unlock(mJob.output.get(), nullptr);
        return length > 0;
    }

    // Takes the first input only, and views both buffers in the input's size, since nothing is
    // scaled. The output needs samples of two bytes, which is what unpackRaw() writes.
    bool unpack() const {
        const auto from = mJob.inputs[0] ? viewOf(mJob.inputs[0].get(), mInput) : std::nullopt;
        const auto to = viewOf(mJob.output.get(), mInput);
        if (!from || !to || !isRawFormat(from->format) || to->planes.planes[0].pixelStride != 2) return false;
        unpackRaw(*from, *to, mInput);
        return true;
    }

    const Job& mJob;
    const Sensor mSensor;
    const int32_t mMode;
    const camera_metadata* const mMetadata;
    // Set by make() before the steps that use them.
    Size mInput, mOutput;
};

}  // namespace

struct OfflineCamera::Books {
    mutable std::mutex mutex;  // over all of them
    std::condition_variable answered;
    std::shared_ptr<Service> service;  // the one that runs, or ran last
    std::deque<Manners> manners;
    // How many more calls of each kind fail. A kind that was never set counts as 0.
    std::map<Call, int> refusals;
    bool restartsFrameNumbers = false;
    Sensor sensor;
    std::vector<ResultTag> resultTags;
    std::vector<Request> requests;
    Counts counts;
    // Jobs in the queue or in the worker's hands. take() counts them up; end() counts down those
    // it drops and work() the one it had, so each goes down once.
    int unanswered = 0;

    // Uses up one refusal if there is one: after refuse(OPEN, 2) two calls fail and the third goes
    // through. It locks the mutex itself, so it can't be called with the mutex held.
    bool refuses(Call call) {
        std::lock_guard lock(mutex);
        return refusals[call] > 0 && refusals[call]-- > 0;
    }
    // One entry for each request, in the order of the behave() calls. With none left, a request
    // gets the defaults and is answered properly.
    Manners nextManners() {  // under the mutex
        if (manners.empty()) return {};
        const Manners next = manners.front();
        manners.pop_front();
        return next;
    }
};

// One process of the service. Its worker is the only thread that calls clients, and holds no lock meanwhile.
class OfflineCamera::Service : public IOfflineCameraService {
public:
    explicit Service(std::shared_ptr<Books> books) : mBooks(std::move(books)), mWorker([this] { work(); }) {}
    ~Service() override { stop(); }

    // Drops the jobs that weren't begun; the one being answered stays counted until answer()
    // returns. A second call changes no counts, as the queue and mRegistered are empty by then.
    void end() {
        // Declared before the lock and so destroyed after it: callbacks and buffers are let go
        // without the mutex.
        std::deque<Job> forgotten;
        std::lock_guard lock(mBooks->mutex);
        mAlive = false;
        mBooks->unanswered -= int(mJobs.size());
        mBooks->counts.registered -= std::exchange(mRegistered, 0);
        forgotten.swap(mJobs);
        // Wakes the worker, be it waiting for jobs or in pause(); the next but one wakes finish().
        mWake.notify_all();
        mBooks->answered.notify_all();
    }
    // Waits for the thread as well, so it must be called neither on the worker nor with the mutex
    // held, which the worker needs to get out. Calling it again does nothing more.
    void stop() {
        end();
        if (mWorker.joinable()) mWorker.join();
    }
    std::shared_ptr<Service> self() { return std::static_pointer_cast<Service>(shared_from_this()); }
    // Gives the number of the last one.
    int32_t take(std::vector<Job> jobs, int32_t& frameNumber) {
        // One lock for the whole batch, so its numbers follow each other and its manners are dealt
        // in queue order. With the counter at 5, three jobs become 6, 7 and 8, and 8 is returned.
        // A dead service drops them, leaves the counter alone and returns 0.
        std::lock_guard lock(mBooks->mutex);
        if (!mAlive) return 0;
        for (Job& job : jobs) {
            job.manners = mBooks->nextManners();
            job.request.frameNumber = ++frameNumber;
            // Recorded before the job is moved away, with its frame number already in it.
            mBooks->requests.push_back(job.request);
            mJobs.push_back(std::move(job));
            ++mBooks->unanswered;
        }
        mWake.notify_all();
        return frameNumber;
    }

    ndk::ScopedAStatus getSupportedOpModes(std::vector<int32_t>* modes) override {
        modes->assign(std::begin(kModes), std::end(kModes));
        return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus registerClient(int32_t, const Callback& callback) override {
        if (!callback) return failure("no callback");
        std::lock_guard lock(mBooks->mutex);
        ++mRegistered;
        ++mBooks->counts.registered;
        return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus unRegisterClient(int32_t) override {
        std::lock_guard lock(mBooks->mutex);
        --mRegistered;
        --mBooks->counts.registered;
        return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus openOfflineSession(const std::string& name, const Callback& callback,
                                          std::shared_ptr<IOfflineCameraSession>* session) override;

private:
    void work();
    void answer(Job job);
    void pause(int delayMs);
    void askForBuffers(const Job& job);
    void send(const Job& job, std::vector<OfflineFrameInfo> parts);
    // Locks the mutex, so it isn't for code that holds it already, such as work().
    bool isAlive() const {
        std::lock_guard lock(mBooks->mutex);
        return mAlive;
    }

    const std::shared_ptr<Books> mBooks;  // its mutex guards the three below
    std::deque<Job> mJobs;
    // This service's own share of counts.registered, so that end() can take off just that.
    int mRegistered = 0;  // clients
    bool mAlive = true;
    std::condition_variable mWake;
    // Declared last, because members are built in this order and the thread uses the ones above at
    // once.
    std::thread mWorker;
};

// Keeps the service that opened it, even when another was started since. Requests then still go to
// the old one, whose take() returns 0.
class OfflineCamera::Session : public IOfflineCameraSession {
public:
    Session(std::shared_ptr<Service> service, std::shared_ptr<Books> books, Callback callback)
        : mService(std::move(service)), mBooks(std::move(books)), mCallback(std::move(callback)) {
        std::lock_guard lock(mBooks->mutex);
        ++mBooks->counts.sessions;
        ++mBooks->counts.openSessions;
        // Settled when the session opens; a later restartFrameNumbers() is for new sessions only.
        // Two sessions with two requests each get 1, 2, 3, 4 from a fresh common counter, but 1, 2
        // and 1, 2 from their own.
        if (mBooks->restartsFrameNumbers) mNumber = &mOwnNumber;
    }
    ~Session() override { close(); }

    ndk::ScopedAStatus configureOfflineStreams(const OfflineSessionConfigureInfo& info) override {
        // Asked before the lock below, since refuses() takes the same mutex.
        if (mBooks->refuses(CONFIGURE)) return failure("no such streams");
        if (info.streams.empty()) return failure("no streams");
        std::lock_guard lock(mBooks->mutex);
        ++mBooks->counts.configurations;
        mConfiguration = info;
        return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus processOfflineRequest(const std::vector<OfflineRequestInfo>& requests,
                                             int32_t* frameNumber) override {
        // Having no streams means that the session wasn't configured, as configureOfflineStreams()
        // turns down an empty list.
        if (mBooks->refuses(REQUEST) || mConfiguration.streams.empty()) return failure("not now");
        std::vector<Job> jobs;
        // Buffers are looked up within the client's call, because the descriptors in `requests`
        // are only lent for its duration.
        for (const OfflineRequestInfo& request : requests) jobs.push_back(jobOf(request));
        *frameNumber = mService->take(std::move(jobs), *mNumber);
        return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus closeOfflineSession() override {
        close();
        return ndk::ScopedAStatus::ok();
    }

private:
    Job jobOf(const OfflineRequestInfo& request) const {
        // Copies the configuration, so that configuring the session again doesn't alter requests
        // that are already queued.
        Job job{mCallback, {}, {mConfiguration, {}, {}, {}, 0}, {}, nullptr};
        for (const OfflineFrameInfo& frame : request.inputFrameInfos) {
            // Holds until the first buffer is found: a leading frame without buffers has its
            // metadata replaced by those of the next frame.
            if (job.inputs.empty()) job.request.metadata = frame.metadata.metadata;
            for (const StreamBuffer& buffer : frame.buffers) {
                job.inputs.push_back(borrow(buffer));
                job.request.inputs.emplace_back(buffer.streamId, buffer.bufferId);
            }
        }
        for (const StreamBuffer& buffer : request.outputBuffers) {
            // With several output buffers the last one is drawn on, but the ids of all are kept,
            // and answer() gives all of them back.
            job.output = borrow(buffer);
            job.request.outputs.emplace_back(buffer.streamId, buffer.bufferId);
        }
        return job;
    }
    void close() {
        std::lock_guard lock(mBooks->mutex);
        // Counts down once, though both closeOfflineSession() and the destructor come here.
        // Requests already queued are still answered.
        if (std::exchange(mOpen, false)) --mBooks->counts.openSessions;
    }

    const std::shared_ptr<Service> mService;
    const std::shared_ptr<Books> mBooks;
    const Callback mCallback;
    OfflineSessionConfigureInfo mConfiguration;
    // Static, so that numbering goes on from session to session and after a restart of the
    // service.
    static int32_t sLastNumber;
    int32_t mOwnNumber = 0;
    int32_t* mNumber = &sLastNumber;
    bool mOpen = true;
};
int32_t OfflineCamera::Session::sLastNumber = 0;

// Defined down here because it needs the whole of Session. A call without a callback fails first
// and uses up no refusal.
ndk::ScopedAStatus OfflineCamera::Service::openOfflineSession(const std::string&, const Callback& callback,
                                                              std::shared_ptr<IOfflineCameraSession>* session) {
    if (!callback || mBooks->refuses(OPEN)) return failure("no session");
    *session = ndk::SharedRefBase::make<Session>(self(), mBooks, callback);
    return ndk::ScopedAStatus::ok();
}

// Holds the mutex except during answer(), so clients can hand in more, even from within a
// callback, while a picture is made. The job is gone before the count goes down, so finish() also
// waits for its buffers to be let go.
void OfflineCamera::Service::work() {
    std::unique_lock lock(mBooks->mutex);
    for (;;) {
        mWake.wait(lock, [this] { return !mAlive || !mJobs.empty(); });
        if (!mAlive) return;
        Job job = std::move(mJobs.front());
        mJobs.pop_front();
        lock.unlock();
        answer(std::move(job));
        lock.lock();
        --mBooks->unanswered;
        mBooks->answered.notify_all();
    }
}

// Sleeps for the full time unless the service ends. New jobs wake it too, but the condition sends
// it back to sleep.
void OfflineCamera::Service::pause(int delayMs) {
    std::unique_lock lock(mBooks->mutex);
    mWake.wait_for(lock, std::chrono::milliseconds(delayMs), [this] { return !mAlive; });
}

void OfflineCamera::Service::answer(Job job) {
    const Manners manners = job.manners;
    if (manners.delayMs > 0) pause(manners.delayMs);
    // Runs on the worker, which can't join itself, hence end() and not stop(). work() then finds
    // the service dead and leaves.
    if (manners.dies) {
        end();
        killService(kName);
        return;
    }
    // Without a reply no picture is made either, and no JPEG is counted.
    if (manners.reply == NONE || !isAlive()) return;
    if (manners.asksForBuffers > 0) askForBuffers(job);

    // Copied under the mutex, so that the long work on the pixels can do without it.
    Sensor sensor;
    std::vector<ResultTag> tags;
    {
        std::lock_guard lock(mBooks->mutex);
        sensor = mBooks->sensor;
        tags = mBooks->resultTags;
    }
    // Failing and idle requests never touch the pixels. An idle one passes as done, and for a JPEG
    // mode it's counted as a JPEG too.
    const bool isDone = !manners.failsBuffers && (manners.isIdle || Picture(job, sensor).make(manners.jpegLength));
    if (isDone && isJpegMode(job.request.configuration.mode)) {
        std::lock_guard lock(mBooks->mutex);
        ++mBooks->counts.jpegs;
    }
    // Let go before the results are sent, since the client may reuse or free its buffers as soon
    // as it has them back.
    job.inputs.clear();
    job.output.reset();

    // Adds to the info it's given: the metadata for TOGETHER, an empty one otherwise. For
    // givesOthers, buffer 7 comes back as 1007.
    const auto buffers = [&](OfflineFrameInfo info = {}) {
        for (const auto& [stream, id] : job.request.outputs) {
            StreamBuffer& buffer = info.buffers.emplace_back();
            buffer.streamId = stream;
            buffer.bufferId = manners.givesOthers ? id + 1000 : id;
            buffer.status = isDone ? BufferStatus::OK : BufferStatus::ERROR;
        }
        return info;
    };
    OfflineFrameInfo metadata;
    metadata.numPartialMetadata = 1;
    metadata.metadata.metadata = resultBlock(job.request, tags);
    if (manners.damagesMetadata) metadata.metadata.metadata.push_back(0);

    std::vector<OfflineFrameInfo> parts;
    if (manners.reply == TOGETHER) {
        parts.push_back(buffers(std::move(metadata)));
    } else {
        parts.push_back(std::move(metadata));
        if (manners.reply != METADATA_ONLY) parts.push_back(buffers());
        if (manners.reply == TWICE) parts.push_back(buffers());
        // Two parts are there by now: metadata, then buffers.
        if (manners.reply == BUFFERS_FIRST) std::swap(parts[0], parts[1]);
    }
    send(job, std::move(parts));
}

// One call for each part. The service may die between two of them, and the client is then left
// with part of an answer. A call that fails is logged, and the rest is still sent.
void OfflineCamera::Service::send(const Job& job, std::vector<OfflineFrameInfo> parts) {
    for (OfflineFrameInfo& part : parts) {
        if (!isAlive()) return;
        std::vector<OfflineCaptureResult> results(1);
        results[0].frameNumber = job.request.frameNumber;
        results[0].outputFrameInfo = std::move(part);
        const auto status = job.callback->processCaptureResult(results);
        if (!status.isOk())
            __android_log_print(ANDROID_LOG_ERROR, "OFFLINE_CAMERA", "%s", status.getDescription().c_str());
    }
}

// Runs before the picture is made, and whatever comes of it, the request goes on. The tag is
// checked first because get() may be called only for the member that is set.
void OfflineCamera::Service::askForBuffers(const Job& job) {
    std::vector<OfflineBufferRequest> requests(1);
    requests[0].stream = job.request.configuration.streams.back();
    requests[0].numBuffersRequested = job.manners.asksForBuffers;
    std::vector<OfflineStreamBufferRet> answers;
    BufferRequestStatus status{};
    using Val = OfflineStreamBufferRet::Val;
    if (!job.callback->requestStreamBuffers(requests, &answers, &status).isOk() || answers.empty() ||
        answers[0].val.getTag() != Val::buffers)
        return;
    std::vector<StreamBuffer> back;
    for (const StreamBuffer& given : answers[0].val.get<Val::buffers>()) {
        StreamBuffer& buffer = back.emplace_back();
        buffer.streamId = given.streamId;
        buffer.bufferId = given.bufferId;
    }
    // One is held back: of three given, two are returned; of a single one, none, and the call is
    // left out.
    if (!back.empty()) back.pop_back();
    if (!back.empty()) (void)job.callback->returnStreamBuffers(back).isOk();
}

// ---- control

OfflineCamera::OfflineCamera(int afterMs) : mBooks(std::make_shared<Books>()) { start(afterMs); }

// die() silences the service first. The Books and the service hold each other, so the service is
// taken out of the Books to break the circle, and then joined without the mutex, which its worker
// still needs.
OfflineCamera::~OfflineCamera() {
    die();
    std::shared_ptr<Service> service;
    {
        std::lock_guard lock(mBooks->mutex);
        service.swap(mBooks->service);
    }
    service->stop();
    removeService(kName);
}

std::vector<std::pair<std::string, uint32_t>> OfflineCamera::vendorTags() {
    std::vector<std::pair<std::string, uint32_t>> tags;
    for (const auto& [name, type] : kVendorTags) {
        // The size is read before the tag is added, so numbering starts at 0, and a second call
        // gives the same ids.
        tags.emplace_back(name, kFirstVendorTag + uint32_t(tags.size()));
        tagTypes({{tags.back().second, type}});
    }
    return tags;
}

// After the swap, `service` is the previous one, or null on the first start. It's stopped outside
// the lock, as stop() waits for a worker that needs the mutex.
void OfflineCamera::start(int afterMs) {
    auto service = ndk::SharedRefBase::make<Service>(mBooks);
    addService(kName, service->asBinder(), afterMs);
    {
        std::lock_guard lock(mBooks->mutex);
        mBooks->service.swap(service);
    }
    if (service) service->stop();
}

// Doesn't wait for the worker: a picture in progress is finished, but send() finds the service
// dead and delivers no further part.
void OfflineCamera::die() {
    std::shared_ptr<Service> service;
    {
        std::lock_guard lock(mBooks->mutex);
        service = mBooks->service;
    }
    service->end();
    killService(kName);
}

void OfflineCamera::behave(const Manners& manners, int requests) {
    std::lock_guard lock(mBooks->mutex);
    mBooks->manners.insert(mBooks->manners.end(), size_t(requests), manners);
}

// Sets the number and doesn't add to it: after refuse(OPEN, 2), refuse(OPEN) leaves one.
void OfflineCamera::refuse(Call call, int times) {
    std::lock_guard lock(mBooks->mutex);
    mBooks->refusals[call] = times;
}

void OfflineCamera::restartFrameNumbers(bool withEachSession) {
    std::lock_guard lock(mBooks->mutex);
    mBooks->restartsFrameNumbers = withEachSession;
}

void OfflineCamera::sensor(int whiteLevel, int mosaic) {
    std::lock_guard lock(mBooks->mutex);
    mBooks->sensor = {whiteLevel, mosaic};
}

// Copies the values, so the caller's may go. Of two entries with the same tag the later one wins
// in resultBlock().
void OfflineCamera::addBytes(uint32_t tag, const void* data, size_t bytes, size_t count) {
    const auto* const from = static_cast<const uint8_t*>(data);
    std::lock_guard lock(mBooks->mutex);
    mBooks->resultTags.push_back({tag, Bytes(from, from + bytes), count});
}

// Requests that arrive meanwhile prolong the wait. Not for use inside a callback: the worker would
// wait for the very job it's answering.
void OfflineCamera::finish() {
    std::unique_lock lock(mBooks->mutex);
    mBooks->answered.wait(lock, [this] { return mBooks->unanswered == 0; });
}

std::vector<OfflineCamera::Request> OfflineCamera::requests() const {
    std::lock_guard lock(mBooks->mutex);
    return mBooks->requests;
}

OfflineCamera::Counts OfflineCamera::counts() const {
    std::lock_guard lock(mBooks->mutex);
    return mBooks->counts;
}

}  // namespace standin
