// Looks for broken links between the tables, the lists and the pools of a map source, mends them in memory and tells
// about them in a report.

#include <algorithm>
#include <map>

#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"
#include "design/sourcestore/text_pair.h"
#include "host/files.h"

namespace weft::sourcestore {

namespace {

// Places of lists count in such records, so a list at place 10 begins at word 40 of the area,
// which is byte 80.
constexpr size_t kListRecord = 4;  // words

/// Findings about both sides' lists; inputs say MS12n, outputs MS13n.
struct ListWords {
    // Picks the list of a map that the texts are about, so one loop over kLists can serve inputs,
    // outputs and rules alike.
    ItemList MapRecord::*list;
    std::u16string_view kind;     ///< in findings
    std::u16string_view heading;  ///< in the dump of two lists
    // Both templates begin with the map's number and name. `missing` then takes the count,
    // `collision` the kind, number and name of the other list's map. A changed text must keep that
    // order.
    std::u16string_view missing, collision;
};
// The order decides who wins a collision: within a map, inputs claim their records before outputs,
// and outputs before rules. The list that comes later gets the finding.
constexpr ListWords kLists[] = {
    {&MapRecord::inputs, u"input", u" INPUT", u"\r\nMS107 - Map %d ('%s') has %d inputs, but no input list.\r\n",
     u"\r\nMS108 - The input list of map %d ('%s') collides with\r\nthe %s list of map %d ('%s').\r\n"},
    {&MapRecord::outputs, u"output", u"OUTPUT", u"\r\nMS109 - Map %d ('%s') has %d outputs, but no output list.\r\n",
     u"\r\nMS110 - The output list of map %d ('%s') collides with\r\nthe %s list of map %d ('%s').\r\n"},
    {&MapRecord::rules, u"rule", u"  RULE", u"\r\nMS111 - Map %d ('%s') has %d rules, but no rule list.\r\n",
     u"\r\nMS112 - The rule list of map %d ('%s') collides with\r\nthe %s list of map %d ('%s').\r\n"},
};

// The first three texts take the map's number, its name and the card, and the first two also the
// place in the list. The other five must all take place, map number, map name and card in this
// order, because CheckCardList fills whichever one FaultOfName picks with the same values.
struct CardWords {
    std::u16string_view noSuchCard, unusedCard, usedTwice, noName, nameOfAnother, notNamedBack, wrongMap, badName;
};
constexpr CardWords kInputCard = {
    u"\r\nMS120 - Map %d ('%s') contains an invalid\r\ncard number (%d) as input card %d.\r\n",
    u"\r\nMS121 - Map %d ('%s') points to unused card %d\r\nas input card %d.\r\n",
    u"\r\nMS122 - Map %d ('%s') points to card %d as an input;\r\n that card is used by another map.\r\n",
    u"\r\nMS123 - Input card %d of map %d ('%s') has no name;\r\na name ('Card_%d') will be assigned.\r\n",
    u"\r\nMS124 - The name pointed to by input card %d of map %d\r\n('%s') is in use; a new card name ('Card_%d') "
    u"will be assigned.\r\n",
    u"\r\nMS125 - The name pointed to by input card %d of map %d\r\n('%s') does not point back to the card;\r\na new "
    u"name ('Card_%d') will be assigned.\r\n",
    u"\r\nMS126 - The name pointed to by input card %d of map %d\r\n('%s') does not point back to the map;\r\na new "
    u"name ('Card_%d') will be assigned.\r\n",
    u"\r\nMS127 - The card name pointer for input card %d of map %d\r\n('%s') is invalid;\r\n a new card name "
    u"('Card_%d') will be assigned.\r\n",
};
constexpr CardWords kOutputCard = {
    u"\r\nMS130 - Map %d ('%s') contains an invalid\r\ncard number (%d) as output card %d.\r\n",
    u"\r\nMS131 - Map %d ('%s') points to unused card %d\r\nas output card %d.\r\n",
    u"\r\nMS132 - Map %d ('%s') points to card %d as an output;\r\nthat card is used by another map.\r\n",
    u"\r\nMS133 - Output card %d of map %d ('%s') has no name;\r\na name ('Card_%d') will be assigned.\r\n",
    u"\r\nMS134 - The name pointed to by output card %d of map %d\r\n('%s') is in use; a new card name ('Card_%d') "
    u"will be assigned.\r\n",
    u"\r\nMS135 - The name pointed to by output card %d of map %d\r\n('%s') does not point back to the card;\r\na new "
    u"name ('Card_%d') will be assigned.\r\n",
    u"\r\nMS136 - The name pointed to by output card %d of map %d\r\n('%s') does not point back to the map;\r\na new "
    u"name ('Card_%d') will be assigned.\r\n",
    u"\r\nMS137 - The card name pointer for output card %d of map %d\r\n('%s') is invalid;\r\na new card name "
    u"('Card_%d') will be assigned.\r\n",
};

// Checks one source in a chain of passes that feed each other. CheckLists walks the lists of each
// map, and on the way marks the listed cards and counts the uses of rules; CheckCards and
// CheckRules then look for what no list led to. Mended are the names of maps and cards, map names
// out of use, and the use counts and stored form of rules. Free runs, missing or colliding lists,
// wrong numbers within lists and unlisted cards are only reported.
class StructureCheck {
  public:
    explicit StructureCheck(MapSource& source) : source_(source) {}

    /// The report.
    std::u16string Run() {
        // Comes first because the later findings print map names, which are then the mended ones.
        CheckMapNames();
        CheckGaps();
        CheckLists();
        // Needs CheckLists before it, which gives listedCards_ its size as well as its marks.
        CheckCards();
        CheckRules();
        // Goes through Write and not Find, so that the closing line does not count as a finding
        // itself.
        Write(u"\r\nMS100 - Analysis complete; %d error(s) encountered.\r\n", findings_);
        // Moves the report out, and the collected marks and counts stay behind, so an object is
        // good for one run.
        return std::move(report_);
    }

  private:
    /// Whose list has a record of the area of lists.
    struct Owner {
        // Points into the table of maps, which therefore must not grow or shrink while owners_ is
        // in use.
        const MapRecord* map = nullptr;
        size_t number = 0;
        const ListWords* words = nullptr;
    };

    template <class... Values>
    void Write(std::u16string_view text, const Values&... values) {
        report_ += FormatTemplate(text, values...);
    }
    template <class... Values>
    void Find(std::u16string_view text, const Values&... values) {
        ++findings_;
        Write(text, values...);
    }

    void CheckMapNames();
    void CheckGaps();
    void CheckLists();
    bool ClaimList(const Owner& owner);
    void WriteBoth(const Owner& other, const Owner& owner);
    void CheckCardList(size_t map, const ItemList& cards, const CardWords& words);
    std::u16string_view FaultOfName(const CardRecord& card, uint16_t number, size_t map, const CardWords& words);
    void CheckRuleList(size_t map);
    void CheckCards();
    void CheckRules();
    void NewName(Pool pool, uint16_t& name, std::string_view before, std::string prefix, uint16_t number);

    std::u16string MapName(size_t map) const {
        return ToUtf16(source_.Texts(Pool::MapNames).Text(source_.tables.maps[map].name));
    }

    MapSource& source_;
    std::u16string report_;
    uint32_t findings_ = 0;
    // Holds the first list that claimed a record; later claims do not replace it.
    std::map<size_t, Owner> owners_;           // by record of the area of lists
    std::vector<bool> listedCards_;            // by card
    std::map<uint16_t, uint16_t> namedCards_;  // by name
    // Counts each mention in a list, so a rule that one map lists twice has two uses.
    std::map<uint16_t, size_t> uses_;          // by rule
};

// ---- Names

/// A name that nobody has yet: the prefix and the number, else the prefix with other second, third and first letters.
void StructureCheck::NewName(Pool pool, uint16_t& name, std::string_view before, std::string prefix, uint16_t number) {
    constexpr size_t kPrefixes = 26 * 26 * 26;
    RecordPool& names = source_.Texts(pool);
    const auto text = [&] { return std::string(before).append(prefix).append(std::to_string(number)); };
    if (names.Find(text()) != 0) prefix.replace(1, 2, "AP");
    for (size_t tried = 0; names.Find(text()) != 0 && tried < kPrefixes; ++tried) {
        // Counts up like an odometer, the third letter fastest: a letter below Z ends the step, a
        // Z becomes A and carries to the letter before it.
        for (size_t letter : {2, 1, 0}) {
            if (prefix[letter] != 'Z') {
                ++prefix[letter];
                break;
            }
            prefix[letter] = 'A';
        }
    }
    name = names.InternNew(text());
    // Makes the name point back to its owner; for cards, FaultOfName and CheckCards rely on this
    // link.
    names.SetChain(name, number);
}

void StructureCheck::CheckMapNames() {
    RecordPool& names = source_.Texts(Pool::MapNames);
    std::vector<MapRecord>& maps = source_.tables.maps.records;
    // Has room for every 16-bit id, so any name that a record holds can be an index.
    std::vector<bool> isClaimed(0x10000);
    std::vector<size_t> nameless;
    for (size_t i = 0; i < maps.size(); ++i) {
        if (!maps[i].InUse()) continue;
        const uint16_t name = maps[i].name;
        if (name == 0) {
            Find(u"\r\nMS101 - Map has no name; a name ('Map_%d') will be assigned.\r\n", i);
        } else if (!names.Has(name)) {
            // Has to be ruled out before the next test, whose finding prints the text of the name.
            Find(u"\r\nMS103 - Map name pointer is invalid; a name ('Map_%d') will be assigned.\r\n", i);
        } else if (isClaimed[name]) {
            Find(u"\r\nMS102 - Map name '%s' is not unique; a new name ('Map_%d') will be assigned.\r\n", MapName(i),
                 i);
        } else {
            // The first map with a name keeps it; a later one with the same id is the one renamed.
            isClaimed[name] = true;
            continue;
        }
        nameless.push_back(i);
    }
    // Runs before any new name is made. A name given earlier would be unclaimed here and would be
    // dropped again, and names dropped here no longer stand in the way of new ones.
    for (uint16_t name : names.Ids()) {
        if (isClaimed[name]) continue;
        Find(u"\r\nMS104 - Map name '%s' is not in use and has been deleted.\r\n", ToUtf16(names.Text(name)));
        names.SetUses(name, 0);
    }
    for (size_t i : nameless) NewName(Pool::MapNames, maps[i].name, {}, "Map_", static_cast<uint16_t>(i));
}

// ---- Lists

/// Free runs in the area, as the file has it.
void StructureCheck::CheckGaps() {
    if (!source_.listArea) return;
    constexpr size_t kGapHeadAt = 26, kRecordSize = kListRecord * sizeof(uint16_t);
    const ByteView area(*source_.listArea);
    // Gaps are numbered from 1, and 0 ends the chain. Gap 3 begins at byte (3 - 1) * 8 = 16; its
    // first word is the number of the next gap, its second its own length in records.
    for (uint16_t gap = LoadLe16(&source_.header[kGapHeadAt]); gap != 0;) {
        const size_t at = (gap - size_t{1}) * kRecordSize;
        const std::optional<uint16_t> next = ReadLe16(area, at), length = ReadLe16(area, at + 2);
        // When the length could be read, the next number before it could be too, and `at` lies
        // within the area, so the subtraction cannot wrap. A gap at byte 16 with length 2 needs 16
        // bytes from there.
        if (!length || *length * kRecordSize > area.size() - at) {
            Find(u"\r\nMS106 - List space that was never allocated is in the free chain.\r\n");
            return;
        }
        // Each gap leads to one before it.
        if (*next >= gap) {
            // Numbers that strictly fall also guarantee that the loop ends; a gap that leads to
            // itself is caught as well.
            Find(u"\r\nMS105 - The list free chain contains circular reference.\r\n");
            return;
        }
        gap = *next;
    }
}

void StructureCheck::CheckLists() {
    const std::vector<MapRecord>& maps = source_.tables.maps.records;
    listedCards_.resize(source_.tables.cards.Size());
    for (size_t i = 0; i < maps.size(); ++i) {
        if (!maps[i].InUse()) continue;
        for (const ListWords& words : kLists) {
            const ItemList& list = maps[i].*words.list;
            if (list.items.empty()) {
                // Without items there is nothing to claim or follow, so a count other than 0 is
                // all that can be wrong here.
                if (list.count != 0) Find(words.missing, i + 1, MapName(i), list.count);
                continue;
            }
            // The content of a colliding list is not looked at. Its cards stay unmarked and its
            // rules uncounted, so unless another list names them, CheckCards reports the cards and
            // CheckRules treats the rules as unused.
            if (!ClaimList({&maps[i], i, &words})) continue;
            if (words.list == &MapRecord::rules) {
                CheckRuleList(i);
            } else {
                CheckCardList(i, list, words.list == &MapRecord::inputs ? kInputCard : kOutputCard);
            }
        }
    }
}

/// Lists that changed since they were read have a place of their own.
bool StructureCheck::ClaimList(const Owner& owner) {
    const ItemList& list = owner.map->*owner.words->list;
    if (list.place == 0) return true;
    // Rounds up to whole records: five items at place 10 take (5 + 3) / 4 = 2 records, 10 and 11.
    const size_t end = list.place + (list.items.size() + kListRecord - 1) / kListRecord;
    for (size_t record = list.place; record < end; ++record) {
        // Inserts only where nobody has the record yet. After a collision, the records claimed
        // before it stay with this list, so a third list can collide with it in turn.
        const auto [claimed, isFree] = owners_.emplace(record, owner);
        if (isFree) continue;
        const Owner& other = claimed->second;
        Find(owner.words->collision, owner.number + 1, MapName(owner.number), other.words->kind, other.number + 1,
             MapName(other.number));
        WriteBoth(other, owner);
        return false;
    }
    return true;
}

/// The words that two lists have between them, from the first word of either to the last.
void StructureCheck::WriteBoth(const Owner& other, const Owner& owner) {
    // Turns a word of the area into the index within one side's list, or nothing where that list
    // does not reach. With six items at place 10 and three at place 11, the lists cover words 40
    // to 45 and 44 to 46; word 44 is index 4 of the first and 0 of the second.
    const auto wordOf = [](const Owner& side, size_t at) -> std::optional<size_t> {
        const ItemList& list = side.map->*side.words->list;
        const size_t first = list.place * kListRecord;
        return at >= first && at - first < list.items.size() ? std::optional(at - first) : std::nullopt;
    };
    const auto cardStatus = [&](uint16_t card) -> std::u16string {
        if (card >= source_.tables.cards.Size()) return u"Invalid ";
        const uint16_t chain = source_.Texts(Pool::CardNames).Chain(source_.tables.cards[card].name);
        // Pads to the eight characters of "Invalid ", so that the columns stay in line.
        return FormatTemplate(u"%-8s", FormatTemplate(u"Map %d", chain));
    };
    const ItemList& one = other.map->*other.words->list;
    const ItemList& two = owner.map->*owner.words->list;
    Write(u"\r\nMS140 -    %d - - - - - - - - - M A P   N U M B E R - - - - - - - - - %d", other.number + 1,
          owner.number + 1);
    Write(u"\r\nMS141 - %s List      HEX        RULE         CARD          %s List", other.words->heading,
          owner.words->heading);
    Write(u"\r\nMS142 -   Index:        VALUE:     Status:      Status:           Index:");
    const size_t end = std::max(one.place * kListRecord + one.items.size(), two.place * kListRecord + two.items.size());
    for (size_t at = std::min(one.place, two.place) * kListRecord; at < end; ++at) {
        const std::optional<size_t> inOne = wordOf(other, at), inTwo = wordOf(owner, at);
        if (!inOne && !inTwo) continue;
        const uint16_t word = inOne ? one.items[*inOne] : two.items[*inTwo];
        // The two lists can be of different kinds, so each word is judged both as a rule and as a
        // card.
        const std::u16string_view rule = source_.Texts(Pool::Rules).Has(word) ? u" Valid " : u"Invalid";
        const std::u16string card = cardStatus(word);
        if (!inTwo) {
            Write(u"\r\nMS143 -     %02X           %04X      %s      %s", *inOne, word, rule, card);
        } else if (!inOne) {
            Write(u"\r\nMS144 -                  %04X      %s      %s            %02X", word, rule, card, *inTwo);
        } else {
            Write(u"\r\nMS145 -     %02X           %04X      %s      %s            %02X", *inOne, word, rule, card,
                  *inTwo);
        }
    }
    Write(u"\r\n\r\n");
}

/// The finding about the name of a card, or nothing.
std::u16string_view StructureCheck::FaultOfName(const CardRecord& card, uint16_t number, size_t map,
                                                const CardWords& words) {
    const RecordPool& names = source_.Texts(Pool::CardNames);
    // The order matters: the name must exist before its links are read. The last test compares the
    // two bytes that open the entry with the map's number from 1, so the third map expects 03 00;
    // an entry too short for them also counts as the wrong map.
    if (card.name == 0) return words.noName;
    if (!names.Has(card.name)) return words.badName;
    if (namedCards_.contains(card.name)) return words.nameOfAnother;
    if (names.Chain(card.name) != number) return words.notNamedBack;
    return ReadLe16(names.Data(card.name), 0) != map + 1 ? words.wrongMap : std::u16string_view();
}

void StructureCheck::CheckCardList(size_t map, const ItemList& cards, const CardWords& words) {
    // Goes from the last card to the first, with places from 1. When two cards of a list share a
    // name, the later one therefore keeps it.
    for (size_t place = cards.items.size(); place > 0; --place) {
        const uint16_t number = cards.items[place - 1];
        if (number >= source_.tables.cards.Size()) {
            Find(words.noSuchCard, map + 1, MapName(map), number, place);
            continue;
        }
        CardRecord& card = source_.tables.cards[number];
        if (!card.InUse()) {
            Find(words.unusedCard, map + 1, MapName(map), number, place);
            continue;
        }
        // Also true for a card that stands twice in the same list, not just for one of another
        // map.
        if (listedCards_[number]) {
            Find(words.usedTwice, map + 1, MapName(map), number);
            continue;
        }
        listedCards_[number] = true;
        if (const std::u16string_view fault = FaultOfName(card, number, map, words); !fault.empty()) {
            Find(fault, place, map + 1, MapName(map), number);
            std::string mapNumber;
            // With these two bytes in front and the link that NewName sets, the new name meets the
            // tests of FaultOfName.
            AppendLe(mapNumber, static_cast<uint16_t>(map + 1));
            NewName(Pool::CardNames, card.name, mapNumber, "Card_", number);
        }
        // Must follow the mending, so that the name noted as taken is the one the card ends up
        // with.
        namedCards_.emplace(card.name, number);
    }
}

void StructureCheck::CheckRuleList(size_t map) {
    const std::vector<uint16_t>& rules = source_.tables.maps[map].rules.items;
    for (size_t i = rules.size(); i-- > 0;) {
        if (source_.Texts(Pool::Rules).Has(rules[i])) {
            ++uses_[rules[i]];
        } else {
            Find(u"\r\nMS113 - The rule pointer for rule %d of map %d ('%s') is invalid.\r\n", i, map + 1,
                 MapName(map));
        }
    }
}

// ---- What no list has

void StructureCheck::CheckCards() {
    const RecordPool& names = source_.Texts(Pool::CardNames);
    for (size_t i = 0; i < source_.tables.cards.Size(); ++i) {
        const CardRecord& card = source_.tables.cards[i];
        if (!card.InUse() || listedCards_[i]) continue;
        // The text is shown only if the name points back to this card; else it may belong to
        // another one. The first two bytes are the map number and are left out.
        const bool isNamed = names.Has(card.name) && names.Chain(card.name) == i;
        const std::string_view name = names.Text(card.name);
        Find(u"\r\nMS114 - Card number %d ('%s', Map %d) is neither\r\nin a list nor in the available chain.\r\n",
             i + 1, ToUtf16(isNamed && name.size() > 2 ? name.substr(2) : ""),
             ReadLe16(names.Data(card.name), 0).value_or(0));
    }
}

void StructureCheck::CheckRules() {
    constexpr size_t kShown = 75;  // characters
    RecordPool& rules = source_.Texts(Pool::Rules);
    // A fixed list of ids, since uses change during the walk. The findings number rules by their
    // position in it, not by id.
    const std::vector<uint16_t> ids = rules.Ids();
    std::map<uint16_t, std::string> mended;
    for (size_t position = ids.size(); position-- > 0;) {
        const uint16_t id = ids[position];
        const std::string_view entry = rules.Text(id);
        const TextPair pair = ReadPair(entry);
        const std::u16string text(
            CutText(ToUtf16(std::string(UpToZero(pair.first)).append(UpToZero(pair.second))), kShown));
        std::string sound = WritePair(pair.first, pair.second);
        // The first text and two more bytes already fill the entry, so nothing is left for the
        // second. The rewritten pair is then brought to the old size, cut or filled up with zeros.
        if (pair.first.size() + sizeof(uint16_t) >= entry.size()) {
            Find(u"\r\nMS115 - Internal error - rule has been truncated:\r\n'%s'.\r\n", text);
            sound.resize(entry.size());
        }
        // An entry can also differ without being truncated; it is then rewritten without a
        // finding.
        if (sound != entry) mended[id] = std::move(sound);
        const uint16_t uses = rules.Uses(id);
        // The stored count has 16 bits, so 70000 mentions become 65535 and do not wrap to 4464. A
        // rule that no list mentions gets 0 from the map.
        const auto counted = static_cast<uint16_t>(std::min<size_t>(uses_[id], 0xFFFF));
        if (counted == 0) {
            Find(u"\r\nMS116 - Rule number %d is not used and has been deleted:\r\n'%s'.\r\n", position, text);
            mended.erase(id);
        } else if (uses != counted) {
            Find(u"\r\nMS117 - The use count of rule number %d has been reset (from %d to %d):\r\n'%s'.\r\n", position,
                 uses, counted, text);
        }
        if (uses != counted) rules.SetUses(id, counted);
    }
    if (mended.empty()) return;
    // Waits until the walk is over, because the conversion gives out new ids while `ids` and uses_
    // go by the old ones. Afterwards every reference to a rule in the tables has to be moved to
    // its new id.
    const PoolIds newIds = rules.Convert([&mended](uint16_t id, std::string_view text) {
        const auto found = mended.find(id);
        return found == mended.end() ? std::string(text) : found->second;
    });
    ForEachReference(source_.tables, Pool::Rules, [&newIds](uint16_t& id) { id = newIds(id); });
}

}  // namespace

}  // namespace weft::sourcestore

using namespace weft;
using namespace weft::sourcestore;

extern "C" int CheckMapStructure(MapSourceHandle handle) {
    return Answer<int>([&] {
        MapSource& source = SourceOf(handle);
        // Created before the check, so that a source whose report cannot be written there is
        // refused unchanged. If writing fails later, the mending in memory has already happened.
        File file(WithExtension(source.path, ".QSE"), FileMode::Create);
        if (!file) throw Refused();
        std::string bytes;
        // Writes each UTF-16 unit with its low byte first, without a byte order mark.
        for (char16_t c : StructureCheck(source).Run()) AppendLe(bytes, static_cast<uint16_t>(c));
        if (!file.Write(bytes) || !file.Close()) throw Refused();
        // Tells that the report was written, even if it lists findings; their number stands only
        // in its last line.
        return 1;
    });
}
