/*
 * Builds, sends, receives and takes apart the framed messages exchanged with a setup program.
 * MessageWriter collects an id and fields into a payload, which CmdPipes sends behind its length;
 * ReadMessage does the reverse and hands the payload to a MessageReader. Fields carry no type, so
 * they must be read in the order in which they were written.
 */
#include "wud_platform/src/product_update/cmd_pipes.h"

#include <string.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "platform/windows/last_error.h"

namespace bl::product_update {

namespace {

// An empty vector has no memory to wipe, and a null pointer is no valid argument.
void Wipe(std::vector<std::uint8_t>& bytes) {
  if (!bytes.empty()) ::explicit_bzero(bytes.data(), bytes.size());
}

// The last call on the pipe has failed: somebody has closed the channel, or the program has gone.
[[noreturn]] void ThrowPipeFailure(const char* message) {
  // Has to be asked before another system call replaces the error. A deliberate Close becomes a
  // logic_error, which a handler for runtime_error does not catch.
  if (windows::GetLastError() == windows::ERROR_OPERATION_ABORTED) {
    throw std::logic_error("Closing pipe");
  }
  throw std::runtime_error(message);
}

}  // namespace

MessageWriter::~MessageWriter() { Wipe(m_payload); }

void MessageWriter::AddBytes(const void* data, std::size_t size) {
  // A vector that grows leaves its old content behind.
  std::vector<std::uint8_t> longer(m_payload.size() + size);
  std::copy(m_payload.begin(), m_payload.end(), longer.begin());
  if (size != 0) std::memcpy(longer.data() + m_payload.size(), data, size);
  Wipe(m_payload);
  // After the swap the old, wiped memory belongs to the local vector and is freed with it.
  m_payload.swap(longer);
}

MessageWriter& MessageWriter::Add(std::uint32_t number) {
  AddBytes(&number, sizeof number);
  return *this;
}
MessageWriter& MessageWriter::Add(std::u16string_view text) {
  // Counts units, not bytes: u"ab" is sent as the number 2 and four bytes.
  Add(static_cast<std::uint32_t>(text.size()));
  AddBytes(text.data(), text.size() * 2);
  return *this;
}
MessageWriter& MessageWriter::Add(std::string_view text) {
  Add(static_cast<std::uint32_t>(text.size()));
  AddBytes(text.data(), text.size());
  return *this;
}

MessageReader::MessageReader(std::vector<std::uint8_t> payload) : m_payload(std::move(payload)) {
  // Leaves the position at 4, where the first field begins.
  std::memcpy(&m_id, Take(sizeof m_id, "message too small").data(), sizeof m_id);
}

std::span<const std::uint8_t> MessageReader::Take(std::uint64_t size, const char* error) {
  // The position never passes the end, so the subtraction cannot wrap, whereas position plus size
  // could.
  if (size > m_payload.size() - m_position) throw std::runtime_error(error);
  const auto bytes = std::span(m_payload).subspan(m_position, size);
  m_position += size;
  return bytes;
}

std::uint32_t MessageReader::ReadNumber() {
  std::uint32_t number;
  std::memcpy(&number, Take(sizeof number).data(), sizeof number);
  return number;
}

std::u16string MessageReader::ReadWideText() {
  // Widened before doubling: in 32 bits, 0x80000001 units would come to 2 bytes and pass the
  // check.
  const auto bytes = Take(std::uint64_t{ReadNumber()} * 2);
  std::u16string text(bytes.size() / 2, u'\0');
  if (!text.empty()) std::memcpy(text.data(), bytes.data(), bytes.size());
  return text;
}

std::string MessageReader::ReadText() {
  const auto bytes = Take(ReadNumber());
  return {bytes.begin(), bytes.end()};
}

CmdPipes::CmdPipes() {
  if (!m_pipe.Create()) throw std::runtime_error("Can't create pipe");
}

void CmdPipes::Write(std::span<const std::uint8_t> data) {
  if (!m_pipe.Write(data.data(), data.size())) ThrowPipeFailure("Write pipe failed");
}

void CmdPipes::WriteMessage(const MessageWriter& message) {
  // Length and payload go out in two writes, so two threads must not send at once.
  const auto size = static_cast<std::uint32_t>(message.Payload().size());
  Write({reinterpret_cast<const std::uint8_t*>(&size), sizeof size});
  Write(message.Payload());
}

// The memory grows with what comes, not with what is announced.
std::vector<std::uint8_t> CmdPipes::Read(std::uint32_t size) {
  constexpr std::size_t kPiece = 64 * 1024;
  std::vector<std::uint8_t> data;
  while (data.size() < size) {
    const std::size_t begin = data.size();
    // For 100000 bytes, room is made for 65536 first and for the rest once those have come. A
    // short read is trimmed below, and the loop goes on from there.
    data.resize(std::min<std::size_t>(size, begin + kPiece));
    std::size_t received = 0;
    if (!m_pipe.Read(data.data() + begin, data.size() - begin, received)) {
      ThrowPipeFailure("Get res failed");
    }
    data.resize(begin + received);
  }
  return data;
}

MessageReader CmdPipes::ReadMessage() {
  const std::vector<std::uint8_t> header = Read(4);
  std::uint32_t size;
  std::memcpy(&size, header.data(), sizeof size);
  // An announced length of 0 gives an empty payload, which the reader rejects as too small.
  return MessageReader(Read(size));
}

}  // namespace bl::product_update
