/*
 * Turns a record's id into the name by which the host's policy judges it, and hands the record to
 * whichever transport the host offers. Interfaces are looked up in the locator on each call, so
 * nothing is held in between. Only after the transport reports success does the counter hear the
 * name.
 */
#include "common/statistics_sending.h"

#include "platform/qon/statistics_transport.h"
#include "qon/exception.h"
#include "qon/number_text.h"

namespace bl {

std::u16string GetStatisticsName(qon::SerialId id) {
  std::u16string name;
  qon::AppendNumber(name, id, {.base = 16, .showBase = true});
  return name;
}

bool IsStatisticsSendNeeded(qon::IServiceLocator* locator, const std::u16string& name) {
  const auto policy = qon::TryGetInterface<qon::IStatisticsSendPolicy>(locator);
  // Compared with sOk itself: another result means no, and so does a missing policy.
  return policy && policy->IsSendNeeded(name) == qon::sOk;
}

// The host counts what was sent: without its counter nothing is.
bool SendStatistics(qon::IServiceLocator* locator, qon::RecordRef record,
                    const std::u16string& name) {
  const auto transport = qon::TryGetInterface<qon::IStatisticsTransport>(locator);
  if (!record || !transport) return false;
  const auto namedTransport = qon::TryGetInterface<qon::INamedStatisticsTransport>(locator);
  const auto sentSink = qon::TryGetInterface<qon::IStatisticsSentSink>(locator);
  // Checked before the transport is used, since a record can't be called back once it is sent.
  if (!sentSink) return false;
  // The user may have left while the record was made.
  if (!IsStatisticsSendNeeded(locator, name)) return false;

  const qon::result_t result =
      namedTransport ? namedTransport->SendNamed(record, name) : transport->Send(record);
  if (!qon::QON_SUCCEEDED(result)) return false;
  sentSink->OnStatisticsSent(name);
  return true;
}

}  // namespace bl
