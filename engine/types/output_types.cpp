/*
 * Turns each type of a loaded map into what writing needs: the syntax as bytes, the place of
 * delimiters, and how values are padded or replaced when absent. One planner goes through the
 * types in the order of their numbers, first the syntax, then the group or the item. The results
 * point into the map's input plan, which therefore has to outlive them.
 */
#include "engine/types/output_types.h"

#include <algorithm>
#include <utility>

#include "engine/values/literal_text.h"
#include "engine/values/plain_text.h"
#include "engine/values/text_convert.h"
#include "formats/character_pairs.h"
#include "formats/presentations.h"

namespace weft::engine {
namespace {

class TypePlanner {
  public:
    // The native character set has to be in the state before any literal is turned into text with
    // it.
    explicit TypePlanner(const LoadedMap& map) : map_(map) { state_.native = map.NativeCharset(); }

    OutputType Plan(TypeId number) const {
        const InputType& input = map_.input->Type(number);
        OutputType type;
        type.input = &input;
        type.initiator = Written(input.initiator, *input.set);
        type.terminator = Written(input.terminator, *input.set);
        if (input.group) PlanGroup(*input.group, *input.set, type);
        if (input.item) type.item = PlanItem(input, map_.file.Types()[number]);
        return type;
    }

  private:
    void PlanGroup(const InputGroup& group, const Charset& set, OutputType& type) const {
        type.isFixed = group.Is(InputGroup::Format::Fixed);
        type.isExplicit = group.isExplicit;
        type.delimiter = Written(group.delimiter, set);
        // Without delimiters between components, type.delimited stays No and the type is no page.
        if (!group.Is(InputGroup::Format::Delimited)) return;
        type.delimited = group.place == DelimiterPlace::Prefix  ? OutputType::Delimited::Before
                         : group.place == DelimiterPlace::Infix ? OutputType::Delimited::Between
                                                                : OutputType::Delimited::Behind;
        const auto releases = [](const InputComponent& component) {
            return component.type && (component.type->release || component.type->group);
        };
        const char blank = static_cast<char>(set.space);
        // An empty delimiter passes as well, since nothing in it differs from a blank. A variable
        // delimiter does not, as its item may give it another value.
        type.isPage = type.delimiter.item == kNoType && !type.input->release &&
                      type.delimiter.text.find_first_not_of(blank) == std::string::npos &&
                      std::ranges::none_of(group.components, releases);
    }

    OutputSyntax Written(const std::optional<InputSyntax>& syntax, const Charset& typeSet) const {
        if (!syntax) return {};
        // A literal brings its own character set; an empty one, as a variable syntax may have,
        // takes that of the type.
        const Charset& set = syntax->literal.Empty() ? typeSet : syntax->literal.Set();
        return {LiteralText(state_, set, syntax->literal.Coded()), syntax->item, !syntax->choices.empty()};
    }

    std::unique_ptr<OutputItem> PlanItem(const InputType& type, const TypeRecord& record) const {
        auto item = std::make_unique<OutputItem>();
        item->input = type.item.get();
        item->form = PlanForm(type, record, true);
        // A second form is made only when padding depends on the group; otherwise FormIn gives the
        // first one everywhere.
        if (!type.item->binary && type.item->pad.onlyInFixedGroups)
            item->outsideFixedGroups = std::make_unique<OutputItem::Form>(PlanForm(type, record, false));
        // The width is in bytes, so it is divided by the size of a unit: 10 bytes at 2 per unit
        // make 5 spaces before encoding.
        if (!type.item->binary && item->form.absent.empty())
            item->blank = EncodeAscii(*type.set, std::string(type.item->width / type.set->unit, ' '));
        const Flags<EmptyFlag> flags = record.emptyFlags;
        if (type.emptyValue && (flags.Has(EmptyFlag::WithoutInitiator) || flags.Has(EmptyFlag::Required))) {
            item->emptyValue = LiteralText(state_, type.emptyValue->Set(), type.emptyValue->Coded());
            // When both flags are set, WithoutInitiator decides.
            item->emptyHasInitiator = !flags.Has(EmptyFlag::WithoutInitiator);
        }
        // The end is known only between marks and with a single fixed terminator. Otherwise
        // item.end stays unset, and MayHoldEnd says yes to all data.
        if (type.initiator && type.terminator && type.terminator->item == kNoType && type.terminator->choices.empty())
            PlanEnd(type, type.terminator->literal.ExactText(), *item);
        return item;
    }

    /// Of an item between marks. Where it writes `end` otherwise, as a text of JSON does, the first one of the other
    /// characters has to be written otherwise, too.
    static void PlanEnd(const InputType& type, std::string_view end, OutputItem& item) {
        const CharacterClass* const characters = type.item->restriction.characters;
        if (end.empty()) return;
        if (!characters || !characters->IsExclusion()) {
            item.end = end == "\r\n" ? '\n' : end[0];  // a line may end without CR, too
            return;
        }
        // The bytes that the class writes in place of a character, or nothing when it leaves the
        // character as it is.
        const auto escapeOf = [&](char character) -> std::string_view {
            const uint16_t word = characters->Word(static_cast<uint8_t>(character));
            const auto pair = word & kValueIsPlain ? PlainCharacterPair(*characters, word) : std::nullopt;
            return pair ? AsText(pair->from) : std::string_view();
        };
        const std::string_view escape = escapeOf(end[0]);
        // With " written as \", the backslash must be written otherwise too. Else a value ending
        // in a backslash would make the closing quote look like part of the data.
        item.escapesEnd = !escape.empty() && !escapeOf(escape[0]).empty();
    }

    OutputItem::Form PlanForm(const InputType& type, const TypeRecord& record, bool padsInFixedGroups) const {
        const ItemFields& fields = record.item;
        const ByteView presentation = map_.file.Entry(Pool::Presentations, fields.presentation);
        const ByteView pad = map_.file.Entry(Pool::Literals, fields.pad);
        OutputItem::Form form;
        switch (type.item->kind) {
            case InputItem::Kind::Number:
                form.number = DecodeNumberFormat(state_, record, presentation, pad, padsInFixedGroups);
                // The text for no value is padded like a value, so that it fills the same place.
                form.absent = Field(form.number.style.noneText, form.number.padding, *type.set);
                break;
            case InputItem::Kind::Date:
                form.date = DecodeDateItem(state_, record, presentation, pad, padsInFixedGroups);
                form.absent = Field(form.date.format.noneText, form.date.padding, *type.set);
                break;
            default:
                PlanTextPad(type, fields, pad, padsInFixedGroups, form);
                form.absent = AsText(ReadNoneText(presentation));
                // Relies on the pad that PlanTextPad has just put into the form; without one it
                // changes nothing.
                form.Pad(*type.set, type.item->pad.left, form.absent);
        }
        // Binary fields have a place to fill even when no text for a missing value is given.
        if (type.item->binary && form.absent.empty()) form.absent = BinaryNothing(*type.item, fields);
        return form;
    }

    std::string Field(std::string text, const FieldPadding& padding, const Charset& set) const {
        // Padding comes before encoding, so the pads are encoded together with the text.
        PadField(padding, 0, text, 0, ExtraWidth(state_, set, padding, text));
        EncodePlain(state_, set, 0, text);
        return text;
    }

    void PlanTextPad(const InputType& type, const ItemFields& fields, ByteView pad, bool padsInFixedGroups,
                     OutputItem::Form& form) const {
        const Flags<PadFlag> flags = fields.padFlags;
        // padText stays empty here, which is how Pad knows that there is nothing to add.
        if (!flags.Has(PadFlag::Padded) || (flags.Has(PadFlag::InFixedGroup) && !padsInFixedGroups)) return;
        form.padText = type.item->binary ? std::string(1, '\0') : std::string(AsText(ReadPadText(pad)));
        form.padsCharacters = fields.padUsing.Has(PadUsing::Characters);
        // The length must be in the unit that LengthOf counts: minChars goes with characters,
        // minSize with bytes.
        form.padLength = !flags.Has(PadFlag::InCharacters) ? fields.paddedSize
                         : form.padsCharacters             ? fields.minChars
                                                           : fields.minSize;
    }

    /// The bytes of a binary field without a value.
    static std::string BinaryNothing(const InputItem& item, const ItemFields& fields) {
        std::string bytes(item.minBytes, '\0');
        const bool isPacked = item.kind != InputItem::Kind::Text && item.kind != InputItem::Kind::Syntax &&
                              fields.Kind() == BinaryKind::Packed;
        constexpr char kPlusC = 0x0C, kPlusF = 0x0F;
        // A packed number has its sign in the low half of the last byte, so three bytes become 00
        // 00 0C or 00 00 0F. An item without a minimum size has no last byte to set.
        if (isPacked && !bytes.empty()) bytes.back() = fields.format.Has(ItemFormat::PlusC) ? kPlusC : kPlusF;
        return bytes;
    }

    const LoadedMap& map_;
    TextState state_;
};

}  // namespace

size_t OutputItem::Form::LengthOf(const Charset& set, std::string_view text) const {
    return padsCharacters ? CountCharacters(set, text) : text.size();
}

void OutputItem::Form::Pad(const Charset& set, bool onTheLeft, std::string& text) const {
    const size_t size = text.size(), length = LengthOf(set, text);
    // Leaving here when the text is long enough also keeps the unsigned subtraction below from
    // wrapping.
    if (padText.empty() || length >= padLength) return;
    const size_t unit = std::max<size_t>(LengthOf(set, padText), 1);
    // Rounded down, so the text may stay short: from length 3 to 10 with a pad of 2, three pads
    // fit and give 9.
    const size_t pads = (padLength - length) / unit;
    if (padText.size() == 1) text.append(pads, padText[0]);
    for (size_t i = 0; padText.size() > 1 && i < pads; ++i) text += padText;
    // The pads were appended, so they are turned round to the front: ab00 with size 2 becomes
    // 00ab.
    if (onTheLeft) std::rotate(text.begin(), text.begin() + static_cast<ptrdiff_t>(size), text.end());
}

OutputTypes::OutputTypes(const LoadedMap& map) {
    const TypePlanner planner(map);
    types_.reserve(map.file.Types().size());
    for (const TypeId type : map.file.Types().Ids()) {
        // Types are found by position, so they have to be added in the order of their numbers.
        types_.push_back(planner.Plan(type));
        hasReleases_ |= types_.back().input->release.has_value();
    }
}

std::shared_ptr<const OutputTypes> PlanOutputTypes(const LoadedMap& map) {
    return std::make_shared<const OutputTypes>(map);
}

}  // namespace weft::engine
