// Functions that leave the engine: EXIT, DDEQUERY, RUN, DBQUERY, DBLOOKUP, GET, PUT, function libraries and Java. All
// of them go through the hook that the map's caller gave.

#include <algorithm>
#include <cstring>
#include <vector>

#include "engine/exits/exit_call.h"
#include "engine/rules/command_text.h"
#include "engine/rules/frame.h"
#include "engine/rules/rule_functions.h"
#include "engine/rules/state.h"
#include "engine/values/text_convert.h"
#include "formats/sealed_values.h"
#include "host/call_messages.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

/// The run library puts its own command in front of a called map's data.
constexpr size_t kRoomForCommand = 264;
/// `front` blanks before the data.
void SetData(ExitCall& exit, const Run& run, std::string_view data, size_t front = 0) {
    std::string whole(front, static_cast<char>(run.texts.Set(run.texts.native).space));
    exit.SetData(whole.append(data));
}

/// A map that was called may have read the files that HANDLEIN handed to it.
void ForgetFilePositions(Run& run) {
    run.handleInFile.ForgetPosition();
    for (const std::shared_ptr<Card>& card : run.cards)
        if (card) card->data.File().ForgetPosition();
}

/// For LASTERRORCODE and LASTERRORMSG.
void KeepError(RuleState& state, const EXITPARAM& answer) {
    state.errorCode = answer.nReturn;
    state.errorText = WholeMessage(answer.szErrMsg);
}

void NoteFailure(Run& run, const EXITPARAM& answer) {
    RuleState& state = RulesOf(run);
    KeepError(state, answer);
    ++state.failures;
    run.trace.WriteFailedCall(state.errorCode, state.errorText);
    const MapEnvironment& slots = run.environment.Slots();
    if (state.expected == 0 && slots.callFailed) slots.callFailed(slots.user);
    run.CallStatus("Exit call failed");
    run.CallStatus(state.errorText.c_str());
}

/// Callers without a hook hear what they lack, and the last call's message, as after a failed one.
bool IsPossible(Run& run, const ExitCall& exit) {
    if (exit.IsPossible()) return true;
    run.CallStatus(RulesOf(run).errorText.c_str());
    return false;
}

/// `told`: the character set, native when nobody told it, and whether there are bytes beside the texts.
Value MakeAnswer(Run& run, std::string_view answer, uint16_t told) {
    auto charset = static_cast<CharsetCode>(told);
    if (answer.starts_with(kUtf8Mark) && IsUtf8(answer)) {
        Value text = MakeText(run.arena.Keep(answer.substr(kUtf8Mark.size())), kConverterUtf8);
        text.isBehindMark = true;
        return text;
    }
    if (answer.empty()) return {};
    if (charset == kCharsetNative) return MakeForeignText(run, answer);
    if (IsWestern(charset) && (told & EXIT_CHARSET_WITH_BYTES) == 0)
        charset = IsUtf8(answer) ? kCharsetAscii : kCharsetLatin1;
    const std::string_view mark = ByteOrderMark(run.texts.Set(charset));
    if (answer.starts_with(mark)) answer.remove_prefix(mark.size());
    return MakeText(run.arena.Keep(answer), charset);
}

/// What comes back, as a text.
Value Ask(Run& run, ExitCall& exit, const char* command, const char* dataName) {
    const bool worked = exit.Send(command, dataName);
    ForgetFilePositions(run);
    if (!worked) NoteFailure(run, exit.Parameters());
    return MakeAnswer(run, exit.Answer(), exit.Parameters().wCharset);
}

struct ExternalFunction {
    Opcode code;
    uint16_t callType;
    bool hasDataName;
};

constexpr ExternalFunction kExternals[] = {
    {Opcode::Exit, EXIT_CALL_EXIT, true},
    {Opcode::DdeQuery, EXIT_CALL_DDEQUERY, true},
    {Opcode::RunOp, EXIT_CALL_RUN, false},
    {Opcode::DbQueryOp, EXIT_CALL_DBQUERY, false},
    {Opcode::DbLookupOp, EXIT_CALL_DBLOOKUP, false},
    {Opcode::GetOp, EXIT_CALL_GET, true},
    {Opcode::PutOp, EXIT_CALL_PUT, true},
};

/// What the call sends; for RUN and questions to databases options.
std::optional<std::string> DataToSend(Call& call, const ExternalFunction& function, EXITPARAM& parameters) {
    const size_t index = function.hasDataName ? 2 : 1;
    const bool mayBeOmitted = function.callType == EXIT_CALL_RUN || function.callType == EXIT_CALL_GET;
    if (mayBeOmitted && !call.IsWritten(index)) return std::nullopt;
    if (!function.hasDataName) {
        std::optional<std::string> options = CommandArgument(call, index);
        return options && SealedBeginning(*options) != 0 ? WithOpenBeginning(*options) : options;
    }
    const Value value = call.Argument(index);
    if (value.IsNone()) return std::nullopt;
    if (function.callType == EXIT_CALL_PUT)
        parameters.wCharset = LeavesAsBytes(value) ? CharsetOf(call.run, value) : kConverterUtf8;
    return OutsideData(call.run, value);
}

/// Records with numbers in binary form stay bytes, whatever is joined with them.
Value::Leaves HowAnswerLeaves(uint16_t charset) {
    if (static_cast<CharsetCode>(charset) == kCharsetNative) return Value::Leaves::AsItCame;
    return (charset & EXIT_CHARSET_WITH_BYTES) != 0 ? Value::Leaves::InItsSet : Value::Leaves::AsAnswer;
}

/// A command, for some functions the name of the data, and the data.
Value CallOutside(Call& call) {
    const ExternalFunction& function = *std::ranges::find(kExternals, call.Code(), &ExternalFunction::code);
    ExitCall outside(call.run, function.callType);
    if (!IsPossible(call.run, outside)) return {};

    uint64_t& handedOver = call.Frame().state.handleInUsed;
    const uint64_t handedOverBefore = handedOver;  // to a call around this one, which has yet to read it
    const std::optional<std::string> command = CommandArgument(call, 0);
    if (!command) return {};
    const bool isRun = function.callType == EXIT_CALL_RUN, isGet = function.callType == EXIT_CALL_GET;
    const bool usesAdapter = isGet || function.callType == EXIT_CALL_PUT;
    std::string dataName;
    if (function.hasDataName) {
        std::optional<std::string> name = CommandArgument(call, 1);
        if (!name) return {};
        dataName = std::move(*name);
    }

    const size_t front = isRun ? kRoomForCommand : 0;
    if (const uint16_t entry = call.Node().number) {
        SetData(outside, call.run, call.run.map.file.Text(Pool::Database, entry));
    } else {
        const std::optional<std::string> data = DataToSend(call, function, outside.Parameters());
        if (!data && !isRun && !isGet) return {};
        if (data || isRun) SetData(outside, call.run, data.value_or(""), front);
    }
    Value answer = Ask(call.run, outside, command->c_str(), function.hasDataName ? dataName.c_str() : nullptr);
    if (isRun || isGet) answer.leaves = HowAnswerLeaves(outside.Parameters().wCharset);
    // An adapter may have done its work in part.
    if (usesAdapter && outside.Parameters().nReturn > 0) KeepError(call.Frame().state, outside.Parameters());
    handedOver = handedOverBefore;
    return answer;
}

/// Arguments that are handed over as texts, each with its NUL, and as an array of pointers to them.
class TextArguments {
  public:
    explicit TextArguments(Call& call) {
        for (size_t i = 0; i < call.Count(); ++i) {
            const Value value = call.IsWritten(i) || call.Code() == Opcode::ExternalFunc ? call.Argument(i) : Value();
            texts_.push_back(OutsideText(call.run, value));
            isGiven_.push_back(!value.IsNone());
        }
        for (size_t i = 0; i < texts_.size(); ++i) pointers_.push_back(isGiven_[i] ? texts_[i].data() : nullptr);
        pointers_.push_back(nullptr);
    }

    bool IsGiven(size_t index) const { return index < isGiven_.size() && isGiven_[index]; }
    char** Pointers() { return pointers_.data(); }
    std::string Joined() const {
        std::string joined;
        for (const std::string& text : texts_) joined.append(text).push_back('\0');
        if (!joined.empty()) joined.pop_back();
        return joined;
    }

  private:
    std::vector<std::string> texts_;
    std::vector<bool> isGiven_;
    std::vector<char*> pointers_;
};

/// library->function(...)
Value CallLibrary(Call& call) {
    ExitCall outside(call.run, EXIT_CALL_FUNCTION_LIBRARY);
    if (!IsPossible(call.run, outside)) return {};
    const std::string& name = call.Node().literal->text;
    const size_t arrow = std::min(name.find_first_of("->"), name.size());
    const size_t function = std::min(name.find_first_not_of("->", arrow), name.size());
    TextArguments arguments(call);
    outside.SetData(arguments.Joined());
    outside.Parameters().lpv = arguments.Pointers();
    Value answer = Ask(call.run, outside, name.substr(0, arrow).c_str(), name.substr(function).c_str());
    const bool isNumber = (outside.Parameters().wCharset & EXIT_CHARSET_OF_NUMBER) != 0 && NumberOf(call.run, answer);
    if (isNumber) answer.format.Set(ItemFormat::Number);
    return answer;
}

/// Class, method, and up to two texts for it.
Value CallJava(Call& call) {
    ExitCall outside(call.run, EXIT_CALL_JAVA);
    if (!IsPossible(call.run, outside)) return {};
    TextArguments arguments(call);
    if (!arguments.IsGiven(0) || !arguments.IsGiven(1)) return {};
    outside.Parameters().lpv = arguments.Pointers();
    return Ask(call.run, outside, arguments.Pointers()[0], arguments.Pointers()[1]);
}

/// What the parser of an XML card has to say about the card's errors.
Value XmlErrorText(Call& call) {
    Run& run = call.run;
    const int64_t number = call.WholeArgument(0).value_or(0);
    ExitCall outside(run, EXIT_CALL_XML);
    if (number < 1 || number > run.map.InputCount() || !outside.IsPossible()) return {};
    Card* card = run.cards[run.map.file.Maps()[0].Inputs()[number - 1]].get();
    if (!card) return {};

    const uint16_t exit = ExitFor(run.map.file.Types()[card->record.type], XML_EXIT_ERROR_TEXT);
    ServiceTable& table = outside.About(*card, exit);
    table.xml.wType = static_cast<uint16_t>(number);
    return Ask(run, outside, nullptr, nullptr);
}

constexpr FunctionEntry kFunctions[] = {
    {Opcode::ExternalFunc, CallLibrary},
    {Opcode::JExit, CallJava},
    {Opcode::GetXmlErrorMsg, XmlErrorText},
};

}  // namespace

void AddExternalCalls(FunctionTable& table) {
    for (const ExternalFunction& function : kExternals) table.Add({{{function.code, CallOutside}}});
    table.Add(kFunctions);
}

}  // namespace weft::engine
