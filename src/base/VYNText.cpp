#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <unistd.h>

#include <algorithm>
#include <charconv>

namespace android {
namespace {

std::string trimmed(const std::string& text) {
    constexpr char kBlanks[] = " \t\r\n";
    const size_t begin = text.find_first_not_of(kBlanks);
    return begin == std::string::npos ? "" : text.substr(begin, text.find_last_not_of(kBlanks) - begin + 1);
}

}  // namespace

void splitString(const std::string& text, std::vector<std::string>& out, const std::string& delimiter) {
    size_t begin = 0;
    while (begin < text.size()) {
        const size_t end = delimiter.empty() ? std::string::npos : text.find(delimiter, begin);
        out.push_back(trimmed(text.substr(begin, end - begin)));
        if (end == std::string::npos) return;
        begin = end + delimiter.size();
    }
}

void vectorAbandon(const std::string& abandonList, std::vector<std::string>& names) {
    if (abandonList.empty()) {
        VYN_LOGI(LOGIC, "[vectorAbandonAssist]: abandonObject is empty");
        return;
    }
    std::vector<std::string> abandoned;
    splitString(abandonList, abandoned, ",");
    const size_t removed = std::erase_if(names, [&](const std::string& name) {
        return std::find(abandoned.begin(), abandoned.end(), name) != abandoned.end();
    });
    if (removed && names.empty()) names.push_back("null");
}

bool containsSubStr(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }

std::string convertVector2String(const std::vector<std::string>& list) {
    std::string text;
    for (const std::string& piece : list) {
        if (&piece != &list.front()) text += ',';
        text += piece;
    }
    return text;
}

std::set<int64_t> convertString2Set(const std::string& text) {
    std::vector<std::string> pieces;
    splitString(text, pieces, ",");
    std::set<int64_t> numbers;
    for (const std::string& piece : pieces) {
        int64_t number;
        const char* end = piece.data() + piece.size();
        const auto [stop, error] = std::from_chars(piece.data(), end, number);
        if (error == std::errc() && stop == end) numbers.insert(number);
    }
    return numbers;
}

int64_t getValue(const std::vector<params_key_value_t>& params, const std::string& key, int64_t def) {
    for (const auto& param : params)
        if (param.key == key) return parseNumber<int64_t>(param.value, 0);
    return def;
}

void map2Vec(const std::map<std::string, std::string>& map, std::vector<params_key_value_t>& list) {
    list.reserve(list.size() + map.size());
    for (const auto& [key, value] : map) list.push_back({key, value});
}

const std::string& firstValue(const std::map<std::string, std::vector<std::string>>& reply, const std::string& key) {
    static const std::string& none = *new std::string;
    const auto entry = reply.find(key);
    return entry == reply.end() || entry->second.empty() ? none : entry->second.front();
}

std::string addressText(const void* object) { return std::to_string(reinterpret_cast<int64_t>(object)); }

bool writeAll(int fd, const void* data, size_t size) {
    const char* rest = static_cast<const char*>(data);
    while (size > 0) {
        const ssize_t written = write(fd, rest, size);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        rest += written;
        size -= written;
    }
    return true;
}

std::string fileNamePart(std::string text) {
    std::replace(text.begin(), text.end(), '/', '_');
    return text;
}

std::string packageFolder(const std::string& package, const std::string& def) {
    constexpr char kAllowed[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.";
    const bool isName = !package.empty() && package.find_first_not_of(kAllowed) == std::string::npos &&
                        package != "." && !containsSubStr(package, "..");
    return isName ? package : def;
}

std::string dumpFolder(const std::string& package, bool fromCameraExtension) {
    const std::string folder = packageFolder(package);
    return fromCameraExtension ? "/sdcard/Download/" + folder + "/cache/"
                               : "/sdcard/Android/data/" + folder + "/files/spdebug/";
}

std::string convertToString(const std::string& key, const std::string& type, const std::string& value) {
    return "[" + key + ";" + type + ";" + value + ";]";
}

std::string getStringValue(const std::string& text, const std::string& key) {
    constexpr size_t none = std::string::npos;
    const auto separatorFrom = [&](size_t start) { return start == none ? none : text.find(';', start); };
    const size_t type = separatorFrom(text.find(key)), value = type == none ? none : separatorFrom(type + 1);
    const size_t end = value == none ? none : separatorFrom(value + 1);
    return end == none ? std::string() : text.substr(value + 1, end - value - 1);
}

}  // namespace android
