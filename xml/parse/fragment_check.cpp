/*
 * Tells whether a piece of markup is well formed by putting it into a made-up element r and
 * letting Xerces parse the result. IsWhole builds that document and creates the Parser at first
 * use; the Parser counts what lies on r or right inside it. The counts belong to the latest Read
 * and mean something only when that gave true.
 */
#include "xml/parse/fragment_check.h"

#include <algorithm>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/parsers/SAXParser.hpp>
#include <xercesc/sax/AttributeList.hpp>
#include <xercesc/sax/HandlerBase.hpp>
#include <xercesc/sax/SAXException.hpp>
#include <xercesc/util/XMLException.hpp>

#include "platform/xml_parser.h"
#include "xml/parse/texts.h"

namespace weft::xml {

/// Reads the markup as it will stand: inside an element.
class FragmentCheck::Parser : private xercesc::HandlerBase {
  public:
    // Namespace handling stays off, the default of Xerces, so a prefix without a declaration is no
    // error.
    Parser() {
        parser_.setValidationScheme(xercesc::SAXParser::Val_Never);
        parser_.setLoadExternalDTD(false);
        parser_.setDisableDefaultEntityResolution(true);
        parser_.setDocumentHandler(this);
        // The fatalError of HandlerBase throws, which is how malformed markup gets to the handlers
        // in Read.
        parser_.setErrorHandler(this);
    }

    bool Read(const std::string& document) {
        depth_ = attributes_ = elements_ = 0;
        hasText_ = false;
        const xercesc::MemBufInputSource source(reinterpret_cast<const XMLByte*>(document.data()), document.size(),
                                                "fragment");
        const_cast<xercesc::MemBufInputSource&>(source).setEncoding(u"UTF-8");
        try {
            parser_.parse(source);
            return true;
        } catch (const xercesc::XMLException&) {
        } catch (const xercesc::SAXException&) {
        }
        return false;
    }
    size_t Attributes() const { return attributes_; }  ///< of the element around
    size_t Elements() const { return elements_; }      ///< right inside it
    bool HasText() const { return hasText_; }          ///< likewise

  private:
    void startElement(const XMLCh* const, xercesc::AttributeList& attributes) override {
        if (depth_ == 0) attributes_ = attributes.getLength();
        if (depth_ == 1) ++elements_;
        ++depth_;
    }
    void endElement(const XMLCh* const) override { --depth_; }
    void characters(const XMLCh* const text, const XMLSize_t length) override {
        hasText_ = hasText_ || (depth_ == 1 && !IsBlank({text, length}));
    }

    xercesc::SAXParser parser_;
    size_t depth_ = 0, attributes_ = 0, elements_ = 0;
    bool hasText_ = false;
};

FragmentCheck::FragmentCheck() = default;
FragmentCheck::~FragmentCheck() = default;

bool FragmentCheck::IsWhole(std::string_view markup, Kind kind) {
    if (!parser_) {
        // Xerces has to be initialized before a parser object is built.
        StartXmlParser();
        parser_ = std::make_unique<Parser>();
    }
    // Empty or blank markup leaves r without attributes and is refused.
    if (kind == Kind::Attributes)
        return parser_->Read("<r " + std::string(markup) + "/>") && parser_->Attributes() != 0 && !parser_->Elements();
    // Markup that closes r and opens it again makes two root elements, which is not well formed.
    // Empty markup passes as Content but not as Elements.
    if (!parser_->Read("<r>" + std::string(markup) + "</r>")) return false;
    return kind == Kind::Content || (parser_->Elements() != 0 && !parser_->HasText());
}

}  // namespace weft::xml
