#include "java/studiolink/records.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "host/system_codepage.h"
#include "host/texts.h"

namespace weft::studio {
namespace {

using Kind = RecordField::Kind;

constexpr const char* kText = "Ljava/lang/String;";

int64_t LoadNumber(const void* record, size_t offset, size_t size) {
    const auto* at = static_cast<const char*>(record) + offset;
    if (size == sizeof(uint8_t)) return *reinterpret_cast<const uint8_t*>(at);
    if (size == sizeof(uint16_t)) return *reinterpret_cast<const uint16_t*>(at);
    return *reinterpret_cast<const int32_t*>(at);
}
void StoreNumber(void* record, size_t offset, size_t size, int64_t value) {
    auto* at = static_cast<char*>(record) + offset;
    if (size == sizeof(uint8_t)) {
        *reinterpret_cast<uint8_t*>(at) = static_cast<uint8_t>(value);
    } else if (size == sizeof(uint16_t)) {
        *reinterpret_cast<uint16_t*>(at) = static_cast<uint16_t>(value);
    } else {
        *reinterpret_cast<int32_t*>(at) = static_cast<int32_t>(value);
    }
}
char*& PointerAt(void* record, size_t offset) {
    return *reinterpret_cast<char**>(static_cast<char*>(record) + offset);
}

/// Null when the object has no such field.
jfieldID FindField(JavaFrame& java, jobject object, const char* name, const char* signature) {
    const jfieldID field = java.Env()->GetFieldID(java.Env()->GetObjectClass(object), name, signature);
    java.Env()->ExceptionClear();
    return field;
}

template <class Value>
void SetIfThere(JavaFrame& java, jobject object, const char* name, const char* signature, Value value) {
    const jfieldID field = FindField(java, object, name, signature);
    if (field) (java.Env()->*JavaValue<Value>::kSet)(object, field, value);
}
template <class Value>
Value GetIfThere(JavaFrame& java, jobject object, const char* name, const char* signature, Value otherwise) {
    const jfieldID field = FindField(java, object, name, signature);
    return field ? Value((java.Env()->*JavaValue<Value>::kGet)(object, field)) : otherwise;
}

std::string_view TextAt(const void* record, const RecordField& field) {
    const char* at = static_cast<const char*>(record) + field.offset;
    if (field.kind == Kind::InlineText || field.kind == Kind::SystemText) return TextView(at, field.size);
    return TextView(*reinterpret_cast<char* const*>(at));
}

std::u16string Widened(std::string_view codes) {
    std::u16string wide;
    for (const char code : codes) wide += static_cast<char16_t>(static_cast<uint8_t>(code));
    return wide;
}

/// From the array, or as they were got.
std::string Codes(JavaFrame& java, jobject object, const char* name) {
    const auto array = static_cast<jcharArray>(GetIfThere<jobject>(java, object, "array", "[C", nullptr));
    std::u16string wide(array ? static_cast<size_t>(java.Env()->GetArrayLength(array)) : 0, u'\0');
    if (array) {
        java.Env()->GetCharArrayRegion(array, 0, jsize(wide.size()), reinterpret_cast<jchar*>(wide.data()));
    } else {
        wide =
            FromJavaText16(java.Env(), static_cast<jstring>(GetIfThere<jobject>(java, object, name, kText, nullptr)));
    }
    std::string codes;
    for (const char16_t code : wide) codes += static_cast<char>(static_cast<uint8_t>(code));
    return codes;
}

std::u16string ShownText(const void* record, const RecordField& field) {
    const std::string_view text = TextAt(record, field);
    if (field.kind == Kind::Codes) return Widened(text);
    return field.kind == Kind::SystemText ? SystemTextToUtf16(text) : ToUtf16(text);
}

void StoreLength(JavaFrame& java, jobject object, void* record, const RecordField& field, size_t size,
                 TextLengths lengths) {
    if (!field.lengthName) return;
    auto length = static_cast<int64_t>(size);
    if (lengths == TextLengths::FromJava)
        length = std::clamp<int64_t>(GetIfThere<jint>(java, object, field.lengthName, "I", 0), 0, length);
    StoreNumber(record, field.lengthOffset, field.lengthSize, length);
}

/// A text that Java has as it was told keeps its bytes.
bool ReadInlineText(JavaFrame& java, jobject object, void* record, const RecordField& field) {
    const jfieldID id = FindField(java, object, field.name, kText);
    if (!id) return true;
    const std::u16string wide =
        FromJavaText16(java.Env(), static_cast<jstring>(java.Env()->GetObjectField(object, id)));
    if (wide == ShownText(record, field)) return true;
    const std::string text = field.kind == Kind::SystemText ? Utf16ToSystemText(wide) : ToUtf8(wide);
    if (text.size() >= field.size) return false;
    char* at = static_cast<char*>(record) + field.offset;
    std::memset(at, 0, field.size);
    text.copy(at, text.size());
    return true;
}

/// What the libraries keep and a length can tell, with the zero.
size_t LongestText(const RecordField& field) {
    return field.lengthSize > sizeof(uint16_t) ? 0x10000 : 0x7FFE;
}

}  // namespace

char* RecordTexts::Keep(std::string_view text, size_t room) {
    Block& block = texts_.emplace_back(std::max(text.size(), room) + 1);
    text.copy(block.As<char>(), text.size());
    return block.As<char>();
}

void RecordTexts::Prepare(void* record, std::span<const RecordField> fields) {
    for (const RecordField& field : fields) {
        if (field.kind == Kind::Nested) Prepare(static_cast<char*>(record) + field.offset, field.parts);
        if (field.kind != Kind::Text && field.kind != Kind::Codes) continue;
        const size_t room = LongestText(field);
        PointerAt(record, field.offset) = Keep(field.start, room);
        StoreNumber(record, field.lengthOffset, field.lengthSize, *field.start ? std::strlen(field.start) : room);
    }
}

bool RecordTexts::ReadText(JavaFrame& java, jobject object, void* record, const RecordField& field,
                           TextLengths lengths) {
    const std::string text =
        field.kind == Kind::Codes
            ? Codes(java, object, field.name)
            : FromJavaText(java.Env(),
                           static_cast<jstring>(GetIfThere<jobject>(java, object, field.name, kText, nullptr)));
    if (text.size() >= LongestText(field)) return false;  // nobody could get it back
    PointerAt(record, field.offset) = Keep(text, 0);
    StoreLength(java, object, record, field, text.size(), field.kind == Kind::Codes ? TextLengths::FromJava : lengths);
    return true;
}

/// A field that the object lacks leaves the record's text as it is.
void RecordTexts::ReadWideText(JavaFrame& java, jobject object, void* record, const RecordField& field) {
    const jfieldID id = FindField(java, object, field.name, kText);
    if (!id) return;
    const std::u16string text =
        FromJavaText16(java.Env(), static_cast<jstring>(java.Env()->GetObjectField(object, id)));
    PointerAt(record, field.offset) =
        texts_.emplace_back(Block::CopyOf(text.c_str(), (text.size() + 1) * sizeof text[0])).As<char>();
}

bool RecordTexts::Read(JavaFrame& outer, jobject object, void* record, std::span<const RecordField> fields,
                       TextLengths lengths) {
    for (const RecordField& field : fields) {
        JavaFrame java(outer.Env());
        const auto store = [&](int64_t value) { StoreNumber(record, field.offset, field.size, value); };
        const int64_t before =
            field.size <= sizeof(int32_t) ? LoadNumber(record, field.offset, field.size) : int64_t{0};
        switch (field.kind) {
            case Kind::Flag:
                if (GetIfThere<bool>(java, object, field.name, "Z", before != 0) != (before != 0)) store(before == 0);
                break;
            case Kind::Byte: {
                const jbyte value = GetIfThere<jbyte>(java, object, field.name, "B", jbyte(before));
                if (value != jbyte(before)) store(static_cast<uint8_t>(value));
                break;
            }
            case Kind::Number:
                store(GetIfThere<jint>(java, object, field.name, "I", jint(before)));
                break;
            case Kind::Text:
            case Kind::Codes:
                if (!ReadText(java, object, record, field, lengths)) return false;
                break;
            case Kind::WideText:
                ReadWideText(java, object, record, field);
                break;
            case Kind::InlineText:
            case Kind::SystemText:
                if (!ReadInlineText(java, object, record, field)) return false;
                StoreLength(java, object, record, field, TextAt(record, field).size(), lengths);
                break;
            case Kind::Nested: {
                const jobject part = GetIfThere<jobject>(java, object, field.name, field.signature, nullptr);
                void* at = static_cast<char*>(record) + field.offset;
                if (part && !Read(java, part, at, field.parts, lengths)) return false;
                break;
            }
        }
    }
    return true;
}

void RecordTexts::Write(JavaFrame& outer, jobject object, const void* record, std::span<const RecordField> fields) {
    for (const RecordField& field : fields) {
        JavaFrame java(outer.Env());
        const int64_t number =
            field.size <= sizeof(int32_t) ? LoadNumber(record, field.offset, field.size) : int64_t{0};
        switch (field.kind) {
            case Kind::Flag:
                SetIfThere<bool>(java, object, field.name, "Z", number != 0);
                break;
            case Kind::Byte:
                SetIfThere<jbyte>(java, object, field.name, "B", jbyte(number));
                break;
            case Kind::Number:
                SetIfThere<jint>(java, object, field.name, "I", jint(number));
                break;
            case Kind::Text:
            case Kind::Codes:
            case Kind::InlineText:
            case Kind::SystemText:
                SetIfThere<jobject>(java, object, field.name, kText, java.ToJava(ShownText(record, field)));
                if (field.lengthName)
                    SetIfThere<jint>(java, object, field.lengthName, "I", jint(TextAt(record, field).size()));
                break;
            case Kind::WideText: {
                const auto* text =
                    reinterpret_cast<const char16_t*>(PointerAt(const_cast<void*>(record), field.offset));
                SetIfThere<jobject>(java, object, field.name, kText, java.ToJava(TextView(text)));
                break;
            }
            case Kind::Nested: {
                const jobject part = GetIfThere<jobject>(java, object, field.name, field.signature, nullptr);
                if (part) Write(java, part, static_cast<const char*>(record) + field.offset, field.parts);
                break;
            }
        }
    }
}

}  // namespace weft::studio
