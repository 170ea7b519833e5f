// Keeps a record, or a list of records, in the persistent storage:
//
//   PersistentStruct<std::vector<AgreementInfo>> m_notAccepted{
//       locator, storage, "ProductUpdate", "NotAcceptedEula"};
//
// It is read when it is first needed, and written as one text when it changes. What counts as a
// change is up to the record's own comparison.
#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "platform/qon/service_locator.h"
#include "qon/record.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"

namespace bl {

// A persistent text that holds a record as XML.
class PersistentXml {
 public:
  PersistentXml(qon::IServiceLocator* locator, const qon::objptr_t<IPersistentStorage>& storage,
                const std::string& section, const std::string& name)
      : m_locator(locator), m_text(storage, section, name) {}

  // Leaves the record alone when there is no text. Throws for one that cannot be read.
  void Read(qon::RecordRef record) const;
  // False for a text that cannot be read.
  bool TryRead(qon::RecordRef record) const;
  // False when the host does not make a text of the record.
  bool Write(qon::RecordRef record) const;
  // Nothing when there is no text, or none that can be read.
  template <class Record>
  std::optional<Record> Find() const {
    Record record;
    if (m_text.Get().empty() || !TryRead(record)) return std::nullopt;
    return record;
  }
  void Forget() const { m_text.Set({}); }

 private:
  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const StoredValue<std::u16string> m_text;
};

template <class Structure>
class PersistentStruct {
 public:
  PersistentStruct(qon::IServiceLocator* locator, const qon::objptr_t<IPersistentStorage>& storage,
                   const std::string& section, const std::string& name)
      : m_text(locator, storage, section, name) {}

  // Throws, and tries again the next time, when the stored text cannot be read.
  Structure Get() {
    std::scoped_lock lock(m_lock);
    if (m_state == State::kUnknown) {
      m_text.Read(m_content);
      m_state = State::kStored;
    }
    return m_content.value;
  }

  // Replaces a stored text that cannot be read. What could not be written is kept here all the
  // same, and the next call writes even if nothing changes.
  void Set(const Structure& structure) {
    std::scoped_lock lock(m_lock);
    if (m_state == State::kUnknown && m_text.TryRead(m_content)) m_state = State::kStored;
    if (m_state == State::kStored && m_content.value == structure) return;
    m_content.value = structure;
    m_state = m_text.Write(m_content) ? State::kStored : State::kNotStored;
  }

 private:
  enum class State { kUnknown, kStored, kNotStored };

  // What is stored, as a record even if it is a list.
  struct Content {
    static constexpr qon::SerialId serid = 0;
    Structure value;
    QON_FIELDS(Content, value)
  };

  const PersistentXml m_text;
  std::mutex m_lock;  // guards the members below, and keeps the text in step with them
  Content m_content;
  State m_state = State::kUnknown;
};

template <class Structure>
const qon::TypeRecord& PersistentStruct<Structure>::Content::Type() {
  static const qon::TypeRecord type = qon::detail::MakeTypeRecord<Content>();
  return type;
}

}  // namespace bl
