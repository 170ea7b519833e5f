/*
 * Finds the names of enumeration values in the text of their declaration, taking items off its
 * front until one has the value.
 */
#include "qon/enum_names.h"

#include <algorithm>

namespace qon {

bool NextEnumItem(std::string_view& list, EnumItem& item) {
  if (list.empty()) return false;
  const std::string_view text = list.substr(0, list.find(','));
  const std::size_t equals = text.find(" = ");
  item.name = text.substr(0, equals);
  // Unsigned values above the signed range are written as they are documented, in hexadecimal.
  item.value = equals == text.npos ? item.value + 1
                                   : std::stoll(std::string(text.substr(equals + 3)), nullptr, 0);
  // Drops the comma and the blank after it too; the last item has neither, hence the limit.
  list.remove_prefix(std::min(list.size(), text.size() + 2));
  return true;
}

std::string_view GetEnumName(std::string_view list, std::int64_t value) {
  for (EnumItem item; NextEnumItem(list, item);) {
    // Of several names for one value the first wins.
    if (item.value == value) return item.name;
  }
  return {};
}

std::string FindEnumName(std::string_view list, std::int64_t value) {
  const std::string_view name = GetEnumName(list, value);
  return name.empty() ? std::to_string(value) : std::string(name);
}

}  // namespace qon
