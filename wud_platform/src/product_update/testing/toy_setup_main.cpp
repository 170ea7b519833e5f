// A setup program for tests. It speaks as the real one does, and does what the file says that the
// variable TOY_SETUP names. In that, one line answers one request for an item, or tells what an
// installation does:
//
//   1 agreement 0 en C:\nyq.txt, result 0
//   3 crash
//   install driver, hold        (replaces drivers; then ends when the event of the variable
//                                TOY_SETUP_EVENT is set)
//   install succeed             (leaves word of a silent installation without errors)
//   install wait                (the same of one that was refused for now)
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>

#include "platform/windows/named_event.h"
#include "platform/windows/path.h"
#include "platform/windows/registry.h"
#include "qon/utf.h"
#include "wud_platform/src/product_update/cmd_pipes.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace {

using namespace bl::product_update;

void Send(const MessageWriter& message) {
  const auto size = static_cast<std::uint32_t>(message.Payload().size());
  if (::write(0, &size, sizeof size) < 0 || ::write(0, message.Payload().data(), size) < 0) {
    _exit(2);
  }
}

void ReadAll(void* data, std::size_t size) {
  for (char* next = static_cast<char*>(data); size > 0;) {
    const ssize_t count = ::read(0, next, size);
    if (count <= 0) _exit(3);
    next += count;
    size -= static_cast<std::size_t>(count);
  }
}

MessageReader Receive() {
  std::uint32_t size = 0;
  ReadAll(&size, sizeof size);
  std::vector<std::uint8_t> payload(size);
  ReadAll(payload.data(), size);
  return MessageReader(std::move(payload));
}

// The rest of the first unused line that begins with the word; each answers once, the last one for
// ever.
std::string TakeLine(const std::string& word) {
  static std::multimap<std::string, std::string> lines = [] {
    std::multimap<std::string, std::string> all;
    std::ifstream file(std::getenv("TOY_SETUP") ? std::getenv("TOY_SETUP") : "");
    for (std::string first, rest; file >> first && std::getline(file, rest);) {
      all.emplace(first, rest);
    }
    return all;
  }();
  const auto [begin, end] = lines.equal_range(word);
  if (begin == end) return "result 0";
  const std::string line = begin->second;
  if (std::next(begin) != end) lines.erase(begin);
  return line;
}

// The script lies at the root of the product's drives, and the registry below it.
void WriteResult(std::uint32_t category, bool isRetriable) {
  const std::string script = std::getenv("TOY_SETUP");
  windows::SetDriveRoot(script.substr(0, script.rfind('/')));
  windows::RegistryKey values;
  const std::u16string path = GetProtectedKeyLocation().KeyPath();
  if (values.Create(windows::HKEY_LOCAL_MACHINE, path) != 0) _exit(5);
  values.SetValue(u"ErrorCategory", windows::RegistryValue::Dword(category));
  values.SetValue(u"WasSilent", windows::RegistryValue::Dword(1));
  values.SetValue(u"IsErrorRetriable", windows::RegistryValue::Dword(isRetriable));
}

void Perform(const std::string& line) {
  std::istringstream commands(line);
  for (std::string command; std::getline(commands, command, ',');) {
    std::istringstream words(command);
    std::string verb, locale, path;
    std::uint32_t number = 0;
    words >> verb;
    if (verb == "result") {
      words >> number;
      Send(MessageWriter(MessageId::DownloadDistrItemResult).Add(number));
    } else if (verb == "agreement") {
      words >> number >> locale >> path;
      Send(MessageWriter(MessageId::Agreement)
               .Add(qon::FromUtf8(locale))
               .Add(qon::FromUtf8(path))
               .Add(number));
    } else if (verb == "strange") {
      Send(MessageWriter(MessageId{77}));
    } else if (verb == "crash") {
      _exit(1);
    } else if (verb == "hang") {
      ::pause();
    } else if (verb == "succeed") {
      WriteResult(0, false);
    } else if (verb == "wait") {
      WriteResult(3, true);
    } else if (verb == "hold") {
      windows::NamedEvent go;
      if (go.Open(qon::FromUtf8(std::getenv("TOY_SETUP_EVENT")))) go.Wait();
    }
  }
}

void Install() {
  MessageReader events = Receive();
  const std::u16string started = events.ReadWideText(), proceed = events.ReadWideText();
  const std::string line = TakeLine("install");
  if (line.find("driver") != line.npos) {
    windows::NamedEvent tell, wait;
    if (!tell.Open(started) || !wait.Open(proceed)) _exit(4);
    tell.Set();
    wait.Wait();
  }
  Perform(line);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2 || std::strcmp(argv[1], "/c") != 0) return Install(), 0;
  for (;;) {
    MessageReader message = Receive();
    if (message.Id() != MessageId::DownloadDistrItem) continue;
    Perform(TakeLine(std::to_string(message.ReadNumber())));
  }
}
