// What a loaded map's cards need for reading documents: their types, and parsers that know their schemas. Shared by all
// runs of the map.
#pragma once

#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "formats/calls/service_table.h"
#include "xml/objects/object_reader.h"
#include "xml/objects/type_model.h"
#include "xml/parse/document_reader.h"

namespace weft::xml {

class CardModels {
  public:
    CardModels(const CompiledMap& map, TypeModel::FactsOf factsOf) : map_(map), factsOf_(std::move(factsOf)) {}

    const CompiledMap& Map() const { return map_; }
    const TypeModel::FactsOf& FactsOf() const { return factsOf_; }
    const TypeModel& ModelOf(uint16_t type);

    /// One parser for the length of a document; it comes back with what it has learned.
    class Loan {
      public:
        Loan(CardModels& models, const ParseSettings& settings);
        ~Loan();
        Loan(const Loan&) = delete;
        Loan& operator=(const Loan&) = delete;
        DocumentReader& Reader() { return *reader_; }

      private:
        CardModels& models_;
        std::unique_ptr<DocumentReader> reader_;
    };

  private:
    const CompiledMap& map_;
    const TypeModel::FactsOf factsOf_;
    std::mutex lock_;
    std::unordered_map<uint16_t, std::unique_ptr<TypeModel>> models_;
    std::vector<std::unique_ptr<DocumentReader>> readers_;
};

/// Reads the document that the engine asks about and answers its call. Returns the reports.
std::string ReadCard(EXITPARAM& parameters, CardModels& models, ObjectForm form, const ResultTexts& texts,
                     ObjectWatcher* watcher);

/// Whether the card's data are a well-formed document, whatever its types say.
void VerifyCard(EXITPARAM& parameters, const ResultTexts& texts);

}  // namespace weft::xml
