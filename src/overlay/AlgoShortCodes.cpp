// The short codes by which texts in pictures name nodes, algorithms, steps and modes.

#include "model/NameTable.h"
#include "overlay/VYNDrawAlgoText.h"

namespace android {
namespace {

// The fallback of every lookup here, so that a text has a word in its place even for a number or
// name that the tables lack.
constexpr std::string_view kUnknown = "Unknow";

// The list expands to one row for each node. The macro drops number and enumerator, since nodes
// are looked up by name.
constexpr NameEntry<std::string_view> kPreviewNodes[] = {
#define PREVIEW_NODE(number, enumerator, name, code) {name, code},
#include <pictral/names/PreviewNodes.def>
};

constexpr NameEntry<std::string_view> kAlgos[] = {
#define ALGO(number, enumerator, name, code) {name, code},
#include <pictral/names/AlgoTypes.def>
};

// Keyed by number, unlike the algorithms above, because an executed step tells its sub-algorithm
// as an enumerator.
constexpr NameEntry<uint32_t> kSubAlgos[] = {
#define SUB_ALGO(number, enumerator, name, code) {number, code},
#include <pictral/names/SubAlgoTypes.def>
};

constexpr NameEntry<int> kFeatureTypes[] = {
#define FEATURE_TYPE(number, enumerator, code) {number, code},
#include <pictral/names/FeatureTypes.def>
};

// Runs from 0 to 45 without a gap. The numbers are not those of the bracket modes: LLH is 11 here
// and 13 there, so a mode must go to the function of its own table.
constexpr NameEntry<int> kSceneModes[] = {
    {0, "NO"},       {1, "HDR"},    {2, "BLS"},     {3, "SP"},        {4, "BK"},   {5, "EE"},    {6, "BU"},
    {7, "QCFA"},     {8, "SBK"},    {9, "MFNR"},    {10, "IR"},       {11, "LLH"}, {12, "BKH"},  {13, "BKLH"},
    {14, "RHDR"},    {15, "SN"},    {16, "SID"},    {17, "PSN"},      {18, "AIN"}, {19, "AM"},   {20, "FS"},
    {21, "DFL"},     {22, "MCH"},   {23, "MH"},     {24, "MDCH"},     {25, "SR"},  {26, "GS"},   {27, "SPH"},
    {28, "SPLH"},    {29, "SM"},    {30, "BKMH"},   {31, "SNSE"},     {32, "MQC"}, {33, "HU"},   {34, "TR"},
    {35, "BKMFMH"},  {36, "BKMF"},  {37, "BKAINR"}, {38, "BKAINRCH"}, {39, "HR"},  {40, "Y_SR"}, {41, "FSHOT"},
    {42, "ZOOMHDR"}, {43, "TMOON"}, {44, "EDOF"},   {45, "MAX"},
};

// Starts at -1 and has no row for 24, so that mode gives the fallback text.
constexpr NameEntry<int> kBracketModes[] = {
    {-1, "INIT"},     {0, "NONE"},     {1, "MM"},        {2, "AHDR"},     {3, "QBCH"},   {4, "LLM"},
    {5, "SLL"},       {6, "LLF"},      {7, "LLS"},       {8, "LLSF"},     {9, "SID"},    {10, "PSN"},
    {11, "QS"},       {12, "IZ"},      {13, "LLH"},      {14, "AN"},      {15, "SM"},    {16, "EXLM"},
    {17, "CHDR"},     {18, "SR"},      {19, "ST"},       {20, "RS"},      {21, "HDR5"},  {22, "HU"},
    {23, "AISR"},     {25, "TRZP_S"},  {26, "TRZP_GM"},  {27, "TRZP_LM"}, {28, "TRP_S"}, {29, "TRP_M"},
    {30, "TRP_M2"},   {31, "TRP_DTM"}, {32, "TRP_DRC"},  {33, "HR_PSL"},  {34, "TRZ_S"}, {35, "HR_P_QBC"},
    {36, "TR_ZSL_M"}, {37, "TRZP_FL"}, {38, "HR_P_MAS"}, {39, "TRP_F"},
};

constexpr NameEntry<int> kHdrFeatures[] = {
    {0, "none"}, {1, "hdr"}, {2, "md"}, {3, "llhdr"}, {4, "chdr"}, {5, "mdhdr"}, {6, "mdchdr"},
};

// The suffixes bring their own underscore, because procAlgoToShortString joins them to the code
// without a separator.
constexpr NameEntry<uint32_t> kFunctions[] = {
    {ALGO_FUNC_INIT, "_I"}, {ALGO_FUNC_UNINIT, "_UN"}, {ALGO_FUNC_PRE_PROCESS, "_PP"}, {ALGO_FUNC_PROCESS, "_P"}};

// Converts the caller's key to the key type of the table: an enumerator becomes its number, a
// string a view that is needed only during the lookup. The result is a copy and depends on neither
// the key nor the table.
template <class Key, size_t n, class Value>
std::string codeOf(const NameEntry<Key> (&table)[n], const Value& key) {
    const std::string_view code = nameOf(table, Key(key), kUnknown);
    return std::string(code.empty() ? kUnknown : code);  // some algorithms have a name only
}

}  // namespace

std::string VYNDrawAlgoText::preAlgoToShortString(const std::string& nodeName) {
    return codeOf(kPreviewNodes, nodeName);
}

std::string VYNDrawAlgoText::capAlgoToShortString(const std::string& algoName) { return codeOf(kAlgos, algoName); }

// An executed step: "HDR_P" processed, "HDR_P2" the process step of number 2.
std::string VYNDrawAlgoText::procAlgoToShortString(pipeline::algolistKeyValueS& entry, SubAlgoType subAlgo) {
    // Number 0 adds nothing to the text. An unlisted function type doesn't drop the step: with the
    // code HDR and number 2 it gives "HDRUnknow2".
    const auto number = static_cast<int32_t>(entry.processType);
    return codeOf(kSubAlgos, subAlgo) + codeOf(kFunctions, entry.funcType) + (number ? std::to_string(number) : "");
}

std::string VYNDrawAlgoText::getSceneModeString(int mode) { return codeOf(kSceneModes, mode); }

std::string VYNDrawAlgoText::getBracketModeString(int mode) { return codeOf(kBracketModes, mode); }

std::string VYNDrawAlgoText::getFeatureTypeString(int type) { return codeOf(kFeatureTypes, type); }

std::string VYNDrawAlgoText::getHDRFeatureString(int feature) { return codeOf(kHdrFeatures, feature); }

// The process steps of turbo HDR and of hybrid raw.
bool VYNDrawAlgoText::isHighLightAlgo(const std::string& stepText) {
    // Compares with whole texts from procAlgoToShortString, so a numbered step such as "THDR_P2"
    // doesn't count, nor does "THDR_PP". A changed code in the tables must be changed here too.
    return stepText == "THDR_P" || stepText == "HR_P";
}

}  // namespace android
