#include "platform/windows/child_process.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "platform/testing/drive_root.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/pipe.h"

namespace windows {
namespace {

std::string ReadToTheEnd(Pipe& pipe) {
  std::string text;
  char buffer[100];
  for (std::size_t count; pipe.Read(buffer, sizeof buffer, count);) text.append(buffer, count);
  EXPECT_EQ(GetLastError(), ERROR_BROKEN_PIPE);
  return text;
}

TEST(ChildProcess, GetsItsArgumentsVariablesAndChannel) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\a b\\run.exe",
               "#!/bin/sh\nread line\nfor a in \"$@\" \"$NAME\" \"$line\"; do "
               "printf '[%s]' \"$a\" >&0; done\n");
  Pipe pipe;
  ASSERT_TRUE(pipe.Create());
  SuspendedProcess process;
  ASSERT_TRUE(
      process.Create({.path = u"C:\\a b\\run.exe",
                      .commandLine = u"\"C:\\a b\\run.exe\" /r\"x y\" \"\" a\\\\\"b c\" \\\"d",
                      .environment = {{u"NAME", u"välue"}},
                      .standardInput = pipe.ClientEnd()}));
  pipe.CloseClientEnd();
  ProcessEndWatch watch;
  ASSERT_TRUE(watch.Open(process.Id()));
  ASSERT_TRUE(pipe.Write("hello\n", 6));
  EXPECT_TRUE(process.Resume());
  EXPECT_EQ(ReadToTheEnd(pipe), "[/rx y][][a\\b c][\"d][välue][hello]");
  EXPECT_EQ(watch.Wait(), ProcessEndWatch::kEnded);
}

TEST(ChildProcess, EndsUnlessItIsResumed) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\run.exe", "#!/bin/sh\n");
  ProcessEndWatch watch;
  {
    SuspendedProcess process;
    ASSERT_TRUE(process.Create({u"C:\\run.exe", u"run"}));
    ASSERT_TRUE(watch.Open(process.Id()));
  }
  EXPECT_EQ(watch.Wait(), ProcessEndWatch::kEnded);
  SuspendedProcess missing;
  EXPECT_FALSE(missing.Create({u"C:\\none.exe", u""}));
  EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

// Another program that takes its place before it begins comes too late.
TEST(ChildProcess, IsTheProgramThatWasThereWhenItWasMade) {
  fake::DriveRoot drives;
  const auto shell = [] {
    std::ostringstream content;
    content << std::ifstream("/bin/sh", std::ios::binary).rdbuf();
    return content.str();
  };
  drives.Write(u"C:\\run.exe", shell());
  Pipe pipe;
  ASSERT_TRUE(pipe.Create());
  SuspendedProcess process;
  ASSERT_TRUE(process.Create({.path = u"C:\\run.exe",
                              .commandLine = u"run.exe -c \"printf mine >&0\"",
                              .standardInput = pipe.ClientEnd()}));
  pipe.CloseClientEnd();
  ASSERT_TRUE(DeleteFile(u"C:\\run.exe"));
  drives.Write(u"C:\\run.exe", "#!/bin/sh\nprintf other >&0\n");
  EXPECT_TRUE(process.Resume());
  EXPECT_EQ(ReadToTheEnd(pipe), "mine");
}

TEST(ChildProcess, TellsWhichOfManyHasEnded) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\run.exe", "#!/bin/sh\n");
  ProcessEndQueue ends;
  SuspendedProcess first, second;
  for (SuspendedProcess* process : {&first, &second}) {
    ASSERT_TRUE(process->Create({u"C:\\run.exe", u"run"}));
    EXPECT_TRUE(ends.Add(process->Id()) && ends.Add(process->Id()));
  }
  for (SuspendedProcess* process : {&second, &first}) {
    EXPECT_FALSE(ends.IsEmpty());
    process->Resume();
    EXPECT_EQ(ends.Wait(), process->Id());
  }
  EXPECT_TRUE(ends.IsEmpty());
  EXPECT_FALSE(ends.Add(5'000'000));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
  ends.Cancel();
  EXPECT_EQ(ends.Wait(), std::nullopt);
}

TEST(ChildProcessThreads, StopWaitingWhenTheyAreTold) {
  Pipe pipe;
  ASSERT_TRUE(pipe.Create());
  ProcessEndWatch watch;
  ASSERT_TRUE(watch.Open(static_cast<std::uint32_t>(::getpid())));
  std::thread other([&] {
    pipe.Cancel();
    watch.Cancel();
  });
  char byte;
  std::size_t count;
  EXPECT_FALSE(pipe.Read(&byte, 1, count));
  EXPECT_EQ(GetLastError(), ERROR_OPERATION_ABORTED);
  EXPECT_EQ(watch.Wait(), ProcessEndWatch::kCancelled);
  other.join();
}

TEST(ChildProcess, TellsHowItEnded) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\setup\\run.exe", "#!/bin/sh\ntest -e run.exe && exit $1\n");
  StartedProcess process, other;
  ASSERT_TRUE(
      process.Create({.path = u"C:\\setup\\run.exe", .commandLine = u"run.exe 7"}, u"C:\\setup"));
  EXPECT_EQ(process.Wait(Waitable::kForever), WaitResult::kSignalled);
  EXPECT_EQ(process.GetExitCode(), 7u);
  EXPECT_FALSE(other.Create({.path = u"C:\\none.exe"}, u""));
  EXPECT_EQ(other.Wait(0), WaitResult::kFailed);
  EXPECT_EQ(other.GetExitCode(), std::nullopt);
}

}  // namespace
}  // namespace windows
