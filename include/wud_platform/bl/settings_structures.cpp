#include "wud_platform/bl/settings_structures.h"

#include "platform/tessel/structure.h"
#include "platform/windows/text_case.h"

namespace bl {
namespace {

constexpr std::u16string_view kDefaultUser = u".DEFAULT";

bool IsDefaultUser(std::u16string_view sid) {
  return sid.empty() || windows::EqualNoCase(sid, kDefaultUser);
}

bool IsSameUser(std::u16string_view a, std::u16string_view b) {
  return IsDefaultUser(a) ? IsDefaultUser(b) : windows::EqualNoCase(a, b);
}

// An entry with settings of another type belongs to somebody else.
qon::RecordRef FindExisting(std::vector<tessel::cUserSettings>& users, std::u16string_view sid,
                            qon::SerialId type) {
  for (tessel::cUserSettings& user : users) {
    if (!IsSameUser(user.sid, sid)) continue;
    if (!user.settings) user.settings = tessel::CreateStructure(type);
    if (user.settings && user.settings.Type()->serid == type) return user.settings;
  }
  return {};
}

}  // namespace

qon::RecordRef FindUserSettings(std::vector<tessel::cUserSettings>& users, std::u16string_view sid,
                                qon::SerialId type, bool* created) {
  if (created) *created = false;
  const qon::RecordRef existing = FindExisting(users, sid, type);
  if (existing || !created) return existing;

  tessel::cUserSettings user;
  user.sid = sid.empty() ? kDefaultUser : sid;
  user.settings = tessel::CreateStructure(type);
  if (!user.settings) return {};
  if (const auto defaults = FindExisting(users, kDefaultUser, type)) {
    tessel::Assign(user.settings, defaults);
  }
  *created = true;
  return users.emplace_back(std::move(user)).settings;
}

qon::result_t SetStructure(qon::anyptr_t& holder, const qon::anyptr_t& structure,
                           qon::SerialId type, Transfer transfer) {
  if (!structure || !structure.Type()->IsBasedOn(type)) return qon::eInvalidArgument;
  if (transfer == Transfer::kTake) {
    holder = structure;
    return qon::sOk;
  }
  if (!holder) holder = tessel::CreateStructure(type);
  return holder ? tessel::Assign(holder, structure) : qon::eUnexpected;
}

}  // namespace bl
