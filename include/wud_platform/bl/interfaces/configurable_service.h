// How the host hands its settings to a component that it runs as a service, and takes them back.
#pragma once

#include "qon/object.h"
#include "qon/variant.h"

namespace bl {

struct IServiceConstruct : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBE3AF8B9;
  // Once, with the settings as they are stored.
  virtual qon::result_t Construct(const qon::anyptr_t& settings) { return qon::eNotImplemented; }
};

struct IServiceSettings : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2428FF49;
  virtual qon::result_t SetSettings(const qon::anyptr_t& settings) { return qon::eNotImplemented; }
  virtual qon::result_t GetSettings(qon::anyptr_t& settings) { return qon::eNotImplemented; }
};

}  // namespace bl
