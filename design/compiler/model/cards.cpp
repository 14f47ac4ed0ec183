/*
 * Adds source cards to the compilation and ties each to its type tree and compiled type.
 * CompileCard calls AddCard, which numbers the card, enters its name, finds the tree through
 * FindTree and compiles the type. For the compiled map itself it then stores the data settings,
 * including database information where the adapter asks for it. That order matters, since the
 * settings step reads the tree, type and input flag that AddCard has set.
 */
#include "design/compiler/model/cards.h"

#include <algorithm>

#include "design/compiler/model/database_info.h"
#include "design/compiler/model/type_names.h"
#include "design/compiler/model/types.h"
#include "formats/calls/card_info.h"
#include "formats/database_key.h"
#include "host/paths.h"
#include "host/system_codepage.h"

namespace weft::compiler {
namespace {

SourceTree& FindTree(Compilation& c, uint16_t map, const SourceCardEx& card, bool isInput) {
    std::string file = ResolvePath(TextView(card.lpszTreeName));
    // Paths are compared after ResolvePath, so cards that write the same file differently can
    // share one tree.
    const auto same = std::ranges::find_if(c.trees, [&file](const auto& tree) { return tree->file == file; });
    if (same != c.trees.end()) return **same;
    // MapPass adds the names of the card and the map to this error.
    if (map != 0) throw CompileError{kCompileTreeNotOpen};
    const TypeTreeHandle handle = card.lpszTreeName ? OpenTypeDBEx(card.lpszTreeName, kTreeRead) : TypeTreeHandle{0};
    if (handle == 0) throw CompileError{isInput ? kCompileNoInputTree : kCompileNoOutputTree};
    // Trees are held by pointer, so card.tree stays valid when later cards add more trees.
    SourceTree& tree = *c.trees.emplace_back(std::make_unique<SourceTree>(std::move(file), handle));
    c.flags.Set(MapFlag::HasTypeTree);
    if (tree.language.byLanguage != 0) c.flags.Set(MapFlag::DoubleByte);
    return tree;
}

/// A card names its type from the type up to the root, the store from the root down.
std::u16string TypePath(std::u16string_view names) {
    // "Qty Line Order" grows from "Qty" to "Line:Qty" and then "Order:Line:Qty". Repeated blanks
    // give empty names, which are left out.
    std::u16string path;
    while (!names.empty()) {
        const size_t blank = names.find(u' ');
        const std::u16string_view name = names.substr(0, blank);
        if (!name.empty()) path = std::u16string(name) + (path.empty() ? u"" : u":") + path;
        names.remove_prefix(std::min(names.size(), name.size() + 1));
    }
    return path;
}

void SetFlags(CompiledCard& card, const SourceCardEx& source, bool isInput) {
    Flags<CardFlag>& flags = card.record.flags;
    flags.Set(CardFlag::Input, isInput);
    // Each card starts out as unreferenced, whatever the source says.
    flags.Set(CardFlag::Unreferenced);
    flags.Set(CardFlag::AppendToTarget, source.wMapSuccessAction == OnSuccess::Append);
    flags.Set(CardFlag::SuccessAction16, source.wMapSuccessAction == OnSuccess::Update);
    flags.Set(CardFlag::ReuseWorkFile, isInput && source.bReuseWorkArea);
}

void CompileDatabase(Compilation& c, CompiledCard& card, const SourceCardEx& source) {
    const bool isInput = card.record.IsInput();
    DatabaseCard database{.name = card.name,
                          .queryFile = source.lpszFileName ? source.lpszFileName : u"",
                          .command = source.lpszDBCommand ? source.lpszDBCommand : u"",
                          .typeTree = card.tree->handle,
                          .type = c.types[card.record.type].source};
    // The two source fields change meaning with the direction: for an input they are query and
    // database, for an output database and table.
    const std::u16string name(TextView(source.lpszDBQName)), table(TextView(source.lpszDBTable));
    (isInput ? database.query : database.database) = name;
    (isInput ? database.database : database.table) = table;
    const std::vector<uint8_t> information = isInput ? RetrieveQueryInfo(c, database) : RetrieveTableInfo(c, database);
    const uint16_t entry = c.Intern(Pool::Database, ByteView(information));
    // A database card has no file as its resource but a key text with the number of the
    // information entry. The file name of the source has gone into the request as the query file.
    card.record.resource = c.Intern(Pool::Texts, WriteDatabaseKey({entry, 0}));
}

void CompileSettings(Compilation& c, CompiledCard& card, const SourceCardEx& source) {
    const auto text = [&c](Pool pool, const char16_t* from) {
        // Settings are kept in the system code page, unlike the card name, which AddCard enters as
        // UTF-8.
        return c.Intern(pool, Utf16ToSystemText(TextView(from)));
    };
    CardRecord& record = card.record;
    record.databaseQuery = text(Pool::Database, source.lpszDBQName);
    record.databaseCommand = text(Pool::Database, source.lpszDBCommand);
    record.metadataLocation = text(Pool::Texts, source.lpszMetaDataLocation);
    record.backupFile = text(Pool::Texts, source.lpszBackupFileName);
    record.xmlNamespaces = text(Pool::XmlTexts, source.lpszXmlNameSpacePairs);
    record.successAction = source.wMapSuccessAction;
    record.scope = source.wScope;
    record.retryAttempts = source.wRetryAttempts;
    record.retryInterval = source.wRetryInterval;
    record.adapter = source.byIOType;
    record.updateNumber = source.byUpdateNo;
    record.verification = source.byDocVer;
    record.backupAdapter = source.byBackupIOType;
    record.fetchUnit = source.dwFetchUnit;

    // Outputs are marked as whole whatever the source asks for.
    record.settings.Set(CardSetting::Whole, source.bIntegralMode || !record.IsInput());
    record.settings.Set(CardSetting::ReuseWorkArea, source.bReuseWorkArea);
    record.settings.Set(CardSetting::Backup, source.bBackupSwitch);
    record.settings.Set(CardSetting::BackupAlways, source.bBackupAlways);
    record.settings.Set(CardSetting::MapDirectory, source.bMapDirectory);
    record.settings.Set(CardSetting::AppendBackup, source.bAppendBackup);
    record.settings.Set(CardSetting::UniqueBackup, source.bUniqueBackup);
    record.failure.Set(CardFailure::Rollback, source.bRollbackOnFailure);
    record.failure.Set(CardFailure::Retry, source.bRetrySwitch);
    record.failure.Set(CardFailure::IgnoreWarnings, source.bIgnoreAdapterWarnings);

    if (source.byIOType == CARD_ADAPTER_DATABASE) {
        CompileDatabase(c, card, source);
    } else {
        record.resource = text(Pool::Texts, source.lpszFileName);
    }
}

}  // namespace

CompiledCard& AddCard(Compilation& c, uint16_t map, const SourceCardEx& source, bool isInput) {
    // Checked before the card is appended, so a full table is left as it was.
    if (c.cards.size() == kMaxRecords) throw CompileError{isInput ? kCompileNoInputType : kCompileNoOutputType};
    const auto number = static_cast<CardId>(c.cards.size());
    CompiledCard& card = c.cards.emplace_back();
    card.name = TextView(source.lpszName);
    card.map = map;
    SetFlags(card, source, isInput);
    // The map is part of the key, so cards in different maps may have the same name. The chain
    // value leads from the name back to the card's number.
    card.record.name = c.Intern(Pool::CardNames, CardKey(map, ToUtf8(card.name)));
    c.In(Pool::CardNames).SetChain(card.record.name, static_cast<uint16_t>(number));

    MapRecord& owner = c.maps[map].record;
    uint16_t& count = isInput ? owner.inputCount : owner.outputCount;
    // Only the first number and a count are kept for each direction. If inputs start at card 4 and
    // there are 3, they must be cards 4, 5 and 6, so the cards of one direction have to be added
    // without others between them.
    if (count++ == 0) (isInput ? owner.firstInput : owner.firstOutput) = number;

    card.tree = &FindTree(c, map, source, isInput);
    const uint16_t type = GetTypeHandleEx(card.tree->handle, TypePath(TextView(source.lpszTypeName)).c_str());
    const std::optional<StructTypeInfo> info = card.tree->Info(type);
    // An unknown type path and a type without information fail alike, with the error code of the
    // card's direction.
    if (type == 0 || !info) throw CompileError{isInput ? kCompileNoInputType : kCompileNoOutputType};
    card.record.flags.Set(CardFlag::Item, info->byClass == kClassItem);
    card.record.flags.Set(CardFlag::FormattedItem, info->byClass == kClassItem && info->wItemFormat != 0);
    card.record.type = CompileType(c, *card.tree, type);
    // The root of the object tree stands for the card itself and so has its type.
    card.objects.type = card.record.type;
    return card;
}

void CompileCard(Compilation& c, uint16_t map, const SourceCardEx& source, bool isInput) {
    CompiledCard& card = AddCard(c, map, source, isInput);
    // Cards of called maps need types and names for the rules, but their data settings are not
    // stored.
    if (map != 0) return;
    card.record.usesGetAndSet = isInput && card.tree->usesGetAndSet;
    CompileSettings(c, card, source);
}

}  // namespace weft::compiler
