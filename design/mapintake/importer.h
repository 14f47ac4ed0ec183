// Fills a new map source from one document. The elements are taken one after another; each writes where its map or
// card has it, and the end of a map's settings or of a card hands them to the store.

#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "design/mapintake/tags.h"
#include "design/sourcestore/sourcestore.h"

namespace weft::mapintake {

class Importer {
  public:
    explicit Importer(std::string_view document) : reader_(document) {}
    Importer(const Importer&) = delete;
    ~Importer() { CloseMapFile(source_); }

    /// Throws Refused.
    MapSourceHandle Run();
    /// Where it has come to, from 1.
    size_t Line() const { return reader_.Line(); }
    /// What was passed over, a line each: documents may hold more than is known here.
    const std::string& Remarks() const { return remarks_; }

  private:
    struct Element {
        std::string_view name;
        void (Importer::*begin)(const Tag&) = nullptr;
        void (Importer::*end)() = nullptr;
    };
    static const Element kMapElements[], kCardElements[];

    void TakeElement(const Tag&);
    /// Every element ends before the one around it does, and none holds another of its own name.
    void Open(const Tag&);
    void Close(std::string_view name);
    const Element* Find(std::string_view name) const;
    void Remark(const std::string& text) { remarks_ += "line " + std::to_string(Line()) + ": " + text + "\n"; }
    void CheckCardElement(const Tag&);
    /// Remarks a value that is none of the words, which may be empty.
    void CheckWord(const Tag&, std::string_view attribute, std::span<const std::string_view> words);

    // ---- Maps (maps.cpp)
    void BeginSource(const Tag&);
    void EndSource() { isDone_ = true; }
    void BeginMap(const Tag&);
    void AddRemark(const Tag&);
    void AddAudit(const Tag&);
    void BeginRule(const Tag&) { object_.reset(), rule_.reset(); }
    void TakeObject(const Tag&);
    void TakeRule(const Tag&);
    void TakeUnresolvedRule(const Tag&);
    void EndRule();

    // ---- Settings of a map (settings.cpp)
    void BeginSettings(const Tag&);
    void EndSettings();
    /// Remarks what a setting does not know. Without it the map would run by other settings than it seems to have.
    void CheckSetting(const Tag&);
    void TakeAuditSwitch(const Tag&);
    void TakeBurstAudit(const Tag&);
    void TakeBurstData(const Tag&);
    void TakeBurstExecution(const Tag&);
    void TakeSummaryAudit(const Tag&);
    void TakeSettingsAudit(const Tag&);
    void BeginAuditLocation(const Tag&);
    void TakeTraceSwitch(const Tag&);
    void BeginTraceLocation(const Tag&);
    void TakeInputTrace(const Tag&);
    void TakeRulesTrace(const Tag&);
    void TakeTraceSummary(const Tag&);
    void BeginWorkSpace(const Tag&);
    void TakeWorkFiles(const Tag&);
    void TakeCentury(const Tag&);
    void TakeValidation(const Tag&);
    void TakeMapRetry(const Tag&);
    void TakeWarnings(const Tag&);
    void TakeFallback(const Tag&);

    // ---- Cards (cards.cpp)
    void BeginInput(const Tag&) { BeginCard(true); }
    void BeginOutput(const Tag&) { BeginCard(false); }
    void EndCard();
    void BeginCard(bool isInput);
    void TakeSchema(const Tag&);
    void BeginNameSpace(const Tag&) { url_.clear(), prefix_.clear(); }
    void TakeUrl(const Tag& tag) { url_ = reader_.Text(tag); }
    void TakePrefix(const Tag& tag) { prefix_ = reader_.Text(tag); }
    void EndNameSpace() { card_.nameSpaces += url_ + "&" + prefix_ + " "; }
    void BeginCardRule(const Tag&) { isInCardRule_ = true; }
    void EndCardRule() { isInCardRule_ = false; }
    void TakeAdapter(const Tag&);
    void TakeFilePath(const Tag&);
    void TakeCommand(const Tag&);
    void TakeConnection(const Tag&);
    void TakeQuery(const Tag&);
    void TakeTable(const Tag&);
    void TakeTransaction(const Tag&);
    void TakeCardRetry(const Tag&);
    void TakeDocumentCheck(const Tag&);
    void TakeIntegral(const Tag&);
    void TakeBurst(const Tag&);
    void TakeBackup(const Tag&);
    void TakeOldBackup(const Tag&);
    void BeginBackupLocation(const Tag&);
    void TakeMetaData(const Tag&);

    // ---- Where logs, traces, work files and backups go (locations.cpp)
    enum class Location : uint8_t { Audit, Trace, Work, Backup };
    void TakeDirectory(const Tag&);
    void TakeFileName(const Tag&);

    struct CardTexts {
        std::string name, type, tree, backup, file, query, table, command, nameSpaces, metaData;
    };

    TagReader reader_;
    std::vector<std::string_view> open_;  ///< names of the elements around the place, outermost first
    bool isDone_ = false;
    std::string remarks_;
    MapSourceHandle source_ = 0;
    uint16_t map_ = 0;
    EXEOPTS options_ = {};
    Location location_ = Location::Audit;

    bool isInput_ = false;
    bool isInCardRule_ = false;  ///< what it holds besides the known elements is only remarked
    bool isInBackup_ = false;
    SourceCard cardNumbers_ = {};  ///< its texts are null
    CardTexts card_;
    std::string url_, prefix_;
    std::optional<std::string> object_, rule_;
};

template <class Value>
Value Choose(std::string_view word, std::initializer_list<std::pair<std::string_view, Value>> values, Value otherwise) {
    for (const auto& [known, value] : values) {
        if (known == word) return value;
    }
    return otherwise;
}

inline bool IsOn(std::string_view text) {
    return text == "ON";
}

/// Refuses a text that does not fit.
void SetPath(std::span<char> target, std::string_view text);

}  // namespace weft::mapintake
