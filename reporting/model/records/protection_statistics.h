// Counts that protection components report in place of single events.
#pragma once

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

struct OnAccessScanStatistics {
  static constexpr qon::SerialId serid = 0xF6B36C63;
  std::uint32_t threats = 0;
  std::uint32_t vulnerabilities = 0;
  std::uint32_t neutralized = 0;
  std::uint32_t scanned = 0;
  QON_FIELDS(OnAccessScanStatistics, threats, vulnerabilities, neutralized, scanned)
};

struct OnDemandScanStatistics {
  static constexpr qon::SerialId serid = 0x6D9C2724;
  std::uint32_t threats = 0;
  std::uint32_t vulnerabilities = 0;
  std::uint32_t cured = 0;
  std::uint32_t deleted = 0;
  std::uint32_t quarantined = 0;
  std::uint32_t scanned = 0;
  QON_FIELDS(OnDemandScanStatistics, threats, vulnerabilities, cured, deleted, quarantined, scanned)
};

struct ApplicationControlStatistics {
  static constexpr qon::SerialId serid = 0xC700504B;
  std::uint32_t threats = 0;
  std::uint32_t neutralized = 0;
  std::uint32_t scanned = 0;
  QON_FIELDS(ApplicationControlStatistics, threats, neutralized, scanned)
};

struct SystemWatcherStatistics {
  static constexpr qon::SerialId serid = 0x8B92904D;
  std::uint32_t threats = 0;
  std::uint32_t neutralized = 0;
  std::uint32_t scanned = 0;
  QON_FIELDS(SystemWatcherStatistics, threats, neutralized, scanned)
};

struct MalwareUrlStatistics {
  static constexpr qon::SerialId serid = 0xF02F62A8;
  std::uint32_t allowed = 0;
  std::uint32_t blocked = 0;
  std::uint32_t scanned = 0;
  QON_FIELDS(MalwareUrlStatistics, allowed, blocked, scanned)
};

struct PhishingUrlStatistics {
  static constexpr qon::SerialId serid = 0x685BFD95;
  std::uint32_t allowed = 0;
  std::uint32_t blocked = 0;
  std::uint32_t scanned = 0;
  QON_FIELDS(PhishingUrlStatistics, allowed, blocked, scanned)
};

struct AntispamStatistics {
  static constexpr qon::SerialId serid = 0x2788B26B;
  std::uint32_t spam = 0;
  std::uint32_t checked = 0;
  QON_FIELDS(AntispamStatistics, spam, checked)
};

struct BannerStatistics {
  static constexpr qon::SerialId serid = 0xD2BF29FC;
  std::uint32_t blocked = 0;
  std::uint32_t checked = 0;
  QON_FIELDS(BannerStatistics, blocked, checked)
};

struct NetworkAttackStatistics {
  static constexpr qon::SerialId serid = 0xD59208FB;
  std::uint32_t blocked = 0;
  QON_FIELDS(NetworkAttackStatistics, blocked)
};

struct ApplicationBlockingStatistics {
  static constexpr qon::SerialId serid = 0xBF748155;
  std::uint32_t blocked = 0;
  QON_FIELDS(ApplicationBlockingStatistics, blocked)
};

}  // namespace bl::reporting
