// The written forms of a storage's content: XML, JSON, and a compact binary one. Broken text is
// refused with "invalid argument", nesting without end and sizes that lie with "invalid size", a
// binary form of another version with "invalid version".
#pragma once

#include <string>

#include "platform/qon/storage.h"

namespace fake {

// Documents nest no deeper, and neither do records.
inline constexpr int kMaximumDepth = 100;

std::string ToXml(const qon::StorageContent& content);
qon::result_t FromXml(std::string_view xml, qon::StorageContent& content);

std::string ToJson(const qon::StorageContent& content);
qon::result_t FromJson(std::string_view json, qon::StorageContent& content);

std::string ToBinary(const qon::StorageContent& content);
qon::result_t FromBinary(std::string_view bytes, qon::StorageContent& content);

}  // namespace fake
