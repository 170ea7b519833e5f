// What is known of the signatures of programs. Nothing, unless a test says so:
//
//   machine->Part<fake::ProcessTrust>().attributes[u"C:\\a.exe"] = product::kImageSigned;
#pragma once

#include <map>
#include <string>

#include "platform/windows/machine_state.h"

namespace fake {

struct ProcessTrust {
  // The application control's, by the path of the image.
  std::map<std::u16string, std::uint32_t, windows::LessNoCase> attributes;
  // The driver's, by the process's id.
  std::map<std::uint32_t, std::uint32_t> flags;
};

}  // namespace fake
