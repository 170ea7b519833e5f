// Records as text: readable lines for traces, and JSON for what is stored or sent.
#pragma once

#include <string>

#include "qon/record.h"

namespace bl {

// One line for each field, "name = value"; elements of lists are "list[1] = value", and the fields
// of inner records follow without a prefix. With `skipEmpty` zeros and empty texts are left out and
// counted in the last line. "(null)" for no record.
std::string SerializeToString(qon::RecordRef record, bool skipEmpty = true);

// "<failed to serialize to json>" when the record cannot be written.
std::string SerializeToJson(qon::RecordRef record);

}  // namespace bl
