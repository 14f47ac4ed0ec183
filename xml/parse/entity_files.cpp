#include "xml/parse/entity_files.h"

#include <algorithm>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/framework/URLInputSource.hpp>
#include <xercesc/util/XMLResourceIdentifier.hpp>
#include <xercesc/util/XMLURL.hpp>
#include <xercesc/validators/DTD/DTDAttDef.hpp>

#include "host/files.h"
#include "host/paths.h"
#include "host/texts.h"
#include "xml/parse/schema_text.h"

namespace weft::xml {
namespace {

constexpr std::string_view kFileScheme = "file:";

bool HasScheme(std::string_view path) {
    const size_t colon = path.find(':');
    return colon != path.npos && colon > 1 && path.find_first_of("/\\") > colon;
}

/// The parser expands names to URLs of its own when it can.
std::string PathOf(std::string_view name) {
    if (!name.starts_with(kFileScheme)) return std::string(name);
    name.remove_prefix(kFileScheme.size());
    if (name.starts_with("//")) name.remove_prefix(std::min(name.find('/', 2), name.size()));
    std::string path;
    for (size_t i = 0; i < name.size(); ++i) {
        const auto digit = [&](size_t at) {
            const char c = at < name.size() ? UpperAscii(name[at]) : '\0';
            return c >= '0' && c <= '9' ? c - '0' : c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
        };
        if (name[i] == '%' && digit(i + 1) >= 0 && digit(i + 2) >= 0) {
            path += static_cast<char>(digit(i + 1) * 16 + digit(i + 2));
            i += 2;
        } else {
            path += name[i];
        }
    }
    return path;
}

/// What a schema takes in from the network was kept beside it when its types were read: java/classes/typesdb.
std::string NameOfKept(std::string_view address) {
    constexpr std::string_view kHex = "0123456789ABCDEF";
    std::string name;
    for (const char c : address.substr(address.find("://") + 3)) {
        const bool isPlain = (c >= '0' && c <= '9') || (UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z') || c == '.' ||
                             c == '-';
        const auto byte = static_cast<unsigned char>(c);
        if (isPlain) {
            name += c;
        } else if (c == '/') {
            name += '_';
        } else {
            name.append({'%', kHex[byte >> 4], kHex[byte & 0x0F]});
        }
    }
    return name;
}

std::string FolderOf(std::string_view path) {
    return std::string(SplitPath(path).folder);
}

/// A map that moved to another machine may have its schemas beside it.
std::string FindFile(std::string_view path, std::string_view folder) {
    const std::string file = AbsolutePath(path, folder);
    if (!IsAbsolutePath(path) || FileExists(file)) return file;
    const std::string beside = AbsolutePath(SplitPath(path).Name(), folder);
    return FileExists(beside) ? beside : file;
}

}  // namespace

std::vector<SchemaLocation> SchemaLocation::Read(std::string_view text, std::string_view folder) {
    constexpr std::string_view kBlanks = " \t\r\n";
    const auto withoutBlanks = [&](std::string_view from) {
        from.remove_prefix(std::min(from.find_first_not_of(kBlanks), from.size()));
        return from.substr(0, from.find_last_not_of(kBlanks) + 1);
    };
    const auto locate = [&](std::string_view name, std::string_view file) {
        const std::string path = PathOf(file);
        return SchemaLocation{std::string(name), HasScheme(path) ? path : FindFile(path, folder)};
    };
    text = withoutBlanks(text);
    if (text.empty()) return {};

    std::vector<std::string_view> words;
    for (std::string_view rest = text; !rest.empty(); rest = withoutBlanks(rest)) {
        words.push_back(rest.substr(0, rest.find_first_of(kBlanks)));
        rest.remove_prefix(words.back().size());
    }
    std::vector<SchemaLocation> all;
    const auto isNameSpace = [](std::string_view word) { return word.find(':') != word.npos; };
    bool isList = words.size() > 2 && words.size() % 2 == 0;
    for (size_t i = 0; i < words.size(); i += 2) isList = isList && isNameSpace(words[i]);
    for (size_t i = 0; isList && i < words.size(); i += 2) all.push_back(locate(words[i], words[i + 1]));
    if (isList) return all;
    // The path itself may hold blanks.
    if (words.size() == 1) return {locate({}, text)};
    return {locate(words[0], withoutBlanks(text.substr(words[0].size())))};
}

bool SchemaLocation::IsRemote() const {
    return HasScheme(file);
}

EntityFiles::EntityFiles(std::string mapFolder, std::vector<SchemaLocation> own)
    : mapFolder_(std::move(mapFolder)), own_(std::move(own)) {}

/// Below the folder of the map or of the card's own schema, links followed.
bool EntityFiles::IsBeside(const std::string& path) const {
    const auto isIn = [&](const std::string& folder) {
        return !folder.empty() && (IsSameFile(FolderOf(path), folder) || path.starts_with(folder));
    };
    return isIn(mapFolder_) || std::ranges::any_of(own_, [&](const SchemaLocation& own) {
               return !own.IsRemote() && isIn(FolderOf(own.file));
           });
}

namespace {

std::unique_ptr<xercesc::InputSource> SourceOf(const std::string& content, const std::string& path) {
    auto bytes = std::make_unique<XMLByte[]>(content.size() + 1);  // freed by the source
    std::ranges::copy(content, bytes.get());
    return std::make_unique<xercesc::MemBufInputSource>(bytes.release(), content.size(), ToUtf16(path).c_str(), true);
}

}  // namespace

std::unique_ptr<xercesc::InputSource> EntityFiles::OpenOwn(const SchemaLocation& location) {
    lastSchema_ = location.file;
    if (location.IsRemote())
        return std::make_unique<xercesc::URLInputSource>(xercesc::XMLURL(ToUtf16(location.file).c_str()));
    std::optional<std::string> content = ReadTextFile(location.file);
    if (!content) return nullptr;
    CompleteRestrictions(*content);
    return SourceOf(*content, location.file);
}

void EntityFiles::attDef(const xercesc::DTDElementDecl&, const xercesc::DTDAttDef& attribute, const bool) {
    if (attribute.getValue()) defaultsLength_ += std::char_traits<char16_t>::length(attribute.getValue());
}

std::optional<std::string> EntityFiles::ReadKept(const std::string& address) {
    lastSchema_ = address;
    if (address.find("://") == address.npos) return std::nullopt;
    for (const SchemaLocation& own : own_) {
        const std::string file = JoinPath(FolderOf(own.file), NameOfKept(address));
        if (!own.IsRemote() && FileExists(file)) return ReadTextFile(file);
    }
    return std::nullopt;
}

xercesc::InputSource* EntityFiles::resolveEntity(xercesc::XMLResourceIdentifier* resource) {
    using Kind = xercesc::XMLResourceIdentifier;
    const auto text = [](const XMLCh* from) { return from ? ToUtf8(std::u16string_view(from)) : std::string(); };
    const bool isEntity = resource->getResourceIdentifierType() == Kind::ExternalEntity;
    const bool isSchema = !isEntity && resource->getResourceIdentifierType() != Kind::UnKnown;
    const bool isOfSchema = isSchema && resource->getResourceIdentifierType() != Kind::SchemaGrammar;
    const std::string named =
        text(isSchema && resource->getSchemaLocation() && *resource->getSchemaLocation() ? resource->getSchemaLocation()
                                                                                         : resource->getSystemId());
    const std::string base = text(resource->getBaseURI());

    const std::string name = PathOf(named);
    const std::string folder = base.empty() ? mapFolder_ : FolderOf(PathOf(base));
    const bool isRemote = HasScheme(name) || (HasScheme(folder) && !IsAbsolutePath(name));
    const std::string path = isRemote ? name : AbsolutePath(name, folder);
    const bool isOfDocument = isEntity && ObeysDocument();
    const bool isOwn = !isOfDocument && std::ranges::find(own_, path, &SchemaLocation::file) != own_.end();
    const auto isBesideRemote = [&](const SchemaLocation& own) {
        return own.IsRemote() && (path == own.file || (isOfSchema && base.starts_with(FolderOf(own.file))));
    };
    if (isRemote && !isOfDocument && std::ranges::any_of(own_, isBesideRemote))
        return new xercesc::URLInputSource(xercesc::XMLURL(ToUtf16(base).c_str(), ToUtf16(name).c_str()));

    if (isRemote && isSchema && text(resource->getNameSpace()) == "http://www.w3.org/XML/1998/namespace")
        return SourceOf(std::string(kSchemaOfXmlAttributes), path).release();

    if (isRemote && isOfSchema) {
        if (std::optional<std::string> kept = ReadKept(ToUtf8(std::u16string_view(
                xercesc::XMLURL(ToUtf16(base).c_str(), ToUtf16(name).c_str()).getURLText())))) {
            CompleteRestrictions(*kept);
            return SourceOf(*kept, lastSchema_).release();
        }
    }

    const bool isAllowed =
        !isRemote && !isOfDocument && !(isEntity && inElements_) && (isOwn || isOfSchema || IsBeside(path));
    std::optional<std::string> content;
    if (isAllowed) content = ReadTextFile(path);
    if (!content) {
        refused_.push_back(named);
        // Without its DTD a document may still be read; an entity of its text would be missing.
        if (!isEntity || inElements_ || isOwn) return nullptr;
        content.emplace();
    }
    if (isSchema) {
        CompleteRestrictions(*content);
        lastSchema_ = path;
    }
    return SourceOf(*content, path).release();
}

}  // namespace weft::xml
