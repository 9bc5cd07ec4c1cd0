#pragma once

#include <string>
#include <vector>

// What the program does for the word that follows its name. Each gets the arguments behind that word and returns the
// exit status; it prints its usage to the error output and returns 2 when they make no sense.
int capture(const std::vector<std::string>& arguments);  // also without a word
int preview(const std::vector<std::string>& arguments);
int blur(const std::vector<std::string>& arguments);
int finish(const std::vector<std::string>& arguments);

// What a capture does when its picture can wait.
class Burst;
struct Options;
int storeForLater(const Burst& burst, const Options& options);
