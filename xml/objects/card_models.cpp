/*
 * Reads a card's document for the engine and keeps what was built for it for later ones. ReadCard
 * turns the engine's call into settings, borrows a parser that has the same ones, and lets it send
 * its events to an ObjectReader while Reports gathers the faults. One lock guards the models and
 * the idle parsers; it is not held while a document is read, since a borrowed parser is out of the
 * list and belongs to its Loan. VerifyCard goes without all this and only parses.
 */
#include "xml/objects/card_models.h"

#include <algorithm>

#include "host/paths.h"
#include "host/stock.h"
#include "host/texts.h"
#include "xml/parse/entity_files.h"

namespace weft::xml {

// Builds the model at the first request, under the lock, so that two runs do not build it twice.
// The reference stays good after the lock is gone, as models are held by pointer and not removed.
// If building throws, the empty entry stays and the next call tries again.
const TypeModel& CardModels::ModelOf(uint16_t type) {
    const std::lock_guard lock(lock_);
    std::unique_ptr<TypeModel>& model = models_[type];
    if (!model) model = std::make_unique<TypeModel>(map_, type, factsOf_);
    return *model;
}

CardModels::Loan::Loan(CardModels& models, const ParseSettings& settings) : models_(models) {
    const std::lock_guard lock(models_.lock_);
    auto& readers = models_.readers_;
    const auto found =
        std::ranges::find_if(readers, [&](const auto& reader) { return reader->Settings() == settings; });
    if (found != readers.end()) {
        // The move leaves an empty pointer in the list. It has to be erased under the same lock,
        // as the next search would follow it.
        reader_ = std::move(*found);
        readers.erase(found);
    } else {
        reader_ = std::make_unique<DocumentReader>(settings);
    }
}

// Runs when reading throws as well, so the parser comes back in that case too.
CardModels::Loan::~Loan() {
    const std::lock_guard lock(models_.lock_);
    PutBack(models_.readers_, std::move(reader_));
}

namespace {

void TellSettings(ObjectWatcher& watcher, const ParseSettings& settings, bool isDtd) {
    watcher.Comment("Building the Object Model....");
    watcher.Comment("Parsing the internal buffer....");
    if (settings.location.empty() || isDtd) return;
    const std::string folder(SplitPath(settings.mapPath).folder);
    for (const SchemaLocation& location : SchemaLocation::Read(settings.location, folder))
        watcher.Comment("schema location :" + location.file);
    const bool isOn = settings.verification != Verification::WellFormed;
    watcher.Comment(std::string("Document Verification :  ") + (isOn ? "ON" : "OFF"));
}

}  // namespace

std::string ReadCard(EXITPARAM& parameters, CardModels& models, ObjectForm form, const ResultTexts& texts,
                     ObjectWatcher* watcher) {
    ServiceTable& services = *parameters.lpInternal;
    XmlValidationCall& call = services.validation;
    Reports reports(texts);
    const TypeModel& model = models.ModelOf(call.wType);
    const bool checks = call.bVerification != XML_VERIFY_WELL_FORMED;
    const bool isDtd = call.wValidationKind == XML_VALIDATE_DTD;
    // Required parts are asked for only when the call wants more than a well-formed document.
    form.matching = {.comparesNameSpaces = call.wValidationKind == XML_VALIDATE_SCHEMA, .needsRequired = checks};
    // The wish for a mere well-formed document goes before the kind: XML_VALIDATE_DTD with
    // XML_VERIFY_WELL_FORMED reads as WellFormed.
    const ParseSettings settings{
        .verification = !checks ? Verification::WellFormed
                        : isDtd ? Verification::Dtd
                                : Verification::Schema,
        .location = std::string(TextView(call.lpszSchemaLocation)),
        .mapPath = std::string(TextView(parameters.lpszMapDirectory)),
        .values = form.values,
    };
    if (watcher) TellSettings(*watcher, settings, isDtd);
    // Comes before the stream and the objects, so it is destroyed behind them and the parser is
    // not lent out again while they exist.
    CardModels::Loan loan(models, settings);
    CardStream stream(services, call.dwDataPos);
    ObjectReader objects(services, model, form, loan.Reader().DocumentEncoding(), stream, reports, watcher);
    loan.Reader().Read(stream, call.bWholeCard != 0, objects, reports);
    call.dwEnd = objects.End();
    reports.TellTo(services);
    reports.Answer(parameters);
    return reports.Text();
}

void VerifyCard(EXITPARAM& parameters, const ResultTexts& texts) {
    // Takes the events and drops them; what counts is what the parser itself reports.
    struct Nothing : DocumentEvents {
        void StartDocument(uint32_t) override {}
        void Declaration(std::span<const Attribute>, Extent) override {}
        void DocumentType(Extent) override {}
        void StartElement(const StartTag&, const TextRun&) override {}
        void EndElement(Extent, const TextRun&) override {}
        void EndDocument(uint32_t) override {}
        bool PassesOver(uint8_t) override { return false; }
    } nothing;
    ServiceTable& services = *parameters.lpInternal;
    Reports reports(texts);
    CardStream stream(services, services.validation.dwDataPos);
    DocumentReader reader({.verification = Verification::WellFormed});
    // Reads the whole card whatever bWholeCard says. The parser is built for this call and ends
    // with it.
    reader.Read(stream, true, nothing, reports);
    reports.Answer(parameters);
}

}  // namespace weft::xml
