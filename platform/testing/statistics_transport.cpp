/*
 * Records what is sent instead of sending it, and turns it into text that tests can compare.
 * SendNamed converts a record into content of its own and queues it; Take empties that queue.
 * SentStatistics::Text walks the content recursively and leaves out fields that hold nothing.
 * Names reported as sent go to a separate list under the same lock.
 */
#include "platform/testing/statistics_transport.h"

#include <algorithm>

#include "platform/qon/value_bytes.h"
#include "platform/testing/host_service.h"
#include "qon/utf.h"

namespace fake {
namespace {
const HostService<StatisticsTransport, qon::IStatisticsTransport, qon::INamedStatisticsTransport,
                  qon::IStatisticsSentSink>
    kService;

// Some bytes are text.
std::string ToReadable(const std::string& bytes) {
  // Printable ASCII only: the bytes 41 42 give "AB", while 41 00 goes to ToHex. No bytes at all
  // give an empty text.
  const bool isText =
      std::all_of(bytes.begin(), bytes.end(), [](char c) { return c >= ' ' && c <= '~'; });
  return isText ? bytes : ToHex(bytes);
}

// Empty for zeros and whatever else holds nothing.
std::string ToText(const qon::variant_t& value) {
  return value.Visit([]<class T>(const T& v) -> std::string {
    if constexpr (std::is_arithmetic_v<T>) {
      // Drops false and 0, so a text cannot tell a zero field from an absent one; true becomes
      // "1".
      return v == T{} ? "" : std::to_string(v);
    } else if constexpr (std::is_same_v<T, qon::DateValue>) {
      return v.value == 0 ? "" : std::to_string(v.value);
    } else if constexpr (std::is_same_v<T, std::string>) {
      return v;
    } else if constexpr (std::is_same_v<T, std::u16string>) {
      return qon::ToUtf8(v);
    } else if constexpr (std::is_same_v<T, qon::Blob>) {
      return ToReadable({v.begin(), v.end()});
    } else {
      return "";
    }
  });
}

// Digests and addresses are lists of bytes.
bool IsBytes(const qon::StorageContent& list) {
  // Looks at the first member only, and ToHexText then relies on all the others being of the same
  // type. An empty list is no byte list; AppendFields walks it and adds nothing.
  return list.isList && !list.members.empty() &&
         list.members[0].value.GetType() == qon::variant_t::kUInt8;
}
std::string ToHexText(const qon::StorageContent& list) {
  std::string bytes;
  for (const auto& member : list.members) {
    bytes += static_cast<char>(*member.value.GetIf<std::uint8_t>());
  }
  // Bytes that are all zero count as nothing: 00 00 is dropped, 00 01 is shown.
  return bytes.find_first_not_of('\0') == bytes.npos ? "" : ToHex(bytes);
}

// Builds the path on the way down: a list "items" of records with a field "id" passes "items",
// then "items[0].", and writes " items[0].id=5".
void AppendFields(const qon::StorageContent& content, const std::string& path, std::string& text) {
  std::size_t index = 0;
  for (const auto& member : content.members) {
    // The index also counts members that are then left out: the numbers 0 and 7 give just "[1]=7".
    const std::string place =
        content.isList ? path + '[' + std::to_string(index++) + ']' : path + member.name;
    const bool isNode = member.node && !IsBytes(*member.node);
    if (isNode) AppendFields(*member.node, member.node->isList ? place : place + '.', text);
    const std::string value = isNode        ? ""
                              : member.node ? ToHexText(*member.node)
                                            : ToText(member.value);
    if (!value.empty()) text += ' ' + place + '=' + value;
  }
}

}  // namespace

std::string SentStatistics::Text() const {
  std::string text = qon::ToUtf8(name);
  AppendFields(content, "", text);
  return text;
}

StatisticsTransport::StatisticsTransport() = default;
StatisticsTransport::~StatisticsTransport() = default;

std::vector<SentStatistics> StatisticsTransport::Take() {
  std::scoped_lock lock(m_lock);
  // Hands over the list and leaves an empty one, so nothing is returned twice.
  return std::exchange(m_sent, {});
}

std::vector<std::u16string> StatisticsTransport::TakeReportedNames() {
  std::scoped_lock lock(m_lock);
  return std::exchange(m_reportedNames, {});
}

qon::result_t StatisticsTransport::SendNamed(qon::RecordRef record, const std::u16string& name) {
  // A negative result keeps the record out of the queue. Other codes, sFalse among them, let it in
  // and are returned at the end.
  if (!qon::QON_SUCCEEDED(result)) return result;
  SentStatistics sent{.name = name};
  const qon::result_t written = ToContent(record, sent.content);
  if (!qon::QON_SUCCEEDED(written)) return written;
  std::scoped_lock lock(m_lock);
  m_sent.push_back(std::move(sent));
  return result;
}

qon::result_t StatisticsTransport::OnStatisticsSent(const std::u16string& name) {
  std::scoped_lock lock(m_lock);
  m_reportedNames.push_back(name);
  return qon::sOk;
}

}  // namespace fake
