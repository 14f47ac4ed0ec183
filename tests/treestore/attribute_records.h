// The records of properties in both text forms: one way to make, set, get and show them.

#pragma once

#include <deque>
#include <filesystem>
#include <sstream>

#include "tests/host/scratch_folder.h"
#include "tests/treestore/open_tree.h"

namespace weft::test {

/// The tree as its file has it; under another name, as an open file is shared.
inline OpenTree SavedAndOpened(const OpenTree& tree, const ScratchFolder& folder) {
    const std::string path = folder / "saved.qtt", copy = folder / "copy.qtt";
    EXPECT_EQ(SaveTypeDB(tree, path.c_str(), 0, 0), 1);
    // Overwriting lets a test call this again with the same folder.
    std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
    return OpenTree::Open(copy);
}

// Get and Set for a record of either form.
#define ATTRIBUTES(name)                                                         \
    inline int Get(TypeTreeHandle t, uint16_t type, Struct##name& r) {           \
        return Get##name(t, type, &r);                                           \
    }                                                                            \
    inline int Get(TypeTreeHandle t, uint16_t type, Struct##name##Ex& r) {       \
        return Get##name##Ex(t, type, &r);                                       \
    }                                                                            \
    inline int Set(TypeTreeHandle t, uint16_t type, const Struct##name& r) {     \
        return Set##name(t, type, &r);                                           \
    }                                                                            \
    inline int Set(TypeTreeHandle t, uint16_t type, const Struct##name##Ex& r) { \
        return Set##name##Ex(t, type, &r);                                       \
    }
// Each use makes four functions: here Get and Set for StructTextAttributes, which call
// GetTextAttributes and SetTextAttributes, and the same for StructTextAttributesEx with the Ex
// functions. The type of the record picks the form, so one template can test both.
ATTRIBUTES(TextAttributes)
ATTRIBUTES(SyntaxAttributes)
ATTRIBUTES(DateTimeAttributes)
ATTRIBUTES(NumberAttributes)
ATTRIBUTES(ImpliedAttributes)
ATTRIBUTES(DelimitedAttributes)
#undef ATTRIBUTES

inline int Get(TypeTreeHandle t, uint16_t type, uint16_t kind, StructControlChar& r) {
    // Controls are written out by hand, as their functions also take the kind of control, which
    // the macro has no place for.
    return GetControl(t, type, kind, &r);
}
inline int Get(TypeTreeHandle t, uint16_t type, uint16_t kind, StructControlCharEx& r) {
    return GetControlEx(t, type, kind, &r);
}
inline int Set(TypeTreeHandle t, uint16_t type, uint16_t kind, const StructControlChar& r) {
    return SetControl(t, type, kind, &r);
}
inline int Set(TypeTreeHandle t, uint16_t type, uint16_t kind, const StructControlCharEx& r) {
    return SetControlEx(t, type, kind, &r);
}

/// Buffers for the texts of records.
template <class Char>
class Texts {
  public:
    static constexpr size_t kSize = kTreeTextBuffer;

    /// Fills a text of a record and its length.
    template <class Length>
    void Put(Char*& text, Length& length, std::string_view utf8) {
        // Each text gets a buffer of its own, filled with zeros, so the records never share one.
        buffers_.emplace_back(kSize, Char());
        if constexpr (std::is_same_v<Char, char16_t>) {
            CopyText(buffers_.back().data(), kSize, ToUtf16(utf8));
        } else {
            CopyText(buffers_.back().data(), kSize, utf8);
        }
        text = buffers_.back().data();
        // Lengths are in bytes and leave out the final zero: "abc" gives 3 in the narrow form and
        // 6 in the wide one.
        length = static_cast<Length>(TextView(text).size() * sizeof(Char));
    }

    /// An empty buffer for a getter; the length tells its size.
    template <class Length>
    void Room(Char*& text, Length& length) {
        Put(text, length, "");
        // Put has just set the length to 0 for the empty text. A getter has to be told the room
        // instead, again in bytes, so the wide form gets twice the number.
        length = static_cast<Length>(kSize * sizeof(Char));
    }

    // The same for all texts of a record.

    void Rooms(treestore::ControlChar<Char>& control) {
        Room(control.byInput, control.nInputLen);
        Room(control.byOutput, control.nOutputLen);
    }
    void Rooms(treestore::DelimitedAttributes<Char>& delimited) {
        Rooms(delimited.ccDelimiter);
        Room(delimited.lpszComment, delimited.nCommentLen);
    }
    void Rooms(treestore::ImpliedAttributes<Char>& implied) {
        Room(implied.lpszComment, implied.nCommentLen);
        Room(implied.lpszWhiteSpace, implied.nWhiteSpaceLen);
    }
    void Rooms(treestore::SyntaxAttributes<Char>& syntax) { Room(syntax.lpbyDefault, syntax.nDefaultLen); }
    void Rooms(treestore::TextAttributes<Char>& text) {
        Room(text.lpbyBuildNone, text.nBuildNoneLen);
        Room(text.lpbyReleaseName, text.nReleaseLen);
        Room(text.lpbyDefault, text.nDefaultLen);
        Room(text.paPad.lpbyPad, text.paPad.nPadLen);
    }
    void Rooms(treestore::DateTimeAttributes<Char>& date) {
        // The format is bytes in both forms and has no length beside it, so it does not come from
        // Room. There is one such buffer: a second date record given to the same object would
        // point to the same bytes as the first.
        format_.assign(kTreeTextBuffer, 0);
        date.byDTDString = format_.data();
        Room(date.byBuildZero, date.nBuildZeroLen);
        Room(date.byBuildNone, date.nBuildNoneLen);
        Room(date.byDefault, date.nDefaultLen);
        Room(date.padattrib.lpbyPad, date.padattrib.nPadLen);
    }
    void Rooms(treestore::NumberAttributes<Char>& number) {
        // Plus, minus and zero each have a leading and a trailing text, which makes six buffers.
        for (auto* sign : {&number.ssSignPlus, &number.ssSignMinus, &number.ssSignZero}) {
            Room(sign->lpbyLeading, sign->nLeadingLen);
            Room(sign->lpbyTrailing, sign->nTrailingLen);
        }
        Room(number.lpbyBuildZero, number.nBuildZeroLen);
        Room(number.lpbyBuildNone, number.nBuildNoneLen);
        Room(number.lpbyNumSep, number.nNumSepLen);
        Room(number.lpbyDecSep, number.nDecSepLen);
        Room(number.lpbyNumDefault, number.nNumDefLen);
        Room(number.lpbyDecDefault, number.nDecDefLen);
        Room(number.lpbyDefault, number.nDefaultLen);
        Room(number.paPad.lpbyPad, number.paPad.nPadLen);
    }

  private:
    // The records point into these buffers, so this object has to outlive them. Growing a deque at
    // its end does not move the vectors it already has, and nothing is taken out before the object
    // goes.
    std::deque<std::vector<Char>> buffers_;
    std::vector<uint8_t> format_;
};

inline std::string Utf8(const char* text) {
    return std::string(TextView(text));
}
inline std::string Utf8(const char16_t* text) {
    return ToUtf8(TextView(text));
}

/// "1 2 text |"
template <class... Values>
std::string Show(const Values&... values) {
    std::ostringstream out;
    const auto show = [&out](const auto& value) {
        if constexpr (std::is_integral_v<std::decay_t<decltype(value)>>) {
            // The cast makes a uint8_t appear as a number: 65 is shown as "65", where the stream
            // would write "A". A blank follows each value, so the result ends with one and an
            // empty text still leaves its mark.
            out << static_cast<int64_t>(value) << ' ';
        } else {
            out << Utf8(value) << ' ';
        }
    };
    (show(values), ...);
    return out.str();
}

}  // namespace weft::test
