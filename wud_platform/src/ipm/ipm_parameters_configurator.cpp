#include "ipm_parameters_configurator.h"

#include "common/product_environment.h"
#include "qon/variant_trace.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::ipm {
namespace {

constexpr const char* kSource = "ipm_parameters_configurator_impl";

const char* NameOf(IpmParameter key) {
  switch (key) {
    case IpmParameter::kPbvFilesDirectory:
      return "IpmPbvFilesDirectory";
    case IpmParameter::kTestServerResponseFilePath:
      return "IpmTestServerResponseFilePath";
    case IpmParameter::kPreserveTemporaryFilesOnFailure:
      return "IpmPreserveTemporaryFilesOnFailure";
    case IpmParameter::kSkipSslCertificateCheck:
      return "IpmSkipSSLCertificateCheck";
    case IpmParameter::kSkipSignatureCheck:
      return "IpmSkipSignatureCheck";
    case IpmParameter::kTest:
      return "IpmTest";
  }
  return "";
}

}  // namespace

const LogicConstructor kConstructor = Constructs<IpmParametersConfigurator>(0xFB15E7AF);

IpmParametersConfigurator::IpmParametersConfigurator(LogicEnvironment& environment)
    : Logic(environment, "IpmParametersConfigurator"),
      m_environment(CreateProductEnvironment(GetServiceLocator())) {
  qon::CheckResult(m_environment->Initialize(&environment), kSource, 29);
}

result_t IpmParametersConfigurator::GetParameter(IpmParameter key, qon::variant_t& value) {
  {
    std::scoped_lock lock(Lock());
    if (const auto found = m_values.find(key); found != m_values.end()) {
      value = found->second;
      QON_TRACE(Tracer(), 800) << "Get parameter from cache: key = " << NameOf(key)
                               << " value = " << value;
      return qon::sOk;
    }
  }
  if (key != IpmParameter::kPbvFilesDirectory) return qon::eNotFound;
  std::u16string folder;
  const result_t result = m_environment->ExpandString(u"%DataFolder%\\ipm\\control", folder);
  if (!qon::QON_SUCCEEDED(result)) {
    return qon::TraceFailedResult(Tracer(), kSource, 136,
                                  "m_enviroment->ExpandString(key, stringValue)", result);
  }
  value = folder;
  return SetParameter(key, value);
}

result_t IpmParametersConfigurator::SetParameter(IpmParameter key, const qon::variant_t& value) {
  QON_TRACE(Tracer(), 700) << "Set parameter: key = " << NameOf(key) << " value = " << value;
  std::scoped_lock lock(Lock());
  m_values[key] = value;
  return qon::sOk;
}

}  // namespace bl::ipm
