/*
 * Rewrites UTF-16 text from one bidirectional form to another with ICU, and strips blanks between
 * XML tags. Changed only computes the new form bytes; ReorderText then compares the old and new
 * form and applies only the steps in which they differ: order or orientation first, shaping last.
 * The ICU helpers return their input when ICU reports an error, so a failed step does not lose the
 * text.
 */
#include "engine/values/text_bidi.h"

#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/ushape.h>

#include <memory>

namespace weft {
namespace {

using Bidi = std::unique_ptr<UBiDi, decltype(&ubidi_close)>;

/// Between the order of reading and the order on the screen; each way undoes the other.
std::u16string Reordered(std::u16string_view text, bool toReading, bool mirror) {
    UErrorCode error = U_ZERO_ERROR;
    const Bidi bidi(ubidi_open(), &ubidi_close);
    const auto size = static_cast<int32_t>(text.size());
    constexpr UBiDiLevel kLeftToRight = 0;
    // Has to be set before ubidi_setPara, which works out the levels. The paragraph is always
    // taken as left-to-right; ReorderText handles right-to-left screens by an extra reversal.
    ubidi_setInverse(bidi.get(), toReading);
    ubidi_setPara(bidi.get(), text.data(), size, kLeftToRight, nullptr, &error);
    std::u16string out(text.size() * 2, u'\0');  // marks may be put in to keep the order
    const auto options = static_cast<uint16_t>(mirror ? UBIDI_DO_MIRRORING : 0);
    const int32_t length =
        ubidi_writeReordered(bidi.get(), out.data(), static_cast<int32_t>(out.size()), options, &error);
    if (U_FAILURE(error)) return std::u16string(text);
    out.resize(static_cast<size_t>(length));
    return out;
}

std::u16string Reversed(std::u16string_view text, bool mirror) {
    UErrorCode error = U_ZERO_ERROR;
    std::u16string out(text.size(), u'\0');
    // Combining marks stay behind their base letter; a plain reversal would attach them to the
    // neighbouring one.
    const auto options = static_cast<uint16_t>(UBIDI_KEEP_BASE_COMBINING | (mirror ? UBIDI_DO_MIRRORING : 0));
    ubidi_writeReverse(text.data(), static_cast<int32_t>(text.size()), out.data(), static_cast<int32_t>(out.size()),
                       options, &error);
    return U_SUCCESS(error) ? out : std::u16string(text);
}

/// Arabic letters in the shapes that they take beside each other, and digits as Arabic writes them; or back.
std::u16string Shaped(std::u16string_view text, bool shape) {
    UErrorCode error = U_ZERO_ERROR;
    // Lengths can change both ways: shaping joins lam and alef into one character, and taking the
    // shapes off splits it into two again.
    std::u16string out(text.size() * 2, u'\0');
    const uint32_t options =
        shape ? U_SHAPE_LETTERS_SHAPE | U_SHAPE_DIGITS_EN2AN : U_SHAPE_LETTERS_UNSHAPE | U_SHAPE_DIGITS_AN2EN;
    const int32_t length = u_shapeArabic(text.data(), static_cast<int32_t>(text.size()), out.data(),
                                         static_cast<int32_t>(out.size()), options, &error);
    if (U_FAILURE(error)) return std::u16string(text);
    out.resize(static_cast<size_t>(length));
    return out;
}

}  // namespace

BidiForm Changed(BidiForm form, BidiChange change, bool mirror) {
    // Clears the whole group before setting one bit, so the two opposites of a group are never
    // both set. The other groups of the byte keep their bits.
    const auto set = [](uint8_t& field, uint8_t mask, uint8_t bits) {
        field = static_cast<uint8_t>((field & ~mask) | bits);
    };
    constexpr uint8_t kOrder = BidiForm::kLogical | BidiForm::kVisual;
    constexpr uint8_t kOrientation = BidiForm::kLeftToRight | BidiForm::kRightToLeft;
    constexpr uint8_t kShaping = BidiForm::kShapingOn | BidiForm::kShapingOff;
    switch (change) {
        case BidiChange::LogicalOrder:
            set(form.order, kOrder, BidiForm::kLogical);
            break;
        case BidiChange::VisualOrder:
            set(form.order, kOrder, BidiForm::kVisual);
            break;
        case BidiChange::LeftToRight:
            set(form.order, kOrientation, BidiForm::kLeftToRight);
            break;
        case BidiChange::RightToLeft:
            set(form.order, kOrientation, BidiForm::kRightToLeft);
            break;
        case BidiChange::ShapingOn:
            set(form.shaping, kShaping, BidiForm::kShapingOn);
            break;
        case BidiChange::ShapingOff:
            set(form.shaping, kShaping, BidiForm::kShapingOff);
            break;
    }
    set(form.order, BidiForm::kMirrorOn | BidiForm::kMirrorOff, mirror ? BidiForm::kMirrorOn : BidiForm::kMirrorOff);
    return form;
}

std::u16string ReorderText(std::u16string_view text, BidiForm from, BidiForm to) {
    std::u16string out(text);
    if (text.empty()) return out;
    // One side asking for mirroring is enough. Bits that are not set count as logical,
    // left-to-right and unshaped, so a form of all zeros needs no special case.
    const bool mirror = (from.order | to.order) & BidiForm::kMirrorOn;
    const bool wasVisual = from.order & BidiForm::kVisual, isVisual = to.order & BidiForm::kVisual;
    const bool wasRight = from.order & BidiForm::kRightToLeft, isRight = to.order & BidiForm::kRightToLeft;
    if (wasVisual != isVisual) {
        // Reordered knows only left-to-right screens, so a right-to-left one is reversed before it
        // is read, or after it is written. These reversals do not mirror, because Reordered
        // already does and brackets would be turned twice.
        if (wasVisual && wasRight) out = Reversed(out, false);
        out = Reordered(out, wasVisual, mirror);
        if (isVisual && isRight) out = Reversed(out, false);
    } else if (isVisual && wasRight != isRight) {
        out = Reversed(out, mirror);
    }
    const bool wasShaped = from.shaping & BidiForm::kShapingOn, isShaped = to.shaping & BidiForm::kShapingOn;
    return wasShaped == isShaped ? out : Shaped(out, isShaped);
}

std::u16string WithoutTagSpaces(std::u16string_view xml) {
    std::u16string out;
    out.reserve(xml.size());
    // `closing` tells whether the latest tag began with "</"; `between` tells whether blanks are
    // being dropped. "<a> <b> x </b> </a>" becomes "<a><b> x </b></a>": the blanks around x stay
    // because a closing tag follows directly after <b>.
    bool closing = false, between = false;
    for (size_t at = 0; at < xml.size(); ++at) {
        const char16_t unit = xml[at];
        if (unit == u'<') {
            closing = at + 1 < xml.size() && xml[at + 1] == u'/';
            // Blanks inside a tag, such as those before attributes, have to stay.
            between = false;
        }
        if (!between || !u_isWhitespace(unit)) out.push_back(unit);
        if (unit == u'>') {
            const size_t next = xml.find(u'<', at);
            // Only what stands between an opening tag and its end is the element's text.
            between = closing || next == xml.npos || xml.substr(next, 2) != u"</";
        }
    }
    return out;
}

}  // namespace weft
