/*
 * Builds one card's block of an XML run log and puts it into the log's file at the end. The
 * constructor opens the block, Comment and Object add to it, and Finish closes it with the result
 * and calls AddToLog; a card without Finish leaves nothing in the log. The block is the content of
 * a temporary file, if it grew long enough to need one, followed by text_. The caller's Progress
 * tells AddToLog whether to extend the log or start it again.
 */
#include "xml/objects/run_log.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "host/clock.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/product.h"
#include "host/texts.h"

namespace weft::xml {
namespace {

constexpr std::string_view kEnd = "</XMLRunLog>\n";
constexpr size_t kWriteAt = 64 * 1024;

std::string Escaped(std::string_view text) {
    std::string out;
    for (const char c : text) {
        if (c == '&') {
            out += "&amp;";
        } else if (c == '<') {
            out += "&lt;";
        } else if (c == '>') {
            out += "&gt;";
        } else if (c == '"') {
            out += "&quot;";
        } else if (static_cast<unsigned char>(c) < ' ' && c != '\n' && c != '\t') {
            // XML 1.0 forbids most control characters even as references, so a blank takes their
            // place. Without the cast, UTF-8 bytes above 0x7F would be negative where char is
            // signed and would be blanked too.
            out += ' ';
        } else {
            out += c;
        }
    }
    return out;
}

std::string LogPath(std::string_view map) {
    return WithExtension(map, "") + "_log.xml";
}

}  // namespace

RunLog::RunLog(const LogForm& form, ServiceTable& services, Progress& progress)
    : form_(form),
      services_(services),
      map_(*static_cast<const CompiledMap*>(services.lpMap)),
      progress_(progress),
      path_(LogPath(TextView(services.lpszMap))) {
    BeginCard();
}

RunLog::~RunLog() {
    if (!block_) return;
    (void)block_.Close();
    // An exception that left a destructor would end the process, so running out of memory here is
    // caught.
    try {
        (void)RemoveFile(Exactly(block_.Path()));
    } catch (const std::bad_alloc&) {
        // The file stays.
    }
}

std::string RunLog::Head() const {
    std::string head = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
    const std::string home = HomeFolder();
    const std::string style = Escaped(home.empty() ? "xvallog.xsl" : JoinPath(home, "xvallog.xsl"));
    if (!form_.isOfSchemas) {
        if (!std::getenv("VRX_XMLTRACE_REMXSL"))
            head += FormatTemplate("<?xml-stylesheet type=\"text/xsl\" href=\"%s\"?>\n", style);
        return head + FormatTemplate("<XMLRunLog version=\"%s\" HomeDir=\"%s\">\n", form_.version, Escaped(home));
    }
    head += FormatTemplate("<!-- %s|%s|%s -->\n", kVersionLabel, kProductLabel, kProductName);
    head += FormatTemplate("<?xml-stylesheet type=\"TEXT/xsl\" href=\"%s\"?>\n", style);
    return head + FormatTemplate("<XMLRunLog version=\"%s\" HomeDir=\"%s\" timeStamp=\"%s\">\n", form_.version,
                                 Escaped(home), CalendarText(LocalNow()));
}

void RunLog::BeginCard() {
    const XmlValidationCall& call = services_.validation;
    const CardRecord& card = map_.Cards()[services_.wCard];
    const std::string_view name = card.name == 0 ? std::string_view() : map_.CardName(CardId{services_.wCard});
    ServiceTable& services = const_cast<ServiceTable&>(services_);
    const int64_t size = std::max<int64_t>(services.seek(&services, 0, 2), 0);
    // Both templates must take the same four values in the same order. The Card element stays open
    // until Finish.
    Write(FormatTemplate(form_.isOfSchemas
                             ? "<Card Name=\"%s\">\n<InputName size=\"%d\" BaseOffset=\"%d\">%s</InputName>\n"
                               "<!-- Building the object model. -->\n"
                             : "<Card  Name=\"%s\">\n<InputName Size=\"%d\" BaseOffset=\"%d\">%s</InputName>",
                         Escaped(name), size, call.dwDataPos,
                         Escaped(call.lpszSource && *call.lpszSource ? call.lpszSource : "Memory input")));
}

/// Long blocks wait in a file of their own.
void RunLog::Write(std::string_view text) {
    text_ += text;
    // With 65,000 bytes waiting, 1,000 more reach the limit of 65,536, and all 66,000 go to the
    // file. AddToLog counts on the file holding the earlier part.
    if (text_.size() < kWriteAt) return;
    if (!block_) block_ = File::CreateUnique(SplitPath(path_).folder, "log", ".tmp");
    block_.Write(text_);
    text_.clear();
}

void RunLog::Comment(std::string_view text) {
    if (form_.isOfSchemas) return;
    std::string safe(text);
    // XML allows no "--" inside a comment. "a---b" becomes "a-=-b", as the second hyphen is
    // replaced and the search goes on from the first. The blank written before "-->" keeps a final
    // hyphen from joining it.
    for (size_t at = 0; (at = safe.find("--", at)) != safe.npos;) safe[at + 1] = '=';
    Write("\n<!--" + safe + " --> ");
}

void RunLog::Object(const TypeNode& node, const TypeNode* around, size_t level, Extent extent) {
    const XmlValidationCall& call = services_.validation;
    // Counted before the range is tested, so a logged number is the object's place among all that
    // were told, from 0. A first of 10 and a last of 12 log three entries; a last of 0 sets no
    // upper limit.
    const uint32_t number = objects_++;
    if (number < call.dwFirstObject || (call.dwLastObject != 0 && number > call.dwLastObject)) return;
    const std::string parent = around ? std::to_string(around->type) : std::string();
    const std::string begin = std::to_string(extent.begin), length = std::to_string(extent.Length());
    std::string entry = "<TypeEntry";
    const char* lineEnd = "\n\t";
    // Content is written as it is, so it must be escaped before. lineEnd is captured by reference,
    // which lets the schema form change the indentation below.
    const auto add = [&](const char* name, const std::string& content) {
        entry += lineEnd + FormatTemplate("<%s>%s</%s>", name, content, name);
    };
    const auto addAll = [&](const std::string& name, const std::string& around, const std::string& logicalLength,
                            uint32_t objectNumber) {
        add("TypeName", name);
        add("Type", std::to_string(node.type));
        add("ParentType", around);
        add("Level", std::to_string(level));
        add("DocumentType", form_.nameOf(map_.Types()[node.type].documentType));
        add("LogicalOffset", begin);
        add("LogicalLength", logicalLength);
        add("Length", length);
        add("ObjectNumber", std::to_string(objectNumber));
        add("Data", {});
    };
    const std::string name = Escaped(ToUtf8(node.localName));
    if (form_.isOfSchemas) {
        lineEnd = "\n\t\t\t\t";
        entry += ">";
        // The logical length and the object number are 0 in this form, whatever the object's own
        // are.
        addAll(name, around ? parent : "0", "0", 0);
        return Write(entry + "\n\t\t\t</TypeEntry>\n");
    }
    if (node.isGroup && node.order == PartOrder::Choice) entry += " ChoiceGroup=\"true\"";
    if (node.isMixed) entry += " MixedType=\"true\"";
    if (node.isGroup && node.order == PartOrder::Any) entry += " UnorderedGroup=\"true\"";
    entry += ">";
    // Choices and unordered groups get an empty TypeName, even when their role is that of an
    // element.
    const bool isLayer = node.isGroup && node.order != PartOrder::Sequence;
    const bool isNamed = !isLayer && (node.role == Role::Element || node.role == Role::Attribute);
    addAll(isNamed ? name : std::string(), parent, length, number);
    Write("\n" + entry + "\n</TypeEntry>");
}

void RunLog::Finish(const EXITPARAM& answer, std::string_view reports) {
    if (!form_.isOfSchemas) Write("\n");
    Write(
        FormatTemplate("<StatusMessage>%s</StatusMessage>\n<DetailedStatusMessage>\n%s</DetailedStatusMessage>"
                       "\n<ReturnCode>%d</ReturnCode>\n</Card>\n",
                       Escaped(TextView(answer.szErrMsg)), Escaped(reports), answer.nReturn));
    AddToLog();
}

/// The block goes before the log's end. A run begins the log anew with its first card.
void RunLog::AddToLog() {
    constexpr std::chrono::seconds kPatience(60);
    File log = OpenAlone(Exactly(path_), kPatience);
    if (!log) return;
    const uint64_t size = log.Size().value_or(0);
    std::string end(kEnd.size(), '\0');
    // kEnd has 13 bytes: a log of 500 is checked from 487 on, while one of 5 is read from 0, gives
    // too few bytes and does not count as whole.
    const uint64_t before = size - std::min<uint64_t>(size, kEnd.size());
    const bool isWhole = log.ReadAt(before, end.data(), end.size()) == kEnd.size() && end == kEnd;
    const bool goesOn = progress_.hasBegun && isWhole;
    // Going on cuts off the old end tag, which is written again last. If writing stops in between,
    // the log has no end tag and the next card starts it anew.
    if (!log.Truncate(goesOn ? before : 0) || !log.Seek(goesOn ? before : 0)) return;
    if (!goesOn) log.Write(Head());
    std::string piece(kWriteAt, '\0');
    for (uint64_t at = 0; const size_t read = block_ ? block_.ReadAt(at, piece.data(), piece.size()) : 0; at += read)
        log.Write(std::string_view(piece).substr(0, read));
    log.Write(text_);
    log.Write(kEnd);
    progress_.hasBegun = true;
}

}  // namespace weft::xml
