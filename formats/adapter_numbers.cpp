// What adapters.h tells, by the numbers that designers and Java programs know.

#include <algorithm>
#include <iterator>
#include <optional>

#include "formats/adapters.h"

namespace weft {
namespace {

template <class Meaning>
struct Numbered {
    int number;
    Meaning meaning;
};

constexpr Numbered<AdapterText> kTexts[] = {
    {0, AdapterText::LongName}, {2, AdapterText::ShortName}, {5, AdapterText::Library}, {6, AdapterText::JavaAlias}};
constexpr Numbered<AdapterChoice> kChoices[] = {
    {1, AdapterChoice::SourceOnSuccess}, {2, AdapterChoice::SourceScope},     {3, AdapterChoice::TargetScope},
    {4, AdapterChoice::TargetOnSuccess}, {5, AdapterChoice::SourceOnFailure}, {6, AdapterChoice::TargetOnFailure}};
constexpr Numbered<AdapterAbility> kAbilities[] = {
    {1, AdapterAbility::SourceWarnings},      {2, AdapterAbility::Retry},      {5, AdapterAbility::SharesTarget},
    {6, AdapterAbility::UsesResourceManager}, {7, AdapterAbility::SendsAtEnd}, {10, AdapterAbility::TargetWarnings},
    {11, AdapterAbility::SharesSource}};

template <class Meaning, size_t count>
std::optional<Meaning> Find(const Numbered<Meaning> (&table)[count], int number) {
    const auto* found = std::ranges::find(table, number, &Numbered<Meaning>::number);
    return found == std::end(table) ? std::nullopt : std::optional(found->meaning);
}

}  // namespace

std::string_view GetAdptStringByNumber(uint16_t adapter, int number) {
    const std::optional<AdapterText> text = Find(kTexts, number);
    return text ? GetAdptString(adapter, *text) : std::string_view();
}

uint16_t AdptGetFlagsByNumber(uint16_t adapter, int number) {
    constexpr int kConnectionGroup = 0;
    if (number == kConnectionGroup) return AdapterConnectionGroup(adapter);
    const std::optional<AdapterChoice> choice = Find(kChoices, number);
    return choice ? AdptGetFlags(adapter, *choice) : 0;
}

bool AdptTestConditionByNumber(uint16_t adapter, int number) {
    constexpr int kNeedsCommand = 3, kHasFetchUnit = 4;
    if (number == kNeedsCommand || number == kHasFetchUnit) return NeedsCommand(adapter);
    const std::optional<AdapterAbility> ability = Find(kAbilities, number);
    return ability && AdptTestCondition(adapter, *ability);
}

}  // namespace weft
