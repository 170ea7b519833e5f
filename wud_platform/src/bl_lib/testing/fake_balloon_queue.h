// The balloon queue as the components see it. A test reads the balloons that they show, and asks
// their handlers what the real queue would ask them:
//
//   const auto balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
//   ...
//   EXPECT_THAT(core.calls->Take(), ElementsAre("ShowBalloon eNtfBasesReduced"));
//   EXPECT_TRUE(balloons->deciders(balloons->Take().at(0), std::nullopt));  // suppressed
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "platform/testing/call_log.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"

namespace bl {

class FakeBalloonQueue final : public qon::Object<IBalloonQueue> {
 public:
  explicit FakeBalloonQueue(std::shared_ptr<fake::CallLog> calls);
  ~FakeBalloonQueue() override;

  // The balloons since the last time.
  std::vector<BalloonData> Take();

  Signal<bool(const BalloonData&, const std::optional<BalloonUiState>&), AnyTrue> deciders;
  Signal<bool(BalloonData& newer, const BalloonData& older), AnyTrue> mergers;
  Signal<void(const BalloonData&)> shownHandlers;

  void ShowBalloon(enNotification id, const qon::anyptr_t& payload,
                   const BalloonOptions& options = {}) override;
  qon::result_t RemoveBalloonsByToastTag(const std::string& tag) override;
  Connection ConnectDecider(Decider decider) override;
  Connection ConnectMerger(Merger merger) override;
  Connection ConnectShownHandler(std::function<void(const BalloonData&)> handler) override;

 private:
  const std::shared_ptr<fake::CallLog> m_calls;
  std::mutex m_lock;
  std::vector<BalloonData> m_balloons;
};

}  // namespace bl
