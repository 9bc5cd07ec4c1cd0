#pragma once

#include <pictral/VYNRecords.h>

#include <cerrno>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <map>
#include <mutex>
#include <string>
#include <type_traits>
#include <vector>

namespace android {

template <class T>
concept ParamNumber = std::is_arithmetic_v<T>;

// Reads the number at the start of a text, in base 10 after leading blanks. False, with out untouched, for empty text,
// text that is no number and numbers outside the type. bool also knows "true" and "false".
template <ParamNumber T>
bool readNumber(const std::string& text, T& out) {
    const char* begin = text.c_str();
    char* end = nullptr;
    errno = 0;
    if constexpr (std::is_same_v<T, bool>) {
        long long value = 0;
        if (text == "true" || text == "false")
            value = text == "true";
        else if (!readNumber(text, value))
            return false;
        out = value != 0;
    } else if constexpr (std::is_floating_point_v<T>) {
        const T value = std::is_same_v<T, float> ? static_cast<T>(std::strtof(begin, &end))
                                                 : static_cast<T>(std::strtod(begin, &end));
        if (end == begin || !std::isfinite(value)) return false;
        out = value;
    } else if constexpr (std::is_signed_v<T>) {
        const long long value = std::strtoll(begin, &end, 10);
        if (end == begin || errno == ERANGE || value < std::numeric_limits<T>::min() ||
            value > std::numeric_limits<T>::max())
            return false;
        out = static_cast<T>(value);
    } else {
        const char* first = begin;
        while (*first == ' ' || (*first >= '\t' && *first <= '\r')) ++first;
        const unsigned long long value = std::strtoull(begin, &end, 10);
        if (end == begin || errno == ERANGE || (*first == '-' && value != 0) || value > std::numeric_limits<T>::max())
            return false;
        out = static_cast<T>(value);
    }
    return true;
}

template <ParamNumber T>
T parseNumber(const std::string& text, T def) {
    readNumber(text, def);
    return def;
}

template <ParamNumber T>
std::string numberText(T value) {
    if constexpr (std::is_same_v<T, bool>) return value ? "1" : "0";
    return std::to_string(value);
}

// The parameters of a capture: a map from text to text that locks itself. Numbers stand in it as decimal text.
class PICTRAL_API VYNParamsHolder {
public:
    virtual ~VYNParamsHolder() = default;

    virtual VYNParamsHolder* copy() const = 0;  // a new traced holder with the same pairs, which owns no blocks
    virtual void set(const std::string& key, const std::string& text) = 0;
    virtual std::string get(const std::string& key) const = 0;  // "" when absent
    virtual bool contains(const std::string& key) const = 0;
    virtual void remove(const std::string& key) = 0;
    virtual void clear() = 0;
    virtual void update(const VYNParamsHolder& other) = 0;        // every pair of other is set here
    virtual void addNewParams(const VYNParamsHolder& other) = 0;  // only the keys missing here
    virtual std::map<std::string, std::string> getParamsMap() const = 0;
    virtual std::string toString() const = 0;

    // Texts with arrays of numbers.
    template <ParamNumber T>
    struct Converter {
        static std::string array2str(const T* values, int n) { return "[" + join(values, n, ", ") + "]"; }
        static std::string convertArray2String(const T* values, int n) { return join(values, n, ","); }

        // Reads up to n numbers of a text written by array2str and gives their count. A text without ", " has none, so
        // a list of one reads as empty; reading stops at the first piece that is no number.
        static int str2array(const std::string& text, T* out, int n) {
            constexpr size_t none = std::string::npos;
            size_t next = text.find(", ");
            int count = 0;
            for (size_t at = 1; next != none && count < n; ++count) {  // 1: behind the bracket
                next = text.find(", ", at);
                if (!readNumber(text.substr(at, next == none ? none : next - at), out[count])) break;
                at = next + 2;
            }
            return count;
        }

    private:
        static std::string join(const T* values, int n, const char* separator) {
            std::string text;
            for (int i = 0; i < n; ++i) text += (i ? separator : "") + numberText(values[i]);
            return text;
        }
    };

    template <ParamNumber T>
    T get(const std::string& key, T def) const {
        return parseNumber<T>(get(key), def);
    }
    template <ParamNumber T>
    void set(const std::string& key, T value) {
        set(key, numberText(value));
    }
    template <ParamNumber T>
    int getArray(const std::string& key, T* out, int n) const {
        return Converter<T>::str2array(get(key), out, n);
    }
    template <ParamNumber T>
    void setArray(const std::string& key, const T* values, int n) {
        set(key, Converter<T>::array2str(values, n));
    }

    // The same for parameter lists, of which the first pair with the key counts. set overwrites and adds nothing.
    static std::string get(const KV& list, const std::string& key) {
        for (const auto& pair : list)
            if (pair.key == key) return pair.value;
        return {};
    }
    template <ParamNumber T>
    static T get(const KV& list, const std::string& key, T def = T()) {
        return parseNumber<T>(get(list, key), def);
    }
    template <ParamNumber T>
    static void set(KV& list, const std::string& key, T value) {
        for (auto& pair : list)
            if (pair.key == key) pair.value = numberText(value);
    }

    // True while the record that holds these parameters also owns the blocks that they name by address.
    bool ownsBlocks = true;
};

class PICTRAL_API VYNParamsHolderImpl : public VYNParamsHolder {
public:
    using VYNParamsHolder::get;
    using VYNParamsHolder::set;

    VYNParamsHolder* copy() const override;
    void set(const std::string& key, const std::string& text) override;
    std::string get(const std::string& key) const override;
    bool contains(const std::string& key) const override;
    void remove(const std::string& key) override;
    void clear() override;
    void update(const VYNParamsHolder& other) override;
    void addNewParams(const VYNParamsHolder& other) override;
    std::map<std::string, std::string> getParamsMap() const override;
    std::string toString() const override;

private:
    mutable std::mutex mMutex;  // over mParams; never held together with another holder's
    std::map<std::string, std::string> mParams;
};

}  // namespace android
using android::numberText;
using android::parseNumber;
using android::readNumber;
using android::VYNParamsHolderImpl;
