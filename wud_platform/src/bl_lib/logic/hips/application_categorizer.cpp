#include "application_categorizer.h"

#include "qon/filesystem.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<ApplicationCategorizer>(0x6867BF56);

namespace {

constexpr const char* kSource = "logic\\application_control\\application_categorizer";

// Groups of 8, 4, 4, 4 and 12 digits.
std::string IdText(const IApplicationCategorizer::CategoryId& id) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (std::size_t i = 0; i < id.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    text += kDigits[id[i] >> 4];
    text += kDigits[id[i] & 15];
  }
  return text;
}

}  // namespace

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
    std::scoped_lock lock(Lock());
    if (kept) return kept;
  }
  qon::objptr_t<Service> service;
  qon::CheckResult(GetServiceLocator()->GetService(Service::iid, clsid, service.RefVoid()), kSource,
                   line);
  std::scoped_lock lock(Lock());
  return kept = service;
}

result_t ApplicationCategorizer::FindCategory(const std::u16string& path, CategoryId& category) {
  const result_t exists = qon::filesystem::CheckExists(path);
  qon::CheckResult(exists, kSource, 36);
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
  if (categorized == qon::sFalse) {
    QON_TRACE(Tracer(), 700) << "Application " << path << " uncategorized";
    category = kUncategorized;
    return qon::sOk;
  }
  CategoryId id;
  std::u16string name;
  qon::CheckResult(found->GetId(id), kSource, 58);
  qon::CheckResult(found->GetName(name), kSource, 59);
  category = id;
  QON_TRACE(Tracer(), 700) << "Application " << path << " category id = " << IdText(id)
                           << "; category name = \"" << name << "\"";
  return qon::sOk;
}

}  // namespace bl
