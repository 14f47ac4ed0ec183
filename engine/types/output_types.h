// A map's types as the builder needs them: the syntax around their objects and the form of their values, as they are
// written.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/types/input_plan.h"

namespace weft::engine {

/// An initiator, terminator or delimiter as it is written.
struct OutputSyntax {
    std::string text;  ///< of a variable one: what stands while its item has no value
    TypeId item{};     ///< the syntax item that gives the value; none: the text is fixed
    /// Of a variable one: who reads it finds here what the item's value is from now on.
    bool givesValue = false;

    bool IsGiven() const { return item != kNoType || !text.empty(); }
};

struct OutputItem {
    struct Form {
        NumberFormat number;  ///< these two: of such items
        DateItem date;
        std::string padText;  ///< of texts; empty: not padded
        size_t padLength = 0;
        bool padsCharacters = false;  ///< padLength counts characters, else bytes
        std::string absent;           ///< what holds the place of a required value that there is not

        /// In what padLength counts.
        size_t LengthOf(const Charset& set, std::string_view text) const;
        /// Adds as many whole pads as fit.
        void Pad(const Charset& set, bool onTheLeft, std::string& text) const;
    };

    const InputItem* input = nullptr;
    Form form;
    std::unique_ptr<Form> outsideFixedGroups;  ///< when the item is padded in those only
    std::string emptyValue;                    ///< stands for an absent value, without a terminator; may be empty
    bool emptyHasInitiator = false;
    bool escapesEnd = false;  ///< it writes other characters for what ends it, so that nothing in it does
    std::optional<char> end;  ///< how that begins, where it is known; data without it are whole
    std::string blank;        ///< fills the place in a group of fixed format where nothing else does

    const Form& FormIn(bool isFixedGroup) const {
        return isFixedGroup || !outsideFixedGroups ? form : *outsideFixedGroups;
    }
    /// Whether something in the data as they are written may end them. Release characters are another matter.
    bool MayHoldEnd(std::string_view data) const {
        return !escapesEnd && (!end || data.find(*end) != std::string_view::npos);
    }
};

struct OutputType {
    enum class Delimited : uint8_t { No, Before, Between, Behind };

    const InputType* input = nullptr;
    OutputSyntax initiator, terminator, delimiter;
    Delimited delimited = Delimited::No;  ///< where delimiters stand to the components
    bool isExplicit = false;              ///< ... also to those that are missing
    bool isFixed = false;
    /// Nothing but blanks stands between the components, and nothing releases them: a page is laid out, where values
    /// may have blanks of their own.
    bool isPage = false;
    std::unique_ptr<OutputItem> item;  ///< null for a group
};

class OutputTypes {
  public:
    explicit OutputTypes(const LoadedMap& map);

    const OutputType& Type(TypeId number) const { return types_[number]; }
    size_t Count() const { return types_.size(); }
    /// Whether a release character can be needed anywhere.
    bool HasReleases() const { return hasReleases_; }

  private:
    ById<TypeId, OutputType> types_;
    bool hasReleases_ = false;
};

}  // namespace weft::engine
