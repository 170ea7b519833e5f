// Task profiles: what the older framework's task manager knows of each task of the product. Numbers
// in comments are the fields' places in the 32-bit layout.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/schedule.h"
#include "qon/record.h"

namespace tessel {

struct Object;

inline constexpr std::uint32_t kNoTask = 0xFFFFFFFF;

// The lowest digit of a state is the request that leads to it (1 run, 2 pause, 4 stop).
enum TaskState : std::uint32_t {
  kTaskNeverRan = 0,
  kTaskAwaitsStart = 0x10,  // will be started with the product
  kTaskStopped = 0x94,
  kTaskCompleted = 0xA0,
  kTaskDisabled = 0xD0,
  kTaskPaused = 0x100062,
  kTaskStarting = 0x300021,
  kTaskRunning = 0x300031,
  kTaskPausing = 0x300052,
  kTaskResuming = 0x300071,
  kTaskStopping = 0x300084,
  kTaskFailed = 0x4000F0,
  kTaskRunningFaulty = 0x700041,  // a group whose tasks did not all start
};
inline constexpr std::uint32_t kTaskStateAlive = 0x100000;
inline constexpr std::uint32_t kTaskStateActive = 0x200000;
inline constexpr std::uint32_t kTaskStateMalfunction = 0x400000;

// Where a profile's settings come from. Negative levels name sets that cannot be chosen for good.
enum SettingsLevel : std::int32_t {
  kSettingsRecommended = -2,
  kSettingsStandard = 0,
  kSettingsCustom = 1,
};

// The configuration of a task: all that a user may change.
struct cCfg {
  static constexpr qon::SerialId serid = 0x00160A00;
  std::uint32_t enabled = 0;               // 44
  std::int32_t level = kSettingsStandard;  // 48
  std::array<std::uint32_t, 4>
      policyLocks{};              // one bit a field: an administrator's policy fixed it
  std::uint32_t secondStage = 0;  // starts when the tasks of the first stage have started
  std::u16string runAs;  // the account that the task works for; empty for the service's own
  cTaskSchedule schedule;
  qon::anyptr_t m_settings;  // 60
  QON_FIELDS(cCfg, enabled, level, policyLocks, secondStage, runAs, schedule, m_settings)
};

// A profile and its task. The messages about tasks carry one.
struct cProfileBase {
  using Extended = cProfileBase;
  static constexpr qon::SerialId serid = 0x00160C00;
  static constexpr std::uint32_t declaredSize = 80;
  std::uint32_t m_nRuntimeId = kNoTask;  // 8; of the running task
  std::u16string type;                   // 12
  std::u16string name;                   // 24
  std::uint32_t isMonitoring = 0;        // 52; runs as long as it is enabled, not until it is done
  std::uint32_t flags = 0;               // 56; other than 0 for the framework's own profiles
  std::uint32_t lastError = 0;
  std::uint32_t state = kTaskNeverRan;  // 68; a TaskState
  cCfg m_cfg;
  qon::anyptr_t m_statistics;
  QON_FIELDS(cProfileBase, m_nRuntimeId, type, name, isMonitoring, flags, lastError, state, m_cfg,
             m_statistics)
};

// A profile with those below it.
struct cProfileTree : cProfileBase {
  using Base = cProfileBase;
  static constexpr qon::SerialId serid = 0x00160E00;
  std::uint32_t stateTime = 0;  // 412; when the state was reached, in seconds since 1970
  std::u16string components;    // ids of what the updater must bring for the task, split by ';'
  std::u16string dependencies;  // names of other profiles, split by ';'
  std::vector<cProfileTree> children;  // 436
  QON_FIELDS(cProfileTree, stateTime, components, dependencies, children)
};

// How a task is to be started: what goes with the question whether it may.
struct cPreprocessStartTaskParams {
  static constexpr qon::SerialId serid = 0x00162200;
  std::uint32_t field8 = 1;
  std::uint32_t isScheduled = 0;  // 12
  Object* requester = nullptr;    // 16; who asked for it, if it was not the product itself
  QON_FIELDS(cPreprocessStartTaskParams, field8, isScheduled)
};

}  // namespace tessel
