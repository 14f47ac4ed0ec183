// Rules and remarks: both are lists of pairs of texts.

#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"
#include "design/sourcestore/text_pair.h"

using namespace weft;
using namespace weft::sourcestore;

namespace {

// Rules and remarks share the templates below, which learn from this which list to use and which
// pool its ids belong to. An id has a meaning only in its own pool.
struct PairKind {
    ItemList MapRecord::*list;
    Pool pool;
    bool isNewOneBare;  ///< without the zeros behind the texts, which come when it is set anew
};
constexpr PairKind kRules = {&MapRecord::rules, Pool::Rules, true};
constexpr PairKind kRemarks = {&MapRecord::remarks, Pool::Remarks, false};

// A text that is empty or all blanks ends up empty: find_last_not_of gives npos, and npos + 1
// wraps to 0. For "ab  " it gives 1, so two characters stay.
std::string WithoutBlanksBehind(std::string text) {
    text.resize(text.find_last_not_of(' ') + 1);
    return text;
}

/// The pool's entry for a callers' record; a null record has empty texts.
template <class Record>
uint16_t AddPair(NewTexts& texts, const PairKind& kind, const Record* from, bool isBare) {
    std::string first = from ? Narrow(from->*Record::kTexts[0]) : "";
    std::string second = from ? Narrow(from->*Record::kTexts[1]) : "";
    if (isBare) {
        // The pool cuts them off an entry that ends with them, and the length before the text would be wrong.
        second = WithoutBlanksBehind(std::move(second));
    } else {
        // With a zero as its last character, a text that ends in blanks no longer does so for the
        // pool, so they survive there. Find takes the zeros off again.
        first += '\0';
        second += '\0';
    }
    const std::string entry = WritePair(first, second);
    if (entry.empty()) throw Refused();
    return texts.Add(kind.pool, entry);
}

uint16_t Count(MapSourceHandle handle, uint16_t map, const PairKind& kind) {
    return Answer([&] { return (MapToRead(handle, map).map.*kind.list).items.size(); });
}

// Callers count from 1: number 3 is items[2], and 0 or a number behind the end is refused. Set
// needs the reference to replace the id where it lies.
uint16_t& ItemOf(ItemList& list, uint16_t number) {
    if (number == 0 || number > list.items.size()) throw Refused();
    return list.items[number - size_t{1}];
}

/// The texts without zeros, valid until the pool changes.
TextPair Find(MapSourceHandle handle, uint16_t map, uint16_t number, const PairKind& kind) {
    const FoundMap found = MapToRead(handle, map);
    const uint16_t id = ItemOf(found.map.*kind.list, number);
    // The ids in a list may come straight from a file, so the pool is asked whether it has this
    // one before its text is read.
    if (!found.source.Texts(kind.pool).Has(id)) throw Refused();
    const TextPair pair = ReadPair(found.source.Texts(kind.pool).Text(id));
    return {UpToZero(pair.first), UpToZero(pair.second)};
}

/// New blocks; the second text is null when it is empty.
template <template <class> class Record>
uint16_t Get(MapSourceHandle handle, uint16_t map, uint16_t number, const PairKind& kind, Record<char16_t>* to) {
    return Answer([&] {
        if (!to) throw Refused();
        const TextPair pair = Find(handle, map, number, kind);
        // The texts gather in a record of our own and reach the caller's only at the end; a throw
        // on the way leaves `*to` as it was.
        Owned<Record<char16_t>> record;
        record.*record.kTexts[0] = NewText(ToUtf16(pair.first));
        if (!pair.second.empty()) record.*record.kTexts[1] = NewText(ToUtf16(pair.second));
        *to = record.Release();
        return 1;
    });
}

/// Into the buffers that the caller has.
template <template <class> class Record>
uint16_t Get(MapSourceHandle handle, uint16_t map, uint16_t number, const PairKind& kind, Record<char>* to) {
    return Answer([&] {
        if (!to) throw Refused();
        const TextPair pair = Find(handle, map, number, kind);
        // Both texts are converted before the first buffer is written. A text whose buffer is null
        // is left out.
        const std::string texts[] = {FromUtf8<char>(pair.first), FromUtf8<char>(pair.second)};
        for (size_t i = 0; i < std::size(texts); ++i) {
            if (char* buffer = to->*to->kTexts[i]) FillText(buffer, texts[i]);
        }
        return 1;
    });
}

template <class Record>
uint16_t Create(MapSourceHandle handle, uint16_t map, const PairKind& kind, const Record* from) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& owner = MapToChange(source, map);
        // If Append refuses because the lists are full, `texts` still owns the new id and releases
        // it as it goes. Keep may therefore come only after Append.
        NewTexts texts(source);
        source.Append(owner.*kind.list, AddPair(texts, kind, from, kind.isNewOneBare));
        texts.Keep();
        source.Touch(owner);
        // The new item is the last, so the count is also its 1-based number: 3 for a map that had
        // two.
        return (owner.*kind.list).items.size();
    });
}

template <class Record>
uint16_t Set(MapSourceHandle handle, uint16_t map, uint16_t number, const PairKind& kind, const Record* from) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& owner = MapToChange(source, map);
        // The number is checked before any text is added. The reference outlasts Edit, which gives
        // up the stored layout but moves no items.
        uint16_t& item = ItemOf(owner.*kind.list, number);
        NewTexts texts(source);
        const uint16_t id = AddPair(texts, kind, from, false);
        texts.Keep();
        // Without Edit the stored list area would stay, and EncodeSource could write the old id
        // back to the file.
        source.Edit(owner.*kind.list);
        source.Texts(kind.pool).Release(std::exchange(item, id));
        source.Touch(owner);
        return 1;
    });
}

uint16_t Delete(MapSourceHandle handle, uint16_t map, uint16_t number, const PairKind& kind) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& owner = MapToChange(source, map);
        // ItemOf refuses a bad number here, and RemoveAt relies on that, as it checks nothing
        // itself. The id has to be released while the list still has it.
        source.Texts(kind.pool).Release(ItemOf(owner.*kind.list, number));
        source.RemoveAt(owner.*kind.list, number - size_t{1});
        source.Touch(owner);
        return 1;
    });
}

}  // namespace

extern "C" {

uint16_t GetRuleCount(MapSourceHandle handle, uint16_t map) {
    return Count(handle, map, kRules);
}
// The type of `to` picks between the two forms of Get: new blocks for one, the caller's buffers
// for the other.
uint16_t GetRuleEx(MapSourceHandle handle, uint16_t map, uint16_t rule, SourceRuleEx* to) {
    return Get(handle, map, rule, kRules, to);
}
uint16_t GetRule(MapSourceHandle handle, uint16_t map, uint16_t rule, SourceRule* to) {
    return Get(handle, map, rule, kRules, to);
}
uint16_t CreateRuleEx(MapSourceHandle handle, uint16_t map, const SourceRuleEx* from) {
    return Create(handle, map, kRules, from);
}
uint16_t CreateRule(MapSourceHandle handle, uint16_t map, const SourceRule* from) {
    return Create(handle, map, kRules, from);
}
uint16_t SetRuleEx(MapSourceHandle handle, uint16_t map, uint16_t rule, const SourceRuleEx* from) {
    return Set(handle, map, rule, kRules, from);
}
uint16_t SetRule(MapSourceHandle handle, uint16_t map, uint16_t rule, const SourceRule* from) {
    return Set(handle, map, rule, kRules, from);
}
uint16_t DeleteRule(MapSourceHandle handle, uint16_t map, uint16_t rule) {
    return Delete(handle, map, rule, kRules);
}

uint16_t GetRemarkCount(MapSourceHandle handle, uint16_t map) {
    return Count(handle, map, kRemarks);
}
uint16_t GetRemarkEx(MapSourceHandle handle, uint16_t map, uint16_t remark, SourceRemarkEx* to) {
    return Get(handle, map, remark, kRemarks, to);
}
uint16_t GetRemark(MapSourceHandle handle, uint16_t map, uint16_t remark, SourceRemark* to) {
    return Get(handle, map, remark, kRemarks, to);
}
// A remark gets the zeros behind its texts already here, whereas a rule gets them when it is first
// set.
uint16_t CreateRemarkEx(MapSourceHandle handle, uint16_t map, const SourceRemarkEx* from) {
    return Create(handle, map, kRemarks, from);
}
uint16_t CreateRemark(MapSourceHandle handle, uint16_t map, const SourceRemark* from) {
    return Create(handle, map, kRemarks, from);
}
uint16_t SetRemarkEx(MapSourceHandle handle, uint16_t map, uint16_t remark, const SourceRemarkEx* from) {
    return Set(handle, map, remark, kRemarks, from);
}
uint16_t SetRemark(MapSourceHandle handle, uint16_t map, uint16_t remark, const SourceRemark* from) {
    return Set(handle, map, remark, kRemarks, from);
}
// The remarks behind it move up: once remark 2 is deleted, the former remark 3 answers to 2.
uint16_t DeleteRemark(MapSourceHandle handle, uint16_t map, uint16_t remark) {
    return Delete(handle, map, remark, kRemarks);
}

}  // extern "C"
