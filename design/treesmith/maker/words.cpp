/*
 * Turns the text of a script word into its Word value by searching one constant table. Plain
 * words, group openers and languages share that table, and several spellings may lead to the same
 * value, so callers do not see which one was written. FindWord first looks for a row that equals
 * the whole text, and only then takes the text as the beginning of a language name. A text that
 * fits neither way gives Word::Unknown without a message, which leaves the report to the caller.
 * The search keeps no state, so calls may come in any order.
 */
#include "design/treesmith/maker/words.h"

#include <algorithm>

#include "host/texts.h"

namespace weft::treesmith {

namespace {

struct Row {
    std::string_view text;
    Word word;
};

// The leading '<' is part of the text and keeps groups apart from plain words: "EMPTY" gives
// EmptyValue, "<EMPTY" gives EmptyValueGroup, and no text at all gives Empty. A new spelling of a
// known word needs only another row with the same value.
constexpr Row kWords[] = {
    {"", Word::Empty},
    {"NO", Word::No},
    {"YES", Word::Yes},
    {"OFF", Word::No},
    {"ON", Word::Yes},
    {"LEFT", Word::Left},
    {"RIGHT", Word::Right},
    {"INHERIT", Word::Inherit},
    {"DELETE", Word::Delete},
    {"DEFAULT", Word::Default},
    {"ASCENDING", Word::Ascending},
    {"DESCENDING", Word::Descending},
    {"ADDFIRST", Word::AddFirst},
    {"ADDLAST", Word::AddLast},
    {"INITIATOR", Word::Initiator},
    {"TERMINATOR", Word::Terminator},
    {"RELEASE", Word::Release},
    {"EMPTY", Word::EmptyValue},
    {"PARTITION", Word::Partition},
    {"DESCRIPTION", Word::Description},
    {"GROUPFORMAT", Word::GroupFormat},
    {"ITEMFORMAT", Word::ItemFormat},
    {"DELETESUBTYPES", Word::DeleteSubtypes},
    {"ANALYZE", Word::Analyze},
    {"AUTOCLOSE", Word::AutoClose},
    {"HIDETREE", Word::HideTree},
    {"REPLACE", Word::Replace},
    {"BCD", Word::Bcd},
    {"PACKED", Word::Packed},
    {"BIGENDIAN", Word::BigEndian},
    {"LITTLEENDIAN", Word::LittleEndian},
    {"NATIVE", Word::Native},
    {"UTF-8", Word::ScriptEncoding},
    {"UTF8", Word::ScriptEncoding},
    {"SJIS", Word::ScriptEncoding},
    {"NEVER", Word::Never},
    {"ONINPUT", Word::OnInput},
    {"ONOUTPUT", Word::OnOutput},
    {"ALWAYS", Word::Always},
    {"INCLUDESELF", Word::IncludeSelf},
    {"EXCLUDESELF", Word::ExcludeSelf},
    {"CONTENT", Word::Content},
    {"PLACES", Word::Places},
    {"INFIX", Word::Infix},
    {"PREFIX", Word::Prefix},
    {"POSTFIX", Word::Postfix},
    {"+", Word::Plus},
    {"-", Word::Minus},
    {"ANYCONTEXT", Word::AnyContext},
    {"FIXEDGROUP", Word::FixedGroup},
    {"BEFORE", Word::Before},
    {"AFTER", Word::After},
    {"INCLUDE", Word::Include},
    {"EXCLUDE", Word::Exclude},
    {"XML", Word::Xml},
    {"SCHEMA", Word::Schema},
    {"DTD", Word::Dtd},
    {"<ROOT", Word::RootGroup},
    {"<TYPESYNTAX", Word::TypeSyntaxGroup},
    {"<INITIATOR", Word::InitiatorGroup},
    {"<TERMINATOR", Word::TerminatorGroup},
    {"<RELEASE", Word::ReleaseGroup},
    {"<EMPTY", Word::EmptyValueGroup},
    {"<LITERAL", Word::LiteralGroup},
    {"<ONEBYTELITERAL", Word::OneByteLiteralGroup},
    {"<VARIABLE", Word::VariableGroup},
    {"<DOCUMENTTYPE", Word::DocumentTypeGroup},
    {"<METADATA", Word::MetadataGroup},
    {"<LOCATION", Word::LocationGroup},
    {"<IMPLICIT", Word::ImplicitGroup},
    {"<EXPLICIT", Word::ExplicitGroup},
    {"<FIXED", Word::FixedFormatGroup},
    {"<DELIMITED", Word::DelimitedGroup},
    {"<DELIMITERLITERAL", Word::DelimiterLiteralGroup},
    {"<WHITESPACE", Word::WhiteSpaceGroup},
    {"<RANGE", Word::RangeGroup},
    {"<SIZE", Word::SizeGroup},
    {"<CHARSIZE", Word::SizeGroup},
    {"<NONE", Word::NoneGroup},
    {"<ZERO", Word::ZeroGroup},
    {"<PADTEXT", Word::PadTextGroup},
    {"<PADNUMBER", Word::PadNumberGroup},
    {"<PADDEDTOFIXEDSIZE", Word::PaddedToFixedSizeGroup},
    {"<PADDEDTOMINCONTENT", Word::PaddedToMinContentGroup},
    {"<PACKED", Word::PackedGroup},
    {"<BININT", Word::BinIntGroup},
    {"<BINFLOAT", Word::BinFloatGroup},
    {"<BCD", Word::BcdGroup},
    {"<CHARINT", Word::CharIntGroup},
    {"<DECIMAL", Word::DecimalGroup},
    {"<ZONED", Word::ZonedGroup},
    {"<TOTALDIGITS", Word::TotalDigitsGroup},
    {"<THOUSANDSITEM", Word::ThousandsItemGroup},
    {"<FRACTIONITEM", Word::FractionItemGroup},
    {"<BIDI", Word::BidiGroup},
    {"<WESTERN", Word::WesternGroup},
    {"<JAPANESE", Word::JapaneseGroup},
    {"<FRENCH", Word::FrenchGroup},
    {"<GERMAN", Word::GermanGroup},
    {"<ITALIAN", Word::ItalianGroup},
    {"<SPANISH_SPAIN", Word::SpanishGroup},
    {"<PORTUGUESE_BRAZIL", Word::PortugueseGroup},
    {"<PORTUGESE_BRAZIL", Word::PortugueseGroup},  // as the type-tree store spells it
    {"<KOREAN", Word::KoreanGroup},
    {"<CHINESE_TRADITIONAL", Word::TraditionalChineseGroup},
    {"<CHINESE_SIMPLIFIED", Word::SimplifiedChineseGroup},
};

}  // namespace

Word FindWord(std::string_view text) {
    // Returns the first row that fits, so the order of the table decides when several do. Both
    // searches share it and its answer for no match.
    const auto find = [](auto&& fits) {
        const auto* found = std::find_if(std::begin(kWords), std::end(kWords), fits);
        return found == std::end(kWords) ? Word::Unknown : found->word;
    };
    const Word word = find([text](const Row& row) { return EqualFolded(row.text, text); });
    // A lone "<" would be the beginning of every language row and pick the first one, so a
    // shortened name needs at least two bytes.
    if (word != Word::Unknown || text.size() < 2) return word;
    // "<CHINESE" fits both Chinese rows and gives the traditional one, which stands first. A text
    // longer than a row, such as "<WESTERNX", does not fit, because substr then yields the whole
    // shorter row.
    return find(
        [text](const Row& row) { return IsLanguage(row.word) && EqualFolded(row.text.substr(0, text.size()), text); });
}

}  // namespace weft::treesmith
