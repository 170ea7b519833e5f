// Every component of this product: under which ids it is known, what it needs, and how it is made.
//
// To add a component to the running product, delete its line in placeholders.cpp and write one in
// constructors.cpp. Its row here is there already.
#pragma once

#include <span>
#include <vector>

#include "qon/object.h"
#include "qon/query_interface_cast.h"
#include "wud_platform/bl/logic_base.h"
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

using Dependencies = std::vector<LogicFactory::Instance>;

// An interface and an object that answers each of its operations with "not implemented", for the
// time in which the component that owns the interface is not built.
struct InterfaceDefault {
  qon::InterfaceId id;
  void* (*make)();  // with one reference
};
template <class I>
constexpr InterfaceDefault DefaultOf() {
  return {I::iid,
          []() -> void* { return static_cast<I*>(qon::MakeObject<qon::Object<I>>().Detach()); }};
}

struct Constructor {
  qon::ClassId clsid;
  LogicFactory::Instance (*construct)(LogicEnvironment& environment, const Dependencies& needed);
  std::vector<InterfaceDefault> needed;
};
std::span<const Constructor> Constructors();

// Components that are not built yet: objects that answer their interfaces with "not implemented".
std::span<const qon::ClassId> Placeholders();

// A component whose constructor takes the environment and one pointer for each interface it needs.
template <class Component, class... Needed>
Constructor Constructs(qon::ClassId clsid) {
  return {clsid,
          [](LogicEnvironment& environment, const Dependencies& needed) {
            return [&]<std::size_t... i>(std::index_sequence<i...>) {
              return AsObject(MakeLogic<Component>(
                  environment, qon::query_interface_cast<Needed>(needed[i])...));
            }
            (std::index_sequence_for<Needed...>());
          },
          {DefaultOf<Needed>()...}};
}

// Registers every row. Components are made later, on the first request or at the start.
void RegisterLogicTable(LogicFactory& factory);

}  // namespace bl
