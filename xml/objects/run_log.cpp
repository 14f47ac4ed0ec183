#include "xml/objects/run_log.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "host/paths.h"
#include "host/process.h"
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
    : form_(form), services_(services), map_(*static_cast<const CompiledMap*>(services.lpMap)) {
    const std::string path = LogPath(TextView(services.lpszMap));
    const bool goesOn = std::exchange(progress.hasBegun, true);
    file_ = File(path, goesOn ? FileMode::ReadWrite : FileMode::Create, FileLock::Exclusive);
    if (!file_) return;
    if (goesOn) {
        // The next card goes before the end of the log.
        const uint64_t size = file_.Size().value_or(0);
        const uint64_t end = size - std::min<uint64_t>(size, kEnd.size());
        if (!file_.Truncate(end) || !file_.Seek(end)) file_ = File();
    } else {
        Begin();
    }
    BeginCard();
}

void RunLog::Begin() {
    Write("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n");
    const std::string home = HomeFolder();
    if (!std::getenv("VRX_XMLTRACE_REMXSL")) {
        Write(FormatTemplate("<?xml-stylesheet type=\"text/xsl\" href=\"%s\"?>\n",
                             Escaped(home.empty() ? "xvallog.xsl" : JoinPath(home, "xvallog.xsl"))));
    }
    Write(FormatTemplate("<XMLRunLog version=\"%s\" HomeDir=\"%s\">\n", form_.version, Escaped(home)));
}

void RunLog::BeginCard() {
    const XmlValidationCall& call = services_.validation;
    const CardRecord& card = map_.Cards()[services_.wCard];
    const std::string_view name = card.name == 0 ? std::string_view() : map_.CardName(services_.wCard);
    ServiceTable& services = const_cast<ServiceTable&>(services_);
    const int64_t size = std::max<int64_t>(services.seek(&services, 0, 2), 0);
    Write(FormatTemplate("<Card  Name=\"%s\">\n<InputName %s=\"%d\" BaseOffset=\"%d\">%s</InputName>", Escaped(name),
                         form_.sizeName, size, call.dwDataPos,
                         Escaped(call.lpszSource && *call.lpszSource ? call.lpszSource : "Memory input")));
}

void RunLog::Write(std::string_view text) {
    if (!file_) return;
    text_ += text;
    if (text_.size() < kWriteAt) return;
    file_.Write(text_);
    text_.clear();
}

void RunLog::Comment(std::string_view text) {
    if (!form_.hasComments || !file_) return;
    std::string safe(text);
    for (size_t at = 0; (at = safe.find("--", at)) != safe.npos;) safe[at + 1] = '=';
    Write("\n<!--" + safe + " --> ");
}

void RunLog::Object(const TypeNode& node, const TypeNode* around, size_t level, Extent extent) {
    const XmlValidationCall& call = services_.validation;
    const uint32_t number = objects_++;
    if (!file_ || number < call.dwFirstObject || (call.dwLastObject != 0 && number > call.dwLastObject)) return;
    const bool isLayer = node.isGroup && node.order != PartOrder::Sequence;
    const bool isNamed = !isLayer && (node.role == Role::Element || node.role == Role::Attribute);
    std::string entry = "\n<TypeEntry";
    if (node.isGroup && node.order == PartOrder::Choice) entry += " ChoiceGroup=\"true\"";
    if (node.isMixed) entry += " MixedType=\"true\"";
    if (node.isGroup && node.order == PartOrder::Any) entry += " UnorderedGroup=\"true\"";
    entry += ">";
    const auto add = [&](const char* name, const std::string& content) {
        entry += FormatTemplate("\n\t<%s>%s</%s>", name, content, name);
    };
    add("TypeName", isNamed ? Escaped(ToUtf8(node.localName)) : std::string());
    add("Type", std::to_string(node.type));
    add("ParentType", around ? std::to_string(around->type) : std::string());
    add("Level", std::to_string(level));
    add("DocumentType", form_.nameOf(map_.Types()[node.type].documentType));
    add("LogicalOffset", std::to_string(extent.begin));
    add("LogicalLength", std::to_string(extent.Length()));
    add("Length", std::to_string(extent.Length()));
    add("ObjectNumber", std::to_string(number));
    add("Data", {});
    Write(entry + "\n</TypeEntry>");
}

void RunLog::Finish(const EXITPARAM& answer, std::string_view reports) {
    Write(
        FormatTemplate("\n<StatusMessage>%s</StatusMessage>\n<DetailedStatusMessage>\n%s</DetailedStatusMessage>"
                       "\n<ReturnCode>%d</ReturnCode>\n</Card>\n",
                       Escaped(TextView(answer.szErrMsg)), Escaped(reports), answer.nReturn));
    Write(kEnd);
    if (!file_) return;
    file_.Write(text_);
    text_.clear();
    (void)file_.Close();
}

}  // namespace weft::xml
