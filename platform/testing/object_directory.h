// What the object manager shows. A directory that a test takes away cannot be opened:
//
//   machine->Part<fake::ObjectDirectories>().names[u"\\Device"] = {u"Null", u"Tcp"};
#pragma once

#include <map>
#include <string>
#include <vector>

namespace fake {

struct ObjectDirectories {
  std::map<std::u16string, std::vector<std::u16string>> names{{u"\\Device", {u"Null", u"Tcp"}}};
};

}  // namespace fake
