// Damaged type-tree files: whatever properties they give to types can be read, written back, copied and deleted.

#include <memory>

#include "host/files.h"
#include "tests/fuzz/driver.h"
#include "tests/treestore/attribute_records.h"

namespace weft {
namespace {

using test::OpenTree;

// Builds a small tree in which each item type carries its own kind of attributes and the group
// carries the controls, so that damage to the saved file is likely to hit stored properties.
OpenTree TreeWithProperties() {
    OpenTree tree = OpenTree::Create("R");
    for (const char* name : {"Comma", "Text", "Date", "Number"}) tree.Add("", name, kClassItem);
    tree.Add("", "List", kClassGroup);
    // The other types refer to Comma by handle, as release character, number separator and
    // delimiter, which gives damage some references to break.
    const uint16_t comma = tree.At("Comma");
    // Arrays and not literals, because the records hold pointers to writable char. The lengths
    // given with them, 4 and 1, leave out the ending zero.
    char some[] = "<SP>", one[] = ",";
    const StructPadAttributes pad{some, 4, 5, 1, 16, 0xA0, 1};

    Set(tree, comma, StructSyntaxAttributes{1, 1, 1, 1, 1, 1, 0, 1, one, 1});
    StructTextAttributes text{.lpbyBuildNone = some, .nBuildNoneLen = 4, .bRelease = 1, .hReleaseItem = comma};
    text.paPad = pad;
    Set(tree, tree.At("Text"), text);
    uint8_t format[] = {2, 0x81, '-', 6, 19, '0', '3'};
    StructDateTimeAttributes date{.byDTDString = format, .nDTLen = sizeof format};
    date.byDefault = some;
    date.nDefaultLen = 4;
    Set(tree, tree.At("Date"), date);
    // Both texts come first and then both lengths, in the same order: "," with 1 and "<SP>" with
    // 4.
    StructNumberAttributes number{.ssSignMinus = {one, some, 1, 4}, .wNumSepItem = comma};
    number.lpbyNumDefault = number.lpbyDecSep = one;
    number.nNumDefLen = number.nDecSepLen = 1;
    number.byNumSepFlags = 2;
    number.byDecSepFlags = 3;
    number.paPad = pad;
    Set(tree, tree.At("Number"), number);

    const uint16_t list = tree.At("List");
    StructTypeInfo info{};
    // Reads the record before changing it, since SetTypeInfo takes the whole record and would
    // otherwise get zeros for the other fields.
    GetTypeInfo(tree, list, &info);
    info.wGroupFormat = kFormatDelimited;
    SetTypeInfo(tree, list, &info);
    StructControlChar control{some, one, 4, 1};
    for (uint16_t kind = kControlInitiator; kind <= kControlEmpty; ++kind) Set(tree, list, kind, control);
    // The delimiter names the Comma type by handle and has an input length of 0, unlike the
    // controls set in the loop, which were given as plain text.
    control.hType = comma;
    control.nInputLen = 0;
    StructDelimitedAttributes delimited{.ccDelimiter = control, .lpszComment = some};
    Set(tree, list, delimited);
    const auto member = std::make_unique<StructMember>();
    for (const char* value : {"a", "b"}) {
        // A room of 2 holds the one letter and its ending zero.
        CopyText(member->member, 2, value);
        AddMember(tree, tree.At("Number"), member.get());
        AddMember(tree, tree.At("Text"), member.get());
    }
    return tree;
}

// Reads each kind of attributes into a fresh record and writes it back as it came, whatever the
// class of the type. Char chooses between the wide and the narrow records.
template <class Char>
void ReadAndWriteAll(const OpenTree& tree, uint16_t type) {
    using namespace treestore;
    test::Texts<Char> texts;
    const auto pass = [&](auto record) {
        // Rooms has to prepare the record before Get fills it, and texts has to live until Set has
        // read it.
        texts.Rooms(record);
        if (Get(tree, type, record)) Set(tree, type, record);
    };
    pass(TextAttributes<Char>{});
    pass(SyntaxAttributes<Char>{});
    pass(DateTimeAttributes<Char>{});
    pass(NumberAttributes<Char>{});
    pass(ImpliedAttributes<Char>{});
    pass(DelimitedAttributes<Char>{});
    for (uint16_t kind = kControlInitiator; kind <= kControlEmpty; ++kind) {
        ControlChar<Char> control{};
        texts.Rooms(control);
        if (Get(tree, type, kind, control)) Set(tree, type, kind, control);
        // Clears the control even if it could not be read. A later pass over the same type
        // therefore starts without the controls that were cleared here.
        ClearSyntax(tree, type, kind);
    }
}

TEST(Fuzz, TreeProperties) {
    const ScratchFolder folder;
    const std::string path = folder / "tree.qtt", other = folder / "other.qtt";
    SaveTypeDB(TreeWithProperties(), path.c_str(), 0, 1);
    const std::vector<fuzz::Bytes> seeds = {ReadBinaryFile(path).value()};
    size_t opened = 0;
    fuzz::Run(seeds, [&](ByteView data) {
        {
            File file(path, FileMode::Create);
            file.Write(data);
        }
        const OpenTree tree(OpenTypeDB(path.c_str(), kTreeReadWrite));
        if (tree == 0u) return;
        ++opened;
        // Taken before the loop, so that types added by CopyType do not make it longer. The limit
        // of 8 holds when a damaged file claims far more types.
        const uint16_t last = std::min<uint16_t>(GetMaxHType(tree), 8);
        const auto member = std::make_unique<StructMemberEx>();
        for (uint16_t type = 1; type <= last; ++type) {
            CopyType(tree, 1, tree, type, 0, 1, 0);
            // Each round adds the member again and deletes the one it was read from, so a list
            // whose edits succeed keeps its length; four rounds are the limit.
            for (uint16_t i = 0; GetMemberEx(tree, type, i, member.get()) && i < 4; ++i) {
                AddMemberEx(tree, type, member.get());
                DeleteMember(tree, type, i);
            }
            // The wide pass comes first and clears the controls, so the narrow pass meets the type
            // after that.
            ReadAndWriteAll<char16_t>(tree, type);
            ReadAndWriteAll<char>(tree, type);
        }
        // Picks a handle from 2 to 5 and so never 1: a size of 10 gives 4.
        DeleteType(tree, static_cast<uint16_t>(2 + data.size() % 4));
        SaveTypeDB(tree, other.c_str(), 0, 1);
    });
    // There is one seed, so at least two inputs have to open.
    EXPECT_GT(opened, seeds.size());
}

}  // namespace
}  // namespace weft
