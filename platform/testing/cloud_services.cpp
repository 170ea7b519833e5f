/*
 * Notes in the shared log that a successful update was published; the state of the keys is an
 * atomic that a test sets directly.
 */
#include "platform/testing/cloud_services.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<CloudServices, product::INyqKeysState, product::IWebConsoleEvents> kService;
}  // namespace

CloudServices::CloudServices(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
CloudServices::~CloudServices() = default;

qon::result_t CloudServices::PublishUpdateSucceeded() {
  m_calls->Add("PublishUpdateSucceeded");
  return qon::sOk;
}

}  // namespace fake
