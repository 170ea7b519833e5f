// The host's environment variables: what a test sets, then what stands in the registry under the
// product's key, then the folders and names of a healthy installation.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>

#include "platform/qon/thread_pool.h"
#include "platform/windows/text_case.h"

namespace fake {

class Environment final : public qon::Object<qon::IEnvironment> {
 public:
  Environment();
  ~Environment() override;

  // `name` stands without its percent signs.
  void Set(std::u16string_view name, std::u16string value);
  // The name is unknown from now on.
  void Remove(std::u16string_view name);

  qon::result_t Expand(const std::u16string& text, std::u16string& out) override;

 private:
  std::optional<std::u16string> Find(const std::u16string& name);

  std::shared_mutex m_lock;
  std::map<std::u16string, std::optional<std::u16string>, windows::LessNoCase> m_values;
};

}  // namespace fake
