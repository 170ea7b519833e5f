/*
 * Keeps a table of named values and replaces each known %name% in a text with its value. Set and
 * Expand lower the name in the same way, so that names match whatever the case of A to Z, and hold
 * the same lock.
 */
#include "platform/testing/environment.h"

namespace fake {
namespace {

std::u16string ToLower(std::u16string_view name) {
  std::u16string lower(name);
  for (char16_t& c : lower) {
    if (c >= u'A' && c <= u'Z') c += u'a' - u'A';
  }
  return lower;
}

}  // namespace

Environment::Environment() = default;
Environment::~Environment() = default;

void Environment::Set(std::u16string_view name, std::u16string value) {
  std::scoped_lock lock(m_lock);
  m_values[ToLower(name)] = std::move(value);
}

qon::result_t Environment::Expand(const std::u16string& text, std::u16string& out) {
  std::scoped_lock lock(m_lock);
  std::u16string result;
  std::size_t at = 0;
  for (;;) {
    const std::size_t begin = text.find(u'%', at);
    const std::size_t end = begin == text.npos ? text.npos : text.find(u'%', begin + 1);
    // A sign without a partner is plain text. With only b set, to 1, "%a%b%" copies "%a", resumes
    // at the second sign and gives "%a1".
    if (end == text.npos) break;
    result.append(text, at, begin - at);
    const auto value = m_values.find(ToLower(text.substr(begin + 1, end - begin - 1)));
    // The closing sign of an unknown name may open the next one.
    at = value == m_values.end() ? end : end + 1;
    result += value == m_values.end() ? text.substr(begin, end - begin) : value->second;
  }
  // `out` is written last, so it may be the same string as `text`.
  out = result.append(text, at);
  return qon::sOk;
}

}  // namespace fake
