// Which files a parse may open. A document is outside input: what it names is opened only when it is a schema or a DTD
// in the folder of the map or of the card's own schema. Schemas may take in others, wherever these are. Nothing comes
// over the network: what a schema names there was kept beside it. And no entity of a document is ever read from a file.
// A document that declares parameter entities could have those of a DTD in a file say what it likes: then that DTD
// takes in no other file.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>
#include <xercesc/framework/XMLEntityHandler.hpp>
#include <xercesc/validators/DTD/DTDEntityDecl.hpp>
#include <xercesc/validators/DTD/DocTypeHandler.hpp>

namespace weft::xml {

/// Where the card's own schema or DTD lies: "books.xsd", "urn:books books.xsd", or "catalog books.dtd".
struct SchemaLocation {
    std::string name;  ///< in front of the blank: a namespace, or a DTD's root element
    std::string file;  ///< absolute

    /// Several may follow each other: "urn:books books.xsd urn:shops shops.xsd". `folder`: where relative ones begin.
    static std::vector<SchemaLocation> Read(std::string_view text, std::string_view folder);
    bool IsRemote() const;
};

class EntityFiles : public xercesc::XMLEntityHandler, public xercesc::DocTypeHandler {
  public:
    /// Whether a schema in a file is the one of a namespace that a document says it is, and wanted.
    using TakesHint = std::function<bool(const std::string& nameSpace, const std::string& file)>;

    EntityFiles(std::string mapFolder, std::vector<SchemaLocation> own, TakesHint takesHint);

    const std::vector<SchemaLocation>& Own() const { return own_; }
    /// One of them, for the parser. Null when it cannot be read.
    std::unique_ptr<xercesc::InputSource> OpenOwn(const SchemaLocation& location);

    /// Files by their namespaces: what schemas import of these comes from there, whatever they name.
    void SetImports(std::map<std::string, std::string> imports) { imports_ = std::move(imports); }

    /// Whether a schema has asked for the namespace.
    bool IsImported(const std::string& nameSpace) const { return imported_.contains(nameSpace); }

    /// Where schemas found what they import, by namespaces: the first file of each, or its address.
    const std::map<std::string, std::string>& Places() const { return places_; }

    /// The schema that was read last; empty when there was none.
    const std::string& LastSchema() const { return lastSchema_; }

    /// The document's elements have begun: no DTD can follow.
    void BeginElements() { inElements_ = true; }
    void BeginDocument() {
        inElements_ = inOwnSubset_ = inFileSubset_ = declaresParameters_ = false;
        longestEntity_ = defaultsLength_ = 0;
        entities_.clear();
    }
    /// The declarations within the document are being read.
    bool IsInDocument() const { return inOwnSubset_; }
    /// Length of the longest text that the document type gives an entity.
    size_t LongestEntity() const { return longestEntity_; }
    /// Of all values that it gives attributes.
    size_t DefaultsLength() const { return defaultsLength_; }

    /// Puts the texts of the document type's entities in the place of references to them. False when that is too much.
    bool Expand(std::u16string& markup) const;

    /// What schemas take in and cannot be opened.
    const std::set<std::string>& MissingParts() const { return missingParts_; }

    xercesc::InputSource* resolveEntity(xercesc::XMLResourceIdentifier* resource) override;
    void endInputSource(const xercesc::InputSource&) override {}
    bool expandSystemId(const XMLCh* const, xercesc::XMLBuffer&) override { return false; }
    void resetEntities() override {}
    void startInputSource(const xercesc::InputSource&) override {}

    void startIntSubset() override { inOwnSubset_ = true; }
    void endIntSubset() override { inOwnSubset_ = false; }
    void startExtSubset() override { inFileSubset_ = true; }
    void endExtSubset() override { inFileSubset_ = false; }
    void entityDecl(const xercesc::DTDEntityDecl& entity, const bool isParameter, const bool) override {
        if (!isParameter) longestEntity_ = std::max<size_t>(longestEntity_, entity.getValueLen());
        if (!isParameter && entity.getValue()) entities_.try_emplace(entity.getName(), entity.getValue());
        declaresParameters_ = declaresParameters_ || (isParameter && inOwnSubset_);
    }
    void attDef(const xercesc::DTDElementDecl&, const xercesc::DTDAttDef& attribute, const bool) override;
    void doctypeComment(const XMLCh* const) override {}
    void doctypeDecl(const xercesc::DTDElementDecl&, const XMLCh* const, const XMLCh* const, const bool,
                     const bool) override {}
    void doctypePI(const XMLCh* const, const XMLCh* const) override {}
    void doctypeWhitespace(const XMLCh* const, const XMLSize_t) override {}
    void elementDecl(const xercesc::DTDElementDecl&, const bool) override {}
    void startAttList(const xercesc::DTDElementDecl&) override {}
    void endAttList(const xercesc::DTDElementDecl&) override {}
    void resetDocType() override {}
    void notationDecl(const xercesc::XMLNotationDecl&, const bool) override {}
    void TextDecl(const XMLCh* const, const XMLCh* const) override {}

  private:
    bool IsBeside(const std::string& path) const;
    std::string FileOfKept(std::string_view address) const;
    /// What is opened now may be named by the document's own declarations.
    bool ObeysDocument() const { return inOwnSubset_ || (inFileSubset_ && declaresParameters_); }

    std::string mapFolder_;
    std::vector<SchemaLocation> own_;
    const TakesHint takesHint_;
    std::map<std::string, std::string> imports_;
    std::set<std::string> imported_;
    std::map<std::string, std::string> places_;
    bool inElements_ = false;
    bool inOwnSubset_ = false;         ///< the declarations within the document
    bool inFileSubset_ = false;        ///< those of the DTD that its document type names
    bool declaresParameters_ = false;  ///< the document itself does
    size_t longestEntity_ = 0;
    size_t defaultsLength_ = 0;
    std::map<std::u16string, std::u16string, std::less<>> entities_;  ///< texts by their names
    std::set<std::string> missingParts_;
    std::string lastSchema_;
};

}  // namespace weft::xml
