// What stands between the content of a folder and those who ask for it. Each decorator wraps the
// one before, in the order in which they are declared here.
#pragma once

#include "content_source.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl::ipm {

class ContentDecorator : public qon::Object<IContentProvider> {
 public:
  qon::result_t LoadResources(const std::u16string& folder) override {
    return m_inner->LoadResources(folder);
  }
  qon::result_t GetIndex(Response& index) override { return m_inner->GetIndex(index); }
  qon::result_t GetContent(qon::SerialId type, const ContentLocale& locale,
                           qon::anyptr_t& content) override {
    return m_inner->GetContent(type, locale, content);
  }
  qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                std::vector<qon::anyptr_t>& items) override = 0;

 protected:
  explicit ContentDecorator(qon::objptr_t<IContentProvider> inner) : m_inner(std::move(inner)) {}

  const qon::objptr_t<IContentProvider> m_inner;
};

// Some items come in containers. Whoever asks for a list of them gets what the containers hold.
class EliminateContainerDecorator final : public ContentDecorator {
 public:
  explicit EliminateContainerDecorator(qon::objptr_t<IContentProvider> inner)
      : ContentDecorator(std::move(inner)) {}

  qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                std::vector<qon::anyptr_t>& items) override;
};

// Leads to a test server of the user's portal where "%IpmQpxUseTestUrls%" says so.
class QpxDecorator final : public ContentDecorator {
 public:
  QpxDecorator(qon::IServiceLocator* locator, qon::objptr_t<IContentProvider> inner);

  qon::result_t GetContent(qon::SerialId type, const ContentLocale& locale,
                           qon::anyptr_t& content) override;
  qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                std::vector<qon::anyptr_t>& items) override;

 private:
  qon::anyptr_t m_override;  // empty on users' machines
};

// Keeps back what must not be shown.
class DisableShowContentDecorator final : public ContentDecorator {
 public:
  DisableShowContentDecorator(qon::IServiceLocator* locator, qon::objptr_t<IContentProvider> inner);

  qon::result_t GetContent(qon::SerialId type, const ContentLocale& locale,
                           qon::anyptr_t& content) override;
  qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                std::vector<qon::anyptr_t>& items) override;

 private:
  bool IsHidden(const qon::anyptr_t& content);

  const qon::objptr_t<qon::ITracer> m_tracer;
};

}  // namespace bl::ipm
