// Finds out what there is to know of a detected object and of the program that had to do with it.
// What cannot be found out stays empty, and the rest goes on.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "object_content.h"
#include "platform/product/module_info.h"
#include "platform/product/object_services.h"
#include "platform/product/process_monitor.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/task_names.h"

namespace bl {

// A detection, or a question about one.
struct DetectEvent {
  const tessel::cDetectObjectInfo& object;
  const tessel::cWebObjectAskAction* web;  // the same when the web guard tells it, or null
};

struct ObjectInfo {
  bool isWeb = false;
  bool isInMemory = false;
  std::u16string name;      // of the outermost object that holds it
  std::uint32_t index = 0;  // of a script among those of its page
  std::u16string mimeFileName;
  std::u16string referer;
  std::u16string hostAddress;
  std::uint64_t size = 0;
  std::array<std::uint8_t, 16> md5{};
  std::array<std::uint8_t, 32> sha256{};
  std::uint32_t fileType = 0;  // 1 for a program
  std::uint32_t ioFormatId = 0;
};

struct ApplicationInfo {
  std::u16string fileName;
  std::uint64_t size = 0;
  std::array<std::uint8_t, 16> md5{};
};

// Detections of scripts, of downloads and of web pages.
bool IsWebTask(std::u16string_view taskType);

class DetectedObjectReader {
 public:
  DetectedObjectReader(qon::IServiceLocator* locator, qon::ITracer* tracer)
      : m_locator(locator), m_tracer(tracer) {}

  // Looks for the services, once.
  void FindServices();

  // Without a message object for a question about a detection.
  ObjectInfo GatherObjectInformation(const DetectEvent& event, tessel::Object* messageObject) const;
  // A code of the older framework.
  qon::result_t QueryApplicationInfo(std::int64_t processId, ApplicationInfo& application) const;

 private:
  void ReadUserContext(const DetectEvent& event, tessel::Object* messageObject,
                       ObjectInfo& info) const;
  std::u16string ReadContextText(tessel::Object& context, tessel::PropertyId id,
                                 const char* operation) const;
  // The object itself or, when it was unpacked, the outermost one around it.
  tessel::IoObject* FindObjectIo(const tessel::cDetectObjectInfo& object,
                                 tessel::Object* messageObject, std::u16string& name) const;
  OpenedObject OpenByName(const std::u16string& name, bool canProbe) const;
  // Those of the event count if they are of the object that is looked at.
  void FindAttributes(const tessel::cDetectObjectInfo& object, bool areOfObject,
                      tessel::IoObject* io, ObjectInfo& info) const;
  bool ComputeAttributes(tessel::IoObject& io, bool areSupplied, ObjectInfo& info) const;
  std::uint32_t FindFileType(tessel::IoObject* io) const;
  std::uint32_t RecognizeObjectFormat(tessel::IoObject& io) const;
  ApplicationInfo ReadApplicationFile(std::uint32_t processId) const;
  qon::result_t OpenApplicationFile(product::IModuleInfo& file,
                                    qon::objptr_t<qon::IStream>& io) const;

  qon::IServiceLocator* const m_locator;
  qon::ITracer* const m_tracer;
  qon::objptr_t<product::IProcessMonitor> m_processMonitor;
  qon::objptr_t<product::IModuleMd5Provider> m_ioMD5HashProvider;
  tessel::PropertyId m_userContext = 0;
};

}  // namespace bl
