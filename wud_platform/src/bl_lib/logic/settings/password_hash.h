// How the password of the settings is stored: the SHA-256 of the password and a salt as 64
// hexadecimal digits, then the 16 digits of the salt.
#pragma once

#include <string>
#include <string_view>

namespace bl {

// With a salt of its own each time.
std::u16string HashPassword(std::u16string_view password);

// No password matches a stored text that is cut off or empty.
bool IsPasswordRight(std::u16string_view stored, std::u16string_view password);

}  // namespace bl
