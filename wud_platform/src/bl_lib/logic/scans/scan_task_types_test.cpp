/*
 * Pins the conversions to literal names and numbers instead of the constants that the code uses,
 * so a changed constant or a reordered enumeration shows up here. Names are tried in both
 * directions, states and times in one.
 */
#include "scan_task_types.h"

#include <gtest/gtest.h>

#include "platform/tessel/records/profile.h"
#include "qon/exception.h"

namespace bl {
namespace {

// Folds the type and the error code into one number, so that one comparison covers success and
// failure. Types are small, errors are like 0x80000046.
std::uint32_t TypeOf(std::u16string_view name) {
  try {
    return static_cast<std::uint32_t>(ConvertTaskName(name));
  } catch (const qon::ResultCodeException& e) {
    EXPECT_EQ(e.Message(), u"Scan task type is not supported");
    return static_cast<std::uint32_t>(e.Result());
  }
}

TEST(ScanTaskTypes, EachHasAProfile) {
  constexpr const char* kNames[] = {
      "Scan_My_Computer",     "Scan_Startup",      "Scan_Critical_Areas", "Scan_Objects",
      "Scan_Vulnerabilities", "Scan_Rootkits",     "Active_Disinfect",    "Scan_IdleScan",
      "Inventory_Scan",       "Scan_System_Memory"};
  // The index is the expected value of the type, so the names must stay in the order of the
  // enumeration.
  for (std::uint32_t type = 0; type < std::size(kNames); ++type) {
    EXPECT_EQ(ConvertTaskType(ScanTaskType{type}), kNames[type]);
    EXPECT_EQ(TypeOf(qon::FromUtf8(kNames[type])), type);
  }
  EXPECT_EQ(TypeOf(u"Scan_Qscan"), 1u);
  EXPECT_EQ(TypeOf(u"Scan_Objects1234"), 3u);
  EXPECT_EQ(TypeOf(u"My Scan_Objects"), 3u);
  // A suffix is accepted after Scan_Objects but not after Scan_Qscan, and case counts.
  for (const char16_t* other : {u"", u"scan_my_computer", u"Scan_Qscan7", u"Updater"}) {
    EXPECT_EQ(TypeOf(other), 0x80000046);
  }
  EXPECT_THROW(ConvertTaskType(ScanTaskType{10}), qon::ResultCodeException);
}

TEST(ScanTaskTypes, StatesAndTimesAreThoseOfTheTaskManager) {
  constexpr std::pair<std::uint32_t, std::uint32_t> kStates[] = {
      {0x300021, 0}, {0x300031, 1}, {0x700041, 1}, {0x300052, 2}, {0x100062, 3},
      {0x300071, 4}, {0x300084, 5}, {0x94, 6},     {0xA0, 6},     {0xD0, 6},
      {0x4000F0, 7}, {0, 8},        {0x10, 8}};
  for (const auto& [state, value] : kStates) {
    EXPECT_EQ(ConvertTaskState(state), ScanTaskStateValue{value}) << std::hex << state;
  }
  EXPECT_EQ(ConvertTaskTime(0), 116444736000000000u);
  EXPECT_EQ(ConvertTaskTime(0xFFFFFFFF), std::nullopt);
}

}  // namespace
}  // namespace bl
