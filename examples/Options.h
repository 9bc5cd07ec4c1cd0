#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What the user asks of a command: its photos or other words, and where the result goes.
struct Options {
    bool isHdr = false;
    bool isRaw = false;
    std::string record, replay;   // a case of the developers, written or read
    bool byTransactions = false;  // as an application in a virtual machine
    bool isLater = false;         // the burst is only stored
    bool hasHardware = false;     // the phone's camera hardware takes part
    bool showsTimes = false;      // what ran when is written into the picture
    std::string output;
    std::vector<std::string> photos;
};

// Null when the arguments say nothing sensible; the command then prints its usage.
std::optional<Options> readOptions(const std::vector<std::string>& arguments, const std::string& output);
// Of the commands that know no option but -o.
std::optional<Options> readOutputOption(const std::vector<std::string>& arguments, const std::string& output);

// False with a message when nothing can be written there: nobody wants to wait for a picture that then has no place.
bool canWrite(const std::string& path);
// The same for a file that could not be written in the end. An older one stays until the new one is whole.
bool writeFile(const std::string& path, const std::vector<uint8_t>& content);

std::string onPhone(const std::string& path);  // where a path of the phone lies here
