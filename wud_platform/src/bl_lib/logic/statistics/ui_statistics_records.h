// What the user has seen and done in the user interface, in batches of one kind each.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/record.h"

namespace bl {

// Stays empty while items are collected; StatisticsSender fills it just before a batch goes out,
// so it describes the moment of sending.
struct UiStatisticsHeader {
  static constexpr qon::SerialId serid = 0x5C1E0B80;
  std::string os_version;
  std::string os_sp;
  std::string product_localization;
  qon::DateValue install_date;
  bool is_interactive = false;
  qon::Blob machine_id;
  // The fields are part of every batch packet, and the checksums in the records test depend on
  // their order and widths. The same holds for the items below.
  QON_FIELDS(UiStatisticsHeader, os_version, os_sp, product_localization, install_date,
             is_interactive, machine_id)
};

// The store searches page for "Product_Notification" to count such views apart.
struct PageNavigationItem {
  static constexpr qon::SerialId serid = 0x5C1E0B81;
  std::string page;
  qon::DateValue time;
  QON_FIELDS(PageNavigationItem, page, time)
};
struct ClickItem {
  static constexpr qon::SerialId serid = 0x5C1E0B82;
  std::string click;
  qon::DateValue time;
  QON_FIELDS(ClickItem, click, time)
};
// These items are strings within one alert, not the items of a batch.
struct AlertItem {
  static constexpr qon::SerialId serid = 0x5C1E0B83;
  std::string text1;
  std::string text2;
  std::vector<std::string> items;
  qon::DateValue time;
  QON_FIELDS(AlertItem, text1, text2, items, time)
};
// Both values are variants, so that one item type serves settings whose values differ in type.
struct SettingsChangeItem {
  static constexpr qon::SerialId serid = 0x5C1E0B84;
  std::string name;
  qon::variant_t from;
  qon::variant_t to;
  qon::DateValue time;
  QON_FIELDS(SettingsChangeItem, name, from, to, time)
};
struct NotificationItem {
  static constexpr qon::SerialId serid = 0x5C1E0B85;
  std::vector<std::string> items;
  qon::DateValue time;
  QON_FIELDS(NotificationItem, items, time)
};

// Not a record itself, as it has no serid and no QON_FIELDS; each batch below lists the inherited
// members under its own id. Item lets the store and the sender derive the element type from the
// batch type.
template <class ItemRecord>
struct UiStatisticsBatch {
  using Item = ItemRecord;
  UiStatisticsHeader header;
  std::vector<Item> items;
};
// The number only marks the batch in traces, while the serid gives the name under which the host
// is asked. The id must stay, as the records test looks the type up by it.
struct PageNavigationBatch : UiStatisticsBatch<PageNavigationItem> {
  static constexpr int number = 1;
  static constexpr qon::SerialId serid = 0x6FA09683;
  QON_FIELDS(PageNavigationBatch, header, items)
};
struct ClickBatch : UiStatisticsBatch<ClickItem> {
  static constexpr int number = 2;
  static constexpr qon::SerialId serid = 0x4BD546C1;
  QON_FIELDS(ClickBatch, header, items)
};
struct AlertBatch : UiStatisticsBatch<AlertItem> {
  static constexpr int number = 3;
  static constexpr qon::SerialId serid = 0xA32B72CD;
  QON_FIELDS(AlertBatch, header, items)
};
struct SettingsChangeBatch : UiStatisticsBatch<SettingsChangeItem> {
  static constexpr int number = 4;
  static constexpr qon::SerialId serid = 0x162E2299;
  QON_FIELDS(SettingsChangeBatch, header, items)
};
struct NotificationBatch : UiStatisticsBatch<NotificationItem> {
  static constexpr int number = 5;
  static constexpr qon::SerialId serid = 0x5EE8D257;
  QON_FIELDS(NotificationBatch, header, items)
};

}  // namespace bl
