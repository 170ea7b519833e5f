// Makes the question to the user about a threat out of what the anti-malware component tells of it.
#pragma once

#include <string>

#include "platform/product/anti_malware.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "qon/record.h"

namespace antimalware::pupware {
// Only references to this type and to the structs below appear in the declarations, so naming them
// is enough here; code that reads their members must include their definitions.
class PupwareDetectEvent;
}

namespace tessel {
struct cAskObjectAction;
struct cPupwareAskAction;
struct ITaskManager;
struct PupwareBrowserChange;
struct PupwareSystemChange;
}  // namespace tessel

namespace bl {

// Actions are masks of product::threat_action.
struct ThreatRequest {
  // All four fields start at zero, so a request that is filled in only in part holds no garbage. A
  // mask of zero names no action.
  std::uint32_t availableActions = 0;
  std::uint32_t allActions = 0;
  std::uint32_t systemCriticalTimeout = 0;
  std::uint32_t defaultAction = 0;
};

// Keeps nothing of a question between calls: the methods are const, and what they work on comes in
// as arguments. The const pointers and the reference also make it impossible to assign one maker
// to another.
class ThreatQuestionMaker {
 public:
  using result_t = qon::result_t;

  // All must live as long.
  ThreatQuestionMaker(qon::IServiceLocator* locator, qon::ITracer* tracer,
                      tessel::ITaskManager& tasks)
      : m_locator(locator), m_tracer(tracer), m_tasks(tasks) {}

  // A kind of tessel::cAskObjectAction: about a threat, or about settings that potentially unwanted
  // software has changed.
  result_t InitAskAction(const ThreatRequest& request, product::IThreatContext& context,
                         qon::anyptr_t& question) const;

 private:
  using PupwareDetect = antimalware::pupware::PupwareDetectEvent;

  result_t InitThreatQuestion(const ThreatRequest& request, product::IThreatContext& context,
                              qon::anyptr_t& question) const;
  result_t InitPupwareQuestion(const ThreatRequest& request, product::IThreatContext& context,
                               qon::anyptr_t& question) const;
  // Declared without its body, so it can be instantiated only where the body is visible.
  template <class Question>
  result_t MakePupwareQuestion(const ThreatRequest& request, product::IThreatContext& context,
                               const PupwareDetect& pupwareDetect, qon::anyptr_t& out) const;
  result_t InitCommonAskActionData(const ThreatRequest& request, product::IThreatContext& context,
                                   tessel::cAskObjectAction& question) const;
  result_t FillTask(tessel::cAskObjectAction& question) const;

  result_t FillApplication(const PupwareDetect& pupwareDetect, std::uint32_t line,
                           tessel::cPupwareAskAction& question) const;
  // The type of the change settles at compile time which of the two overloads runs. The question
  // is const here, so only the change can be written.
  result_t FillChange(const PupwareDetect& pupwareDetect, const tessel::cPupwareAskAction& question,
                      tessel::PupwareBrowserChange& change) const;
  result_t FillChange(const PupwareDetect& pupwareDetect, const tessel::cPupwareAskAction& question,
                      tessel::PupwareSystemChange& change) const;
  std::u16string GetApplicationName(const std::u16string& path) const;

  // The message is a view that owns no text: what it points to must last until the call returns,
  // as a literal does. Left out, it is empty.
  result_t Check(std::uint32_t line, const char* expression, result_t result,
                 std::string_view message = {}) const;

  qon::IServiceLocator* const m_locator;
  qon::ITracer* const m_tracer;
  tessel::ITaskManager& m_tasks;
};

}  // namespace bl
