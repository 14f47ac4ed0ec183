// What designers offer for an adapter's cards, and what its plug-in says of itself: two tables that have to agree.

#include <gtest/gtest.h>

#include "formats/adapters.h"
#include "host/libraries.h"
#include "host/paths.h"
#include "platform/adapters.h"

namespace weft {
namespace {

TEST(Plugins, OfferWhatTheTableOfAdaptersSays) {
    size_t compared = 0;
    for (const uint16_t id : GetAdptValues()) {
        const std::string name(GetAdptString(id, AdapterText::Library));
        // Files and databases have settings of their own; adapters of adapters.ini are offered every choice.
        if (id < CARD_ADAPTER_FIRST_BY_NUMBER || name.empty() || IsAbsolutePath(name)) continue;
        const Library library(name);
        const auto* config = static_cast<const QPI_ADAPTER_CONFIG*>(library.Find(PluginRecordName(name) + "_config"));
        ASSERT_TRUE(config) << name;
        const std::pair<AdapterChoice, int> choices[] = {
            {AdapterChoice::SourceScope, config->SourceScopes},
            {AdapterChoice::SourceOnSuccess, config->SourceOnSuccess},
            {AdapterChoice::SourceOnFailure, config->SourceOnFailure},
            {AdapterChoice::TargetScope, config->TargetScopes},
            {AdapterChoice::TargetOnSuccess, config->TargetOnSuccess},
            {AdapterChoice::TargetOnFailure, config->TargetOnFailure},
        };
        for (const auto& [choice, bits] : choices)
            EXPECT_EQ(AdptGetFlags(id, choice), bits) << name << static_cast<int>(choice);
        EXPECT_EQ(AdptTestCondition(id, AdapterAbility::SourceWarnings), config->SourceWarnings != 0) << name;
        EXPECT_EQ(AdptTestCondition(id, AdapterAbility::TargetWarnings), config->TargetWarnings != 0) << name;
        ++compared;
    }
    EXPECT_GE(compared, 5u);
}

}  // namespace
}  // namespace weft
