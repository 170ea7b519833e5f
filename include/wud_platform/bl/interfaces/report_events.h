// Reports on their way to the reports writer: components of the product that send no task messages
// hand their events over here, and others listen to all that is reported.
#pragma once

#include <string>

#include "qon/record.h"
#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/interfaces/reports_writer.h"

namespace bl::reporting {

enum class UpdaterReportKind : std::uint32_t {
  kFinished = 0x4EACFFB5,
  kResult = 0x53F2C66C,
  kProgress = 0x2ACF1FF4,
  kInstalledBasesDate = 0x5915EB7F,  // in the text; not stored
  kServerBasesDate = 0xD3E715A6,     // in the text; not stored
};

struct UpdaterReportEvent {
  static constexpr qon::SerialId serid = 0xBC0DAA61;
  UpdaterReportKind kind{};
  std::uint32_t code = 0;
  std::u16string text;
  std::u16string secondText;
  std::u16string value;
  std::uint32_t size = 0;
  QON_FIELDS(UpdaterReportEvent, kind, code, text, secondText, value, size)
};

struct SecurePaymentReportEvent {
  static constexpr qon::SerialId serid = 0x5A64AC02;
  std::uint32_t kind = 0;
  std::uint32_t browserType = 0;
  std::u16string url;
  std::uint32_t verdict = 0;
  std::uint32_t blocked = 0;
  QON_FIELDS(SecurePaymentReportEvent, kind, browserType, url, verdict, blocked)
};

struct IReportEventPublisher : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2EF12F6E;
  // One of the two above, or an event as the reports writer takes it.
  virtual qon::result_t PublishReportEvent(const ReportTaskInfo& task, qon::RecordRef event) {
    return qon::eNotImplemented;
  }
};

struct IReportEventsSink : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x9F265698;
  // All but clean, archive, packed and skipped objects.
  virtual qon::result_t OnReportEvent(const ReportTaskInfo& task, qon::RecordRef event) {
    return qon::eNotImplemented;
  }
};
struct IReportEventsSubscription : IEventsSubscription<IReportEventsSink> {
  static constexpr qon::InterfaceId iid = 0x1640A2D6;
};

}  // namespace bl::reporting
