// The failures that the settings upgrade finds itself: their code is the upgrade's result.
#pragma once

#include "qon/exception.h"

namespace bl::upgrade {

class UpgradeException : public qon::ExceptionBase<UpgradeException, qon::Exception> {
 public:
  static constexpr const char* kName = "UpgradeException";
  UpgradeException(const char* source, std::uint32_t line, qon::result_t result,
                   std::u16string description = {})
      : ExceptionBase(source, line, std::move(description)), m_result(result) {}
  qon::result_t Result() const { return m_result; }

 private:
  qon::result_t m_result;
};

}  // namespace bl::upgrade
