/*
 * Answers reads of system properties from two layers: values set by a test, then those of
 * system/build.prop below the current root folder. The file is read at the first lookup that needs
 * it and kept until the root changes or forgetProperties is called. One mutex guards both layers,
 * and values are copied out under it, so no caller holds a pointer into the maps.
 */
#include <cutils/properties.h>

#include <cstdio>
#include <fstream>
#include <map>

#include "Shared.h"
#include "standin.h"

namespace {

using Values = std::map<std::string, std::string, std::less<>>;

std::string_view trimmed(std::string_view text) {
    // getline leaves the "\r" of lines that end in "\r\n", so it is cut off here.
    const size_t first = text.find_first_not_of(" \t\r");
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

Values readFile(const std::string& root) {
    Values values;
    // Without a root the path would be that of the machine's own /system.
    if (root.empty()) return values;
    std::ifstream file(root + "/system/build.prop");
    for (std::string line; std::getline(file, line);) {
        const std::string_view text = trimmed(line);
        const size_t equals = text.find('=');
        if (text.starts_with('#') || equals == text.npos) continue;
        // The first "=" divides: "a = b=c" gives "a" the value "b=c". A later line replaces an
        // earlier one of the same name.
        values.insert_or_assign(std::string(trimmed(text.substr(0, equals))), trimmed(text.substr(equals + 1)));
    }
    return values;
}

class Properties {
public:
    // Never destroyed: threads still run while the process ends.
    static Properties& get() {
        static auto& properties = *new Properties;
        return properties;
    }

    int copy(std::string_view name, char* value) {
        std::lock_guard lock(mMutex);
        const std::string* found = find(name);
        const int length = snprintf(value, PROP_VALUE_MAX, "%s", found ? found->c_str() : "");
        // snprintf returns the length before cutting. With a PROP_VALUE_MAX of 92, a value of 100
        // characters is stored as 91, and 91 is returned.
        return std::min(length, PROP_VALUE_MAX - 1);
    }

    void set(const char* name, const char* value) {
        std::lock_guard lock(mMutex);
        mSet.insert_or_assign(name, value ? value : "");
    }

    void forgetFile() {
        std::lock_guard lock(mMutex);
        // Values set by a test stay; only the file is read again.
        mFileRead = false;
    }

private:
    const std::string* find(std::string_view name) {
        if (const auto set = mSet.find(name); set != mSet.end()) return &set->second;
        const std::string root = standin::root();
        if (!mFileRead || root != mFileRoot) {
            mFile = readFile(root);
            mFileRoot = root;
            mFileRead = true;
        }
        const auto inFile = mFile.find(name);
        return inFile != mFile.end() ? &inFile->second : nullptr;
    }

    std::mutex mMutex;  // over everything below
    Values mSet;        // by a test; an empty value hides the file's
    Values mFile;
    std::string mFileRoot;
    bool mFileRead = false;
};

}  // namespace

int __system_property_get(const char* name, char* value) { return Properties::get().copy(name, value); }

int property_get(const char* name, char* value, const char* defaultValue) {
    const int length = __system_property_get(name, value);
    // The default also replaces a property that exists but is empty. Without a default, value
    // already holds the empty string.
    if (length > 0 || !defaultValue) return length;
    return std::min(snprintf(value, PROPERTY_VALUE_MAX, "%s", defaultValue), PROPERTY_VALUE_MAX - 1);
}

void standin::property(const char* name, const char* value) { Properties::get().set(name, value); }
void standin::forgetProperties() { Properties::get().forgetFile(); }
