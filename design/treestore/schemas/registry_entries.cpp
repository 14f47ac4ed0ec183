// The exported entries for trees that the schema registry keeps itself. The ordinary entries come here for their
// handles.

#include "design/treestore/schemas/java_records.h"
#include "design/treestore/schemas/kept_trees.h"
#include "design/treestore/schemas/registry.h"
#include "design/treestore/schemas/schema_files.h"

using namespace weft;
using namespace weft::treestore;

namespace {

/// The signature of a method that takes this many ints.
template <class... Numbers>
std::string Signature(const char* result, const Numbers&...) {
    // Only the count of the numbers matters, not their types or values: two of them and the result
    // "I" give "(II)I".
    return "(" + std::string(sizeof...(Numbers), 'I') + ")" + result;
}

// Each number travels as a Java int, whatever its type here, so the Java method must declare ints
// throughout. The answer is cast back to Result. When there is no registry or the call throws,
// AskKeptTree gives 0, which looks the same as an answer of 0.
template <class Result, class... Numbers>
Result AskNumber(const char* method, const Numbers&... numbers) {
    return AskKeptTree([&](JavaFrame& java, jobject registry) {
        return static_cast<Result>(
            java.Call<jint>(registry, method, Signature("I", numbers...).c_str(), static_cast<jint>(numbers)...));
    });
}

/// Null without a text.
template <class... Numbers>
std::optional<std::u16string> AskText(const char* method, const Numbers&... numbers) {
    return AskKeptTree([&](JavaFrame& java, jobject registry) -> std::optional<std::u16string> {
        const auto text = java.Call<jstring>(registry, method, Signature("Ljava/lang/String;", numbers...).c_str(),
                                             static_cast<jint>(numbers)...);
        // No text from Java and a failed call both end as an empty optional; an empty text stays a
        // text.
        if (!text) return std::nullopt;
        return FromJavaText16(java.Env(), text);
    });
}

/// `capacity` counts characters, the zero among them.
char16_t* GiveName(char16_t* buffer, size_t capacity, const std::optional<std::u16string>& name) {
    // Null tells the callers that nothing was written; several of them turn it into their own 0.
    // The buffer is then left as it was.
    if (!buffer || !name || capacity == 0) return nullptr;
    CopyText(buffer, capacity, *name);
    return buffer;
}

void GiveMessage(char16_t* buffer, uint32_t bytes, const std::optional<std::u16string>& text) {
    // The entries for messages count bytes, GiveName counts characters: 512 bytes are 256. An odd
    // last byte is not used. Without a text the buffer keeps its contents.
    GiveName(buffer, bytes / sizeof(char16_t), text);
}

// Records are called in Java as here: GetMember gives a StructMember.
std::string NameOf(const StructTypeInfo&) {
    // Written out because this record is no template over the character type, as those below are.
    return "TypeInfo";
}
// One overload serves the narrow and the wide form of a record, since both come from the same Java
// class. The macro's argument becomes the name, so RECORD(Member) gives "Member".
#define RECORD(name)                        \
    template <class Char>                   \
    std::string NameOf(const name<Char>&) { \
        return #name;                       \
    }
RECORD(Component)
RECORD(Member)
RECORD(TextAttributes)
RECORD(NumberAttributes)
RECORD(DateTimeAttributes)
RECORD(ImpliedAttributes)
#undef RECORD

std::string AskXmlNames(TypeTreeHandle tree, uint16_t type, uint8_t isBigEndian) {
    // The byte order is a Java byte, so the signature is spelled out; Signature can only make
    // ints. A failed call gives an empty string.
    return AskKeptTree([&](JavaFrame& java, jobject registry) {
        return FromJavaBytes(java.Env(),
                             java.Call<jbyteArray>(registry, "GetTypeXmlNames", "(IIB)[B", static_cast<jint>(tree),
                                                   static_cast<jint>(type), static_cast<jbyte>(isBigEndian)));
    });
}

}  // namespace

template <class Record, class... Position>
int weft::treestore::GetKept(TypeTreeHandle tree, uint16_t type, Record* record, Position... position) {
    // Nothing is asked for type 0 or without a record.
    if (type == 0 || !record) return 0;
    return AskKeptTree([&](JavaFrame& java, jobject registry) {
        // The record's type alone chooses the method, its result class and its signature. For a
        // member that is GetMember, returning StructMember, with "(III)" for tree, type and
        // position; a record without a position has "(II)".
        const std::string name = NameOf(*record);
        const std::string result = "Lcom/korvane/skyloom/kyx/typeTree/jni/Struct" + name + ";";
        const auto object = java.Call<jobject>(
            registry, ("Get" + name).c_str(), Signature(result.c_str(), tree, type, position...).c_str(),
            static_cast<jint>(tree), static_cast<jint>(type), static_cast<jint>(position)...);
        // Without an object the record is not touched, and the caller gets 0.
        if (!object) return 0;
        FieldsInto fields(java, object);
        Describe(*record, fields);
        return 1;
    });
}
// The header only declares the template, so other files link against these instances. A further
// record that they ask for needs a line here; the records that the entries below use are
// instantiated by those calls.
template int weft::treestore::GetKept(TypeTreeHandle, uint16_t, StructComponent*, uint16_t);
template int weft::treestore::GetKept(TypeTreeHandle, uint16_t, StructMember*, uint16_t);
template int weft::treestore::GetKept(TypeTreeHandle, uint16_t, StructTextAttributes*);
template int weft::treestore::GetKept(TypeTreeHandle, uint16_t, StructNumberAttributes*);
template int weft::treestore::GetKept(TypeTreeHandle, uint16_t, StructDateTimeAttributes*);

std::optional<std::string> weft::treestore::RegistryFileName(TypeTreeHandle tree) {
    const std::optional<std::u16string> name = AskText("GetTreeFileName", tree);
    // An empty optional means that the registry had no name to give, which callers can tell from
    // an empty name.
    return name ? std::optional(ToUtf8(*name)) : std::nullopt;
}

extern "C" {

int __CloseTypeDB(TypeTreeHandle tree) {
    return AskKeptTree([&](JavaFrame& java, jobject registry) -> int {
        // Java answers with a boolean, hence the Z; it becomes 1 or 0. Without a registry the
        // answer is 0 as well.
        return java.Call<bool>(registry, "CloseTypeDB", "(I)Z", static_cast<jint>(tree));
    });
}

uint16_t __TDBGetLastError(TypeTreeHandle tree) {
    // Exceptions from the registry are swallowed on the way here, so after a failed call this code
    // is what can still tell the reason.
    return AskNumber<uint16_t>("GetLastError", tree);
}
uint16_t __TDBGetLastWarning(TypeTreeHandle tree) {
    return AskNumber<uint16_t>("GetLastWarning", tree);
}
void __TDBGetErrorMessage(uint32_t code, char16_t* buffer, uint32_t bytes) {
    // The code alone selects the message, with no tree, yet a registry must already have been
    // made; otherwise the buffer is left alone.
    GiveMessage(buffer, bytes, AskText("GetErrorMessage", code));
}
void __TDBGetWarningMessage(uint32_t code, char16_t* buffer, uint32_t bytes) {
    GiveMessage(buffer, bytes, AskText("GetWarningMessage", code));
}

uint16_t __GetRootTypeHandle(TypeTreeHandle tree) {
    return AskNumber<uint16_t>("GetRootTypeHandle", tree);
}
uint16_t __GetMaxHType(TypeTreeHandle tree) {
    return AskNumber<uint16_t>("GetMaxHType", tree);
}
uint16_t __GetTypeCount(TypeTreeHandle tree) {
    return AskNumber<uint16_t>("GetTypeCount", tree);
}
uint16_t __GetSubTypeCount(TypeTreeHandle tree, uint16_t type) {
    return AskNumber<uint16_t>("GetSubTypeCount", tree, type);
}
uint16_t __GetCommentHandle(TypeTreeHandle tree, uint16_t type) {
    return AskNumber<uint16_t>("GetCommentHandle", tree, type);
}
uint16_t __GetComponentCount(TypeTreeHandle tree, uint16_t type) {
    return AskNumber<uint16_t>("GetComponentCount", tree, type);
}
uint16_t __GetParentType(TypeTreeHandle tree, uint16_t type) {
    return AskNumber<uint16_t>("GetParentType", tree, type);
}
uint16_t __GetFirstSubType(TypeTreeHandle tree, uint16_t type) {
    return AskNumber<uint16_t>("GetFirstSubType", tree, type);
}
uint16_t __GetNextSiblingType(TypeTreeHandle tree, uint16_t type) {
    return AskNumber<uint16_t>("GetNextSiblingType", tree, type);
}
uint16_t __GetMemberCount(TypeTreeHandle tree, uint16_t type) {
    return AskNumber<uint16_t>("GetMemberCount", tree, type);
}

uint16_t __GetTypeHandleEx(TypeTreeHandle tree, const char16_t* path) {
    const std::u16string text(TextView(path));
    // An empty path names no type, so Java is not asked.
    if (text.empty()) return 0;
    return AskKeptTree([&](JavaFrame& java, jobject registry) {
        return static_cast<uint16_t>(
            java.Call<jint>(registry, "GetTypeHandle", "(ILjava/lang/String;)I", static_cast<jint>(tree), text));
    });
}

uint16_t __GetTypeHandleFromComponentEx(TypeTreeHandle tree, uint16_t group, const char16_t* name, int check) {
    const std::u16string text(TextView(name));
    if (text.empty()) return 0;
    return AskKeptTree([&](JavaFrame& java, jobject registry) {
        // The signature mixes ints, a text and a boolean, so it is written by hand and must follow
        // the order of the arguments. Any `check` other than 0 counts as true.
        return static_cast<uint16_t>(java.Call<jint>(registry, "GetTypeHandleFromComponent", "(IILjava/lang/String;Z)I",
                                                     static_cast<jint>(tree), static_cast<jint>(group), text,
                                                     check != 0));
    });
}

int32_t __GetComponentName(TypeTreeHandle tree, uint16_t type, uint16_t position, char16_t* buffer) {
    const std::optional<std::u16string> name = AskText("GetComponentName", tree, type, position);
    if (!GiveName(buffer, RoomOf(buffer, kTreeTextBuffer) / sizeof(char16_t), name)) return 0;
    // The size is in bytes and includes the closing zero: a name of 4 characters gives 10. It is
    // the size of the whole name, and 0 stands for no name.
    return static_cast<int32_t>((name->size() + 1) * sizeof(char16_t));
}

char16_t* __GetTypeNameEx(TypeTreeHandle tree, uint16_t type, char16_t* buffer, uint16_t capacity) {
    // Here and in the two entries below the capacity counts characters, not bytes. Null comes back
    // when there is no name or no room.
    return GiveName(buffer, capacity, AskText("GetTypeName", tree, type));
}
char16_t* __GetPathNameEx(TypeTreeHandle tree, uint16_t type, char16_t* buffer, uint16_t capacity) {
    return GiveName(buffer, capacity, AskText("GetPathName", tree, type));
}
char16_t* __GetReversePathNameEx(TypeTreeHandle tree, uint16_t type, char16_t* buffer, uint16_t capacity) {
    return GiveName(buffer, capacity, AskText("GetReversePathName", tree, type));
}

int32_t __GetTypeStringEx(TypeTreeHandle tree, uint16_t type, uint16_t kind, char16_t* buffer, uint32_t bytes,
                          uint8_t isBigEndian) {
    if (kind == kStringXmlFirst) {
        const std::string names = AskXmlNames(tree, type, isBigEndian);
        const auto size = static_cast<int32_t>(names.size());
        // XML names are bytes without a closing zero, so they may fill the buffer exactly. If they
        // do not fit or there is no buffer, nothing is written, and the negative result tells the
        // size needed.
        if (!buffer || names.size() > bytes) return -size;
        names.copy(reinterpret_cast<char*>(buffer), names.size());
        return size;
    }
    const std::optional<std::u16string> text = AskText("GetTypeString", tree, type, kind);
    if (!GiveName(buffer, bytes / sizeof(char16_t), text)) return 0;
    const size_t size = text->size() * sizeof(char16_t);
    // The size leaves out the closing zero, but the buffer needs room for it. "abc" has 6 bytes: a
    // buffer of 8 gives 6, while one of 6 gives -6, which tells that the text did not fit.
    const bool isWhole = size + sizeof(char16_t) <= bytes;
    return isWhole ? static_cast<int32_t>(size) : -static_cast<int32_t>(size);
}

int32_t __GetTypeXmlNames(TypeTreeHandle tree, uint16_t type, uint8_t** block, uint32_t capacity, uint8_t isBigEndian) {
    const std::string names = AskXmlNames(tree, type, isBigEndian);
    if (!block || names.empty()) return 0;
    // Without a block the caller gets a new one of exactly the size of the names. A given block
    // stays in use while its capacity suffices and is enlarged otherwise, so the pointer may
    // change and the caller must go on with the one in `block`.
    if (!*block) {
        *block = static_cast<uint8_t*>(BlockAlloc(names.size()));
    } else if (capacity < names.size()) {
        // The result goes into a pointer of its own first: on failure `block` still holds the
        // caller's old pointer, which would be lost otherwise.
        void* const larger = BlockRealloc(*block, names.size());
        if (!larger) return 0;
        *block = static_cast<uint8_t*>(larger);
    }
    if (!*block) return 0;
    names.copy(reinterpret_cast<char*>(*block), names.size());
    // This counts the bytes of the names, not the size of the block, which can be larger when the
    // caller's own was used.
    return static_cast<int32_t>(names.size());
}

int __GetTypeInfo(TypeTreeHandle tree, uint16_t type, StructTypeInfo* record) {
    return GetKept(tree, type, record);
}
int __GetComponentEx(TypeTreeHandle tree, uint16_t type, uint16_t position, StructComponentEx* record) {
    // The position goes last, as in the Java method, because GetKept builds the signature and the
    // arguments in this order.
    return GetKept(tree, type, record, position);
}
int __GetMemberEx(TypeTreeHandle tree, uint16_t type, uint16_t position, StructMemberEx* record) {
    return GetKept(tree, type, record, position);
}
int __GetTextAttributesEx(TypeTreeHandle tree, uint16_t type, StructTextAttributesEx* record) {
    return GetKept(tree, type, record);
}
int __GetNumberAttributesEx(TypeTreeHandle tree, uint16_t type, StructNumberAttributesEx* record) {
    return GetKept(tree, type, record);
}
int __GetDateTimeAttributesEx(TypeTreeHandle tree, uint16_t type, StructDateTimeAttributesEx* record) {
    return GetKept(tree, type, record);
}
int __GetImpliedAttributesEx(TypeTreeHandle tree, uint16_t type, StructImpliedAttributesEx* record) {
    return GetKept(tree, type, record);
}
int __GetControlEx(TypeTreeHandle, uint16_t, uint16_t, StructControlCharEx*) {
    // The registry is not asked for control characters: the answer is 0 for each tree, and the
    // record stays as it was.
    return 0;
}

TypeTreeHandle __OpenTypeDBEx(const char16_t* path, uint32_t) {
    // The number after the path is not used. The path goes on as UTF-8, and the handle is whatever
    // OpenSchema gives.
    return OpenSchema(ToUtf8(TextView(path)));
}

}  // extern "C"
