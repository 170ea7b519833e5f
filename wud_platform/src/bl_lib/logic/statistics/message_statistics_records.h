// How users deal with in-product messages. The fields' names are those of the JSON that is sent.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/record.h"

namespace bl {

struct CommonData {
  static constexpr qon::SerialId serid = 0xBF001B4F;
  std::string ContentId;
  std::uint32_t WodkId = 0;
  std::uint32_t ApplicationId = 0;
  std::string ApplicationVersion;
  std::string Localization;
  std::string RebrandingCode;
  std::vector<std::string> ApplicationState;
  std::string MorvathId;
  std::string MachineId;
  qon::DateValue StatisticsDate;
  std::uint32_t QpxStatus = 0;
  std::uint32_t Version = 0;
  std::string TicketSequenceId;
  QON_FIELDS(CommonData, ContentId, WodkId, ApplicationId, ApplicationVersion, Localization,
             RebrandingCode, ApplicationState, MorvathId, MachineId, StatisticsDate, QpxStatus,
             Version, TicketSequenceId)
};

struct EventBase {
  using Extended = EventBase;
  static constexpr qon::SerialId serid = 0xAB932408;
  explicit EventBase(std::uint32_t eventType = 0) : type(eventType) {}
  CommonData Common;
  std::uint32_t type;

  // As QON_FIELDS does it, but for a field's name that is taken.
  static const qon::TypeRecord& Type();
  static const char* RecordName() { return "EventBase"; }
  static const char* OwnFieldNames() { return "Common, Type"; }
  template <class Visitor>
  void VisitOwnFields(Visitor&& visit) {
    visit(Common, type);
  }
};

struct DownloadEvent : EventBase {
  using Base = EventBase;
  static constexpr qon::SerialId serid = 0x7C4646DA;
  DownloadEvent() : EventBase(1) {}
  QON_FIELDS(DownloadEvent)
};
struct JavaScriptEvent : EventBase {
  using Base = EventBase;
  static constexpr qon::SerialId serid = 0x170331BC;
  JavaScriptEvent() : EventBase(3) {}
  std::string json;  // from the page; not one of the fields
  QON_FIELDS(JavaScriptEvent)
};
struct ButtonLinkInteractEvent : EventBase {
  using Base = EventBase;
  static constexpr qon::SerialId serid = 0xE97CA8FE;
  ButtonLinkInteractEvent() : EventBase(4) {}
  std::string ActionButtonId;
  QON_FIELDS(ButtonLinkInteractEvent, ActionButtonId)
};

// One of these, as JSON, on its way.
struct Statistics {
  static constexpr qon::SerialId serid = 0x55F966B0;
  qon::Blob Data;
  QON_FIELDS(Statistics, Data)
};

}  // namespace bl
