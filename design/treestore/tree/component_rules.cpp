/*
 * Turns the text of a component's rule into the bytes that are stored, and those back into text.
 * MakeStoredRule parses the text, lets a resolver work on the parsed code and puts references in
 * place of the type names, so that RuleText can write the rule with the names of today. The
 * parser's token list is shared state that belongs to the text read last, so the words have to be
 * taken before anything else is parsed.
 */
#include "design/treestore/tree/component_rules.h"

#include <algorithm>

#include "design/ruleparse/ruleparse.h"
#include "design/treestore/tree/messages.h"
#include "design/treestore/tree/names.h"
#include "design/treestore/tree/rule_names.h"
#include "design/treestore/tree/stored_rule.h"
#include "host/blocks.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

constexpr size_t kUnknownTypeLength = 8;

/// A name as one token of a rule, and whether only blanks lie between it and the next one.
struct Word {
    size_t begin, end;
    bool isJoined = false;
};

/// The names that the parser found in the text it read last. What stands in comments and literals is none.
std::vector<Word> ReadWords(size_t textSize) {
    std::vector<Word> words;
    bool onlyBlanks = false;
    for (int32_t i = 0; i < GetTokenCount(); ++i) {
        int32_t tokenClass = 0, position = 0, length = 0;
        GetTokenInfo(i, &tokenClass, &position, &length);
        const bool isBlank = tokenClass >= kClassLineFeed;
        // Positions count from 1: position 5 with length 3 gives the range from 4 up to, but not
        // including, 7. Names that reach past the text are left out.
        if (tokenClass == kClassName && position > 0 && position - 1 + length <= static_cast<int32_t>(textSize)) {
            // The flag is set only after a word was stored, so back() never meets an empty list.
            if (onlyBlanks) words.back().isJoined = true;
            words.push_back({static_cast<size_t>(position - 1), static_cast<size_t>(position - 1 + length)});
            onlyBlanks = true;
        } else if (!isBlank) {
            onlyBlanks = false;
        }
    }
    return words;
}

/// Words from `first` on that make up the name; 0 when they do not.
size_t MatchName(std::u16string_view text, const std::vector<Word>& words, size_t first, std::u16string_view name) {
    for (size_t i = first; i < words.size(); ++i) {
        const std::u16string_view word = text.substr(words[i].begin, words[i].end - words[i].begin);
        if (!name.starts_with(word)) return 0;
        name.remove_prefix(word.size());
        if (name.empty()) return i + 1 - first;
        // The name has one blank between its words where the rule may have a longer run. For the
        // name "Items" and the word "Item" the rest is "s", which is no match.
        if (name.front() != u' ' || !words[i].isJoined) return 0;
        name.remove_prefix(1);
    }
    return 0;
}

/// The text with references in place of the names that denote types.
std::string WithReferences(std::u16string_view text, const std::vector<Word>& words,
                           const std::vector<NamedType>& names) {
    std::vector<std::u16string> wideNames;
    for (const NamedType& name : names) wideNames.push_back(ToUtf16(name.name));
    std::string result;
    size_t copied = 0;
    for (size_t i = 0; i < words.size();) {
        // Names are tried from the last to the first, and match stays on the one that fitted.
        size_t count = 0, match = names.size();
        while (count == 0 && match > 0) count = MatchName(text, words, i, wideNames[--match]);
        if (count == 0) {
            ++i;
            continue;
        }
        result += ToUtf8(text.substr(copied, words[i].begin - copied));
        // The count goes along with the type, so that RuleText shows as many names as were
        // written: "Item Sub" is kept with 2 levels. A count above 255 is kept as 255.
        result += StoredRule::Reference(names[match].type, static_cast<uint8_t>(std::min<size_t>(count, UINT8_MAX)));
        copied = words[i + count - 1].end;
        i += count;
    }
    return result + ToUtf8(text.substr(copied));
}

}  // namespace

std::string MakeStoredRule(const Tree& tree, std::string_view text, bool isIdentifier, uint16_t group,
                           size_t position) {
    const std::u16string wide = ToUtf16(text);
    ParsedRule* parsed = nullptr;
    StoredRule rule;
    // A rejected text is packed without code and without isParsed, and its names stay plain words
    // that no renaming reaches.
    if (OldParseRule(wide.c_str(), &parsed, isIdentifier ? kRuleIdentifier : kRuleStructure) != kRuleValid) {
        rule.text = text;
        return rule.Pack();
    }
    const Block block = Block::Adopt(parsed);
    const std::vector<Word> words = ReadWords(wide.size());
    RuleNameResolver resolver(tree, group, position);
    rule.code = resolver.Resolve(RuleBytes(parsed));
    rule.text = WithReferences(wide, words, resolver.Names());
    rule.isParsed = true;
    return rule.Pack();
}

std::string RuleText(const Tree& tree, uint16_t id) {
    const StoredRule rule = StoredRule::Read(tree.Text(Pool::Rules, id));
    std::string text;
    // PieceAt moves the position forward; nothing else in the loop does.
    for (size_t at = 0; at < rule.text.size();) {
        const StoredRule::Piece piece = rule.PieceAt(at);
        if (piece.levels == 0) {
            text += piece.plain;
        } else if (tree.Type(piece.type)) {
            text += EnclosingNames(tree, piece.type, piece.levels);
        } else {
            text += CutText(std::string_view(MessageText(kMessageUnknownType)), kUnknownTypeLength);
        }
    }
    return text;
}

}  // namespace weft::treestore
