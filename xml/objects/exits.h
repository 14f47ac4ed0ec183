// The exits of a library for XML cards. What the libraries have in common is here; a Family says in what they differ.
//
// A map's state holds its types and parsers, a run's the markup that it writes and what its cards had to say. Nothing
// is thrown at the engine: failures are answers.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <unordered_map>

#include "xml/objects/card_models.h"
#include "xml/objects/markup_writer.h"
#include "xml/objects/run_log.h"
#include "xml/objects/states.h"

namespace weft::xml {

struct Family {
    TypeModel::FactsOf factsOf;
    ResultTexts texts;
    ObjectForm reading;
    MarkupForm writing;
    LogForm log;
};

class Exits {
  public:
    explicit Exits(Family family) : family_(std::move(family)) {}

    void Validate(EXITPARAM* parameters);
    /// The same for a document that does not come as bytes; `read` gives its objects to the engine. False: there is
    /// none.
    using ReadOtherwise = std::function<bool(CardModels& models, const ObjectForm& form, Reports& reports)>;
    void Validate(EXITPARAM* parameters, const ReadOtherwise& read);
    void WriteItem(EXITPARAM* parameters) { Write(parameters, &MarkupWriter::Item); }
    void StartGroup(EXITPARAM* parameters) { Write(parameters, &MarkupWriter::StartGroup); }
    void EndGroup(EXITPARAM* parameters) { Write(parameters, &MarkupWriter::EndGroup); }
    void GiveSyntax(EXITPARAM* parameters) { Write(parameters, &MarkupWriter::Syntax); }
    /// What was wrong with a card, whose number stands where else a type does. Untouched when there is nothing.
    void GiveErrorText(EXITPARAM* parameters);
    void EndRun(EXITPARAM* parameters);
    void EndMap(EXITPARAM* parameters);

    const ResultTexts& Texts() const { return family_.texts; }
    /// Does the work, or answers why not.
    void Answer(EXITPARAM* parameters, const std::function<void(ServiceTable&)>& work);

    struct MapState {
        explicit MapState(const CompiledMap& map, const TypeModel::FactsOf& factsOf) : models(map, factsOf) {}
        CardModels models;
    };
    struct RunState {
        explicit RunState(std::shared_ptr<MapState> ofMap) : map(std::move(ofMap)) {}
        std::shared_ptr<MapState> map;
        std::unordered_map<uint16_t, MarkupWriter> markup;  ///< by the card: rules package objects of others
        std::unordered_map<uint16_t, std::string> reports;  ///< by the card's number, from 1
        RunLog::Progress log;
    };
    std::shared_ptr<RunState> StateOf(ServiceTable& services);

  private:
    void Write(EXITPARAM* parameters, Result (MarkupWriter::*part)(ServiceTable&));

    const Family family_;
    States<MapState, RunState> states_;
};

}  // namespace weft::xml
