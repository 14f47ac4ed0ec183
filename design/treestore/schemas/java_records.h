// The records of the store as Java has them: one class a record, with a field for each of its own.
//
// A record is described once. Describe(record, FieldsInto) fills a caller's record from a Java object, its texts into
// the buffers that the record has; Describe(record, FieldsOwned) makes a record of its own, for a setter.

#pragma once

#include <algorithm>
#include <deque>
#include <string>

#include "design/treestore/tree/caller_texts.h"
#include "java/calls/calls.h"

namespace weft::treestore {

// Base of the two readers. It reads numbers and flags the same way for both, while each derived
// reader adds its own Text, Bytes and kTakesAll. Describe is a template over the reader, so
// nothing here is virtual, and a reader that lacks one of those members fails to compile. Fields
// are looked up by name and JNI signature at run time, so a name or type that differs from the
// Java class shows only when the record is read.
class JavaFields {
  public:
    JavaFields(JavaFrame& java, jobject object) : java_(java), object_(object) {}

    // The type of the field in Java, by name.
    template <class Value>
    void Bool(const char* name, Value& value) {
        // The signature has to be that of the field in Java, whatever type the record uses; the
        // result converts to the record's own flag type.
        value = java_.Get<bool>(object_, name, "Z");
    }
    template <class Value>
    void Byte(const char* name, Value& value) {
        // Java's bytes are signed. The cast brings back the unsigned value: -1 in Java becomes 255
        // in a uint8_t.
        value = static_cast<Value>(java_.Get<jbyte>(object_, name, "B"));
    }
    template <class Value>
    void Short(const char* name, Value& value) {
        // The cast also serves record fields of another width or sign: -1 becomes 65535 in a
        // uint16_t, and a narrower field keeps only the low bits.
        value = static_cast<Value>(java_.Get<jshort>(object_, name, "S"));
    }
    template <class Value>
    void Int(const char* name, Value& value) {
        // A 16-bit record field takes the low 16 bits of the int, without a check of the range.
        value = static_cast<Value>(java_.Get<jint>(object_, name, "I"));
    }
    template <class Value>
    void Long(const char* name, Value& value) {
        value = static_cast<Value>(java_.Get<jlong>(object_, name, "J"));
    }

  protected:
    // The text stays in UTF-16 here; a reader for narrow records converts it later.
    std::u16string TextOf(const char* name) {
        return FromJavaText16(java_.Env(), java_.Get<jstring>(object_, name, "Ljava/lang/String;"));
    }
    std::string BytesOf(const char* name) {
        return FromJavaBytes(java_.Env(), java_.Get<jbyteArray>(object_, name, "[B"));
    }
    /// Lengths are ints or shorts.
    jint LengthOf(const char* name, bool isShort) {
        // JNI finds a field by name and signature together, so asking for an int where Java
        // declares a short finds nothing. A short widens to jint, so callers handle one type, and
        // a negative length is left for them to deal with.
        return isShort ? java_.Get<jshort>(object_, name, "S") : java_.Get<jint>(object_, name, "I");
    }

    // Both are borrowed. The reader releases neither, so the frame and the object must outlive it.
    JavaFrame& java_;
    jobject object_;
};

// How Java declares the length that belongs to a text. It can differ within one record: in the
// number attributes the default has a short and the zero text an int.
enum class LengthField : bool { Int, Short };

/// Into a caller's record: what the record does not take from the registry stays.
class FieldsInto : public JavaFields {
  public:
    using JavaFields::JavaFields;
    // Describe tests this at compile time and leaves out the fields that only a setter needs, so
    // the caller's values there are not overwritten.
    static constexpr bool kTakesAll = false;

    /// `room` counts bytes; 0: the text is not wanted.
    template <class Char, class Length>
    void Text(const char* name, const char* lengthName, LengthField kind, Char*& buffer, Length& length, size_t room) {
        const std::u16string text = TextOf(name);
        if constexpr (kIsWide<Char>) {
            // The room is in bytes and the copy counts characters: 10 bytes are 5 of char16_t.
            // Without a buffer, or with room for less than one character, no text is copied, but
            // the length is still told below.
            if (buffer && room >= sizeof(Char)) CopyText(buffer, room / sizeof(Char), text);
            // The length comes from Java's length field and not from what was copied, so it does
            // not show whether the buffer cut the text. A negative one becomes 0 first, since the
            // cast to size_t would make it huge.
            TellLength(length, static_cast<size_t>(std::max(LengthOf(lengthName, kind == LengthField::Short), 0)));
        } else {
            // With room 0 the text counts as empty from here on, and the conversion is saved.
            const std::string own = room == 0 ? std::string() : ToUtf8(text);
            // This looks at the pointer as the caller passed it, so it must stay ahead of
            // ProvideBuffer, which gets the pointer itself. The room is then the whole text and
            // its zero: 4 for "abc", or 1 for a text that is not wanted.
            if (!buffer) room = own.size() + 1;
            ProvideBuffer(buffer, own);
            GiveText(buffer, length, own, room);
        }
    }
    template <class Length>
    void Bytes(const char* name, const char* lengthName, uint8_t*& buffer, Length& length) {
        const std::string bytes = BytesOf(name);
        const size_t told = static_cast<size_t>(std::max(LengthOf(lengthName, false), 0));
        // The least of three limits: the length that Java tells, the bytes that are there, and the
        // room. Told 16 with an array of 12 gives at most 12. Without a buffer the count is 0, so
        // the copy below writes nothing through the null pointer.
        const size_t count = std::min({told, bytes.size(), buffer ? RoomOf(buffer, kTreeTextBuffer) : 0});
        std::copy_n(bytes.begin(), count, buffer);
        // Unlike Text, this tells the number of bytes really copied.
        TellLength(length, count);
    }
};

/// Into a record whose texts live as long as this.
class FieldsOwned : public JavaFields {
  public:
    using JavaFields::JavaFields;
    // A setter's record starts out blank and has no earlier values to keep, so Describe reads the
    // additional fields too.
    static constexpr bool kTakesAll = true;

    // This takes only char16_t, so only records with wide texts can be described with this reader.
    // The last parameter, the room, is ignored: the storage here grows with the text.
    template <class Length>
    void Text(const char* name, const char* lengthName, LengthField kind, char16_t*& text, Length& length, size_t) {
        const jint told = LengthOf(lengthName, kind == LengthField::Short);
        // Pointer and length stay as they were in the record, so a blank record goes on saying
        // that it has no such text.
        if (told <= 0) return;
        // The record will point into this string, so it must not move when later texts are added.
        // A deque leaves its elements in place at emplace_back; a vector could move them, and
        // short strings keep their characters inside the object.
        std::u16string& owned = texts_.emplace_back(TextOf(name));
        // This only ever shortens: told 3 of "abcdef" leaves "abc", told 10 leaves all 6. The
        // string keeps its closing zero either way.
        owned.resize(std::min(owned.size(), static_cast<size_t>(told)));
        text = owned.data();
        TellLength(length, owned.size());
    }
    template <class Length>
    void Bytes(const char* name, const char* lengthName, uint8_t*& bytes, Length& length) {
        // The same rules as for texts: nothing told leaves the record alone, and the told length
        // can cut the array but not extend it.
        const jint told = LengthOf(lengthName, false);
        if (told <= 0) return;
        std::string& owned = bytes_.emplace_back(BytesOf(name));
        owned.resize(std::min(owned.size(), static_cast<size_t>(told)));
        bytes = reinterpret_cast<uint8_t*>(owned.data());
        TellLength(length, owned.size());
    }

  private:
    // Owners of all that the described record points to. The reader must therefore live until the
    // setter has returned.
    std::deque<std::u16string> texts_;
    std::deque<std::string> bytes_;
};

/// What a length told of its buffer before the call, in bytes.
template <class Length>
size_t ToldRoom(Length length) {
    // A negative length counts as no room; cast directly, it would become an enormous one.
    return length > 0 ? static_cast<size_t>(length) : 0;
}

// Only numbers and flags, so both readers fill this record in the same way and no buffer or room
// matters.
template <class Fields>
void Describe(StructTypeInfo& info, Fields& java) {
    java.Bool("TYPE_INFO__IS_OPEN", info.bOpen);
    java.Bool("TYPE_INFO__IS_READ_ONLY", info.bReadOnly);
    java.Bool("TYPE_INFO__IS_PARTITIONED", info.bPartitioned);
    java.Byte("TYPE_INFO__TYPE_CLASS", info.byClass);
    java.Byte("TYPE_INFO__GROUP_SUB_CLASS", info.byGroupSubClass);
    java.Int("TYPE_INFO__GROUP_FORMAT", info.wGroupFormat);
    java.Int("TYPE_INFO__ITEM_FORMAT", info.wItemFormat);
    java.Byte("TYPE_INFO__ITEM_TYPE", info.byItemType);
    java.Byte("TYPE_INFO__RESTRICTION_TYPE", info.byRestrictionType);
    java.Byte("TYPE_INFO__TYPE_ORDER", info.byTypeOrder);
    java.Bool("TYPE_INFO__DO_IGNORE_CASE", info.bIgnoreCase);
    java.Bool("TYPE_INFO__IS_RULE_EXCLUDE", info.bRuleExclude);
    java.Bool("TYPE_INFO__DO_ADD_TRACK", info.bAddTrack);
    java.Int("TYPE_INFO__DOCUMENT_TYPE", info.wDocumentType);
    java.Int("TYPE_INFO__METADATA", info.wMetadata);
    java.Bool("TYPE_INFO__IS_XML_TYPE", info.bXmlType);
}

template <class Char, class Fields>
void Describe(Component<Char>& component, Fields& java) {
    const auto text = [&](const char* name, const char* length, Char*& buffer, int32_t& size) {
        // The length field is input and output at once: on entry it holds the buffer's room in
        // bytes, and Text overwrites it with the text's length. ToldRoom reads it before the call
        // starts. Without a buffer the room is kTreeTextBuffer and not 0, because 0 would mean
        // that the text is not wanted.
        java.Text(name, length, LengthField::Int, buffer, size, buffer ? ToldRoom(size) : size_t{kTreeTextBuffer});
    };
    java.Long("COMPONENT__MIN", component.lMin);
    java.Long("COMPONENT__MAX", component.lMax);
    text("COMPONENT__NAME", "COMPONENT__MAX_NAME_LENGTH", component.lpszComponent, component.nMaxComponent);
    text("COMPONENT__RULE", "COMPONENT__MAX_RULE_LENGTH", component.lpszRule, component.nMaxRule);
    java.Int("COMPONENT__TYPE_ID", component.hType);
    java.Bool("COMPONENT__IS_IDENTIFIER", component.bIDFlag);
    java.Bool("COMPONENT__IS_RECOVERABLE", component.bRecover);
    java.Bool("COMPONENT__IS_SIZED_TYPE", component.bSized);
    java.Bool("COMPONENT__DO_INCLUDE_SELF", component.bIncludeSelf);
    java.Bool("COMPONENT__IS_INITIATOR_DISTINGUISHABLE", component.bInitDistinguish);
    java.Bool("COMPONENT__IS_CONTENT_DISTINGUISHABLE", component.bContDistinguish);
    text("COMPONENT__PATH", "COMPONENT__MAX_PATH_LENGTH", component.lpszPathName, component.nMaxPathName);
}

template <class Char, class Fields>
void Describe(TextAttributes<Char>& text, Fields& java) {
    java.Int("TEXT_ATTR__MIN", text.wMin);
    java.Int("TEXT_ATTR__MAX", text.wMax);
    // Only a record made for a setter gets these six. In a caller's record they keep what the
    // caller had there.
    if constexpr (Fields::kTakesAll) {
        java.Int("TEXT_ATTR__MIN_BYTES", text.wMinBytes);
        java.Int("TEXT_ATTR__MAX_BYTES", text.wMaxBytes);
        java.Int("TEXT_ATTR__MIN_CHARS", text.wMinChars);
        java.Int("TEXT_ATTR__MAX_CHARS", text.wMaxChars);
        java.Short("TEXT_ATTR__BIDI_FLAGS", text.byBidiFlags);
        java.Short("TEXT_ATTR__BIDI_PROPERTIES", text.byBidiProperties);
    }
    java.Byte("TEXT_ATTR__LANGUAGE", text.byLanguage);
    java.Int("TEXT_ATTR__CHAR_SET", text.byCharSet);
    java.Int("TEXT_ATTR__PRESENT", text.wPresent);
    // The room is the length told on entry, with or without a buffer, so a caller who leaves the
    // length at 0 gets no text.
    java.Text("TEXT_ATTR__BUILD_NONE", "TEXT_ATTR__BUILD_NONE_LENGTH", LengthField::Int, text.lpbyBuildNone,
              text.nBuildNoneLen, ToldRoom(text.nBuildNoneLen));
    java.Bool("TEXT_ATTR_IS_NONE_REQUIRED", text.bNoneRequired);
    java.Bool("TEXT_ATTR_IS_RELEASE", text.bRelease);
    java.Int("TEXT_ATTR__RELEASE_TYPE_ID", text.hReleaseItem);
    // Here the told length counts only when there is no buffer, and then decides whether the name
    // is wanted at all. With a buffer, RoomOf gives the room.
    java.Text("TEXT_ATTR__RELEASE_NAME", "TEXT_ATTR__RELEASE_NAME_LENGTH", LengthField::Int, text.lpbyReleaseName,
              text.nReleaseLen,
              text.lpbyReleaseName ? RoomOf(text.lpbyReleaseName, kTreeTextBuffer) : ToldRoom(text.nReleaseLen));
    java.Text("TEXT_ATTR__DEFAULT", "TEXT_ATTR__DEFAULT_LENGTH", LengthField::Int, text.lpbyDefault, text.nDefaultLen,
              ToldRoom(text.nDefaultLen));
}

template <class Char, class Fields>
void Describe(NumberAttributes<Char>& number, Fields& java) {
    // Without a buffer the room is 0, so a caller's record that brings none gets no text. The
    // length of these is an int in Java unless the call says otherwise.
    const auto text = [&](const char* name, const char* length, Char*& buffer, int16_t& size,
                          LengthField kind = LengthField::Int) {
        java.Text(name, length, kind, buffer, size, buffer ? RoomOf(buffer, kTreeTextBuffer) : 0);
    };
    // Separators and their defaults have a buffer size of their own, kTreeSeparatorBuffer, and
    // their lengths are shorts in Java.
    const auto separator = [&](const char* name, const char* length, Char*& buffer, int16_t& size) {
        java.Text(name, length, LengthField::Short, buffer, size, buffer ? RoomOf(buffer, kTreeSeparatorBuffer) : 0);
    };
    java.Int("NUMBER_ATTR__MIN", number.wMin);
    java.Int("NUMBER_ATTR__MAX", number.wMax);
    if constexpr (Fields::kTakesAll) {
        java.Int("NUMBER_ATTR__LEFT_MIN", number.wLeftMin);
        java.Int("NUMBER_ATTR__LEFT_MAX", number.wLeftMax);
    } else {
        // The sign texts are not read from Java. In a caller's record they are emptied, so that
        // nothing left from before the call passes for an answer: each buffer that exists gets a
        // zero in front, and both lengths become 0. The left limits are not touched.
        for (SignString<Char>* sign : {&number.ssSignPlus, &number.ssSignMinus, &number.ssSignZero}) {
            if (sign->lpbyLeading) *sign->lpbyLeading = 0;
            if (sign->lpbyTrailing) *sign->lpbyTrailing = 0;
            sign->nLeadingLen = sign->nTrailingLen = 0;
        }
    }
    java.Int("NUMBER_ATTR__RIGHT_MIN", number.wRightMin);
    java.Int("NUMBER_ATTR__RIGHT_MAX", number.wRightMax);
    java.Short("NUMBER_ATTR__PRESENT", number.wPresent);
    java.Byte("NUMBER_ATTR__LANGUAGE", number.byLanguage);
    java.Int("NUMBER_ATTR__CHAR_SET", number.byCharSet);
    java.Short("NUMBER_ATTR__SIGN", number.bySign);
    java.Short("NUMBER_ATTR__SIGN_FLAGS", number.bySignFlags);
    text("NUMBER_ATTR__BUILD_ZERO", "NUMBER_ATTR__BUILD_ZERO_LEN", number.lpbyBuildZero, number.nBuildZeroLen);
    java.Bool("NUMBER_ATTR__ZERO_REQUIRED", number.bZeroRequired);
    text("NUMBER_ATTR__BUILD_NONE", "NUMBER_ATTR__BUILD_NONE_LEN", number.lpbyBuildNone, number.nBuildNoneLen);
    java.Bool("NUMBER_ATTR__NONE_REQUIRED", number.bNoneRequired);
    java.Short("NUMBER_ATTR__NUM_SEP_ITEM", number.wNumSepItem);
    java.Short("NUMBER_ATTR__DEC_SEP_ITEM", number.wDecSepItem);
    separator("NUMBER_ATTR__NUM_SEP", "NUMBER_ATTR__NUM_SEP_LEN", number.lpbyNumSep, number.nNumSepLen);
    separator("NUMBER_ATTR__DEC_SEP", "NUMBER_ATTR__DEC_SEP_LEN", number.lpbyDecSep, number.nDecSepLen);
    separator("NUMBER_ATTR__NUM_DEFAULT", "NUMBER_ATTR__NUM_DEF_LEN", number.lpbyNumDefault, number.nNumDefLen);
    separator("NUMBER_ATTR__DEC_DEFAULT", "NUMBER_ATTR__DEC_DEF_LEN", number.lpbyDecDefault, number.nDecDefLen);
    java.Short("NUMBER_ATTR__NUM_SEP_FLAGS", number.byNumSepFlags);
    java.Short("NUMBER_ATTR__DEC_SEP_FLAGS", number.byDecSepFlags);
    // The one text of this group whose length is a short in Java, hence the explicit kind.
    text("NUMBER_ATTR__DEFAULT", "NUMBER_ATTR__DEFAULT_LEN", number.lpbyDefault, number.nDefaultLen,
         LengthField::Short);
    java.Short("NUMBER_ATTR__BIDI_FLAGS", number.byBidiFlags);
}

template <class Char, class Fields>
void Describe(DateTimeAttributes<Char>& date, Fields& java) {
    const auto text = [&](const char* name, const char* length, Char*& buffer, int16_t& size) {
        java.Text(name, length, LengthField::Int, buffer, size, RoomOf(buffer, kTreeTextBuffer));
    };
    java.Byte("DATE_TIME_ATTR__LANGUAGE", date.byLanguage);
    java.Int("DATE_TIME_ATTR__CHAR_SET", date.byCharset);
    // Raw bytes and not text: they are copied without conversion, and the length is the count
    // copied.
    java.Bytes("DATE_TIME_ATTR__DT_STRING", "DATE_TIME_ATTR__DT_LEN", date.byDTDString, date.nDTLen);
    java.Int("DATE_TIME_ATTR__PRESENT", date.nPresent);
    text("DATE_TIME_ATTR__BUILD_ZERO", "DATE_TIME_ATTR__BUILD_ZERO_LEN", date.byBuildZero, date.nBuildZeroLen);
    java.Bool("DATE_TIME_ATTR__ZERO_REQUIRED", date.bZeroRequired);
    text("DATE_TIME_ATTR__BUILD_NONE", "DATE_TIME_ATTR__BUILD_NONE_LEN", date.byBuildNone, date.nBuildNoneLen);
    java.Bool("DATE_TIME_ATTR__NONE_REQUIRED", date.bNoneRequired);
    text("DATE_TIME_ATTR__DEFAULT", "DATE_TIME_ATTR__DEFAULT_LEN", date.byDefault, date.nDefaultLen);
}

template <class Char, class Fields>
void Describe(ImpliedAttributes<Char>& implied, Fields& java) {
    // Both texts of this record take their room from the length told on entry, which the call then
    // replaces. A length of 0 on entry means no text.
    java.Text("IMPLIED_ATTR__COMMENT", "IMPLIED_ATTR__COMMENT_LENGTH", LengthField::Int, implied.lpszComment,
              implied.nCommentLen, ToldRoom(implied.nCommentLen));
    java.Int("IMPLIED_ATTR__COMMENT_TYPE", implied.hCommentType);
    java.Bool("IMPLIED_ATTR__IS_WHITE_SPACE", implied.bWhiteSpace);
    java.Text("IMPLIED_ATTR__WHITE_SPACE", "IMPLIED_ATTR__WHITE_SPACE_LENGTH", LengthField::Int, implied.lpszWhiteSpace,
              implied.nWhiteSpaceLen, ToldRoom(implied.nWhiteSpaceLen));
    java.Int("IMPLIED_ATTR__CHAR_SET", implied.byWSCharSet);
}

template <class Char, class Fields>
void Describe(Member<Char>& member, Fields& java) {
    // The texts are arrays inside the record, so the pointer is a copy: only a reader that writes
    // through it, as FieldsInto does, reaches the record. The size of `member`, in bytes, serves
    // as room for all three, so neither of the other arrays may be smaller.
    const auto text = [&](const char* name, const char* length, Char* buffer, int16_t& size) {
        java.Text(name, length, LengthField::Short, buffer, size, sizeof member.member);
    };
    text("MEMBER__MEMBER", "MEMBER__MEMBER_LEN", member.member, member.memberLen);
    text("MEMBER__MEMBER2", "MEMBER__MEMBER2_LEN", member.member2, member.member2Len);
    text("MEMBER__DESC", "MEMBER__DESC_LEN", member.desc, member.descLen);
    java.Bool("MEMBER__EXCLUDE_LOW_LIMIT", member.excludeLowLimit);
    java.Bool("MEMBER__EXCLUDE_HIGH_LIMIT", member.excludeHighLimit);
}

}  // namespace weft::treestore
