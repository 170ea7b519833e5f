// What another program reads in a SQLite file.
#pragma once

#include <string>
#include <string_view>

namespace fake {

// Columns are separated by a bar, rows by a blank. The error's text when the statement fails.
std::string QueryDatabase(std::u16string_view path, const std::string& sql);

}  // namespace fake
