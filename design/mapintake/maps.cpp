// Maps with their remarks, audited objects and rules.

#include "design/mapintake/importer.h"
#include "host/texts.h"

namespace weft::mapintake {

void Importer::BeginSource(const Tag& tag) {
    // Gives back the source of an earlier <QMS>, whose handle the next line would overwrite.
    CloseMapFile(source_);
    source_ = CreateMapFile(tag["path"].c_str());
    if (source_ == 0) throw Refused{R"(<QMS> needs a path, as in path="trade.qms")"};
}

void Importer::BeginMap(const Tag& tag) {
    constexpr uint16_t kStandard = 0, kAppliance = 2;
    const std::string &name = tag["name"], &reference = tag["Source"], &runtime = tag["Runtime"];
    if (source_ == 0) throw Refused{"<Map> stands without <QMS>"};
    // Checked before the map is made, as a 0 from the calls below is put down to the name.
    if (GetMapCount(source_) == kMostMaps)
        throw Refused{"the map '" + name + "' is one too many: a map source has at most " + std::to_string(kMostMaps)};
    map_ = reference.empty() ? CreateMap(source_, name.c_str()) : InsertMap(source_, name.c_str(), reference.c_str());
    if (map_ == 0) throw Refused{"the map '" + name + "' needs a name of its own"};
    // Case does not matter here. Other words, or none, give the standard runtime.
    const bool isForAppliance = EqualFolded(runtime, "KQR") || EqualFolded(runtime, "SQRM");
    SetMapRuntime(source_, map_, isForAppliance ? kAppliance : kStandard);
}

void Importer::AddRemark(const Tag& tag) {
    std::string topic = tag["Topic"], text = reader_.Text(tag);
    // The remark only points into the two local strings, so they must live until CreateRemark
    // returns.
    const SourceRemark remark = {topic.data(), text.data()};
    if (!CreateRemark(source_, map_, &remark)) throw Refused{"the remark cannot be taken"};
}

void Importer::AddAudit(const Tag& tag) {
    const auto read = [&tag](std::string_view attribute) {
        // track="Warning" gives 2; a missing or unknown word gives 0.
        return Choose<uint16_t>(tag[attribute], {{"Occurrence", 1}, {"Warning", 2}, {"Error", 3}, {"Count", 4}}, 0);
    };
    std::string object = reader_.Text(tag);
    const SourceAudit audit = {object.data(), read("track"), read("details"), read("itemdata")};
    if (!CreateAudit(source_, map_, &audit)) throw Refused{"the object cannot be audited"};
}

void Importer::TakeObject(const Tag& tag) {
    object_ = reader_.RuleText(tag);
}

/// A rule may come in several pieces.
void Importer::TakeRule(const Tag& tag) {
    // Pieces are joined with nothing between them: "=A" and "+B" become "=A+B". BeginRule has
    // emptied rule_, so nothing of the rule before gets in.
    rule_ = rule_.value_or("") + reader_.RuleText(tag);
}

/// Exported without its first character, which in most rules is the "=".
void Importer::TakeUnresolvedRule(const Tag& tag) {
    const std::string text = reader_.RuleText(tag);
    const size_t start = text.find_first_not_of(" \t\r\n");
    // Blank text has no start and must not be indexed, hence the order of the two tests. "A+B"
    // becomes "=A+B", while " =A" stays as it is.
    const bool isWhole = start != text.npos && text[start] == '=';
    rule_ = rule_.value_or("") + (isWhole ? "" : "=") + text;
}

void Importer::EndRule() {
    // Tests whether the elements were there, not whether they held text: an empty one leaves an
    // empty string, which passes.
    if (!object_ || !rule_) throw Refused{"a rule needs its object and its text"};
    const SourceRule rule = {object_->data(), rule_->data()};
    if (!CreateRule(source_, map_, &rule)) throw Refused{"the rule of '" + *object_ + "' cannot be taken"};
}

}  // namespace weft::mapintake
