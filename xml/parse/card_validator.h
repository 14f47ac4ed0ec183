// Checks documents against schemas and DTDs as cards want it.
#pragma once

#include <span>
#include <string_view>
#include <xercesc/validators/DTD/DTDValidator.hpp>
#include <xercesc/validators/schema/SchemaValidator.hpp>

#include "xml/parse/document_reader.h"
#include "xml/parse/value_pattern.h"

namespace weft::xml {

/// The text of an element, or of an attribute, that is being checked. Without a name there is none.
struct CheckedValue {
    std::u16string_view name, value;
    std::u16string_view dateType;  ///< "date" or "dateTime", as schemas name them; else empty
    std::u16string_view fixed;     ///< the value that the schema wants there, if it names one
};

/// A scanner that is given its validator asks that one for both kinds of grammars.
class CardValidator : public xercesc::SchemaValidator {
  public:
    CardValidator(ValueRules rules, StopIfAsked stop) : rules_(rules), stop_(std::move(stop)) {}

    /// Before each document, as the scanner does it for its own validators only.
    void Prepare(xercesc::XMLScanner& scanner, xercesc::ReaderMgr& readers, xercesc::XMLBufferMgr& buffers,
                 xercesc::GrammarResolver& grammars, xercesc::XMLErrorReporter& reporter);

    bool checkContent(xercesc::XMLElementDecl* element, xercesc::QName** children, XMLSize_t count,
                      XMLSize_t* failing) override;
    void faultInAttr(xercesc::XMLAttr& target, const xercesc::XMLAttDef& definition) const override;
    void preContentValidation(bool reuseGrammar, bool validateDefaults) override;
    void postParseValidation() override;
    void reset() override;
    bool requiresNamespaces() const override { return false; }
    void validateAttrValue(const xercesc::XMLAttDef* definition, const XMLCh* value, bool isBefore,
                           const xercesc::XMLElementDecl* element) override;
    void validateElement(const xercesc::XMLElementDecl* element) override;
    xercesc::Grammar* getGrammar() const override;
    void setGrammar(xercesc::Grammar* grammar) override;
    bool handlesDTD() const override { return true; }
    bool handlesSchema() const override { return true; }

    /// Of an element that no schema declares, the library would hold the type that it names against the next one.
    void PassOverType() { setXsiType(u"", u"", xercesc::XMLElementDecl::fgInvalidElemId); }

    /// The element that has just begun is nil: it has no value, not even the one that its schema gives to empty ones.
    void PassOverDefault() { isNil_ = true; }

    /// For who hears of an error.
    const CheckedValue& Checked() const { return checked_; }

  private:
    template <class Visit>
    void ForEachSchema(const Visit& visit);
    void LimitModels();
    void PrepareTypes();
    void CompleteMembers();
    std::u16string FaultOfPattern(xercesc::DatatypeValidator& type, std::u16string_view value) const;
    void TellFaultOfPattern(const std::u16string& fault);
    bool TellTooMany(const xercesc::ContentSpecNode* parts, std::span<xercesc::QName*> children, size_t failing);

    const ValueRules rules_;
    const StopIfAsked stop_;
    xercesc::DTDValidator dtd_;
    xercesc::GrammarResolver* grammars_ = nullptr;
    bool isDtd_ = false;
    bool isNil_ = false;
    CheckedValue checked_;
};

}  // namespace weft::xml
