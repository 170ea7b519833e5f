// What tasks and the business logic ask of the host and of the product's user interface. Numbers in
// comments are the fields' places in the 32-bit layout.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/profile.h"
#include "qon/record.h"

namespace tessel {

// Who asks: the header of all requests and of all records about threats.
struct TesselStruct161600 {
  using Extended = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x00161600;
  static constexpr std::uint32_t declaredSize = 56;
  std::int64_t m_nPid = -1;  // 8; the process that it is about
  std::uint32_t value16 = 0xFFFFFFFF;
  std::uint32_t m_nTaskId = kNoTask;  // 20
  std::uint32_t value24 = 0xFFFFFFFF;
  std::u16string m_sTaskType;  // 28
  std::u16string m_sTaskName;  // 40
  std::uint32_t value52 = 0;
  QON_FIELDS(TesselStruct161600, m_nPid, value16, m_nTaskId, value24, m_sTaskType, m_sTaskName,
             value52)
};

// Asks whether the user interface may do something for a profile.
struct cGuiQuestion : TesselStruct161600 {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x00130100;
  static constexpr std::uint32_t declaredSize = 72;
  std::uint32_t action = 8;  // 56
  std::uint32_t answer = 0;
  std::uint32_t value64 = 0;
  std::uint32_t value68 = 0;
  cGuiQuestion() { m_sTaskName = u"Product"; }
  QON_FIELDS(cGuiQuestion, action, answer, value64, value68)
};

// Makes the user interface do something.
struct cGuiAction : TesselStruct161600 {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x00130200;
  static constexpr std::uint32_t declaredSize = 88;
  std::u16string source;
  std::uint32_t value = 0xFFFFFFFF;
  std::u16string text;
  QON_FIELDS(cGuiAction, source, value, text)
};

// A command to the user interface. An answer comes back in it.
struct cGuiNavigation {
  static constexpr qon::SerialId serid = 0x00133C00;
  static constexpr std::uint32_t declaredSize = 48;
  std::u16string text;
  std::uint32_t window = 0;  // to be opened; after any other command not 0 if it was answered
  std::uint32_t param1 = 0;
  std::uint32_t param2 = 0;
  std::int64_t target = -1;  // the key of the user interface's process
  std::vector<qon::anyptr_t> parameters;
  QON_FIELDS(cGuiNavigation, text, window, param1, param2, target, parameters)
};
struct cGuiText {
  static constexpr qon::SerialId serid = 0x009A1C00;
  static constexpr std::uint32_t declaredSize = 20;
  std::u16string text;
  QON_FIELDS(cGuiText, text)
};

// A number that stands for a name which only the host can tell.
struct cNameRequest {
  static constexpr qon::SerialId serid = 0x0FAC0300;
  std::uint32_t id = 0;  // 8
  std::u16string name;   // 12
  QON_FIELDS(cNameRequest, id, name)
};

// An answer that consists of texts.
struct cTextList {
  static constexpr qon::SerialId serid = 0x009A1300;
  std::vector<std::u16string> texts;
  QON_FIELDS(cTextList, texts)
};

// Asks which of the programs that must not be disturbed are running.
struct cSleepingModeEntry {
  static constexpr qon::SerialId serid = 0x00162301;
  std::uint32_t check = 0;      // 8
  std::u16string imagePattern;  // 12
  std::uint32_t running = 0;    // 24; how it was found last
  QON_FIELDS(cSleepingModeEntry, check, imagePattern, running)
};
struct cSleepingModeRequest {
  static constexpr qon::SerialId serid = 0x00162300;
  std::vector<cSleepingModeEntry> entries;  // 56
  QON_FIELDS(cSleepingModeRequest, entries)
};

// Asks for a restart of the operating system.
struct cOsRestartRequest {
  static constexpr qon::SerialId serid = 0xBF7E0700;
  std::uint32_t value8 = 1;
  std::uint32_t value12 = 4;
  QON_FIELDS(cOsRestartRequest, value8, value12)
};

// Asks whether the product may restart its service.
struct cServiceRestartQuestion : TesselStruct161600 {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x00134200;
  static constexpr std::uint32_t declaredSize = 64;
  std::uint32_t answer = 0;  // 56; not 0 for yes
  std::uint32_t value60 = 0;
  QON_FIELDS(cServiceRestartQuestion, answer, value60)
};

// The machine's power, as the host tells of it.
enum class PowerEvent : std::uint32_t {
  kSuspend = 1,
  kResume = 2,
  kStandbyBegins = 3,  // connected standby
  kStandbyEnds = 4,
};
struct cPowerEvent {
  static constexpr qon::SerialId serid = 0x009A1D00;
  PowerEvent code{};  // 8
  QON_FIELDS(cPowerEvent, code)
};

// About one process; the message says what to do with it.
struct cFSSyncRequest {
  static constexpr qon::SerialId serid = 0x009A0500;
  std::uint32_t processId = 0;
  QON_FIELDS(cFSSyncRequest, processId)
};

// A user's session as the host tells of it: logon (5) and logoff (6).
struct cBLUserSessionMessage {
  static constexpr qon::SerialId serid = 0x009A0F00;
  std::uint32_t code = 0;
  std::uint32_t sessionId = 0;
  QON_FIELDS(cBLUserSessionMessage, code, sessionId)
};

}  // namespace tessel
