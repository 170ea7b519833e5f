/*
 * Makes a test core that logs what it hears of changes. Messages arrive through subscriptions at
 * the root, changes of state through the hub's signal, and reports through a component that the
 * factory gets if the test wants one. All three end in the same log, so its order shows which came
 * first. The subscriptions are made after the base constructor, which sets up the environment they
 * go through.
 */
#include "listening_core.h"

#include "platform/tessel/messages.h"
#include "wud_platform/bl/interfaces/notification_reporter.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {
namespace {

std::string Join(const ProductStateItems& items) {
  std::string text;
  // The comma depends on the text so far: no items give "", two give "BasesOld,TasksDisabled".
  for (std::string_view item : items) text.append(text.empty() ? "" : ",").append(item);
  return text;
}

class Reporter final : public qon::Object<INotificationReporter> {
 public:
  explicit Reporter(ListeningCore& core) : m_core(core) {}
  qon::result_t ReportNotification(const std::string& item) override {
    m_core.Note("report " + item);
    return qon::sOk;
  }

 private:
  ListeningCore& m_core;
};

}  // namespace

ListeningCore::ListeningCore(bool withReporter)
    : TestCore([this, withReporter](LogicFactory& factory) {
        RegisterThreadPool(factory);
        if (!withReporter) return;
        // The reporter writes to the log, a member that is constructed after the base, so nothing
        // may be reported before then.
        factory.RegisterLogic(
            0x80F2ED81, {INotificationReporter::iid}, {},
            [this](LogicFactory&) {
              return LogicFactory::Instance(qon::MakeObject<Reporter>(*this).Get());
            },
            false);
      }) {
  Hear(tessel::kProductClass, "PRODUCT_STATE_CHANGED");
  Hear(tessel::kSettingsChangedClass, "SETTINGS_CHANGED");
  Hear(tessel::kStateNotificationClass, "notifications");
  Signals().OnProductStateChanged.Connect([this](const ProductStateChange& change) {
    Note(Join(change.previous) + " -> " + Join(change.current));
  });
}

void ListeningCore::Hear(std::uint32_t messageClass, const char* name) {
  // The handler keeps the bare pointer to the name, so callers pass literals.
  Environment().Dispatcher().Subscribe(
      tessel::ReceiverKind::kOrdinary, MessageTarget::kRoot, messageClass,
      [this, name](const tessel::Message&) {
        Note(name);
        return 0;
      },
      std::nullopt);
}

}  // namespace bl
