// The tree of one rule. Nodes are numbers, 0 is none; a node has text or children.

#pragma once

#include <cstdint>
#include <deque>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "formats/opcodes.h"
#include "formats/rule_code.h"

namespace weft::ruleparse {

enum class PathForm : uint8_t {
    Records,  ///< a TYPE record with one record a step
    Text,     ///< one TYPE_NAME with the whole path
};

class ParseTree {
  public:
    using Node = uint32_t;

    ParseTree() : items_(1) {}

    Node Leaf(Opcode opcode, std::u16string_view text = {});
    /// The children must not yet belong to a node; 0 among them is left out.
    Node Branch(Opcode opcode, std::initializer_list<Node> children);

    Opcode OpcodeOf(Node node) const { return items_[node].opcode; }
    std::u16string& TextOf(Node node) { return items_[node].text; }
    /// MAP_PARAMETER nodes below a list of parameters.
    size_t CountParameters(Node list) const;

    /// The rule code, under its START_OF_RULE record; null when it is larger than rule code can be.
    std::optional<std::vector<uint8_t>> Write(Node root, PathForm form) const;

  private:
    struct Item {
        Opcode opcode{};
        Node firstChild = 0, next = 0;
        std::u16string text;
    };
    struct Step {
        Opcode opcode;
        std::u16string text;
    };

    std::vector<Step> StepsOf(Node path) const;
    void WritePath(RuleWriter& writer, Node path, PathForm form) const;

    std::deque<Item> items_;  ///< so that texts stay where they are
};

}  // namespace weft::ruleparse
