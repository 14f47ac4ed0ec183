// Finds the place of each element, attribute and text of a document among a card's types, and keeps what is open.
//
// An element goes into the innermost open layer that can still take it: in a sequence not before what was there last
// and not past what is required, in a choice only as what was chosen, nowhere more often than allowed. Layers that
// cannot are closed, and new ones opened on the way.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "xml/objects/type_model.h"

namespace weft::xml {

/// An open object.
struct OpenNode {
    const TypeNode* node = nullptr;
    uint16_t part = 0;     ///< of the node around it
    bool isOfTag = false;  ///< a tag of the document opened it, and its end tag closes it
    bool isRestart = false;
    bool hasElements = false;
    bool hasAttributes = false;  ///< the layer around them was met
    uint8_t fault = 0;           ///< a SERVICE_FAULT_...
    std::string note;            ///< see TagNote
    uint32_t begin = 0;

    static constexpr uint16_t kNone = UINT16_MAX;
    uint16_t current = kNone;      ///< the part that was met last
    uint32_t count = 0;            ///< and how often
    std::vector<uint32_t> counts;  ///< of all parts, when they have no order
};

/// From the card's root to the innermost one. Entries keep their memory.
class OpenNodes {
  public:
    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    OpenNode& operator[](size_t i) { return nodes_[i]; }
    const OpenNode& operator[](size_t i) const { return nodes_[i]; }
    OpenNode& Top() { return nodes_[size_ - 1]; }
    const OpenNode& Top() const { return nodes_[size_ - 1]; }

    OpenNode& Push(const TypeNode& node, uint32_t begin);
    void Pop() { --size_; }
    void Clear() { size_ = 0; }

  private:
    std::vector<OpenNode> nodes_;
    size_t size_ = 0;
};

/// A way from an open node down to the one that was looked for.
struct Match {
    size_t from = 0;              ///< index of the open node; those behind it have to be closed
    std::vector<uint16_t> parts;  ///< one after the other, from there

    explicit operator bool() const { return !parts.empty(); }
};

class Matcher {
  public:
    struct Wanted {
        NameId name;
        std::u16string_view nameSpace;
        bool isExact = true;  ///< one that is in no namespace matches no type that is in one
    };
    /// `comparesNameSpaces`: what is in one only matches types of that one; what is in none rather matches types that
    /// are in none, too. `needsRequired`: nothing is found behind a required part that is missing.
    struct Rules {
        bool comparesNameSpaces = true;
        bool needsRequired = true;
    };

    explicit Matcher(const Rules& rules) : rules_(rules) {}

    OpenNodes& Open() { return open_; }
    const OpenNodes& Open() const { return open_; }

    /// The view is valid until the next call.
    const Match& Find(const Wanted& wanted);
    /// What is known of the part that was found, and the node that holds it.
    const TypePart& PartOf(const Match& match) const { return Holds(match).parts[match.parts.back()]; }
    const TypeNode& Holds(const Match& match) const;
    /// The text type right before the one that was found, among the same parts; null without.
    const TypeNode* TextBefore(const Match& match) const;

    /// Whether a node that is not open can hold it.
    bool MayHold(const TypeNode& node, const Wanted& wanted);

    /// Whether a layer that the node requires was not reached. Its elements and items the engine counts.
    static bool MissesLayer(const OpenNode& node);

    /// Counts the part of the innermost open node and opens its type.
    OpenNode& Enter(uint16_t part, uint32_t begin);

  private:
    bool FindNext(const Wanted& wanted);
    bool FindOpen(const Wanted& wanted);
    bool Search(const TypeNode& node, const OpenNode* state, const Wanted& wanted);
    bool CanTake(const TypeNode& node, const OpenNode* state, uint16_t part, bool isOrdered) const;
    bool IsIt(const TypeNode& node, const Wanted& wanted) const;

    const Rules rules_;
    OpenNodes open_;
    Match match_;
    std::vector<const TypeNode*> searched_;
};

}  // namespace weft::xml
