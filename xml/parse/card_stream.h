// The data of an input card for the parser: read from the engine as the parser asks for them. The bytes of the tag or
// text that is being parsed stay at hand, as places of attributes are found in them and values are compared with them.
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <xercesc/sax/InputSource.hpp>
#include <xercesc/util/BinInputStream.hpp>

#include "formats/calls/service_table.h"
#include "xml/parse/extent.h"

namespace weft::xml {

class CardStream {
  public:
    /// The document begins at `start` in the card's data.
    CardStream(ServiceTable& services, uint32_t start);

    /// Bytes from `begin` on will be asked for, none before.
    void KeepFrom(uint32_t begin) { neededFrom_ = std::min(begin, heldFrom_); }
    /// Until Release, whatever is parsed meanwhile.
    void Hold(uint32_t begin) { heldFrom_ = begin; }
    void Release() { heldFrom_ = UINT32_MAX; }
    /// Shorter when a part of it was not kept.
    std::string_view View(Extent extent) const;

    /// Bytes of the mark that tells the byte order; the parser does not count them.
    uint32_t MarkLength() const { return markLength_; }
    uint32_t Start() const { return start_; }
    /// How far the card has been read.
    uint32_t Position() const { return static_cast<uint32_t>(position_); }
    /// The card could not be read to its end, or it is too large.
    bool HasFailed() const { return hasFailed_; }

    /// Ends the parse when the run has to end. Asked for each block, and by whatever else may take long; once it has
    /// ended, its remains are not stopped in turn.
    void StopIfAsked();

    uint32_t Read(void* target, uint32_t size);
    /// Reads a block that only View shows. False at the end of the card.
    bool ReadOn();
    /// The document is read again.
    void Rewind();
    /// What follows, when the data come from elsewhere than the engine.
    void Add(std::string_view bytes);

  private:
    void DropPassed();
    char* Room(size_t size);
    void Keep(size_t size);
    int32_t ReadBehind(char* target, size_t size);

    ServiceTable& services_;
    uint32_t start_;
    uint32_t markLength_ = 0;
    uint64_t position_;
    std::unique_ptr<char[]> kept_;  ///< with a NUL behind
    size_t size_ = 0, capacity_ = 0;
    uint64_t keptFrom_;
    uint32_t neededFrom_;
    uint32_t heldFrom_ = UINT32_MAX;
    bool wasShort_ = false;  ///< the last read had less than was asked for: hardly more will come
    bool hasFailed_ = false;
    bool hasStopped_ = false;
};

/// What the parser library takes. The stream outlives it.
class CardSource : public xercesc::InputSource {
  public:
    /// `name` is a path in the folder of the map: what the document names without a folder is looked for there.
    CardSource(CardStream& stream, const std::string& name);
    xercesc::BinInputStream* makeStream() const override;

  private:
    CardStream& stream_;
};

}  // namespace weft::xml
