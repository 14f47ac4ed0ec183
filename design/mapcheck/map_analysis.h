// Checks a map and every map that its rules call, card by card and rule by rule, on the compiler's own model of them.

#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>

#include "design/compiler/model/compilation.h"
#include "design/compiler/model/map_rules.h"
#include "design/mapcheck/appliance.h"
#include "design/mapcheck/call_checks.h"
#include "design/mapcheck/card_files.h"
#include "design/mapcheck/findings.h"
#include "design/mapcheck/map_table.h"
#include "design/mapcheck/operand_types.h"
#include "design/mapcheck/rule_types.h"

namespace weft::mapcheck {

/// Somebody stopped the analysis.
struct Cancelled {};

/// Called between its steps with the map that it is at; throws Cancelled to stop.
using ProgressHook = std::function<void(const std::u16string& map)>;

class MapAnalysis {
  public:
    MapAnalysis(MapTable& maps, Findings& findings, const ProgressHook& progress, uint32_t platform,
                const compiler::PoolExponents& exponents);

    void Run(const std::u16string& map);
    /// What the appliance gets of the map; null for a map that is compiled here.
    std::optional<ApplianceExport> ToExport() const;

  private:
    /// An object of the map's own output that a rule reads, which must stand before the rule's.
    struct OwnReference {
        const compiler::ObjectNode* reader;
        const compiler::ObjectNode* card;
        std::vector<ObjectStep> steps;
        Finding finding;  ///< in case that it stands behind
    };
    /// An object with a rule, inside one of which there may be several.
    struct PartOfSeries {
        const compiler::ObjectNode* series;
        Finding finding;  ///< in case that it stays so
    };
    /// A rule whose object was not found: the name, and the type where it was looked for.
    struct LostRule {
        std::optional<TypeId> within;
        std::string name;
    };
    struct KnownMap {
        MapPlace place;
        bool isOpened = false;  ///< its cards were read
    };

    /// The map that the caller's rules mean, with its cards; null when there is none.
    std::optional<uint16_t> FindMap(uint16_t caller, const std::u16string& name);
    void OpenCards(uint16_t map);
    void OpenCard(uint16_t map, uint16_t number, const SourceCardEx& card, bool isInput);
    void CheckForAppliance(uint16_t map, const compiler::CompiledCard& card, const SourceCardEx& source);
    std::u16string WhyNoTree(const SourceCardEx& card) const;
    std::u16string WhyNoType(CardId card, const SourceCardEx& source) const;

    void CheckMap(uint16_t map);
    using Reporter = std::function<void(Finding)>;
    void CheckRule(uint16_t map, const std::u16string& object, const std::u16string& text);
    /// When a function stands where a map of its name was meant; else empty.
    std::u16string WhyNotThatMap(uint16_t map, const RuleText& rule) const;
    /// Warns of what means something else than it seems to: a function that is written like a map, and tags.
    void CheckMeanings(uint16_t map, const std::u16string& object, const std::u16string& text, const RuleText& rule,
                       const Reporter& report);
    std::u16string WhyNotValid(uint16_t map, const std::u16string& text, const RuleText& rule) const;
    void CheckValue(const compiler::RuleObject& target, bool hasObject, const std::u16string& object,
                    const std::u16string& text, const RuleText& rule, const Reporter& report);
    /// Whether a rule of the map has a value when nothing is in these of its input cards, from 0.
    bool GivesWithout(uint16_t map, const std::vector<size_t>& missing) const;
    /// The object of the rule in its card's tree; null when it is not there, which is reported.
    std::optional<compiler::RuleTarget> PlaceRule(uint16_t map, const std::u16string& object,
                                                  const std::u16string& text);
    /// Warns when the rule has several values, but its object is there once.
    void CheckNumberOfValues(const CheckedRule& rule);
    /// False for a rule that names a card which is not sound.
    bool CheckReferences(const CheckedRule& rule);
    void CheckInside(const CheckedRule& rule, const std::vector<compiler::PathPart>& path);
    void CheckOwnReference(const CheckedRule& rule, const std::vector<compiler::PathPart>& path,
                           const std::vector<ObjectStep>& steps);
    void CheckMissingRules(uint16_t map);

    void CheckAudits();

    void Report(uint16_t map, Finding finding);
    bool IsSound(std::optional<CardId> card) const { return !card || c_.cards[*card].record.type != kNoType; }
    const std::u16string& NameOf(uint16_t map) const { return c_.maps[map].name; }

    MapTable& table_;
    Findings& findings_;
    const ProgressHook& progress_;
    compiler::Compilation c_;
    std::vector<KnownMap> known_;  ///< as the compilation numbers them
    std::vector<RuleCall> calls_;
    std::vector<OwnReference> ownReferences_;
    std::vector<PartOfSeries> partsOfSeries_;
    std::vector<LostRule> lostRules_;
    std::vector<FileOfRule> filesOfRules_;
    std::set<CardId> singles_;                               ///< input cards of which runs read one object at a time
    std::set<std::pair<uint16_t, std::u16string>> clashes_;  ///< names that a caller means another map by
    std::map<std::pair<uint16_t, std::u16string>, std::u16string> unknownMaps_;  ///< why, by caller and name
    uint16_t runtime_ = kNoAppliance;
    std::vector<UsedType> usedTypes_;  ///< of an appliance's cards
    uint32_t order_ = 0;               ///< of the findings at the place where the analysis is
};

}  // namespace weft::mapcheck
