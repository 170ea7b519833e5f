// The host as the module's components meet it. One that is busy refuses a call that it takes a
// moment later: so each call is made up to three times, one right after the other, and none of its
// callers need see to that. What is missing stays so, and the start of a task is asked for once.
#pragma once

#include "platform/qon/service_locator.h"
#include "platform/tessel/task_manager.h"

namespace bl {

class LogicEnvironment;

// Also finds the host's timer and thread pools as patient ones.
qon::objptr_t<qon::IServiceLocator> MakePatientLocator(qon::IServiceLocator* host);

// Refuses everything once the core has ended.
class PatientTaskManager final : public tessel::ITaskManager {
 public:
  using Name = tessel::ProfileName;
  using Request = tessel::TaskRequest;
  using result_t = qon::result_t;

  explicit PatientTaskManager(const LogicEnvironment& environment) : m_environment(environment) {}

  result_t Start(std::uint32_t mode) override;
  result_t GetProfileInfo(const Name& name, qon::RecordRef record, Extent extent) override;
  result_t SetProfileInfo(const Name& name, qon::RecordRef record, Object* requester,
                          bool keepTask) override;
  result_t GetSettingsByLevel(const Name& name, std::int32_t level, bool flag,
                              qon::RecordRef record) override;
  result_t SetSettingsByLevel(const Name& name, std::int32_t level, bool flag,
                              qon::RecordRef settings) override;
  result_t EnableProfile(const Name& name, bool enable, bool store, Object* requester) override;
  result_t IsProfileEnabled(const Name& name, std::uint32_t& enabled) override;
  result_t CloneProfile(const Name& source, qon::RecordRef profile, std::uint32_t flags,
                        Object* requester) override;
  result_t DeleteProfile(const Name& name, std::uint32_t flags) override;
  result_t SetProfileState(const Name& name, Request request, Object* requester,
                           std::uint32_t timeout, std::uint32_t* taskId) override;
  result_t CreateTask(std::uint32_t& taskId, const Name& name, std::uint32_t flags,
                      Object* requester) override;
  result_t SetTaskState(std::uint32_t taskId, Request request, Object* requester,
                        std::uint32_t timeout) override;
  result_t GetTaskInfo(std::uint32_t taskId, qon::RecordRef record) override;
  result_t SetTaskFlags(std::uint32_t taskId, std::uint32_t flags) override;
  result_t AskAction(std::uint32_t taskId, std::uint32_t actionId, qon::RecordRef request) override;
  result_t AskOsRestart(std::uint32_t taskId, std::uint32_t flags, qon::RecordRef request) override;
  result_t GetService(Object* owner, std::string_view name, Object** service) override;
  result_t ReleaseService(Object* service) override;
  result_t Exit(std::uint32_t reason) override;

 private:
  template <class Call>
  result_t AskOnce(const Call& call) const;
  template <class Call>
  result_t Ask(const Call& call) const;

  const LogicEnvironment& m_environment;
};

}  // namespace bl
