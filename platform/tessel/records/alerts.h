// Questions of tasks to the user ("alerts").
#pragma once

#include <cstdint>

#include "platform/tessel/records/requests.h"
#include "qon/record.h"

namespace tessel {

// A question about a detected object. Numbers in comments are the fields' places in the 32-bit
// layout.
struct cAskObjectAction : TesselStruct161600 {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x000F0800;
  std::uint32_t m_nObjectType = 0;        // 60
  std::uint32_t m_nDefaultAction = 0;     // 748
  std::uint32_t m_nAvailableActions = 0;  // 760; one bit an action
  std::uint32_t m_nResultAction = 0;      // 764
  QON_FIELDS(cAskObjectAction, m_nObjectType, m_nDefaultAction, m_nAvailableActions,
             m_nResultAction)
};

// An event of the network guard on its way to the reports.
struct cNetworkGuardEvent {
  static constexpr qon::SerialId serid = 0xEE4B0B00;
  std::uint32_t kind = 0;  // 52; 1 or 2 by the message that brought it
  QON_FIELDS(cNetworkGuardEvent, kind)
};

}  // namespace tessel
