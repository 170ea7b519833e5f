// Finds the agreements of a new version that the user does not know yet. What counts is the text of
// an agreement, whatever its name, its place and its language.
#pragma once

#include <array>
#include <set>
#include <string>
#include <vector>

#include "platform/qon/tracer.h"
#include "wud_platform/bl/interfaces/agreements.h"

namespace bl::product_update {

class AgreementComparer {
 public:
  // Unless all are compared, agreements in languages that the user never had are left out.
  AgreementComparer(qon::objptr_t<qon::ITracer> tracer, bool compareAllLocales)
      : m_tracer(std::move(tracer)), m_compareAllLocales(compareAllLocales) {}

  // These throw for an agreement that cannot be read.
  void AddKnownAgreements(const std::vector<AgreementInfo>& agreements);
  std::vector<AgreementInfo> GetChangedAgreements(
      const std::vector<AgreementInfo>& agreements) const;

 private:
  using Digest = std::array<std::uint8_t, 16>;

  Digest ComputeFileMd5(const std::u16string& path) const;

  const qon::objptr_t<qon::ITracer> m_tracer;
  const bool m_compareAllLocales;
  std::set<Digest> m_digests;
  std::set<std::u16string> m_locales;  // in lower case
};

}  // namespace bl::product_update
