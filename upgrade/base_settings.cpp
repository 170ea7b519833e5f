#include "upgrade/base_settings.h"

namespace bl::upgrade {

void CopyBaseSettingsFields(tessel::cBLBaseSettings& target, const tessel::cBLBaseSettings& running,
                            CopyMode mode, bool isGuiController) {
  if (mode == CopyMode::kAll) {
    target.EnablePswrdProtect = running.EnablePswrdProtect;
    target.AskWhenExitApp = running.AskWhenExitApp;
    target.AskWhenSaveSetting = running.AskWhenSaveSetting;
    target.AskOnUninstall = running.AskOnUninstall;
    target.value164 = running.value164;
  }
  if (mode != CopyMode::kUpgrade || !running.text492.empty()) target.text492 = running.text492;
  if (mode != CopyMode::kUpgrade) {
    target.text736 = running.text736;
    target.text748 = running.text748;
  }
  if (mode != CopyMode::kReset) target.m_PrtctPassword = running.m_PrtctPassword;
  // First steps that are due stay due, and those that are done stay done.
  target.InitMode = running.InitMode;
  target.value692 = running.value692;
  target.text696 = running.text696;
  if (isGuiController) target.EnableSelfProtection = running.EnableSelfProtection;
  if (target.m_PrtctPassword.empty()) target.EnablePswrdProtect = 0;
}

}  // namespace bl::upgrade
