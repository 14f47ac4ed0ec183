// A folder with a type tree and a map source, in which tests build small maps and compile them.
//
//     Workshop shop;
//     shop.Item("Text");
//     shop.Map("Main", {"In", "Text"}, {"Out", "Text"}, {{"Out", "=In"}});
//     CompiledMap map = shop.Compile("Main");

#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <string>
#include <vector>

#include "design/compiler/compiler.h"
#include "formats/compiled_map_reader.h"
#include "formats/literals.h"
#include "host/files.h"
#include "host/texts.h"
#include "tests/sourcestore/open_source.h"
#include "tests/treestore/open_tree.h"

namespace weft::test {

/// The bytes that a coded literal stands for, its symbols as their numbers in brackets.
inline std::string LiteralText(ByteView literal) {
    std::string text;
    // Next moves the reader on and gives nothing at the end, so the loop needs no step of its own.
    for (LiteralReader reader(literal); const auto element = reader.Next();) {
        if (element->code == LiteralCode::Text) {
            text.append(element->text.begin(), element->text.end());
        } else {
            text += "[" + std::to_string(static_cast<int>(element->code)) + "]";
        }
    }
    return text;
}
// The id is a number in the map's pool of literals, such as the operand of an instruction in
// ProgramText.
inline std::string LiteralOf(const CompiledMap& map, uint32_t id) {
    return LiteralText(map.Entry(Pool::Literals, id));
}

// Platform numbers for TryCompile, which hands them to CompileMap unchanged.
inline constexpr uint32_t kLinux = 23, kBigEndian = 12, kHost = 7, kAppliance = 26;

// One card of a map. AddCard derives the rest from it: {"In", "Text"} becomes a card In of type
// "Text Trade" that uses the file In.txt.
struct CardOf {
    std::string name, type;
    // Runs on the record just before the card is created, so it can replace what AddCard has set.
    // Left empty, the record stays as it is.
    std::function<void(SourceCard&)> edit = {};
};
struct RuleOf {
    std::string object, text;
};

// Types go into tree, cards and rules into source, and TryCompile saves both to the folder before
// it compiles. Most steps check themselves with EXPECT, so a test goes on after a failed step and
// may report follow-up failures. A type must exist before a method looks it up by name with
// tree.At.
class Workshop {
  public:
    // Process id and counter together keep apart the folders of test processes that run at once
    // and of several shops in one process, as in weft_compiler_4711_1 and weft_compiler_4711_2.
    Workshop()
        : folder_(std::filesystem::temp_directory_path() /
                  ("weft_compiler_" + std::to_string(getpid()) + "_" + std::to_string(++count_))),
          tree(OpenTree::Create("Trade")),
          source(OpenSource::Create(Path("trade.qms"))) {
        std::filesystem::create_directories(folder_);
    }
    // Takes everything with it that tests have written through Path, while tree and source are
    // still alive, as members are destroyed after this body.
    ~Workshop() { std::filesystem::remove_all(folder_); }

    std::string Path(const std::string& name) const { return (folder_ / name).string(); }

  private:
    static inline int count_ = 0;
    // Has to stay above source: members are initialised in the order of their declaration, and
    // source is built with a path from this folder.
    std::filesystem::path folder_;

  public:
    OpenTree tree;
    OpenSource source;

    // ------------------------------------------------------------------------------------------------- the tree

    uint16_t Item(const std::string& name, CharsetCode charset = 0, uint16_t min = 0, uint16_t max = 0) {
        // The new type's number is returned for callers that go on to change its attributes, as
        // the test of replaced characters does.
        const uint16_t type = tree.Add("", name, kClassItem);
        StructTextAttributes text{};
        text.wMinBytes = min;
        text.wMaxBytes = max;
        text.byCharSet = charset;
        EXPECT_TRUE(SetTextAttributes(tree, type, &text));
        return type;
    }

    // A component of a group. It occurs exactly once unless told otherwise; the tests write
    // {"Record", 0, 0} for a file with any number of records, as a maximum of 0 sets no limit
    // there.
    struct Part {
        std::string name;
        int32_t min = 1, max = 1;
        std::string rule = "";
    };
    // Parts are added in the order given, which is their order in the data of a sequence. The list
    // may be empty, as for a group that Partition fills afterwards.
    uint16_t Group(const std::string& name, const std::vector<Part>& parts, uint16_t format = kFormatImplicit,
                   uint8_t subClass = kSequence) {
        const uint16_t type = tree.Add("", name, kClassGroup);
        StructTypeInfo info{};
        // The current info is read first and written back, so that only the format and the
        // subclass change.
        EXPECT_TRUE(GetTypeInfo(tree, type, &info));
        info.wGroupFormat = format;
        info.byGroupSubClass = subClass;
        EXPECT_TRUE(SetTypeInfo(tree, type, &info));
        for (const Part& part : parts) {
            EXPECT_TRUE(tree.AddPart(name, ToUtf16(part.name), ToUtf16(part.rule), part.min, part.max)) << part.name;
        }
        return type;
    }
    /// Turns the group into a choice of partitions, each with its name as initiator.
    void Partition(const std::string& group,
                   const std::vector<std::pair<std::string, std::vector<std::string>>>& parts) {
        // The group must be in the tree already, since its number is looked up here.
        const uint16_t type = tree.At(group);
        StructTypeInfo info{};
        EXPECT_TRUE(GetTypeInfo(tree, type, &info));
        info.bPartitioned = 1;
        EXPECT_TRUE(SetTypeInfo(tree, type, &info));
        for (const auto& [name, components] : parts) {
            tree.Add(group, name, kClassGroup);
            // For the group Record and the name Head, the path is "Record:Head" and the initiator
            // "Head:", so the data "Head:x" is that partition with x as its component.
            const std::string path = group + ":" + name;
            for (const std::string& component : components) EXPECT_TRUE(tree.AddPart(path, ToUtf16(component)));
            Control(path, kControlInitiator, name + ":");
        }
    }
    /// place: 0 before, 1 between, 2 after the components.
    void Delimit(const std::string& group, std::string text, uint8_t place = 1, bool isExplicit = true) {
        // The attributes hold pointers to characters that may be written to, so text is taken by
        // value and this copy lives until the call is over.
        StructDelimitedAttributes delimited{};
        delimited.ccDelimiter.byInput = text.data();
        delimited.ccDelimiter.nInputLen = static_cast<int32_t>(text.size());
        delimited.ccDelimiter.bFind = 1;
        delimited.byDelimiterLoc = place;
        delimited.bPlaceHolder = isExplicit;
        std::string none;
        delimited.lpszComment = none.data();
        EXPECT_TRUE(SetDelimitedAttributes(tree, tree.At(group), &delimited)) << group;
    }
    // Without an item, the text itself is what is looked for in the input. With an item, the
    // values of that type are looked for instead, and the text is only what is written to the
    // output.
    void Control(const std::string& type, ControlKind kind, std::string text, const std::string& item = "") {
        StructControlChar control{};
        control.byInput = text.data();
        control.nInputLen = static_cast<int32_t>(text.size());
        control.bFind = 1;
        if (!item.empty()) {
            control.byOutput = text.data();
            // The length is taken over before the input side is cleared two lines below; the other
            // way round it would be 0.
            control.nOutputLen = control.nInputLen;
            control.byInput = nullptr;
            control.nInputLen = 0;
            control.hType = tree.At(item);
            control.bTypeName = 1;
        }
        EXPECT_TRUE(SetControl(tree, tree.At(type), kind, &control)) << type;
    }
    void Allow(const std::string& item, const std::vector<std::string>& values) {
        for (const std::string& value : values) {
            auto member = std::make_unique<StructMember>();
            *member = {};
            // At most one byte less than the array is copied, which leaves a zero at the end of
            // the cleared member. The length is that of the copy: "ab" gives 2, and a longer value
            // is cut without notice.
            member->memberLen = static_cast<int16_t>(value.copy(member->member, sizeof member->member - 1));
            EXPECT_TRUE(AddMember(tree, tree.At(item), member.get())) << value;
        }
    }

    // ------------------------------------------------------------------------------------------------- the maps

    uint16_t Map(const std::string& name, const std::vector<CardOf>& inputs, const std::vector<CardOf>& outputs,
                 const std::vector<RuleOf>& rules) {
        // Cards come before rules, because a rule names objects of the cards, as {"Out", "=In"}
        // does.
        const uint16_t map = source.AddMap(name);
        for (const CardOf& card : inputs) AddCard(map, card, CreateInputCard);
        for (const CardOf& card : outputs) AddCard(map, card, CreateOutputCard);
        for (const RuleOf& rule : rules) EXPECT_NE(source.AddRule(map, rule.object, rule.text), 0);
        return map;
    }

    // What a compilation leaves behind: its status, the text that CompileMap put into its object
    // buffer, and the bytes of the map, which are empty if no file was written.
    struct Result {
        uint16_t status = 0;
        std::string object;
        std::vector<uint8_t> file;
    };
    // A map that does not compile is no failure here, so tests of errors can look at the status.
    // It may be called again after further changes, since tree and source are saved anew each
    // time.
    Result TryCompile(const std::string& map, uint32_t platform = kLinux, int32_t diagnostics = 0) {
        EXPECT_TRUE(SaveTypeDB(tree, Path("trade.qtt").c_str(), 0, 0));
        EXPECT_TRUE(SaveMapFile(source, "", kSourceInPlace));
        // Its length must agree with the 1000 that CompileMap is told.
        char16_t object[1000] = {};
        Result result;
        result.status = CompileMap(ToUtf16(Path("trade.qms")).c_str(), ToUtf16(map).c_str(), u"out.qmc", nullptr,
                                   object, platform, 1000, diagnostics);
        result.object = ToUtf8(object);
        result.file = ReadBinaryFile(Path("out.qmc")).value_or(std::vector<uint8_t>());
        // Otherwise a later compilation that writes nothing would seem to have produced this file.
        RemoveFile(Path("out.qmc"));
        return result;
    }
    /// For the Linux platform; what does not compile or load fails the test.
    CompiledMap Compile(const std::string& map) {
        Result result = TryCompile(map);
        EXPECT_EQ(result.status, kCompiled) << result.object;
        return CompiledMap(std::move(result.file));
    }

  private:
    // Input and output cards differ only in the function that creates them, so it is passed in;
    // both must have the same signature.
    void AddCard(uint16_t map, const CardOf& card, decltype(CreateInputCard)* create) {
        TestCard record{.name = card.name, .type = card.type + " Trade", .file = card.name + ".txt"};
        record.Record();
        if (card.edit) card.edit(record.record);
        EXPECT_NE(create(source, map, &record.record), 0) << card.name;
    }
};

/// The instructions of one program by name: "Optional, Rule Order, RepeatWhilePresent -3". Jumps are distances.
inline std::string ProgramText(const CompiledMap& map, uint32_t start) {
    std::string text;
    for (size_t at = start;;) {
        const auto item = ReadItemInstruction(map.ItemPrograms(), at);
        // An instruction that cannot be read has no length to go on by, so the text ends here with
        // a mark that makes a comparison fail.
        if (!item) return text + " damaged";
        if (item->code == ItemCode::End) return text;
        // The position moves on before the operands are printed; they come from the item already
        // read, not from the position.
        at += item->Length();
        text += (text.empty() ? "" : ", ") + std::string(item->Info().name);
        const auto operand = [&](ItemOperand kind, uint32_t value) {
            if (kind == ItemOperand::Type) text += " " + std::string(map.TypeName(static_cast<TypeId>(value)));
            if (kind == ItemOperand::Literal) text += " " + ToUtf8(ToUtf16(LiteralOf(map, value)));
            if (kind == ItemOperand::Count || kind == ItemOperand::Ahead) text += " " + std::to_string(value);
            // A jump back is stored as a positive distance, and the sign is added for the reader:
            // 3 is shown as "-3".
            if (kind == ItemOperand::Back) text += " -" + std::to_string(value);
        };
        operand(item->Info().first, item->first);
        operand(item->Info().second, item->second);
    }
}

inline std::string RuleText(const CompiledMap& map, uint32_t rule) {
    std::string text = DumpRule(map.Entry(Pool::Rules, rule), RuleForm::Compiled);
    // Drops the line end behind the last line, which would otherwise become a trailing ", ".
    if (!text.empty()) text.pop_back();
    // Each line end is replaced together with the indent of the line after it: "a\n  b" has the
    // line end at 1 and b at 4, so three characters give way and "a, b" remains.
    for (size_t at; (at = text.find('\n')) != text.npos;)
        text.replace(at, text.find_first_not_of(' ', at + 1) - at, ", ");
    return text;
}
/// Of the first object that the card's program fills by a rule.
inline std::string FirstRuleText(const CompiledMap& map, size_t card) {
    // Walks the card's program from its start. The second operand of a Rule instruction is the
    // rule's number in the pool. A program without a rule gives an empty text, and an instruction
    // that cannot be read throws from value().
    for (size_t at = map.Cards()[card].program;;) {
        const ItemInstruction item = ReadItemInstruction(map.ItemPrograms(), at).value();
        if (item.code == ItemCode::Rule) return RuleText(map, item.second);
        if (item.code == ItemCode::End) return {};
        at += item.Length();
    }
}

}  // namespace weft::test
