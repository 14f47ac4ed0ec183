// The scanner of the parser library, as cards need it: it takes one step after the other.
#pragma once

#include <memory>
#include <xercesc/internal/IGXMLScanner.hpp>
#include <xercesc/validators/DTD/DTDEntityDecl.hpp>
#include <xercesc/validators/DTD/DTDGrammar.hpp>
#include <xercesc/validators/DTD/DTDScanner.hpp>
#include <xercesc/validators/common/GrammarResolver.hpp>

#include "host/texts.h"
#include "xml/parse/card_validator.h"
#include "xml/parse/reports.h"

namespace weft::xml {

class CardScanner : public xercesc::IGXMLScanner {
  public:
    CardScanner(CardValidator* validator, xercesc::GrammarResolver& grammars, xercesc::MemoryManager& memory)
        : IGXMLScanner(validator, &grammars, &memory), validator_(*validator), grammars_(grammars) {
        setURIStringPool(grammars.getStringPool());
        // What the library knows of the elements that are open: a list of the children of each, as long as it may be.
        std::destroy_at(&fElemStack);
        std::construct_at(&fElemStack, xercesc::XMLPlatformUtils::fgMemoryManager);
    }

    void PrepareValidator(xercesc::XMLErrorReporter& reporter) {
        validator_.Prepare(*this, fReaderMgr, fBufMgr, grammars_, reporter);
    }

    bool IsInEntity() const { return fReaderMgr.getReaderDepth() > 1; }
    bool IsAtEnd() const { return fReaderMgr.atEOF(); }
    const XMLCh* EncodingName() const { return fReaderMgr.getCurrentEncodingStr(); }

    /// What is told now as fatal does not end the document, nor does anything else in the same tag.
    void PassOver() { setExitOnFirstFatal(false); }
    void EndStartTag() {
        setExitOnFirstFatal(true);
        setHandleMultipleImports(false);
    }

    /// So many references to entities may be followed.
    void LimitReferences(size_t count) { fEntityExpansionLimit = count; }

    /// The document type says nothing about validity; a schema that the document names still does.
    void PassOverDtd() { fValidate = false; }

    /// An entity that nothing declares is an error also where the library leaves that to the check of the document,
    /// which there is not: its text would be missing.
    void NeedEntities() { fHasNoDTD = fHasNoDTD || !fValidate; }

    /// For a document without a document type: the one that its card names.
    void ReadDtd(const std::string& path) {
        auto* grammar = static_cast<xercesc::DTDGrammar*>(fGrammar);
        xercesc::DTDScanner dtd(grammar, nullptr, fGrammarPoolMemoryManager, fMemoryManager);
        dtd.setScannerInfo(this, &fReaderMgr, &fBufMgr);
        fHasNoDTD = false;
        xercesc::InputSource* source = nullptr;
        const std::u16string name = ToUtf16(path);
        xercesc::XMLReader* reader =
            fReaderMgr.createReader(name.c_str(), u"", false, xercesc::XMLReader::RefFrom_NonLiteral,
                                    xercesc::XMLReader::Type_General, xercesc::XMLReader::Source_External, source,
                                    fCalculateSrcOfs, fLowWaterMark, fDisableDefaultEntityResolution);
        const std::unique_ptr<xercesc::InputSource> keep(source);
        if (!reader) throw ParseFailure{kInvalid, FormatTemplate("The DTD %s cannot be opened.", path)};
        auto* entity = new xercesc::DTDEntityDecl(u"DTD", false, fMemoryManager);
        const std::unique_ptr<xercesc::DTDEntityDecl> keepEntity(entity);
        entity->setSystemId(name.c_str());
        fReaderMgr.pushReader(reader, entity);
        reader->setThrowAtEnd(true);
        dtd.scanExtSubsetDecl(false, true);
    }

  private:
    CardValidator& validator_;
    xercesc::GrammarResolver& grammars_;
};

}  // namespace weft::xml
