// The host's environment variables, for tests to set.
#pragma once

#include <map>
#include <mutex>

#include "platform/qon/thread_pool.h"

namespace fake {

class Environment final : public qon::Object<qon::IEnvironment> {
 public:
  Environment();
  ~Environment() override;

  // `name` stands without its percent signs.
  void Set(std::u16string_view name, std::u16string value);

  qon::result_t Expand(const std::u16string& text, std::u16string& out) override;

 private:
  std::mutex m_lock;
  std::map<std::u16string, std::u16string> m_values;  // by lower-case name
};

}  // namespace fake
