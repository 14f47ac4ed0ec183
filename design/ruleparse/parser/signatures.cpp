/*
 * Joins a table of descriptions in words with the opcode table, to tell what the built-in rule
 * functions take and give. FindSignature looks a token up by binary search, so the table must stay
 * in ascending opcode order. FillSignature and ParameterText both start from it: FillSignature
 * adds the keyword, result kind and operand count of the opcode, while ParameterText uses the
 * operand count only as a limit. The table is constant and the functions keep no state between
 * calls, so they may be called in any order.
 */
#include "design/ruleparse/parser/signatures.h"

#include <algorithm>

#include "formats/opcodes.h"
#include "host/texts.h"

namespace weft::ruleparse {
namespace {

using enum ValueKind;

/// What people read about a function; descriptions in brackets belong to parameters that may be left out. The kind of
/// the result and the number of parameters are the opcode's.
struct SignatureRow {
    // The search key: its numeric value decides where the row belongs in the table. Two rows must
    // not share it, since the search would stop at the first of them.
    Opcode function;
    // Points at a string literal, so FillSignature can hand out the pointer without a copy and
    // nobody has to free it.
    const char16_t* result;
    struct {
        // The Optional kinds tell code that a parameter may be left out. Brackets in the text are
        // for people only, and an optional parameter may lack them, as the second one of TrimLeft
        // does.
        ValueKind kind;
        // Null in slots that a row does not fill, because the rest of the array is
        // zero-initialised. The row of Abs describes one parameter, so the texts at indexes 1 to 3
        // are null.
        const char16_t* text;
    } parameters[FunctionSignature::kMaxParameters];
};

// Rows must ascend by the number of their opcode, not by name or topic. A row in the wrong place
// still compiles, but the binary search may then miss it or its neighbours. A new row should
// describe as many parameters as the opcode table counts operands for it, because readers go by
// that count. More than four do not compile; JExit uses all four.
constexpr SignatureRow kSignatures[] = {
    {Opcode::Index, u"whole number", {{Object, u"object of a series"}}},
    {Opcode::GetFileName, u"name of the resource", {{Any, u"card"}}},
    {Opcode::Abs, u"number", {{Number, u"number"}}},
    {Opcode::All, u"condition", {{Condition, u"series of conditions"}}},
    {Opcode::Count, u"count", {{Object, u"series"}}},
    {Opcode::CurrentDate, u"current date", {}},
    {Opcode::CurrentTime, u"current time", {}},
    {Opcode::DateToText, u"text", {{Date, u"date"}}},
    {Opcode::DdeQuery, u"text", {{Text, u"program or library"}, {Text, u"topic"}, {Text, u"item"}}},
    {Opcode::Extract, u"series of objects", {{Object, u"series"}, {Condition, u"condition for an object"}}},
    {Opcode::Find,
     u"position",
     {{Text, u"text to find"}, {Text, u"text to search"}, {OptionalNumber, u"[first position]"}}},
    {Opcode::If, u"chosen value", {{Condition, u"condition"}, {Any, u"value when true"}, {Any, u"value when false"}}},
    {Opcode::Int, u"whole number", {{Number, u"number"}}},
    {Opcode::IsNumber, u"condition", {{Text, u"text"}}},
    {Opcode::Lookup,
     u"first object that meets the condition",
     {{Object, u"series"}, {Condition, u"condition for an object"}}},
    {Opcode::MaxOp, u"greatest value", {{Any, u"series"}}},
    {Opcode::MemberOp, u"condition", {{Object, u"object"}, {Object, u"series to search"}}},
    {Opcode::Mid, u"part of the text", {{Text, u"text"}, {Number, u"first position"}, {Number, u"whole number"}}},
    {Opcode::MinOp, u"smallest value", {{Any, u"series"}}},
    {Opcode::Not, u"condition", {{Condition, u"condition"}}},
    {Opcode::NumberToText, u"text", {{Number, u"number"}}},
    {Opcode::Or, u"condition", {{Condition, u"series of conditions"}}},
    {Opcode::RightOp, u"part of the text", {{Text, u"text"}, {Number, u"whole number"}}},
    {Opcode::Round, u"rounded number", {{Number, u"number"}, {OptionalNumber, u"[decimal places]"}}},
    {Opcode::Sqrt, u"square root", {{Number, u"number"}}},
    {Opcode::Sum, u"sum", {{Number, u"series of numbers"}}},
    {Opcode::TimeToText, u"text", {{Time, u"time"}}},
    {Opcode::When,
     u"condition",
     {{Condition, u"condition"},
      {Condition, u"condition to test then"},
      {OptionalCondition, u"[condition to test otherwise]"}}},
    {Opcode::Unique, u"series of objects", {{Object, u"series"}}},
    {Opcode::LeftOp, u"part of the text", {{Text, u"text"}, {Number, u"whole number"}}},
    {Opcode::RejectOp, u"rejected data", {{Object, u"series"}}},
    {Opcode::Mod, u"remainder", {{Number, u"number"}, {Number, u"divisor"}}},
    {Opcode::TextToDate, u"date", {{Text, u"text"}}},
    {Opcode::TextToNumber, u"whole number", {{Text, u"text"}}},
    {Opcode::TextToTime, u"time", {{Text, u"text"}}},
    {Opcode::Truncate, u"rounded number", {{Number, u"number"}, {OptionalNumber, u"[decimal places]"}}},
    {Opcode::SizeOp, u"whole number", {{Object, u"object"}}},
    {Opcode::Present, u"condition", {{Object, u"object"}}},
    {Opcode::PartitionOp, u"condition", {{Object, u"partitioned object"}, {Object, u"partition"}}},
    {Opcode::Absent, u"condition", {{Object, u"object"}}},
    {Opcode::AddDays, u"date", {{Date, u"date"}, {Number, u"whole number"}}},
    {Opcode::FromBaseTen, u"text", {{Number, u"decimal number"}, {Number, u"new base"}}},
    {Opcode::ToBaseTen, u"whole number", {{Text, u"text of the number"}, {Number, u"base of the number"}}},
    {Opcode::Pack, u"text", {{Number, u"whole number"}}},
    {Opcode::Unpack, u"whole number", {{Text, u"coded text"}}},
    {Opcode::ReverseByte, u"changed value", {{Any, u"object"}}},
    {Opcode::SetOff, u"number", {{Number, u"number"}, {Number, u"number"}}},
    {Opcode::SetOn, u"number", {{Number, u"number"}, {Number, u"number"}}},
    {Opcode::TestOff, u"condition", {{Number, u"number"}, {Number, u"number"}}},
    {Opcode::TestOn, u"condition", {{Number, u"number"}, {Number, u"number"}}},
    {Opcode::Zone, u"text", {{Number, u"whole number"}, {Number, u"whole number"}}},
    {Opcode::Unzone, u"whole number", {{Text, u"coded text"}}},
    {Opcode::Choose, u"chosen objects", {{Object, u"series"}, {Number, u"series of numbers"}}},
    {Opcode::UpperCase, u"text", {{Text, u"text"}}},
    {Opcode::LowerCase, u"text", {{Text, u"text"}}},
    {Opcode::Symbol, u"text", {{Number, u"number"}}},
    {Opcode::DateToNumber, u"count", {{Date, u"date"}}},
    {Opcode::NumberToDate, u"date", {{Number, u"number"}}},
    {Opcode::Either, u"first argument that is present", {{Any, u"object"}, {Any, u"value to use otherwise"}}},
    {Opcode::Exit, u"text", {{Text, u"program or library"}, {Text, u"function or parameters"}, {Text, u"text"}}},
    {Opcode::SearchUp,
     u"object found",
     {{Object, u"series of objects to return"}, {Object, u"series sorted upwards"}, {Any, u"value to match"}}},
    {Opcode::SearchDown,
     u"object found",
     {{Object, u"series of objects to return"}, {Object, u"series sorted downwards"}, {Any, u"value to match"}}},
    {Opcode::Squeeze, u"changed value", {{Text, u"text"}, {Text, u"character to squeeze"}}},
    {Opcode::Substitute, u"text", {{Text, u"text"}, {Text, u"text to replace"}, {Text, u"new text"}}},
    {Opcode::LeaveAlpha, u"text", {{Text, u"text"}}},
    {Opcode::LeaveNum, u"text", {{Text, u"text"}}},
    {Opcode::LeaveAlphaNum, u"text", {{Text, u"text"}}},
    {Opcode::LeavePrint, u"text", {{Text, u"text"}}},
    {Opcode::TrimLeft, u"text", {{Text, u"text"}, {OptionalText, u"text"}}},
    {Opcode::TrimRight, u"text", {{Text, u"text"}, {OptionalText, u"text"}}},
    {Opcode::TextOp, u"text", {{Object, u"object"}}},
    {Opcode::ConvertOp, u"bytes", {{Stream, u"bytes"}, {Stream, u"bytes"}}},
    {Opcode::SeriesToText, u"text", {{Any, u"series"}}},
    {Opcode::BcdToInt, u"number", {{Text, u"text"}, {Number, u"whole number"}}},
    {Opcode::BcdToText, u"text", {{Text, u"text"}}},
    {Opcode::DbQueryOp, u"text", {{Text, u"database command"}, {Text, u"database"}, {OptionalText, u"[parameters]"}}},
    {Opcode::GetAndSet,
     u"value before the change",
     {{Any, u"object to read"}, {Any, u"new value"}, {Number, u"whole number"}}},
    {Opcode::RunOp, u"text", {{Text, u"map"}, {OptionalText, u"[options]"}}},
    {Opcode::ContainsErrors, u"condition", {{Object, u"object"}}},
    {Opcode::Clone, u"series of objects", {{Object, u"series"}, {Number, u"number"}}},
    {Opcode::IndexAbs, u"whole number", {{Object, u"object of a series"}}},
    {Opcode::BcdToHex, u"text", {{Text, u"text"}, {Number, u"whole number"}}},
    {Opcode::DbLookupOp, u"text", {{Text, u"database command"}, {Text, u"database"}, {OptionalText, u"[parameters]"}}},
    {Opcode::TextToBcd, u"text", {{Text, u"text"}}},
    {Opcode::IsError, u"condition", {{Object, u"object"}}},
    {Opcode::GetDirectory, u"folder", {{Any, u"card"}}},
    {Opcode::ProperCase, u"text", {{Text, u"text"}}},
    {Opcode::WordOp, u"text", {{Text, u"text"}, {Text, u"text"}, {Number, u"whole number"}}},
    {Opcode::GetPartitionName, u"partitioned object", {{Any, u"partitioned object"}}},
    {Opcode::CountString, u"count", {{Text, u"text"}, {Text, u"text"}}},
    {Opcode::GetResourceName, u"name of the resource", {{Any, u"card"}}},
    {Opcode::IsAlpha, u"condition", {{Text, u"text"}}},
    {Opcode::IsLower, u"condition", {{Text, u"text"}}},
    {Opcode::IsUpper, u"condition", {{Text, u"text"}}},
    {Opcode::SortUp, u"series of objects", {{Object, u"series"}}},
    {Opcode::SortDown, u"series of objects", {{Object, u"series"}}},
    {Opcode::OnError, u"condition", {{Condition, u"series of conditions"}, {Text, u"text"}}},
    {Opcode::OffsetOp, u"whole number", {{Object, u"object"}}},
    {Opcode::Package, u"text", {{Object, u"partitioned object"}}},
    {Opcode::HexTextToStream, u"bytes", {{Text, u"coded text"}}},
    {Opcode::FillRight, u"text", {{Text, u"text"}, {Text, u"text"}, {Number, u"whole number"}}},
    {Opcode::FillLeft, u"text", {{Text, u"text"}, {Text, u"text"}, {Number, u"whole number"}}},
    {Opcode::GetOp, u"text", {{Text, u"text"}, {Text, u"text"}, {OptionalText, u"text"}}},
    {Opcode::PutOp, u"nothing", {{Text, u"text"}, {Text, u"text"}, {Text, u"text"}}},
    {Opcode::Fail, u"nothing", {{Text, u"text"}}},
    {Opcode::FromDateTime, u"text", {{Date, u"date"}, {OptionalText, u"text"}}},
    {Opcode::FromNumber, u"text", {{Number, u"number"}, {OptionalText, u"text"}}},
    {Opcode::LastErrorCode, u"text", {}},
    {Opcode::LastErrorMsg, u"text", {}},
    {Opcode::Valid, u"object when it is valid", {{Object, u"object"}, {Text, u"text"}}},
    {Opcode::CurrentDateTime, u"current date and time", {{OptionalText, u"text"}}},
    {Opcode::ToDateTime, u"date", {{Any, u"object"}, {OptionalText, u"text"}}},
    {Opcode::ToNumber, u"number", {{Any, u"object"}, {OptionalText, u"text"}}},
    {Opcode::AddHours, u"time", {{Time, u"time"}, {Number, u"whole number"}}},
    {Opcode::AddMinutes, u"time", {{Time, u"time"}, {Number, u"whole number"}}},
    {Opcode::Reformat, u"partitioned object", {{Any, u"partitioned object"}}},
    {Opcode::Default, u"partitioned object", {{Any, u"partitioned object"}}},
    {Opcode::EchoIn, u"text", {{Number, u"number"}, {Text, u"text"}}},
    {Opcode::CountAbs, u"count", {{Object, u"series"}}},
    {Opcode::StreamToHexText, u"coded text", {{Stream, u"bytes"}}},
    {Opcode::CTextOp, u"text", {{Object, u"object"}, {Text, u"text"}}},
    {Opcode::CPackage, u"text", {{Object, u"object"}, {Text, u"text"}}},
    {Opcode::CSeriesToText, u"text", {{Any, u"series"}, {Text, u"text"}}},
    {Opcode::HandleIn, u"text", {{Number, u"number"}, {Text, u"text"}}},
    {Opcode::Base64ToText, u"text", {{Text, u"text"}}},
    {Opcode::TextToBase64, u"text", {{Text, u"text"}}},
    {Opcode::QuotedToText, u"text", {{Text, u"text"}}},
    {Opcode::TextToQuoted, u"text", {{Text, u"text"}}},
    {Opcode::JExit,
     u"text",
     {{Text, u"program or library"},
      {Text, u"function or parameters"},
      {OptionalText, u"text"},
      {OptionalText, u"text"}}},
    {Opcode::CSizeOp, u"whole number", {{Object, u"object"}}},
    {Opcode::SetLogicalOrder, u"text", {{Object, u"object"}, {Text, u"text"}}},
    {Opcode::SetVisualOrder, u"text", {{Object, u"object"}, {Text, u"text"}}},
    {Opcode::SetOrientationLtr, u"text", {{Object, u"object"}, {Text, u"text"}}},
    {Opcode::SetOrientationRtl, u"text", {{Object, u"object"}, {Text, u"text"}}},
    {Opcode::SetTextShaping, u"text", {{Text, u"text"}}},
    {Opcode::SetTextShapingOff, u"text", {{Text, u"text"}}},
    {Opcode::SizeNextComponent, u"whole number", {}},
    {Opcode::GetXmlErrorMsg, u"text", {{Number, u"number"}}},
    {Opcode::NormXml, u"series of objects", {{Object, u"series"}}},
};

// Returns a pointer into the constant table, which stays valid for good, or null when no row has
// this number. It takes the token as a full int, so a negative or very large number is compared as
// it is and not first cut to 16 bits.
const SignatureRow* FindSignature(int token) {
    // Finds the first row whose number is not below the token. With rows numbered 10, 20 and 30,
    // token 20 gives row 20, token 25 gives row 30, and token 31 gives the end of the table.
    const auto row =
        std::lower_bound(std::begin(kSignatures), std::end(kSignatures), token,
                         [](const SignatureRow& r, int number) { return static_cast<int>(r.function) < number; });
    // The search gives a neighbour when the token has no row, as with 25 above, so the numbers
    // must be compared again. The test for the end has to come first, because there is no row to
    // read there.
    return row != std::end(kSignatures) && static_cast<int>(row->function) == token ? row : nullptr;
}

}  // namespace

// Takes descriptions and parameter kinds from the row, but the name, result kind and number of
// parameters from the opcode table. The two tables must therefore agree on each function; a change
// to an opcode's operands needs a matching change to its row.
bool FillSignature(int token, FunctionSignature& signature) {
    // Cleared before the lookup, so that a failed call leaves no data of an earlier one. The zeros
    // also end the name and fill the parameter slots that the loop does not reach.
    signature = {};
    const SignatureRow* row = FindSignature(token);
    if (!row) return false;
    // The result is used without a null check, so each opcode in kSignatures must also be in the
    // opcode table. Narrowing the token is left until here, when it is known to equal the number
    // of a row.
    const OpcodeInfo& info = *FindOpcode(static_cast<uint16_t>(token));
    const std::string_view name = info.Keyword();
    // Widens the keyword unit by unit, which fits plain ASCII names. No terminator is written; it
    // comes from the clearing above, so a keyword may have at most 24 characters in the 25 units
    // of the name.
    std::copy(name.begin(), name.end(), signature.name);
    signature.returnKind = static_cast<int32_t>(info.result);
    signature.returnText = row->result;
    signature.parameterCount = info.operands;
    // Runs to the opcode's operand count, not to the number of texts in the row. The count must
    // not exceed kMaxParameters, the size of the arrays on both sides. A row with fewer
    // descriptions than operands would pass on a null text and a kind of 0.
    for (size_t i = 0; i < info.operands; ++i) {
        signature.parameterKinds[i] = static_cast<int32_t>(row->parameters[i].kind);
        signature.parameterTexts[i] = row->parameters[i].text;
    }
    return true;
}

// Falls back to a general word instead of failing, so callers can put the answer into a sentence
// without checking it.
std::u16string_view ParameterText(int function, int parameter) {
    // Only the first three parameters get their own words here. The fourth parameter of JExit is
    // reported as "parameter", although FillSignature gives the text of its row.
    constexpr int kDescribed = 3;
    const SignatureRow* row = FindSignature(function);
    // The order matters: OperandCount is asked only after a row was found, so the cast never meets
    // an unknown token. Numbers below 1 are turned away because the index below would be negative,
    // and numbers above the operand count because their slots may hold null, from which no view
    // can be made.
    if (!row || parameter < 1 || parameter > kDescribed ||
        parameter > static_cast<int>(OperandCount(static_cast<uint16_t>(function))))
        return u"parameter";
    // Parameters count from 1 and the array from 0: parameter 2 of Mid reads index 1, "first
    // position".
    return row->parameters[parameter - 1].text;
}

}  // namespace weft::ruleparse
