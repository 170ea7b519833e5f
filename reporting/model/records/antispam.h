// Mail messages that were checked for spam, and links in them.
#pragma once

#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

// Negative values keep their sign in EnumModel::Check: Deleted comes back as the 64-bit -2.
// AntispamAlgorithmEnum has gaps at 1, 12 and 41, so a range test from 0 to 46 would let through
// numbers that EnumModel::Has refuses.
REPORT_ENUM(AntispamMessageCategoryEnum, Deleted = -2, Unknown = -1, NotSpam = 0, ProbableSpam = 1,
            Spam = 2)
REPORT_ENUM(AntispamAlgorithmEnum, Nothing = -100, AddedToWhiteRecipient = -3, HasBeenTrained = -2,
            Training = -1, NeedTraining = 0, WhiteAddress = 2, BlackAddress = 3, WhiteString = 4,
            BlackString = 5, AntiPhishing = 6, WhiteAddressNotFound = 7, BlackAddressNotFound = 8,
            WhiteStringNotFound = 9, BlackStringNotFound = 10, AntiPhishingNotFound = 11,
            Eicar = 13, Banner = 14, BannerNotFound = 15, InvalidHTML = 16,
            InvalidHTMLNotFound = 17, ExternalObj = 18, ExternalObjNotFound = 19, InternalObj = 20,
            InternalObjNotFound = 21, EmptyMessage = 22, EmptyMessageNotFound = 23, NotForMe = 24,
            NotForMeNotFound = 25, NotEnglish = 26, NotEnglishNotFound = 27, RecipLimit = 28,
            RecipLimitNotFound = 29, GSG = 30, PDB = 31, InvalidHTMLUnknownDefsCount = 32,
            InvalidHTMLSeemsColors = 33, InvalidHTMLSmallText = 34,
            InvalidHTMLInvisibleCharCount = 35, InvalidHTMLScripts = 36,
            InvalidHTMLHiddenElements = 37, CannotBeSpam = 38, SpamTest = 39, RecentTerms = 40,
            AntiPhishingHeuristic = 42, AntiPhishingCloud = 43, WMuf_database = 44, WMufCloud = 45,
            WMufWhitelist = 46)
REPORT_ENUM(AntispamMessageProcessedResultEnum, Allowed = 16, Blocked = 32)
REPORT_ENUM(AntispamPhishingDetectTypeEnum, Database = 1, Heuristic = 2, Cloud = 3)
REPORT_ENUM(AntispamMalwareDetectTypeEnum, None = 0, WhiteDatabase = 1, BlackDatabase = 2,
            WhiteUserList = 3, BlackUserList = 4, WhiteCloud = 5, BlackCloud = 6)

struct AntispamMessageProcessedEvent {
  static constexpr qon::SerialId serid = 0x22A21E2C;
  // An untouched record passes for a real one: 0 is NotSpam here and NeedTraining in algorithm, so
  // EnumModel::Check can't tell that they were left unset.
  AntispamMessageCategoryEnum category{};
  AntispamAlgorithmEnum algorithm{};
  std::u16string sender;
  std::u16string subject;
  std::u16string messageId;
  // Programs::FindProcess takes 0 for no process, without a lookup.
  std::uint64_t processId = 0;
  bool flag = false;
  QON_FIELDS(AntispamMessageProcessedEvent, category, algorithm, sender, subject, messageId,
             processId, flag)
};

// Has the same field names in the same order as AntispamMalwareLinkDetectedEvent, but detectType
// draws on another enumeration: 2 is Heuristic here and BlackDatabase there.
struct AntispamPhishingLinkDetectedEvent {
  static constexpr qon::SerialId serid = 0xD4F1504D;
  // 0 is declared neither here nor for detectType, so both need a value before EnumModel::Check
  // accepts them.
  AntispamMessageProcessedResultEnum result{};
  AntispamPhishingDetectTypeEnum detectType{};
  std::uint64_t processId = 0;
  std::u16string url;
  QON_FIELDS(AntispamPhishingLinkDetectedEvent, result, detectType, processId, url)
};

struct AntispamMalwareLinkDetectedEvent {
  static constexpr qon::SerialId serid = 0x3610738D;
  AntispamMessageProcessedResultEnum result{};
  // Unset, this reads None, which is declared; the unset result beside it is 0 and makes
  // EnumModel::Check throw.
  AntispamMalwareDetectTypeEnum detectType{};
  std::uint64_t processId = 0;
  std::u16string url;
  QON_FIELDS(AntispamMalwareLinkDetectedEvent, result, detectType, processId, url)
};

}  // namespace bl::reporting
