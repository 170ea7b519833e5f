// What each step from one version of the settings to the next does.
#include "qon/exception.h"
#include "upgrade/password_reencryption.h"
#include "upgrade/version_chain.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

constexpr const char* kFrame = "wud_platform\\include\\upgrade/version_to_version_base";
constexpr const char16_t* kProductVersion = u"16.0.1.596";

// Runs the rules of one step. The first that fails ends the step.
class Rules {
 public:
  Rules(SettingsOperations& settings, const char* source) : settings(settings), m_source(source) {}

  void Check(std::uint32_t line, result_t result) const {
    qon::CheckResult(result, m_source, line);
  }

  SettingsOperations& settings;

 private:
  const char* m_source;
};

struct VersionStep {
  int from;
  int to;
  const char* source;
  std::uint32_t copyRules;
  const char16_t* version;  // what the settings have afterwards
  void (*convert)(const Rules& rules);
};

void ResetUpdaterValues(const Rules& rules) {
  rules.Check(60, rules.settings.Destination().SelectPath(u"Updater/settings"));
  rules.Check(61, rules.settings.SetDword(u"UseRetr2", 0));
  rules.Check(62, rules.settings.SetString(u"RetrPath", {}));
}

// Whoever had switched the self-defence off could stop the service. A damaged switch is on.
void AllowServiceStop(const Rules& rules) {
  IUpgradeContext& target = rules.settings.Destination();
  std::uint32_t isProtected = 0;
  rules.Check(60, target.SelectPath(u"Product/settings"));
  const result_t read = SettingsOperations::GetDword(target, u"EnableSelfProtection", isProtected);
  rules.Check(62, rules.settings.SetDword(u"AllowServiceStop", read >= 0 && isProtected == 0));
}

void Convert13To14(const Rules& rules) {
  AllowServiceStop(rules);
  IUpgradeContext& target = rules.settings.Destination();
  rules.Check(70, target.SelectPath(u"Product/settings/ProxySettings"));
  // One without a single byte can't be read, and is an empty one.
  std::u16string password;
  const result_t read = SettingsOperations::GetString(target, u"ProxyPassword", password);
  if (read < 0 || !ReencryptOldPassword(password)) password.clear();
  rules.Check(73, rules.settings.SetString(u"ProxyPassword", password));
}

// A password that is lost does not stop the upgrade.
void Convert15(const Rules& rules) {
  rules.Check(60, rules.settings.Destination().SelectPath(u"Product/settings/ProxySettings"));
  ReencryptPasswordSetting(rules.settings, u"ProxyPassword", "yqm;onky0;eke1;ajc3;euh2;ANC");
}

constexpr VersionStep kSteps[] = {
    {13, 13, "upgrade\\13_to_13", 13, u"13.0.1.4190", ResetUpdaterValues},
    {13, 14, "upgrade\\13_to_14", 14, u"14.0.0.0", Convert13To14},
    {14, 14, "upgrade\\14_to_14", 14, kProductVersion, nullptr},
    {14, 15, "upgrade\\14_to_15", 15, u"15.0.0.0", nullptr},
    {15, 15, "upgrade\\15_to_15", 15, kProductVersion, Convert15},
    {15, 16, "upgrade\\15_to_16", 16, u"16.0.0.0", nullptr},
    {16, 16, "upgrade\\16_to_16", 16, kProductVersion, nullptr},
};

constexpr const VersionStep& FindStep(int from, int to) {
  for (const VersionStep& step : kSteps) {
    if (step.from == from && step.to == to) return step;
  }
  throw "there is no such step";
}

void StampSettingsVersion(const Rules& rules, std::u16string_view root, std::u16string_view text) {
  rules.Check(40, rules.settings.Destination().SelectPath(root));
  rules.Check(41, rules.settings.Destination().OpenRelative(u"settings"));
  rules.Check(42, rules.settings.SetString(u"SettingsVersion", text));
}

void RunRules(SettingsOperations& settings, const VersionStep& step) {
  const Rules rules(settings, step.source);
  IUpgradeContext& source = settings.Source();
  std::u16string version;
  rules.Check(20, source.SelectPath(u"Product"));
  rules.Check(21, source.OpenRelative(u"settings"));
  rules.Check(22, SettingsOperations::GetString(source, u"SettingsVersion", version));
  TraceFormatted(
      nullptr, 0,
      "UPGR\tbl::upgrade::UpgraderVerToVerImpl<%i,%i>::Upgrade: upgrading from %S to %S.",
      step.from, step.to, version.c_str(), step.version);

  rules.Check(30, source.SelectPath(u"Product"));
  std::vector<CopyRule> copyRules;
  GetCopyRules(copyRules, step.copyRules);
  rules.Check(33, settings.ApplyRules(copyRules));
  rules.Check(40, settings.SelectPathOnBoth(u"Product/profiles"));
  rules.Check(41, settings.MoveProfiles());
  rules.Check(50, settings.SelectPathOnBoth(u"Product"));
  rules.Check(51, settings.ReplaceTarget());
  if (step.convert) step.convert(rules);
  StampSettingsVersion(Rules(settings, kFrame), u"Product", step.version);
}

}  // namespace

template <int from, int to>
result_t UpgraderVerToVerImpl<from, to>::Upgrade() {
  static constexpr const VersionStep& step = FindStep(from, to);
  try {
    RunRules(*GetOperations(), step);
    return qon::sOk;
  } catch (const qon::CheckResultFailedException& failure) {
    TraceFormatted(nullptr, 300, "UPGR\tRule failed, err: %terr, file: %s, line: %i",
                   failure.Result(), failure.Source(), failure.Line());
    return failure.Result();
  }
}

template class UpgraderVerToVerImpl<13, 13>;
template class UpgraderVerToVerImpl<13, 14>;
template class UpgraderVerToVerImpl<14, 14>;
template class UpgraderVerToVerImpl<14, 15>;
template class UpgraderVerToVerImpl<15, 15>;
template class UpgraderVerToVerImpl<15, 16>;
template class UpgraderVerToVerImpl<16, 16>;

}  // namespace bl::upgrade
