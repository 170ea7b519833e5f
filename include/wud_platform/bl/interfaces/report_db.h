// The older store of reports and cached objects. It has parts, each known by its name, and keeps
// each part within its limits. All operations answer "not initialized" while there is no database;
// other failures are codes of the older framework.
#pragma once

#include <span>
#include <string>

#include "qon/object.h"

namespace bl {

struct IReportDb : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBD7DEE72;
  using Bytes = std::span<const std::uint8_t>;
  enum DataKind : std::uint32_t { kValue = 1, kEntryInfo = 2 };

  // Opens or creates a part. The parameter counts on the first call for the part.
  virtual qon::result_t InitDB(const char* part, std::uint32_t parameter) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Reserved4() { return qon::eNotImplemented; }
  virtual qon::result_t PutObjectData(std::uint64_t objectId, Bytes data, DataKind kind) {
    return qon::eNotImplemented;
  }
  // An empty buffer asks for the size only.
  virtual qon::result_t GetObjectData(std::uint64_t objectId, std::span<std::uint8_t> buffer,
                                      std::uint32_t& size, DataKind kind) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Reserved7() { return qon::eNotImplemented; }
  virtual qon::result_t Reserved8() { return qon::eNotImplemented; }
  virtual std::uint32_t GetProductLimit() { return 0; }
  virtual std::uint32_t GetAppStatisticDays() { return 0; }
  virtual qon::result_t Reserved11() { return qon::eNotImplemented; }
  virtual qon::result_t Reserved12() { return qon::eNotImplemented; }
  virtual qon::result_t FindObject(const char* part, Bytes key, bool create,
                                   std::uint64_t& objectId) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetObjectCount(const char* part, std::uint32_t& count) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetSizeLimit(const char* part, std::uint32_t megabytes) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetAgeLimit(const char* part, std::uint32_t days) {
    return qon::eNotImplemented;
  }
  // Further limits, whose meaning is the database's.
  virtual qon::result_t SetSizeLimit2(const char* part, std::uint32_t megabytes) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetAgeLimit2(const char* part, std::uint32_t days) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetRecordsLimit(const char* part, std::uint64_t count) {
    return qon::eNotImplemented;
  }
};

struct IReportDbPartIds : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF885FFEA;
  virtual qon::result_t GetPartId(const std::string& name, std::uint32_t& id) {
    return qon::eNotImplemented;
  }
};

struct IReportDbState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB2C8C2AC;
  // Whether a damaged database was thrown away at this start.
  virtual bool IsDataCorrupted() { return false; }
};

}  // namespace bl
