/*
 * Writes the audit log of a run: for each audited card, the objects that the audit paths of the
 * compiled map lead to, as tagged lines in the caller's audit file. Output cards have no objects
 * from reading yet, so they are first validated like input cards, all of them before the first
 * line is written, and stay in that state until the log is done. Then each card is walked once per
 * path, and the settings of that path decide which objects get a line, their parts and their data.
 * A failed write ends everything by an exception that becomes a return code.
 */
#include "engine/drive/audit.h"

#include <algorithm>
#include <array>
#include <deque>
#include <utility>

#include "engine/findings/invalid_objects.h"
#include "engine/rules/rules.h"
#include "engine/values/text_convert.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

constexpr std::string_view kIndent = " ";
// Columns count from 0 and include the indent. They hold only while the values before them are
// short enough; see AppendAttribute.
constexpr size_t kLevelColumn = 28;
constexpr size_t kSizeColumn = 40;
constexpr size_t kStatusColumn = 56;
constexpr size_t kDataColumn = 69;
constexpr uint32_t kShownText = 128;
constexpr uint32_t kShownHex = 16;
constexpr int kCardLevel = 1;  ///< of the object that a whole card is

// The index is the byte itself, so the table must keep all 32 entries in this order.
constexpr std::array<const char*, 32> kControls = {
    "NUL", "SOH", "STX", "ETX", "EOT", "ENQ", "ACK", "BEL", "BS",  "HT", "LF",  "VT",  "FF", "CR", "SO", "SI",
    "DLE", "DC1", "DC2", "DC3", "DC4", "NAK", "SYN", "ETB", "CAN", "EM", "SUB", "ESC", "FS", "GS", "RS", "US"};

/// Of a text in UTF-8. Control characters have names, and bytes that are no text their numbers: "M<xFC/>ller".
void AppendText(std::string& out, std::string_view text) {
    const Charset& utf8 = GetCharset(kCharsetUtf8);
    for (bool unused = false; !text.empty();) {
        // At least one byte is taken even if no character is recognized, or the loop would not
        // end.
        std::string_view character = text.substr(0, std::max<size_t>(FirstCharacter(utf8, text, unused), 1));
        const char c = character[0];
        const auto byte = static_cast<uint8_t>(c);
        if (byte < kControls.size()) {
            out.append("<").append(kControls[byte]).append("/>");
        } else if (c == '<') {
            out += "<LT/>";
        } else if (c == '>') {
            out += "<GT/>";
        } else if (c == '&') {
            out += "<AMP/>";
        } else if (IsUtf8(character) && character != "\xEF\xBF\xBE" && character != "\xEF\xBF\xBF") {  // no XML
            out += character;
        } else {
            // Only the first byte is given as a number; those behind it are looked at afresh in
            // the next rounds, so that a whole character after a bad byte is still shown as text.
            character = character.substr(0, 1);
            out += FormatTemplate("<x%02X/>", byte);
        }
        text.remove_prefix(character.size());
    }
}

/// Of a path, which may name partitions, or a text for people.
std::string Escaped(std::string_view text) {
    std::string escaped;
    // Quotes stay as they are: the result stands between tags, not inside an attribute.
    for (const char c : text) {
        if (c == '<') {
            escaped += "&lt;";
        } else if (c == '>') {
            escaped += "&gt;";
        } else if (c == '&') {
            escaped += "&amp;";
        } else {
            escaped += c;
        }
    }
    return escaped;
}

void AppendHex(std::string& out, std::string_view data) {
    constexpr std::string_view kDigits = "0123456789ABCDEF";
    for (size_t i = 0; i < data.size(); ++i) {
        if (i != 0) out += ' ';
        // Without the cast, a byte from 0x80 on could be negative where char is signed and index
        // in front of the digits.
        out += kDigits[static_cast<uint8_t>(data[i]) >> 4];
        out += kDigits[static_cast<uint8_t>(data[i]) & 0xF];
    }
}

/// name="value", from a column on or behind a blank.
void AppendAttribute(std::string& line, size_t column, std::string_view name, const std::string& value) {
    // For index 5 the line is 18 characters long, so ten blanks bring "level" to column 28. A line
    // that has passed the column already gets one blank, which keeps the attributes apart at the
    // cost of the alignment.
    line.append(line.size() < column ? column - line.size() : 1, ' ');
    line.append(name).append("=\"").append(value).append("\"");
}

/// An output card whose data are read like those of an input card.
class OutputAsInput {
  public:
    // The card's own data move to written_ while a reading view of them takes their place. Objects
    // and root are emptied because the validation builds them anew.
    explicit OutputAsInput(Card& output) : card(output), written_(std::exchange(card.data, card.data.WrittenData())) {
        card.objects.Clear();
        card.root = {};
        card.isReadAgain = true;
    }
    // Only the data and the flag are put back; the objects remain those of the second reading.
    ~OutputAsInput() {
        card.data = std::move(written_);
        card.isReadAgain = false;
    }
    // A copy would put the data back twice.
    OutputAsInput(const OutputAsInput&) = delete;
    OutputAsInput& operator=(const OutputAsInput&) = delete;

    // Must stay declared before written_, whose initializer already uses it.
    Card& card;

  private:
    CardData written_;
};

// Holds the state of one log. WriteCard sets audit_ and path_ and resets index_ and level_ for
// each path; Walk finds the objects, Found counts them and decides what is written, and WriteCount
// reports the totals afterwards.
class AuditWriter {
  public:
    AuditWriter(Run& run, RunCode (*validate)(Run&, Card&)) : run_(run), validate_(validate), file_(run.map.file) {}

    RunCode Write() {
        try {
            // When a write fails, the outputs in WriteLog are destroyed before the handler runs,
            // so the cards have their data back by the time the code is returned.
            return WriteLog();
        } catch (const WriteFailed&) {
            return kMapDiskWriteError;
        }
    }

  private:
    struct WriteFailed {};

    RunCode WriteLog() {
        const MapRecord& map = file_.Maps()[0];
        // A deque builds its elements in place and does not move them when it grows, which
        // OutputAsInput needs as it cannot be copied.
        std::deque<OutputAsInput> outputs;
        RunCode code = kMapCompleted;
        for (uint16_t i = 0; i < map.outputCount; ++i) {
            const CardId index = map.Outputs()[i];
            if (!IsAudited(index)) continue;
            // The result of each reading is merged into one code, so a later good card does not
            // hide an earlier bad one.
            code = static_cast<RunCode>(Graver(code, Read(outputs.emplace_back(*run_.cards[index]).card)));
        }
        // If the caller declines here, no log is written, but what the readings found is still
        // returned.
        if (!run_.TellStatus("Auditing Data")) return code;

        Put("\r\n<DataLog>");
        for (uint16_t i = 0; i < map.inputCount; ++i) {
            const CardId index = map.Inputs()[i];
            if (run_.cards[index] && IsAudited(index)) WriteCard(*run_.cards[index], "input");
        }
        for (const OutputAsInput& output : outputs) WriteCard(output.card, "output");
        Put(std::string(kIndent) + "</DataLog>\r\n");
        return code;
    }

    // Throws instead of returning a result, so the many callers need no checks of their own.
    void Put(std::string_view text) {
        if (!run_.environment.Write(run_.settings.auditFile, text)) throw WriteFailed();
    }

    // Fills both lists in step: records[i] is the setting that paths[i] comes from. The caller
    // must therefore pass an empty `records`.
    std::vector<AuditPath> PathsOf(CardId card, std::vector<const AuditRecord*>& records) const {
        std::vector<AuditPath> paths;
        for (const AuditRecord& audit : file_.Audits()) {
            AuditPath path = file_.PathOf(audit);
            if (path.steps.empty() || path.steps[0].Card() != card) continue;
            // The first step has done its work by naming the card. A path that names nothing else
            // is left without steps, which Walk takes as the card itself.
            path.steps.erase(path.steps.begin());
            paths.push_back(std::move(path));
            records.push_back(&audit);
        }
        return paths;
    }
    bool IsAudited(CardId card) const {
        std::vector<const AuditRecord*> records;
        return !PathsOf(card, records).empty();
    }

    /// What a partner would say of an output card.
    RunCode Read(Card& card) {
        run_.TellStatus(("Validating output card " + std::to_string(card.number)).c_str());
        run_.trace.BeginCard(false, card.number);
        run_.trace.BeginReading();
        const uint32_t built = run_.status.dwObjectsBuilt;
        const RunCode found = validate_(run_, card);
        run_.status.dwObjectsBuilt = built;  // they were counted when they were built
        if (found != kMapCompleted) TellInvalidObjects(run_, card);
        run_.trace.Write(TraceEvent::EndOfOutputValidation);
        run_.trace.EndCard();
        // The validator speaks of input cards; its codes are turned into those for output cards.
        // Whatever has no counterpart of its own becomes kMapOutputInErrorWarn.
        return found == kMapInputNoConsumed     ? kMapUnknownInOutWarn
               : found == kMapInContainsErrWarn ? kMapOutContainsErrWarn
               : found == kMapCompleted         ? kMapCompleted
                                                : kMapOutputInErrorWarn;
    }

    // -------------------------------------------------------------------------------------------------------- cards

    void WriteCard(Card& card, std::string_view direction) {
        Put("\r\n" + std::string(kIndent) + "<" + std::string(direction) + " card=\"" + std::to_string(card.number) +
            "\">");
        std::vector<const AuditRecord*> records;
        const std::vector<AuditPath> paths = PathsOf(card.index, records);
        for (size_t i = 0; i < paths.size(); ++i) {
            // Numbering starts again with each path, so index and total refer to one path only.
            index_ = 0;
            level_ = 0;
            audit_ = records[i];
            path_ = &paths[i];
            Walk(card, {}, 0);
            // Only after the walk, which leaves the number of objects in index_ and the level of
            // the last one in level_.
            if (audit_->track.Has(AuditTrack::Count)) WriteCount(card);
        }
        Put(std::string(kIndent) + "</" + std::string(direction) + ">\r\n");
    }

    /// All objects that the path names below `whole`, from its step `depth` on. None is the card.
    void Walk(Card& card, ObjectRef whole, size_t depth) {
        if (depth == path_->steps.size()) {
            // A card without a root yields nothing, and its count stays 0.
            if (whole || card.root) Found(card, whole ? whole : card.root);
            return;
        }
        const ObjectStep& step = path_->steps[depth];
        const TypeId around = depth == 0 ? card.record.type : path_->steps[depth - 1].Type();
        // A direct component counts only exactly one level below its whole: in a card, which has
        // level 1, only objects of level 2 match, and one of the same type at level 3 is passed
        // over. A type that is no direct component matches at any depth.
        const bool isComponent = std::ranges::any_of(file_.ComponentsOf(file_.Types()[around]),
                                                     [&step](const auto& one) { return one.type == step.Type(); });
        CardObjects& objects = card.objects;
        const int level = (whole ? objects.Get(whole).level : kCardLevel) + 1;
        uint32_t occurrence = 0;
        ObjectRef last;
        for (ObjectRef part = whole ? objects.FirstInside(whole, step.Type()) : objects.First(step.Type()); part;
             part = whole ? objects.NextInside(whole, part) : objects.Next(part)) {
            if (isComponent && objects.Get(part).level != level) continue;
            last = part;
            ++occurrence;
            // Passed-over objects still count. For occurrence 3 the first two are skipped, the
            // third is followed and the loop then ends; for the last one, every candidate is
            // skipped here and the walk goes on behind the loop.
            if (step.pick == Pick::Last || (step.pick == Pick::Numbered && occurrence != step.occurrence)) continue;
            Walk(card, part, depth + 1);
            if (step.pick != Pick::Every) return;
        }
        if (step.pick == Pick::Last && last) Walk(card, last, depth + 1);
    }

    void Found(Card& card, ObjectRef ref) {
        // Counted before the setting is asked, so numbers show the place among all objects of the
        // path. If only the second of three is invalid and only errors are tracked, the one line
        // has index 2 and the total is 3.
        ++index_;
        const Object object = card.objects.Get(ref);
        level_ = object.level;
        const bool warned = object.flags.Has(ObjectFlag::Warning);
        const auto track = audit_->track;
        if (!track.Has(AuditTrack::Occurrence) && !(track.Has(AuditTrack::Warning) && warned) &&
            !(track.Has(AuditTrack::Error) && object.IsInvalid()))
            return;
        WriteObject(card, ref, object, index_, path_->name);
        const auto detail = audit_->detail;
        if (detail.Has(AuditDetail::Occurrence) || (detail.Has(AuditDetail::Warning) && warned) ||
            (detail.Has(AuditDetail::Error) && object.IsInvalid()))
            WriteParts(card, ref, object);
    }

    /// The objects inside another one, in their order.
    void WriteParts(Card& card, ObjectRef whole, const Object& wholeObject) {
        // Parts lie directly before their whole in the order of the objects. The search goes back
        // while they are deeper and start no earlier, then the loop below comes forward to the
        // whole, which it leaves out. Without parts, `first` stays the whole and nothing is
        // written.
        ObjectRef first = whole;
        for (ObjectRef at = card.objects.Before(whole); at; at = card.objects.Before(at)) {
            const Object object = card.objects.Get(at);
            if (object.level <= wholeObject.level || object.start < wholeObject.start) break;
            first = at;
        }
        uint32_t index = 0;
        for (ObjectRef at = first; at != whole; at = card.objects.After(at))
            WriteObject(card, at, card.objects.Get(at), ++index, {});
    }

    // -------------------------------------------------------------------------------------------------------- lines

    /// `user`: a text of the setting, unless the type tree has one for what is wrong with the object.
    void WriteObject(Card& card, ObjectRef ref, const Object& object, uint32_t index, std::string_view user) {
        if (const std::string_view error = ErrorTextOf(run_, card, ref); !error.empty()) user = error;
        std::string line = std::string(kIndent) + "<object";
        AppendAttribute(line, 0, "index", std::to_string(index));
        AppendAttribute(line, kLevelColumn, "level", std::to_string(object.level));
        AppendAttribute(line, kSizeColumn, "size", std::to_string(object.length));
        AppendAttribute(line, kStatusColumn, "status", StatusOf(object));
        line += '>';
        line += NameOf(object.type);
        AppendData(line, card, ref, object);
        if (!user.empty()) line.append("<User>").append(Escaped(user)).append("</User>");
        Put("\r\n" + line + "</object>");
    }

    void WriteCount(Card& card) {
        // Without steps the path means the card, so its type is named.
        const TypeId type = path_->steps.empty() ? card.record.type : path_->steps.back().Type();
        std::string line = std::string(kIndent) + "<count ";
        AppendAttribute(line, 0, "total", std::to_string(index_));
        AppendAttribute(line, kLevelColumn, "level", std::to_string(level_));
        Put("\r\n" + line + ">" + NameOf(type) + "</count>");
    }

    std::string StatusOf(const Object& object) const {
        if (!object.IsInvalid() && !object.flags.Has(ObjectFlag::Warning)) return "V00";
        ObjectFault fault = object.Fault();
        // Applies to warnings as well as errors, since both show the number of the fault.
        if ((fault == ObjectFault::TooShort || fault == ObjectFault::TooLong) && !run_.settings.auditTellsLengths)
            fault = ObjectFault::WrongSize;
        const auto number = static_cast<int>(fault);
        // A letter and two digits: fault 7 gives "E07" for an invalid object and "W07" for a
        // warning. This holds for numbers up to 99.
        return std::string(1, object.IsInvalid() ? 'E' : 'W') + static_cast<char>('0' + number / 10) +
               static_cast<char>('0' + number % 10);
    }

    // Goes into the line without Escaped, so the mark handed over must be escaped already.
    std::string NameOf(TypeId type) const { return file_.TypePath(type, "&lt;&gt;"); }

    void AppendData(std::string& line, Card& card, ObjectRef ref, const Object& object) {
        const TypeRecord& type = file_.Types()[object.type];
        const auto detail = audit_->detail;
        const bool wanted = detail.Has(AuditDetail::DataOfOccurrence) ||
                            (detail.Has(AuditDetail::DataOfWarning) && object.flags.Has(ObjectFlag::Warning)) ||
                            (detail.Has(AuditDetail::DataOfError) && object.IsInvalid());
        // Groups get no data of their own in the log, whatever the setting says.
        if (!wanted || !type.IsItem()) return;

        // What is no value is shown with what stands behind it.
        const bool unknown =
            object.Fault() == ObjectFault::TerminatorMissing || object.Fault() == ObjectFault::SkippedData;
        constexpr uint32_t kLongest = kShownText + kLongestCharacter;  // with all of the last character
        const uint32_t length = unknown ? kLongest : std::min(object.length, kLongest);
        const Arena::Scope scope(run_.arena);
        std::string copy;
        // A value of its own does not lie in the card's data at object.start, so it has to come
        // through the object. The view may point into `copy` or the arena and must be used up
        // before this method returns.
        const std::string_view data = object.flags.Has(ObjectFlag::OwnValue)
                                          ? card.Piece(ref, object, 0, kLongest, copy)
                                          : card.data.Peek(object.start, length, run_.arena);
        line.append("\r\n").append(kDataColumn, ' ');
        if (type.classes.Has(TypeClass::Binary)) {
            line += "<Hex>";
            // Sixteen bytes make at most 47 characters with the blanks between them.
            AppendHex(line, data.substr(0, kShownHex));
            line += "</Hex>";
            return;
        }
        line += unknown ? "<UFO>" : "<Text>";
        AppendText(line, ShownText(type.item.charset, data));
        line += unknown ? "</UFO>" : "</Text>";
    }

    /// In UTF-8, without characters that are shown in part only.
    std::string ShownText(CharsetCode charset, std::string_view data) const {
        const Charset& set = run_.texts.Set(charset);
        size_t end = 0;
        // Kept outside the loop because it carries state from one character to the next.
        bool doubleByte = false;
        while (end < data.size()) {
            const size_t length = std::max<size_t>(FirstCharacter(set, data.substr(end), doubleByte), 1);
            // The limit counts bytes in the item's own charset, before conversion: with 127 bytes
            // taken, a two-byte character no longer fits and is left out whole.
            if (end + length > kShownText) break;
            end += length;
        }
        return ConvertedText(run_.texts, set.code, kCharsetUtf8, data.substr(0, end));
    }

    Run& run_;
    RunCode (*const validate_)(Run&, Card&);
    const CompiledMap& file_;
    const AuditRecord* audit_ = nullptr;
    const AuditPath* path_ = nullptr;
    uint32_t index_ = 0;
    uint8_t level_ = 0;
};

}  // namespace

RunCode WriteAudit(Run& run, RunCode (*validate)(Run&, Card&)) {
    return AuditWriter(run, validate).Write();
}

}  // namespace weft::engine
