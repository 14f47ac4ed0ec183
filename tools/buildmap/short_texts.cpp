/*
 * Shortens the texts of map sources and type trees by leaving out what comes back by itself when
 * the file is made again. Maps are read into a tree of elements; a copy without settings is made
 * into a map source and exported, which shows the defaults, and settings equal to these are
 * dropped. Type scripts go through a table of replacements instead. In both cases the shortened
 * text is made into a file and exported once more, and what differs from the result of the whole
 * text is not accepted. All these trials run through temporary files.
 */
#include "tools/buildmap/short_texts.h"

#include <algorithm>
#include <optional>
#include <set>
#include <span>
#include <string_view>
#include <vector>

#include "design/sourcestore/sourcestore.h"
#include "host/files.h"
#include "tools/buildmap/stored_files.h"
#include "tools/buildmap/type_script.h"

using namespace weft;

namespace {

constexpr std::string_view kLineEnd = "\r\n";  // as KeepHandwriting expects it

/// What `make` makes of a file that has the text.
template <class Make>
std::string MadeOf(const std::string& text, std::string_view extension, Make&& make) {
    File file = File::CreateUnique(TemporaryFolder(), "buildmap", extension);
    const std::string path = file.Path();
    // The file is closed before `make` opens it by its path, so that everything has been written
    // out by then. If writing fails, `make` is not called and the result is empty, which the
    // callers take for a text that cannot be made.
    const bool isWritten = file.Write(text) && file.Close();
    std::string made = isWritten ? make(path) : std::string();
    RemoveFile(path);
    return made;
}

void Replace(std::string& text, std::string_view from, std::string_view to) {
    // The search goes on behind what was put in, so a replacement that contains `from` is not
    // replaced again. `from` must not be empty, or the loop would find it at every place and never
    // end.
    for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
}

// ---------------------------------------------------------------------------------------------------------------- maps

struct Element {
    std::string tag;   ///< with its attributes
    std::string text;  ///< of one that has no others inside
    std::vector<Element> parts;

    std::string_view Name() const { return std::string_view(tag).substr(0, tag.find(' ')); }
    bool IsEmpty() const { return text.empty() && parts.empty(); }
};

/// The store writes neither comments nor "<" and ">" that are data.
Element ReadElement(std::string_view& left) {
    // Takes one element off the front of `left`, with its parts and its closing tag, so that the
    // caller goes on right behind it. Text in front of the first "<" is dropped, which gets rid of
    // line breaks and margins between elements.
    Element element;
    left.remove_prefix(left.find('<') + 1);
    const size_t end = std::min(left.find('>'), left.size() - 1);
    const bool isEmpty = end != 0 && left[end - 1] == '/';
    for (const char c : left.substr(0, end - isEmpty)) {
        const bool isSpace = c == '\r' || c == '\n' || c == ' ';
        // Any run of blanks and line ends becomes a single blank. Tags broken over several lines
        // thus compare equal to those in one line, and Name() can rely on a blank behind the name.
        if (!isSpace || !element.tag.ends_with(' ')) element.tag += isSpace ? ' ' : c;
    }
    left.remove_prefix(end + 1);
    if (isEmpty) return element;
    const std::string_view text = left.substr(0, left.find('<'));
    while (left.find('<') != left.npos && !left.substr(left.find('<')).starts_with("</"))
        element.parts.push_back(ReadElement(left));
    // Text is kept only for an element without parts; between parts there is just layout, which
    // Write makes anew.
    if (element.parts.empty()) element.text = text;
    // Steps over the closing tag without comparing its name. The bounds keep the view from being
    // moved past its end when the text stops early.
    left.remove_prefix(std::min(left.find('>'), left.size() - 1) + 1);
    return element;
}

std::optional<Element> ReadMaps(std::string_view text) {
    // The blank behind the name matters: it skips the line "<!DOCTYPE QMS>" and finds the element
    // itself. Without one there is no result, as with the empty text of a failed making.
    text.remove_prefix(std::min(text.find("<QMS "), text.size()));
    if (text.empty()) return {};
    return ReadElement(text);
}

/// Only "<" and "&" need to be written in another way.
std::string Plain(std::string text) {
    Replace(text, "&quot;", "\"");
    Replace(text, "&apos;", "'");
    Replace(text, "&gt;", ">");
    return text;
}

std::string InOneLine(const Element& element) {
    if (element.IsEmpty()) return "<" + element.tag + "/>";
    std::string line = "<" + element.tag + ">" + Plain(element.text);
    for (const Element& part : element.parts) line += InOneLine(part);
    return line.append("</").append(element.Name()).append(">");
}

void Write(const Element& element, size_t indent, std::string& text) {
    constexpr size_t kWidth = 120, kStep = 2;
    const std::string margin(indent, ' '), line = InOneLine(element);
    const bool isDocument = element.Name() == "QMS", isMap = element.Name() == "Map";
    if (isMap) text += kLineEnd;
    // What has no parts, or fits into 120 columns with its margin, goes into one line: with a
    // margin of 4, a line of 116 characters stays whole and one of 117 is split. The document and
    // its maps are split whenever they have parts, however short they are.
    if (element.parts.empty() || (!isDocument && !isMap && indent + line.size() <= kWidth)) {
        text.append(margin).append(line).append(kLineEnd);
        return;
    }
    text.append(margin).append("<").append(element.tag).append(">").append(kLineEnd);
    // Parts of the document get no further margin, so maps begin in the first column and their
    // contents two columns in.
    for (const Element& part : element.parts) Write(part, isDocument ? indent : indent + kStep, text);
    text.append(margin).append("</").append(element.Name()).append(">").append(kLineEnd);
}

std::string TextOfMaps(const Element& maps) {
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<!DOCTYPE QMS>\r\n";
    Write(maps, 0, text);
    return text;
}

/// Settings of maps and cards, which all have a default.
bool IsSetting(const Element& element) {
    constexpr std::string_view kSettings[] = {"MapSettings", "NameSpaces",           "FetchAs",
                                              "Retry",       "DocumentVerification", "Backup"};
    const std::string_view name = element.Name();
    return name.ends_with(".Transaction") || std::ranges::find(kSettings, name) != std::end(kSettings);
}

void RemoveSettings(Element& element) {
    std::erase_if(element.parts, IsSetting);
    std::ranges::for_each(element.parts, RemoveSettings);
}

/// Each setting with where it stands.
using Settings = std::set<std::string>;

std::string Key(const std::string& place, const Element& setting) {
    // The tag includes its attributes, so a setting equals a default only with the same attributes
    // and text at the same place. A place is made of names alone, such as "/Map/MapSettings". The
    // defaults of all maps therefore end up in one set, and the comparison at the end of ShortMaps
    // has to catch a map for which one of them is wrong.
    return place + "<" + setting.tag + ">" + setting.text;
}

void Gather(const Element& element, const std::string& place, bool isSetting, Settings& settings) {
    for (const Element& part : element.parts) {
        // Once inside a setting, everything below counts as one too, whatever its name.
        const bool isInside = isSetting || IsSetting(part);
        if (isInside) settings.insert(Key(place, part));
        Gather(part, place + "/" + std::string(part.Name()), isInside, settings);
    }
}

void LeaveOut(Element& element, const std::string& place, bool isSetting, const Settings& defaults) {
    constexpr std::string_view kOfFiles[] = {"FILE_Source", "FILE_Target", "GET", "PUT", "SourceRule", "TargetRule"};
    std::erase_if(element.parts, [&](Element& part) {
        const std::string key = Key(place, part);
        const bool isInside = isSetting || IsSetting(part);
        // The parts are dealt with first, since they decide about the element around them. A
        // setting that loses all its parts can go as well if it is a default itself; one with a
        // single differing part stays, or that part would have no place to stand.
        LeaveOut(part, place + "/" + std::string(part.Name()), isInside, defaults);
        if (!part.parts.empty()) return false;
        if (isInside) return defaults.contains(key);
        // Outside of settings only empty elements of these kinds go. The whole tag is compared, so
        // one that has attributes stays.
        return part.text.empty() && std::ranges::find(kOfFiles, part.tag) != std::end(kOfFiles);
    });
}

/// Numbers and counts that whoever reads the text finds out himself.
void RemoveNumbers(Element& element) {
    constexpr std::string_view kCounted[] = {"mapcount",    "InputCount", "OutputCount", "AuditCount",
                                             "RemarkCount", "cardnumber", "rulenumber"};
    const auto remove = [&tag = element.tag](std::string_view attribute) {
        const size_t at = tag.find(attribute);
        // Erases from the blank in front up to the closing quote: `QMS mapcount="3" a="b"` becomes
        // `QMS a="b"`. The blank also keeps the search from matching the end of a longer attribute
        // name.
        if (at != tag.npos) tag.erase(at, tag.find('"', at + attribute.size()) + 1 - at);
    };
    for (const std::string_view name : kCounted) remove(" " + std::string(name) + "=\"");
    if (element.Name() == "Map") {
        Replace(element.tag, " Source=\"\"", "");
        Replace(element.tag, " Runtime=\"KYX\"", "");
    }
    std::ranges::for_each(element.parts, RemoveNumbers);
}

/// The whole text of the map source that is made of this one.
std::string MapsMadeOf(const std::string& text) {
    return MadeOf(text, ".xml", [&text](const std::string& path) {
        // The document is built from the same text that was written to the file, so MakeMaps knows
        // which maps have a fallback of their own.
        const MapSourceHandle source = MakeMaps(path, MapDocument(text));
        const std::string made = source == 0 ? std::string() : TextOf(source);
        CloseMapFile(source);
        return made;
    });
}

// --------------------------------------------------------------------------------------------------------------- types

struct Default {
    std::string_view whole, plain;
};
// The order matters, as each replacement works on what the earlier ones left. ",LEFT,ANYCONTEXT]"
// must come before ",ANYCONTEXT]": the other way round, "x,LEFT,ANYCONTEXT]" would become
// "x,LEFT]" instead of "x]".
constexpr Default kTypeDefaults[] = {
    {"\r\n\r\n\r\n<NEWTREE>", "\r\n<NEWTREE>"},
    {"]\r\n<Sequence>NO,[<Implicit>]\r\n<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]\r\n"
     "<ValueRestrictions>NO,INCLUDE\r\n",
     "]\r\n"},
    {",DEFAULT,DELETE,,,ASCENDING]\r\n", "]\r\n"},
    // Restrictions without a value; those that have some are set aside meanwhile.
    {"<ValueRestrictions>NO,INCLUDE\r\n<Value>", "\x01"},
    {"<ValueRestrictions>NO,INCLUDE\r\n", ""},
    {"\x01", "<ValueRestrictions>NO,INCLUDE\r\n<Value>"},
    {"<Sequence>NO,[<Implicit>]\r\n", "<Sequence>\r\n"},
    {",[<CHARSIZE>0,S],", ",,"},
    {",LEFT,ANYCONTEXT]", "]"},
    {",ANYCONTEXT]", "]"},
    {",INFIX]", "]"},
    {",NO]]", "]]"},
    {",NO,ASCENDING\r\n", "\r\n"},
    {",NO,ASCENDING,,", ",,,,"},
    {",ASCENDING\r\n", "\r\n"},
    {",,,,\r\n", "\r\n"},
    {",,,\r\n", "\r\n"},
};

/// The whole text of the type tree that is made of this one; empty when it has errors.
std::string TypesMadeOf(const std::string& text) {
    return MadeOf(text, ".qts", [](const std::string& path) {
        const std::string tree = path + ".qtt";
        // The tree is made beside the temporary script and read back at once, since only its text
        // is needed.
        const std::string made = MakeTree(path, tree).errors == 0 ? TextOf(tree) : std::string();
        RemoveFile(tree);
        // Its name, and that of the file, are others each time.
        return made.substr(std::min(made.find(",[<ROOT>"), made.size()));
    });
}

}  // namespace

std::string ShortMaps(const std::string& whole) {
    // Two copies of the same elements: `maps` becomes the result, `bare` serves only to find out
    // the defaults.
    std::optional<Element> maps = ReadMaps(whole), bare = maps;
    if (!maps) return whole;
    RemoveSettings(*bare);
    // What was left out of `bare` comes back here with the values that the making fills in, and
    // these are the defaults. If the bare text cannot be made, nothing is known about them and the
    // whole text is returned.
    const std::optional<Element> plain = ReadMaps(MapsMadeOf(TextOfMaps(*bare)));
    if (!plain) return whole;
    Settings defaults;
    Gather(*plain, "", false, defaults);
    LeaveOut(*maps, "", false, defaults);
    RemoveNumbers(*maps);
    const std::string text = TextOfMaps(*maps);
    // The proof that nothing was lost: both texts must lead to the same export.
    return MapsMadeOf(text) == MapsMadeOf(whole) ? text : whole;
}

std::string ShortTypes(const std::string& whole) {
    const std::string made = TypesMadeOf(whole);
    if (made.empty()) return whole;
    std::string text = whole;
    for (const auto& [longer, plain] : kTypeDefaults) Replace(text, longer, plain);
    // Usually cheaper than the loop below, as one making proves all replacements together.
    if (TypesMadeOf(text) == made) return text;
    text = whole;
    // Some replacement changes the tree, so each is tried alone on top of those accepted so far,
    // and refused if the tree comes out differently. Those that find nothing to replace cost no
    // making.
    for (const auto& [longer, plain] : kTypeDefaults) {
        std::string next = text;
        Replace(next, longer, plain);
        if (next != text && TypesMadeOf(next) == made) text = std::move(next);
    }
    return text;
}
