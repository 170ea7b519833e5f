// The older framework has codes of its own for a few results.
#pragma once

#include "qon/result.h"

namespace ts_qon {

// Codes that aren't listed pass unchanged, success (0) among them. 1 has to become 3, because on
// the way back 1 is read as plain success.
constexpr qon::result_t QonResultToTesselError(qon::result_t result) {
  switch (static_cast<std::uint32_t>(result)) {
    case 0x8000004C:
      return qon::Code(0x800000C5);
    case 0x8000006B:
      return qon::Code(0x800000C2);
    case 0x80010105:
      return qon::Code(0x800000D1);
    case 1:
      return 3;
    default:
      return result;
  }
}

// Several codes fall together here, so a round trip needn't give back the code it began with: 1
// and 2 both end as sOk.
constexpr qon::result_t TesselErrorToQonResult(qon::result_t error) {
  switch (static_cast<std::uint32_t>(error)) {
    case 1:
    case 2:
      return qon::sOk;
    case 3:
      return qon::sFalse;
    case 0x800000D1:
      return qon::eAlreadyExists;
    case 0x800000C2:
      return qon::eNotInitialized;
    case 0x800000C5:
    case 0x8000D002:
      return qon::eNotFound;
    default:
      return error;
  }
}

}  // namespace ts_qon
