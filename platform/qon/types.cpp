// The process's record types and the plain access to their numbers. They live here because the host
// reads the module's records, and the module the host's.
#include <cstring>
#include <mutex>
#include <unordered_map>

#include "qon/record.h"

namespace qon {
namespace {

using TypeGetter = const TypeRecord& (*)();

struct Registry {
  std::mutex lock;
  std::vector<TypeGetter> pending;
  std::unordered_map<SerialId, std::vector<TypeGetter>> types;
};

// Never destroyed: libraries take their types out while the process ends.
Registry& Types() {
  static auto* registry = new Registry;
  return *registry;
}

template <class Visitor>
auto VisitNumber(const ValueType& type, void* value, Visitor&& visitor) {
  const bool isSigned = type.kind == ValueKind::kSigned;
  switch (type.size) {
    case 1:
      return isSigned ? visitor(*static_cast<std::int8_t*>(value))
                      : visitor(*static_cast<std::uint8_t*>(value));
    case 2:
      return isSigned ? visitor(*static_cast<std::int16_t*>(value))
                      : visitor(*static_cast<std::uint16_t*>(value));
    case 4:
      return isSigned ? visitor(*static_cast<std::int32_t*>(value))
                      : visitor(*static_cast<std::uint32_t*>(value));
    default:
      return isSigned ? visitor(*static_cast<std::int64_t*>(value))
                      : visitor(*static_cast<std::uint64_t*>(value));
  }
}

template <class Number>
bool WriteNumber(const ValueType& type, void* value, Number number) {
  if (type.kind == ValueKind::kBool) {
    *static_cast<bool*>(value) = number != 0;
    return true;
  }
  return VisitNumber(type, value, [number]<class T>(T& target) {
    if (!std::in_range<T>(number)) return false;
    target = static_cast<T>(number);
    return true;
  });
}

}  // namespace

namespace detail {

FieldCollector::FieldCollector(TypeRecord& type, const void* record, const char* names)
    : m_type(type), m_record(static_cast<const char*>(record)) {
  const std::size_t size = std::strlen(names) + 1;
  type.ownNames = std::make_unique<char[]>(size);
  std::memcpy(type.ownNames.get(), names, size);
  m_name = type.ownNames.get();
}

void FieldCollector::Add(const void* member, const ValueType& type) {
  char* end = const_cast<char*>(m_name) + std::strcspn(m_name, ",");
  const bool isLast = *end == 0;
  *end = 0;
  const auto place = static_cast<std::size_t>(static_cast<const char*>(member) - m_record);
  m_type.fields.push_back({m_name, &type, place});
  if (!isLast) m_name = end + 1 + std::strspn(end + 1, " ");
}

}  // namespace detail

// Types are looked at on the first search only: while libraries load, a type may refer to constants
// that are not made yet.
TypeRegistration::TypeRegistration(TypeGetter type) : m_type(type) {
  Registry& registry = Types();
  std::scoped_lock lock(registry.lock);
  registry.pending.push_back(type);
}

TypeRegistration::~TypeRegistration() {
  Registry& registry = Types();
  std::scoped_lock lock(registry.lock);
  std::erase(registry.pending, m_type);
  for (auto& [id, getters] : registry.types) std::erase(getters, m_type);
}

const TypeRecord* FindType(SerialId id) {
  Registry& registry = Types();
  std::scoped_lock lock(registry.lock);
  for (TypeGetter type : registry.pending) registry.types[type().serid].push_back(type);
  registry.pending.clear();
  const auto found = registry.types.find(id);
  return found == registry.types.end() || found->second.empty() ? nullptr : &found->second.back()();
}

std::int64_t ReadSigned(const ValueType& type, const void* value) {
  return static_cast<std::int64_t>(ReadUnsigned(type, value));
}

std::uint64_t ReadUnsigned(const ValueType& type, const void* value) {
  if (type.kind == ValueKind::kBool) return *static_cast<const bool*>(value);
  return VisitNumber(type, const_cast<void*>(value),
                     [](auto number) { return static_cast<std::uint64_t>(number); });
}

bool WriteSigned(const ValueType& type, void* value, std::int64_t number) {
  return WriteNumber(type, value, number);
}

bool WriteUnsigned(const ValueType& type, void* value, std::uint64_t number) {
  return WriteNumber(type, value, number);
}

}  // namespace qon
