// How long a live capture takes while a stored one is written or processed: beside one that has the machine to itself,
// and one beside another process that writes as much. The situations take turns, so that a busy machine slows all
// alike.

#include "Beside.h"
#include "standin.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <fcntl.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;
constexpr int kLiveFrames = 2, kStoredFrames = 8, kWidth = 4000, kHeight = 3000;
constexpr int64_t kStoredIdentity = 1;
enum Command { START = 0, FINISH = 5, FORCE_WRITE = 6, DELETE = 7 };
// Each value also indexes kNames and the arrays in liveCapture(), so a new situation goes before
// SITUATIONS, which counts them, and needs its name at the same place.
enum Situation { ALONE, OTHER_WRITES, STORING, REPLAYING, SITUATIONS };
constexpr const char* kNames[] = {"alone", "otherWrites", "storing", "replaying"};

// Takes a copy because nth_element reorders it. Of nine values it returns the one at index 4 in
// sorted order; there must be at least one.
double median(std::vector<double> values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

// ---- the other process: it writes the frames of a stored capture each time it is asked

int g_ask[2], g_done[2];

void writeFiles(const std::string& folder, int first) {
    // Rounded down to whole pieces: 4000 * 3000 * 3 / 2 is 18,000,000 bytes, in which 1,048,576
    // fits 17 times, so a file gets 17,825,792.
    constexpr size_t kPiece = 1 << 20, kSize = size_t{kWidth} * kHeight * 3 / 2 / kPiece * kPiece;
    // O_DIRECT goes past the page cache and wants aligned memory and lengths, hence the 4096 and
    // the whole pieces.
    const std::unique_ptr<void, decltype(&free)> piece(aligned_alloc(4096, kPiece), free);
    memset(piece.get(), 0x5a, kPiece);
    // The three writers divide the frames without a lock: the first takes 0, 3 and 6, the second
    // 1, 4 and 7, the third 2 and 5.
    for (int i = first; i < kStoredFrames; i += 3) {
        const std::string path = folder + "/frame" + std::to_string(i);
        const int fd = open(path.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_DIRECT, 0644);
        for (size_t written = 0; written < kSize; written += kPiece)
            if (write(fd, piece.get(), kPiece) != kPiece) abort();
        fdatasync(fd);
        close(fd);
        unlink(path.c_str());
    }
}

void startOtherProcess() {
    if (pipe(g_ask) != 0 || pipe(g_done) != 0) abort();
    if (fork() != 0) {
        close(g_ask[0]);
        return;
    }
    // If the child kept this end, its own read() would never see the end of the pipe when the
    // parent exits, and the loop below would not finish.
    close(g_ask[1]);
    std::string folder = "/var/tmp/pictral-bench-XXXXXX";
    if (!mkdtemp(folder.data())) abort();
    for (char byte; read(g_ask[0], &byte, 1) == 1;) {
        std::thread writers[3];  // as many as the library has
        for (int i = 0; i < 3; ++i) writers[i] = std::thread(writeFiles, folder, i);
        for (std::thread& writer : writers) writer.join();
        if (write(g_done[1], &byte, 1) != 1) abort();
    }
    rmdir(folder.c_str());
    // Skips the exit handlers and the stdio buffers that fork() copied from the parent.
    _exit(0);
}

// ---- the client

std::mutex g_mutex;
std::condition_variable g_came;
std::map<int64_t, Clock::time_point> g_pictures;  // under the mutex, as the next one
int g_loads = 0;

// A stored capture has been read, and is about to enter the manager.
bool tellsLoad(int type, const std::vector<callback_data_t>& results) {
    // The value of the first parameter is the address of a vector of strings, written as a decimal
    // number. Text without a number gives null, which the last line tests for.
    if (type != 11 || results.empty() || results[0].params.empty()) return false;
    const auto* texts = reinterpret_cast<const std::vector<std::string>*>(atol(results[0].params[0].value.c_str()));
    return texts && texts->size() > 2 && (*texts)[2] == "tracking_io_read_size";
}

void onData(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
    const std::lock_guard lock(g_mutex);
    // The time stamp serves as the identity of the capture, by which waitForPicture() looks it up.
    if (type == 0 && !results.empty()) g_pictures[results.front().timeStamp] = Clock::now();
    g_loads += tellsLoad(type, results);
    g_came.notify_all();
}

// Returns when the picture came, not when this thread woke. The entry is erased because each
// replay brings a picture under the same identity, and an old one would end the next wait at once.
Clock::time_point waitForPicture(int64_t identity) {
    std::unique_lock lock(g_mutex);
    g_came.wait(lock, [=] { return g_pictures.contains(identity); });
    const auto came = g_pictures[identity];
    g_pictures.erase(identity);
    return came;
}

KV capture(int64_t identity, int frames, bool isStored) {
    return {{"identity", std::to_string(identity)},
            {"capture_mode", "common"},
            {"camera_id", "0"},
            {"logic_camera_id", "0"},
            {"package_name", "com.example.bench"},
            {"capture_algo_list", "vyn_algo_lpnr"},
            {"capture_request_num", std::to_string(frames)},
            {"capture_job_type", isStored ? "1" : "0"}};
}

void take(int64_t identity, const std::vector<BufferRef>& frames, int count, bool isStored) {
    KV params = capture(identity, count, isStored), answer;
    std::vector<image_info_t> images(count);
    int refused = camVynStartCapture(params);
    for (int i = 0; i < count; ++i) {
        VYN_BUFFER_ACQUIRE(frames[i].get());  // the library takes a reference over
        images[i].imageBuffer = frames[i].get();
        images[i].frameId = i + 1;
        refused |= camVynAddFrameBuff({images[i]}, params, {}, answer);
    }
    // Refusals of all the calls are gathered by their bits, so one test here covers them.
    if (refused | camVynProcessImages(images, params, {}, answer)) abort();
}

int command(int number, KV params = {}) {
    KV answer;
    return camVynExcuteDeferJob(number, params, answer);
}
// Run between situations with the synchronous flag, so that writes of one do not slow the next.
void settle() { command(FORCE_WRITE, {{"is_syn_write_disk", "1"}}); }
KV id(int64_t identity) { return {{"identity", std::to_string(identity)}}; }

std::vector<BufferRef> makeFrames() {
    const std::vector<uint8_t> pixels = benchPixels(size_t{kWidth} * kHeight);
    std::vector<BufferRef> frames;
    for (int i = 0; i < kStoredFrames; ++i) {
        AHardwareBuffer* frame = nullptr;
        if (VYNMemTrace::HardwareBuff::allocate(kWidth, kHeight, 17, &frame, 0x33, __FILE_NAME__, __LINE__) != 0)
            abort();
        frames.emplace_back(frame);
        const PlaneLock lock(frame, kLockReadWrite);
        // Fills with 128 first; the loops then replace only the luma, with values from 90 to 105.
        // They go by the row stride, which may exceed the width.
        memset(lock.planes.planes[0].data, 128, lock.planes.size);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                lock.planes.planes[0].data[size_t{lock.planes.planes[0].rowStride} * y + x] =
                    90 + pixels[size_t{kWidth} * y + x] % 16;
    }
    return frames;
}

void begin(Situation situation, int64_t identity, const std::vector<BufferRef>& frames) {
    // The byte sent is the closing zero of the empty text; its value does not matter, as the other
    // process starts one round of files for each byte.
    if (situation == OTHER_WRITES && write(g_ask[1], "", 1) != 1) abort();
    if (situation == STORING) {
        take(identity, frames, kStoredFrames, true);
        // Without the synchronous flag of settle(), so that the writing can overlap the live
        // capture.
        command(FORCE_WRITE);
    }
    if (situation == REPLAYING) {
        std::unique_lock lock(g_mutex);
        // Reset before START, so that the load of an earlier replay is not taken for this one. The
        // lock is released for the command, because onData() needs the same mutex.
        g_loads = 0;
        lock.unlock();
        command(START, id(kStoredIdentity));
        lock.lock();
        g_came.wait(lock, [] { return g_loads > 0; });
        lock.unlock();
        // The identity grows by 8 from one iteration to the next, so the delay moves too: 8 gives
        // 56 ms, 16 gives 112 ms, and 48 gives 336 % 300 = 36 ms.
        std::this_thread::sleep_for(std::chrono::milliseconds(identity * 7 % 300));  // any moment of the replay
    }
}

void end(Situation situation, int64_t identity) {
    char byte;
    // Waits until the three writers are through, or their files would reach into the next
    // situation.
    if (situation == OTHER_WRITES && read(g_done[0], &byte, 1) != 1) abort();
    if (situation == STORING) command(DELETE, id(identity));
    if (situation == REPLAYING) {
        // The replay must have brought its picture before it is finished. Its job has to remain,
        // as the next iteration starts the same identity again.
        waitForPicture(kStoredIdentity);
        command(FINISH, {{"identity", std::to_string(kStoredIdentity)}, {"defer_job_app_save_fail", "again"}});
    }
    settle();
}

// "calls" is what the client's shutter waits for, "picture" the time until the result.
void liveCapture(benchmark::State& state) {
    camVynCreate(nullptr, onData, nullptr, 0, {{"key_vyn_version", "VYNVersion6"}});
    camVynInit(nullptr, capture(0, 0, false), {}, nullptr);
    const std::vector<BufferRef> frames = makeFrames();
    take(kStoredIdentity, frames, kStoredFrames, true);
    settle();

    std::vector<double> calls[SITUATIONS], pictures[SITUATIONS];
    int64_t identity = kStoredIdentity;
    for (auto _ : state)
        for (int i = 0; i < SITUATIONS; ++i) {
            const auto situation = static_cast<Situation>(i);
            // Two fresh numbers in every round, though only STORING makes a capture of the first;
            // REPLAYING draws its delay from it. Neither meets kStoredIdentity, which is below
            // them all.
            const int64_t stored = ++identity, live = ++identity;
            begin(situation, stored, frames);
            const auto start = Clock::now();
            take(live, frames, kLiveFrames, false);
            const auto returned = Clock::now();
            const auto milliseconds = [start](auto end) {
                return std::chrono::duration<double, std::milli>(end - start).count();
            };
            calls[i].push_back(milliseconds(returned));
            pictures[i].push_back(milliseconds(waitForPicture(live)));
            end(situation, stored);
            // The benchmark's own time is that of the undisturbed capture, in seconds; the other
            // situations show up only in the counters.
            if (situation == ALONE) state.SetIterationTime(pictures[i].back() / 1000);
        }
    for (int i = 0; i < SITUATIONS; ++i) {
        state.counters[std::string(kNames[i]) + "_calls_ms"] = median(calls[i]);
        state.counters[std::string(kNames[i]) + "_picture_ms"] = median(pictures[i]);
    }
    command(DELETE, id(kStoredIdentity));
    settle();
}
BENCHMARK(liveCapture)->UseManualTime()->Iterations(9)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int count, char** arguments) {
    // Comes first, so that the fork happens before the benchmark and the library can start
    // threads: a child has only the thread that forked.
    startOtherProcess();
    setenv("VYN_ROOT", PHONE, 0);
    standin::property("vendor.kelmar.camera.debug.keep_raw_data", "0");
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
    // quick_exit() does not flush the stdio buffers, so the report could be lost without this.
    fflush(nullptr);
    quick_exit(0);  // the library's threads live on
}
