// How statistics leave the machine: the host says which are wanted, takes them, and carries them to
// the cloud network.
#pragma once

#include <string>

#include "qon/record.h"

namespace qon {

// Each kind of statistics has a name, such as "0xb67ffa93".
struct IStatisticsSendPolicy : IObject {
  static constexpr InterfaceId iid = 0xA791CE78;
  // Exactly 0 for yes.
  virtual result_t IsSendNeeded(const std::u16string& name) { return eNotImplemented; }
};

struct IStatisticsTransport : IObject {
  static constexpr InterfaceId iid = 0x2702A491;
  virtual result_t Send(RecordRef record) { return eNotImplemented; }
};
// Not every host has it.
struct INamedStatisticsTransport : IObject {
  static constexpr InterfaceId iid = 0x2BE8AB19;
  virtual result_t Reserved3() { return eNotImplemented; }
  virtual result_t SendNamed(RecordRef record, const std::u16string& name) {
    return eNotImplemented;
  }
};

struct IStatisticsSentSink : IObject {
  static constexpr InterfaceId iid = 0x4C28270D;
  virtual result_t OnStatisticsSent(const std::u16string& name) { return eNotImplemented; }
};

}  // namespace qon
