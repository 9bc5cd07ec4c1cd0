#pragma once

#include <string>
#include <vector>

// What the program does for the word that follows its name. Each gets the arguments behind that word and returns the
// exit status; it prints its usage to the error output and returns 2 when they make no sense.
int capture(const std::vector<std::string>& arguments);  // also without a word
