// Lists of numbers and parameters as texts.

#include <pictral/VYNDataUtils.h>

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cmath>

namespace android {
namespace {

constexpr size_t kLongLine = 500;

// "[a, b]" of the texts that `make` gives for the items.
template <class Item, class Make>
std::string listText(const std::vector<Item>& items, Make make) {
    std::string text = "[";
    for (size_t i = 0; i < items.size(); ++i) text += (i ? ", " : "") + make(items[i]);
    return text + "]";
}

}  // namespace

bool VYNDataUtils::isEqual(float a, float b, float eps) { return std::fabs(a - b) < eps; }

std::string VYNDataUtils::removeSubstrings(const std::string& text, const std::vector<std::string>& substrings) {
    std::string rest = text;
    for (const std::string& part : substrings)
        if (!part.empty())
            for (size_t at; (at = rest.find(part)) != std::string::npos;) rest.erase(at, part.size());
    return rest;
}

// Of a piece with several words the first counts.
std::vector<std::string> VYNDataUtils::splitStrToTypeVec(const std::string& text) {
    std::vector<std::string> names;
    splitString(removeSubstrings(text, {"[", "]"}), names, ",");
    for (std::string& name : names) name = name.substr(0, name.find_first_of(" \t\r\n"));
    return names;
}

// ---- numbers

std::vector<int> VYNDataUtils::splitStringToArray(const std::string& text) {
    constexpr char kSeparators[] = "[], ";
    std::vector<int> numbers;
    for (size_t at = text.find_first_not_of(kSeparators); at != std::string::npos;) {
        const size_t end = text.find_first_of(kSeparators, at);
        int number;
        if (readNumber(text.substr(at, end - at), number)) numbers.push_back(number);
        at = text.find_first_not_of(kSeparators, end);
    }
    return numbers;
}

std::string VYNDataUtils::convertArrayToString(const std::vector<int>& values) {
    return listText(values, [](int value) { return std::to_string(value); });
}

std::vector<std::vector<int>> VYNDataUtils::splitStringToMatrix(const std::string& text) {
    std::vector<std::vector<int>> rows;
    size_t at = text.find('[');
    while (at != std::string::npos && (at = text.find('[', at + 1)) != std::string::npos) {
        const size_t end = text.find(']', at);
        if (end == std::string::npos) break;
        rows.push_back(splitStringToArray(text.substr(at, end - at)));
        at = end;
    }
    return rows;
}

std::string VYNDataUtils::convertMatrixToString(const std::vector<std::vector<int>>& matrix) {
    return listText(matrix, convertArrayToString);
}

std::vector<int> VYNDataUtils::getColumnData(const std::vector<std::vector<int>>& matrix, unsigned long column) {
    std::vector<int> values;
    if (matrix.empty() || column >= matrix[0].size()) return values;
    for (const std::vector<int>& row : matrix)
        if (column < row.size()) values.push_back(row[column]);
    return values;
}

std::vector<int> VYNDataUtils::subtractVecs(const std::vector<int>& a, const std::vector<int>& b) {
    if (a.size() != b.size()) return {};
    std::vector<int> differences(a.size());
    std::transform(a.begin(), a.end(), b.begin(), differences.begin(),
                   [](unsigned x, unsigned y) { return static_cast<int>(x - y); });
    return differences;
}

// ---- parameters

void VYNDataUtils::printfParams(std::shared_ptr<VYNParamsHolder> params, const char* tag) {
    const std::map<std::string, std::string> pairs = params->getParamsMap();
    std::string line = "[key-val]-" + std::to_string(pairs.size()) + ": ";
    for (const auto& [key, value] : pairs) {
        if (line.size() > kLongLine) {
            VYN_LOGI(LOGIC, "[%s] %s", tag, line.c_str());
            line.clear();
        }
        line += "[" + key + ", " + value + " ], ";
    }
    VYN_LOGI(LOGIC, "[%s] %s", tag, line.c_str());
}

void VYNDataUtils::printfParams(const std::map<std::string, std::vector<std::string>>& params, const std::string& tag) {
    for (const auto& [key, values] : params) {
        std::string line = "key:" + key + ", [";
        for (const std::string& value : values) {
            if (line.size() > kLongLine) {
                VYN_LOGD(LOGIC, "[%s] %s", tag.c_str(), line.c_str());
                line.clear();
            }
            line += value + ", ";
        }
        VYN_LOGD(LOGIC, "[%s] %s]", tag.c_str(), line.c_str());
    }
}

bool VYNDataUtils::convertToKeyVal(std::string key, const std::vector<std::string>& values,
                                   std::shared_ptr<VYNParamsHolder> params) {
    if (values.size() == 1) {
        params->set(key, values[0]);
        VYN_LOGD(LOGIC, "single param key:%s, value:%s", key.c_str(), values[0].c_str());
        return true;
    }
    if (values.size() % 2) {
        VYN_LOGE(LOGIC, "param string vector's size is odd, error!");
        return false;
    }
    for (size_t i = 0; i < values.size(); i += 2) {
        params->set(values[i], values[i + 1]);
        VYN_LOGD(LOGIC, "disassembled param key:%s, value:%s", values[i].c_str(), values[i + 1].c_str());
    }
    return true;
}

}  // namespace android
