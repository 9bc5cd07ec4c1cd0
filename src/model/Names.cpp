/*
 * Translates between numbers and names by constant tables, which the preprocessor builds from the
 * lists in pictral/names. Each list is included with a macro that picks the columns needed here.
 * The look-ups go through a table from its start, so the first entry wins where a number or name
 * occurs twice. What is not found gives a fallback instead of an error, and several functions have
 * to tell that fallback from a real entry.
 */
#include "model/Names.h"
#include "base/VYNText.h"
#include "model/NameTable.h"

#include <pictral/VYNCoreLog.h>

namespace android {
namespace {

constexpr NameEntry<AlgoType> kAlgoNames[] = {
#define ALGO(number, enumerator, name, code) {enumerator, name},
#include <pictral/names/AlgoTypes.def>
};

constexpr NameEntry<SubAlgoType> kSubAlgoNames[] = {
#define SUB_ALGO(number, enumerator, name, code) {enumerator, name},
#include <pictral/names/SubAlgoTypes.def>
};

constexpr NameEntry<int> kProcessNames[] = {
#define PROCESS_TYPE(number, enumerator, name) {number, name},
#include <pictral/names/ProcessTypes.def>
};

// The front camera's mode follows the rear camera's of the same name.
constexpr NameEntry<VYNCapMode> kCaptureModes[] = {
#define CAPTURE_MODE(number, enumerator, name, parallel) {enumerator, name},
#include <pictral/names/CaptureModes.def>
};

constexpr NameEntry<int> kImageRoles[] = {
#define IMAGE_ROLE(number, enumerator, name) {number, name},
#include <pictral/names/ImageRoles.def>
};

// A number past the end gives the first name, and so does a negative one, which becomes a large
// unsigned number.
template <size_t n>
std::string nameAt(const char* const (&names)[n], uint32_t i) {
    return names[i < n ? i : 0];
}

}  // namespace

std::string algoTypeToString(AlgoType type) { return std::string(nameOf(kAlgoNames, type, "vyn_algo_none")); }

AlgoType algoStringToType(const std::string& name) { return keyOf(kAlgoNames, name, ALGO_TYPE_NONE); }

AlgoType algoStrToEnum(const std::string& name) {
    const AlgoType type = algoStringToType(name);
    // ALGO_TYPE_NONE is both the fallback and a type that may be named outright; only a name other
    // than its own is unknown.
    if (type == ALGO_TYPE_NONE && name != algoTypeToString(type)) VYN_LOGE(LOGIC, "unknown algo: %s", name.c_str());
    return type;
}

// Keeps order and duplicates. Unknown names are dropped without a log, while the name of
// ALGO_TYPE_NONE itself stays in the list.
std::vector<AlgoType> algoListStringToAlgoTypeVec(const std::string& names) {
    std::vector<std::string> pieces;
    splitString(names, pieces, ",");
    std::vector<AlgoType> types;
    for (const auto& name : pieces)
        if (const AlgoType type = algoStringToType(name); type != ALGO_TYPE_NONE || name == algoTypeToString(type))
            types.push_back(type);
    return types;
}

std::string subAlgoType2String(SubAlgoType type) { return std::string(nameOf(kSubAlgoNames, type, "")); }

// An unknown name gives the type with the number 0.
SubAlgoType subAlgoName2Type(const std::string& name) { return keyOf(kSubAlgoNames, name, SubAlgoType{}); }

std::string processType2String(int type) {
    constexpr int kLastStep = PROCESS_TYPE_START_NEXT_JOB - 1;
    if (type < 0 || type > kLastStep) {
        VYN_LOGE(ALGO_PIPELINE, "input type is not in ranage: %d(0-%d)!", type, kLastStep);
        return "error";
    }
    const std::string_view name = nameOf(kProcessNames, type, "");
    // A step within the range but without a name gets its number: 7 becomes "step_7".
    return name.empty() ? "step_" + std::to_string(type) : std::string(name);
}

std::string funcType2String(AlgoFuncType type) {
    return nameAt({"INIT", "UNINIT", "PRE_PROCESS", "PROCESS", "TOTAL"}, type);
}

std::string dataType2String(DataType type) { return nameAt({"INVAILD", "RAW", "YUV", "TUNNING", "IGNORE"}, type); }

VYNCapMode getVYNCapMode(const std::string& name, int variant) {
    const VYNCapMode mode = keyOf(kCaptureModes, name, CAP_MODE_COMMON);
    if (mode == CAP_MODE_PROFESSIONAL_FULL) return CAP_MODE_PROFESSIONAL;  // runs like it
    // A front mode has the number after its rear mode and the same name, and the look-up by name
    // finds the first of the two. Where the next mode has another name, there is no front variant
    // and variant 1 gives the mode itself.
    const auto next = static_cast<VYNCapMode>(mode + 1);
    return variant == 1 && nameOf(kCaptureModes, next, "") == name ? next : mode;
}

std::string getVYNCapModeString(VYNCapMode mode) { return std::string(nameOf(kCaptureModes, mode, "strata_parallel")); }

std::string getRoleStr(int role) {
    const std::string_view name = nameOf(kImageRoles, role, "");
    return name.empty() ? "Role" + std::to_string(role) : std::string(name);
}

}  // namespace android
