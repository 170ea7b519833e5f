/*
 * Answers questions about programs from two maps, categories by path and numbers by name.
 * GetApplication wraps a path in an object, and GetCategory reads the path back from it to find
 * the category. Switches of mode, the removal of programs and the end of initialization go to the
 * shared log. The mutex guards the maps and the next number, while the flag and the count of
 * questions are atomic.
 */
#include "platform/testing/application_control.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {

const HostService<ApplicationControl, product::IApplicationRegistry, product::ICategoryProvider,
                  product::IHipsServiceStateController, product::IApplicationManager,
                  product::IProcessMonitorStorage>
    kService;

// Carries the path from GetApplication to GetCategory, which knows it by its type.
struct Application final : qon::Object<qon::IObject> {
  explicit Application(std::u16string path) : path(std::move(path)) {}
  const std::u16string path;
};

}  // namespace

// Keeps its own copy of the category, so a later SetCategory does not change an object already
// given out.
class ApplicationControl::CategoryObject final : public qon::Object<product::ICategory> {
 public:
  explicit CategoryObject(Category category) : m_category(std::move(category)) {}
  qon::result_t GetId(Id& id) override { return id = m_category.id, qon::sOk; }
  qon::result_t GetName(std::u16string& name) override { return name = m_category.name, qon::sOk; }

 private:
  const Category m_category;
};

ApplicationControl::ApplicationControl(std::shared_ptr<CallLog> calls)
    : m_calls(std::move(calls)) {}
ApplicationControl::~ApplicationControl() = default;

void ApplicationControl::SetCategory(const std::u16string& path, const product::ICategory::Id& id,
                                     std::u16string name) {
  std::scoped_lock lock(m_lock);
  m_categories[path] = {id, std::move(name)};
}

void ApplicationControl::SetId(const std::u16string& name, std::uint32_t id) {
  std::scoped_lock lock(m_lock);
  m_ids[name] = id;
}

// Accepts any path; whether the program has a category shows only in GetCategory.
qon::result_t ApplicationControl::GetApplication(const std::u16string& path,
                                                 qon::IObject** application) {
  *application = qon::MakeObject<Application>(path).Detach();
  return qon::sOk;
}

qon::result_t ApplicationControl::GetCategory(qon::IObject* application,
                                              product::ICategory** category) {
  const auto* ours = dynamic_cast<Application*>(application);
  // Null and objects of other types both end here, as the cast gives null for them.
  if (!ours) return qon::eInvalidArgument;
  std::scoped_lock lock(m_lock);
  const auto found = m_categories.find(ours->path);
  // A program without a category is no error: the caller gets sFalse, and category is not written.
  if (found == m_categories.end()) return qon::sFalse;
  *category = qon::MakeObject<CategoryObject>(found->second).Detach();
  return qon::sOk;
}

qon::result_t ApplicationControl::SetInteractiveMode(bool on) {
  m_calls->Add("SetInteractiveMode", on);
  return qon::sOk;
}

qon::result_t ApplicationControl::SetOfflineControl(bool on) {
  m_calls->Add("SetOfflineControl", on);
  return qon::sOk;
}

qon::result_t ApplicationControl::GetApplicationId(const std::u16string& name, std::uint32_t& id) {
  // Counts repeated questions for the same name too.
  ++m_idsAsked;
  std::scoped_lock lock(m_lock);
  // Inserts only if the name is new. The first unknown program gets 1000, the next one 1001, and
  // the first still has 1000 when asked for again.
  const auto [entry, isNew] = m_ids.try_emplace(name, m_nextId);
  if (isNew) ++m_nextId;
  id = entry->second;
  return qon::sOk;
}

qon::result_t ApplicationControl::RemoveApplications() {
  m_calls->Add("RemoveApplications");
  std::scoped_lock lock(m_lock);
  // m_nextId is not reset, so a program that had 1000 gets a new number when it is asked for after
  // the removal. Numbers from SetId are forgotten as well.
  m_ids.clear();
  return qon::sOk;
}

qon::result_t ApplicationControl::SetInitialized() {
  m_calls->Add("SetProcessMonitorStorageInitialized");
  m_isInitialized = true;
  return qon::sOk;
}

}  // namespace fake
