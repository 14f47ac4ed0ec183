/*
 * Scans a map document once, tag by tag, and notes on which lines maps, cards, object sets and
 * passwords stand, and which type trees and input types are named. It does not check the XML; the
 * current map, object and flags carry the context from one tag to the next. LineOf then answers
 * from these notes.
 */
#include "tools/buildmap/map_document.h"

#include <algorithm>

#include "formats/entities.h"
#include "host/texts.h"

namespace {

using namespace weft;

std::string Key(const std::string& map, const std::string& object, const std::string& rule) {
    // The zero characters keep the parts apart: without them, map ab with object c and map a with
    // object bc would share a key.
    return map + '\0' + object + '\0' + rule;
}

}  // namespace

MapDocument::MapDocument(std::string_view text) {
    std::string map, object;
    bool isInput = false, isDatabase = false;
    size_t line = 1, objectLine = 1;
    for (size_t open = text.find('<'); open != text.npos;) {
        // An unclosed tag runs to the last character. An empty text never enters the loop, so
        // size() - 1 cannot wrap.
        const size_t close = std::min(text.find('>', open), text.size() - 1);
        const size_t next = text.find('<', close);
        const std::string tag(text.substr(open, close - open));
        const std::string content = DecodeEntities(text.substr(close + 1, next - close - 1));
        const auto valueOf = [&tag](std::string_view attribute) {
            const size_t at = tag.find(attribute);
            if (at == tag.npos) return std::string();
            const size_t value = at + attribute.size();
            return DecodeEntities(tag.substr(value, tag.find('"', value) - value));
        };
        // The blank before name keeps the attribute cardname from matching.
        if (tag.starts_with("<Map ")) lines_.emplace(Key(map = valueOf(" name=\""), "", ""), line);
        if (const std::string card = valueOf(" cardname=\""); !card.empty()) lines_.emplace(Key(map, card, ""), line);
        if (tag.starts_with("<Schema ")) trees_.insert(valueOf(" typetree=\""));
        if (tag.starts_with("<CodePageFallback ")) withFallback_.insert(map);
        if (tag == "<Input" || tag == "</Input") isInput = tag == "<Input";
        if (isInput && tag.starts_with("<Schema ")) read_.insert(valueOf(" type=\""));
        if (tag == "<objectset") lines_.emplace(Key(map, object = content, ""), objectLine = line);
        if (tag == "<objectrule") lines_.emplace(Key(map, object, content), objectLine);
        if (tag.starts_with("<DB_Source") || tag.starts_with("<DB_Target")) isDatabase = true;
        if (tag == "</DB_Source" || tag == "</DB_Target") isDatabase = false;
        if (FindFolded(content, "-PASSWORD ") != content.npos &&
            (isDatabase || FindFolded(content, "-DBTYPE ") != content.npos)) {
            passwords_.push_back(line);
        }
        // Counted only now, so that everything above was noted with the line where the tag begins.
        line += static_cast<size_t>(std::ranges::count(text.substr(open, next - open), '\n'));
        open = next;
    }
}

size_t MapDocument::LineOf(const std::string& map, const std::string& object, const std::string& rule) const {
    for (const std::string& key : {Key(map, object, rule), Key(map, object, ""), Key(map, "", "")}) {
        if (const auto found = lines_.find(key); found != lines_.end()) return found->second;
    }
    return 1;
}
