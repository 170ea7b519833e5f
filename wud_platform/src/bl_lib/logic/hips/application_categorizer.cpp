/*
 * Finds out the category of a program file by its path. GetApplicationCategory runs FindCategory
 * inside Guard, so that a failed CheckResult reaches the caller as a result. FindCategory makes
 * sure that the file exists, has the registry turn the path into an application object, and asks
 * the category provider about that object. GetKept supplies both services and keeps them in the
 * members for later calls.
 */
#include "application_categorizer.h"

#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\application_control\\application_categorizer";

// In lower case.
std::u16string IdText(const IApplicationCategorizer::CategoryId& id) {
  return windows::ToLowerCopy(qon::GuidToString(id));
}

}  // namespace

const LogicConstructor kConstructor = Constructs<ApplicationCategorizer>(0x6867BF56);

ApplicationCategorizer::ApplicationCategorizer(LogicEnvironment& environment)
    : Logic(environment, "ApplicationCategorizer") {}

result_t ApplicationCategorizer::GetApplicationCategory(const std::u16string& path,
                                                        CategoryId& category) {
  return Guard([&] { return FindCategory(path, category); });
}

template <class Service>
qon::objptr_t<Service> ApplicationCategorizer::GetKept(qon::objptr_t<Service>& kept,
                                                       qon::ClassId clsid, std::uint32_t line) {
  {
    // The lock isn't held during the lookup below, so two threads may both look a service up on
    // first use. The later one's pointer then replaces the earlier one.
    std::scoped_lock lock(Lock());
    if (kept) return kept;
  }
  qon::objptr_t<Service> service;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), service, clsid), kSource, line);
  std::scoped_lock lock(Lock());
  return kept = service;
}

result_t ApplicationCategorizer::FindCategory(const std::u16string& path, CategoryId& category) {
  const result_t exists = qon::filesystem::CheckExists(path);
  qon::CheckResult(exists, kSource, 36);
  // A failure has already left through CheckResult; another success code than sOk means that there
  // is no such file.
  if (exists != qon::sOk) {
    QON_TRACE(Tracer(), 700) << "Application " << path << " not found ";
    return qon::ePathNotFound;
  }
  qon::objptr_t<qon::IObject> application;
  qon::CheckResult(GetKept(m_registry, 0, 88)->GetApplication(path, application.Ref()), kSource,
                   44);

  qon::objptr_t<product::ICategory> found;
  const auto categories = GetKept(m_categories, product::ICategoryProvider::clsid, 78);
  const result_t categorized = categories->GetCategory(application.Get(), found.Ref());
  qon::CheckResult(categorized, kSource, 48);
  // sFalse is a success code and passes CheckResult, so it needs its own branch before found is
  // used.
  if (categorized == qon::sFalse) {
    QON_TRACE(Tracer(), 700) << "Application " << path << " uncategorized";
    category = kUncategorized;
    return qon::sOk;
  }
  CategoryId id;
  std::u16string name;
  qon::CheckResult(found->GetId(id), kSource, 58);
  qon::CheckResult(found->GetName(name), kSource, 59);
  // Written only after the name was read too: a failure of either call leaves the caller's value
  // as it was.
  category = id;
  QON_TRACE(Tracer(), 700) << "Application " << path << " category id = " << IdText(id)
                           << "; category name = \"" << name << "\"";
  return qon::sOk;
}

}  // namespace bl
