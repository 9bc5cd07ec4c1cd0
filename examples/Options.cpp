/*
 * Reads the words of a command line and puts results into files. A command can ask canWrite before
 * its long work and call writeFile after it; both resolve links in the same way and so judge the
 * same place. Ordinary files are written beside their place and renamed into it, while devices and
 * pipes are written directly.
 */
#include "Options.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <system_error>

std::optional<Options> readOptions(const std::vector<std::string>& arguments, const std::string& output) {
    Options options;
    options.output = output;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        // Without a value behind it, an option falls through to the test for a leading dash and
        // makes the arguments invalid. The value itself may be any word, and the last one counts.
        if (argument == "-o" && i + 1 < arguments.size())
            options.output = arguments[++i];
        else if (argument == "--hdr")
            options.isHdr = true;
        else if (argument == "--raw")
            options.isRaw = true;
        else if (argument == "--record" && i + 1 < arguments.size())
            options.record = arguments[++i];
        else if (argument == "--replay" && i + 1 < arguments.size())
            options.replay = arguments[++i];
        else if (argument == "--application")
            options.byTransactions = true;
        else if (argument == "--later")
            options.isLater = true;
        else if (argument == "--hardware")
            options.hasHardware = true;
        else if (argument == "--times")
            options.showsTimes = true;
        else if (argument.empty() || argument.starts_with("-"))
            return std::nullopt;
        else
            options.photos.push_back(argument);
    }
    if (options.output.empty()) return std::nullopt;
    return options;
}

std::optional<Options> readOutputOption(const std::vector<std::string>& arguments, const std::string& output) {
    // Even a value behind -o may not start with two dashes here. Photos still pass, so a command
    // that takes none has to check for them.
    const bool hasOther = std::any_of(arguments.begin(), arguments.end(),
                                      [](const std::string& argument) { return argument.starts_with("--"); });
    return hasOther ? std::nullopt : readOptions(arguments, output);
}

namespace {

namespace fs = std::filesystem;

// Behind a link is what the user means.
fs::path placeOf(const std::string& path) {
    std::error_code error;
    // This fails for a file that does not exist yet. The absolute path then still gives it a
    // parent folder, which a bare "a.jpg" lacks.
    const fs::path place = fs::canonical(path, error);
    return error ? fs::absolute(path) : place;
}

// A device or a pipe is written into.
bool isReplaced(const fs::path& place) { return !fs::exists(place) || fs::is_regular_file(place); }

}  // namespace

bool canWrite(const std::string& path) {
    const fs::path place = placeOf(path);
    std::error_code error;
    if (fs::is_directory(place, error))
        errno = EISDIR;
    else if ((access(place.c_str(), W_OK) == 0 || errno == ENOENT) &&
             (!isReplaced(place) || access(place.parent_path().c_str(), W_OK) == 0))
        return true;
    perror(path.c_str());
    return false;
}

bool writeFile(const std::string& path, const std::vector<uint8_t>& content) {
    const fs::path place = placeOf(path);
    const bool isNew = isReplaced(place);
    // In the same folder, because rename cannot cross file systems. The process number keeps two
    // processes apart.
    const fs::path part = isNew ? place.parent_path() / ("pictral-" + std::to_string(getpid()) + ".part") : place;
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(part.c_str(), "wb"), fclose);
    // Flushed here so that a full disk shows now and fsync finds everything in the kernel. Empty
    // content counts as a failure, as fwrite then returns 0.
    bool isWhole = file && fwrite(content.data(), content.size(), 1, file.get()) == 1 && fflush(file.get()) == 0;
    if (isWhole && isNew) {
        struct stat former;
        if (stat(place.c_str(), &former) == 0) fchmod(fileno(file.get()), former.st_mode & 0777);
        // Synced before the rename, or a power cut could leave the final name on a file without
        // its content.
        isWhole = fsync(fileno(file.get())) == 0 && rename(part.c_str(), place.c_str()) == 0;
    }
    if (isWhole) return true;
    perror(path.c_str());
    // Comes after perror, which needs the errno of the failure. A device that was opened directly
    // must not be removed.
    if (file && isNew) unlink(part.c_str());
    return false;
}

std::string onPhone(const std::string& path) {
    // The two are joined as text, so the path should start with a slash. Without the variable it
    // stays as it is.
    const char* const phone = getenv("VYN_ROOT");
    return (phone ? phone : "") + path;
}
