/*
 * Drives a capture client whose jobs are marked for deferred processing, and records what it
 * reports back. Captures go in through the base class with the job type added, commands go to the
 * job store as numbers with key-value parameters, and messages arrive through a callback into a
 * list guarded by a mutex. Tests take messages out of that list by type, or look at the job
 * directories on disk.
 */
#pragma once

// A client that has its captures processed later. Closing it and opening it again is a new process to the job store.

#include "base/VYNJsonFile.h"
#include "base/VYNJsonParser.h"
#include "client/CaptureClient.h"
#include "client/EndGoverner.h"

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

class StoredCaptures : public CaptureClient {
public:
    // These values are passed unchanged as the command number, so they can't be renumbered to
    // close the gaps.
    enum Command {
        START = 0,
        PAUSE = 1,
        RESUME = 2,
        STOP = 3,
        FINISH = 5,
        FORCE_WRITE = 6,
        DELETE = 7,
        IS_EXIST = 8,
        GET_NUMBER = 9,
        HAS_CACHE = 11,
        ERROR_JOBS = 18
    };
    enum Told { TRACKING = 11, FAILED = 12, PROC_START = 13, STOP_RESULT = 15 };
    using Pairs = std::map<std::string, std::string>;

protected:
    // With opens false, a derived test can prepare files first and must then call open() itself.
    explicit StoredCaptures(bool opens = true) {
        storesCaptures = true;
        standin::property("vendor.kelmar.camera.debug.keep_raw_data", "0");
        // Set before open(), so messages sent during opening are kept too.
        onMessage = [this](int type, const std::vector<std::string>& texts) {
            Pairs pairs;
            // Texts alternate key and value; a last one without a partner is dropped, so five
            // texts give two pairs. A repeated key keeps its last value.
            for (size_t i = 0; i + 1 < texts.size(); i += 2) pairs[texts[i]] = texts[i + 1];
            const std::lock_guard lock(mMessageMutex);
            mMessages.emplace_back(type, std::move(pairs));
        };
        if (opens) open();
    }
    // Ends the client while the list and mutex that the callback uses still exist.
    ~StoredCaptures() override { endGoverner(); }

    void open() {
        create("VYNVersion6");
        init();
    }
    void reopen() {
        endGoverner();
        open();
    }

    // Sets entries of the configuration to 1.
    void configure(std::initializer_list<const char*> keys) {
        // One key "a" gives {"version": 1, "a": {"type": "int", "value": [1]}}. Keys aren't
        // escaped.
        std::string text = R"({"version": 1)";
        for (const char* key : keys) text += R"(, ")" + std::string(key) + R"(": {"type": "int", "value": [1]})";
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", text + "}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        EXPECT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }

    KV later(int64_t identity, int frames, const KV& more = {}) const {
        KV params = capture(identity, frames, more);
        params.push_back({"capture_job_type", "1"});
        return params;
    }
    void store(int64_t identity, int frames = 3, const KV& more = {}) {
        // The lambda is called on the spot, to add the job type to a copy of the caller's
        // parameters.
        take(identity, frames, [&] {
            KV all = more;
            all.push_back({"capture_job_type", "1"});
            return all;
        }());
    }
    int command(int number, const KV& params = {}, KV* answer = nullptr) {
        KV own;
        // Both choices are lvalues of one type, so a given answer is passed itself, not as a copy.
        return camVynExcuteDeferJob(number, params, answer ? *answer : own);
    }
    static KV id(int64_t identity) { return {{"identity", std::to_string(identity)}}; }
    void settle() { command(FORCE_WRITE, {{"is_syn_write_disk", "1"}}); }  // all is on disk, or gone from it
    int ask(int question) {
        KV answer;
        command(question, {}, &answer);
        // Reads only the first value; -1 means no answer came, and text that isn't a number
        // throws.
        return answer.empty() ? -1 : std::stoi(answer.front().value);
    }
    int number() { return ask(GET_NUMBER); }

    // Each message of one type since the last call; waits for the first.
    std::vector<Pairs> told(int type, bool waits = true) {
        std::vector<Pairs> found;
        // Gives up after about 30 seconds (2999 sleeps of 10 ms) and returns an empty list. The
        // sleep comes before the lock, so the callback can add messages meanwhile.
        for (int tries = 0; found.empty() && tries < (waits ? 3000 : 1); ++tries) {
            if (tries > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
            const std::lock_guard lock(mMessageMutex);
            // Messages of other types stay for later calls.
            std::erase_if(mMessages, [&](auto& message) {
                if (message.first != type) return false;
                found.push_back(std::move(message.second));
                return true;
            });
        }
        return found;
    }

    // The jobs in the store's folder, by their directories.
    std::set<std::string> folders() const {
        std::set<std::string> names;
        std::error_code error;
        for (const auto& entry :
             std::filesystem::directory_iterator(phone.path("/data/vendor/camera_process/0"), error))
            if (entry.is_directory()) names.insert(entry.path().filename());
        return names;
    }

private:
    std::mutex mMessageMutex;
    std::vector<std::pair<int, Pairs>> mMessages;
};
