// The elements of documents about which neither a schema nor a document type says anything, read much faster than the
// parser library does it. This knows UTF-8, and what nearly all documents are made of; it stops before anything else,
// be it unusual or wrong, and the library reads the document again: see DocumentReader.
#pragma once

#include <array>
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "xml/parse/card_stream.h"
#include "xml/parse/document_reader.h"

namespace weft::xml {

class PlainScanner : public DocumentEvents::Prefixes {
  public:
    PlainScanner(CardStream& stream, DocumentEvents& events, size_t mostLevels);
    PlainScanner(const PlainScanner&) = delete;

    /// Tells the elements of the document whose root begins there. `readsBehind`: the card is to end with it, but for
    /// blanks and comments. False when it stopped before that.
    bool Read(uint32_t begin, bool readsBehind);

    size_t EventCount() const { return eventCount_; }
    /// Where the root ends; 0 while it has not.
    uint32_t RootEnd() const { return rootEnd_; }

    std::u16string_view NameSpaceOf(std::u16string_view prefix) const override;
    std::vector<Binding> All() const override;

  private:
    enum class Step : uint8_t { Done, NeedsMore, Stops };

    struct KnownName {
        std::string bytes;
        std::u16string prefix, local;
        // What the prefix stood for when it was last looked up.
        uint64_t scope = 0;
        std::u16string_view nameSpace;
        KnownName* next = nullptr;  ///< that came behind it last time
    };
    struct Declaration {
        std::u16string_view prefix, nameSpace;
        size_t level;
        size_t hidden;  ///< the declaration of the same prefix around it, as in innermost_
    };
    struct OpenAttribute {
        KnownName* name = nullptr;
        size_t valueBegin = 0, valueEnd = 0;  ///< in values_
        Extent whole, value;
    };

    uint32_t OffsetOf(const char* place) const { return windowBegin_ + static_cast<uint32_t>(place - window_); }
    bool Refill();
    void Look(uint32_t begin);

    Step ReadText();
    Step ReadMarkup();
    Step ReadStartTag();
    bool HasTwins();
    Step ReadAttribute(const char*& at);
    Step ReadValue(const char*& at, char quote);
    Step ReadEndTag();
    Step ReadSection(std::string_view begin, std::string_view end, bool isText);
    Step ReadReference(const char*& at, std::u16string& out);
    Step ReadCharacter(const char*& at, std::u16string& out);

    KnownName* NameAt(const char*& at);
    KnownName* LookUpName(const char*& at);
    bool Declare(const OpenAttribute& attribute);
    bool Resolve(KnownName& name);
    const std::u16string& Kept(std::u16string_view nameSpace);
    void AddPlain(std::string_view bytes);
    void FetchText();
    TextRun TextBefore(uint32_t tag);
    void TellEnd(Extent tag);

    CardStream& stream_;
    DocumentEvents& events_;
    const size_t mostLevels_;

    const char* window_ = "";  ///< the card's bytes from windowBegin_ on, and a NUL behind them
    const char* end_ = window_;
    const char* at_ = window_;
    uint32_t windowBegin_ = 0;
    bool isAtEnd_ = false;

    std::u16string text_;  ///< since the last tag
    uint32_t textBegin_ = 0;
    uint32_t inCard_ = 0;     ///< characters behind text_ that only the card has
    bool isAsThere_ = false;  ///< the card has the text as it is

    std::unordered_map<std::string, KnownName> names_;
    std::array<KnownName*, 512> recentNames_{};
    KnownName* latestName_ = nullptr;
    std::set<std::u16string, std::less<>> nameSpaces_;
    std::vector<Declaration> declarations_;
    std::unordered_map<std::u16string_view, size_t> innermost_;  ///< by prefix: number of its declaration, from 1
    uint64_t scope_ = 1;                                         ///< another number whenever declarations come or go

    std::vector<const KnownName*> open_;
    std::vector<OpenAttribute> found_;
    std::vector<Attribute> attributes_;
    std::u16string values_;

    size_t eventCount_ = 0;
    uint32_t rootEnd_ = 0;
};

}  // namespace weft::xml
