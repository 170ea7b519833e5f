// The older framework's task manager: the product's tasks, their profiles and settings. Profiles
// form a tree below "Product"; the guards are the children of "Protection".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/tessel/records/profile.h"
#include "platform/tessel/root.h"
#include "platform/tessel/task_names.h"
#include "qon/record.h"
#include "qon/utf.h"

namespace tessel {

// The name of a profile in whichever text the caller has it. Profiles are found whatever the case.
class ProfileName {
 public:
  ProfileName(const char* name) : m_name(name ? name : "") {}
  ProfileName(std::string_view name) : m_name(name) {}
  ProfileName(const std::string& name) : m_name(name) {}
  ProfileName(std::u16string_view name) : m_name(qon::ToUtf8(name)) {}
  ProfileName(const std::u16string& name) : m_name(qon::ToUtf8(name)) {}
  ProfileName(const char16_t* name) : m_name(qon::ToUtf8(name)) {}
  template <std::size_t size>
  ProfileName(const TaskName<size>& name) : m_name(name) {}
  const std::string& Text() const { return m_name; }

 private:
  std::string m_name;
};

// What may be asked of a task. Its state tells how far it has come.
enum class TaskRequest : std::uint32_t { kStart = 1, kPause = 2, kStop = 4 };

// Results are codes of the older framework. `requester` is the object in whose name a call is made;
// null stands for the product itself.
struct ITaskManager : Object {
  // Starts what runs from the product's start; held back while the product is being installed.
  virtual result_t Start(std::uint32_t mode) { return qon::eNotImplemented; }

  // Fills the part of a profile that the record stands for: a cProfileBase, a cProfileTree with all
  // profiles below, a cCfg, a cTaskSchedule, or the task's settings. Settings inside of records are
  // copies for the caller to change; kWithoutSettings spares them.
  enum Extent { kWhole, kWithoutSettings };
  virtual result_t GetProfileInfo(const ProfileName& name, qon::RecordRef record,
                                  Extent extent = kWhole) {
    return qon::eNotImplemented;
  }
  // Stores the same parts. With `keepTask` a running task goes on with the settings that it has.
  virtual result_t SetProfileInfo(const ProfileName& name, qon::RecordRef record,
                                  Object* requester = nullptr, bool keepTask = false) {
    return qon::eNotImplemented;
  }
  // The settings of a level (SettingsLevel), into a cCfg or a settings record.
  virtual result_t GetSettingsByLevel(const ProfileName& name, std::int32_t level, bool flag,
                                      qon::RecordRef record) {
    return qon::eNotImplemented;
  }
  virtual result_t SetSettingsByLevel(const ProfileName& name, std::int32_t level, bool flag,
                                      qon::RecordRef settings) {
    return qon::eNotImplemented;
  }

  // A monitoring task starts and stops with its profile. Without `store` the next start of the
  // product finds the profile as it was.
  virtual result_t EnableProfile(const ProfileName& name, bool enable, bool store,
                                 Object* requester = nullptr) {
    return qon::eNotImplemented;
  }
  virtual result_t IsProfileEnabled(const ProfileName& name, std::uint32_t& enabled) {
    return qon::eNotImplemented;
  }
  // The record names the new profile, is a cProfileBase and receives the source's settings.
  virtual result_t CloneProfile(const ProfileName& source, qon::RecordRef profile,
                                std::uint32_t flags = 0, Object* requester = nullptr) {
    return qon::eNotImplemented;
  }
  virtual result_t DeleteProfile(const ProfileName& name, std::uint32_t flags = 0) {
    return qon::eNotImplemented;
  }

  // `timeout` is passed as the callers do: 0, all ones, or the flag 0x10000000 for a repair.
  virtual result_t SetProfileState(const ProfileName& name, TaskRequest request,
                                   Object* requester = nullptr, std::uint32_t timeout = 0,
                                   std::uint32_t* taskId = nullptr) {
    return qon::eNotImplemented;
  }
  // A task that waits to be started.
  virtual result_t CreateTask(std::uint32_t& taskId, const ProfileName& name, std::uint32_t flags,
                              Object* requester = nullptr) {
    return qon::eNotImplemented;
  }
  virtual result_t SetTaskState(std::uint32_t taskId, TaskRequest request,
                                Object* requester = nullptr, std::uint32_t timeout = 0) {
    return qon::eNotImplemented;
  }
  virtual result_t GetTaskInfo(std::uint32_t taskId, qon::RecordRef record) {
    return qon::eNotImplemented;
  }
  // 0x20: the task gives way to other programs.
  virtual result_t SetTaskFlags(std::uint32_t taskId, std::uint32_t flags) {
    return qon::eNotImplemented;
  }

  // Puts a question to the business logic and, when it has no answer, to the user. The answer is
  // written into the request.
  virtual result_t AskAction(std::uint32_t taskId, std::uint32_t actionId, qon::RecordRef request) {
    return qon::eNotImplemented;
  }
  virtual result_t AskOsRestart(std::uint32_t taskId, std::uint32_t flags, qon::RecordRef request) {
    return qon::eNotImplemented;
  }

  // One of task_service.
  virtual result_t GetService(Object* owner, std::string_view name, Object** service) {
    return qon::eNotImplemented;
  }
  virtual result_t ReleaseService(Object* service) { return qon::eNotImplemented; }

  // Ends the product.
  virtual result_t Exit(std::uint32_t reason) { return qon::eNotImplemented; }
};

}  // namespace tessel
