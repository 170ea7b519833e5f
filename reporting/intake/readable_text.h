// Names that other components hand over as UTF-8. Malware chooses some of them: a report must not
// be lost to a byte that is none.
#pragma once

#include <string>
#include <string_view>

namespace bl::reporting {

// What can be read of the text, without the rest.
std::u16string ReadableText(std::string_view utf8);

}  // namespace bl::reporting
