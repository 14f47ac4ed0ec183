// The input and output cards of a map.

#include <algorithm>

#include "design/mapintake/importer.h"
#include "formats/adapters.h"

namespace weft::mapintake {

// Starts each card from fresh values, so that nothing of the card before it stays. What is set
// here holds wherever the document is silent, as the Take methods overwrite only what their
// elements bring; EndCard then hands the result to the store.
void Importer::BeginCard(bool isInput) {
    isInput_ = isInput;
    isInBackup_ = false;
    card_ = {};
    cardNumbers_ = {};
    cardNumbers_.bIntegralMode = 1;
    cardNumbers_.bBackupAlways = cardNumbers_.bMapDirectory = 1;
    cardNumbers_.bRollbackOnFailure = cardNumbers_.bIgnoreAdapterWarnings = 1;
    cardNumbers_.wMapSuccessAction = OnSuccess::Keep;
    cardNumbers_.wScope = CardScope::Map;
}

// The text pointers lead into the strings of card_, so these must stay unchanged until the create
// function has returned. A false from it ends the import.
void Importer::EndCard() {
    SourceCard card = cardNumbers_;
    card.lpszName = card_.name.data();
    card.lpszTypeName = card_.type.data();
    card.lpszTreeName = card_.tree.data();
    card.lpszBackupFileName = card_.backup.data();
    card.lpszFileName = card_.file.data();
    card.lpszDBQName = card_.query.data();
    card.lpszDBTable = card_.table.data();
    card.lpszDBCommand = card_.command.data();
    card.lpszXmlNameSpacePairs = card_.nameSpaces.data();
    card.lpszMetaDataLocation = card_.metaData.data();
    if (!(isInput_ ? CreateInputCard : CreateOutputCard)(source_, map_, &card))
        throw Refused{"the card '" + card_.name + "' needs a name of its own"};
}

void Importer::TakeSchema(const Tag& tag) {
    card_.name = tag["cardname"];
    card_.tree = tag["typetree"];
    card_.type = tag["type"];
}

/// The element inside is called after the adapter, as in FILE_Source.
void Importer::TakeAdapter(const Tag& tag) {
    // An empty element has no adapter inside, and Next would take a tag that belongs elsewhere.
    if (tag.isEmpty) return;
    const Tag adapter = reader_.Next();
    // This tag does not come through TakeElement, so it is opened here by hand; otherwise Close
    // would find its end tag without a beginning.
    Open(adapter);
    const std::string_view name = adapter.name.substr(0, adapter.name.find('_'));
    const uint16_t id = name.empty() ? kAdapterUnknown : GetAdptFromString(name);
    // byIOType holds one byte, so a greater id is refused rather than cut.
    if (id > UINT8_MAX) throw Refused{"<" + std::string(adapter.name) + "> is no kind of source or target"};
    cardNumbers_.byIOType = static_cast<uint8_t>(id);
}

/// Of those around others, as FetchAs and DB_Source.QDQ, nothing is taken.
void Importer::CheckCardElement(const Tag& tag) {
    // DB_Source is split into DB and _Source. Without an underscore end is npos, the min leaves
    // side empty, and no adapter is looked up.
    const size_t end = tag.name.rfind('_');
    const std::string_view side = tag.name.substr(std::min(end, tag.name.size()));
    const bool isAdapter =
        (side == "_Source" || side == "_Target") && GetAdptFromString(tag.name.substr(0, end)) <= UINT8_MAX;
    const bool isKnown = isAdapter ? tag.variant == "Transaction" || tag.variant == "QDQ" : tag.name == "FetchAs";
    if (isKnown) return;
    const std::string variant = tag.variant.empty() ? "" : "." + std::string(tag.variant);
    Remark("<" + std::string(tag.name) + variant + "> means nothing here");
}

// Only remarks on a wrong word and lets the import go on; a missing or empty attribute passes.
// Warnings="Stop" gives: Warnings is "Stop", and not one of Ignore, Fail.
void Importer::CheckWord(const Tag& tag, std::string_view attribute, std::span<const std::string_view> words) {
    const std::string& word = tag[attribute];
    if (word.empty() || std::ranges::find(words, word) != words.end()) return;
    std::string known;
    for (const std::string_view each : words) known.append(known.empty() ? "" : ", ").append(each);
    Remark(std::string(attribute) + " is \"" + word + "\", and not one of " + known);
}

// The same element name serves both paths: once TakeBackup or TakeOldBackup has set isInBackup_,
// the path is that of the backup.
void Importer::TakeFilePath(const Tag& tag) {
    const std::string path = reader_.Text(tag);
    if (!isInBackup_) {
        card_.file = path;
        return;
    }
    card_.backup = path;
    cardNumbers_.bMapDirectory = !path.empty();
    cardNumbers_.bUniqueBackup = 0;
}

// Needs TakeAdapter to have run, since byIOType decides where the text goes.
void Importer::TakeCommand(const Tag& tag) {
    (cardNumbers_.byIOType == kAdapterDatabase ? card_.command : card_.file) = reader_.Text(tag);
}

// The store keeps the connection of an input card where an output card has its table.

void Importer::TakeConnection(const Tag& tag) {
    (isInput_ ? card_.table : card_.query) = reader_.Text(tag);
}

// On an output card TakeConnection writes this field too, so the later element stays; on an input
// card the same holds for TakeTable.
void Importer::TakeQuery(const Tag& tag) {
    card_.query = reader_.Text(tag);
}

void Importer::TakeTable(const Tag& tag) {
    card_.table = reader_.Text(tag);
}

/// Adapters have only those of the attributes that mean something to them.
void Importer::TakeTransaction(const Tag& tag) {
    static constexpr std::string_view kAttributes[] = {"OnSuccess", "OnFailure", "Scope", "Warnings"};
    for (const Tag::Attribute& attribute : tag.attributes)
        if (std::ranges::find(kAttributes, attribute.name) == std::end(kAttributes))
            Remark(std::string(attribute.name) + " means nothing here");
    static constexpr std::string_view kOnFailure[] = {"Rollback", "Commit"}, kWarnings[] = {"Ignore", "Fail"};
    CheckWord(tag, "OnSuccess", isInput_ ? std::span<const std::string_view>(kSourceActionWords) : kTargetActionWords);
    CheckWord(tag, "OnFailure", kOnFailure);
    CheckWord(tag, "Scope", kScopeWords);
    CheckWord(tag, "Warnings", kWarnings);
    if (tag.Has("OnSuccess")) {
        // Source words are tried first on either side, and 0 means no match. An output card thus
        // also takes a word that only sources have, though CheckWord remarks on it.
        const uint16_t ofSource = BitOfWord(kSourceActionWords, tag["OnSuccess"]);
        cardNumbers_.wMapSuccessAction = ofSource ? ofSource : BitOfWord(kTargetActionWords, tag["OnSuccess"]);
    }
    // An absent attribute keeps the default of BeginCard; any word other than Rollback clears this
    // flag.
    if (tag.Has("OnFailure")) cardNumbers_.bRollbackOnFailure = tag["OnFailure"] == "Rollback";
    if (tag.Has("Scope")) cardNumbers_.wScope = BitOfWord(kScopeWords, tag["Scope"]);
    if (tag.Has("Warnings")) cardNumbers_.bIgnoreAdapterWarnings = tag["Warnings"] == "Ignore";
}

void Importer::TakeCardRetry(const Tag& tag) {
    cardNumbers_.bRetrySwitch = IsOn(tag["Switch"]);
    cardNumbers_.wRetryAttempts = static_cast<uint16_t>(Number(tag["MaxAttempts"]));
    cardNumbers_.wRetryInterval = static_cast<uint16_t>(Number(tag["Interval"]));
}

void Importer::TakeDocumentCheck(const Tag& tag) {
    cardNumbers_.byDocVer =
        Choose<uint8_t>(reader_.Text(tag), {{"Always", 1}, {"OnFailure", 2}, {"OnSuccess", 3}, {"WellFormed", 4}}, 0);
}

// Counterpart of TakeBurst: both set the mode and the same fetch unit, so the later of the two
// decides.
void Importer::TakeIntegral(const Tag& tag) {
    cardNumbers_.bIntegralMode = 1;
    cardNumbers_.bReuseWorkArea = tag["workarea"] == "Reuse";
    cardNumbers_.dwFetchUnit = Number(tag["fetchunit"]);
}

void Importer::TakeBurst(const Tag& tag) {
    cardNumbers_.bIntegralMode = 0;
    cardNumbers_.dwFetchUnit = Number(tag["fetchunit"]);
}

void Importer::TakeBackup(const Tag& tag) {
    isInBackup_ = true;
    cardNumbers_.bBackupSwitch = IsOn(tag["Switch"]);
    // Replaces the default of BeginCard: without When="Always" the flag is off.
    cardNumbers_.bBackupAlways = tag["When"] == "Always";
}

/// Of early documents; the path follows in an element of its own.
void Importer::TakeOldBackup(const Tag& tag) {
    isInBackup_ = true;
    cardNumbers_.bAppendBackup = tag["action"] == "Append";
}

void Importer::BeginBackupLocation(const Tag&) {
    location_ = Location::Backup;
}

void Importer::TakeMetaData(const Tag& tag) {
    card_.metaData = reader_.Text(tag);
}

}  // namespace weft::mapintake
