#include "fake_balloon_queue.h"

#include "qon/number_text.h"
#include "qon/record.h"

namespace bl {
namespace {

std::string NameOf(enNotification id) {
  const std::string_view name = ToString(id);
  return name.empty() ? qon::ToUtf8(qon::HexText16(id)) : std::string(name);
}

BalloonData MakeBalloon(enNotification id, const qon::anyptr_t& payload,
                        const BalloonOptions& options) {
  BalloonData balloon{options};
  balloon.guiId = kAnyUserInterface;
  balloon.notificationId = id;
  balloon.notificationNumber = static_cast<std::int16_t>(id);
  balloon.category = id >> 16;
  balloon.payload = qon::RecordRef(payload).Copy();
  return balloon;
}

}  // namespace

FakeBalloonQueue::FakeBalloonQueue(std::shared_ptr<fake::CallLog> calls)
    : m_calls(std::move(calls)) {}
FakeBalloonQueue::~FakeBalloonQueue() = default;

std::vector<BalloonData> FakeBalloonQueue::Take() {
  std::scoped_lock lock(m_lock);
  return std::exchange(m_balloons, {});
}

// The real queue shows nothing without a payload either, and senders don't notice.
void FakeBalloonQueue::ShowBalloon(enNotification id, const qon::anyptr_t& payload,
                                   const BalloonOptions& options) {
  if (!payload) return;
  m_calls->Add("ShowBalloon", NameOf(id));
  std::scoped_lock lock(m_lock);
  m_balloons.push_back(MakeBalloon(id, payload, options));
}

qon::result_t FakeBalloonQueue::RemoveBalloonsByToastTag(const std::string& tag) {
  m_calls->Add("RemoveBalloonsByToastTag", tag);
  return qon::sOk;
}

Connection FakeBalloonQueue::ConnectDecider(Decider decider) {
  return deciders.Connect(std::move(decider));
}
Connection FakeBalloonQueue::ConnectMerger(Merger merger) {
  return mergers.Connect(std::move(merger));
}
Connection FakeBalloonQueue::ConnectShownHandler(std::function<void(const BalloonData&)> handler) {
  return shownHandlers.Connect(std::move(handler));
}

}  // namespace bl
