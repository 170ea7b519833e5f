// The host's tracer. It keeps the newest records, so that a test can look for them:
//
//   EXPECT_THAT(host.tracer->Text(), HasSubstr("300 bl\t[Balloons]\tNo user session"));
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/qon/tracer.h"

namespace fake {

class Tracer final : public qon::Object<qon::ITracer> {
 public:
  struct Line {
    std::uint32_t level;
    std::string text;
  };

  Tracer();
  ~Tracer() override;

  // Records above this level are not written: the higher the level, the smaller the matter.
  void SetLevel(std::uint32_t level) { m_level.store(level, std::memory_order_relaxed); }

  std::vector<Line> Lines() const;
  // One line a record: the level, a blank and the text.
  std::string Text() const;
  void Clear();

  qon::result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) override;
  void Commit(char* buffer, std::uint32_t length) override;

 private:
  struct Mark {
    std::uint32_t level;
    std::size_t end;
  };

  std::atomic<std::uint32_t> m_level{1000};
  mutable std::mutex m_lock;
  std::string m_text;  // of all records, back to back
  std::vector<Mark> m_marks;
};

// Lets something happen in the middle of what is traced.
class Interruption final : public qon::Object<qon::ITracer> {
 public:
  explicit Interruption(std::function<void(std::string_view record)> action)
      : m_action(std::move(action)) {}

  qon::result_t GetRecordMemory(std::uint32_t, char** buffer, std::uint32_t size) override {
    m_record.resize(size);
    *buffer = m_record.data();
    return qon::sOk;
  }
  void Commit(char* buffer, std::uint32_t length) override { m_action({buffer, length}); }

 private:
  const std::function<void(std::string_view)> m_action;
  std::string m_record;
};

}  // namespace fake
