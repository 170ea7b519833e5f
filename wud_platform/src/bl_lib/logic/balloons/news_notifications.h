// Says whether now is a time for news: not while the product has something serious to say.
#pragma once

#include "wud_platform/bl/interfaces/balloon_silent_mode.h"
#include "wud_platform/bl/interfaces/news_notifications.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NewsNotifications final : public Logic<INewsNotifications> {
 public:
  NewsNotifications(LogicEnvironment& environment, qon::objptr_t<IBalloonSilentMode> silentMode);

  result_t CheckNewsNotification() override;

 private:
  bool IsSelfDefenceEnabled();
  std::string_view FindBlockingItem();  // empty when there is none

  const qon::objptr_t<IBalloonSilentMode> m_silentMode;
};

}  // namespace bl
