#include "engine/output/builder.h"

#include "engine/output/output_state.h"
#include "formats/adapters.h"

namespace weft::engine {

RunCode BuildOutput(Run& run, Card& card) {
    if (run.map.input->Type(card.record.type).outside && !run.map.hook) {
        run.CallStatus("Exit not implemented");
        return kMapOutputInvalid;
    }
    if (!run.output) {
        run.output = std::make_shared<OutputState>(run);
        SetCalledMapBuilder(run, BuildAside);
    }
    OutputState& state = *run.output;
    state.literals.BeginCard();
    state.ReleaseAsides(0);  // of a card that was not finished
    const bool isTold = AdptTestCondition(card.source.adapter, AdapterAbility::TellsParts);
    CardBuilder builder(run, state, card, isTold ? Recording::All : Recording::Asked);
    Scope scope = OwnScope(run);
    const size_t output = card.index - run.map.file.Maps()[0].firstOutput;
    const bool isBuilt = builder.Build(run.map.output->Card(card.index), scope, output);
    if (isBuilt) card.root = card.objects.Last(card.record.type);
    state.losses.Tell(run, card);
    return builder.HasInvalid() ? kMapOutputInvalid : kMapCompleted;
}

}  // namespace weft::engine
