// Type trees for tests, put together in a few words, and cards read by them.
//
//     Tree tree;
//     const uint16_t id = tree.Item("Id", {.min = 1, .max = 4});
//     const uint16_t order = tree.Delimited("Order", ",", {{id}, {tree.Item("Note"), 0}}, {.terminator = "\n"});
//     const uint16_t file = tree.Plain("File", {{order, 0, 0}});
//     EXPECT_EQ(tree.Read(file, "A1,x\n").objects, "3 Id 0+2, 3 Note 3+1, 2 Order 0+4, 1 File 0+5");
//
// Every type is recorded. An object is shown as level, type, start+length; invalid ones with "!" and the fault,
// warnings with "?", values of their own with "=".

#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/input/card_reader.h"
#include "engine/run/run.h"
#include "formats/calls/exec_options.h"
#include "tests/support/map_builder.h"
#include "tests/support/memory_environment.h"

namespace weft::engine::test {

struct Part {
    TypeId type{};
    int32_t minimum = 1;
    int32_t maximum = 1;
    std::vector<ComponentFlag> flags = {};
    uint16_t rule = 0;
};

/// Literals are written as they stand in the data. A variable one is the number of its item.
struct Syntax {
    std::string_view initiator, terminator, release, empty;
    TypeId initiatorItem{}, terminatorItem{}, releaseItem{};
    bool findsHere = false;
    bool ignoresCase = false;
};

struct ItemIs {
    uint16_t min = 0, max = 0;
    uint16_t minChars = 0, maxChars = 0;
    uint8_t charset = 0;
    bool binary = false;
    std::string_view pad = {};
    uint16_t padded = 0;
    bool padLeft = false, padInFixedGroups = false;
    std::vector<std::string_view> values = {};
    std::vector<std::pair<std::string_view, std::string_view>> ranges = {};
    bool excludes = false, ignoresCase = false;
};

struct GroupIs {
    DelimiterPlace place = DelimiterPlace::Infix;
    bool isExplicit = false;
    TypeId delimiterItem{};
    bool delimiterHere = false;
    GroupFlag flag = GroupFlag::Recursive;  ///< says nothing to the reader
    TypeId comment{};
};

struct Reading {
    RunCode code = kMapCompleted;
    std::string objects;
    uint32_t consumed = 0;
};

class Tree {
  public:
    Tree() : map_(weft::test::SmallMap()) {}

    TypeId Item(std::string_view name, const ItemIs& is = {}, const Syntax& syntax = {}) {
        return AddItem(name, ItemFormat::Text, is, syntax);
    }
    TypeId SyntaxItem(std::string_view name, const ItemIs& is = {}) {
        return AddItem(name, ItemFormat::Syntax, is, {});
    }
    /// Whole numbers, or with a "." and `fraction` digits at most.
    TypeId Number(std::string_view name, const ItemIs& is = {}, uint8_t fraction = 0, const Syntax& syntax = {});
    /// CCYYMMDD.
    TypeId Date(std::string_view name, const ItemIs& is = {});

    TypeId Plain(std::string_view name, std::vector<Part> parts, const Syntax& syntax = {}, const GroupIs& is = {}) {
        return AddGroup(name, {}, parts, syntax, is);
    }
    TypeId Fixed(std::string_view name, std::vector<Part> parts, const Syntax& syntax = {}, const GroupIs& is = {}) {
        return AddGroup(name, TypeClass::FixedGroup, parts, syntax, is);
    }
    TypeId Delimited(std::string_view name, std::string_view delimiter, std::vector<Part> parts,
                     const Syntax& syntax = {}, const GroupIs& is = {});
    /// A partitioned type and its partitions, told apart by TypeState::PartByRestrictions, PartByInitiators or, with
    /// PartitionByContent, by whatever fits.
    static constexpr TypeState kByContent = TypeState::Compiled;
    TypeId Partitioned(std::string_view name, TypeState by, const std::vector<TypeId>& parts);

    /// The component rule `type != "text"`.
    uint16_t RuleDiffers(TypeId type, std::string_view text);

    /// For a group that contains itself: a component of `group` gets this type afterwards.
    void SetComponent(TypeId group, size_t index, TypeId type) {
        map_.components[map_.types[group].group.firstComponent + index].type = type;
    }

    Reading Read(TypeId root, std::string_view data, RunSettings settings = {}) const;
    /// For tests of a part of the reader: hands over one that has read nothing yet, and the card's type.
    void Visit(TypeId root, std::string_view data,
               const std::function<void(CardReader& reader, const InputType& type)>& look) const;
    /// The trace that reading leaves.
    std::string Trace(TypeId root, std::string_view data) const;

    weft::test::MapBuilder& Map() { return map_; }
    ExitHook hook = nullptr;
    MessageCallback callback = nullptr;
    uint32_t burst = 0;  ///< records that are read at once; 0 all

  private:
    template <class Look>
    void Run(TypeId root, std::string_view data, RunSettings settings, Look&& look) const;

    TypeId AddType(std::string_view name, TypeRecord type, const Syntax& syntax);
    TypeId AddItem(std::string_view name, ItemFormat format, const ItemIs& is, const Syntax& syntax,
                   const std::vector<uint8_t>& presentation = {}, uint8_t fraction = 0);
    TypeId AddGroup(std::string_view name, std::optional<TypeClass> format, const std::vector<Part>& parts,
                    const Syntax& syntax, const GroupIs& is);
    uint16_t Literal(std::string_view text);

    weft::test::MapBuilder map_;
    mutable std::string trace_;
};

}  // namespace weft::engine::test
