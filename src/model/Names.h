#pragma once

// Numbers and names of algorithms, capture modes and data, from the tables of include/pictral/names.

#include <pictral/PictralData.h>

#include <string>
#include <vector>

namespace android {

std::string algoTypeToString(AlgoType type);  // "vyn_algo_none" for a number without a name
AlgoType algoStringToType(const std::string& name);
AlgoType algoStrToEnum(const std::string& name);  // the same, and logs an unknown name
std::vector<AlgoType> algoListStringToAlgoTypeVec(const std::string& names);
std::string subAlgoType2String(SubAlgoType type);
SubAlgoType subAlgoName2Type(const std::string& name);
std::string processType2String(int type);
std::string funcType2String(AlgoFuncType type);
std::string dataType2String(DataType type);
VYNCapMode getVYNCapMode(const std::string& name, int variant);  // variant 1: the front camera's mode of that name
std::string getVYNCapModeString(VYNCapMode mode);
std::string getRoleStr(int role);

}  // namespace android
using android::algoListStringToAlgoTypeVec;
using android::algoStringToType;
using android::algoStrToEnum;
using android::algoTypeToString;
using android::dataType2String;
using android::funcType2String;
using android::getRoleStr;
using android::getVYNCapMode;
using android::getVYNCapModeString;
using android::processType2String;
using android::subAlgoName2Type;
using android::subAlgoType2String;
