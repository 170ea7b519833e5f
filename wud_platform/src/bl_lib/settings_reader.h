// Parameters that the maker changes on all machines by an update: a packed file beside the
// databases.
#pragma once

#include <string>

#include "platform/qon/service_locator.h"
#include "platform/qon/stream.h"
#include "qon/record.h"

namespace bl {

// On which machines the memory of the product is checked, and how thoroughly.
struct AppVerifierParams {
  static constexpr qon::SerialId serid = 0x0022B400;
  std::uint32_t UntilPeriod = 0;  // seconds since 1970
  std::uint32_t PageHeapRandomProbability = 0;
  std::uint32_t ProbabilityPercent = 0;  // of the machines
  QON_FIELDS(AppVerifierParams, UntilPeriod, PageHeapRandomProbability, ProbabilityPercent)
};

class SettingsReader {
 public:
  // Throws when there is no such file in the folder.
  SettingsReader(qon::IServiceLocator* locator, std::u16string folder);

  // "Not found" when the file does not speak of them. Throws for a file that cannot be understood.
  qon::result_t ParseConfig(AppVerifierParams& params);

 private:
  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const qon::objptr_t<qon::IStream> m_stream;
};

}  // namespace bl
