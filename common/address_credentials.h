// Addresses may hold a user's name and password. Of "https://alice:secret@shop.example/cart" only
// "https://shop.example/cart" may be traced, stored or sent.
#pragma once

#include <string>

#include "qon/record.h"

namespace bl {

std::u16string WithoutCredentials(std::u16string text);
// The same for one that a user has entered, maybe without "https://".
std::u16string AddressWithoutCredentials(std::u16string address);
// In all texts of the record, at whatever depth.
void RemoveCredentials(qon::RecordRef record);

// A record that belongs to others, for those who pass on what it says: itself or, when an address
// in it has credentials, a copy without them.
class RecordWithoutCredentials {
 public:
  explicit RecordWithoutCredentials(qon::RecordRef record);
  qon::RecordRef Get() const { return m_copy ? qon::RecordRef(m_copy) : m_record; }

 private:
  const qon::RecordRef m_record;
  qon::anyptr_t m_copy;
};

}  // namespace bl
