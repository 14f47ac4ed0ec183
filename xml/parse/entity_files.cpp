#include "xml/parse/entity_files.h"

#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/framework/URLInputSource.hpp>
#include <xercesc/util/XMLResourceIdentifier.hpp>
#include <xercesc/util/XMLURL.hpp>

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

std::string FolderOf(std::string_view path) {
    return std::string(SplitPath(path).folder);
}

}  // namespace

SchemaLocation SchemaLocation::Read(std::string_view text, std::string_view folder) {
    constexpr std::string_view kBlanks = " \t\r\n";
    SchemaLocation location;
    const size_t begin = std::min(text.find_first_not_of(kBlanks), text.size());
    text.remove_prefix(begin);
    text = text.substr(0, text.find_last_not_of(kBlanks) + 1);
    const size_t blank = text.find_first_of(kBlanks);
    if (blank != text.npos) {
        location.name = text.substr(0, blank);
        text.remove_prefix(text.find_first_not_of(kBlanks, blank));
    }
    if (text.empty()) return location;
    const std::string path = PathOf(text);
    location.file = HasScheme(path) ? path : AbsolutePath(path, folder);
    return location;
}

bool SchemaLocation::IsRemote() const {
    return HasScheme(file);
}

std::string SchemaLocation::WithoutBlanks() const {
    std::string name;
    for (const char c : file) c == ' ' ? name += "%20" : name += c;
    return name;
}

EntityFiles::EntityFiles(std::string mapFolder, SchemaLocation own)
    : mapFolder_(std::move(mapFolder)), own_(std::move(own)) {}

/// Below the folder of the map or of the card's own schema, links followed.
bool EntityFiles::IsBeside(const std::string& path) const {
    const auto isIn = [&](const std::string& folder) {
        return !folder.empty() && (IsSameFile(FolderOf(path), folder) || path.starts_with(folder));
    };
    return isIn(mapFolder_) || (!own_.IsRemote() && isIn(FolderOf(own_.file)));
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

    const std::string name = isSchema && named == own_.WithoutBlanks() ? own_.file : PathOf(named);
    const std::string folder = base.empty() ? mapFolder_ : FolderOf(PathOf(base));
    const bool isRemote = HasScheme(name) || (HasScheme(folder) && !IsAbsolutePath(name));
    const std::string path = isRemote ? name : AbsolutePath(name, folder);
    const bool isOfDocument = isEntity && ObeysDocument();
    const bool isOwn = path == own_.file && !isOfDocument;
    if (isRemote && own_.IsRemote() && (isOwn || (isOfSchema && base.starts_with(FolderOf(own_.file)))))
        return new xercesc::URLInputSource(xercesc::XMLURL(ToUtf16(base).c_str(), ToUtf16(name).c_str()));

    const bool isAllowed =
        !isRemote && !isOfDocument && !(isEntity && inElements_) && (isOwn || isOfSchema || IsBeside(path));
    std::optional<std::string> content;
    if (isAllowed) content = ReadTextFile(path);
    if (!content) {
        missesOwn_ = missesOwn_ || isOwn;
        refused_.push_back(named);
        // Without its DTD a document may still be read; an entity of its text would be missing.
        if (!isEntity || inElements_ || isOwn) return nullptr;
        content.emplace();
    }
    if (isSchema) CompleteRestrictions(*content);
    const auto size = content->size();
    auto* bytes = static_cast<XMLByte*>(xercesc::XMLPlatformUtils::fgMemoryManager->allocate(size + 1));
    content->copy(reinterpret_cast<char*>(bytes), size);
    return new xercesc::MemBufInputSource(bytes, size, ToUtf16(path).c_str(), true);
}

}  // namespace weft::xml
