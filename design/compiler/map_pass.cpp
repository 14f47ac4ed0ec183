/*
 * Compiles the requested map and the maps its rules bring in, with c.maps as both result and work
 * list. CompileMaps enters the requested map, CompileFrom walks the list, and Compile takes one
 * entry through cards, audits, rules and item programs. An external entry is compiled from the
 * file it refers to, together with the entries appended meanwhile. The name check, the marking
 * steps and the settings follow once the list is done. A failure ends the pass by exception.
 */
#include "design/compiler/map_pass.h"

#include <algorithm>
#include <utility>

#include "design/compiler/item_programs.h"
#include "design/compiler/map_calls.h"
#include "design/compiler/model/audits.h"
#include "design/compiler/model/cards.h"
#include "design/compiler/model/map_rules.h"
#include "design/compiler/model/map_sources.h"
#include "design/compiler/model/types.h"
#include "host/notices.h"

namespace weft::compiler {
namespace {

class MapPass {
  public:
    MapPass(Compilation& c, const MapPassOptions& options) : c_(c), options_(options) {}

    using Source = MapSourceAt;

    /// Every map from `first` on that the build has or gets.
    void CompileFrom(size_t first, const Source& source) {
        // The size is read anew each round because compiling a map can append the maps its rules
        // call. Entries that CompileExternal has finished already are skipped.
        for (size_t i = first; i < c_.maps.size(); ++i) {
            if (!c_.maps[i].isCompiled) Compile(static_cast<uint16_t>(i), source);
        }
    }

    /// A compiled map has one map of each name: all that call it must mean the same one.
    void CheckNames(const Source& first) const {
        // A map is compiled as its first caller sees it, so the check starts at the second. If
        // files A and B both call Sum and it was compiled from A, a Sum of B's own makes FileOf
        // return B, and the build stops.
        for (const CompiledMapEntry& map : c_.maps) {
            for (size_t i = 1; i < map.calledFrom.size(); ++i) {
                const std::string& caller = map.calledFrom[i];
                const OpenSource other(ToUtf16(caller));
                const Source source = caller == first.File() ? first : Source{other.Handle(), ToUtf16(caller)};
                if (FileOf(source, map.name) != map.source) throw CompileError{kCompileMapTableFull, map.name};
            }
        }
    }

  private:
    void Compile(uint16_t number, const Source& source) {
        if (options_.cancel && *options_.cancel != 0) throw CompileError{kCompileCancelled};
        CompiledMapEntry& map = c_.maps[number];
        const uint16_t inSource = GetMapNumberEx(source.handle, map.name.c_str());
        if (inSource == 0) throw CompileError{kCompileNoMap, map.name};
        if (IsMapExternal(source.handle, inSource)) return CompileExternal(number, inSource, source);

        map.sourceNumber = inSource;
        map.source = source.File();
        // Inputs are added as one run and outputs as the next, because a MapRecord keeps just a
        // first card number and a count for each direction. Audits come after them since
        // CompileAudit looks for its card by name.
        CompileCards(number, source, true);
        CompileCards(number, source, false);
        if (number == 0) CompileAudits(source);
        CompileRules(number, source);
        const MapRecord record = map.record;
        for (size_t i = 0; i < record.outputCount; ++i) {
            CompileItemProgram(c_, record.Outputs()[i]);
            if (options_.ruleList) ListRules(map, i);
        }
        map.isCompiled = true;
    }

    /// The file of the map source where the map stands that `name` means in this one.
    static std::string FileOf(const Source& source, const std::u16string& name, size_t steps = 0) {
        // Sources that refer to each other for this name would recurse without end, so after
        // kMaxLevels references the name counts as not found, as it does with a handle of 0.
        const uint16_t map = source.handle != 0 && steps < kMaxLevels ? GetMapNumberEx(source.handle, name.c_str()) : 0;
        if (map == 0) throw CompileError{kCompileNoMap, name};
        if (!IsMapExternal(source.handle, map)) return source.File();
        const std::u16string path = source.ReferencePath(map);
        const OpenSource other(path);
        return FileOf({other.Handle(), path}, name, steps + 1);
    }

    /// The maps that an external map calls live where it does.
    void CompileExternal(uint16_t number, uint16_t inSource, const Source& source) {
        const std::u16string& name = c_.maps[number].name;
        const std::u16string path = source.ReferencePath(inSource);
        // Meeting the same entry and path again means that the references run in a circle, such as
        // A sending the map to B and B back to A.
        const auto place = std::pair(number, ResolvePath(path));
        if (std::ranges::find(externals_, place) != externals_.end()) throw CompileError{kCompileNoMap, name};
        const OpenSource other(path);
        if (other.Handle() == 0) throw CompileError{kCompileNoMap, name};

        externals_.push_back(place);
        // Names that this map calls must be looked up in the other file. If the list grows from 3
        // to 5 entries here, CompileFrom(3) finishes entries 3 and 4 with that source, and the
        // outer loop, which holds the calling source, passes over them.
        const size_t before = c_.maps.size();
        Compile(number, {other.Handle(), path});
        CompileFrom(before, {other.Handle(), path});
        externals_.pop_back();
    }

    void KeepAlive() {
        if (!Pump()) throw CompileError{kCompileCancelled};
    }

    void CompileCards(uint16_t map, const Source& source, bool isInput) {
        const uint16_t inSource = c_.maps[map].sourceNumber;
        for (uint16_t i = 1;; ++i) {
            Owned<SourceCardEx> card;
            if (!(isInput ? GetInputCardEx : GetOutputCardEx)(source.handle, inSource, i, &card)) return;
            ResolveTreePaths(source.handle, inSource, &card);
            KeepAlive();
            try {
                CompileCard(c_, map, card, isInput);
            } catch (CompileError& error) {
                // Caught by reference and rethrown with a bare throw, so the changes travel on. An
                // object that deeper code has named is kept.
                if (error.object.empty()) error.object = TextView(card.lpszName);
                if (error.status == kCompileTreeNotOpen) {
                    error.object = u"Card " + error.object + u" in map " + c_.maps[map].name;
                }
                throw;
            }
        }
    }

    void CompileAudits(const Source& source) {
        for (uint16_t i = 1;; ++i) {
            Owned<SourceAuditEx> audit;
            if (!GetAuditEx(source.handle, c_.maps[0].sourceNumber, i, &audit)) return;
            KeepAlive();
            if (CompileAudit(c_, 0, audit)) continue;
            throw CompileError{kCompileCancelled, u"Audit for type \"" + std::u16string(TextView(audit.lpszType)) +
                                                      u"\" in Map " + c_.maps[0].name};
        }
    }

    void CompileRules(uint16_t map, const Source& source) {
        for (uint16_t i = 1;; ++i) {
            Owned<SourceRuleEx> rule;
            if (!GetRuleEx(source.handle, c_.maps[map].sourceNumber, i, &rule)) return;
            KeepAlive();
            CompileMapRule(c_, map,
                           {std::u16string(TextView(rule.lpszLValue)), std::u16string(TextView(rule.lpszRValue)), i});
        }
    }

    void ListRules(const CompiledMapEntry& map, size_t output) const {
        size_t place = 0;
        // An explicit stack replaces recursion. Children go on it in reverse, so the first child
        // is popped first and rules are listed in the order of the tree.
        std::vector<const ObjectNode*> left = {&c_.cards[map.record.Outputs()[output]].objects};
        while (!left.empty()) {
            const ObjectNode& node = *left.back();
            left.pop_back();
            for (auto child = node.children.rbegin(); child != node.children.rend(); ++child)
                left.push_back(child->get());
            // The place counts listed nodes alone: for a rule, a node without one and another
            // rule, the places are 1 and 2.
            if (node.rule == 0 || (node.rule == c_.noneRule && !IsNeeded(node))) continue;
            *options_.ruleList +=
                FormatTemplate("%d,%d,%d,%d\n", map.sourceNumber, output + 1, node.ruleNumber, ++place);
        }
    }

    bool IsNeeded(const ObjectNode& node) const {
        // Component numbers start at 1, so component 3 of a group whose components begin at index
        // 10 is at 10 + 3 - 1 = 12. The test for 0 must come before node.parent is read.
        if (node.component == 0 || c_.types[node.type].Is(TypeClass::Partitioned)) return false;
        const GroupFields& group = c_.types[node.parent->type].record.group;
        return c_.components[group.firstComponent + node.component - 1u].minimum > 0;
    }

    Compilation& c_;
    const MapPassOptions& options_;
    std::vector<std::pair<uint16_t, std::string>> externals_;  ///< maps that are looked for, and where
};

void ReadSettings(Compilation& c, MapSourceHandle source, uint16_t map) {
    MapSettings& settings = c.settings;
    GetExecOptions(source, map, &settings.options);
    const auto text = [&c](const char* from) { return c.Intern(Pool::Texts, TextView(from, EXEOPTS_TEXT_SIZE)); };
    settings.auditPath = text(settings.options.szAuditDir);
    settings.tracePath = text(settings.options.szTraceDir);
    settings.workFolder = text(settings.options.szWorkDir);
}

}  // namespace

void CompileMaps(Compilation& c, MapSourceHandle source, std::u16string_view path, std::u16string_view map,
                 const MapPassOptions& options) {
    const std::u16string name(map);
    const uint16_t number = GetMapNumberEx(source, name.c_str());
    if (number == 0) throw CompileError{kCompileNoMap, name};
    const MapPass::Source first = {source, std::u16string(path)};
    // Entered first to get index 0 in a fresh compilation, the index for which Compile reads
    // audits and CompileCard stores data settings.
    c.MapNumber(name, first.File());
    MapPass pass(c, options);
    pass.CompileFrom(0, first);
    pass.CheckNames(first);

    CheckArguments(c);
    MarkCallingCards(c);
    MarkChangedCards(c);
    MarkBinaryBeginnings(c);
    MarkRecordedTypes(c);
    MarkRecursiveTypes(c);
    // In a finished map this bit says nothing; every type but the first one has it.
    for (size_t i = 1; i < c.types.size(); ++i) c.types[i].record.state.Set(TypeState::SplitByRestrictions);
    // Here the number is the one in the source passed in, even when the map was compiled from an
    // external file.
    ReadSettings(c, source, number);
}

}  // namespace weft::compiler
