#include "engine/input/outside_parser.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "engine/exits/exit_call.h"
#include "engine/rules/rules.h"
#include "formats/adapters.h"
#include "formats/calls/card_info.h"
#include "formats/calls/service_table.h"

namespace weft::engine {
namespace {

constexpr size_t kSpareRoom = 256;  // behind the schema, which exits may change

/// Schemas have years before the first and behind 9999. Such a day is a text here: it can be copied, but not reckoned
/// with.
bool IsFarDate(const TypeRecord& type, std::string_view value) {
    if (!type.IsOfSchema() || !type.item.format.Has(ItemFormat::DateTime)) return false;
    constexpr size_t kUsualYear = 4;
    const bool isBefore = value.starts_with('-');
    if (isBefore) value.remove_prefix(1);
    const size_t year = std::min(value.find_first_not_of("0123456789"), value.size());
    constexpr std::string_view kForm = "-00-00";
    const std::string_view day = value.substr(year, kForm.size());
    const auto fits = [](char c, char form) { return form == '-' ? c == '-' : c >= '0' && c <= '9'; };
    return (isBefore ? year >= kUsualYear : year > kUsualYear) && std::ranges::equal(day, kForm, fits);
}

/// Takes the objects that the exit reports: first the root, then what lies in it, each closed before the one around it.
class OutsideObjects final : public ObjectReceiver {
  public:
    OutsideObjects(CardReader& reader, const InputType& root) : r_(reader), root_(root) {}

    const Found& Root() const { return found_; }

    bool Accepts(TypeId type) override {
        return r_.literals.Plan().Has(type) && FindComponent(r_.literals.Plan().Type(type)) != kNone;
    }

    bool AddItem(TypeId number, std::string_view value, uint32_t position) override {
        size_t component = kNone;
        const InputType* const type = FindType(number, component);
        if (!type) return false;
        const auto size = static_cast<uint32_t>(value.size());
        if (!type->item) return !type->outside && ReadOwn(*type, position, position + size);
        Found found = FoundAt(*type, position, size, Fault::None);
        CheckValue(found, value);
        Keep(found, component);
        return true;
    }

    bool Begin(TypeId number, uint32_t position) override {
        size_t component = kNone;
        const InputType* const type = FindType(number, component);
        if (!type) return false;
        if (depth_ == open_.size()) open_.emplace_back();
        Object& object = open_[depth_++];
        object.type = type;
        object.component = component;
        object.start = position;
        object.before = r_.card.objects.Latest();
        object.fault = Fault::None;
        object.hasValue = object.mayLackParts = false;
        object.note.clear();
        object.lastComponent = 0;
        object.counts.assign(type->group ? type->group->components.size() : 0, 0);
        return true;
    }

    bool TakeValue(std::string_view value, bool checkNow) override {
        if (depth_ == 0 || !Top().type->item) return false;
        Top().value = value;
        Top().hasValue = true;
        return !checkNow || r_.FaultOf(*Top().type, value) == Fault::None;
    }

    bool Mark(uint16_t fault) override {
        constexpr uint16_t kLastFault = static_cast<uint16_t>(Fault::TooLong);
        if (depth_ == 0 || fault > kLastFault) return false;
        Top().fault = static_cast<Fault>(fault);
        Top().mayLackParts = fault == SERVICE_FAULT_NONE;
        return true;
    }

    bool Note(std::string_view note) override {
        if (depth_ == 0) return false;
        Top().note = note;
        return true;
    }

    bool End(TypeId number, uint32_t length) override {
        if (depth_ == 0 || Top().type->number != number) return false;
        Object& object = Top();
        if (object.hasValue || object.type->group) {
            const bool isThere = object.type->group || r_.Ahead(object.start, length).substr(0, length) == object.value;
            Close(object, length, object.value, !isThere);
        } else {
            const std::string value(r_.Ahead(object.start, length).substr(0, length));
            Close(object, length, value, false);
        }
        return true;
    }

  private:
    static constexpr size_t kNone = SIZE_MAX;

    /// Data of another form within the document: the engine knows their types. There may be several of them.
    bool ReadOwn(const InputType& type, uint32_t at, uint32_t end) {
        const uint32_t limit = std::exchange(r_.limit, std::min(r_.limit, end));
        const int outer = std::exchange(r_.depth, r_.depth + static_cast<int>(depth_));
        const bool wasOutside = std::exchange(r_.isOutside, false);
        while (at < end) {
            const size_t component = FindComponent(type);
            if (component == kNone) break;
            const Found found = r_.Read(type, at, {.known = true});
            if (!found || found.end <= at) break;
            r_.depth = outer;
            RecordPart(found, component);
            r_.depth = outer + static_cast<int>(depth_);
            at = found.end;
        }
        r_.limit = limit;
        r_.isOutside = wasOutside;
        r_.depth = outer;
        if (at < end && depth_ != 0) Top().fault = Fault::SkippedData;
        return true;
    }

    struct Object {
        const InputType* type = nullptr;
        size_t component = kNone;  // of the object around it
        uint32_t start = 0;
        ObjectRef before;  // recorded before it began
        Fault fault = Fault::None;
        bool hasValue = false;
        bool mayLackParts = false;
        std::string value;  // as the exit gave it
        std::string note;
        std::vector<uint32_t> counts;  // of its components
        size_t lastComponent = 0;      // where the next object is looked for first
    };

    Object& Top() { return open_[depth_ - 1]; }

    static bool IsOf(const InputType& type, const InputType* wanted) {
        for (const InputType* whole = &type; whole; whole = whole->whole)
            if (whole == wanted) return true;
        return false;
    }

    /// Null for one that cannot be here.
    const InputType* FindType(TypeId number, size_t& component) {
        if (!r_.literals.Plan().Has(number)) return nullptr;
        const InputType& type = r_.literals.Plan().Type(number);
        component = FindComponent(type);
        const bool isPossible =
            (depth_ != 0 || component != kNone) && depth_ + static_cast<size_t>(r_.depth) <= CardReader::kDeepest;
        return isPossible ? &type : nullptr;
    }

    /// The component of the innermost open object that the type can be now; 0 for the root itself.
    size_t FindComponent(const InputType& type) {
        if (depth_ == 0) return !found_ && IsOf(type, &root_) ? 0 : kNone;
        Object& around = Top();
        const size_t count = around.counts.size();
        for (size_t n = 0, next = around.lastComponent; n < count; ++n) {
            const size_t i = next;
            next = i + 1 == count ? 0 : i + 1;
            const InputComponent& component = around.type->group->components[i];
            if (!IsOf(type, component.type)) continue;
            if (component.maximum == 0 || around.counts[i] < component.maximum) return around.lastComponent = i;
        }
        return kNone;
    }

    /// Of groups that a document does not show, only the exit knows whether they are missing. What is there too few of
    /// makes the group invalid.
    Fault CountFault(const Object& object, uint32_t length) {
        const InputGroup& group = *object.type->group;
        size_t missing = 0, last = 0;
        for (size_t i = 0; i < object.counts.size(); ++i) {
            const InputComponent& component = group.components[i];
            if (!component.type || object.counts[i] >= component.minimum ||
                (component.type->outside && !component.type->isShownOutside))
                continue;
            ++missing;
            last = i;
        }
        const bool isChoice = group.order == InputGroup::Order::Choice;
        if (missing == 0 || (isChoice && missing < object.counts.size())) return Fault::None;
        if (r_.IsTraced()) {
            TraceFacts facts = r_.Facts(*object.type, object.start, length);
            facts.component = static_cast<uint16_t>(last + 1);
            facts.occurrence = object.counts[last] + 1;
            facts.number = group.components[last].minimum;
            r_.run.trace.Write(TraceEvent::TooFewOccurrences, facts);
        }
        return Fault::TooFewComponents;
    }

    /// The object ends and is recorded. `isOwn`: the card does not hold the value as it is.
    void Close(Object& object, uint32_t length, std::string_view value, bool isOwn) {
        --depth_;
        Found found = FoundAt(*object.type, object.start, length, object.fault);
        if (object.type->item) {
            CheckValue(found, value);
            if (isOwn) r_.SetOwnValue(found, value);
        } else if (found.fault == Fault::None && !object.counts.empty() && !object.mayLackParts) {
            found.fault = CountFault(object, length);
        }
        const ObjectRef ref = Keep(found, object.component);
        if (ref && !object.note.empty()) r_.card.objects.KeepNote(ref, object.note);
    }

    static Found FoundAt(const InputType& type, uint32_t start, uint32_t length, Fault fault) {
        return {.type = &type,
                .fault = fault,
                .hasSyntax = true,
                .start = start,
                .length = length,
                .end = start + length,
                .valueStart = start,
                .valueLength = length};
    }

    void CheckValue(Found& item, std::string_view value) {
        const Fault fault = value.empty() || item.fault != Fault::None ? Fault::None : r_.FaultOf(*item.type, value);
        if (fault != Fault::None && !IsFarDate(r_.run.map.file.Types()[item.type->number], value))
            r_.SetItemFault(item, fault);
    }

    /// Whoever asked for the root records that.
    ObjectRef Keep(const Found& found, size_t component) {
        if (depth_ != 0) return RecordPart(found, component);
        found_ = found;
        return {};
    }

    /// Of the innermost open object.
    ObjectRef RecordPart(const Found& found, size_t component) {
        r_.depth += static_cast<int>(depth_);
        const ObjectRef ref = r_.Record(found);
        if (!FitsGroup(component, ref)) {
            r_.Trace(TraceEvent::RuleFailed, *found.type, found.start, found.length);
            if (ref) r_.MarkInvalid(ref, Fault::RuleFailed);
        }
        r_.depth -= static_cast<int>(depth_);
        return ref;
    }

    bool FitsGroup(size_t number, ObjectRef ref) {
        if (number == kNone) return false;
        Object& around = Top();
        const InputComponent& component = around.type->group->components[number];
        const uint32_t occurrence = ++around.counts[number];
        return component.rule == 0 || ComponentRuleHolds(r_.run, component.rule,
                                                         {.card = &r_.card,
                                                          .group = around.type->number,
                                                          .groupStart = around.start,
                                                          .groupMark = around.before,
                                                          .component = component.type->number,
                                                          .object = ref,
                                                          .occurrence = occurrence,
                                                          .level = static_cast<uint8_t>(r_.depth)});
    }

    CardReader& r_;
    const InputType& root_;
    Found found_;
    std::vector<Object> open_;  // entries keep their memory
    size_t depth_ = 0;
};

struct ExitKind {
    uint16_t callType;
    uint16_t entry;
};

ExitKind KindOf(const CardReader& reader, const InputType& type) {
    if (AdptTestCondition(reader.card.source.adapter, AdapterAbility::TellsParts))
        return {EXIT_CALL_XML_SCHEMA_SECOND, XML_EXIT_VALIDATE_SCHEMA_SECOND};
    return reader.run.map.file.Types()[type.number].IsOfSchema()
               ? ExitKind{EXIT_CALL_XML_SCHEMA, XML_EXIT_VALIDATE_SCHEMA}
               : ExitKind{EXIT_CALL_XML, XML_EXIT_VALIDATE};
}

void TellMessage(CardReader& reader, const InputType& type, ExitCall& exit) {
    const EXITPARAM& answer = exit.Parameters();
    if (answer.nReturn == 0 || !reader.IsTraced()) return;
    TraceFacts facts = reader.Facts(type, 0, 0);
    facts.found = exit.Answer();
    if (facts.found.empty()) facts.found = {answer.szErrMsg, strnlen(answer.szErrMsg, sizeof answer.szErrMsg)};
    reader.run.trace.Write(TraceEvent::OutsideParserError, facts);
}

/// What the exit is told about the document that begins at `at`.
XmlValidationCall Describe(const CardReader& reader, const InputType& type, uint32_t at, std::string& schema,
                           std::string& shownSource) {
    const CompiledMap& file = reader.run.map.file;
    const TypeRecord& record = file.Types()[type.number];
    const CardSource& source = reader.card.source;
    schema = source.metadataLocation.empty() ? std::string(file.Text(Pool::Texts, record.typeString))
                                             : source.metadataLocation;
    schema.resize(schema.size() + kSpareRoom);
    shownSource = GetAdptMaskedCmd(source.resource);
    const TraceSettings& trace = reader.run.settings.trace;
    return {
        .lpszSchemaLocation = schema.data(),
        .dwDataPos = at,
        .wType = static_cast<uint16_t>(type.number),
        .wValidationKind = record.metadata,
        .bVerification = source.verification,
        .bWholeCard = reader.depth == 1,
        .bLog = trace.input && (trace.inputCard == 0 || trace.inputCard == reader.card.number),
        .dwFirstObject = trace.firstObject,
        .dwLastObject = trace.lastObject,
        .lpszSource = shownSource.c_str(),
    };
}

/// Lets the exit look at the data. Negative when it refuses them.
int32_t AskExit(CardReader& reader, const InputType& type, const ExitKind& kind, uint32_t at, std::string data,
                ObjectReceiver* objects) {
    Run& run = reader.run;
    ExitCall exit(run, kind.callType);
    if (!exit.IsPossible()) return -1;
    if (!data.empty()) exit.SetData(std::move(data));
    std::string schema, shownSource, path = run.map.path;
    exit.Parameters().lpszMapDirectory = path.data();
    exit.About(reader.card, kind.entry, objects).validation = Describe(reader, type, at, schema, shownSource);
    exit.Send();
    reader.card.data.File().ForgetPosition();
    constexpr int32_t kNoMemory = -2;  // of the libraries that read documents
    if (exit.Parameters().nReturn == kNoMemory) Abort(kMapNoMemory);
    TellMessage(reader, type, exit);
    return exit.Parameters().nReturn;
}

}  // namespace

Found ReadOutside(CardReader& reader, const InputType& type, uint32_t at) {
    OutsideObjects objects(reader, type);
    const bool wasOutside = std::exchange(reader.isOutside, true);
    const int32_t answer = AskExit(reader, type, KindOf(reader, type), at, {}, &objects);
    reader.isOutside = wasOutside;
    Found found = objects.Root();
    const uint32_t end = ServicesOf(reader.run).Table()->validation.dwEnd;
    if (found && end > found.end) found.end = end;
    if (answer < 0) found.fault = Fault::WrongType;
    return found;
}

bool IsConfirmed(CardReader& reader, const Found& found) {
    enum : uint8_t { kAlways = 1, kInvalid = 2, kValid = 3 };  // what a card wants to be verified
    const uint8_t wanted = reader.card.source.verification;
    if (wanted != kAlways && wanted != (found.IsInvalid() ? kInvalid : kValid)) return true;
    std::string data(reader.Ahead(found.start, found.length).substr(0, found.length));
    return AskExit(reader, *found.type, {EXIT_CALL_XML, XML_EXIT_VALIDATE_OUTSIDE}, found.start, std::move(data),
                   nullptr) >= 0;
}

}  // namespace weft::engine
