#include "upgrade/version_chain.h"

#include "qon/utf.h"
#include "upgrade/upgrade_exception.h"

namespace bl::upgrade {
namespace {

constexpr const char* kSource = "upgrade\\settings_upgrader";
constexpr const char* kBaseSource = "wud_platform\\include\\upgrade/settings_upgrader_base";

using Settings = std::shared_ptr<IUpgradeContext>;

std::u16string ToText(int number) { return qon::FromUtf8(std::to_string(number)); }

template <int from, int to>
void RunStep(const Settings& source, const Settings& target) {
  UpgraderVerToVerImpl<from, to> step;
  step.Init(source, target);
  const result_t result = step.Upgrade();
  if (result >= 0) return;
  throw UpgradeException(kBaseSource, from == to ? 58 : 47, result,
                         u"Upgrading from " + ToText(from) + u" to " + ToText(to));
}

// The step to the next version lays the settings over those that it began with.
template <int from>
void RunStepToNext(Settings& source) {
  std::shared_ptr<FregContext> defaults;
  const result_t result = LoadDefaults(GetDefaultsName(from + 1), defaults);
  if (result < 0) {
    throw UpgradeException(kBaseSource, 68, result,
                           u"Loading defaults for version " + ToText(from + 1));
  }
  RunStep<from, from + 1>(source, defaults);
  source = defaults;
}

}  // namespace

std::u16string GetDefaultsName(std::uint8_t version) {
  if (version == 14) return u"14.0.1.610";
  if (version == 15) return u"15.0.2.361";
  throw qon::CheckFailedException(kSource, 75);
}

void RunVersionChain(Settings& source, const Settings& target) {
  std::uint8_t version = 0;
  const result_t result = source->GetSettingsVersion(version);
  if (result < 0) throw UpgradeException(kSource, 48, result);
  switch (version) {
    case 13:
      RunStep<13, 13>(source, source);
      RunStepToNext<13>(source);
      [[fallthrough]];
    case 14:
      RunStep<14, 14>(source, source);
      RunStepToNext<14>(source);
      [[fallthrough]];
    case 15:
      RunStep<15, 15>(source, source);
      RunStep<15, 16>(source, target);
      [[fallthrough]];
    case 16:
      RunStep<16, 16>(source, target);
      break;
  }
}

}  // namespace bl::upgrade
