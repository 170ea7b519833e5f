// The older framework's task manager, with the profiles of a healthy product. Its tasks do nothing
// but reach the states that they are told to.
//
//   fake::TaskManager tasks(tessel);
//   tasks.FailTask("Web_Monitoring", qon::eNotReady);
//   tasks.Start();  // "Protection" starts its children, and one fails
//   EXPECT_EQ(tasks.State("Protection"), tessel::kTaskRunningFaulty);
//
// Messages about tasks go out one at a time, in the order of the changes; whoever causes a change
// from inside of such a message returns before that change is told.
#pragma once

#include <functional>
#include <memory>

#include "platform/tessel/task_manager.h"
#include "platform/testing/call_log.h"
#include "platform/testing/tessel.h"

namespace fake {

class TaskManager final : public tessel::ITaskManager {
 public:
  using result_t = qon::result_t;
  using ProfileName = tessel::ProfileName;

  // Changes that the module makes are logged: "Start Updater", "SetProfileInfo Product".
  explicit TaskManager(Tessel& tessel, std::shared_ptr<CallLog> calls = nullptr);
  ~TaskManager() override;

  // The module's core object, once it is initialised: it gets the product's settings and is asked
  // before tasks start. Null when it has ended, and with it the product: all tasks are as before a
  // start then, and records of types that only the module knows are kept for the next one.
  void SetCore(tessel::Object* core);

  // Between two starts: some hosts forget their tasks then, and number new ones from 1 on.
  // Otherwise no number comes again.
  void NumberTasksAnew();

  // Starts the product as the host does: the module first, then, if it agrees, all tasks that run
  // from the start; at last the module hears that the start is finished.
  result_t Start() { return Start(1); }
  result_t PrepareToStop();

  // Tasks. What is done here counts as done by a user or by the task itself.
  tessel::cProfileBase Profile(const ProfileName& name) const;
  std::uint32_t State(const ProfileName& name) const { return Profile(name).state; }
  result_t StartTask(const ProfileName& name, bool isScheduled = false);
  result_t StopTask(const ProfileName& name);
  // Ends a running task, or brings it to any other state.
  void Finish(const ProfileName& name, tessel::TaskState state = tessel::kTaskCompleted,
              result_t error = 0);
  void SetStatistics(const ProfileName& name, qon::RecordRef statistics);

  // Hosts differ in two things. By default tasks go silently with the product, and the module is
  // asked about a start before its request for it is answered.
  //
  // Ends all tasks, and tells that they are in this state, once the module has said that it stops.
  void EndTasksAtStop(tessel::TaskState end = tessel::kTaskStopped);
  // Answers the request first, and asks when the clock moves on.
  void AskAfterAnswer(bool later = true);

  // What the task manager and its tasks ask and tell the module besides.
  result_t AskModule(const ProfileName& name, tessel::PreprocessReason reason,
                     qon::RecordRef argument = {});
  result_t SendTaskMessage(const ProfileName& name, std::uint32_t messageClass,
                           std::uint32_t messageId, qon::RecordRef data);

  // From now on the task fails whenever it starts (0: no longer).
  void FailTask(const ProfileName& name, result_t error);

  // The tree. A profile of the same name is replaced, with those below it.
  void AddProfile(const ProfileName& parent, const tessel::cProfileTree& profile);

  // What calls of the module are answered with instead of being carried out, until it is 0:
  // SetResult("GetProfileInfo Updater", qon::eAccessDenied). With a number only the next calls are.
  void SetResult(const std::string& call, result_t result, int calls = 0);
  // How the user answers questions that the business logic leaves to him. Without an answer there
  // is no user interface.
  using Answer = std::function<result_t(qon::RecordRef request)>;
  void SetAnswer(std::uint32_t actionId, Answer answer);
  // The same for the user interface of a session, which gets every question that has no answer yet.
  // What concerns no session's process goes to the one at the console. Questions come as calls of
  // AskAction and as messages.
  void SetAnswerOfSession(std::uint32_t session, Answer answer);
  // A service beside "scheduler" and those of the module.
  void AddService(std::string name, tessel::Object* service);

  // Profiles, their settings and the scheduler's entries, to keep them over a restart of the
  // machine. A broken text is refused and changes nothing. What is loaded waits for the product:
  // nothing runs by a schedule before SetCore.
  std::string Save() const;
  result_t Load(const std::string& saved);

  result_t Start(std::uint32_t mode) override;
  result_t GetProfileInfo(const ProfileName& name, qon::RecordRef record,
                          Extent extent = kWhole) override;
  result_t SetProfileInfo(const ProfileName& name, qon::RecordRef record,
                          tessel::Object* requester = nullptr, bool keepTask = false) override;
  result_t GetSettingsByLevel(const ProfileName& name, std::int32_t level, bool flag,
                              qon::RecordRef record) override;
  result_t SetSettingsByLevel(const ProfileName& name, std::int32_t level, bool flag,
                              qon::RecordRef settings) override;
  result_t EnableProfile(const ProfileName& name, bool enable, bool store,
                         tessel::Object* requester = nullptr) override;
  result_t IsProfileEnabled(const ProfileName& name, std::uint32_t& enabled) override;
  result_t CloneProfile(const ProfileName& source, qon::RecordRef profile, std::uint32_t flags = 0,
                        tessel::Object* requester = nullptr) override;
  result_t DeleteProfile(const ProfileName& name, std::uint32_t flags = 0) override;
  result_t SetProfileState(const ProfileName& name, tessel::TaskRequest request,
                           tessel::Object* requester = nullptr, std::uint32_t timeout = 0,
                           std::uint32_t* taskId = nullptr) override;
  result_t CreateTask(std::uint32_t& taskId, const ProfileName& name, std::uint32_t flags,
                      tessel::Object* requester = nullptr) override;
  result_t SetTaskState(std::uint32_t taskId, tessel::TaskRequest request,
                        tessel::Object* requester = nullptr, std::uint32_t timeout = 0) override;
  result_t GetTaskInfo(std::uint32_t taskId, qon::RecordRef record) override;
  result_t SetTaskFlags(std::uint32_t taskId, std::uint32_t flags) override;
  result_t AskAction(std::uint32_t taskId, std::uint32_t actionId, qon::RecordRef request) override;
  result_t AskOsRestart(std::uint32_t taskId, std::uint32_t flags, qon::RecordRef request) override;
  result_t GetService(tessel::Object* owner, std::string_view name,
                      tessel::Object** service) override;
  result_t ReleaseService(tessel::Object* service) override;
  result_t Exit(std::uint32_t reason) override;

 private:
  struct Impl;
  std::unique_ptr<Impl> m_impl;
};

}  // namespace fake
