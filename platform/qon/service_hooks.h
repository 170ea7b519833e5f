// The host's services as the module's life cycle uses them.
#pragma once

#include <span>
#include <string>

#include "qon/object.h"
#include "qon/variant.h"

namespace qon {

// Told by the host when a service of its own is configured.
struct IServiceSettingsSink : IObject {
  static constexpr InterfaceId iid = 0xADC9EC65;
  virtual result_t OnServiceHook4(const std::string& service, const anyptr_t& settings) {
    return eNotImplemented;
  }
  // The settings may be changed before the service gets them.
  virtual result_t OnConfigureService(const std::string& service, anyptr_t& settings) {
    return eNotImplemented;
  }
  virtual result_t OnServiceHook5(const std::string& service, const anyptr_t& settings) {
    return eNotImplemented;
  }
  virtual result_t OnServiceRemoved(const std::string& service) { return eNotImplemented; }
};
struct IServiceSettingsHook : IObject {
  static constexpr InterfaceId iid = 0x2ED24D40;
  virtual result_t Reserved3() { return eNotImplemented; }
  virtual result_t Register(IServiceSettingsSink* sink) { return eNotImplemented; }
  virtual result_t Unregister(IServiceSettingsSink* sink) { return eNotImplemented; }
};

// Told when the stored settings of a service have changed.
struct ISettingsEventsSink : IEvents {
  static constexpr InterfaceId iid = 0x838A16D3;
  virtual result_t OnSettingsChanged(const std::string& service, const anyptr_t& settings) {
    return eNotImplemented;
  }
  virtual result_t OnSettingsRemoved(const std::string& service) { return eNotImplemented; }
};
struct ISettingsEvents : IObject {
  static constexpr InterfaceId iid = 0x7869F3FD;
  // To the changes of one service, or of all.
  virtual result_t Subscribe(const std::string& service, ISettingsEventsSink* sink) {
    return eNotImplemented;
  }
  result_t Subscribe(ISettingsEventsSink* sink) { return Subscribe("", sink); }
  virtual result_t Unsubscribe(ISettingsEventsSink* sink) { return eNotImplemented; }
};

// Keeps small items that nobody else may change. It also answers ISecureStorageSession and
// IStoppable.
struct ISecureStorage : IObject {
  static constexpr InterfaceId iid = 0xC4A51CDE;
  // The buffer has the size of the item.
  virtual result_t ReadItem(std::uint32_t id, std::span<std::uint8_t> buffer) {
    return eNotImplemented;
  }
  virtual result_t WriteItem(std::uint32_t id, std::span<const std::uint8_t> data) {
    return eNotImplemented;
  }
};
struct ISecureStorageSession : IObject {
  static constexpr InterfaceId iid = 0x6CE9DFED;
  virtual result_t Reserved3() { return eNotImplemented; }
  virtual result_t OnProductStop() { return eNotImplemented; }
};

// How the operating system runs the product's service.
struct IServiceControl : IObject {
  static constexpr InterfaceId iid = 0x25AD8470;
  virtual result_t SetAutostart(bool on) { return eNotImplemented; }
  // Whether users may stop it.
  virtual result_t AllowStop(bool allow) { return eNotImplemented; }
  virtual result_t OnStopBegins() { return eNotImplemented; }
};
// Told when the module's components are gone.
struct IStopObserver : IObject {
  static constexpr InterfaceId iid = 0x1AB5768A;
  virtual result_t OnComponentsReleased() { return eNotImplemented; }
};
// Must run for as long as components have schedules.
struct ISchedulingSupport : IObject {
  static constexpr InterfaceId iid = 0x1DAA4E9A;
  virtual result_t Start() { return eNotImplemented; }
  virtual result_t Stop() { return eNotImplemented; }
};
struct ICatalogRegistrar : IObject {
  static constexpr InterfaceId iid = 0x0C85BE30;
  virtual result_t Reserved3() { return eNotImplemented; }
  virtual result_t Reserved4() { return eNotImplemented; }
  virtual result_t UnregisterCatalogs() { return eNotImplemented; }
  virtual result_t RegisterCatalogs(const std::u16string& location) { return eNotImplemented; }
};
// Switches of the host, by number, each with a value. 1 asks whether a hung stop is to be reported.
struct IDiagnosticsSwitches : IObject {
  static constexpr InterfaceId iid = 0x27419457;
  virtual result_t Report(std::uint32_t feature, std::uint32_t value) { return eNotImplemented; }
  virtual result_t Withdraw(std::uint32_t feature) { return eNotImplemented; }
  virtual result_t Query(std::uint32_t feature, std::uint32_t& value, bool& enabled) {
    return eNotImplemented;
  }
  result_t IsEnabled(std::uint32_t feature, bool& enabled) {
    std::uint32_t value = 0;
    return Query(feature, value, enabled);
  }
};

// Carries the product over from an older one; only there while that happens.
struct IMigrationService : IObject {
  static constexpr InterfaceId iid = 0x46D8F469;
  virtual result_t Complete() { return eNotImplemented; }
  virtual result_t Reserved4() { return eNotImplemented; }
  virtual result_t Reserved5() { return eNotImplemented; }
  virtual result_t Reserved6() { return eNotImplemented; }
  virtual result_t Reserved7() { return eNotImplemented; }
  virtual result_t Reserved8() { return eNotImplemented; }
  virtual result_t Reserved9() { return eNotImplemented; }
  virtual result_t IsMigrated() { return eNotImplemented; }  // 0 for yes
  virtual result_t OnMigrated() { return eNotImplemented; }
  // 0 as long as the service has not been restarted since.
  virtual result_t IsServiceRestartedAfterMigration() { return eNotImplemented; }
};

}  // namespace qon
