// What an XML file says in its tags, for designers who look at schemas: the prefixes of namespaces, and attributes by
// the names of their elements.
//
//     const std::shared_ptr<const XmlFile> schema = XmlFile::Read("orders.xsd");
//     for (const auto& [prefix, nameSpace] : schema->Namespaces()) ...
//
// Nothing that the file names is opened.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace weft::xml {

class XmlFile {
  public:
    struct Namespace {
        std::u16string prefix, name;
    };

    /// Null when the file is not well-formed, or not there.
    static std::shared_ptr<const XmlFile> Read(const std::string& path);

    /// Each once, as they are declared.
    const std::vector<Namespace>& Namespaces() const { return namespaces_; }
    /// Of all elements that have the attribute. Names match with their prefix, or without any.
    std::vector<std::u16string_view> Values(std::u16string_view element, std::u16string_view attribute) const;
    /// Empty for the namespace without a prefix, and for one that the file does not declare.
    std::u16string_view PrefixOf(std::u16string_view nameSpace) const;

  private:
    class Reader;
    struct Attribute {
        std::u16string element, name, value;
    };

    std::vector<Namespace> namespaces_;
    std::map<std::u16string, std::u16string, std::less<>> prefixes_;  ///< the first one of each namespace
    std::vector<Attribute> attributes_;
};

}  // namespace weft::xml
