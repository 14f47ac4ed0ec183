// The other forms of a value, each made only when it is asked for, and how values compare.
//
// Texts that have to be made live in the run's arena, so they are valid until the rule's evaluation is over.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/rules/value.h"
#include "engine/run/run.h"
#include "engine/values/item_date.h"

namespace weft::engine {

/// Null for NONE and dates. A text is read as its type says, a computed one plainly: digits with a sign and a point.
/// What follows the number in it does not count, and a text without digits is 0, which is told as a loss.
std::optional<Number> NumberOf(Run& run, const Value& value);
std::optional<Decimal> DecimalOf(Run& run, const Value& value);
/// Without its fraction; 0 for what is no number or too great.
int64_t WholeOf(Run& run, const Value& value);
/// Null for what is no date and no time; so also for a computed text, which has no presentation.
std::optional<DateTime> DateOf(Run& run, const Value& value);

/// The value written out, in the character set: items as they stand in their card, computed numbers as "-12.5",
/// computed dates in their own presentation, without one as CCYYMMDD, times as HHMMSS. Raw bytes stay what they are.
std::string_view TextOf(Run& run, const Value& value, CharsetCode charset);
/// The same in the value's own character set, which is the map's native one for numbers and dates.
std::string_view TextOf(Run& run, const Value& value);
/// In a set that a rule names. Latin-1 gets the letters of ASCII items then, too, whose bytes its items take as they
/// are: they may be in the machine's own set, which compiled maps do not tell from it.
std::string_view TextInNamedSet(Run& run, Value value, CharsetCode charset);
CharsetCode CharsetOf(const Run& run, const Value& value);
/// Whether the letters of a text are UTF-8 though its set is a western one, whose items take every byte.
bool HoldsUtf8(Run& run, const Value& value);
/// Whether the value's text can be written in the character set without losing any of it.
bool FitsCharset(Run& run, const Value& value, CharsetCode charset);

/// The set in which two texts are compared: the first one's when it has what the second one holds, else UTF-8.
CharsetCode SetToCompareIn(Run& run, const Value& a, const Value& b);

/// Whether the value can come into a text of that set. One of `isPlain` ASCII stays that: nobody could tell later what
/// other characters it has.
bool CanTakeIn(Run& run, CharsetCode charset, bool isPlain, const Value& more);

// What leaves the map is a text that a rule has made or read, or bytes that it hands on: whole records, answers, what a
// rule has packed or wants in a certain set.

bool LeavesAsBytes(const Value& value);
/// Whether texts that are made of it are bytes, too, unless they need another set.
bool KeepsSet(const Value& value);
/// For files, programs and people: texts in UTF-8.
std::string OutsideText(Run& run, const Value& value);
/// The same for data that somebody keeps: with the byte order mark that they had.
std::string OutsideData(Run& run, const Value& value);
bool IsBehindMark(const Value& value);

/// For other maps, each of which brings texts into the set of its card.
struct HandedText {
    std::string_view bytes;
    CharsetCode charset = kCharsetNative;  ///< native: no text, but bytes that are handed on
};
HandedText TextForMap(Run& run, const Value& value);

/// For messages: "Price '12,50'", or the text alone. Of a long one only the beginning.
std::string ShownValue(Run& run, TypeId type, const Value& value);
/// Tells that a rule made a text with "#" in place of a value.
void TellFilled(std::string_view text, std::string_view why);

/// -1, 0 or 1: as numbers when one of them is a number, as dates when both are, else as texts. NONE equals NONE and
/// comes before everything else.
int CompareValues(Run& run, const Value& a, const Value& b);

// How the items of a map are read, decoded once when the map is loaded. Null for types of another kind.
const NumberFormat* NumberFormatOf(const Run& run, TypeId type);
const DateItem* DateItemOf(const Run& run, TypeId type);
/// What a run knows about dates beyond their text.
const DateRules& DateRulesOf(Run& run);
/// When the run began: it has one time for all its rules.
DateTime TimeOfRun(Run& run);

// Values from their parts.
Value MakeText(std::string_view keptText, CharsetCode charset);  ///< NONE when it is empty
Value MakeBytes(std::string_view keptBytes);                     ///< likewise
/// Plain text (plain_text.h) in the wanted set; in UTF-8 when that is plain ASCII and cannot hold it.
Value MakePlainText(Run& run, std::string_view plain, CharsetCode charset);
/// Text from outside or out of an encoding, whose character set nobody tells: UTF-8 when it is that. Else it is in the
/// map's own set, or, where that is plain ASCII, bytes that go as they are into whatever item takes them.
Value MakeForeignText(Run& run, std::string_view text);
/// A number as rules turn it into a text: ".5", where people, databases and messages get "0.5".
Value MakeNumberText(Run& run, const Value& number);
Value MakeNumber(Number number);
Value MakeWholeNumber(uint64_t number);
Value MakeDate(Run& run, const DateTime& date);
/// A value that somebody else keeps, for the rule that is being evaluated.
Value KeepValue(Run& run, Value value);
/// Data of that type, and the object that they belong to when there is one.
Value ReadItem(Run& run, TypeId type, std::string_view text, Card* card = nullptr, ObjectRef object = {});
/// NONE when the object is empty, unless the card says that empty items are present.
Value ReadObject(Run& run, Card& card, ObjectRef object);
/// The same for whoever copies objects: a large text stays in the card, for ReadObject or Card::Piece.
Value FindObject(Run& run, Card& card, ObjectRef object);

}  // namespace weft::engine
