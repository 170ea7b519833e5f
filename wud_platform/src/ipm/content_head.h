// What every record of content begins with, whatever its type.
#pragma once

#include <string>

#include "qon/record.h"

namespace bl::ipm {

// "Not found" for a record without an id, which is no content.
qon::result_t GetContentId(const qon::anyptr_t& content, std::string& id);

bool IsShowDisabled(const qon::anyptr_t& content);

}  // namespace bl::ipm
