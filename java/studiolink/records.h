// Records of the design libraries and the Java objects that carry the same fields.
//
//     constexpr RecordField kFields[] = {FLAG(StructTypeInfo, bOpen), BYTE(StructTypeInfo, byClass), ...};
//
//     JavaRecord<StructTypeInfo> info(kFields);              // with room for its texts
//     if (GetTypeInfo(tree, type, &info)) info.Write(java, object);
//
// Any object will do: fields are looked for by their names, and those that it lacks are passed over. A record that
// begins with stored values keeps what Java cannot tell of them, as long as Java does not change the field.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/blocks.h"
#include "java/calls/calls.h"

namespace weft::studio {

struct RecordField {
    enum class Kind : uint8_t {
        Flag,        ///< a boolean, 32 bits wide in the record
        Byte,        ///< a byte in Java, of any width in the record
        Number,      ///< an int in Java, of any width in the record
        Text,        ///< a pointer to UTF-8
        InlineText,  ///< the bytes themselves; its length may be missing
        Codes,       ///< a pointer to bytes; a character each in Java, and an array of them on the way back
        WideText,    ///< a pointer to UTF-16 that the library allocates; null is an empty text
        SystemText,  ///< the same in the system code page
        Nested       ///< an object of its own
    };

    const char* name;
    Kind kind;
    uint16_t offset, size;
    // Of texts: their length, which is a field of its own.
    const char* lengthName = nullptr;
    uint16_t lengthOffset = 0, lengthSize = 0;
    const char* start = "";  ///< what Java gets when the library leaves the text alone
    // Of objects.
    const char* signature = nullptr;
    std::span<const RecordField> parts = {};
};

#define RECORD_PLACE(Record, member) offsetof(Record, member), sizeof(Record::member)
#define FLAG(Record, member) \
    { #member, RecordField::Kind::Flag, RECORD_PLACE(Record, member) }
#define BYTE(Record, member) \
    { #member, RecordField::Kind::Byte, RECORD_PLACE(Record, member) }
#define NUMBER(Record, member) \
    { #member, RecordField::Kind::Number, RECORD_PLACE(Record, member) }
#define TEXT(Record, member, length) \
    { #member, RecordField::Kind::Text, RECORD_PLACE(Record, member), #length, RECORD_PLACE(Record, length) }
#define WIDE_TEXT(Record, member) \
    { #member, RecordField::Kind::WideText, RECORD_PLACE(Record, member) }
#define INLINE_TEXT(Record, member) \
    { #member, RecordField::Kind::InlineText, RECORD_PLACE(Record, member) }
#define SYSTEM_TEXT(Record, member) \
    { #member, RecordField::Kind::SystemText, RECORD_PLACE(Record, member) }
#define NESTED(Record, member, signature, parts) \
    { #member, RecordField::Kind::Nested, RECORD_PLACE(Record, member), nullptr, 0, 0, "", signature, parts }

/// What a setter is told of the length of a text.
enum class TextLengths { OfTexts, FromJava };

class RecordTexts {
  public:
    /// Buffers for all texts of the record, as the libraries' getters want them.
    void Prepare(void* record, std::span<const RecordField> fields);
    /// False when a text is longer than its length can tell.
    bool Read(JavaFrame& java, jobject object, void* record, std::span<const RecordField> fields, TextLengths lengths);
    static void Write(JavaFrame& java, jobject object, const void* record, std::span<const RecordField> fields);

  private:
    char* Keep(std::string_view text, size_t room);
    bool ReadText(JavaFrame& java, jobject object, void* record, const RecordField& field, TextLengths lengths);
    void ReadWideText(JavaFrame& java, jobject object, void* record, const RecordField& field);

    std::vector<Block> texts_;
};

template <class Record>
class JavaRecord {
  public:
    explicit JavaRecord(std::span<const RecordField> fields, const Record& start = {})
        : fields_(fields), record_(start) {
        texts_.Prepare(&record_, fields_);
    }
    JavaRecord(const JavaRecord&) = delete;

    Record* operator&() { return &record_; }
    bool Read(JavaFrame& java, jobject object, TextLengths lengths = TextLengths::OfTexts) {
        return object && texts_.Read(java, object, &record_, fields_, lengths);
    }
    void Write(JavaFrame& java, jobject object) const {
        if (object) RecordTexts::Write(java, object, &record_, fields_);
    }

  private:
    const std::span<const RecordField> fields_;
    Record record_;
    RecordTexts texts_;
};

}  // namespace weft::studio
