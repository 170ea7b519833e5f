#include "ferrin/src/bl_fe/testing/life_apart.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <sstream>
#include <stdexcept>

namespace bl {
namespace {

constexpr unsigned kLongestLife = 100;  // seconds

[[noreturn]] void Live(const std::function<void(const Tell&)>& life, int output) {
  alarm(kLongestLife);
  const Tell tell = [told = fdopen(output, "w")](const std::string& line) {
    std::fprintf(told, "%s\n", line.c_str());
    std::fflush(told);
  };
  try {
    life(tell);
  } catch (const std::exception& error) {
    tell(std::string("exception ") + error.what());
  }
  _exit(0);
}

std::string ReadAll(int input) {
  std::string text;
  char part[65536];
  for (ssize_t size; (size = read(input, part, sizeof part)) > 0;) text.append(part, size);
  return text;
}

}  // namespace

std::vector<std::string> LiveApart(const std::function<void(const Tell&)>& life) {
  int ends[2];
  if (pipe(ends) != 0) throw std::runtime_error("There is no pipe");
  const pid_t process = fork();
  if (process == 0) Live(life, ends[1]);
  close(ends[1]);
  std::istringstream text(ReadAll(ends[0]));
  close(ends[0]);
  int status = 0;
  waitpid(process, &status, 0);
  std::vector<std::string> lines;
  for (std::string line; std::getline(text, line);) lines.push_back(line);
  if (WIFSIGNALED(status)) lines.push_back("signal " + std::to_string(WTERMSIG(status)));
  std::ranges::sort(lines);
  return lines;
}

}  // namespace bl
