/*
 * Moves data for an adapter whose card command may name a second adapter. MoveResource takes the
 * adapter for the length of the call, and MoveThrough splits the command and makes or reuses the
 * second card. MoveThroughBoth then encodes what is sent, lets one of the two adapters carry the
 * data and decodes what came back, from stream to stream. The chain hangs on the first adapter's
 * record and outlives a call only while a transaction is open, so the settling call must come with
 * the same adapter.
 */
#include "resources/resourcehub/adapter_chain.h"

#include <algorithm>
#include <stdexcept>
#include <vector>

#include "formats/adapters.h"
#include "host/remarks.h"
#include "platform/object_values.h"
#include "platform/streams.h"
#include "resources/resourcehub/command_words.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/transfer.h"

namespace weft::resources {
namespace {

/// The roles of an option; none for another word.
Flags<ChainRole> RolesOf(std::string_view word) {
    constexpr std::pair<std::string_view, ChainRole> kOptions[] = {
        {"-ENCODE", ChainRole::Encode}, {"-DECODE", ChainRole::Decode}, {"-TRANSPORT", ChainRole::Transport}};
    Flags<ChainRole> roles;
    for (const auto& [option, role] : kOptions)
        if (EqualFolded(word, option)) roles.Set(role);
    return roles;
}

constexpr const char* kBadCommand = "RMParseChainingAdapterCommand fails:  Bad command line";

/// Behind the parenthesis that closes the one at `open`; npos when none does.
size_t BehindParentheses(std::string_view text, size_t open) {
    // For "(a (b) c)" with `open` at 0 the depth goes 1, 2, 1, 0, and the answer is 9.
    int depth = 0;
    for (size_t at = open; at < text.size(); ++at) {
        const char c = text[at];
        // A quote counts only where a word begins, so the apostrophe in a'b does not hide the
        // parentheses behind it.
        const bool beginsWord = at > 0 && (text[at - 1] == '(' || kCommandBlanks.find(text[at - 1]) != text.npos);
        if (beginsWord && (c == '"' || c == '\'')) {
            // Stops on the quoted word's last character, as the loop itself steps on by one.
            at = NextAdapterWord(text, at)->end - 1;
        } else if (c == '(') {
            ++depth;
        } else if (c == ')' && --depth == 0) {
            return at + 1;
        }
    }
    return std::string_view::npos;
}

/// Options that stand one behind the other, and where the second adapter's name begins behind them.
struct OptionRow {
    size_t begin, name;
    Flags<ChainRole> roles;
};

std::optional<OptionRow> FindOptions(std::string_view command) {
    OptionRow row{};
    // Gathers the roles of neighbouring options: -ENCODE -DECODE PGP(...) gives one row with both,
    // which begins at -ENCODE. A quoted word is never taken for an option.
    for (std::optional<AdapterWord> word; (word = NextOption(command, word ? word->end : 0));) {
        const Flags<ChainRole> roles = word->isQuoted ? Flags<ChainRole>() : RolesOf(word->text);
        if (roles != Flags<ChainRole>()) {
            if (row.roles == Flags<ChainRole>()) row.begin = word->begin;
            row.roles.bits |= roles.bits;
            continue;
        }
        row.name = word->begin;
        // When the next word has a dash, the options before it stand alone; their roles are
        // dropped and the search goes on.
        if (row.roles != Flags<ChainRole>() && command[row.name] != '-') return row;
        row.roles = {};
    }
    return std::nullopt;
}

}  // namespace

// For "-url u -DECODE PGP(-a b) -x" the options begin at 7, the name at 15, and `end` is 24: the
// adapter is PGP, its command "-a b", and the rest is what stands before 7 and from 24 on.
std::optional<ChainedCommand> ReadChainedCommand(const std::string& command) {
    const std::optional<OptionRow> options = FindOptions(command);
    if (!options) return std::nullopt;
    const size_t open = command.find('(', options->name);
    const size_t end = open == std::string::npos ? open : BehindParentheses(command, open);
    if (end == std::string::npos) throw std::invalid_argument(kBadCommand);
    ChainedCommand chained{.roles = options->roles};
    chained.adapter = command.substr(options->name, command.find_last_not_of(" \t", open - 1) + 1 - options->name);
    // The length leaves out both parentheses: 24 - 18 - 2 gives the 4 characters of "-a b".
    chained.command = command.substr(open + 1, end - open - 2);
    chained.rest = command.substr(0, options->begin) + command.substr(end);
    // A rest of nothing but blanks becomes empty, since npos + 1 wraps to 0.
    chained.rest.erase(chained.rest.find_last_not_of(" \t") + 1);
    if (FindOptions(chained.rest)) throw std::invalid_argument(kBadCommand);  // there is one second adapter
    // What a listener of the transport got is for the transport.
    if (chained.roles.Has(ChainRole::Transport))
        if (const std::optional<std::string> event = TakeOption(chained.rest, "-event"))
            chained.command += " -event " + *event;
    return chained;
}

// Copies the first card's record, puts the second adapter's command in place of the file name and
// attaches the copy to the same map. The text of a failed platform call is thrown, and
// MoveResource makes it the thread's last error.
ChainedCard::ChainedCard(QPIOBJ* firstAdapter, const ChainedCommand& chained)
    : roles(chained.roles), record_(std::make_unique<CARDINFO>()), map_(MapOf(firstAdapter)) {
    const auto require = [](int result) {
        if (result < 0) throw std::runtime_error(qpiErrorGetText(result));
    };
    require(qpiCardGetCardInfo(CardOf(firstAdapter), record_.get()));
    record_->lpCardData = nullptr;
    // The field must also hold the closing NUL, so a command of its full size is refused rather
    // than cut off.
    if (chained.command.size() >= sizeof record_->szFileName) throw std::length_error(kBadCommand);
    CopyText(record_->szFileName, sizeof record_->szFileName, chained.command);
    require(qpiMapAttachCard(map_, &card_, record_.get()));
    try {
        QPIOBJ* adapter = nullptr;
        require(qpiCardOverrideAdapter(card_, chained.adapter.c_str(), 0));
        require(qpiCardGetAdapterObject(card_, &adapter));
        // Throwing when there is no record lets Adapter() and the destructor use adapter_ without
        // a test for null.
        adapter_ = TheAdapterObjects().Find(adapter);
        if (!adapter_) throw std::runtime_error(kBadCommand);
        if (roles.Has(ChainRole::Transport))
            SetInteger(adapter, QPI_ADAPT_CONTEXT, IntegerOf(firstAdapter, QPI_ADAPT_CONTEXT));
    } catch (...) {
        // No destructor runs for an object whose constructor throws, so the attached card is taken
        // away here.
        qpiMapDetachCard(map_, card_);
        throw;
    }
}

ChainedCard::~ChainedCard() {
    const KeptLastError kept;
    // A map that ends takes this card away before those of its own.
    const bool isThere = !adapter_->isGone && !adapter_->isAbandoned;
    adapter_ = nullptr;
    if (isThere) qpiMapDetachCard(map_, card_);
}

// -------------------------------------------------------------------------------------- Data on their way through both

namespace {

/// A failure that ends the way; its text is told already.
struct Failure {
    int32_t result;
};

// Turns a failure into an exception, which MoveThrough turns back into the result of the call;
// results above 0 pass.
void Check(int32_t result) {
    if (result < 0) throw Failure{result};
}

QPIOBJ* StreamOf(QPIOBJ* adapter, int property) {
    QPIOBJ* stream = nullptr;
    Check(qpiPropertyGetObject(adapter, property, 0, &stream));
    return stream;
}

/// The next `left` bytes of the source, or all, behind what the target holds.
void Append(QPIOBJ* source, QPIOBJ* target, uint64_t left = UINT64_MAX) {
    constexpr uint64_t kPiece = 256 * 1024;
    std::vector<char> piece(std::min(left, kPiece));
    // `size` starts at 1 only to enter the loop, which ends at a read of 0 bytes or when enough is
    // copied. With 300000 bytes to copy, the requests are for 262144 and, after a full read,
    // 37856. Neither stream is rewound.
    for (int size = 1; left > 0 && size != 0; left -= static_cast<uint64_t>(size)) {
        Check(qpiStreamRead(source, piece.data(), static_cast<int>(std::min(left, kPiece)), &size));
        Check(qpiStreamWrite(target, piece.data(), size));
    }
}

// Replaces what the target holds and leaves it at its start, ready for reading. The streams must
// differ, as the target is emptied before the source is read.
void CopyStream(QPIOBJ* source, QPIOBJ* target) {
    Check(qpiStreamSeek(source, 0, QPI_SEEK_START));
    Check(qpiStreamSetSize(target, 0));
    Append(source, target);
    Check(qpiStreamSeek(target, 0, QPI_SEEK_START));
}

void CopyStream(const AdapterRecord& from, int property, const AdapterRecord& to, int targetProperty) {
    CopyStream(StreamOf(from.object, property), StreamOf(to.object, targetProperty));
}

/// One pass through an adapter that codes data: from its input stream into its output stream.
void Code(Hub& hub, AdapterRecord& coder, std::string_view option) {
    const std::string command = TextOf(coder.object, QPI_ADAPT_COMMAND_LINE);
    const bool isTold = AdptTestCondition(coder.type->Id(), AdapterAbility::CodesData);
    const std::string whole = isTold ? std::string(command).append(" ").append(option) : command;
    const int result = qpiPropertySetText(coder.object, QPI_ADAPT_COMMAND_LINE, 0, whole.c_str(), 0);
    if (result < 0) {
        SetLastError(kBadCommand);
        throw Failure{RM_REFUSED};
    }
    // The coder gets a flags byte of its own, so its transaction is settled right here and does
    // not show in the caller's answer.
    uint8_t flags = RM_CALL_DATA;
    int32_t coded = MoveData(hub, coder, Direction::Get, flags);
    if (flags & RM_TRANSACTION_OPEN) {
        flags = RM_CALL_END;
        const int32_t ended = MoveData(hub, coder, Direction::Get, flags);
        // A failed settling replaces a success, while an earlier failure keeps its own code.
        if (coded >= 0) coded = ended;
    }
    SetText(coder.object, QPI_ADAPT_COMMAND_LINE, command);
    Check(coded);
}

/// Decodes what the carrier got, each file or message by itself, into the output of the card's own adapter.
void Decode(Hub& hub, const AdapterRecord& first, const AdapterRecord& carrier, AdapterRecord& coder) {
    QPIOBJ* const received = StreamOf(carrier.object, QPI_ADAPT_OUTPUT_STREAM);
    QPIOBJ* const input = StreamOf(coder.object, QPI_ADAPT_INPUT_STREAM);
    Remarks* const remarks = RemarksOfThread::Current();
    std::vector<SourcePart> parts;
    // The list leaves the thread's remarks while the coder runs, and goes back at the end with new
    // sizes when there are several parts.
    if (remarks) parts.swap(remarks->parts);
    int size = 0;
    Check(qpiStreamGetSize(received, &size));
    if (size == 0) return Check(qpiStreamSetSize(StreamOf(first.object, QPI_ADAPT_OUTPUT_STREAM), 0));  // no file
    // Fewer than two parts have no borders to keep, so one pass takes the whole stream. Two or
    // more can only have come from `remarks`, which is why the last line needs no test for null.
    if (parts.size() < 2) {
        CopyStream(received, input);
        Code(hub, coder, "-DECODE");
        if (&coder != &first) CopyStream(coder, QPI_ADAPT_OUTPUT_STREAM, first, QPI_ADAPT_OUTPUT_STREAM);
        return;
    }
    CQpiStream decoded;
    // Rewound only once: each Append below is to go on where the part before ended.
    Check(qpiStreamSeek(received, 0, QPI_SEEK_START));
    for (SourcePart& part : parts) {
        Check(qpiStreamSetSize(input, 0));
        Append(received, input, part.size);
        Check(qpiStreamSeek(input, 0, QPI_SEEK_START));
        const uint32_t before = decoded.GetSize();
        try {
            Code(hub, coder, "-DECODE");
        } catch (const Failure&) {
            if (!part.name.empty()) SetLastError(part.name + ": " + RMGetLastError());
            throw;
        }
        QPIOBJ* const output = StreamOf(coder.object, QPI_ADAPT_OUTPUT_STREAM);
        Check(qpiStreamSeek(output, 0, QPI_SEEK_START));
        Append(output, &decoded);
        // From here on sizes count decoded bytes: parts that decode to 240 and 90 bytes get these
        // sizes, in an output of 330.
        part.size = decoded.GetSize() - before;
    }
    CopyStream(&decoded, StreamOf(first.object, QPI_ADAPT_OUTPUT_STREAM));
    remarks->parts = std::move(parts);
}

// Without -TRANSPORT the first adapter carries and the second codes; with it they change places,
// except that an -ENCODE or -DECODE beside it gives that step to the second adapter as well.
int32_t MoveThroughBoth(Hub& hub, AdapterRecord& first, ChainedCard& chain, Direction direction, uint8_t& flags) {
    AdapterRecord& second = chain.Adapter();
    const bool isSource = direction == Direction::Get;
    int inputSize = 0;
    Check(qpiStreamGetSize(StreamOf(first.object, QPI_ADAPT_INPUT_STREAM), &inputSize));
    // A rule's GET may send a request; cards only receive.
    const bool sends = !isSource || (inputSize > 0 && IntegerOf(first.object, QPI_ADAPT_CONTEXT) == kGetOfRule);
    const bool isTransport = chain.roles.Has(ChainRole::Transport);
    AdapterRecord& carrier = isTransport ? second : first;
    if (sends && (isTransport || chain.roles.Has(ChainRole::Encode))) {
        AdapterRecord& coder = chain.roles.Has(ChainRole::Encode) ? second : first;
        if (&coder == &second) CopyStream(first, QPI_ADAPT_INPUT_STREAM, second, QPI_ADAPT_INPUT_STREAM);
        Code(hub, coder, "-ENCODE");
        CopyStream(coder, QPI_ADAPT_OUTPUT_STREAM, carrier, QPI_ADAPT_INPUT_STREAM);
    }
    const int32_t result = MoveData(hub, carrier, direction, flags);
    // Results above 0 also go on to the decoding and are returned after it, so the caller still
    // learns of RM_ALL_DATA.
    if (result < 0 || !isSource || (!isTransport && !chain.roles.Has(ChainRole::Decode))) return result;
    Decode(hub, first, carrier, chain.roles.Has(ChainRole::Decode) ? second : first);
    return result;
}

void CheckContext(QPIOBJ* adapter, Flags<ChainRole> roles) {
    const int context = IntegerOf(adapter, QPI_ADAPT_CONTEXT);
    if (roles.Has(ChainRole::Encode) && context == kSourceCard)
        throw std::invalid_argument("RMEncodeDecodeResource:  Bad context for -encode");
    if (roles.Has(ChainRole::Decode) && (context == kTargetCard || context == kPutOfRule))
        throw std::invalid_argument("RMEncodeDecodeResource:  Bad context for -decode");
}

/// The card's command for the time of a call.
class OwnCommand {
  public:
    // Saves the whole command before setting the shorter one. The destructor puts it back even
    // when an exception ends the call, so the next burst finds the options again.
    OwnCommand(QPIOBJ* adapter, const std::string& command)
        : adapter_(adapter), whole_(TextOf(adapter, QPI_ADAPT_COMMAND_LINE)) {
        SetText(adapter, QPI_ADAPT_COMMAND_LINE, command);
    }
    OwnCommand(const OwnCommand&) = delete;
    ~OwnCommand() { SetText(adapter_, QPI_ADAPT_COMMAND_LINE, whole_); }

  private:
    QPIOBJ* adapter_;
    const std::string whole_;
};

/// What the map's run learns of the parts of its source: nothing when they have no names.
class NamedParts {
  public:
    NamedParts() {
        if (remarks_) remarks_->parts.clear();
    }
    NamedParts(const NamedParts&) = delete;
    ~NamedParts() {
        if (remarks_ && std::ranges::any_of(remarks_->parts, &std::string::empty, &SourcePart::name))
            remarks_->parts.clear();
    }

  private:
    Remarks* const remarks_ = RemarksOfThread::Current();
};

int32_t MoveThrough(Hub& hub, AdapterRecord& record, Direction direction, uint8_t& flags) {
    const bool settles = flags == RM_CALL_END || flags == RM_CALL_END_BURST;
    // Must be read before MoveData, which writes its answer into the same byte.
    const bool isLast = flags == RM_CALL_END;
    if (settles) {
        const bool isTransported = record.chain && record.chain->roles.Has(ChainRole::Transport);
        // Settling goes to the adapter that carried the data. The command is not read again, and
        // after END_BURST the chain stays for the next burst.
        const int32_t result = MoveData(hub, isTransported ? record.chain->Adapter() : record, direction, flags);
        if (isLast) record.chain = nullptr;
        return result;
    }
    const NamedParts parts;
    const std::optional<ChainedCommand> chained = ReadChainedCommand(TextOf(record.object, QPI_ADAPT_COMMAND_LINE));
    if (!chained) return MoveData(hub, record, direction, flags);
    CheckContext(record.object, chained->roles);
    const OwnCommand command(record.object, chained->rest);
    // A chain that an earlier burst left with an open transaction is used again, as its adapter
    // may be the one that holds it.
    if (!record.chain) record.chain = std::make_unique<ChainedCard>(record.object, *chained);
    int32_t result;
    try {
        result = MoveThroughBoth(hub, record, *record.chain, direction, flags);
    } catch (const Failure& failure) {
        // Caught here so that `flags` stays as the carrier left it: when decoding fails after a
        // Get that opened a transaction, the caller still sees RM_TRANSACTION_OPEN and settles.
        result = failure.result;
    }
    if (!(flags & RM_TRANSACTION_OPEN)) record.chain = nullptr;
    return result;
}

}  // namespace

int32_t MoveResource(const RMTable* table, QPIOBJ* adapter, Direction direction, uint8_t* flags) {
    const Visit visit(table);
    if (!visit) {
        SetLastError("RMGetPutResource:  Invalid hPT handle");
        return RM_REFUSED;
    }
    // Sharing the record keeps it valid to the end of the call, even if it leaves the table
    // meanwhile.
    const std::shared_ptr<AdapterRecord> record = TheAdapterObjects().Find(adapter);
    if (!record || !flags) {
        SetLastError(adapter ? "RMGetPutResource:  Invalid adapter object." : "RMGetPutResource:  Invalid hAdapter");
        return RM_REFUSED;
    }
    const AdapterInUse use(*record);
    try {
        // Tested only once the adapter is in use, as it may have been destroyed after the look-up.
        if (record->isGone) throw std::invalid_argument("RMGetPutResource:  Invalid adapter object.");
        return MoveThrough(*visit, *record, direction, *flags);
    } catch (const std::exception& error) {
        SetLastError(error.what());
        *flags = 0;
        return RM_REFUSED;
    }
}

}  // namespace weft::resources
