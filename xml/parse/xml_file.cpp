/*
 * Reads an XML file once and keeps its attributes and namespace declarations in plain lists for
 * later lookup. Read passes the file through a FileCard to the DocumentReader, which calls Reader
 * for each start tag; Reader fills the XmlFile, which is handed out as const. The views that
 * Values and PrefixOf return point into that object, so it has to be kept as long as they are
 * used.
 */
#include "xml/parse/xml_file.h"

#include <set>

#include "host/files.h"
#include "xml/parse/document_reader.h"

namespace weft::xml {
namespace {

constexpr ResultTexts kNoTexts = {};

/// The parser reads cards; this one is a file.
struct FileCard : ServiceTable {
    explicit FileCard(const std::string& path) : ServiceTable{}, file(path, FileMode::Read) {
        // Both functions get the table they were called through and cast it back, so it has to be
        // the one inside a FileCard.
        read = [](ServiceTable* table, void* target, int32_t size) {
            return static_cast<int32_t>(static_cast<FileCard*>(table)->file.Read(target, static_cast<size_t>(size)));
        };
        seek = [](ServiceTable* table, int64_t offset, int32_t) {
            return static_cast<FileCard*>(table)->file.Seek(static_cast<uint64_t>(offset)) ? offset : -1;
        };
    }
    File file;
};

std::u16string Qualified(const Name& name) {
    std::u16string text(name.prefix);
    if (!text.empty()) text += u':';
    return text += name.local;
}

bool Matches(std::u16string_view name, std::u16string_view wanted) {
    // Without a prefix in wanted, the one in name is dropped: "xs:element" matches "element" and
    // "xs:element", but not "xsd:element". A name without a colon stays whole, as npos + 1 is 0.
    if (wanted.find(u':') == wanted.npos) name.remove_prefix(name.find(u':') + 1);
    return name == wanted;
}

}  // namespace

class XmlFile::Reader : public DocumentEvents {
  public:
    explicit Reader(XmlFile& file) : file_(file) {}

    void StartElement(const StartTag& tag, const TextRun&) override {
        for (const xml::Attribute& attribute : tag.attributes) {
            const std::u16string_view prefix = attribute.name.prefix, local = attribute.name.local;
            // Declarations have two forms: xmlns:xs declares the prefix "xs", a plain xmlns the
            // empty one. Both are kept among the attributes as well.
            if (prefix == u"xmlns" || (prefix.empty() && local == u"xmlns"))
                Declare({std::u16string(prefix.empty() ? u"" : local), std::u16string(attribute.value)});
            file_.attributes_.push_back(
                {Qualified(tag.name), Qualified(attribute.name), std::u16string(attribute.value)});
        }
    }
    void StartDocument(uint32_t) override {}
    void Declaration(std::span<const xml::Attribute>, Extent) override {}
    void DocumentType(Extent) override {}
    void EndElement(Extent, const TextRun&) override {}
    void EndDocument(uint32_t) override {}
    bool PassesOver(uint8_t) override { return false; }

  private:
    void Declare(Namespace declared) {
        // The pair decides: a prefix that is declared again with another name is listed again.
        if (!declared_.emplace(declared.prefix, declared.name).second) return;
        // Does not replace, so the first prefix of a name stays. This has to come before the move
        // below, which empties the strings.
        file_.prefixes_.emplace(declared.name, declared.prefix);
        file_.namespaces_.push_back(std::move(declared));
    }

    XmlFile& file_;
    std::set<std::pair<std::u16string, std::u16string>> declared_;
};

std::shared_ptr<const XmlFile> XmlFile::Read(const std::string& path) {
    FileCard card(path);
    if (!card.file) return nullptr;
    const auto file = std::make_shared<XmlFile>();
    Reader reader(*file);
    CardStream stream(card, 0);
    Reports reports(kNoTexts);
    DocumentReader({.verification = Verification::WellFormed}).Read(stream, true, reader, reports);
    // What was collected before an error is dropped with the file.
    return reports.HasErrors() ? nullptr : file;
}

std::vector<std::u16string_view> XmlFile::Values(std::u16string_view element, std::u16string_view attribute) const {
    std::vector<std::u16string_view> values;
    for (const Attribute& at : attributes_) {
        // One entry for each match in the order of the document, equal values included.
        if (Matches(at.element, element) && Matches(at.name, attribute)) values.push_back(at.value);
    }
    return values;
}

std::u16string_view XmlFile::PrefixOf(std::u16string_view nameSpace) const {
    const auto found = prefixes_.find(nameSpace);
    return found == prefixes_.end() ? std::u16string_view() : found->second;
}

}  // namespace weft::xml
