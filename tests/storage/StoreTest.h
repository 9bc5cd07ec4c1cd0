/*
 * Builds recordings whose content follows from an identity and a shape alone, so that a test, or
 * another process, can build the expected job again instead of keeping it. newJob() puts one
 * together from newItem(), newFrame() and newMetadata(); load() reads one back and Loaded::is()
 * compares it with a fresh one. StoreTest sets up the phone and the directory, while a test opens
 * the controller itself with open(). What the controller reports goes through onData() into a
 * static list behind a mutex, which messages() reads.
 */
#pragma once

// A store in a temporary phone, jobs that follow from their identity, and a client that notes what it is told.

#include "base/VYNJsonParser.h"
#include "standin.h"
#include "storage/VYNIOController.h"

#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

// The path as the tested code sees it; folder() gives the one under which a test itself can open
// files.
constexpr char kStore[] = "/data/vendor/camera_process/0";
constexpr uint32_t kNv21Format = 17, kRaw16Format = 32;

struct JobShape {
    int frames = 2;
    uint32_t width = 64, height = 48, format = kNv21Format;
    int32_t type = 0;
    int64_t group = 0;
};

// The caller owns the buffer. It comes back unfilled if it cannot be locked.
inline AHardwareBuffer* newFrame(int64_t seed, const JobShape& shape = {}) {
    AHardwareBuffer* buffer = nullptr;
    VYNMemTrace::HardwareBuff::allocate(shape.width, shape.height, shape.format, &buffer, 0x33, __FILE_NAME__,
                                        __LINE__);
    const PlaneLock lock(buffer, kLockReadWrite);
    if (!lock) return buffer;
    auto* const words = reinterpret_cast<uint32_t*>(lock.planes.planes[0].data);
    const uint32_t mask = shape.format == kRaw16Format ? 0x03FF03FF : ~0u;  // samples of 10 bits
    // Unsigned arithmetic wraps, so the pattern is the same on each run. Seed 1 starts with
    // 2654435761, and the next word is 40503 higher. Up to three bytes at the end are left
    // unwritten if the size is no multiple of four.
    for (uint32_t i = 0; i < lock.planes.size / 4; ++i) words[i] = (uint32_t(seed) * 2654435761u + i * 40503u) & mask;
    return buffer;
}

inline camera_metadata* newMetadata(int64_t seed) {
    camera_metadata* metadata = allocate_camera_metadata(4, 64);
    add_camera_metadata_entry(metadata, ANDROID_SENSOR_TIMESTAMP, &seed, 1);
    return metadata;
}

inline CacheItem newItem(const JobInfo& job, int type, int place, int count) {
    CacheItem item;
    item.jobType = job.jobType;
    item.groupId = job.groupId;
    item.jobId = job.jobId;
    // The time is built from identity and place, so it rises within a job: job 7 at place 2 gets
    // 7002. Times of different jobs stay apart as long as a job has fewer than 1000 calls.
    item.task = {type, 0, job.jobId * 1000 + place, type == DEFER_ADD ? place : 0, uint64_t(count)};
    item.params = VYN_NEW(KV, KV{{"identity", std::to_string(job.jobId)}, {"place", std::to_string(place)}, {"", ""}});
    return item;
}

// What a recording of this identity always is, in the order of its calls.
inline std::vector<CacheItem> newJob(int64_t identity, const JobShape& shape = {}) {
    const JobInfo job{shape.type, shape.group, identity, false};
    // One call for each frame, plus init, start and end. Two frames make 5 calls at places 0 to 4,
    // with the end at count - 1.
    const int count = shape.frames + 3;
    std::vector<CacheItem> items = {newItem(job, DEFER_INIT, 0, count), newItem(job, DEFER_START, 1, count)};
    items[0].vendorTags = VYN_NEW(KV, KV{{"com.maker.tag", "7"}});
    items[0].staticMeta = newMetadata(identity);
    for (int i = 0; i < shape.frames; ++i) {
        CacheItem& item = items.emplace_back(newItem(job, DEFER_ADD, 2 + i, count));
        // Frame 1 of job 7 gets seed 701, so a frame that is swapped within its job or taken from
        // another one shows in its pixels, timestamp and metadata.
        const int64_t seed = identity * 100 + i;
        item.imageInfo.frameId = i;
        item.imageInfo.timestamp = seed;
        item.imageInfo.hash = int32_t(10 + i);
        item.imageInfo.holdBuffer = 1;
        item.imageInfo.imageBuffer = newFrame(seed, shape);
        item.imageInfo.logicMetadata = newMetadata(seed);
    }
    items.push_back(newItem(job, DEFER_END, count - 1, count));
    return items;
}

inline void sortByCall(std::vector<CacheItem>& items) {
    std::sort(items.begin(), items.end(), [](const CacheItem& a, const CacheItem& b) {
        return std::tie(a.task.type, a.task.queueTiming) < std::tie(b.task.type, b.task.queueTiming);
    });
}

// Clearing the list makes a second call harmless, since the items hold plain pointers.
inline void release(std::vector<CacheItem>& items) {
    for (const CacheItem& item : items) VYNFileStorage::releaseOneTask(item, nullptr);
    items.clear();
}

// Owns what was loaded and releases it at its end. Moving empties the source so that nothing is
// released twice, and the declared move constructor rules out copies.
struct Loaded {
    Loaded() = default;
    Loaded(Loaded&& other) noexcept
        : items(std::exchange(other.items, {})), result(other.result), source(other.source) {}
    ~Loaded() { release(items); }

    // Also every pixel.
    bool is(int64_t identity, const JobShape& shape = {}) const {
        // The expected job has buffers of its own, which must go before returning, or the count at
        // the end of the test would not be zero.
        std::vector<CacheItem> expected = newJob(identity, shape);
        const bool isSame = VYNFileStorage::isSameJobData(items, expected);
        release(expected);
        return isSame;
    }

    std::vector<CacheItem> items;  // in the order of the calls
    int32_t result = IO_OK, source = DEFER_DATA_NONE;
};

inline Loaded load(VYNIOController& store, const JobInfo& job) {
    Loaded loaded;
    store.loadJob(job, loaded.items, loaded.result, loaded.source, nullptr);
    // Puts the items into the order in which newJob() lists them, whatever order they were loaded
    // in.
    sortByCall(loaded.items);
    return loaded;
}
inline Loaded load(VYNIOController& store, int64_t identity) { return load(store, {0, 0, identity, false}); }

class StoreTest : public testing::Test {
protected:
    struct Message {
        int type;
        std::vector<std::string> texts;
        bool operator==(const Message&) const = default;
    };

    StoreTest() {
        standin::property("vendor.kelmar.camera.debug.keep_raw_data", "0");
        VYNFileStorage::createDirectory(kStore);
        sMessages().clear();
    }
    ~StoreTest() override {
        // The controller has to go first, so that buffers it still holds are not counted. After
        // that a single forgotten buffer fails the test.
        store.reset();
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }

    // Sets one entry of the configuration.
    void configure(const std::string& key, int value) {
        // The file is written with this one entry alone, so a second call does not keep the first
        // one's entry in it.
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   "{\"" + key + R"(": {"type": "int", "value": [)" + std::to_string(value) + "]}}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }
    void open() { store = std::make_unique<VYNIOController>(onData, kStore); }
    void reopen() {
        // open() alone would build the new controller before the old one is destroyed, and two
        // would work on the same store for a moment.
        store.reset();
        open();
    }
    // A failed ASSERT leaves only this helper; the test that called it goes on.
    void save(int64_t identity, const JobShape& shape = {}) { ASSERT_TRUE(store->saveJob(newJob(identity, shape))); }
    std::string folder(const std::string& name) const { return phone.path(kStore) + "/" + name; }
    static std::vector<std::string> stored() { return VYNFileStorage::listFolders(kStore); }
    // Finds only jobs of type 0 and group 0. If no file of that type is there, at(0) throws and
    // the test fails.
    static std::string taskPath(int64_t identity, int type) {
        const std::string directory = VYNFileStorage::getJobDirectory({0, 0, identity, false}, kStore);
        return directory + "/" +
               VYNFileStorage::getStartFilename(directory.c_str(), "type" + std::to_string(type)).at(0);
    }

    static std::vector<Message> messages(int type) {
        const std::lock_guard lock(sMutex);
        std::vector<Message> found;
        for (const Message& message : sMessages())
            if (message.type == type) found.push_back(message);
        return found;
    }

    // Declared before the store, so that it is there first and is destroyed last.
    standin::Phone phone;
    std::unique_ptr<VYNIOController> store;

    static void onData(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        Message message{type, {}};
        // The texts arrive as an address inside a number. Without one the default 0 becomes a null
        // pointer and the message has no texts. They are copied, so the message does not depend on
        // how long the sender keeps them.
        if (const auto* texts = reinterpret_cast<const std::vector<std::string>*>(
                VYNParamsHolder::get<int64_t>(results.at(0).params, "cb_result_ptr", 0)))
            message.texts = *texts;
        const std::lock_guard lock(sMutex);
        sMessages().push_back(message);
    }

private:
    // Shared by all tests in the process, since the static onData() has no test object to write
    // to. That is why the constructor clears it, before a controller is open; later users hold
    // sMutex.
    static std::vector<Message>& sMessages() {
        static std::vector<Message> messages;
        return messages;
    }
    static inline std::mutex sMutex;  // over the messages
};
