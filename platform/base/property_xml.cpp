// Properties as XML. Writing is plain text; reading is left to Xerces-C.
//
//   <Card direction="input" number="1">
//     <ErrorMsg id="1" type="text">...</ErrorMsg> ...
//     <Adapter>...</Adapter>
//   </Card>
#include <algorithm>
#include <new>
#include <xercesc/dom/DOM.hpp>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/parsers/XercesDOMParser.hpp>
#include <xercesc/util/PlatformUtils.hpp>
#include <xercesc/util/XMLString.hpp>
#include <xercesc/util/XMLUni.hpp>

#include "host/texts.h"
#include "platform/base/entry.h"
#include "platform/base/log.h"
#include "platform/objects.h"
#include "platform/xml_parser.h"

using namespace weft;
using namespace weft::platform;

// ------------------------------------------------------------------------------------------------------------- Writing

namespace {

constexpr std::string_view kInput = "input", kOutput = "output";

/// Markup, control characters, and what a reader takes for a line end, as references.
std::string Escaped(std::string_view text) {
    constexpr char16_t kDelete = 0x7F, kLastControl = 0x9F, kLineSeparator = 0x2028, kLastAllowed = 0xFFFD;
    std::u16string out;
    for (char16_t c : ToUtf16(text)) {
        const bool isControl = (c < ' ' && c != '\t' && c != '\n') || (c >= kDelete && c <= kLastControl);
        if (c == '&') {
            out += u"&amp;";
        } else if (c == '<') {
            out += u"&lt;";
        } else if (c == '>') {
            out += u"&gt;";
        } else if (isControl || c == kLineSeparator) {
            out += FormatTemplate(u"&#x%X;", c);
        } else {
            out += std::min(c, kLastAllowed);
        }
    }
    return ToUtf8(out);
}

/// Names are for people; a name that XML does not allow is not written.
std::string_view ElementName(const char* name) {
    std::string_view view = name;
    auto isLetter = [](char c) { return UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z'; };
    auto isAllowed = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '_' || c == '-' || c == '.'; };
    bool isName = !view.empty() && isLetter(view[0]) && std::all_of(view.begin(), view.end(), isAllowed);
    return isName ? view : "Property";
}

void WriteProperty(std::string& out, const CQpiObject& owner, int id, const CQpiProperty& property) {
    if (property.GetType() != QPI_INTEGER && property.GetType() != QPI_TEXT) return;
    bool isText = property.GetType() == QPI_TEXT;
    std::string value = isText ? Escaped(property.GetText().GetView()) : std::to_string(property.GetInt());
    std::string_view name = ElementName(owner.LookupPropertyName(id));
    out += FormatTemplate("<%s id=\"%d\" type=\"%s\">%s</%s>", name, id, isText ? "text" : "int", value, name);
}

std::string CardTag(std::string_view direction, int number) {
    return FormatTemplate("Card direction=\"%s\" number=\"%d\"", direction, number);
}

/// The text with the root element of the object's kind around what `write` adds.
template <class Write>
void WriteDocument(const CQpiObject& object, CQpiString<char>& out, Write write) {
    std::string tag, name;
    switch (object.GetType()) {
        case QPI_KIND_MAP:
            tag = name = "Map";
            break;
        case QPI_KIND_CARD:
            tag =
                CardTag(object[QPI_CARD_DIRECTION].GetInt() == 1 ? kInput : kOutput, object[QPI_CARD_NUMBER].GetInt());
            name = "Card";
            break;
        case QPI_KIND_ADAPTER:
            tag = name = "Adapter";
            break;
        default:
            Fail(QPI_NOT_SUPPORTED, "CQpiObject::_CreateXMLDocument");
    }
    std::string text = "<" + tag + ">";
    write(text);
    out.Assign(text + "</" + name + ">");
}

}  // namespace

int CQpiObject::CountCards(bool) {
    return 0;
}

CQpiObject& CQpiObject::CardBelow(bool, int) {
    Fail(QPI_XML_OTHER_OBJECT, "_RecurseXmlElement");
}

CQpiObject& CQpiObject::AdapterBelow() {
    Fail(QPI_XML_OTHER_OBJECT, "_RecurseXmlElement");
}

void CQpiObject::WriteXml(std::string& out, bool isRecursive) {
    for (const CQpiPropertySet& set : sets_)
        for (int id = set.GetFirst(); set.HasProperty(id); ++id) WriteProperty(out, *this, id, set.Get(id));
    if (!isRecursive) return;
    for (bool isInput : {true, false}) {
        for (int number = 1, count = CountCards(isInput); number <= count; ++number) {
            out += "<" + CardTag(isInput ? kInput : kOutput, number) + ">";
            CardBelow(isInput, number).WriteXml(out, true);
            out += "</Card>";
        }
    }
    if (GetType() == QPI_KIND_CARD) {
        out += "<Adapter>";
        AdapterBelow().WriteXml(out, true);
        out += "</Adapter>";
    }
}

void CQpiObject::GetPropertiesXML(const int* ids, int first, int count, CQpiString<char>& out) {
    if (!ids) Fail(QPI_NULL_ARGUMENT, "CQpiObject::GetPropertiesXML");
    WriteDocument(*this, out, [&](std::string& text) {
        for (int i = first; i < first + count; ++i) WriteProperty(text, *this, ids[i], FindProperty(ids[i]));
    });
}

void CQpiObject::GetAllPropertiesXML(CQpiString<char>& out, int recursive) {
    WriteDocument(*this, out, [&](std::string& text) { WriteXml(text, recursive != 0); });
}

// ------------------------------------------------------------------------------------------------------------- Reading

namespace {

namespace xml = xercesc;

constexpr const char* kReader = "CQpiObject::SetPropertiesXML";
constexpr const char* kWalk = "_RecurseXmlElement";

std::string ToText(const XMLCh* text) {
    return text ? ToUtf8(std::u16string_view(reinterpret_cast<const char16_t*>(text))) : std::string();
}

std::string Attribute(const xml::DOMElement& element, const char16_t* name) {
    return ToText(element.getAttribute(reinterpret_cast<const XMLCh*>(name)));
}

/// Throws an exception of the XML library for anything but a decimal number.
int Number(const XMLCh* text) {
    return xml::XMLString::parseInt(text);
}

/// The form has no document type, and one could make the parser read other files.
class Parser : public xml::XercesDOMParser {
  public:
    void doctypeDecl(const xml::DTDElementDecl&, const XMLCh*, const XMLCh*, bool, bool) override {
        LogLine("*ERR: Xerces function failed: %s", "a document type is not allowed");
        Fail(QPI_XML_LIBRARY_FAILED, kReader);
    }
};

bool Parse(Parser& parser, std::string_view text) {
    xml::MemBufInputSource source(reinterpret_cast<const XMLByte*>(text.data()), text.size(), "FAKEID1");
    parser.parse(source);
    return parser.getErrorCount() == 0 && parser.getDocument() && parser.getDocument()->getDocumentElement();
}

bool HoldsAlready(CQpiVariant& value, int number) {
    return value.GetInt() == number;
}
bool HoldsAlready(CQpiVariant& value, const std::string& text) {
    return value.GetText().GetView() == text;
}

/// A mapped value is only written when it changes: some may be read but not set.
template <class Value>
void Set(CQpiObject& target, int id, const Value& value) {
    CQpiVariant& place = target[id].Get();
    try {
        if (place.IsMapped() && HoldsAlready(place, value)) return;
    } catch (const CQpiException&) {
        // It cannot be read, or is of another kind; writing tells.
    }
    if constexpr (std::is_same_v<Value, int>) {
        place.Set(value);
    } else {
        place.Set(value.c_str());
    }
}

void SetProperty(CQpiObject& target, const xml::DOMElement& element) {
    int id = Number(element.getAttribute(reinterpret_cast<const XMLCh*>(u"id")));
    if (id == -1) Fail(QPI_INVALID_PROPERTY_ID, kWalk);
    std::string type = Attribute(element, u"type");
    const xml::DOMNode* child = element.getFirstChild();
    const XMLCh* content = child ? child->getNodeValue() : nullptr;
    if (type == "int") {
        Set(target, id, Number(content));
    } else if (type == "text") {
        Set(target, id, ToText(content));
    } else {
        Fail(QPI_INVALID_PROPERTY_TYPE, kWalk);
    }
}

CQpiObject& FindCard(CQpiObject& target, const xml::DOMElement& element) {
    if (target.GetType() == QPI_KIND_CARD) return target;
    if (target.GetType() != QPI_KIND_MAP) Fail(QPI_XML_OTHER_OBJECT, kWalk);
    int number = Number(element.getAttribute(reinterpret_cast<const XMLCh*>(u"number")));
    if (number == -1) Fail(QPI_INVALID_CARD_NUMBER, kWalk);
    std::string direction = Attribute(element, u"direction");
    if (direction != kInput && direction != kOutput) Fail(QPI_INVALID_CARD_DIRECTION, kWalk);
    return target.CardBelow(direction == kInput, number);
}

CQpiObject& FindAdapter(CQpiObject& target) {
    if (target.GetType() == QPI_KIND_ADAPTER) return target;
    if (target.GetType() != QPI_KIND_CARD) Fail(QPI_XML_OTHER_OBJECT, kWalk);
    return target.AdapterBelow();
}

void SetFrom(const xml::DOMElement& element, CQpiObject& target, int depth = 0) {
    constexpr int kMaximalDepth = 100;  // of a form that needs four
    if (depth > kMaximalDepth) Fail(QPI_XML_OTHER_OBJECT, kWalk);
    std::string name = ToText(element.getNodeName());
    CQpiObject* inner = nullptr;
    if (EqualFolded(name, "Map")) inner = &target;
    if (EqualFolded(name, "Card")) inner = &FindCard(target, element);
    if (EqualFolded(name, "Adapter")) inner = &FindAdapter(target);
    if (!inner) return SetProperty(target, element);
    for (const xml::DOMElement* child = element.getFirstElementChild(); child; child = child->getNextElementSibling())
        SetFrom(*child, *inner, depth + 1);
}

}  // namespace

void CQpiObject::SetPropertiesXML(const char* text) {
    if (!text) Fail(QPI_NULL_ARGUMENT, kReader);
    StartXmlParser();
    try {
        Parser parser;
        // References to control characters are only known to version 1.1.
        if (!Parse(parser, text) && !Parse(parser, std::string("<?xml version=\"1.1\"?>") + text))
            Fail(QPI_XML_LIBRARY_FAILED, kReader);
        SetFrom(*parser.getDocument()->getDocumentElement(), *this);
    } catch (const xml::XMLException& error) {
        LogLine("*ERR: Xerces function failed: %s (code=%d, src='%s', line=%d)", ToText(error.getMessage()),
                static_cast<int>(error.getCode()), error.getSrcFile(), static_cast<int>(error.getSrcLine()));
        Fail(QPI_XML_LIBRARY_FAILED, kReader);
    } catch (const xml::DOMException& error) {
        LogLine("*ERR: Xerces function failed: %s (code=%d)", ToText(error.getMessage()), static_cast<int>(error.code));
        Fail(QPI_XML_LIBRARY_FAILED, kReader);
    }
}

// ---------------------------------------------------------------------------------------------------------------- In C

namespace {

/// What `write` gives into the caller's buffer. A buffer that is too small is no error to be remembered.
template <class Write>
int ToBuffer(QPIOBJ* object, char* buffer, unsigned* size, const char* function, Write write) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, function, [&](CQpiObject& owner) -> int {
        Require(buffer);
        Require(size);
        CQpiString<char> text;
        write(owner, text);
        if (text.GetLength() >= *size) {
            *size = text.GetLength() + 1;
            return QPI_INVALID_ARGUMENT;
        }
        CopyText(buffer, *size, text.GetView());
        return QPI_SUCCESS;
    });
}

}  // namespace

int qpiPropertyGetPropertiesXML(QPIOBJ* object, const int* ids, int first, int count, char* buffer, unsigned* size) {
    return ToBuffer(object, buffer, size, __func__,
                    [&](CQpiObject& owner, CQpiString<char>& out) { owner.GetPropertiesXML(ids, first, count, out); });
}

int qpiPropertyGetAllPropertiesXML(QPIOBJ* object, char* buffer, unsigned* size, int recursive) {
    return ToBuffer(object, buffer, size, __func__,
                    [&](CQpiObject& owner, CQpiString<char>& out) { owner.GetAllPropertiesXML(out, recursive); });
}

int qpiPropertySetPropertiesXML(QPIOBJ* object, const char* xml) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__, [&](CQpiObject& owner) {
        Require(xml);
        owner.SetPropertiesXML(xml);
    });
}
