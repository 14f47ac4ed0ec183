/*
 * Writes the maps of an open map source as an XML document to a file whose descriptor the caller
 * hands over. ExportMap has the text built in memory: WriteDocument walks the map table, WriteMap
 * writes a map's settings, remarks and audits, and WriteCards its cards and rules. The data of a
 * map comes through the exported getters, which count from 1; Owned and TakeText free the texts
 * they return. A refusal inside a map ends the document early, but the text built so far is still
 * written and the answer is 0. Rules find their output card by name, so unresolved ones are known
 * after the last output.
 */
#include "design/sourcestore/export_document.h"

#include <algorithm>
#include <vector>

#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"
#include "formats/adapters.h"
#include "host/files.h"
#include "host/notices.h"

namespace weft::sourcestore {

// Works byte by byte. That suits UTF-8, since the bytes of longer characters never equal one of
// the five. The text must be raw: what is already escaped would have its "&" escaped again.
std::string Escaped(std::string_view text) {
    constexpr struct {
        char character;
        std::string_view entity;
    } kEntities[] = {{'"', "&quot;"}, {'&', "&amp;"}, {'\'', "&apos;"}, {'<', "&lt;"}, {'>', "&gt;"}};
    std::string escaped;
    for (char c : text) {
        const auto* entity = std::find_if(std::begin(kEntities), std::end(kEntities),
                                          [c](const auto& entity) { return entity.character == c; });
        entity == std::end(kEntities) ? escaped += c : escaped += entity->entity;
    }
    return escaped;
}

std::string_view OnOff(bool on) {
    return on ? "ON" : "OFF";
}

// Cuts behind the last separator of either kind, so "out/a.dat" gives "out/" and "a.dat". Without
// a separator, or when the only one is a leading backslash, the whole path counts as the folder
// and the name is empty. Both parts are views into the path, which must outlive them.
SplitName SplitAtSeparator(std::string_view path) {
    const size_t separator = path.find_last_of("/\\");
    if (separator == path.npos || (separator == 0 && path[0] == '\\')) return {path, {}};
    return {path.substr(0, separator + 1), path.substr(separator + 1)};
}

namespace {

constexpr std::string_view kLineEnd = Document::kLineEnd;

/// The word of a number, counted from 0; what lies outside gets the first one.
template <size_t count>
std::string_view Word(const std::string_view (&words)[count], size_t number) {
    return words[number < count ? number : 0];
}

std::string Text(const char16_t* text) {
    return Escaped(Narrow(text));
}

// ---- Map sources whose path has a tag, as in orders_qrm~_T1.qms, are copies for one appliance

struct Tag {
    std::string sourcePath;  ///< without the tag
    std::string prefix;      ///< of the files of type trees
};

// For "orders_qrm~_T1.qms" the marker is at 6 and the tag begins at 12, which gives the source
// path "orders.qms" and the prefix "T1_". A path without the marker is kept as it is, with an
// empty prefix.
Tag TagOf(const std::string& path) {
    constexpr std::string_view kMarker = "_qrm~_", kExtension = ".qms";
    constexpr size_t kMaxLength = 99;
    const size_t marker = path.find(kMarker);
    if (marker == path.npos) return {path, {}};
    const size_t begin = marker + kMarker.size();
    // Without the extension, find returns npos and the length is larger than what is left, so the
    // tag runs to the end of the path.
    const std::string_view tag(std::string_view(path).substr(begin, path.find(kExtension, begin) - begin));
    return {path.substr(0, marker).append(kExtension), std::string(CutText(tag, kMaxLength)) + "_"};
}

// Puts the prefix between the folder and the file name: "a.mtt" becomes "T1_a.mtt". Without a tag,
// both folder and prefix are empty and the path comes back unchanged.
std::string TreePath(std::string_view tree, const Tag& tag) {
    const std::string_view folder = tag.prefix.empty() ? std::string_view() : SplitPath(tree).folder;
    return std::string(folder).append(tag.prefix).append(tree.substr(folder.size()));
}

// ---- Cards

/// What differs between the cards of the two sides.
struct Side {
    std::string_view element, ruleElement, callElement, adapterSuffix;
    AdapterChoice onSuccess, onFailure, scope;
    AdapterAbility warnings;
    std::span<const std::string_view> actionWords;
    char16_t* SourceCardEx::*connection;
    char16_t* SourceCardEx::*object;
    std::string_view objectElement;
    size_t documentChecks;
};
// For a database card, an input has its connection in lpszDBTable and its query in lpszDBQName. An
// output has its connection in lpszDBQName and its table in lpszDBTable. The last number is how
// many words of document verification the side may use: "WellFormed" is for inputs alone.
constexpr Side kInput = {"Input",
                         "SourceRule",
                         "GET",
                         "_Source",
                         AdapterChoice::SourceOnSuccess,
                         AdapterChoice::SourceOnFailure,
                         AdapterChoice::SourceScope,
                         AdapterAbility::SourceWarnings,
                         kSourceActionWords,
                         &SourceCardEx::lpszDBTable,
                         &SourceCardEx::lpszDBQName,
                         "Query",
                         5};
constexpr Side kOutput = {"Output",
                          "TargetRule",
                          "PUT",
                          "_Target",
                          AdapterChoice::TargetOnSuccess,
                          AdapterChoice::TargetOnFailure,
                          AdapterChoice::TargetScope,
                          AdapterAbility::TargetWarnings,
                          kTargetActionWords,
                          &SourceCardEx::lpszDBQName,
                          &SourceCardEx::lpszDBTable,
                          "Table",
                          4};

void WriteSchema(Document& document, size_t number, const SourceCardEx& card, const Tag& tag) {
    document.Line(4, "<Schema cardnumber=\"", std::to_string(number), "\"");
    document.Line(12, "cardname=\"", Text(card.lpszName), "\"");
    document.Line(12, "typetree=\"", Escaped(TreePath(Narrow(card.lpszTreeName), tag)), "\"");
    document.Line(12, "type=\"", Text(card.lpszTypeName), "\"/>");
}

/// Each name space is stored as its URL, "&", its prefix and a blank. URLs may have a "&" of their own.
void WriteNameSpaces(Document& document, const SourceCardEx& card) {
    document.Add(kLineEnd);
    if (!card.lpszXmlNameSpacePairs) {
        document.Line(4, "<NameSpaces/>");
        return;
    }
    // Added without a line end, because each name space below starts with one and the last is
    // ended after the loop.
    document.Add("    <NameSpaces>");
    const std::string pairs = Narrow(card.lpszXmlNameSpacePairs);
    for (std::string_view left = pairs; !left.empty();) {
        const std::string_view entry = left.substr(0, left.find(' '));
        // Skips the entry and the blank behind it. The last entry may lack that blank, and
        // removing more than is left would be undefined, hence the limit.
        left.remove_prefix(std::min(left.size(), entry.size() + 1));
        // The last "&" divides the entry, so one inside the URL stays there: "u?a=1&b=2&p" gives
        // the URL "u?a=1&b=2" and the prefix "p". An entry without any "&" is all URL, and its
        // prefix is empty.
        const std::string_view url = entry.substr(0, entry.rfind('&'));
        const std::string_view prefix = entry.substr(std::min(entry.size(), url.size() + 1));
        document.Add(kLineEnd);
        document.Line(6, "<NameSpace>");
        document.Line(8, "<URL>", Escaped(url), "</URL>");
        if (prefix.empty()) {
            document.Line(8, "<Prefix/>");
        } else {
            document.Line(8, "<Prefix>", prefix, "</Prefix>");
        }
        document.Add("      </NameSpace>");
    }
    document.Add(kLineEnd);
    document.Line(4, "</NameSpaces>");
}

// A null text leaves the element out. Cards read from the source have null in place of empty
// texts, so an empty setting does not appear in the document.
void WriteOptional(Document& document, size_t indent, std::string_view element, const char16_t* text) {
    if (text) document.Line(indent, "<", element, ">", Text(text), "</", element, ">");
}

// Writes the attributes that the card's adapter supports on this side. OnSuccess decides for the
// whole element: an adapter without it gets none, whatever else it supports.
void WriteTransaction(Document& document, const std::string& adapter, const SourceCardEx& card, const Side& side) {
    if (AdptGetFlags(card.byIOType, side.onSuccess) == 0) return;
    // Values without a word leave it empty, which readers take as 0.
    std::string attributes = " OnSuccess=\"" + std::string(WordOfBit(side.actionWords, card.wMapSuccessAction)) + "\"";
    if (AdptGetFlags(card.byIOType, side.onFailure) != 0) {
        attributes += card.bRollbackOnFailure ? " OnFailure=\"Rollback\"" : " OnFailure=\"Commit\"";
    }
    if (AdptGetFlags(card.byIOType, side.scope) != 0) {
        attributes.append(" Scope=\"").append(WordOfBit(kScopeWords, card.wScope)).append("\"");
    }
    if (AdptTestCondition(card.byIOType, side.warnings)) {
        attributes += card.bIgnoreAdapterWarnings ? " Warnings=\"Ignore\"" : " Warnings=\"Fail\"";
    }
    document.Line(8, "<", adapter, ".Transaction", attributes, "/>");
}

void WriteAdapter(Document& document, const SourceCardEx& card, const Side& side) {
    constexpr std::string_view kDocumentChecks[] = {"Never", "Always", "OnFailure", "OnSuccess", "WellFormed"};
    const std::string_view name = GetAdptString(card.byIOType, AdapterText::ShortName);
    // The name of the adapter forms the element names, so without one the card cannot be written.
    // The notice says why, and the refusal then ends the document at this card.
    if (name.empty()) {
        Notify("", "The adapter " + std::to_string(card.byIOType) + " of the card " + Narrow(card.lpszName) +
                       " is not installed here, so it has no name in the document.");
        throw Refused();
    }
    const std::string adapter = std::string(name).append(side.adapterSuffix);
    document.Line(7, "<", adapter, ">");
    // Database cards have a block of their own for file, connection and query or table, with the
    // command after it. For other adapters, lpszFileName holds a path when the adapter is the file
    // one and a command otherwise.
    if (card.byIOType == kAdapterDatabase) {
        document.Line(8, "<", adapter, ".QDQ>");
        WriteOptional(document, 9, "FilePath", card.lpszFileName);
        WriteOptional(document, 9, "DBConnection", card.*side.connection);
        WriteOptional(document, 9, side.objectElement, card.*side.object);
        document.Line(8, "</", adapter, ".QDQ>");
        WriteOptional(document, 8, "Command", card.lpszDBCommand);
    } else {
        WriteOptional(document, 8, card.byIOType == kAdapterFile ? "FilePath" : "Command", card.lpszFileName);
    }
    WriteTransaction(document, adapter, card, side);
    if (AdptTestCondition(card.byIOType, AdapterAbility::Retry)) {
        document.Line(8, "<Retry Switch=\"", OnOff(card.bRetrySwitch), "\" MaxAttempts=\"",
                      std::to_string(card.wRetryAttempts), "\" Interval=\"", std::to_string(card.wRetryInterval),
                      "\"/>");
    }
    // A number beyond what the side allows is taken as 0. Number 4 is thus "WellFormed" for an
    // input but "Never" for an output.
    const size_t check = card.byDocVer < side.documentChecks ? card.byDocVer : 0;
    document.Line(8, "<DocumentVerification>", Word(kDocumentChecks, check), "</DocumentVerification>");
    document.Line(7, "</", adapter, ">");
}

void WriteBackup(Document& document, const SourceCardEx& card) {
    document.Line(6, "<Backup Switch=\"", OnOff(card.bBackupSwitch), "\" When=\"",
                  card.bBackupAlways ? "Always" : "OnError", "\">");
    // The location is written for backups to a file; with another adapter the element holds just
    // its two attributes. It does not depend on the switch, so a backup that is off keeps its
    // location.
    if (card.byBackupIOType == kAdapterFile) {
        const std::string path = Narrow(card.lpszBackupFileName);
        // What the stored path means depends on two switches. Without bMapDirectory it is the file
        // name, with bMapDirectory and bUniqueBackup it is the folder, and with bMapDirectory
        // alone it is both: "out/a.dat" is split into "out/" and "a.dat".
        const SplitName split = !card.bMapDirectory  ? SplitName{{}, path}
                                : card.bUniqueBackup ? SplitName{path, {}}
                                                     : SplitAtSeparator(path);
        document.Line(7, "<BackupLocation.File>");
        // When set, bMapDirectory means a custom directory; when clear, the directory of the map.
        if (card.bMapDirectory) {
            document.Line(8, "<Directory.Custom>", Escaped(split.folder), "</Directory.Custom>");
        } else {
            document.Line(8, "<Directory.Map/>");
        }
        if (card.bUniqueBackup) {
            document.Line(8, "<FileName.Unique/>");
        } else {
            document.Line(8, "<FileName.Custom action=\"", card.bAppendBackup ? "Append" : "Create", "\">",
                          Escaped(split.name), "</FileName.Custom>");
        }
        document.Line(7, "</BackupLocation.File>");
    }
    document.Line(6, "</Backup>");
}

void WriteFetch(Document& document, const SourceCardEx& card) {
    // A unit of 0 is written as "S". Others are written as signed numbers, so 0xFFFFFFFF becomes
    // -1.
    const std::string unit = card.dwFetchUnit == 0 ? "S" : std::to_string(static_cast<int32_t>(card.dwFetchUnit));
    document.Line(6, "<FetchAs>");
    if (card.bIntegralMode) {
        document.Line(7, "<Integral workarea=\"", card.bReuseWorkArea ? "Reuse" : "Create", "\" fetchunit=\"", unit,
                      "\"/>");
    } else {
        document.Line(7, "<Burst fetchunit=\"", unit, "\"/>");
    }
    document.Line(6, "</FetchAs>");
}

/// Up to the end of the card's own settings; rules may follow.
void WriteCard(Document& document, size_t number, const SourceCardEx& card, const Side& side, const Tag& tag) {
    // Compares addresses, not contents, so callers must pass the constant kInput itself. A copy of
    // it would be treated as an output.
    const bool isInput = &side == &kInput;
    document.Add(kLineEnd);
    document.Line(2, "<", side.element, ">");
    WriteSchema(document, number, card, tag);
    WriteNameSpaces(document, card);
    document.Line(4, "<", side.ruleElement, ">");
    if (isInput) WriteFetch(document, card);
    document.Line(6, "<", side.callElement, ">");
    WriteAdapter(document, card, side);
    document.Line(6, "</", side.callElement, ">");
    WriteBackup(document, card);
    if (card.lpszMetaDataLocation) {
        const std::string location = "<MetaDataLocation>" + Text(card.lpszMetaDataLocation) + "</MetaDataLocation>";
        // For an output the element is added without indentation or a line end, so the closing tag
        // follows on the same line.
        isInput ? document.Line(6, location) : document.Add(location);
    }
    document.Line(4, "</", side.ruleElement, ">");
}

// ---- Rules, remarks and audits

struct ExportedRule {
    // A rule of the map in UTF-8, not yet escaped. WriteRulesOf marks it as resolved once an
    // output card has claimed it, and WriteUnresolved writes those left over.
    size_t number;
    std::string object, text;
    bool isResolved = false;

    // The card is named behind the last ":" or ">" of the object, whichever comes later:
    // "Line:Order>Out1" belongs to "Out1". An object with neither is the name of the card itself.
    // The view looks into the object and lasts as long as the rule does.
    std::string_view Card() const {
        const size_t end = object.find_last_of(":>");
        return std::string_view(object).substr(end == object.npos ? 0 : end + 1);
    }
};

std::vector<ExportedRule> ReadRules(MapSourceHandle source, uint16_t map) {
    std::vector<ExportedRule> rules;
    // With 65535 rules the counter wraps to 0 after the last one, and the test for 0 then ends the
    // loop. A rule that cannot be read is left out, and the others keep their numbers.
    for (uint16_t i = 1, count = GetRuleCount(source, map); i != 0 && i <= count; ++i) {
        Owned<SourceRuleEx> rule;
        if (GetRuleEx(source, map, i, &rule)) rules.push_back({i, Narrow(rule.lpszLValue), Narrow(rule.lpszRValue)});
    }
    return rules;
}

void WriteRulesOf(Document& document, const SourceCardEx& card, std::vector<ExportedRule>& rules) {
    const std::string name = Narrow(card.lpszName);
    for (ExportedRule& rule : rules) {
        // Compares the raw names, before escaping. The match is exact, including upper and lower
        // case.
        if (rule.Card() != name) continue;
        rule.isResolved = true;
        document.Line(4, "<MapRule rulenumber=\"", std::to_string(rule.number), "\">");
        document.Line(6, "<objectset>", Escaped(rule.object), "</objectset>");
        document.Line(6, "<objectrule>", Escaped(rule.text), "</objectrule>");
        document.Line(4, "</MapRule>");
    }
}

void WriteUnresolved(Document& document, const std::vector<ExportedRule>& rules) {
    for (const ExportedRule& rule : rules) {
        if (rule.isResolved) continue;
        // Readers put an "=" in place of the first character.
        const std::u16string text = ToUtf16(rule.text);
        document.Line(2, "<Unresolved>");
        document.Line(3, "<UnresolvedName>", Escaped(rule.object), "</UnresolvedName>");
        // Drops the first UTF-16 unit, so "=A+B" is written as "A+B". For an empty rule the offset
        // is 0, because substr beyond the end would throw.
        document.Line(3, "<UnresolvedRule>", Escaped(ToUtf8(std::u16string_view(text).substr(!text.empty()))),
                      "</UnresolvedRule>");
        document.Line(2, "</Unresolved>");
    }
}

// Remarks that cannot be read are skipped, whereas an unreadable card ends the document.
void WriteRemarks(Document& document, MapSourceHandle source, uint16_t map) {
    for (uint16_t i = 1, count = GetRemarkCount(source, map); i != 0 && i <= count; ++i) {
        Owned<SourceRemarkEx> remark;
        if (!GetRemarkEx(source, map, i, &remark)) continue;
        document.Add(kLineEnd);
        document.Line(2, "<Remark Topic=\"", Text(remark.lpszTopic), "\">", Text(remark.lpszRemark), "</Remark>");
        document.Add(kLineEnd);
    }
}

void WriteAudits(Document& document, MapSourceHandle source, uint16_t map) {
    // Values 0 and 1 both mean "Occurrence", and so does a value above 4, since Word falls back to
    // the first entry.
    constexpr std::string_view kTracks[] = {"Occurrence", "Occurrence", "Warning", "Error", "Count"};
    constexpr std::string_view kDetails[] = {"NONE", "Occurrence", "Warning", "Error"};
    const uint16_t count = GetAuditCount(source, map);
    if (count == 0) return;
    document.Line(2, "<DataAuditSettings>");
    for (uint16_t i = 1; i <= count; ++i) {
        Owned<SourceAuditEx> audit;
        if (!GetAuditEx(source, map, i, &audit)) continue;
        // An audit stored with details 0x21 is read as item data 1 and detail 2, and appears here
        // with details "Warning" and itemdata "Occurrence". Numbers above 3 are written as "NONE".
        document.Line(4, "<AuditObject track=\"", Word(kTracks, audit.wForEach), "\" details=\"",
                      Word(kDetails, audit.wDetail), "\" itemdata=\"", Word(kDetails, audit.wItemData), "\">",
                      Text(audit.lpszType), "</AuditObject>");
    }
    document.Line(2, "</DataAuditSettings>");
}

// ---- Maps

/// A card that cannot be read ends the document.
void WriteCards(Document& document, MapSourceHandle source, uint16_t map, const Tag& tag) {
    for (uint16_t i = 1, count = GetInputCardCount(source, map); i != 0 && i <= count; ++i) {
        Owned<SourceCardEx> card;
        if (!GetInputCardEx(source, map, i, &card)) throw Refused();
        WriteCard(document, i, card, kInput, tag);
        // The card is closed here and not in WriteCard, because an output has its rules between
        // its settings and its closing tag.
        document.Line(2, "</Input>");
    }
    // Read once for all outputs, since the marks must last from one card to the next. The
    // unresolved rules may be written only after the last output has claimed its own.
    std::vector<ExportedRule> rules = ReadRules(source, map);
    for (uint16_t i = 1, count = GetOutputCardCount(source, map); i != 0 && i <= count; ++i) {
        Owned<SourceCardEx> card;
        if (!GetOutputCardEx(source, map, i, &card)) throw Refused();
        WriteCard(document, i, card, kOutput, tag);
        WriteRulesOf(document, card, rules);
        document.Line(2, "</Output>");
    }
    WriteUnresolved(document, rules);
}

// Takes over a text that a getter allocated. The result is a copy, made before the block is freed
// on return.
std::string TakeText(char16_t* text) {
    const Block block = Block::Adopt(text);
    return Text(text);
}

void WriteMap(Document& document, MapSourceHandle source, uint16_t map, const Tag& tag) {
    const auto count = [&](uint16_t (*get)(MapSourceHandle, uint16_t)) { return std::to_string(get(source, map)); };
    document.Line(1, "<Map name=\"", TakeText(GetMapNameEx(source, map)), "\" InputCount=\"", count(&GetInputCardCount),
                  "\" OutputCount=\"", count(&GetOutputCardCount), "\" AuditCount=\"", count(&GetAuditCount),
                  "\" RemarkCount=\"", count(&GetRemarkCount), "\" Source=\"",
                  TakeText(GetReferenceFileEx(source, map)), "\" Runtime=\"", IsQRMMap(source, map) ? "KQR" : "KYX",
                  "\">");
    // An external map is written as an empty element with just its attributes. For others, options
    // that cannot be read end the document, as an unreadable card does.
    if (!IsMapExternal(source, map)) {
        EXEOPTS options;
        if (!GetExecOptions(source, map, &options)) throw Refused();
        WriteSettings(document, options);
        WriteRemarks(document, source, map);
        WriteAudits(document, source, map);
        WriteCards(document, source, map, tag);
    }
    document.Line(0, "</Map>");
    document.Add(kLineEnd);
}

/// False when the document ends too early.
bool WriteDocument(Document& document, MapSourceHandle handle) {
    // Outside the try block, so a bad handle goes on to the Answer in ExportMap and nothing is
    // written. A refusal further down returns false instead, and the text up to that point is
    // kept.
    const MapSource& source = SourceOf(handle);
    const Tag tag = TagOf(source.path);
    document.Line(0, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
    document.Line(0, "<!DOCTYPE QMS SYSTEM \"qms.dtd\">");
    document.Line(0, "<QMS mapcount=\"", std::to_string(GetMapCount(handle)), "\" path=\"", Escaped(tag.sourcePath),
                  "\">");
    document.Add(kLineEnd);
    try {
        for (size_t i = 0; i < source.tables.maps.Size(); ++i) {
            const MapRecord& map = source.tables.maps[i];
            // Slots that are free or whose map has no name are passed over. The getters count from
            // 1, so slot 0 is map 1.
            const bool hasName = map.InUse() && source.Texts(Pool::MapNames).Has(map.name);
            if (hasName) WriteMap(document, handle, static_cast<uint16_t>(i + 1), tag);
        }
    } catch (const Refused&) {
        return false;
    }
    // Reached only when no map was refused, so a document cut short lacks its closing tag.
    document.Add("</QMS>");
    return true;
}

}  // namespace

}  // namespace weft::sourcestore

using namespace weft;
using namespace weft::sourcestore;

// Answers 1 when the document is whole, written and closed, otherwise 0. When memory runs out
// while it is built, nothing is written.
extern "C" int ExportMap(int file, MapSourceHandle source) {
    File output = File::Adopt(file);
    return Answer<int>([&] {
        Document document;
        const bool isWhole = WriteDocument(document, source);
        const bool isWritten = output.Write(document.Text());
        // Close stands first so that it is called even if writing failed or the document is
        // incomplete.
        return output.Close() && isWritten && isWhole;
    });
}
