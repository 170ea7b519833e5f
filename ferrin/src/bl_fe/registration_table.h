// Every component of this product: under which ids it is known, and what it needs. How it is made
// says its own .cpp (logic_constructor.h).
#pragma once

#include <span>
#include <vector>

#include "qon/object.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {

struct Dependency {
  constexpr Dependency(qon::InterfaceId interfaceId, bool isOptional = false)
      : id(interfaceId), optional(isOptional) {}
  qon::InterfaceId id;
  bool optional;
};
constexpr Dependency Optional(qon::InterfaceId id) { return {id, true}; }

enum class RowKind { kLogic, kService };

struct LogicRow {
  const char* name;
  qon::ClassId clsid;
  std::vector<qon::InterfaceId> interfaces;
  // What the module shows of it to others.
  std::vector<qon::InterfaceId> locatorInterfaces;
  std::vector<Dependency> dependencies = {};
  RowKind kind = RowKind::kLogic;
};

// In the order of their registration, which decides who answers an interface that several name.
std::span<const LogicRow> LogicRows();

// Registers every row. Components are made later, on the first request or at the start.
void RegisterLogicTable(LogicFactory& factory);

}  // namespace bl
