// Functions about the run: the files behind cards, failed external calls, how the run ends, and data for maps that RUN
// starts.

#include "engine/rules/frame.h"
#include "engine/rules/rule_functions.h"
#include "engine/rules/state.h"
#include "host/paths.h"

namespace weft::engine {
namespace {

/// The card of the argument; without one the first input card.
const Card* CardOf(Call& call) {
    const RuleNode& argument = call.Node().operands[0];
    if (argument.kind == NodeKind::Reference) {
        if (const Card* card = call.Frame().At(argument).card) return card;
        return call.Argument(0).card;
    }
    const CardId first = call.run.map.file.Maps()[0].firstInput;
    return call.run.map.InputCount() != 0 ? call.run.cards[first].get() : nullptr;
}

Value ResourceName(Call& call) {
    const Card* card = CardOf(call);
    return card ? MakeForeignText(call.run, card->source.resource) : Value();
}

Value Directory(Call& call) {
    const Card* card = CardOf(call);
    return card ? MakeForeignText(call.run, SplitPath(card->source.resource).folder) : Value();
}

Value LastErrorCode(Call& call) {
    return call.KeepText(std::to_string(call.Frame().state.errorCode), call.run.texts.native);
}
Value LastErrorMessage(Call& call) {
    return MakeForeignText(call.run, call.Frame().state.errorText);
}

class Expectation {
  public:
    explicit Expectation(uint32_t& depth) : depth_(depth) { ++depth_; }
    ~Expectation() { --depth_; }
    Expectation(const Expectation&) = delete;
    Expectation& operator=(const Expectation&) = delete;

  private:
    uint32_t& depth_;
};

/// The first operand, unless an external call in it failed.
Value Valid(Call& call) {
    RuleState& state = call.Frame().state;
    const uint64_t before = state.failures;
    const Value value = [&] {
        const Expectation expectation(state.expected);
        return call.Argument(0);
    }();
    return state.failures == before ? value : call.Argument(1);
}

Value Fail(Call& call) {
    const Value text = call.Argument(0);  // for people, whatever it is
    const CharsetCode charset = HoldsUtf8(call.run, text) ? CharsetOf(call.run, text) : kConverterUtf8;
    call.run.Fail(std::string(TextOf(call.run, text, charset)));
}

/// The first operand of ECHOIN and HANDLEIN: a card by its number.
std::string CardNumber(Run& run, const Value& card) {
    return card.IsNumeric() ? std::to_string(WholeOf(run, card)) : OutsideText(run, card);
}

/// RUN learns the character set of a text, so that the map gets it in that of its card. For all others who read the
/// option it is UTF-8.
HandedText DataToHandOver(Call& call, const Value& data) {
    const HandedText text = TextForMap(call.run, data);
    if (text.charset == kCharsetNative || call.Frame().state.asksForMap) return text;
    return {call.run.arena.Keep(OutsideText(call.run, data))};
}

/// The beginning of an option that hands data to an input card.
std::string CardOption(Run& run, char source, const Value& card, const HandedText& data) {
    const std::string option = std::string(" -I") + source + CardNumber(run, card);
    return data.charset == kCharsetNative ? option : option + 'C' + std::to_string(data.charset);
}

/// An option of the command line that hands the text itself to an input card. Without a text the card is empty: what
/// lies in its own file is somebody else's.
Value EchoIn(Call& call) {
    const Value card = call.Argument(0);
    const Value data = call.Argument(1);
    if (card.IsNone()) return {};
    const HandedText text = DataToHandOver(call, data);
    std::string option = CardOption(call.run, 'E', card, text) + "S" + std::to_string(text.bytes.size()) + " ";
    option += text.bytes;
    // In another character set the data would no longer have the size that the option tells.
    const bool isPlain = IsAscii(text.bytes) && call.run.texts.Set(text.charset).plainAscii;
    return isPlain ? call.KeepText(option, call.run.texts.native) : call.KeepBytes(option);
}

/// Where the data lie in the card's own file; null when they do not lie there as they are handed over.
std::optional<Object> PlaceInFile(Call& call, const Value& data) {
    const bool isText = data.kind == Value::Kind::Text;
    const bool mayBeTurned = isText && !ByteOrderMark(call.run.texts.Set(data.charset)).empty();
    const Charset& set = call.run.texts.Set(data.charset);
    const bool isUtf8 = set.code == kCharsetAscii || set.form == CharForm::Utf8 || HoldsUtf8(call.run, data);
    const bool isAsItStands = !isText || isUtf8 || LeavesAsBytes(data) || call.Frame().state.asksForMap;
    if (!data.object || !data.card->IsInput() || mayBeTurned || !isAsItStands) return std::nullopt;
    const Object object = data.card->objects.Get(data.object);
    return object.flags.Has(ObjectFlag::OwnValue) ? std::nullopt : std::optional(object);
}

/// The same by handle, offset and length in a file that is open.
Value HandleIn(Call& call) {
    Run& run = call.run;
    const Value card = call.Argument(0);
    const Value data = call.Argument(1);
    if (card.IsNone()) return {};

    int32_t handle;
    uint64_t offset, length;
    const std::optional<Object> object = PlaceInFile(call, data);
    const bool isField = object && data.kind == Value::Kind::Bytes;  // as it is, whatever it means
    const HandedText text = isField ? HandedText() : DataToHandOver(call, data);
    if (object) {
        handle = data.card->data.File().Handle();
        offset = object->start;
        length = object->length;
    } else {
        if (!run.handleInFile.IsOpen()) {
            const std::string& name = run.settings.handleInFile;
            run.handleInFile =
                EnvironmentFile(run.environment, run.environment.OpenForWriting(name, ENV_KIND_HANDLEIN));
            if (!run.handleInFile.IsOpen()) Abort(kMapOpenScratchFailed);
        }
        handle = run.handleInFile.Handle();
        offset = call.Frame().state.handleInUsed;
        length = text.bytes.size();
        if (!run.handleInFile.WriteAt(offset, text.bytes)) Abort(kMapDiskWriteError);
        call.Frame().state.handleInUsed += length;
    }
    const std::string option = CardOption(run, 'H', card, text) + " " + std::to_string(handle) + "." +
                               std::to_string(offset) + "." + std::to_string(length) + " ";
    return call.KeepText(option, run.texts.native);
}

constexpr FunctionEntry kFunctions[] = {
    {Opcode::GetFileName, ResourceName},
    {Opcode::GetResourceName, ResourceName},
    {Opcode::GetDirectory, Directory},
    {Opcode::LastErrorCode, LastErrorCode},
    {Opcode::LastErrorMsg, LastErrorMessage},
    {Opcode::Valid, Valid},
    {Opcode::Fail, Fail},
    {Opcode::EchoIn, EchoIn},
    {Opcode::HandleIn, HandleIn},
};

}  // namespace

void AddRunFunctions(FunctionTable& table) {
    table.Add(kFunctions);
}

}  // namespace weft::engine
