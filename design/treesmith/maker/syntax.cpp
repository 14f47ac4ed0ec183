// Initiators, terminators, release characters and empty values.

#include "design/treesmith/maker/maker.h"

namespace weft::treesmith {

Locale ReadLocale(Fields& in, MessageLog& log) {
    Locale locale;
    in.LanguageGroup([&](Word language) {
        const std::string name = in.Name();
        locale = {LanguageCode(language), GetbyCharSet(name.c_str())};
        // Zero is accepted for an empty name and for NATIVE; another name that yields zero is
        // reported, though the locale read so far is kept.
        if (locale.charSet == 0 && !name.empty() && FindWord(name) != Word::Native) log.Report(kMisplaced);
    });
    return locale;
}

// The record points into the strings of this object, so the object must neither change nor go away
// while the record is in use.
StructControlChar SyntaxText::Record() {
    StructControlChar record{};
    record.byInput = text.data();
    record.byOutput = output.data();
    record.nInputLen = static_cast<int32_t>(text.size());
    record.nOutputLen = static_cast<int32_t>(output.size());
    record.byLanguage = locale.language;
    record.byCharSet = locale.charSet;
    record.bTypeName = isVariable;
    record.bFind = isFound;
    record.bIgnorecase = ignoresCase;
    record.byEmptyFlags = place;
    return record;
}

std::optional<SyntaxText> ReadSyntaxText(Fields& in, MessageLog& log, Word literal) {
    const auto readText = [&] {
        std::string text = in.Text();
        if (const char letter = in.EscapedLetter()) log.Report(kEscapedLetter, std::string_view(&letter, 1));
        return text;
    };
    // Stays empty when neither group is there, which SetSyntax then reports as misplaced.
    std::optional<SyntaxText> result;
    in.Group(literal, [&] {
        SyntaxText& made = result.emplace();
        // This group has its text before the locale and no word on case, while the others start
        // with the locale. Fields are taken in sequence, so the two layouts need separate reads.
        if (literal == Word::OneByteLiteralGroup) {
            made.text = readText();
            made.locale = ReadLocale(in, log);
            return;
        }
        made.locale = ReadLocale(in, log);
        made.text = readText();
        if (literal == Word::LiteralGroup) made.ignoresCase = in.IsYes();
    });
    in.Group(Word::VariableGroup, [&] {
        // A variable group found after a literal one replaces it whole, since emplace destroys the
        // earlier content.
        SyntaxText& made = result.emplace();
        made.isVariable = true;
        made.text = in.Name(Fields::kTextSize);
        made.output = in.Text();
        made.isFound = in.IsYes();
    });
    return result;
}

void Maker::SetSyntax(ControlKind kind, const std::optional<SyntaxText>& text, Message failure) {
    if (!text) return log_.Report(kMisplaced);
    // Record is not const and points into the strings, so a local copy is made that lives until
    // SetControl has returned.
    SyntaxText syntax = *text;
    const StructControlChar record = syntax.Record();
    if (!SetControl(tree_, current_.type, kind, &record)) log_.Report(failure);
}

// What is read here goes to the tree at once, not through Complete. DefineType clears the same
// four kinds beforehand, so a group left out of the statement leaves no older setting behind.
void Maker::ReadTypeSyntax(Fields& in) {
    struct Object {
        Word group, literal;
        ControlKind kind;
        Message failure;
    };
    constexpr Object kObjects[] = {
        {Word::InitiatorGroup, Word::LiteralGroup, kControlInitiator, kInitiator},
        {Word::TerminatorGroup, Word::LiteralGroup, kControlTerminator, kTerminator},
        {Word::ReleaseGroup, Word::OneByteLiteralGroup, kControlRelease, kRelease},
    };
    in.Group(Word::TypeSyntaxGroup, [&] {
        for (const Object& object : kObjects) {
            in.Group(object.group,
                     [&] { SetSyntax(object.kind, ReadSyntaxText(in, log_, object.literal), object.failure); });
        }
        in.Group(Word::EmptyValueGroup, [&] {
            SyntaxText empty;
            empty.locale = ReadLocale(in, log_);
            empty.text = in.Text();
            empty.ignoresCase = in.IsYes();
            constexpr uint8_t kNever = 4;
            // Never is also the fallback handed to Choose, so it takes a value of its own instead
            // of the 0 that place starts with.
            empty.place = in.Choose<uint8_t>(
                {{Word::OnInput, 1}, {Word::OnOutput, 2}, {Word::Always, 3}, {Word::Never, kNever}}, kNever);
            SetSyntax(kControlEmpty, empty, kEmptyValue);
        });
    });
}

}  // namespace weft::treesmith
