#include "base/VYNJsonParser.h"

#include "base/VYNJsonFile.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <json-c/json.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string_view>
#include <unordered_map>

std::atomic<int> VYNJsonParser::sMultipleUserId{0};

namespace {

constexpr const char* kConfigDir = "/odm/etc/camera/config/";
constexpr const char* kSensorPrefix = "kelmar_camera_vyn_config_";

// Readers take values at fixed places and copy whole blocks, so a block has at least these bytes.
constexpr size_t kNumberRoom = 256;
constexpr size_t kFieldSize = 128;
constexpr size_t kTextRoom = sizeof(int32_t) + 32 * kFieldSize;

enum class Kind { INT, FLOAT, TEXT };

struct Entry {
    Kind kind;
    size_t count;
    std::vector<unsigned char> block;

    Entry(Kind k, size_t n) : kind(k), count(n) {
        block.resize(k == Kind::TEXT ? std::max(kTextRoom, sizeof(int32_t) + n * kFieldSize)
                                     : std::max(kNumberRoom, n * sizeof(int32_t)));
    }
    bool operator==(const Entry&) const = default;

    template <class T>
    T* values() {
        return reinterpret_cast<T*>(block.data());
    }
    template <class T>
    const T* values() const {
        return reinterpret_cast<const T*>(block.data());
    }
    char* text(size_t i) { return values<char>() + sizeof(int32_t) + i * kFieldSize; }
    const char* text(size_t i) const { return values<char>() + sizeof(int32_t) + i * kFieldSize; }
};

using EntryPointer = std::shared_ptr<const Entry>;
using Table = std::unordered_map<std::string, EntryPointer>;

struct ConfigFile {
    int version = 0;
    Table entries;
};

struct Store {
    std::mutex loading;      // one load at a time; taken before `lock`
    std::shared_mutex lock;  // over the members below
    Table library, resources;
    std::unordered_map<std::string, Table> sensors;
    std::vector<EntryPointer> replaced;  // readers may still hold their blocks
};

Store& store() {
    static auto* s = new Store;
    return *s;
}

// ---- from JSON to entries

using Json = std::unique_ptr<json_object, decltype(&json_object_put)>;

bool setValue(Entry& entry, size_t i, json_object* value) {
    const json_type type = json_object_get_type(value);
    const bool whole = type == json_type_int || type == json_type_boolean;
    switch (entry.kind) {
        case Kind::INT: {
            const int64_t number = json_object_get_int64(value);
            if (!whole || number != static_cast<int32_t>(number)) return false;
            entry.values<int32_t>()[i] = static_cast<int32_t>(number);
            return true;
        }
        case Kind::FLOAT:
            if (!whole && type != json_type_double) return false;
            entry.values<float>()[i] = static_cast<float>(json_object_get_double(value));
            return true;
        case Kind::TEXT: {
            if (type != json_type_string) return false;
            const char* text = json_object_get_string(value);
            text += strspn(text, " \t\n");
            memcpy(entry.text(i), text, strnlen(text, kFieldSize - 1));
            return true;
        }
    }
    return false;
}

std::optional<Kind> kindOf(json_object* description) {
    json_object* type = nullptr;
    if (!json_object_object_get_ex(description, "type", &type) || !json_object_is_type(type, json_type_string))
        return {};
    const std::string_view name = json_object_get_string(type);
    if (name == "int") return Kind::INT;
    if (name == "float") return Kind::FLOAT;
    if (name == "string") return Kind::TEXT;
    return {};
}

EntryPointer readEntry(json_object* description) {
    json_object* value = nullptr;
    if (!json_object_is_type(description, json_type_object)) return nullptr;
    const auto kind = kindOf(description);
    if (!kind || !json_object_object_get_ex(description, "value", &value)) return nullptr;

    const bool list = json_object_is_type(value, json_type_array);
    const size_t count = list ? json_object_array_length(value) : 1;
    auto entry = std::make_shared<Entry>(*kind, count);
    if (*kind == Kind::TEXT) *entry->values<int32_t>() = static_cast<int32_t>(count);
    for (size_t i = 0; i < count; ++i)
        if (!setValue(*entry, i, list ? json_object_array_get_idx(value, i) : value)) return nullptr;
    return entry;
}

std::optional<ConfigFile> readConfig(const std::string& path) {
    const Json root(vynJsonFromFile(path.c_str()), json_object_put);
    if (!json_object_is_type(root.get(), json_type_object)) return {};
    ConfigFile file;
    json_object_object_foreach(root.get(), key, value) {
        if (!strcmp(key, "version")) {
            file.version = json_object_get_int(value);
        } else if (EntryPointer entry = readEntry(value)) {
            file.entries.emplace(key, std::move(entry));
        } else {
            VYN_LOGE(LOGIC, "%s: entry %s skipped, its type or a value is wrong", path.c_str(), key);
        }
    }
    return file;
}

// The shipped file, or the user's downloaded copy when that is newer.
std::optional<ConfigFile> readNewest(const json_file_info& info) {
    std::optional<ConfigFile> shipped = readConfig(info.dir + info.name);
    const std::string path = "/data/user/" + std::to_string(VYNJsonParser::sMultipleUserId.load()) +
                             "/com.kelmar.camera/files/config/" + info.name;
    if (access(path.c_str(), F_OK) != 0) return shipped;
    std::optional<ConfigFile> copy = readConfig(path);
    if (!copy) {
        VYN_LOGW(LOGIC, "downloaded configuration ignored: %s", vynJsonLastError());
        return shipped;
    }
    return !shipped || copy->version > shipped->version ? copy : shipped;
}

// ---- tables

// Entries that did not change keep their block; the others stay alive for readers that hold theirs.
void replaceTable(Table& current, Table next) {
    for (auto& [key, entry] : current) {
        const auto same = next.find(key);
        if (same != next.end() && *same->second == *entry)
            same->second = std::move(entry);
        else
            store().replaced.push_back(std::move(entry));
    }
    current = std::move(next);
}

int load(const json_file_info& info, json_file_type type) {
    const bool ofSensor = type == JSON_FILE_SENSOR;
    std::optional<ConfigFile> file;
    if (!ofSensor || info.name.starts_with(kSensorPrefix))
        file = type == JSON_FILE_RESOURCE ? readConfig(info.dir + info.name) : readNewest(info);
    if (!file) {
        VYN_LOGE(LOGIC, "parse json file %s%s failed, ret: %d", info.dir.c_str(), info.name.c_str(), -1);
        return -1;
    }
    Store& s = store();
    std::unique_lock lock(s.lock);
    Table& table = ofSensor                     ? s.sensors[info.name.substr(strlen(kSensorPrefix))]
                   : type == JSON_FILE_RESOURCE ? s.resources
                                                : s.library;
    replaceTable(table, std::move(file->entries));
    return 0;
}

// The name comes from metadata and enters a path.
bool isSensorName(const std::string& name) {
    return name[0] != '.' && std::all_of(name.begin(), name.end(), [](unsigned char c) {
               return (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '_' || c == '-' ||
                      c == '.';
           });
}

bool isLoaded(const std::string& sensorName) {
    std::shared_lock lock(store().lock);
    return store().sensors.contains(sensorName);
}

void loadSensorOnce(const std::string& name) {
    if (isLoaded(name)) return;
    Store& s = store();
    std::lock_guard loading(s.loading);
    if (isLoaded(name) || load({kConfigDir, kSensorPrefix + name}, JSON_FILE_SENSOR) == 0) return;
    std::unique_lock lock(s.lock);
    s.sensors[name];  // without a file: not tried again for every frame
}

// The entry lives until the process ends.
const Entry* find(const std::string& key, const std::string& sensorName) {
    Store& s = store();
    if (!sensorName.empty()) {
        if (!isSensorName(sensorName)) return nullptr;
        loadSensorOnce(sensorName);
    }
    std::shared_lock lock(s.lock);
    const Table& table = sensorName.empty() ? s.library : s.sensors.at(sensorName);
    const auto entry = table.find(key);
    return entry == table.end() ? nullptr : entry->second.get();
}

void appendTexts(const Entry& entry, std::vector<std::string>& texts) {
    for (size_t i = 0; entry.kind == Kind::TEXT && i < entry.count; ++i) texts.emplace_back(entry.text(i));
}

std::optional<double> firstNumber(const std::string& key, const std::string& sensorName) {
    const Entry* entry = find(key, sensorName);
    if (!entry || !entry->count || entry->kind == Kind::TEXT) return {};
    return entry->kind == Kind::INT ? *entry->values<int32_t>() : *entry->values<float>();
}

}  // namespace

int VYNJsonParser::getJsonFileParam(const json_file_info* file, json_file_type type) {
    if (!file) return -1;
    std::lock_guard loading(store().loading);
    return load(*file, type);
}

bool VYNJsonParser::getJsonMetadata(const std::string& key, const void** values, size_t* count,
                                    const std::string& sensorName) {
    const Entry* entry = find(key, sensorName);
    if (values) *values = entry ? entry->block.data() : nullptr;
    if (count) *count = entry ? entry->count : 0;
    return entry != nullptr;
}

template <>
int VYNJsonParser::getJsonValue<int>(const std::string& key, int def, const std::string& sensorName) {
    const auto number = firstNumber(key, sensorName);
    return number ? saturate<int>(*number) : def;
}
template <>
bool VYNJsonParser::getJsonValue<bool>(const std::string& key, bool def, const std::string& sensorName) {
    const auto number = firstNumber(key, sensorName);
    return number ? *number != 0 : def;
}
template <>
float VYNJsonParser::getJsonValue<float>(const std::string& key, float def, const std::string& sensorName) {
    const auto number = firstNumber(key, sensorName);
    return number ? static_cast<float>(*number) : def;
}
template <>
std::string VYNJsonParser::getJsonValue<std::string>(const std::string& key, std::string def,
                                                     const std::string& sensorName) {
    const Entry* entry = find(key, sensorName);
    return entry && entry->count && entry->kind == Kind::TEXT ? entry->text(0) : def;
}

std::span<const int32_t> VYNJsonParser::getInts(const std::string& key, const std::string& sensorName) {
    const Entry* entry = find(key, sensorName);
    if (!entry || entry->kind != Kind::INT) return {};
    return {entry->values<int32_t>(), entry->count};
}

std::vector<std::string> VYNJsonParser::getTexts(const std::string& key, const std::string& sensorName) {
    std::vector<std::string> texts;
    if (const Entry* entry = find(key, sensorName)) appendTexts(*entry, texts);
    return texts;
}

std::vector<std::string> VYNJsonParser::getResourceTexts() {
    std::vector<std::string> texts;
    std::shared_lock lock(store().lock);
    for (const auto& [key, entry] : store().resources) appendTexts(*entry, texts);
    return texts;
}
