// Who threads and processes act for, with the reason when it cannot be told.
#pragma once

#include <cstdint>
#include <string>

#include "platform/windows/security.h"
#include "qon/result.h"

namespace qon {

// "Not found" for a thread that acts as the service itself.
result_t OpenCurrentThreadToken(windows::Token& token);
result_t OpenProcessTokenById(std::uint32_t processId, windows::Token& token);

// The names of a user and of his domain; "cancelled" for a user whom the machine does not know.
result_t LookupAccountNames(const windows::Sid& sid, std::u16string& account,
                            std::u16string& domain);

}  // namespace qon
