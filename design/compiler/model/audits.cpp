/*
 * Turns the text of an audit setting into the object paths it can mean, and those into audit
 * records. ReadAuditSetting splits the text into a card name and parts, FindAuditPaths walks the
 * type tree from the card's type with one part per level of the search, and CompileAudit converts
 * the paths found to compiled types and stores them without duplicates. IsAuditValid runs the same
 * reading and search on a borrowed tree but stores nothing, so a text can be tested without a
 * compilation.
 */
#include "design/compiler/model/audits.h"

#include <algorithm>
#include <map>
#include <set>

#include "design/compiler/model/type_names.h"
#include "design/compiler/model/types.h"

namespace weft::compiler {
namespace {

constexpr std::string_view kAny = "ANY";

// The words are views into `text`, which must outlive them. Runs of blanks yield no empty words.
std::vector<std::string_view> Words(std::string_view text) {
    std::vector<std::string_view> words;
    while (!text.empty()) {
        const size_t end = std::min(text.find(' '), text.size());
        if (end > 0) words.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return words;
}

/// One blank between words, none beside a colon.
std::string WithSingleBlanks(std::string_view text) {
    // "Qty :  Line  Item" becomes "Qty:Line Item". ReadAuditSetting relies on this, as it looks
    // for " IN " with exactly one blank on either side.
    std::string result;
    for (const std::string_view word : Words(text)) {
        const bool isApart = !result.empty() && !result.ends_with(':') && !word.starts_with(':');
        result.append(isApart ? " " : "").append(word);
    }
    return result;
}

/// ANY stands for any number of words; a word may go on behind what the pattern has of it.
bool MatchesPattern(const std::vector<std::string_view>& name, const std::vector<std::string_view>& pattern) {
    // Going back to the last ANY is enough. For the name "Big Red Box" and the pattern "ANY Box",
    // Box fails on Big and on Red, each time ANY takes one more word, and then it fits. Words of
    // the name behind the end of the pattern are not looked at.
    size_t at = 0, next = 0;
    size_t anyNext = pattern.size(), anyAt = 0;  // where to go on when the words behind the last ANY do not fit
    while (next < pattern.size()) {
        if (pattern[next] == kAny) {
            anyNext = ++next;
            anyAt = at;
        } else if (at < name.size() && name[at].starts_with(pattern[next])) {
            ++at, ++next;
        } else if (anyNext != pattern.size() && anyAt < name.size()) {
            at = ++anyAt;
            next = anyNext;
        } else {
            return false;
        }
    }
    return true;
}

// Depth-first search in which Go handles one part and calls itself for the next. way_ is the path
// so far and found_ collects the complete ones. Both constructor arguments are kept by reference
// and must outlive the search.
class AuditPathSearch {
  public:
    AuditPathSearch(const SourceTree& tree, const std::vector<AuditPart>& parts) : tree_(tree), parts_(parts) {}

    void Go(uint16_t type, size_t part) {
        // The limit on found_ keeps a setting with many meanings from growing without bound. A
        // dead end can be skipped because what follows depends on type and part, not on the way
        // that led there.
        if (found_.size() >= kMaxRecords || deadEnds_.contains({type, part})) return;
        if (part == parts_.size()) {
            found_.push_back(way_);
            return;
        }
        const size_t foundBefore = found_.size();
        for (const std::vector<uint16_t>& types : Candidates(type, parts_[part])) {
            // An empty candidate uses up the part without adding a step, so the path ends at the
            // object already reached.
            if (types.empty()) {
                Go(type, part + 1);
                continue;
            }
            const size_t length = way_.size();
            // One part can add several steps. For a route through types 5 and 8, both are pushed,
            // but the occurrence given in the setting belongs to 8, the type that the part names.
            // Numbers here are still those of the source tree.
            for (const uint16_t next : types) way_.push_back({next});
            ObjectStep step = parts_[part].step;
            step.number = types.back();
            way_.back() = step;
            Go(types.back(), part + 1);
            // Takes back the steps of this candidate so that the next one starts from the same
            // way.
            way_.resize(length);
        }
        if (found_.size() == foundBefore) deadEnds_.insert({type, part});
    }
    std::vector<std::vector<ObjectStep>> Take() { return std::move(found_); }

  private:
    using Ways = std::vector<std::vector<uint16_t>>;

    /// A way without types stays where it is.
    Ways Candidates(uint16_t type, const AuditPart& part) {
        Ways ways;
        // The relation says how to get from the type reached so far down to this part. The parts
        // are in outermost-first order, so the separator written behind a name is the one that
        // leads to it.
        switch (part.relation) {
            case Opcode::Partition:
                // ANY partition is the object itself, and on the way to its parts each partition.
                if (part.name == kAny && &part == &parts_.back()) return {{}};
                for (const uint16_t subtype : tree_.Subtypes(type)) {
                    if (part.name == kAny || ToUtf8(tree_.Name(subtype)) == part.name) ways.push_back({subtype});
                }
                return ways;
            case Opcode::AbrevStructureComponent:
                if (std::vector<uint16_t> way = tree_.Route(type, ToUtf16(part.name)); !way.empty()) {
                    ways.push_back(std::move(way));
                }
                return ways;
            case Opcode::InOp:
                AddInside(type, part.name, ways);
                return ways;
            default:
                AddComponents(type, part.name, ways);
                return ways;
        }
    }

    const std::vector<Component>& ComponentsOf(uint16_t type) {
        // The list is read from the tree once per type. References into a std::map stay valid when
        // other types are added.
        const auto [entry, isNew] = components_.try_emplace(type);
        if (isNew) entry->second = tree_.Components(type);
        return entry->second;
    }

    void AddComponents(uint16_t type, const std::string& name, Ways& ways) {
        const std::vector<std::string_view> pattern = Words(name);
        const bool hasAny = std::ranges::find(pattern, kAny) != pattern.end();
        for (const Component& component : ComponentsOf(type)) {
            // Components without a type in the tree cannot be part of a path.
            if (component.type == 0) continue;
            const std::string own = ToUtf8(component.name);
            if (own == name || (hasAny && MatchesPattern(Words(own), pattern))) {
                ways.push_back({component.type});
            } else if (!hasAny && own.ends_with(" " + name)) {
                // The name of a type around the component's own stands for that type.
                uint16_t around = component.type;
                while (around != 0 && ToUtf8(tree_.Name(around)) != name) around = GetParentType(tree_.handle, around);
                // With components "Red Color" and "Blue Color", the name "Color" leads to the type
                // Color twice. CompileAudit drops the repeated path. If the climb passes the root,
                // nothing is added.
                if (around != 0) ways.push_back({around});
            }
        }
    }

    /// At every depth, types in the order of the data.
    void AddInside(uint16_t context, const std::string& name, Ways& ways) {
        std::set<uint16_t> visited;
        std::vector<uint16_t> left = {context};
        while (!left.empty()) {
            const uint16_t type = left.back();
            left.pop_back();
            // A type can contain itself through its components, so each is expanded once; without
            // this the loop might not end.
            if (!visited.insert(type).second) continue;
            AddComponents(type, name, ways);
            const std::optional<StructTypeInfo> info = tree_.Info(type);
            std::vector<uint16_t> inside;
            if (info && info->bPartitioned) inside = tree_.Subtypes(type);
            for (const Component& component : ComponentsOf(type)) {
                if (component.type != 0) inside.push_back(component.type);
            }
            // Reversed because the stack is popped from its end: the first partition or component
            // must come out first.
            left.insert(left.end(), inside.rbegin(), inside.rend());
        }
    }

    const SourceTree& tree_;
    const std::vector<AuditPart>& parts_;
    std::map<uint16_t, std::vector<Component>> components_;
    std::vector<ObjectStep> way_;
    std::vector<std::vector<ObjectStep>> found_;
    std::set<std::pair<uint16_t, size_t>> deadEnds_;  ///< types from which the parts from here on lead nowhere
};

struct Separator {
    std::string_view text;
    Opcode relation;
};
/// Longer ones stand before those that they begin with.
constexpr Separator kSeparators[] = {
    {":.:", Opcode::AbrevStructureComponent},
    {":", Opcode::StructureComponent},
    {"<>", Opcode::Partition},
    {" IN ", Opcode::InOp},
};

template <class Flag>
void SetNumbered(Flags<Flag>& flags, Flag first, unsigned number, unsigned last) {
    // Number 1 is the flag `first` itself and each further number the next higher bit: from bit
    // value 1, number 3 gives 1 << 2 = 4. Numbers outside 1 to `last` set nothing.
    if (number == 0 || number > last) return;
    flags.bits = static_cast<uint8_t>(flags.bits | static_cast<unsigned>(first) << (number - 1));
}

}  // namespace

std::optional<AuditSetting> ReadAuditSetting(std::u16string_view text) {
    const std::string path = WithSingleBlanks(ToUtf8(text));
    AuditSetting setting;
    size_t begin = 0, cardBegin = 0;
    Opcode relation = Opcode::StructureComponent;
    std::vector<AuditPart> parts;
    // For "Qty:Line:Order:OrdersIn" the loop stores Qty, Line and Order, moves `begin` and
    // `cardBegin` behind each separator, and leaves "Qty:Line:Order" as the object and "OrdersIn"
    // as the card.
    for (size_t at = 0; at < path.size();) {
        const auto separator = std::ranges::find_if(
            kSeparators, [&](const Separator& one) { return std::string_view(path).substr(at).starts_with(one.text); });
        if (separator == std::end(kSeparators)) {
            ++at;
            continue;
        }
        const std::optional<IndexedName> name = SplitIndex(ToUtf16(path.substr(begin, at - begin)));
        if (!name) return std::nullopt;
        relation = separator->relation;
        parts.push_back({name->name, name->step, relation});
        setting.object = path.substr(0, at);
        at += separator->text.size();
        begin = cardBegin = at;
        if (relation == Opcode::Partition) setting.object = path.substr(0, at);
    }
    if (parts.size() > kMaxLevels) return std::nullopt;
    setting.card = path.substr(cardBegin);
    // Behind "<>" the card stays part of the object text, so "Red<>Colors" is kept whole. A
    // setting without separators is a card alone, and its name serves as the object too.
    if (setting.object.ends_with('>')) setting.object += setting.card;
    if (parts.empty()) setting.object = setting.card;
    // The text names the innermost object first, while the search starts at the card.
    setting.parts.assign(parts.rbegin(), parts.rend());
    return setting;
}

std::vector<std::vector<ObjectStep>> FindAuditPaths(const SourceTree& tree, uint16_t cardType,
                                                    const std::vector<AuditPart>& parts) {
    AuditPathSearch search(tree, parts);
    search.Go(cardType, 0);
    return search.Take();
}

bool CompileAudit(Compilation& c, uint16_t map, const SourceAuditEx& audit) {
    const std::optional<AuditSetting> setting = ReadAuditSetting(TextView(audit.lpszType));
    if (!setting || setting->card.empty()) return false;
    const std::optional<CardId> card = FindCard(c, map, setting->card);
    if (!card) return false;
    SourceTree& tree = *c.cards[*card].tree;
    const TypeId cardType = c.cards[*card].record.type;
    // A setting without parts yields one empty path, which stands for the card's own type.
    const auto paths = FindAuditPaths(tree, c.types[cardType].source, setting->parts);

    AuditRecord record;
    SetNumbered(record.track, AuditTrack::Occurrence, audit.wForEach, 4);
    SetNumbered(record.detail, AuditDetail::Occurrence, audit.wDetail, 3);
    // Item data is recorded only along with a valid detail number.
    if (record.detail.bits != 0) SetNumbered(record.detail, AuditDetail::DataOfOccurrence, audit.wItemData, 3);

    for (std::vector<ObjectStep> path : paths) {
        for (ObjectStep& step : path) {
            // Replaces the tree's type number with that of the compilation, so the step can be
            // written as rule code.
            step.SetType(CompileType(c, tree, step.number));
            c.types[step.Type()].record.classes.Set(TypeClass::RecordedForAudit);
        }
        TypeRecord& audited = c.types[path.empty() ? cardType : path.back().Type()].record;
        audited.classes.Set(TypeClass::RecordedForAudit);
        if (record.detail.bits != 0) audited.releaseFlags.Set(SyntaxFlag::Audited);

        path.insert(path.begin(), ObjectStep::To(*card));
        RuleWriter words;
        words.AddObject(path);
        const auto code = words.Take();
        if (!code) return false;
        const ByteView steps = ByteView(*code).subspan(RuleReader::kHeadSize);
        // The entry holds the number of 16-bit words in the steps, low byte first, then the steps
        // and the object text. Steps of 8 bytes get the count 4, which tells where the text
        // begins.
        std::vector<uint8_t> entry;
        AppendLe(entry, static_cast<uint16_t>(steps.size() / sizeof(uint16_t)));
        entry.insert(entry.end(), steps.begin(), steps.end());
        entry.insert(entry.end(), setting->object.begin(), setting->object.end());
        // The record counts entries from 0, one below the number that Intern returns.
        record.path = static_cast<uint16_t>(c.Intern(Pool::AuditPaths, ByteView(entry)) - 1);
        if (std::ranges::find_if(c.audits, [&record](const AuditRecord& other) {
                return other.path == record.path && other.track == record.track && other.detail == record.detail;
            }) != c.audits.end()) {
            continue;
        }
        if (c.audits.size() == kMaxRecords) return false;
        c.audits.push_back(record);
    }
    return !paths.empty();
}

}  // namespace weft::compiler

extern "C" uint16_t IsAuditValid(TypeTreeHandle handle, uint16_t cardType, const char16_t* text) {
    using namespace weft;
    using namespace weft::compiler;
    // A std::exception must not leave a function with C linkage for callers that cannot handle it,
    // so it counts as not valid.
    try {
        const SourceTree tree({}, handle, SourceTree::Handle::Borrowed);
        const std::optional<AuditSetting> setting = ReadAuditSetting(TextView(text));
        if (!setting || setting->card.empty() || !tree.Info(cardType)) return 0;
        return !FindAuditPaths(tree, cardType, setting->parts).empty();
    } catch (const std::exception&) {
        return 0;
    }
}
