// The literals at which data end: delimiters and terminators of everything that is being read at a place.
//
//     const StopSet* stops = &none.With({&comma}).With({&newline, &release});     // made once, then found again
//     size_t end = stops->Keys().Find(text);
//     if (stops->LongestAt(state, text.substr(end))) ...
//
// A set never changes, so whoever gives up an attempt just goes back to the set that was in force before.

#pragma once

#include <bitset>
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/values/text_compare.h"

namespace weft::engine {

struct Stop {
    const SyntaxLiteral* literal = nullptr;
    const SyntaxLiteral* release = nullptr;  ///< in front of the literal it makes it data; null: nothing does

    bool operator==(const Stop&) const = default;
};

class StopSet {
  public:
    StopSet() = default;

    const StopSet& With(const Stop& stop) const;
    /// The same literals, each of which `release` also makes data: for an item that has a release character of its own.
    const StopSet& ReleasedBy(const SyntaxLiteral& release) const;
    /// The same literals for data that are written: those without a release character have the innermost one of the
    /// others, as readers take it before every literal. One that is a literal, too, is none for others.
    const StopSet& ReleasedAlike(TextState& state) const;

    /// Those that can begin within a run of two-byte characters, where a byte that looks like another one is half a
    /// character.
    const StopSet& WithinShifts() const;

    bool Empty() const { return stops_.empty(); }
    /// Keys (charset.h) of characters at which a literal or a release character may begin.
    const ByteSet& Keys() const { return keys_; }
    /// Whether a key alone tells that a literal begins: all are one byte, and nothing makes them data.
    bool KeysDecide() const { return areAllOneByte_ && releases_.empty(); }
    /// The same for literals and release characters together: what a key belongs to, IsRelease tells.
    bool AreAllOneByte() const { return areAllOneByte_; }
    bool IsRelease(char key) const { return releases_.find(key) != std::string::npos; }
    /// Whether CR LF is one of them. Most programs take LF alone for the end of a line, too.
    bool EndLines() const { return endLines_; }
    /// Bytes of text that the questions below want to see.
    size_t Reach() const { return reach_; }

    /// Length of the longest literal that the text begins with; 0 when it begins with none.
    size_t LongestAt(TextState& state, std::string_view text) const;

    /// A release character with what it makes data: a literal, or itself.
    struct Released {
        size_t release = 0;  ///< its length; 0: there is none
        size_t data = 0;
    };
    Released ReleasedAt(TextState& state, std::string_view text) const;

    /// Length of a release character alone that the text begins with, whatever comes behind it; 0 when it is none, or
    /// is one of the literals, too.
    size_t ReleaseAt(TextState& state, std::string_view text) const;

    bool HasReleases() const { return !releases_.empty(); }
    /// Whether a release character makes each literal data.
    bool AreAllReleased() const { return areAllReleased_; }
    /// The other way round, for data that are written: what at the beginning of `text` needs a release character.
    struct Escape {
        size_t length = 0;  ///< of the literal, or of a release character; 0: nothing does
        const SyntaxLiteral* release = nullptr;
    };
    Escape EscapeAt(TextState& state, std::string_view text) const;

  private:
    struct Wider {
        Stop stop;  // the literal that was added; only a release: all got it; nothing: WithinShifts
        std::unique_ptr<StopSet> set;
    };

    void Add(const Stop& stop);

    std::vector<Stop> stops_;
    ByteSet keys_;
    std::bitset<256> beginnings_;  // first bytes of what a literal can match
    bool areAllOneByte_ = true, areAllReleased_ = true, endLines_ = false;
    std::string releases_;  // their keys
    size_t reach_ = 1;
    mutable std::vector<Wider> wider_;
    mutable const StopSet* alike_ = nullptr;  // ReleasedAlike, when it was asked for
};

}  // namespace weft::engine
