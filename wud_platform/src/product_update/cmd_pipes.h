// The channel to a setup program, its standard input. Both sides send frames: the length of a
// message in four bytes, then the message: its id and its fields. Numbers have four bytes, the
// lowest first; texts follow their number of units.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/windows/pipe.h"

namespace bl::product_update {

enum class MessageId : std::uint32_t {
  DownloadDistrItem = 1,  // to the program
  KeepAlive = 3,
  DownloadDistrItemResult = 4,
  VersionInfo = 5,
  ProxyCredentials = 6,  // to the program, like the next one
  Localization = 7,
  Agreement = 8,
  DriverInstallEvents = 9,  // to the program
};

class MessageWriter {
 public:
  explicit MessageWriter(MessageId id) { Add(static_cast<std::uint32_t>(id)); }
  // Messages may hold passwords.
  ~MessageWriter();

  MessageWriter& Add(std::uint32_t number);
  MessageWriter& Add(std::u16string_view text);
  MessageWriter& Add(std::string_view text);
  std::span<const std::uint8_t> Payload() const { return m_payload; }

 private:
  void AddBytes(const void* data, std::size_t size);

  std::vector<std::uint8_t> m_payload;
};

// What the program sends may be anything: every operation throws std::runtime_error for fields that
// are not there.
class MessageReader {
 public:
  explicit MessageReader(std::vector<std::uint8_t> payload);

  MessageId Id() const { return m_id; }
  std::uint32_t ReadNumber();
  std::u16string ReadWideText();
  std::string ReadText();

 private:
  std::span<const std::uint8_t> Take(std::uint64_t size, const char* error = "no more data");

  const std::vector<std::uint8_t> m_payload;
  std::size_t m_position = 0;
  MessageId m_id{};
};

// One for each run of the program. One thread may read while another writes; Close may come from a
// third.
class CmdPipes {
 public:
  // Throws when there is no channel to be had.
  CmdPipes();
  CmdPipes(const CmdPipes&) = delete;

  int GetClientEnd() const { return m_pipe.ClientEnd(); }
  // The program has its end: from now on reading fails when it is gone.
  void OnProgramStarted() { m_pipe.CloseClientEnd(); }

  // These throw when the channel is closed or the program has gone.
  void WriteMessage(const MessageWriter& message);
  MessageReader ReadMessage();
  void Close() { m_pipe.Cancel(); }

 private:
  void Write(std::span<const std::uint8_t> data);
  std::vector<std::uint8_t> Read(std::uint32_t size);

  windows::Pipe m_pipe;
};

}  // namespace bl::product_update
