// One map as designers ask about it: its cards with their types, and what names in its rules denote.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "design/compiler/model/cards.h"
#include "design/compiler/model/map_rules.h"
#include "design/compiler/model/map_sources.h"
#include "design/compiler/model/object_references.h"

namespace weft::mapcheck {

class MapModel {
  public:
    MapModel(const std::u16string& sourcePath, const std::u16string& map);
    MapModel(const MapModel&) = delete;

    /// The source was opened and has the map; all its cards were read. One whose type tree or type is missing has the
    /// type 0, and no name denotes anything in it.
    bool IsWhole() const { return isWhole_; }
    const compiler::MapSourceAt& Source() const { return at_; }
    uint16_t Number() const { return number_; }
    compiler::Compilation& Types() { return c_; }

    struct Object {
        CardId card{};
        TypeId type{};  ///< in the compilation
        std::vector<ObjectStep> steps;

        bool operator==(const Object&) const = default;
    };
    /// Null when a name denotes nothing.
    std::optional<Object> Find(const compiler::RuleObject& rule, const std::vector<compiler::PathPart>& path);
    /// The object that a rule fills.
    std::optional<compiler::RuleTarget> FindTarget(const std::u16string& object);
    /// Whether the map has just this rule.
    bool HasRule(const std::u16string& object, const std::u16string& text) const;
    /// In the compilation, the type that another map of the source gives; null when there is no such map or type.
    std::optional<TypeId> OutputOf(const std::u16string& map);
    /// The card that a path begins with, whether or not the rest denotes anything; null when there is none.
    std::optional<CardId> CardOf(const std::vector<compiler::PathPart>& path) const;

    struct TreeFile {
        std::u16string name;  ///< as the map source has it
        std::u16string path;  ///< where it is
    };
    const TreeFile& TreeOf(CardId card) const { return trees_[card]; }

  private:
    bool AddCard(uint16_t map, uint16_t number, compiler::Owned<SourceCardEx>& card, bool isInput);

    compiler::OpenSource source_;
    compiler::MapSourceAt at_;
    uint16_t number_ = 0;
    bool isWhole_ = false;
    compiler::Compilation c_;
    ById<CardId, TreeFile> trees_;
};

}  // namespace weft::mapcheck
