#include "xml/parse/card_validator.h"

#include <string_view>
#include <xercesc/internal/XMLScanner.hpp>
#include <xercesc/validators/common/GrammarResolver.hpp>
#include <xercesc/validators/datatype/DatatypeValidatorFactory.hpp>
#include <xercesc/validators/datatype/UnionDatatypeValidator.hpp>
#include <xercesc/validators/schema/SchemaGrammar.hpp>

namespace weft::xml {

using xercesc::DatatypeValidator;
using xercesc::SchemaValidator;

void CardValidator::Prepare(xercesc::XMLScanner& scanner, xercesc::ReaderMgr& readers, xercesc::XMLBufferMgr& buffers,
                            xercesc::GrammarResolver& grammars, xercesc::XMLErrorReporter& reporter) {
    grammars_ = &grammars;
    setScannerInfo(&scanner, &readers, &buffers);
    setErrorReporter(&reporter);
    setGrammarResolver(&grammars);
    setExitOnFirstFatal(true);
    dtd_.setScannerInfo(&scanner, &readers, &buffers);
    dtd_.setErrorReporter(&reporter);
}

bool CardValidator::checkContent(xercesc::XMLElementDecl* element, xercesc::QName** children, XMLSize_t count,
                                 XMLSize_t* failing) {
    if (isDtd_) return dtd_.checkContent(element, children, count, failing);
    const DatatypeValidator* type = getCurrentDatatypeValidator();
    if (type && count == 0 && type->getType() == DatatypeValidator::Double && getNormalizedValue()) {
        const std::u16string_view value = getNormalizedValue();
        // The second text of such a report is not shown, so both are one.
        if (value.find_first_of(u"eEI") != value.npos)
            emitError(xercesc::XMLValid::DatatypeError, u"Double: Exponential numeric data type not supported");
    }
    return SchemaValidator::checkContent(element, children, count, failing);
}

void CardValidator::faultInAttr(xercesc::XMLAttr& target, const xercesc::XMLAttDef& definition) const {
    if (isDtd_) return dtd_.faultInAttr(target, definition);
    SchemaValidator::faultInAttr(target, definition);
}

void CardValidator::preContentValidation(bool reuseGrammar, bool validateDefaults) {
    if (isDtd_) return dtd_.preContentValidation(reuseGrammar, validateDefaults);
    SchemaValidator::preContentValidation(reuseGrammar, validateDefaults);
    KeepBlanksOfUnions();
}

void CardValidator::postParseValidation() {
    if (isDtd_) return dtd_.postParseValidation();
    SchemaValidator::postParseValidation();
}

void CardValidator::reset() {
    dtd_.reset();
    SchemaValidator::reset();
}

void CardValidator::validateAttrValue(const xercesc::XMLAttDef* definition, const XMLCh* value, bool isBefore,
                                      const xercesc::XMLElementDecl* element) {
    if (isDtd_) return dtd_.validateAttrValue(definition, value, isBefore, element);
    SchemaValidator::validateAttrValue(definition, value, isBefore, element);
}

void CardValidator::validateElement(const xercesc::XMLElementDecl* element) {
    if (isDtd_) return dtd_.validateElement(element);
    SchemaValidator::validateElement(element);
}

xercesc::Grammar* CardValidator::getGrammar() const {
    return isDtd_ ? dtd_.getGrammar() : SchemaValidator::getGrammar();
}

void CardValidator::setGrammar(xercesc::Grammar* grammar) {
    isDtd_ = grammar && grammar->getGrammarType() == xercesc::Grammar::DTDGrammarType;
    if (isDtd_) {
        dtd_.setGrammar(grammar);
    } else {
        SchemaValidator::setGrammar(grammar);
    }
}

void CardValidator::KeepBlanksOfUnions() {
    // The treatment of blanks can only be set by the types' own family.
    struct Setter : DatatypeValidator {
        static void Set(DatatypeValidator& type, short facet) {
            void (DatatypeValidator::*const set)(short) = &Setter::setWhiteSpace;
            (type.*set)(facet);
        }
    };
    if (!grammars_) return;
    xercesc::RefHashTableOfEnumerator<xercesc::Grammar> grammars = grammars_->getGrammarEnumerator();
    while (grammars.hasMoreElements()) {
        xercesc::Grammar& grammar = grammars.nextElement();
        if (grammar.getGrammarType() != xercesc::Grammar::SchemaGrammarType) continue;
        auto* registry = static_cast<xercesc::SchemaGrammar&>(grammar).getDatatypeRegistry()->getUserDefinedRegistry();
        if (!registry) continue;
        xercesc::RefHashTableOfEnumerator<DatatypeValidator> types(registry);
        while (types.hasMoreElements()) {
            DatatypeValidator& type = types.nextElement();
            if (type.getType() != DatatypeValidator::Union) continue;
            auto* members = static_cast<xercesc::UnionDatatypeValidator&>(type).getMemberTypeValidators();
            short facet = type.getWSFacet();
            for (XMLSize_t i = 0; members && i < members->size(); ++i) facet &= members->elementAt(i)->getWSFacet();
            Setter::Set(type, facet);
        }
    }
}

}  // namespace weft::xml
