/*
 * The checks run on a fake machine whose way of ending a process is swapped for a recorder of
 * markers, so one test can go through several faults; the death test lets a process really end.
 */
#include "memory_pattern.h"

#include <gmock/gmock.h>

#include <memory>

#include "platform/testing/machine.h"
#include "platform/testing/process_memory.h"
#include "platform/windows/process_end.h"

namespace bl {
namespace {

TEST(MemoryPatternTest, ThreadsFindAnyWordThatHasChanged) {
  fake::Machine machine;
  std::vector<std::uint32_t> markers;
  machine->Part<windows::ProcessEnd>().instead = [&](std::uint32_t marker) {
    markers.push_back(marker);
  };
  const auto pattern = std::make_unique<MemoryPattern>();
  pattern->fill(kMemoryPatternWord);
  CheckMemoryPattern(*pattern);
  EXPECT_TRUE(markers.empty());
  // Flipping the same bit twice restores the word, so each round has one wrong word, at the first
  // or the last place, and adds one marker to the list.
  for (const std::size_t place : {std::size_t{0}, pattern->size() - 1}) {
    (*pattern)[place] ^= 0x100;
    CheckMemoryPattern(*pattern);
    (*pattern)[place] ^= 0x100;
  }
  RaiseTestFault();
  EXPECT_THAT(markers, ::testing::ElementsAre(0x84A7B94B, 0x84A7B94B, 0x84A7B94A));
}

TEST(MemoryPatternDeathTest, TheMarkerOutlivesTheProcess) {
  EXPECT_DEATH(RaisePatternFault(), "0x84A7B94B");
}

TEST(MemoryPatternTest, MemoryIsLockedOnlyWithThePrivilege) {
  fake::Machine machine;
  EXPECT_TRUE(EnableLockMemoryPrivilege(true));
  machine->Part<fake::ProcessMemory>().mayHavePrivileges = false;
  EXPECT_FALSE(EnableLockMemoryPrivilege(true));
}

}  // namespace
}  // namespace bl
