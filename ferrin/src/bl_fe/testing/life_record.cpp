#include "ferrin/src/bl_fe/testing/life_record.h"

#include <unistd.h>

#include <algorithm>
#include <set>

#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/testing/self_defence.h"
#include "platform/testing/settings.h"

namespace bl {
namespace {

// What differs from life to life: times by which something was late, and what is encrypted or only
// marks a change.
bool IsOfThisLifeOnly(const std::string& member) {
  return member == "stateTime" || member == "flags" || member == "ProxyPassword";
}

std::string NameOf(const qon::StorageContent& record) {
  for (const auto& member : record.members) {
    const auto* const name = member.name == "name" ? member.value.GetIf<std::u16string>() : nullptr;
    if (name) return '/' + qon::ToUtf8(*name);
  }
  return {};
}

std::string DescribeValue(const qon::variant_t& value) {
  return fake::ToJson({.isList = true, .members = {{"", value, nullptr}}});
}

// A line for each value: "/profiles/0/Updater/state = [160]".
void Describe(const qon::StorageContent& content, const std::string& path, Lines& lines) {
  int number = 0;
  for (const auto& member : content.members) {
    const std::string inner =
        path + '/' + (content.isList ? std::to_string(number++) : member.name);
    if (member.node) {
      Describe(*member.node, inner + NameOf(*member.node), lines);
    } else if (member.name == "due" || member.name == "firstRunTime") {
      // A start that the host has put off by a second puts off what follows from it. The leading
      // digits count quarters of an hour.
      lines.push_back(inner + " = " + DescribeValue(member.value).substr(0, 9));
    } else if (!IsOfThisLifeOnly(member.name)) {
      lines.push_back(inner + " = " + DescribeValue(member.value));
    }
  }
}

void TellOrders(MachineLife& life, const Tell& tell) {
  const std::string self = std::to_string(getpid());
  std::set<std::string> orders;  // whatever the number of times
  for (std::string order : life.product.calls->Take()) {
    if (order.starts_with("SetSafeScanMode ")) continue;  // one start in ten thousand goes without
    if (const auto at = order.find(self); at != order.npos) order.replace(at, self.size(), "self");
    orders.insert("order " + order);
  }
  for (const std::string& order : orders) tell(order);
}

}  // namespace

void LiveFourDays(MachineLife& life, const std::function<void(int)>& begin,
                  const std::function<void(int)>& end) {
  while (life.Day() < 4) {
    const int day = life.Day() + 1;
    begin(day);
    life.LiveADay();
    end(day);
  }
}

void TellOfOneMoreDay(MachineLife& life, const Tell& tell) {
  life.product.calls->Take();
  life.LiveADay();
  life.LiveAMoment();  // for what a start that was put off by a second does a second later
  TellOrders(life, tell);
  tell("picture " + life.Picture());
  tell("minutes to the next update " + std::to_string(life.MinutesToNextUpdate()));
  tell("self-defence " + std::to_string(life.product.Get<fake::SelfDefence>().isEnabled.load()));
  Lines memory;
  qon::StorageContent tasks;
  fake::FromXml(life.product.tasks.Save(), tasks);
  Describe(tasks, "", memory);
  for (const auto& [service, settings] : life.product.Get<fake::Settings>().All()) {
    qon::StorageContent content;
    fake::ToContent(settings, content);
    Describe(content, qon::ToUtf8(service), memory);
  }
  for (const std::string& line : memory) tell(line);
  // At last, as the clock moves on until they are there.
  tell("reported updates " + std::to_string(life.CountReportedUpdates(12)));
}

Lines Compare(const Lines& healthy, const Lines& life) {
  Lines missing, added;
  std::ranges::set_difference(healthy, life, std::back_inserter(missing));
  std::ranges::set_difference(life, healthy, std::back_inserter(added));
  std::erase_if(missing, [](const std::string& line) { return line.starts_with(kNoted); });
  for (std::string& line : added) missing.push_back("instead: " + line);
  return missing;
}

}  // namespace bl
