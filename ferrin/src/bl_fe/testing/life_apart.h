// A life of the product in a process of its own: whatever happens to it, the test goes on.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace bl {

using Tell = std::function<void(const std::string& line)>;

// Answers what the life has told, in alphabetical order, with an exception that has ended it, or
// the signal. A life that hangs is ended.
std::vector<std::string> LiveApart(const std::function<void(const Tell&)>& life);

}  // namespace bl
