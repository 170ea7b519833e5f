// Fills templates of addresses: "https://host/<ProductName>" and its like.
#pragma once

#include <string>
#include <string_view>

#include "wud_platform/bl/interfaces/param_resolver.h"

namespace bl {

// Replaces every placeholder whose value can be had by the value, percent-encoded, and answers how
// many these were. Others stay as they are, and so do those whose value is no proper UTF-16.
std::size_t ExpandParameters(std::u16string& text, char16_t opening, char16_t closing,
                             IParamValueProvider& parameters);

// All but letters, digits and "-_.~", as the bytes of its UTF-8 form.
std::u16string PercentEncode(std::u16string_view text);

}  // namespace bl
