// How components are made. The .cpp of a component says it in one line, outside of any function:
//
//   const LogicConstructor kConstructor = Constructs<IdleDetector, IStationState, …>(0xCB72F637);
//
// The number is the component's class id; the interfaces that it needs stand in the order of its
// constructor's parameters, behind the environment. Both stand in the registration table, too.
#pragma once

#include <utility>
#include <vector>

#include "qon/object.h"
#include "qon/query_interface_cast.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {

// Lists itself for as long as the library that holds it is loaded.
class LogicConstructor {
 public:
  using Dependencies = std::vector<LogicFactory::Instance>;
  using Construct = LogicFactory::Instance (*)(LogicEnvironment& environment,
                                               const Dependencies& needed);

  LogicConstructor(qon::ClassId classId, Construct make, std::vector<qon::InterfaceId> interfaces)
      : clsid(classId), construct(make), needed(std::move(interfaces)), m_next(s_first) {
    s_first = this;
  }
  LogicConstructor(const LogicConstructor&) = delete;

  static const LogicConstructor* First() { return s_first; }
  const LogicConstructor* Next() const { return m_next; }
  // Null for an unknown class.
  static const LogicConstructor* Find(qon::ClassId clsid);

  const qon::ClassId clsid;
  const Construct construct;
  const std::vector<qon::InterfaceId> needed;

 private:
  static const LogicConstructor* s_first;
  const LogicConstructor* const m_next;
};

template <class Component, class... Needed>
LogicConstructor Constructs(qon::ClassId clsid) {
  return {clsid,
          [](LogicEnvironment& environment, const LogicConstructor::Dependencies& needed) {
            return [&]<std::size_t... i>(std::index_sequence<i...>) {
              return AsObject(MakeLogic<Component>(
                  environment, qon::query_interface_cast<Needed>(needed[i])...));
            }
            (std::index_sequence_for<Needed...>());
          },
          {Needed::iid...}};
}

}  // namespace bl
