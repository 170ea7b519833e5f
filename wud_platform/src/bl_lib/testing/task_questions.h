// Lets the components of a test's core decide on the starts of its tasks, as they do in the whole
// product.
//
//   TestCore core;
//   TaskQuestions questions(core);
//   core.tasks.StartTask("Updater");  // asks SignalHub::OnTaskStart
#pragma once

#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/profile.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {

class TaskQuestions final : tessel::Object, tessel::ILegacyBlService {
 public:
  explicit TaskQuestions(TestCore& core) : m_core(core) { core.tasks.SetCore(this); }
  ~TaskQuestions() { m_core.tasks.SetCore(nullptr); }

 private:
  tessel::ILegacyBlService* GetBlService() override { return this; }
  qon::result_t AskAction(const tessel::cProfileBase* profile, std::uint32_t reason,
                          qon::RecordRef info, std::uint64_t*, std::uint32_t*) override {
    if (!profile) return tessel::kNotHandled;
    if (reason == tessel::kPreprocessStartTask) {
      const qon::result_t result = m_core.Signals().OnTaskStart(*profile, info);
      m_core.Signals().OnTaskPreprocessed(*profile, info, result);
      return result;
    }
    if (reason != tessel::kPreprocessScheduledEvent) return tessel::kNotHandled;
    const bool isAllowed = m_core.Signals().OnScheduledTaskStart(*profile, info);
    m_core.Signals().OnScheduledTaskStartDone(*profile, info, isAllowed);
    return isAllowed ? qon::sOk : qon::eCancelled;
  }

  TestCore& m_core;
};

}  // namespace bl
