#include "design/ruleparse/parser/signatures.h"

#include <algorithm>

#include "design/ruleparse/parser/rule_messages.h"
#include "formats/opcodes.h"
#include "host/texts.h"

namespace weft::ruleparse {
namespace {

using enum ValueKind;

/// Kinds and the numbers of their descriptions. The kind of the result and the number of parameters are the opcode's.
struct SignatureRow {
    Opcode function;
    int result;
    struct {
        ValueKind kind;
        int text;
    } parameters[FunctionSignature::kMaxParameters];
};

constexpr SignatureRow kSignatures[] = {
    {Opcode::Index, 1017, {{Object, 1029}}},
    {Opcode::GetFileName, 1012, {{Any, 1084}}},
    {Opcode::Abs, 1061, {{Number, 1060}}},
    {Opcode::All, 1003, {{Condition, 1035}}},
    {Opcode::Count, 1018, {{Object, 1037}}},
    {Opcode::CurrentDate, 1006, {}},
    {Opcode::CurrentTime, 1007, {}},
    {Opcode::DateToText, 1070, {{Date, 1047}}},
    {Opcode::DdeQuery, 1070, {{Text, 1042}, {Text, 1073}, {Text, 1059}}},
    {Opcode::Extract, 1034, {{Object, 1037}, {Condition, 1046}}},
    {Opcode::Find, 1031, {{Text, 1051}, {Text, 1075}, {OptionalNumber, 1088}}},
    {Opcode::If, 1033, {{Condition, 1045}, {Any, 1055}, {Any, 1054}}},
    {Opcode::Int, 1017, {{Number, 1060}}},
    {Opcode::IsNumber, 1003, {{Text, 1069}}},
    {Opcode::Lookup, 1014, {{Object, 1037}, {Condition, 1046}}},
    {Opcode::MaxOp, 1022, {{Any, 1037}}},
    {Opcode::MemberOp, 1003, {{Object, 1062}, {Object, 1038}}},
    {Opcode::Mid, 1076, {{Text, 1069}, {Number, 1068}, {Number, 1057}}},
    {Opcode::MinOp, 1024, {{Any, 1037}}},
    {Opcode::Not, 1003, {{Condition, 1045}}},
    {Opcode::NumberToText, 1070, {{Number, 1060}}},
    {Opcode::Or, 1003, {{Condition, 1035}}},
    {Opcode::RightOp, 1076, {{Text, 1069}, {Number, 1057}}},
    {Opcode::Round, 1028, {{Number, 1060}, {OptionalNumber, 1086}}},
    {Opcode::Sqrt, 1078, {{Number, 1060}}},
    {Opcode::Sum, 1027, {{Number, 1036}}},
    {Opcode::TimeToText, 1070, {{Time, 1071}}},
    {Opcode::When, 1003, {{Condition, 1045}, {Condition, 1074}, {OptionalCondition, 1087}}},
    {Opcode::Unique, 1034, {{Object, 1037}}},
    {Opcode::LeftOp, 1076, {{Text, 1069}, {Number, 1057}}},
    {Opcode::RejectOp, 1040, {{Object, 1037}}},
    {Opcode::Mod, 1025, {{Number, 1060}, {Number, 1049}}},
    {Opcode::TextToDate, 1048, {{Text, 1069}}},
    {Opcode::TextToNumber, 1017, {{Text, 1069}}},
    {Opcode::TextToTime, 1072, {{Text, 1069}}},
    {Opcode::Truncate, 1028, {{Number, 1060}, {OptionalNumber, 1086}}},
    {Opcode::SizeOp, 1017, {{Object, 1062}}},
    {Opcode::Present, 1003, {{Object, 1062}}},
    {Opcode::PartitionOp, 1003, {{Object, 1063}, {Object, 1066}}},
    {Opcode::Absent, 1003, {{Object, 1062}}},
    {Opcode::AddDays, 1048, {{Date, 1047}, {Number, 1057}}},
    {Opcode::FromBaseTen, 1070, {{Number, 1067}, {Number, 1082}}},
    {Opcode::ToBaseTen, 1017, {{Text, 1041}, {Number, 1016}}},
    {Opcode::Pack, 1070, {{Number, 1057}}},
    {Opcode::Unpack, 1017, {{Text, 1052}}},
    {Opcode::ReverseByte, 1058, {{Any, 1062}}},
    {Opcode::SetOff, 1061, {{Number, 1060}, {Number, 1060}}},
    {Opcode::SetOn, 1061, {{Number, 1060}, {Number, 1060}}},
    {Opcode::TestOff, 1003, {{Number, 1060}, {Number, 1060}}},
    {Opcode::TestOn, 1003, {{Number, 1060}, {Number, 1060}}},
    {Opcode::Zone, 1070, {{Number, 1057}, {Number, 1057}}},
    {Opcode::Unzone, 1017, {{Text, 1052}}},
    {Opcode::Choose, 1065, {{Object, 1037}, {Number, 1036}}},
    {Opcode::UpperCase, 1070, {{Text, 1069}}},
    {Opcode::LowerCase, 1070, {{Text, 1069}}},
    {Opcode::Symbol, 1070, {{Number, 1060}}},
    {Opcode::DateToNumber, 1018, {{Date, 1047}}},
    {Opcode::NumberToDate, 1048, {{Number, 1060}}},
    {Opcode::Either, 1013, {{Any, 1062}, {Any, 1064}}},
    {Opcode::Exit, 1070, {{Text, 1042}, {Text, 1053}, {Text, 1069}}},
    {Opcode::SearchUp, 1004, {{Object, 1005}, {Object, 1002}, {Any, 1021}}},
    {Opcode::SearchDown, 1004, {{Object, 1005}, {Object, 1010}, {Any, 1021}}},
    {Opcode::Squeeze, 1058, {{Text, 1069}, {Text, 1032}}},
    {Opcode::Substitute, 1070, {{Text, 1069}, {Text, 1030}, {Text, 1026}}},
    {Opcode::LeaveAlpha, 1070, {{Text, 1069}}},
    {Opcode::LeaveNum, 1070, {{Text, 1069}}},
    {Opcode::LeaveAlphaNum, 1070, {{Text, 1069}}},
    {Opcode::LeavePrint, 1070, {{Text, 1069}}},
    {Opcode::TrimLeft, 1070, {{Text, 1069}, {OptionalText, 1069}}},
    {Opcode::TrimRight, 1070, {{Text, 1069}, {OptionalText, 1069}}},
    {Opcode::TextOp, 1070, {{Object, 1062}}},
    {Opcode::ConvertOp, 1044, {{Stream, 1043}, {Stream, 1043}}},
    {Opcode::SeriesToText, 1070, {{Any, 1037}}},
    {Opcode::BcdToInt, 1061, {{Text, 1069}, {Number, 1057}}},
    {Opcode::BcdToText, 1070, {{Text, 1069}}},
    {Opcode::DbQueryOp, 1070, {{Text, 1077}, {Text, 1023}, {OptionalText, 1008}}},
    {Opcode::GetAndSet, 1019, {{Any, 1015}, {Any, 1083}, {Number, 1017}}},
    {Opcode::RunOp, 1070, {{Text, 1020}, {OptionalText, 1085}}},
    {Opcode::ContainsErrors, 1003, {{Object, 1062}}},
    {Opcode::Clone, 1034, {{Object, 1037}, {Number, 1060}}},
    {Opcode::IndexAbs, 1017, {{Object, 1029}}},
    {Opcode::BcdToHex, 1070, {{Text, 1069}, {Number, 1057}}},
    {Opcode::DbLookupOp, 1070, {{Text, 1077}, {Text, 1023}, {OptionalText, 1008}}},
    {Opcode::TextToBcd, 1070, {{Text, 1069}}},
    {Opcode::IsError, 1003, {{Object, 1062}}},
    {Opcode::GetDirectory, 1011, {{Any, 1084}}},
    {Opcode::ProperCase, 1070, {{Text, 1069}}},
    {Opcode::WordOp, 1070, {{Text, 1069}, {Text, 1069}, {Number, 1057}}},
    {Opcode::GetPartitionName, 1063, {{Any, 1063}}},
    {Opcode::CountString, 1018, {{Text, 1070}, {Text, 1070}}},
    {Opcode::GetResourceName, 1012, {{Any, 1084}}},
    {Opcode::IsAlpha, 1003, {{Text, 1070}}},
    {Opcode::IsLower, 1003, {{Text, 1070}}},
    {Opcode::IsUpper, 1003, {{Text, 1070}}},
    {Opcode::SortUp, 1034, {{Object, 1037}}},
    {Opcode::SortDown, 1034, {{Object, 1037}}},
    {Opcode::OnError, 1003, {{Condition, 1035}, {Text, 1070}}},
    {Opcode::OffsetOp, 1017, {{Object, 1062}}},
    {Opcode::Package, 1070, {{Object, 1063}}},
    {Opcode::HexTextToStream, 1044, {{Text, 1052}}},
    {Opcode::FillRight, 1070, {{Text, 1069}, {Text, 1069}, {Number, 1057}}},
    {Opcode::FillLeft, 1070, {{Text, 1069}, {Text, 1069}, {Number, 1057}}},
    {Opcode::GetOp, 1070, {{Text, 1069}, {Text, 1069}, {OptionalText, 1069}}},
    {Opcode::PutOp, 1089, {{Text, 1069}, {Text, 1069}, {Text, 1069}}},
    {Opcode::Fail, 1089, {{Text, 1069}}},
    {Opcode::FromDateTime, 1070, {{Date, 1047}, {OptionalText, 1069}}},
    {Opcode::FromNumber, 1070, {{Number, 1060}, {OptionalText, 1069}}},
    {Opcode::LastErrorCode, 1070, {}},
    {Opcode::LastErrorMsg, 1070, {}},
    {Opcode::Valid, 1090, {{Object, 1062}, {Text, 1069}}},
    {Opcode::CurrentDateTime, 1091, {{OptionalText, 1069}}},
    {Opcode::ToDateTime, 1047, {{Any, 1062}, {OptionalText, 1069}}},
    {Opcode::ToNumber, 1060, {{Any, 1062}, {OptionalText, 1069}}},
    {Opcode::AddHours, 1072, {{Time, 1071}, {Number, 1057}}},
    {Opcode::AddMinutes, 1072, {{Time, 1071}, {Number, 1057}}},
    {Opcode::Reformat, 1063, {{Any, 1063}}},
    {Opcode::Default, 1063, {{Any, 1063}}},
    {Opcode::EchoIn, 1070, {{Number, 1060}, {Text, 1069}}},
    {Opcode::CountAbs, 1018, {{Object, 1037}}},
    {Opcode::StreamToHexText, 1052, {{Stream, 1044}}},
    {Opcode::CTextOp, 1070, {{Object, 1062}, {Text, 1069}}},
    {Opcode::CPackage, 1070, {{Object, 1062}, {Text, 1069}}},
    {Opcode::CSeriesToText, 1070, {{Any, 1037}, {Text, 1069}}},
    {Opcode::HandleIn, 1070, {{Number, 1060}, {Text, 1069}}},
    {Opcode::Base64ToText, 1070, {{Text, 1069}}},
    {Opcode::TextToBase64, 1070, {{Text, 1069}}},
    {Opcode::QuotedToText, 1070, {{Text, 1069}}},
    {Opcode::TextToQuoted, 1070, {{Text, 1069}}},
    {Opcode::JExit, 1070, {{Text, 1042}, {Text, 1053}, {OptionalText, 1069}, {OptionalText, 1069}}},
    {Opcode::CSizeOp, 1017, {{Object, 1062}}},
    {Opcode::SetLogicalOrder, 1070, {{Object, 1062}, {Text, 1069}}},
    {Opcode::SetVisualOrder, 1070, {{Object, 1062}, {Text, 1069}}},
    {Opcode::SetOrientationLtr, 1070, {{Object, 1062}, {Text, 1069}}},
    {Opcode::SetOrientationRtl, 1070, {{Object, 1062}, {Text, 1069}}},
    {Opcode::SetTextShaping, 1070, {{Text, 1069}}},
    {Opcode::SetTextShapingOff, 1070, {{Text, 1069}}},
    {Opcode::SizeNextComponent, 1057, {}},
    {Opcode::GetXmlErrorMsg, 1070, {{Number, 1060}}},
    {Opcode::NormXml, 1034, {{Object, 1037}}},
};

constexpr const char16_t* kAnyParameter = u"parameter";

const SignatureRow* FindSignature(int token) {
    const auto row = std::lower_bound(std::begin(kSignatures), std::end(kSignatures), token,
                                      [](const SignatureRow& r, int number) { return int(r.function) < number; });
    return row != std::end(kSignatures) && int(row->function) == token ? row : nullptr;
}

}  // namespace

const char16_t* Description(int number) {
    const std::u16string_view text = RuleMessage(number);
    return text.empty() ? kAnyParameter : text.data();
}

bool FillSignature(int token, FunctionSignature& signature) {
    signature = {};
    const SignatureRow* row = FindSignature(token);
    if (!row) return false;
    const OpcodeInfo& info = *FindOpcode(uint16_t(token));
    const std::string_view name = info.Keyword();
    std::copy(name.begin(), name.end(), signature.name);
    signature.returnKind = int32_t(info.result);
    signature.returnText = Description(row->result);
    signature.parameterCount = info.operands;
    for (size_t i = 0; i < info.operands; ++i) {
        signature.parameterKinds[i] = int32_t(row->parameters[i].kind);
        signature.parameterTexts[i] = Description(row->parameters[i].text);
    }
    return true;
}

std::u16string_view ParameterText(int function, int parameter) {
    constexpr int kDescribed = 3;
    const SignatureRow* row = FindSignature(function);
    if (!row || parameter < 1 || parameter > kDescribed || parameter > int(OperandCount(uint16_t(function))))
        return kAnyParameter;
    return Description(row->parameters[parameter - 1].text);
}

}  // namespace weft::ruleparse
