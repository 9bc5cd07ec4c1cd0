#include "Options.h"

#include <unistd.h>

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

bool canWrite(const std::string& path) {
    const std::string folder = std::filesystem::path(path).parent_path();
    std::error_code error;
    if (std::filesystem::is_directory(path, error))
        errno = EISDIR;
    else if (access(path.c_str(), W_OK) == 0)
        return true;
    else if (errno == ENOENT && access(folder.empty() ? "." : folder.c_str(), W_OK) == 0)
        return true;
    perror(path.c_str());
    return false;
}

bool writeFile(const std::string& path, const std::vector<uint8_t>& content) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "wb"), fclose);
    if (file && fwrite(content.data(), content.size(), 1, file.get()) == 1 && fflush(file.get()) == 0) return true;
    perror(path.c_str());
    return false;
}

void removeEmptyFile(const std::string& path) {
    std::error_code error;
    if (std::filesystem::is_regular_file(path, error) && std::filesystem::is_empty(path, error))
        std::filesystem::remove(path, error);
}

std::string onPhone(const std::string& path) {
    const char* const phone = getenv("VYN_ROOT");
    return (phone ? phone : "") + path;
}
