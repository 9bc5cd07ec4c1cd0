// Captures whose pictures can wait: one call stores the burst, another one, perhaps days and processes later, has the
// stored bursts processed.

#include "Burst.h"
#include "Commands.h"
#include "QuickPicture.h"
#include "Result.h"

#include <pictral/DeferJobCommands.h>
#include <pictral/PictralApi.h>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

constexpr char kUsage[] =
    "pictral-capture finish [-o FILE]\n"
    "Makes the pictures of the bursts that \"pictral-capture --later\" has stored. Each one is written to\n"
    "pictral-capture-ID.jpg, or to the given file with the burst's ID before the last dot. A raw one gets \".dng\".\n";

constexpr char kRawTitle[] = "raw";                                 // of bursts whose picture is a DNG
constexpr char kNotProcessed[] = "REASON_PROCESS_DEFERJOB_FAILED";  // the burst itself is good

int64_t ask(DeferJobExecuteCmd command, const KV& params = {}) {
    KV answer;
    camVynExcuteDeferJob(command, params, answer);
    const std::string result = find(answer, "resultinfo_defer_job_execute_result");
    return result.empty() ? 0 : std::stoll(result);
}

// What the library tells of stored bursts: a picture, or why there is none.
struct News {
    std::string identity;
    Result result;
    std::string failure;
};
std::mutex g_mutex;  // over the news, the first picture and the files
std::condition_variable g_came;
std::deque<News> g_news;
std::optional<Result> g_firstPicture;
std::map<std::string, RawFile> g_rawFiles;  // of the bursts that become one

std::string nameOf(const std::string& identity, const std::string& output) {
    std::filesystem::path path = output;
    return path.replace_filename(path.stem().string() + "-" + identity + path.extension().string());
}
std::string rawNameOf(const std::string& identity, const std::string& output) {
    return std::filesystem::path(nameOf(identity, output)).replace_extension(".dng");
}

// The burst's best frame alone, at once. There is none when it failed.
void keepFirstPicture(const callback_data_t& data) {
    if (find(data.params, "jpeg_callback_for_defer_job").empty()) return;  // small, for the screen
    Result picture = readResult(CALLBACK_MSG_CAPTURE_RESULT, data);
    const std::lock_guard lock(g_mutex);
    g_firstPicture = std::move(picture);
    g_came.notify_one();
}

void answer(const callback_data_t& question, const std::string& key, const std::string& value) {
    std::map<std::string, std::vector<std::string>> answer{{key, {value}}};
    (*reinterpret_cast<android::OutputParamsFunc*>(std::stoll(find(question.params, "output_params_cb_ptr"))))(answer);
}

std::map<std::string, std::string> textsOf(const callback_data_t& message) {
    const auto* texts = reinterpret_cast<std::vector<std::string>*>(std::stoll(find(message.params, "cb_result_ptr")));
    std::map<std::string, std::string> named;
    for (size_t i = 0; i + 1 < texts->size(); i += 2) named[(*texts)[i]] = (*texts)[i + 1];
    return named;
}

// The library is about to make a picture, and writes a raw one into a file of ours.
void bringFile(const callback_data_t& question) {
    auto burst = textsOf(question);
    if (burst["picture_title"] != kRawTitle) return;
    const std::lock_guard lock(g_mutex);
    answer(question, "dng_fd", g_rawFiles[burst["identity"]].descriptor());
}

// On threads of the library, or inside a call of this one.
void onNews(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
    if (results.empty()) return;
    const callback_data_t& data = results.front();
    if (type == CALLBACK_MSG_PREVIEW_RESULT) return keepFirstPicture(data);
    if (type == CALLBACK_MSG_GET_JOB_DECISION) return answer(data, "job_proc_access", "1");  // work while nobody waits
    if (type == CALLBACK_MSG_PROC_START) return bringFile(data);
    News news;
    if (type == CALLBACK_MSG_CAPTURE_RESULT) {
        news.identity = std::to_string(data.timeStamp);
        news.result = readResult(type, data);
    } else if (type == CALLBACK_MSG_NOTIFY_ERROR) {
        auto burst = textsOf(data);
        news.identity = burst["identity"];
        news.failure = burst["failed_reason"];
    } else {
        return;
    }
    const std::lock_guard lock(g_mutex);
    if (news.result.isRaw) news.result.file = g_rawFiles[news.identity].content();
    g_rawFiles.erase(news.identity);
    g_news.push_back(std::move(news));
    g_came.notify_one();
}

// The next news; none when nothing comes without a wait.
std::optional<News> takeNews(bool waits) {
    std::unique_lock lock(g_mutex);
    const auto hasCome = [&] { return g_came.wait_for(lock, std::chrono::seconds(1), [] { return !g_news.empty(); }); };
    if (waits) showProgress(hasCome);
    if (g_news.empty()) return std::nullopt;
    News news = std::move(g_news.front());
    g_news.pop_front();
    return news;
}

std::filesystem::path storeFolder() {
    KV answer;
    camVynExcuteDeferJob(DJ_CMD_GET_STORAGE_PATH, {}, answer);
    return onPhone(find(answer, "defer_job_storage_path"));
}

// The burst's folder; empty when it is gone, perhaps because another process has finished the burst. A damaged one
// stays: it may be one that another process is still writing.
std::string folderOf(const std::string& identity) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(storeFolder(), error))
        if (entry.path().filename().string().ends_with("_" + identity)) return entry.path();
    return "";
}

// True when nothing is wrong.
bool tellFailure(const News& news) {
    constexpr const char* kDamages[] = {"REASON_FILE_INVALID", "REASON_WRONG_SUFFIX", "REASON_WRONG_CNT",
                                        "REASON_WRONG_HEADTAIL"};
    const bool isDamage = std::find(std::begin(kDamages), std::end(kDamages), news.failure) != std::end(kDamages);
    const std::string folder = folderOf(news.identity);
    if (isDamage && folder.empty()) {
        printf("Burst %s is no longer stored: another process has finished it\n", news.identity.c_str());
        return true;
    }
    fprintf(stderr, "There is no picture of burst %s: %s\n", news.identity.c_str(), news.failure.c_str());
    if (isDamage)
        fprintf(stderr, "It is damaged. Unless another process is still writing it, its folder may be removed: %s\n",
                folder.c_str());
    return false;
}

// Why the store has no place for a file of this size; empty when it has one.
std::string refusalOfStore(int64_t size) {
    const std::filesystem::path folder = storeFolder(), file = folder / ("pictral-" + std::to_string(getpid()));
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error) return error.message();
    const int fd = open(file.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
    const int reason = fd < 0 ? errno : posix_fallocate(fd, 0, size);
    if (fd >= 0) {
        close(fd);
        unlink(file.c_str());
    }
    return reason == 0 ? "" : strerror(reason);
}

void openLibrary() { camVynCreate(nullptr, onNews, nullptr, 0, {{"key_vyn_version", "VYNVersion6"}}); }

// The threads that look after stored bursts live as long as the process.
[[noreturn]] void end(int status) {
    fflush(nullptr);
    std::quick_exit(status);
}

// Whoever confirms a picture must not lose it with the next power cut.
bool syncToDisk(const std::filesystem::path& file) {
    const std::filesystem::path folder = file.has_parent_path() ? file.parent_path() : ".";
    for (const auto& path : {file, folder}) {
        const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        const bool isSynced = fd >= 0 && fsync(fd) == 0;
        if (!isSynced) perror(path.c_str());
        if (fd >= 0) close(fd);
        if (!isSynced) return false;
    }
    return true;
}

// True when the picture is safe. Else the burst stays, and can be finished another time.
bool keep(const News& news, const Options& options) {
    Options named = options;
    named.output = news.result.isRaw ? rawNameOf(news.identity, options.output) : nameOf(news.identity, options.output);
    const bool isKept = report(news.result, named) && syncToDisk(named.output);
    KV params{{"identity", news.identity}};
    if (!isKept) params.push_back({"defer_job_app_save_fail", "not written"});
    ask(DJ_CMD_FINISH, params);
    return isKept;
}

// New for the whole store, also for bursts of other processes: who holds the phone has the millisecond alone.
int64_t newIdentity() {
    using namespace std::chrono;
    const int phone = open(onPhone("/").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    flock(phone, LOCK_EX);
    const auto now = floor<milliseconds>(system_clock::now());
    std::this_thread::sleep_until(now + milliseconds(1));
    close(phone);
    return now.time_since_epoch().count();
}

// Its file; empty without one.
std::string writeFirstPicture(const std::string& identity, const Options& options) {
    std::unique_lock lock(g_mutex);
    g_came.wait_for(lock, std::chrono::seconds(20), [] { return g_firstPicture.has_value(); });
    const std::string name = nameOf(identity + "-first", options.output);
    return g_firstPicture && !g_firstPicture->file.empty() && writeFile(name, g_firstPicture->file) ? name : "";
}

}  // namespace

int storeForLater(const Burst& burst, const Options& options) {
    openLibrary();
    const int64_t identity = newIdentity();
    KV params = burst.params(identity);
    params.push_back({"capture_job_type", "1"});
    params.push_back({"burst_capture_type", "0"});
    if (options.isRaw) params.insert(params.end(), {{"defer_fd", "1"}, {"picture_title", kRawTitle}});
    const KV quick = quickParams(burst, options);
    params.insert(params.end(), quick.begin(), quick.end());
    for (auto& [key, value] : params)
        if (key == "capture_algo_list" && !options.isRaw)
            value += ",vyn_algo_kelmar_segment";  // people are looked for while the burst waits
    const bool isTaken = takeBurst(burst, params);
    ask(DJ_CMD_FORCE_WRITE, {{"is_syn_write_disk", "1"}});
    std::optional<News> failure;
    do failure = takeNews(false);
    while (failure && failure->identity != std::to_string(identity));  // older bursts are told of by finish
    if (!isTaken || failure || ask(DJ_CMD_HAS_CACHE) != 0) {
        // What is there of it would take the room of the next one. For other reasons the phone may keep a copy.
        ask(DJ_CMD_DELETE, {{"identity", std::to_string(identity)}, {"delete_reason", "media_has_been_deleted"}});
        ask(DJ_CMD_FORCE_WRITE, {{"is_syn_write_disk", "1"}});
        const PhotoSize size = burst.size();
        std::string reason = refusalOfStore(int64_t{2} * size.width * size.height * burst.count());
        if (reason.empty()) reason = failure ? failure->failure : "the library refused it";
        fprintf(stderr, "The burst could not be stored in %s: %s\n", storeFolder().c_str(), reason.c_str());
        end(EXIT_FAILURE);
    }
    const std::string first = quick.empty() ? "" : writeFirstPicture(std::to_string(identity), options);
    if (!first.empty()) printf("A first picture, of one frame, is in %s\n", first.c_str());
    printf("Burst %lld is stored: ./run finish makes its picture\n", static_cast<long long>(identity));
    end(EXIT_SUCCESS);
}

int finish(const std::vector<std::string>& arguments) {
    const std::optional<Options> options = readOutputOption(arguments, "pictral-capture.jpg");
    if (!options || !options->photos.empty()) {
        fputs(kUsage, stderr);
        return 2;
    }
    if (!canWrite(nameOf("0", options->output))) return EXIT_FAILURE;
    openLibrary();
    if (const std::string store = storeFolder(); access(store.c_str(), R_OK | X_OK) != 0 && errno != ENOENT) {
        perror(store.c_str());
        end(EXIT_FAILURE);
    }
    ask(DJ_CMD_IS_EXIST);  // reads the store, and tells of bursts that are of no use
    bool isGood = true;
    while (const std::optional<News> news = takeNews(false)) isGood &= tellFailure(*news);
    const int64_t count = ask(DJ_CMD_GET_NUMBER);
    if (count == 0) puts(isGood ? "No burst is stored" : "No other burst is stored");
    for (int64_t i = 0; i < count; ++i) {
        ask(DJ_CMD_START);
        const News news = *takeNews(true);
        if (news.failure.empty() && keep(news, *options)) continue;
        isGood &= !news.failure.empty() && tellFailure(news);
        if (news.result.hasPicture()) break;  // nor would the others find a place
        if (news.failure.empty())
            fprintf(stderr, "Burst %s stays in %s\n", news.identity.c_str(), folderOf(news.identity).c_str());
        if (news.failure == kNotProcessed)
            ask(DJ_CMD_FINISH, {{"identity", news.identity}, {"defer_job_app_save_fail", news.failure}});
    }
    ask(DJ_CMD_FORCE_WRITE, {{"is_syn_write_disk", "1"}});  // also what was finished is now gone from there
    end(isGood ? EXIT_SUCCESS : EXIT_FAILURE);
}
