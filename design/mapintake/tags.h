// Walks through a document in UTF-8 from tag to tag. The document need not be well-formed.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace weft::mapintake {

/// The document says something that an import cannot go on with.
struct Refused {
    std::string reason;
};

/// <Name.Variant first="1" second="2"/>, or the end of an element.
struct Tag {
    std::string_view name;     ///< up to the dot; of an end with its "/"
    std::string_view variant;  ///< behind the dot
    struct Attribute {
        std::string_view name;
        std::string value;
    };
    std::vector<Attribute> attributes;
    bool isEmpty = false;  ///< nothing stands inside, and no end follows

    bool EndsElement() const { return name.starts_with('/'); }
    /// Empty when there is none.
    const std::string& operator[](size_t position) const;
    const std::string& operator[](std::string_view attribute) const;
    bool Has(std::string_view attribute) const;
};

class TagReader {
  public:
    explicit TagReader(std::string_view document) : document_(document), left_(document) {}

    /// Where it has come to, from 1.
    size_t Line() const;

    /// Behind the XML declaration and the document type, which both must be there.
    void SkipProlog();
    /// The next tag; what stands before it and comments are skipped.
    Tag Next();
    /// What the element of this tag holds, up to the next end of an element.
    std::string Text(const Tag&);
    /// The same of an object's name or a rule, which may hold anything but the end of such an element.
    std::string RuleText(const Tag&);

  private:
    std::string_view document_, left_;
};

/// An unsigned number that may have been written as a negative one; 0 for other texts.
uint32_t Number(std::string_view text);

}  // namespace weft::mapintake
