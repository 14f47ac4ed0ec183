/*
 * Answers the engine's calls for XML cards and keeps what has to last between them. Calls that do
 * work go through Answer, which tests the pointers and turns exceptions into codes; inside it
 * StateOf gets the state of the run, which in turn keeps that of the map alive. Validate leaves a
 * card's reports there for GiveErrorText, and Write finds the card's MarkupWriter there, so that
 * the starts, items and ends of a card meet the same one.
 */
#include "xml/objects/exits.h"

#include <cxxabi.h>

#include <new>

#include "host/texts.h"

namespace weft::xml {

// Follows lpMap, so callers come through Answer, which has tested it. The pointer that they get
// keeps the state alive for the length of their call, even if the run is ended meanwhile.
std::shared_ptr<Exits::RunState> Exits::StateOf(ServiceTable& services) {
    const auto& map = *static_cast<const CompiledMap*>(services.lpMap);
    return states_.Of(
        services, [&] { return std::make_shared<MapState>(map, family_.factsOf); },
        [&](std::shared_ptr<MapState> ofMap) { return std::make_shared<RunState>(std::move(ofMap)); });
}

void Exits::Answer(EXITPARAM* parameters, const std::function<void(ServiceTable&)>& work) {
    if (!parameters) return;
    // For negative codes only: -1 takes byCode[0], while 0 would reach in front of the array.
    const auto fail = [&](Result code) {
        parameters->nReturn = code;
        CopyText(parameters->szErrMsg, sizeof parameters->szErrMsg, family_.texts.byCode[-code - 1]);
    };
    try {
        if (!parameters->lpv || !parameters->lpInternal || !parameters->lpInternal->lpMap)
            return fail(kWrongParameters);
        work(*parameters->lpInternal);
    } catch (const std::bad_alloc&) {
        fail(kNoMemory);
    } catch (const abi::__forced_unwind&) {
        // Cancelling a thread unwinds it with this exception. The handler below would swallow it,
        // upon which the runtime ends the whole process, so this one has to stand first.
        throw;  // the thread ends
    } catch (...) {
        fail(kUnexpected);  // the parser's exceptions have no common base
    }
}

void Exits::Validate(EXITPARAM* parameters) {
    Answer(parameters, [&](ServiceTable& services) {
        const std::shared_ptr<RunState> run = StateOf(services);
        std::unique_ptr<RunLog> log;
        if (services.validation.bLog) log = std::make_unique<RunLog>(family_.log, services, run->log);
        std::string reports = ReadCard(*parameters, run->map->models, family_.reading, family_.texts, log.get());
        if (log) log->Finish(*parameters, reports);
        // Behind Finish, which still needs the text. Empty reports are stored too, so that those
        // of an earlier document do not stay.
        run->reports[parameters->wCardNum] = std::move(reports);
    });
}

void Exits::Validate(EXITPARAM* parameters, const ReadOtherwise& read) {
    Answer(parameters, [&](ServiceTable& services) {
        const std::shared_ptr<RunState> run = StateOf(services);
        Reports reports(family_.texts);
        // A refusal becomes a report like others, so the engine is told and answered on the same
        // path.
        if (!read(run->map->models, family_.reading, reports))
            reports.Add(kWrongParameters, "No data handler is registered for the card.");
        reports.TellTo(services);
        reports.Answer(*parameters);
        run->reports[parameters->wCardNum] = reports.Text();
    });
}

void Exits::Write(EXITPARAM* parameters, Result (MarkupWriter::*part)(ServiceTable&)) {
    Answer(parameters, [&](ServiceTable& services) {
        const std::shared_ptr<RunState> run = StateOf(services);
        // Built at the card's first call, with the native charset of that call; later ones find
        // the writer with its open groups.
        MarkupWriter& markup = run->markup
                                   .try_emplace(services.wCard, run->map->models.Map(), family_.factsOf,
                                                family_.writing, static_cast<CharsetCode>(services.wNativeCharset))
                                   .first->second;
        const Result result = (markup.*part)(services);
        parameters->nReturn = result;
        if (result < 0) CopyText(parameters->szErrMsg, sizeof parameters->szErrMsg, family_.texts.byCode[-result - 1]);
    });
}

void Exits::GiveErrorText(EXITPARAM* parameters) {
    Answer(parameters, [&](ServiceTable& services) {
        // Asking for a text makes no state: a run that has none has nothing to tell.
        const std::shared_ptr<RunState> run = states_.Find(services);
        if (!run) return;
        const auto found = run->reports.find(services.xml.wType);
        if (found != run->reports.end() && !found->second.empty()) HandBack(*parameters, found->second);
    });
}

void Exits::EndRun(EXITPARAM* parameters) {
    if (parameters && parameters->lpInternal) states_.TakeRun(*parameters->lpInternal);
}

// Needs no more than the number of the map, so lpInternal may be missing.
void Exits::EndMap(EXITPARAM* parameters) {
    if (parameters) states_.ForgetMap(parameters->dwMapInstance);
}

}  // namespace weft::xml
