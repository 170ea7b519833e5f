// Versions made for one partner add a mark of their own to the tag of their language. Reports and
// statistics name the two apart.
#pragma once

#include <string>

namespace bl {

// Takes the last part off a tag that names more than language, script and region: "en-US-custom1"
// is "en-US" and "custom1". False for any other tag, which is then the base as a whole.
bool SplitLocaleTag(const std::string& tag, std::string& base, std::string& variant);

}  // namespace bl
