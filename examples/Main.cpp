// The sample client: uses the library as a camera application does.

#include "Commands.h"

#include <cstdio>
#include <cstdlib>

namespace {

constexpr struct {
    const char* name;
    int (*run)(const std::vector<std::string>& arguments);
} kCommands[] = {
    {"capture", capture},
    {"preview", preview},
    {"blur", blur},
    {"finish", finish},
};

}  // namespace

int main(int count, char** words) {
    setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // in a log, too, errors come where they belong
    setenv("VYN_ROOT", PHONE, 0);              // the folder that stands for the phone's file system
    const std::vector<std::string> arguments(words + 1, words + count);
    for (const auto& command : kCommands)
        if (!arguments.empty() && arguments.front() == command.name)
            return command.run({arguments.begin() + 1, arguments.end()});
    return capture(arguments);
}
