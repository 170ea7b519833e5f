// Which installation of which product asks the update servers.
#pragma once

#include <array>

#include "qon/object.h"
#include "qon/record.h"

namespace bl {

struct ClientIdentity {
  static constexpr qon::SerialId serid = 0x236C2371;
  std::uint32_t applicationId = 0;
  std::uint8_t sequenceNumber = 0;  // of the request
  std::array<std::uint8_t, 16> installationId{};
  std::array<std::uint32_t, 4> buildNumber{};
  QON_FIELDS(ClientIdentity, applicationId, sequenceNumber, installationId, buildNumber)
};

struct IClientIdentityProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x9C1CC97E;
  // A new ClientIdentity each time.
  virtual qon::result_t GetIdentity(qon::anyptr_t& identity) { return qon::eNotImplemented; }
};

}  // namespace bl
