// What a word means that stands in a field of its own, or behind the bracket of a group.

#pragma once

#include <cstdint>
#include <string_view>

namespace weft::treesmith {

enum class Word : uint8_t {
    Unknown,
    Empty,  ///< no word at all

    No,
    Yes,
    Left,
    Right,
    Inherit,
    Delete,
    Default,
    Ascending,
    Descending,
    AddFirst,
    AddLast,
    Initiator,
    Terminator,
    Release,
    EmptyValue,
    Partition,
    Description,
    GroupFormat,
    ItemFormat,
    DeleteSubtypes,
    Analyze,
    AutoClose,
    HideTree,
    Replace,
    Bcd,
    Packed,
    BigEndian,
    LittleEndian,
    Native,
    ScriptEncoding,
    Never,
    OnInput,
    OnOutput,
    Always,
    IncludeSelf,
    ExcludeSelf,
    Content,
    Places,
    Infix,
    Prefix,
    Postfix,
    Plus,
    Minus,
    AnyContext,
    FixedGroup,
    Before,
    After,
    Include,
    Exclude,
    Xml,
    Schema,
    Dtd,

    // Groups
    RootGroup,
    TypeSyntaxGroup,
    InitiatorGroup,
    TerminatorGroup,
    ReleaseGroup,
    EmptyValueGroup,
    LiteralGroup,
    OneByteLiteralGroup,
    VariableGroup,
    DocumentTypeGroup,
    MetadataGroup,
    LocationGroup,
    ImplicitGroup,
    ExplicitGroup,
    FixedFormatGroup,
    DelimitedGroup,
    DelimiterLiteralGroup,
    WhiteSpaceGroup,
    RangeGroup,
    SizeGroup,
    NoneGroup,
    ZeroGroup,
    PadTextGroup,
    PadNumberGroup,
    PaddedToFixedSizeGroup,
    PaddedToMinContentGroup,
    PackedGroup,
    BinIntGroup,
    BinFloatGroup,
    BcdGroup,
    CharIntGroup,
    DecimalGroup,
    ZonedGroup,
    TotalDigitsGroup,
    ThousandsItemGroup,
    FractionItemGroup,
    BidiGroup,

    // Groups that name a language, in the order of its codes
    WesternGroup,
    JapaneseGroup,
    FrenchGroup,
    GermanGroup,
    ItalianGroup,
    SpanishGroup,
    PortugueseGroup,
    KoreanGroup,
    TraditionalChineseGroup,
    SimplifiedChineseGroup,
};

/// A to Z are folded. The beginning of a language's name is enough: "<Spanish".
Word FindWord(std::string_view text);

constexpr bool IsLanguage(Word word) {
    return word >= Word::WesternGroup;
}
constexpr uint8_t LanguageCode(Word word) {
    return static_cast<uint8_t>(static_cast<uint8_t>(word) - static_cast<uint8_t>(Word::WesternGroup));
}

}  // namespace weft::treesmith
