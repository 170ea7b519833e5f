// Settings that a task keeps apart for each of its users, and the holders of single settings
// structures.
#pragma once

#include <string_view>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace bl {

// The settings of a user, by his security identifier; an empty one means the default user. With
// `created` a user who has none yet gets a copy of the default user's, and the caller hears of it.
// Otherwise the result may be empty.
qon::RecordRef FindUserSettings(std::vector<tessel::cUserSettings>& users, std::u16string_view sid,
                                qon::SerialId type, bool* created = nullptr);

// Puts a structure of a type, or one that is based on it, into a holder: itself or a copy. A copy
// keeps the type of what the holder has.
enum class Transfer { kTake, kCopy };
qon::result_t SetStructure(qon::anyptr_t& holder, const qon::anyptr_t& structure,
                           qon::SerialId type, Transfer transfer);

}  // namespace bl
