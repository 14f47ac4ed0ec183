// Counts what went wrong in one run and writes it down.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "design/treesmith/treesmith.h"

namespace weft::treesmith {

/// By number, as texts/root.txt has them.
enum Message : int32_t {
    kTooLong = 1,
    kMisplaced = 2,
    kTreeNotCreated = 3,
    kNoRoot = 4,
    kDescription = 5,
    kNoSuchType = 6,
    kTypeNotAdded = 7,
    kUnknownWord = 8,
    kNoMemory = 9,
    kNotClosed = 10,
    kTreeNotOpened = 11,
    kTypeInfo = 12,
    kDelimiter = 15,
    kImplied = 16,
    kComponent = 17,
    kCancelled = 18,
    kInitiator = 19,
    kTerminator = 20,
    kRelease = 21,
    kRestrictionsStay = 22,
    kComponentsStay = 23,
    kRestriction = 24,
    kSubtype = 25,
    kNoInitiator = 27,
    kNoTerminator = 28,
    kNoRelease = 29,
    kRedefined = 34,
    kWrongParent = 35,
    kPathTooLong = 36,
    kExistingInfo = 37,
    kNotSaved = 39,
    kRule = 40,
    kAnalysisErrors = 42,
    kAnalysisWarnings = 43,
    kWildcards = 44,
    kTypeName = 46,
    kUnknownOption = 48,
    kUnknownProperty = 49,
    kTypeExists = 50,
    kDateFormat = 51,
    kNumberFormat = 52,
    kSyntaxFormat = 53,
    kItemFormat = 54,
    kLocation = 56,
    kEmptyValue = 57,
    kNoEmptyValue = 58,
    kXmlFirstName = 59,
    kXmlSecondName = 60,
    kXmlKind = 61,
    kXmlStatement = 62,
    kGroupUnread = 63,
    kForeignFile = 64,
    kSecondTree = 65,
    kTextCut = 66,
    kRangeOfValues = 67,
    kNoTree = 68,
    kEscapedLetter = 69,
    kStrayBracket = 70,
};

class MessageLog {
  public:
    MessageLog();

    /// `what` the message is about, the last field when it is not given.
    void Report(Message message, std::string_view what = {});
    /// A failure before the first statement.
    void ReportUnread(std::string_view text);
    /// In place of all that an earlier run has left.
    void ReportForeignScript();
    /// What the analysis of a tree found; it is in its report and only passed on.
    void PassOn(std::string_view text) const { Tell(std::string(text).c_str()); }
    void TellProgress() const { Tell(nullptr); }

    uint16_t Errors() const { return errors_; }
    uint16_t Warnings() const { return warnings_; }

    uint32_t line = 1;
    std::string field;  ///< the last that was read

  private:
    void Write(bool isError, const std::string& text);
    void Tell(const char* message) const;

    std::string path_;
    uint16_t errors_ = 0, warnings_ = 0;
};

std::string MessageText(const std::string& key);

}  // namespace weft::treesmith
