#include "design/compiler/model/source_tree.h"

#include <algorithm>

#include "host/blocks.h"
#include "host/texts.h"

namespace weft::compiler {
namespace {

SyntaxObject ReadSyntax(const StructControlCharEx& record) {
    SyntaxObject object;
    object.isVariable = record.bTypeName != 0;
    object.item = record.hType;
    object.text = TextView(object.isVariable ? record.byOutput : record.byInput);
    object.takesLast = !record.bFind;
    object.ignoresCase = record.bIgnorecase != 0;
    object.language = record.byLanguage;
    object.charset = record.byCharSet;
    object.emptyFlags = record.byEmptyFlags;
    return object;
}

}  // namespace

SourceTree::SourceTree(std::string path, TypeTreeHandle tree, Handle ownership)
    : file(std::move(path)), handle(tree), ownership_(ownership) {
    GetLanguageAttributes(handle, &language);
    compiled.resize(GetMaxHType(handle) + size_t{1});
}

SourceTree::~SourceTree() {
    if (ownership_ == Handle::Owned) CloseTypeDB(handle);
}

std::optional<StructTypeInfo> SourceTree::Info(uint16_t type) const {
    StructTypeInfo info{};
    return GetTypeInfo(handle, type, &info) ? std::optional(info) : std::nullopt;
}

std::u16string SourceTree::Name(uint16_t type) const {
    constexpr uint16_t kSize = 1024;
    char16_t name[kSize + 1] = {};
    GetTypeNameEx(handle, type, name, kSize);
    return name;
}

std::u16string SourceTree::FullName(uint16_t type) const {
    constexpr uint16_t kSize = 0x7FFF;
    std::u16string name(kSize + size_t{1}, u'\0');
    GetReversePathNameEx(handle, type, name.data(), kSize);
    return name.c_str();
}

std::vector<uint16_t> SourceTree::Subtypes(uint16_t type) const {
    std::vector<uint16_t> types;
    for (uint16_t next = GetFirstSubType(handle, type); next != 0; next = GetNextSiblingType(handle, next)) {
        if (types.size() == compiled.size()) break;
        types.push_back(next);
    }
    return types;
}

std::vector<uint16_t> SourceTree::Route(uint16_t context, const std::u16string& name) const {
    constexpr size_t kTarget = 2, kCount = 4, kFirst = 5;
    const Block area = Block::Adopt(GetEllipsisWorkAreaEx(handle, name.c_str(), context));
    if (!area) return {};
    const uint16_t* words = area.As<uint16_t>();
    const size_t count = std::min<size_t>(words[kCount], area.Size() / sizeof(uint16_t) - kFirst);
    std::vector<uint16_t> types;
    for (size_t i = 1; i < count; ++i) types.push_back(words[kFirst + i]);  // the first one is the context
    types.push_back(words[kTarget]);
    return types;
}

std::vector<uint16_t> SourceTree::Inside(uint16_t context, const std::u16string& name) const {
    std::vector<uint16_t> types(compiled.size());
    const auto room = static_cast<uint16_t>(types.size());
    types.resize(std::min(room, FindTypesInsideEx(handle, name.c_str(), context, types.data(), room)));
    return types;
}

std::optional<SyntaxObject> SourceTree::Control(uint16_t type, ControlKind kind) const {
    TextBuffers buffers;
    StructControlCharEx record{};
    buffers.LendTo(record);
    if (!GetControlEx(handle, type, kind, &record)) return std::nullopt;
    return ReadSyntax(record);
}

std::optional<Delimiter> SourceTree::DelimiterOf(uint16_t group) const {
    TextBuffers buffers;
    StructDelimitedAttributesEx record{};
    buffers.LendTo(record.ccDelimiter);
    record.lpszComment = buffers.Next();
    record.nCommentLen = TextBuffers::kBytes;
    if (!GetDelimitedAttributesEx(handle, group, &record)) return std::nullopt;
    return Delimiter{ReadSyntax(record.ccDelimiter), record.byDelimiterLoc, record.bPlaceHolder != 0,
                     record.hCommentType};
}

std::vector<Component> SourceTree::Components(uint16_t group) const {
    std::vector<Component> components(GetComponentCount(handle, group));
    TextBuffers buffers;
    StructComponentEx record{};
    record.lpszComponent = buffers.Next();
    record.lpszRule = buffers.Next();
    for (size_t i = 0; i < components.size(); ++i) {
        record.nMaxComponent = record.nMaxRule = TextBuffers::kBytes;
        record.lpszComponent[0] = record.lpszRule[0] = u'\0';
        if (!GetComponentEx(handle, group, static_cast<uint16_t>(i), &record)) continue;
        components[i] = {record.lpszComponent,
                         record.lpszRule,
                         record.hType,
                         record.lMin,
                         record.lMax,
                         record.bIDFlag != 0,
                         record.bRecover != 0,
                         record.bSized != 0,
                         record.bIncludeSelf != 0,
                         record.bInitDistinguish != 0,
                         record.bContDistinguish != 0};
    }
    return components;
}

std::vector<Restriction> SourceTree::Restrictions(uint16_t item) const {
    std::vector<Restriction> restrictions;
    auto record = std::make_unique<StructMemberEx>();
    for (uint16_t i = 0; i < GetMemberCount(handle, item); ++i) {
        *record = {};
        if (!GetMemberEx(handle, item, i, record.get())) break;
        restrictions.push_back({std::u16string(TextView(record->member, StructMemberEx::kCapacity)),
                                std::u16string(TextView(record->member2, StructMemberEx::kCapacity)),
                                record->excludeLowLimit != 0, record->excludeHighLimit != 0});
    }
    return restrictions;
}

std::vector<uint8_t> SourceTree::ParsedRule(uint16_t group, size_t component) const {
    uint8_t* rule = nullptr;
    const uint16_t size = GetParsedRule(handle, group, static_cast<uint16_t>(component), &rule);
    const Block block = Block::Adopt(rule);
    return size == 0 ? std::vector<uint8_t>() : std::vector<uint8_t>(rule, rule + size);
}

std::u16string SourceTree::TypeString(uint16_t type, uint16_t kind) const {
    std::u16string text;
    for (uint16_t size : {uint16_t{3000}, uint16_t{0xFFFE}}) {
        text.assign(size + size_t{1}, u'\0');
        const int32_t bytes = GetTypeStringEx(handle, type, kind, text.data(), size);
        if (bytes >= 0) break;
    }
    return text.c_str();
}

}  // namespace weft::compiler
