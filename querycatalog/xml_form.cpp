// XML, checked against the schema that the library carries. Nothing that a file names is opened.
#include <memory>
#include <xercesc/dom/DOMException.hpp>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/sax/Locator.hpp>
#include <xercesc/sax2/Attributes.hpp>
#include <xercesc/sax2/DefaultHandler.hpp>
#include <xercesc/sax2/SAX2XMLReader.hpp>
#include <xercesc/sax2/XMLReaderFactory.hpp>
#include <xercesc/util/OutOfMemoryException.hpp>
#include <xercesc/util/XMLUni.hpp>

#include "host/bytes.h"
#include "host/texts.h"
#include "platform/xml_parser.h"
#include "querycatalog/element_reader.h"
#include "querycatalog/querycatalog.h"
#include "querycatalog/schema.h"

namespace weft::querycatalog {
namespace {

namespace xml = xercesc;

constexpr char16_t kSchemaName[] = u"qdq.xsd";

struct Refused {};  ///< ends the parse

class Handler : public xml::DefaultHandler {
  public:
    explicit Handler(QueryFile& file) : elements_(file), databases_(file.databases), fault_(file.fault) {}

    void setDocumentLocator(const xml::Locator* locator) override { locator_ = locator; }
    void startElement(const XMLCh*, const XMLCh* element, const XMLCh*, const xml::Attributes& attributes) override {
        const XMLCh* name = attributes.getValue(u"name");
        elements_.Begin(ToUtf8(element), name ? ToUtf8(name) : std::string());
        text_.clear();
    }
    void characters(const XMLCh* text, XMLSize_t length) override { text_.append(text, length); }
    void endElement(const XMLCh*, const XMLCh* element, const XMLCh*) override {
        if (!elements_.End(ToUtf8(text_))) {
            const bool isBehindPlatform = std::u16string_view(element) != u"TYPE";
            if (isBehindPlatform && databases_.back().platform.empty()) Refuse("the database has no PLATFORM");
            Refuse("'" + ToUtf8(text_) + "' is unknown as " + ToUtf8(element));
        }
        text_.clear();
    }

    void startDTD(const XMLCh*, const XMLCh*, const XMLCh*) override { Refuse("it has a DTD"); }
    void warning(const xml::SAXParseException& why) override { Refuse(why); }
    void error(const xml::SAXParseException& why) override { Refuse(why); }
    void fatalError(const xml::SAXParseException& why) override { Refuse(why); }
    void resetErrors() override {}

    xml::InputSource* resolveEntity(const XMLCh*, const XMLCh* systemId) override {
        if (!std::u16string_view(systemId).ends_with(kSchemaName)) throw Refused();
        return new xml::MemBufInputSource(AsBytes(kSchema).data(), kSchema.size(), kSchemaName);
    }

  private:
    [[noreturn]] void Refuse(const xml::SAXParseException& why) {
        fault_ = "line " + std::to_string(why.getLineNumber()) + ": " + ToUtf8(why.getMessage());
        throw Refused();
    }
    [[noreturn]] void Refuse(const std::string& why) {
        fault_ = "line " + std::to_string(locator_ ? locator_->getLineNumber() : 0) + ": " + why;
        throw Refused();
    }

    ElementReader elements_;
    const std::vector<Database>& databases_;
    std::string& fault_;
    const xml::Locator* locator_ = nullptr;
    std::u16string text_;
};

int Parse(std::string_view text, QueryFile& file) {
    const std::unique_ptr<xml::SAX2XMLReader> reader(xml::XMLReaderFactory::createXMLReader());
    reader->setFeature(xml::XMLUni::fgXercesDynamic, false);
    reader->setFeature(xml::XMLUni::fgSAX2CoreValidation, true);
    reader->setFeature(xml::XMLUni::fgXercesSchema, true);
    reader->setFeature(xml::XMLUni::fgXercesLoadExternalDTD, false);
    reader->setProperty(xml::XMLUni::fgXercesSchemaExternalNoNameSpaceSchemaLocation,
                        const_cast<char16_t*>(kSchemaName));
    Handler handler(file);
    reader->setContentHandler(&handler);
    reader->setErrorHandler(&handler);
    reader->setEntityResolver(&handler);
    reader->setLexicalHandler(&handler);
    reader->parse(xml::MemBufInputSource(AsBytes(text).data(), text.size(), u"query file"));
    return 0;
}

}  // namespace

int ReadXmlForm(std::string_view text, QueryFile& file) {
    file.form = Form::Xml;
    StartXmlParser();
    int status = kQueryFileInvalid;
    try {
        status = Parse(text, file);
    } catch (const std::bad_alloc&) {
        status = kQueryFileMemory;
    } catch (const xml::OutOfMemoryException&) {
        status = kQueryFileMemory;
    } catch (const Refused&) {
    } catch (const xml::XMLException&) {
    } catch (const xml::SAXException&) {
    } catch (const xml::DOMException&) {
    }
    if (status != 0) file = {.form = Form::Xml, .fault = std::move(file.fault)};
    return status;
}

}  // namespace weft::querycatalog
