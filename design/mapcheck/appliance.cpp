/*
 * Finds what a map asks for that an appliance runtime does not offer, and exports maps with their
 * type trees for it. CheckComponentRules walks the types below a card and hands what it finds to
 * the caller's report; IsOffered answers for a single function. Export first writes a script for
 * each tree through ExportTree and WriteTreeScript, then copies the maps into a new map source and
 * makes the XML document from that. The document is written only when the steps before it went
 * well.
 */
#include "design/mapcheck/appliance.h"

#include <algorithm>

#include "design/compiler/model/types.h"
#include "design/mapcheck/mapcheck.h"
#include "design/ruleparse/ruleparse.h"
#include "formats/rule_code.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "maprun/convert_file.h"

namespace weft::mapcheck {
namespace {

using compiler::SourceTree;

// Holds for both appliance runtimes; IsOffered adds the two that the compiled one lacks besides.
constexpr Opcode kNeverOffered[] = {
    Opcode::GetFileName, Opcode::DdeQuery,   Opcode::Exit,         Opcode::DbQueryOp,       Opcode::GetAndSet,
    Opcode::RunOp,       Opcode::DbLookupOp, Opcode::GetDirectory, Opcode::GetResourceName, Opcode::GetOp,
    Opcode::PutOp,       Opcode::Fail,       Opcode::Valid,        Opcode::HandleIn,        Opcode::ExternalFunc,
};

Finding Make(Message message, std::u16string text, std::u16string reason) {
    return {.message = message, .text = std::move(text), .reason = std::move(reason)};
}

// -------------------------------------------------------------------------------------------------- component rules

bool NamesItself(const RuleRecord& reference) {
    // The data of a Type record is a run of records itself, of which the first has to be the name
    // $.
    const auto name = RuleReader(reference.data).Next();
    return name && name->Is(Opcode::TypeName) && WideRuleText(name->data) == u"$";
}

/// The compiled runtime knows "$ = value", "$ <= value" and the same with COUNT($). Null when all is well, else the
/// function that it lacks, or an empty text for another part of the rule.
std::optional<std::u16string> WhatIsNotOffered(uint16_t runtime, ByteView code) {
    const auto nameOf = [](const RuleRecord& record) {
        FunctionSignature function;
        return GetFTypeNA(record.code, &function) ? std::u16string(function.name) : std::u16string();
    };
    // Rules are judged by the order of their records. COUNT($) <= 5 as LeOp, Count, Type, Constant
    // passes: Count follows a comparison and Type follows Count. With EqOp, Constant, Type the
    // type follows a literal and is refused with an empty text.
    Opcode before = Opcode::None;
    for (RuleReader in(code); const auto record = in.Next();) {
        const auto opcode = static_cast<Opcode>(record->code);
        if (runtime == kExportedRuntime) {
            if (!IsOffered(runtime, record->code)) return nameOf(*record);
            continue;
        }
        switch (opcode) {
            case Opcode::StringLiteral:
            case Opcode::Constant:
            case Opcode::FloatConstant:
            case Opcode::EqOp:
            case Opcode::LeOp:
                before = opcode;
                continue;
            case Opcode::Type:
                if ((before != Opcode::EqOp && before != Opcode::Count) || !NamesItself(*record)) return u"";
                continue;
            case Opcode::Count:
                if (before != Opcode::EqOp && before != Opcode::LeOp) return nameOf(*record);
                before = Opcode::Count;
                continue;
            default:
                return nameOf(*record);
        }
    }
    return std::nullopt;
}

// ----------------------------------------------------------------------------------------------------------- export

/// All types of one tree that the cards use go into one script beside it.
bool ExportTree(const std::string& file, const std::vector<UsedType>& types, const std::u16string& map) {
    constexpr uint16_t kNameSize = 256;
    const PathParts<std::string_view> path = SplitPath(std::string_view(file));
    // With the map's name in front, two maps that use one tree do not overwrite each other's
    // script: map Main and base order give Main_order.
    const std::string name = ToUtf8(map) + "_" + std::string(path.base);
    const TypeTreeHandle old = OpenTypeDB(file.c_str(), kTreeRead);
    char root[kNameSize + 1] = {};
    GetTypeName(old, GetRootTypeHandle(old), root, kNameSize);
    // The script makes the tree under the name that the cards of the exported maps have for it.
    const TypeTreeHandle made = CreateTypeDB((name + ".qtt").c_str());
    // No early return from here on: isGood carries a failure past the remaining steps to the two
    // calls that close the trees.
    bool isGood = old != 0 && RenameType(made, GetRootTypeHandle(made), root) != 0;
    for (const UsedType& used : types) {
        if (used.tree == file) isGood = isGood && MergeType(made, old, used.type, 1) != 0;
    }
    const std::string script = std::string(path.folder) + name + ".qts";
    isGood = isGood && WriteTreeScript(made, script.c_str(), GetRootTypeHandle(made)) != 0;
    CloseTypeDB(made);
    CloseTypeDB(old);
    return isGood;
}

}  // namespace

// JExit, for example, is offered with kExportedRuntime and not with kCompiledRuntime, GetOp with
// neither, and both with kNoAppliance.
bool IsOffered(uint16_t runtime, uint16_t function) {
    const auto opcode = static_cast<Opcode>(function);
    if (runtime == kNoAppliance) return true;
    if (runtime == kCompiledRuntime && (opcode == Opcode::OffsetOp || opcode == Opcode::JExit)) return false;
    return std::ranges::find(kNeverOffered, opcode) == std::end(kNeverOffered);
}

// Walks the types with a stack of its own, as they may nest deep and in circles. isKnown lets each
// type through once, so its rules are reported under the path that was taken first and not again
// where the type recurs.
void CheckComponentRules(uint16_t runtime, const SourceTree& tree, uint16_t type, bool isInput,
                         const std::u16string& map, const std::function<void(Finding)>& report) {
    if (runtime == kExportedRuntime && !isInput) return;
    struct Step {
        uint16_t type;
        std::u16string path;
    };
    // One more than the highest handle, so that this handle is an index too.
    std::vector<bool> isKnown(size_t{GetMaxHType(tree.handle)} + 1);
    std::vector<Step> steps = {{type, tree.Name(type)}};
    while (!steps.empty()) {
        const Step at = std::move(steps.back());
        steps.pop_back();
        const std::optional<StructTypeInfo> info = tree.Info(at.type);
        if (!info || isKnown[at.type]) continue;
        isKnown[at.type] = true;
        if (info->bPartitioned) {
            for (const uint16_t part : tree.Subtypes(at.type))
                steps.push_back({part, at.path + u"<>" + tree.Name(part)});
            continue;
        }
        const std::vector<compiler::Component> components = tree.Components(at.type);
        for (size_t i = 0; i < components.size(); ++i) {
            const compiler::Component& component = components[i];
            const std::u16string path = at.path + u":" + component.name;
            if (component.type != 0) steps.push_back({component.type, path});
            if (component.rule.empty()) continue;
            const std::u16string reason = FormatTemplate(Text("ApplianceRule"), component.rule, path);
            if (runtime == kNoAppliance) {
                if (compiler::RunsOnAppliance(tree.ParsedRule(at.type, i), component)) continue;
                report(Make(Message::RuleLeftOut, FormatTemplate(Text(Message::RuleLeftOut), map, path, component.rule),
                            reason));
                continue;
            }
            ParsedRule* parsed = nullptr;
            ParseRule(component.rule.c_str(), &parsed, component.isIdentifier ? kRuleIdentifier : kRuleStructure);
            const Block block = Block::Adopt(parsed);
            const auto body = parsed ? OpenRule(RuleBytes(parsed)) : std::nullopt;
            // A rule without a readable body counts as not offered, with an empty text: there is
            // no function to name, so the message about the whole rule is the one left.
            const auto missing = body ? WhatIsNotOffered(runtime, body->code) : std::optional<std::u16string>(u"");
            if (!missing) continue;
            if (!missing->empty())
                report(Make(Message::ComponentFunction,
                            FormatTemplate(Text(Message::ComponentFunction), map, path, *missing, component.rule),
                            reason));
            const Message message = isInput ? Message::InputComponentRule : Message::OutputComponentRule;
            // For the compiled runtime a refused function that has a name yields two findings, the
            // function and then the rule; for the exported one the first is all.
            if (runtime == kCompiledRuntime)
                report(Make(message, FormatTemplate(Text(message), map, path, component.rule), reason));
        }
    }
}

bool Export(const ApplianceExport& what, const std::function<void(Finding)>& report) {
    bool isWhole = true;
    // Records the failure and lets the work go on, so one run reports what it can; isWhole then
    // holds back the document.
    const auto fail = [&](Message message, const std::u16string& name) {
        const std::u16string text = message == Message::FileNotOpened ? FormatTemplate(Text(message), name)
                                                                      : FormatTemplate(Text(message), what.map, name);
        report(Make(message, text, FormatTemplate(Text("NotExported"), name)));
        isWhole = false;
    };
    const std::string folder(SplitPath(std::string_view(ToUtf8(what.sourcePath))).folder);
    std::vector<std::string> done;
    for (const UsedType& used : what.types) {
        if (std::ranges::find(done, used.tree) != done.end()) continue;
        done.push_back(used.tree);
        if (!ExportTree(used.tree, what.types, what.map)) fail(Message::TreeNotExported, ToUtf16(used.tree));
    }

    const std::string document = JoinPath(folder, ToUtf8(what.map) + ".xml");
    const std::string source = JoinPath(folder, std::string(SplitPath(std::string_view(ToUtf8(what.sourcePath))).base) +
                                                    "_qrm~_" + ToUtf8(what.map) + ".qms");
    // ExportMap is given one source, so maps from several are first copied into this one, under
    // the names they are listed with.
    const MapSourceHandle made = CreateMapFile(source.c_str());
    for (const auto& [path, name] : what.maps) {
        const compiler::OpenSource from(path);
        const uint16_t map = GetMapNumberEx(from.Handle(), name.c_str());
        if (!CopyMapEx(from.Handle(), map, made, name.c_str())) fail(Message::MapNotExported, path + u", " + name);
    }
    if (isWhole) {
        FileReplacement output(document);
        if (!output.Content()) {
            fail(Message::FileNotOpened, ToUtf16(document));
        } else if (!ExportMap(File(output.Content().Path(), FileMode::ReadWrite).Detach(), made) || output.Commit()) {
            fail(Message::MapNotExported, what.sourcePath);
        }
    }
    CloseMapFile(made);
    return isWhole;
}

}  // namespace weft::mapcheck

int32_t WriteTreeScript(uint32_t tree, const char* path, uint16_t type) {
    using namespace weft;
    if (!path) return 0;
    const std::string work = std::string(path) + "~";
    // The raw script goes to a file beside the target, path plus ~, and reaches the target through
    // ConvertFile; the work file is removed whether or not that succeeds.
    File output(work, FileMode::Create);
    const bool isWritten = output && MakeMTS(output.Handle(), tree, type) != 0;
    // Close comes first, so the file is closed even if MakeMTS failed, and its content is out
    // before ConvertFile reads it.
    const bool isGood = output.Close() && isWritten && ConvertFile("port/FromScript", work, path);
    RemoveFile(work);
    return isGood;
}
