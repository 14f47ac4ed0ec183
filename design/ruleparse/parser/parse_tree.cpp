/*
 * Holds the nodes of a rule in one growing list and writes them out as rule code. Leaf() and
 * Branch() build from the bottom up, since a branch takes children that exist already. Write()
 * then walks from the root, parents before children, with a stack of its own. Where it meets a
 * node of a path it leaves the whole subtree to WritePath(), which flattens it with StepsOf() and
 * writes it in one of two forms.
 */
#include "design/ruleparse/parser/parse_tree.h"

#include <algorithm>

// A rule of some thousand operators makes a tree of as many levels, so no function here calls itself.

namespace weft::ruleparse {
namespace {

// The topmost node of this kind stands for its whole subtree: Write() never puts the children on
// its stack, so they are not written twice.
bool IsPath(Opcode opcode) {
    using enum Opcode;
    constexpr Opcode kPath[] = {TypeName, TypePath, StructureComponent, AbrevStructureComponent, Partition,
                                InOp,     Comment};
    return std::ranges::find(kPath, opcode) != std::end(kPath);
}

bool HasText(Opcode opcode) {
    using enum Opcode;
    constexpr Opcode kWithText[] = {StringLiteral, LiteralSeries, FloatConstant, MapName, ExternalFunc};
    return std::ranges::find(kWithText, opcode) != std::end(kWithText);
}

std::u16string_view SeparatorText(Opcode opcode) {
    switch (opcode) {
        case Opcode::StructureComponent:
            return u":";
        case Opcode::AbrevStructureComponent:
            return u":.:";
        case Opcode::Partition:
            return u"<>";
        case Opcode::InOp:
            return u"\x01";
        case Opcode::Comment:
            return u"@";
        default:
            return {};
    }
}

}  // namespace

ParseTree::Node ParseTree::Leaf(Opcode opcode, std::u16string_view text) {
    items_.push_back({opcode, 0, 0, std::u16string(text)});
    return Node(items_.size() - 1);
}

ParseTree::Node ParseTree::Branch(Opcode opcode, std::initializer_list<Node> children) {
    const Node branch = Leaf(opcode);
    // The pointer goes into items_, so the branch has to be appended before it is taken. For the
    // children a, 0, b it sets firstChild to a and then the next of a to b; a node has one such
    // link and thus fits into one parent only.
    Node* link = &items_[branch].firstChild;
    for (Node child : children) {
        if (child == 0) continue;
        *link = child;
        link = &items_[child].next;
    }
    return branch;
}

size_t ParseTree::CountParameters(Node list) const {
    size_t count = 0;
    // Lists grow to the left: {{{a}, b}, c}.
    for (; OpcodeOf(list) == Opcode::MapParameterList; list = items_[list].firstChild) ++count;
    // Each list node adds one parameter at its right, and the innermost left one is counted here:
    // two nested lists above a MAP_PARAMETER give 3. Anything else at the left end gives 0.
    return OpcodeOf(list) == Opcode::MapParameter ? count + 1 : 0;
}

std::optional<std::vector<uint8_t>> ParseTree::Write(Node root, PathForm form) const {
    RuleWriter writer;
    const size_t start = writer.Begin(Opcode::StartOfRule);
    std::vector<Node> waiting;
    if (root != 0) waiting.push_back(root);
    while (!waiting.empty() && writer.Ok()) {
        const Node node = waiting.back();
        const Item& item = items_[node];
        waiting.pop_back();
        if (IsPath(item.opcode)) {
            WritePath(writer, node, form);
            continue;
        }
        // The node of a map call only joins the name and the parameters.
        if (HasText(item.opcode)) {
            writer.AddText(item.opcode, item.text);
        } else if (item.opcode != Opcode::MapNode) {
            writer.Add(item.opcode);
        }
        const size_t before = waiting.size();
        for (Node child = item.firstChild; child != 0; child = items_[child].next) waiting.push_back(child);
        // The stack hands out the last entry first, so the new children are turned round to be
        // written from left to right.
        std::reverse(waiting.begin() + static_cast<ptrdiff_t>(before), waiting.end());
    }
    writer.End(start);
    return writer.Take();
}

/// Names and separators as they were written; names without a separator between them are one step.
std::vector<ParseTree::Step> ParseTree::StepsOf(Node path) const {
    struct Part {
        Node node;
        bool isSeparator;
    };
    std::vector<Step> steps;
    std::vector<Part> waiting{{path, false}};
    bool joinsName = false;
    while (!waiting.empty()) {
        const Part part = waiting.back();
        const Item& item = items_[part.node];
        waiting.pop_back();
        if (part.isSeparator) {
            joinsName = item.opcode == Opcode::TypePath;
            // A separator is a step of its own, except TypePath, which makes the next name part of
            // the last step: A, B and C joined by it become the one step "A B C".
            if (!joinsName) steps.push_back({item.opcode, {}});
        } else if (item.firstChild != 0) {
            // Pushed right, separator, left, to be taken off in reading order. This counts on two
            // children in a path node.
            waiting.push_back({items_[item.firstChild].next, false});
            waiting.push_back({part.node, true});
            waiting.push_back({item.firstChild, false});
        } else if (joinsName) {
            steps.back().text += u' ' + item.text;
            joinsName = false;
        } else {
            steps.push_back({item.opcode, item.text});
        }
    }
    return steps;
}

void ParseTree::WritePath(RuleWriter& writer, Node path, PathForm form) const {
    std::vector<Step> steps = StepsOf(path);
    if (form == PathForm::Records) {
        const size_t start = writer.Begin(Opcode::Type);
        // The steps go out from last to first: A:B is written as B, StructureComponent, A.
        for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
            if (step->opcode == Opcode::TypeName) {
                writer.AddText(step->opcode, step->text);
            } else {
                writer.Add(step->opcode);
            }
        }
        writer.End(start);
        return;
    }
    if (steps.back().opcode == Opcode::ComponentOp) {
        writer.Add(Opcode::ComponentOp);
        // Drops the ComponentOp, which now has its own record in front, together with the
        // separator before it, which would otherwise end the path text.
        steps.resize(steps.size() - 2);
    }
    std::u16string text;
    for (const Step& step : steps) {
        text += SeparatorText(step.opcode);
        text += step.text;
    }
    writer.AddText(Opcode::TypeName, text);
}

}  // namespace weft::ruleparse
