#include "engine/input/outside_parser.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "engine/exits/exit_call.h"
#include "engine/rules/rules.h"
#include "formats/calls/card_info.h"
#include "formats/calls/service_table.h"

namespace weft::engine {
namespace {

constexpr size_t kSpareRoom = 256;  // behind the schema, which exits may change

/// Takes the objects that the exit reports: first the root, then what lies in it, each closed before the one around it.
class OutsideObjects final : public ObjectReceiver {
  public:
    OutsideObjects(CardReader& reader, const InputType& root) : r_(reader), root_(root) {}

    const Found& Root() const { return found_; }

    bool Accepts(uint16_t type) override {
        return type < r_.literals.Plan().TypeCount() && FindComponent(r_.literals.Plan().Type(type)) != kNone;
    }

    bool Begin(uint16_t number, uint32_t position) override {
        if (number >= r_.literals.Plan().TypeCount()) return false;
        const InputType& type = r_.literals.Plan().Type(number);
        const size_t component = FindComponent(type);
        if (open_.empty() && component == kNone) return false;
        if (open_.size() + static_cast<size_t>(r_.depth) > CardReader::kDeepest) Abort(kMapInternalError);
        Object object{.type = &type, .component = component, .start = position, .before = r_.card.objects.Latest()};
        if (type.group) object.counts.resize(type.group->components.size());
        open_.push_back(std::move(object));
        return true;
    }

    bool TakeValue(std::string_view value, uint32_t offset, uint32_t extraLength, bool checkNow) override {
        if (open_.empty() || !open_.back().type->item) return false;
        Object& object = open_.back();
        object.start = offset;
        object.length = static_cast<uint32_t>(value.size()) + extraLength;
        object.value = value;
        return !checkNow || r_.FaultOf(*object.type, value) == Fault::None;
    }

    bool End(uint16_t number, uint32_t length, bool) override {
        if (open_.empty() || open_.back().type->number != number) return false;
        const Object object = std::move(open_.back());
        open_.pop_back();
        if (object.type->group) {
            Close(object, length);
        } else {
            Close(object, std::max(object.length, length));
        }
        return true;
    }

  private:
    static constexpr size_t kNone = SIZE_MAX;

    struct Object {
        const InputType* type = nullptr;
        size_t component = kNone;  // of the object around it
        uint32_t start = 0;
        uint32_t length = 0;
        ObjectRef before;  // recorded before it began
        std::string value;
        std::vector<uint32_t> counts;  // of its components
    };

    static bool IsOf(const InputType& type, const InputType* wanted) {
        for (const InputType* whole = &type; whole; whole = whole->whole)
            if (whole == wanted) return true;
        return false;
    }

    /// The component of the innermost open object that the type can be now; 0 for the root itself.
    size_t FindComponent(const InputType& type) const {
        if (open_.empty()) return !found_ && IsOf(type, &root_) ? 0 : kNone;
        const Object& around = open_.back();
        for (size_t i = 0; i < around.counts.size(); ++i) {
            const InputComponent& component = around.type->group->components[i];
            if (IsOf(type, component.type) && (component.maximum == 0 || around.counts[i] < component.maximum))
                return i;
        }
        return kNone;
    }

    void Close(const Object& object, uint32_t length) {
        Found found{.type = object.type,
                    .hasSyntax = true,
                    .start = object.start,
                    .length = length,
                    .end = object.start + length,
                    .valueStart = object.start,
                    .valueLength = length};
        if (object.type->item) {
            if (const Fault fault = object.value.empty() ? Fault::None : r_.FaultOf(*object.type, object.value);
                fault != Fault::None)
                r_.SetItemFault(found, fault);
            if (r_.Ahead(object.start, length).substr(0, length) != object.value) r_.SetOwnValue(found, object.value);
        }
        if (open_.empty()) {
            found_ = found;  // whoever asked for it records it
            return;
        }
        r_.depth += static_cast<int>(open_.size());
        const ObjectRef ref = r_.Record(found);
        if (!FitsGroup(object, ref)) {
            r_.Trace(TraceEvent::RuleFailed, *object.type, found.start, found.length);
            if (ref) r_.MarkInvalid(ref, Fault::RuleFailed);
        }
        r_.depth -= static_cast<int>(open_.size());
    }

    bool FitsGroup(const Object& object, ObjectRef ref) {
        if (object.component == kNone) return false;
        Object& around = open_.back();
        const InputComponent& component = around.type->group->components[object.component];
        const uint32_t occurrence = ++around.counts[object.component];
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
    std::vector<Object> open_;
};

struct ExitKind {
    uint16_t callType;
    uint16_t entry;
};

ExitKind KindOf(const CardReader& reader, const InputType& type) {
    constexpr uint16_t kBySchema = 0x100;
    constexpr uint16_t kFirstXmlAdapter = 190, kLastXmlAdapter = 200;
    const uint16_t adapter = reader.card.source.adapter;
    if (adapter == CARD_ADAPTER_STREAM_ADAPTER || (adapter >= kFirstXmlAdapter && adapter <= kLastXmlAdapter))
        return {EXIT_CALL_XML_SCHEMA_SECOND, XML_EXIT_VALIDATE_SCHEMA_SECOND};
    const bool bySchema = reader.run.map.file.Types()[type.number].documentType & kBySchema;
    return bySchema ? ExitKind{EXIT_CALL_XML_SCHEMA, XML_EXIT_VALIDATE_SCHEMA}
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

/// Lets the exit look at the data. Negative when it refuses them.
int32_t AskExit(CardReader& reader, const InputType& type, const ExitKind& kind, uint32_t at, std::string data,
                ObjectReceiver* objects) {
    Run& run = reader.run;
    ExitCall exit(run, kind.callType);
    if (!exit.IsPossible()) return -1;
    exit.SetData(std::move(data));
    std::string schema = reader.card.source.metadataLocation;
    schema.resize(schema.size() + kSpareRoom);
    std::string path = run.map.path;
    exit.Parameters().lpszMapDirectory = path.data();
    ServiceTable& table = exit.About(reader.card, kind.entry, objects);
    table.validation = {schema.data(), at, reader.card.index, run.texts.native, 1};
    exit.Send();
    reader.card.data.File().ForgetPosition();
    TellMessage(reader, type, exit);
    return exit.Parameters().nReturn;
}

}  // namespace

Found ReadOutside(CardReader& reader, const InputType& type, uint32_t at) {
    // Exits with a schema read the card through the run's services; the others get what is in memory.
    std::string data(reader.Ahead(at, 1));
    OutsideObjects objects(reader, type);
    const bool wasOutside = std::exchange(reader.isOutside, true);
    const int32_t answer = AskExit(reader, type, KindOf(reader, type), at, std::move(data), &objects);
    reader.isOutside = wasOutside;
    Found found = objects.Root();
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
