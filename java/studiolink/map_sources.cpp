// Natives of Mapsdb: map sources, their maps and what these hold.

#include <algorithm>
#include <cctype>

#include "com_korvane_skyloom_vrx_mapsdb_Mapsdb.h"
#include "design/mapintake/mapintake.h"
#include "design/ruleparse/ruleparse.h"
#include "design/sourcestore/sourcestore.h"
#include "formats/rule_code.h"
#include "host/files.h"
#include "host/texts.h"
#include "java/studiolink/exec_options.h"
#include "java/studiolink/native.h"
#include "java/studiolink/records.h"
#include "maprun/convert_file.h"

using namespace weft;
using namespace weft::studio;

// Gives Java access to map sources: their files, maps, cards, rules, audits, remarks and execution
// options, and the names used in rule texts. Simple calls are forwarded; the others turn Java
// texts and objects into C texts and records, call the store inside InNative and turn the answer
// back. Records go through tables of fields, with Stored holding what the store returned and
// freeing its texts. A change reads the stored record first, lays the Java object over it and
// writes the whole back. The functions for rules work on text alone and need no source.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_mapsdb_Mapsdb_##name

// ----------------------------------------------------------------------------------------------------------- Passed on

FORWARD(CreateMapFile)
FORWARD(OpenMapFile)
FORWARD(SaveMapFile)
FORWARD(CloseMapFile)
FORWARD(GetMSFChangedFlag)
FORWARD(IsSameMapFile)
FORWARD(CheckMapStructure)
FORWARD(InitResourceAliases)
FORWARD(ExitResourceAliases)

FORWARD(GetMapCount)
FORWARD(GetMapNumber)
FORWARD(CreateMap)
FORWARD(InsertMap)
FORWARD(RenameMap)
FORWARD(DeleteMap)
FORWARD(GetLastMapUsed)
FORWARD(SetLastMapUsed)
FORWARD(IsQMSInternational)
FORWARD(IsMapExternal)
FORWARD(IsMapValid)
FORWARD(IsQRMMap)
FORWARD(GetMapRuntime)
FORWARD(SetMapRuntime)
FORWARD(SetReferenceFile)
FORWARD(RefreshReferenceFile)

FORWARD(GetInputCardCount)
FORWARD(DeleteInputCard)
FORWARD(GetOutputCardCount)
FORWARD(DeleteOutputCard)
FORWARD(GetRuleCount)
FORWARD(DeleteRule)
FORWARD(GetAuditCount)
FORWARD(DeleteAudit)
FORWARD(GetRemarkCount)
FORWARD(DeleteRemark)

// ------------------------------------------------------------------------------------------------------ Files and maps

namespace {

MapSourceHandle SourceOf(jlong source) {
    return MapSourceHandle(source);
}

/// Frees the text; null when there is none.
jstring TakeText(JNIEnv* env, char16_t* text) {
    // Adopted before the conversion, so the text is freed even if making the Java string throws.
    const Block block = Block::Adopt(text);
    return text ? ToJavaText(env, TextView(text)) : nullptr;
}

}  // namespace

jstring NATIVE(GetMapName)(JNIEnv* env, jclass, jlong source, jshort map) {
    // Map numbers are unsigned, while Java's short is signed: 40000 arrives as -25536, and the
    // cast makes it 40000 again.
    return InNative([&] { return TakeText(env, GetMapNameEx(SourceOf(source), static_cast<uint16_t>(map))); });
}

jstring NATIVE(GetReferenceFile)(JNIEnv* env, jclass, jlong source, jshort map) {
    return InNative([&] { return TakeText(env, GetReferenceFileEx(SourceOf(source), static_cast<uint16_t>(map))); });
}

jstring NATIVE(GetFullPath)(JNIEnv* env, jclass, jstring sourcePath, jstring filePath) {
    return InNative([&] {
        return TakeText(env,
                        GetFullPathEx(FromJavaText16(env, sourcePath).c_str(), FromJavaText16(env, filePath).c_str()));
    });
}

jint NATIVE(CopyMap)(JNIEnv* env, jclass, jlong source, jshort map, jlong target, jstring name) {
    return InNative([&]() -> jint {
        const JavaTextArgument wanted(env, name);
        if (!CopyMap(SourceOf(source), static_cast<uint16_t>(map), SourceOf(target), wanted)) return 0;
        // The copy is looked up by name in the target, as Java wants its number; 0 tells of a
        // failed copy.
        return GetMapNumber(SourceOf(target), wanted);
    });
}

/// An older document stays as it is until the new one is whole.
jboolean NATIVE(ExportMap)(JNIEnv* env, jclass, jstring path, jlong source) {
    return InNative([&]() -> jboolean {
        FileReplacement document(FromJavaText(env, path));
        if (!document.Content()) return false;
        const int file = File(document.Content().Path(), FileMode::ReadWrite).Detach();  // closed over there
        // The order matters: ExportMap has closed the file by the time Commit puts it in place of
        // the old one. A failed export skips Commit, and Commit itself returns zero for success.
        return ExportMap(file, SourceOf(source)) && !document.Commit();
    });
}

jboolean NATIVE(ReportMap)(JNIEnv* env, jclass, jstring path, jlong source) {
    return WithoutLock([&]() -> jboolean {
        File document = File::CreateUnique(TemporaryFolder(), "maps", ".xml");
        const std::string name = document.Path();
        // Only the export, which needs the store, runs in InNative; the conversion below stays
        // outside it. Detach gives the open file to ExportMap, which closes it, so ConvertFile can
        // open it by name.
        const bool isExported =
            document && InNative([&] { return ExportMap(document.Detach(), SourceOf(source)) != 0; });
        const bool isReported = isExported && ConvertFile("MapReport", name, FromJavaText(env, path));
        // The temporary document goes whether or not the two steps worked.
        RemoveFile(name);
        return isReported;
    });
}

jboolean NATIVE(ImportMap)(JNIEnv* env, jclass, jstring document, jstring path) {
    return InNative([&]() -> jboolean {
        const MapSourceHandle source = ImportMap(JavaTextArgument(env, document));
        if (!source) return false;
        // The result is kept until the source is closed, so a failed save does not leave the
        // source open.
        const bool isSaved = SaveMapFile(source, JavaTextArgument(env, path), kSourceInPlace) != 0;
        CloseMapFile(source);
        return isSaved;
    });
}

// ------------------------------------------------------------------------------------------------------------- Records

namespace {

// Input and output cards share this table. The wide texts are pointers to blocks of their own,
// which is why a record from the store has to go through FreeTexts.
constexpr RecordField kCard[] = {
    WIDE_TEXT(SourceCardEx, lpszName),
    WIDE_TEXT(SourceCardEx, lpszTypeName),
    WIDE_TEXT(SourceCardEx, lpszTreeName),
    WIDE_TEXT(SourceCardEx, lpszFileLocation),
    WIDE_TEXT(SourceCardEx, lpszBackupFileName),
    WIDE_TEXT(SourceCardEx, lpszFileName),
    WIDE_TEXT(SourceCardEx, lpszDBQName),
    WIDE_TEXT(SourceCardEx, lpszDBTable),
    WIDE_TEXT(SourceCardEx, lpszDBCommand),
    NUMBER(SourceCardEx, dwFetchUnit),
    BYTE(SourceCardEx, bIntegralMode),
    BYTE(SourceCardEx, bReuseWorkArea),
    BYTE(SourceCardEx, bBackupSwitch),
    BYTE(SourceCardEx, bBackupAlways),
    BYTE(SourceCardEx, bMapDirectory),
    BYTE(SourceCardEx, bAppendBackup),
    BYTE(SourceCardEx, bRollbackOnFailure),
    BYTE(SourceCardEx, bRetrySwitch),
    BYTE(SourceCardEx, bIgnoreAdapterWarnings),
    BYTE(SourceCardEx, byDocVer),
    NUMBER(SourceCardEx, wMapSuccessAction),
    NUMBER(SourceCardEx, wScope),
    NUMBER(SourceCardEx, wRetryAttempts),
    NUMBER(SourceCardEx, wRetryInterval),
    NUMBER(SourceCardEx, byIOType),
    BYTE(SourceCardEx, byUpdateNo),
    BYTE(SourceCardEx, byBackupIOType),
    BYTE(SourceCardEx, bUniqueBackup),
    WIDE_TEXT(SourceCardEx, lpszXmlNameSpacePairs),
    WIDE_TEXT(SourceCardEx, lpszMetaDataLocation),
};
// ResolveTreePaths writes back this field alone, so the other fields of the Java card stay as they
// are.
constexpr RecordField kTreeName[] = {WIDE_TEXT(SourceCardEx, lpszTreeName)};
constexpr RecordField kRule[] = {WIDE_TEXT(SourceRuleEx, lpszLValue), WIDE_TEXT(SourceRuleEx, lpszRValue)};
constexpr RecordField kAudit[] = {WIDE_TEXT(SourceAuditEx, lpszType), NUMBER(SourceAuditEx, wForEach),
                                  NUMBER(SourceAuditEx, wDetail), NUMBER(SourceAuditEx, wItemData)};
constexpr RecordField kRemark[] = {WIDE_TEXT(SourceRemarkEx, lpszTopic), WIDE_TEXT(SourceRemarkEx, lpszRemark)};

/// What the store has, or an empty record.
template <class Record>
struct Stored {
    // The getter fills the record in place, and the destructor frees its texts whatever the getter
    // returned.
    template <class Get>
    explicit Stored(Get get) : isThere(get(&record) != 0) {}
    // A copy would share the text pointers and free them twice.
    Stored(const Stored&) = delete;
    ~Stored() { FreeTexts(record); }

    // Must stay ahead of isThere: members are initialised in the order of their declaration, so
    // the record is emptied first and then filled by the getter. The other way round, the emptying
    // would wipe out what the getter wrote.
    Record record = {};
    const bool isThere;
};

template <class Record, class Get>
jboolean GetPart(JNIEnv* env, jobject object, std::span<const RecordField> fields, Get get) {
    return InNative([&]() -> jboolean {
        const Stored<Record> stored(get);
        JavaFrame java(env);
        // Also done when the part does not exist, so the object then shows the empty record; the
        // return value tells the difference. Without an object, the call only asks whether the
        // part is there.
        if (object) RecordTexts::Write(java, object, &stored.record, fields);
        return stored.isThere;
    });
}

/// What the object does not tell stays as it is stored.
template <class Record, class Get, class Set>
jint SetPart(JNIEnv* env, jobject object, std::span<const RecordField> fields, Get get, Set set) {
    return InNative([&]() -> jint {
        const Stored<Record> stored(get);
        // The record starts as what is stored, and stored outlives it, so texts taken over from
        // there stay valid until set returns. If Read fails, set is not called and the answer is
        // 0.
        JavaRecord<Record> record(fields, stored.record);
        JavaFrame java(env);
        return record.Read(java, object) ? set(&record) : 0;
    });
}

}  // namespace

// Makes the natives to get, create and set one part of a map: for Rule these are GetRule,
// CreateRule and SetRule, which call GetRuleEx, CreateRuleEx and SetRuleEx. Create passes a getter
// that finds nothing, so fields the object does not tell start empty; Set starts from the stored
// part. Create returns the number from the store, while Set makes it a yes or no.
#define PART_OF_MAP(part, Record, fields)                                                                              \
    jboolean NATIVE(Get##part)(JNIEnv * env, jclass, jlong source, jshort map, jshort number, jobject object) {        \
        return GetPart<Record>(env, object, fields, [&](Record* record) {                                              \
            return Get##part##Ex(SourceOf(source), static_cast<uint16_t>(map), static_cast<uint16_t>(number), record); \
        });                                                                                                            \
    }                                                                                                                  \
    jint NATIVE(Create##part)(JNIEnv * env, jclass, jlong source, jshort map, jobject object) {                        \
        return SetPart<Record>(                                                                                        \
            env, object, fields, [](Record*) { return 0; },                                                            \
            [&](const Record* record) {                                                                                \
                return Create##part##Ex(SourceOf(source), static_cast<uint16_t>(map), record);                         \
            });                                                                                                        \
    }                                                                                                                  \
    jboolean NATIVE(Set##part)(JNIEnv * env, jclass, jlong source, jshort map, jshort number, jobject object) {        \
        return SetPart<Record>(                                                                                        \
                   env, object, fields,                                                                                \
                   [&](Record* record) {                                                                               \
                       return Get##part##Ex(SourceOf(source), static_cast<uint16_t>(map),                              \
                                            static_cast<uint16_t>(number), record);                                    \
                   },                                                                                                  \
                   [&](const Record* record) {                                                                         \
                       return Set##part##Ex(SourceOf(source), static_cast<uint16_t>(map),                              \
                                            static_cast<uint16_t>(number), record);                                    \
                   }) != 0;                                                                                            \
    }

PART_OF_MAP(InputCard, SourceCardEx, kCard)
PART_OF_MAP(OutputCard, SourceCardEx, kCard)
PART_OF_MAP(Rule, SourceRuleEx, kRule)
PART_OF_MAP(Audit, SourceAuditEx, kAudit)
PART_OF_MAP(Remark, SourceRemarkEx, kRemark)

jboolean NATIVE(GetExecOptions)(JNIEnv* env, jclass, jlong source, jshort map, jobject object) {
    return InNative([&]() -> jboolean {
        EXEOPTS options = {};
        const bool done = GetExecOptions(SourceOf(source), static_cast<uint16_t>(map), &options) != 0;
        JavaFrame java(env);
        // Written one field at a time, as a span of one, so that a single field can be left out.
        for (const RecordField& field : kExecOptions) {
            const char* value = reinterpret_cast<const char*>(&options) + field.offset;
            // A system text lies in the record at its offset, so a zero first character means
            // empty. Numbers and flags are written even when they are 0.
            const bool isEmpty = field.kind == RecordField::Kind::SystemText && !*value;  // Java keeps its own
            if (object && !isEmpty) RecordTexts::Write(java, object, &options, {&field, 1});
        }
        return done;
    });
}

jboolean NATIVE(SetExecOptions)(JNIEnv* env, jclass, jlong source, jshort map, jobject object) {
    return InNative([&]() -> jboolean {
        EXEOPTS present = {};
        // The result is not needed: without present options the record keeps its zeros, and the
        // object is laid over those.
        GetExecOptions(SourceOf(source), static_cast<uint16_t>(map), &present);
        JavaRecord<EXEOPTS> options(kExecOptions, present);
        JavaFrame java(env);
        return options.Read(java, object) &&
               SetExecOptions(SourceOf(source), static_cast<uint16_t>(map), &options) != 0;
    });
}

jboolean NATIVE(ResolveTreePaths)(JNIEnv* env, jclass, jlong source, jshort map, jobject object) {
    return InNative([&]() -> jboolean {
        JavaFrame java(env);
        if (!object) return false;
        const std::u16string tree =
            FromJavaText16(env, java.Get<jstring>(object, "lpszTreeName", "Ljava/lang/String;"));
        const Stored<SourceCardEx> card([&](SourceCardEx* record) {
            // The record gets its own copy with the closing zero, so four characters take (4 + 1)
            // * 2 = 10 bytes. Release hands the block to the record, and Stored frees it with the
            // other texts.
            record->lpszTreeName =
                static_cast<char16_t*>(Block::CopyOf(tree.c_str(), (tree.size() + 1) * sizeof tree[0]).Release());
            return ResolveTreePaths(SourceOf(source), static_cast<uint16_t>(map), record);
        });
        RecordTexts::Write(java, object, &card.record, kTreeName);
        // Here isThere is the answer of ResolveTreePaths, not whether a card is stored.
        return card.isThere;
    });
}

// ------------------------------------------------------------------------------------------------------ Names in rules

namespace {

using Names = std::vector<std::u16string>;

/// Without "[2]", each once, as they come in the rule.
void CollectNames(ByteView code, Opcode wanted, Names& names) {
    RuleReader reader(code);
    while (const auto record = reader.Next()) {
        // A Type record has further records as its data. Going into it at once keeps the names in
        // the order of the rule.
        if (record->Is(Opcode::Type)) CollectNames(record->data, wanted, names);
        if (!record->Is(wanted)) continue;
        std::u16string name = WideRuleText(record->data);
        // Cut before the search for duplicates, so "Item[1]" and "Item[2]" both count as "Item".
        // Without a bracket, find gives npos and min keeps the whole name.
        name.resize(std::min(name.find(u'['), name.size()));
        if (std::ranges::find(names, name) == names.end()) names.push_back(std::move(name));
    }
}

jobjectArray NamesInRule(JNIEnv* env, jstring rule, Opcode wanted) {
    return InNative([&]() -> jobjectArray {
        ParsedRule* parsed = nullptr;
        const int32_t result = ParseMapRule(FromJavaText16(env, rule).c_str(), &parsed);
        // Adopted before the result is checked, so the early return frees it too; it also has to
        // outlive body, which is read from its bytes.
        const Block block = Block::Adopt(parsed);
        // Null tells of a rule that does not parse, while a valid rule without such names gives an
        // empty array.
        if (result != kRuleValid || !parsed) return nullptr;
        const auto body = OpenRule(RuleBytes(parsed));
        Names names;
        if (body) CollectNames(MapRuleValue(body->code), wanted, names);
        return ToJavaTexts(env, names);
    });
}

/// Cards stand last in an object's path, and alone as an argument.
bool IsCardAt(std::u16string_view rule, size_t at, size_t length) {
    constexpr std::u16string_view kBlanks = u" \t\r\n";
    std::u16string_view behind = rule.substr(at + length);
    behind.remove_prefix(std::min(behind.find_first_not_of(kBlanks), behind.size()));
    // In "=F(Item:Card)", "Item" is followed by a colon and is no card, but "Card" is followed by
    // ")" and is one. Blanks in between do not matter, and a name at the very start of the text
    // never counts.
    return at > 0 && !behind.starts_with(u':') && !behind.starts_with(u'[') && !behind.starts_with(u"<>");
}

}  // namespace

jobjectArray NATIVE(ReadMapNamesFromRule)(JNIEnv* env, jclass, jstring rule) {
    return NamesInRule(env, rule, Opcode::MapName);
}

jobjectArray NATIVE(ReadTypeNamesFromRule)(JNIEnv* env, jclass, jstring rule) {
    return NamesInRule(env, rule, Opcode::TypeName);
}

jstring NATIVE(ChangeCardNameInRules)(JNIEnv* env, jclass, jstring before, jstring after, jstring rule) {
    return InNative([&] {
        const std::u16string name = FromJavaText16(env, before), newName = FromJavaText16(env, after);
        std::u16string text = FromJavaText16(env, rule);
        ParsedRule* parsed = nullptr;
        // Parsed only for its tokens, which GetTokenCount and GetTokenInfo then report; the parsed
        // rule itself is freed at once. No other rule may be parsed before the loop ends.
        ParseMapRule(text.c_str(), &parsed);
        BlockFree(parsed);
        for (int32_t i = GetTokenCount() - 1; i >= 0; --i) {  // from the end, as places shift behind a new name
            int32_t kind = 0, position = 0, length = 0;
            GetTokenInfo(i, &kind, &position, &length);
            // Token positions count from 1, so position 5 is index 4.
            const size_t at = static_cast<size_t>(position) - 1;
            // The whole token is compared, so "Card" does not match inside "Card1".
            if (kind == kClassName && text.compare(at, static_cast<size_t>(length), name) == 0 &&
                IsCardAt(text, at, name.size()))
                text.replace(at, name.size(), newName);
        }
        return ToJavaText(env, text);
    });
}

/// Empty when the object is not one of this card.
jstring NATIVE(ChangeCardNameInLHS)(JNIEnv* env, jclass, jstring before, jstring after, jstring object) {
    return InNative([&] {
        const std::u16string name = FromJavaText16(env, before);
        std::u16string text = FromJavaText16(env, object);
        // Where the name must begin if the text ends with it: for "Field:Card" and "Card", 10 - 4
        // = 6. A name longer than the text would wrap below zero, so min makes it 0, and ends_with
        // then refuses it.
        const size_t at = text.size() - std::min(name.size(), text.size());
        // In "MyCard" the name "Card" follows a "y", so it is only the tail of another name and is
        // not replaced.
        const bool isWhole = at == 0 || std::u16string_view(u" :>").find(text[at - 1]) != std::u16string_view::npos;
        if (name.empty() || !text.ends_with(name) || !isWhole) return ToJavaText(env, std::u16string_view());
        return ToJavaText(env, text.replace(at, name.size(), FromJavaText16(env, after)));
    });
}

/// "[", a digit, whatever comes before a digit and "]", and the blanks behind.
jstring NATIVE(StripOutIndexes)(JNIEnv* env, jclass, jstring object) {
    return InNative([&] {
        const std::u16string text = FromJavaText16(env, object);
        const auto isDigit = [&](size_t at) { return at < text.size() && text[at] >= u'0' && text[at] <= u'9'; };
        std::u16string plain;
        for (size_t at = 0; at < text.size(); ++at) {
            // Starts at the first "]" and moves on to the next while no digit stands before it. If
            // none fits, end is npos and the "[" is kept like any other character.
            size_t end = text[at] == u'[' && isDigit(at + 1) ? text.find(u']', at) : text.npos;
            while (end != text.npos && !isDigit(end - 1)) end = text.find(u']', end + 1);
            if (end == text.npos) {
                plain += text[at];
            } else {
                // Stops one short, as the loop adds 1. In "A[2] :B" the bracket ends at 3 and the
                // next character that is no blank is at 5, so at becomes 4 and the result is
                // "A:B". With nothing behind, it is the last index and the loop ends.
                at = std::min(text.find_first_not_of(u' ', end + 1), text.size()) - 1;
            }
        }
        return ToJavaText(env, plain);
    });
}
