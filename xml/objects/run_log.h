// A log of what a run's XML input cards were found to be: an XML file beside the map, with a block for each card.
// Blocks are added as a whole, as several runs of a map may write there.
#pragma once

#include <string>
#include <string_view>

#include "formats/calls/exit_param.h"
#include "formats/calls/service_table.h"
#include "host/files.h"
#include "xml/objects/object_reader.h"

namespace weft::xml {

/// In what the libraries' logs differ.
struct LogForm {
    const char* version;
    const char* (*nameOf)(uint16_t documentType);
    /// It tells when and by which version it was written, and not how types were looked for.
    bool isOfSchemas = false;
};

class RunLog : public ObjectWatcher {
  public:
    /// How far the log of a run has come.
    struct Progress {
        bool hasBegun = false;
    };

    RunLog(const LogForm& form, ServiceTable& services, Progress& progress);
    ~RunLog() override;
    RunLog(const RunLog&) = delete;
    RunLog& operator=(const RunLog&) = delete;

    void Comment(std::string_view text) override;
    void Object(const TypeNode& node, const TypeNode* around, size_t level, Extent extent) override;
    /// The result of the card, and its block's end.
    void Finish(const EXITPARAM& answer, std::string_view reports);

  private:
    std::string Head() const;
    void BeginCard();
    void Write(std::string_view text);
    void AddToLog();

    const LogForm& form_;
    const ServiceTable& services_;
    const CompiledMap& map_;
    Progress& progress_;
    const std::string path_;
    File block_;        ///< what did not stay in memory of the card's block
    std::string text_;  ///< what follows that
    uint32_t objects_ = 0;
};

}  // namespace weft::xml
