// Which files a parse may open. A document is outside input: what it names is opened only when it is a schema or a DTD
// in the folder of the map or of the card's own schema. Schemas may take in others, wherever these are; nothing comes
// over the network, and no entity of a document is ever read from a file.
#pragma once

#include <string>
#include <vector>
#include <xercesc/framework/XMLEntityHandler.hpp>

namespace weft::xml {

/// Where the card's own schema or DTD lies: "books.xsd", "urn:books books.xsd", or "catalog books.dtd".
struct SchemaLocation {
    std::string name;  ///< in front of the blank: a namespace, or a DTD's root element
    std::string file;  ///< absolute

    /// `folder`: where a relative one begins.
    static SchemaLocation Read(std::string_view text, std::string_view folder);
    bool IsRemote() const;
};

class EntityFiles : public xercesc::XMLEntityHandler {
  public:
    EntityFiles(std::string mapFolder, SchemaLocation own);

    /// The document's elements have begun: no DTD can follow.
    void BeginElements() { inElements_ = true; }
    void BeginDocument() { inElements_ = false; }

    /// Files that were asked for and not opened, for the reports.
    const std::vector<std::string>& Refused() const { return refused_; }
    bool MissesOwn() const { return missesOwn_; }

    xercesc::InputSource* resolveEntity(xercesc::XMLResourceIdentifier* resource) override;
    void endInputSource(const xercesc::InputSource&) override {}
    bool expandSystemId(const XMLCh* const, xercesc::XMLBuffer&) override { return false; }
    void resetEntities() override {}
    void startInputSource(const xercesc::InputSource&) override {}

  private:
    bool IsBeside(const std::string& path) const;

    std::string mapFolder_;
    SchemaLocation own_;
    bool inElements_ = false;
    bool missesOwn_ = false;
    std::vector<std::string> refused_;
};

}  // namespace weft::xml
