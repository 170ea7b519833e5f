// What the updater has to bring, by components: sets of databases and modules that the product's
// tasks need.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/record.h"
#include "wud_platform/bl/interfaces/property_bag.h"
#include "wud_platform/bl/interfaces/updater_filters.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct IComponentIdList : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x3E132495;
  // Adds to the list.
  virtual qon::result_t GetComponentIds(std::uint32_t whichProfiles,
                                        std::vector<std::u16string>& ids) {
    return qon::eNotImplemented;
  }
};

// For components that are needed for another reason than a task.
struct IComponentIdProviders : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xCEC7466B;
  using Provider = std::function<std::vector<std::u16string>(std::uint32_t whichProfiles)>;
  virtual Connection ConnectComponentIdProvider(Provider provider) { return {}; }
};

// The updater's questions before and during an update. 0 for yes.
struct IComponentsUpdatePolicy : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x19A5FD9E;
  virtual qon::result_t ShouldUpdate() { return qon::eNotImplemented; }
  virtual qon::result_t ShouldDownloadComponent(qon::RecordRef component,
                                                IPropertyBag* properties) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t ShouldInstallComponent(qon::RecordRef component, IPropertyBag* properties) {
    return qon::eNotImplemented;
  }
};

struct IProductFaultState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xEE8D2DFC;
  // 1 while databases are corrupted or tasks malfunction, else 0.
  virtual qon::result_t IsProductFaulty() { return qon::eNotImplemented; }
};

}  // namespace bl
