/*
 * Takes what the module announces about autostart, stopping and catalogs, and puts it into the
 * host's call log under the method's name. Every call reports success.
 */
#include "platform/qon/service_hooks.h"
#include "platform/testing/host_service.h"

namespace fake {
namespace {

// The services that the module only tells something.
class HostListener final
    : public qon::Object<qon::IServiceControl, qon::IStopObserver, qon::ICatalogRegistrar> {
 public:
  // HostService passes the host's log because this constructor takes one.
  explicit HostListener(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}

  qon::result_t SetAutostart(bool on) override { return Log("SetAutostart", on); }
  qon::result_t AllowStop(bool allow) override { return Log("AllowStop", allow); }
  qon::result_t OnStopBegins() override { return Log("OnStopBegins"); }
  qon::result_t OnComponentsReleased() override { return Log("OnComponentsReleased"); }
  qon::result_t RegisterCatalogs(const std::u16string& location) override {
    return Log("RegisterCatalogs", location);
  }
  qon::result_t UnregisterCatalogs() override { return Log("UnregisterCatalogs"); }

 private:
  // Takes any number of arguments: OnStopBegins logs its name alone, AllowStop(false) its name and
  // false.
  template <class... Arguments>
  qon::result_t Log(const char* call, const Arguments&... arguments) {
    m_calls->Add(call, arguments...);
    return qon::sOk;
  }

  const std::shared_ptr<CallLog> m_calls;
};

const HostService<HostListener, qon::IServiceControl, qon::IStopObserver, qon::ICatalogRegistrar>
    kService;

}  // namespace
}  // namespace fake
