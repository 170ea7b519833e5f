// Passwords that older versions encrypted with keys of their own. They never reach a trace.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"
#include "upgrade/settings_operations.h"

namespace bl::upgrade {

// Answers 0 where the containers of decrypted passwords are to be traced.
struct IPasswordDiagnostics : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2B6AB0FB;
  virtual result_t IsEnabled(std::uint32_t, std::uint32_t) { return qon::eNotImplemented; }
};

// Decrypts with the first container that can, and encrypts with the present key. 0x80000067 when
// the present key is already the one.
result_t ReencryptPassword(std::u16string& password, const std::vector<std::u16string>& containers);

// What version 13 had encrypted. False when nobody can read it any more.
bool ReencryptOldPassword(std::u16string& password);

// The first for a value of the settings that a step writes. A password that nobody can read any
// more is cleared. The containers' names are split by ';'.
result_t ReencryptPasswordSetting(const SettingsOperations& operations, std::u16string_view name,
                                  std::string_view containers);

std::vector<std::u16string> SplitString(std::string_view text, char separator);

}  // namespace bl::upgrade
