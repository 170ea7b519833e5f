// How components are made, and by which interfaces others find them. The .cpp of a component says
// it in one line, outside of any function:
//
//   const LogicConstructor kConstructor =
//       Constructs<IdleDetector, IStationLocked, Optional<IUpdater>>(0xCB72F637);
//
// The number is the component's class id, by which the product's registration table names it. The
// interfaces that it needs stand in the order of its constructor's parameters, behind the
// environment. It is found by all interfaces of its Logic<…> but the events that it hears, inside
// of the module and outside; those that are only for the module stand behind the number:
//
//   Constructs<Scheduler>(0x96227971, Inside<IScheduler>());
#pragma once

#include <utility>
#include <vector>

#include "qon/object.h"
#include "qon/query_interface_cast.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {

// An interface that a component can do without: it gets a null pointer then.
template <class I>
struct Optional;

// By which interfaces a component is found.
struct OfferedInterfaces {
  std::vector<qon::InterfaceId> all;
  std::vector<qon::InterfaceId> insideOnly;
};

template <class... Interfaces>
auto Inside() {
  return [](OfferedInterfaces& offered) { (offered.insideOnly.push_back(Interfaces::iid), ...); };
}
// Interfaces that the component answers though its Logic<…> does not name them as its own.
inline auto AlsoInsideAs(std::vector<qon::InterfaceId> ids) {
  return [ids = std::move(ids)](OfferedInterfaces& offered) {
    for (auto* list : {&offered.all, &offered.insideOnly}) {
      list->insert(list->end(), ids.begin(), ids.end());
    }
  };
}
inline auto AlsoShownAs(std::vector<qon::InterfaceId> ids) {
  return [ids = std::move(ids)](OfferedInterfaces& offered) {
    offered.all.insert(offered.all.end(), ids.begin(), ids.end());
  };
}

// Lists itself for as long as the library that holds it is loaded.
class LogicConstructor {
 public:
  struct Dependency {
    qon::InterfaceId id;
    bool isOptional;
  };
  using Dependencies = std::vector<LogicFactory::Instance>;
  using Construct = LogicFactory::Instance (*)(LogicEnvironment& environment,
                                               const Dependencies& needed);

  LogicConstructor(qon::ClassId classId, Construct make, std::vector<Dependency> dependencies,
                   OfferedInterfaces offeredInterfaces)
      : clsid(classId),
        construct(make),
        needed(std::move(dependencies)),
        offered(std::move(offeredInterfaces)),
        m_next(s_first) {
    s_first = this;
  }
  LogicConstructor(const LogicConstructor&) = delete;

  static const LogicConstructor* First() { return s_first; }
  const LogicConstructor* Next() const { return m_next; }
  // Null for an unknown class.
  static const LogicConstructor* Find(qon::ClassId clsid);

  const qon::ClassId clsid;
  const Construct construct;
  const std::vector<Dependency> needed;
  const OfferedInterfaces offered;

 private:
  static const LogicConstructor* s_first;
  const LogicConstructor* const m_next;
};

namespace detail {

template <class I>
struct Needed {
  using Interface = I;
  static constexpr bool kIsOptional = false;
};
template <class I>
struct Needed<Optional<I>> {
  using Interface = I;
  static constexpr bool kIsOptional = true;
};

}  // namespace detail

template <class Component, class... Needs, class... Exceptions>
LogicConstructor Constructs(qon::ClassId clsid, const Exceptions&... exceptions) {
  OfferedInterfaces offered{Component::GetOfferedInterfaces(), {}};
  (exceptions(offered), ...);
  return {clsid,
          [](LogicEnvironment& environment, const LogicConstructor::Dependencies& found) {
            return [&]<std::size_t... i>(std::index_sequence<i...>) {
              return AsObject(MakeLogic<Component>(
                  environment, qon::query_interface_cast<typename detail::Needed<Needs>::Interface>(
                                   found[i])...));
            }
            (std::index_sequence_for<Needs...>());
          },
          {{detail::Needed<Needs>::Interface::iid, detail::Needed<Needs>::kIsOptional}...},
          std::move(offered)};
}

}  // namespace bl
