/*
 * Runs the attribute converter as a program on a small type tree and compares the tree before and
 * after. SaveTree writes a tree with a text, a number and a syntax item, Convert starts the
 * program in the scratch folder and keeps its output, and ShowTree opens the saved file and puts
 * the attributes into one line. SaveTree must come first, since the others work on its file. The
 * exit status tells the outcomes apart: 0 for success, 1 for a bad call, 2 for a tree with errors.
 */
#include "host/files.h"
#include "tests/tools/start.h"
#include "tests/treestore/attribute_records.h"

namespace weft::test {
namespace {

// kBytes and kCharacters are the values of byPadUsing, the last number that ShowTree writes for a
// padding.
constexpr uint8_t kPadDefined = 0x80, kBytes = 1, kCharacters = 2;

class AttrConvert : public testing::Test {
  protected:
    /// A tree with an item of each kind that has sizes in bytes, texts of all sorts, and paddings that count bytes.
    void SaveTree() {
        OpenTree tree = OpenTree::Create();
        // The records only point at their texts, so this object must live until the last of them
        // is stored.
        Texts<char> texts;
        const auto item = [&](const char* name, uint8_t kind) {
            const uint16_t type = tree.Add("", name, kClassItem);
            StructTypeInfo info{};
            // The information is read, changed in one field and written back, so that the other
            // fields keep what Add gave them.
            EXPECT_EQ(GetTypeInfo(tree, type, &info), 1);
            info.byItemType = kind;
            EXPECT_EQ(SetTypeInfo(tree, type, &info), 1);
            return type;
        };
        const auto padOf = [&](StructPadAttributes& pad) {
            pad = {nullptr, 0, 20, 1, 0, kPadDefined, kBytes};
            texts.Put(pad.lpbyPad, pad.nPadLen, "*");
        };
        StructTextAttributes text{0, 0, 3, 20};
        texts.Put(text.lpbyDefault, text.nDefaultLen, "none yet");
        texts.Put(text.lpbyBuildNone, text.nBuildNoneLen, "nichts");
        texts.Put(text.lpbyReleaseName, text.nReleaseLen, "");
        padOf(text.paPad);
        EXPECT_EQ(Set(tree, item("Name", kItemText), text), 1);

        StructNumberAttributes number{1, 9};
        texts.Put(number.lpbyDefault, number.nDefaultLen, "17");
        texts.Put(number.ssSignMinus.lpbyLeading, number.ssSignMinus.nLeadingLen, "-");
        padOf(number.paPad);
        EXPECT_EQ(Set(tree, item("Amount", kItemNumber), number), 1);

        StructSyntaxAttributes syntax{1, 2};
        texts.Put(syntax.lpbyDefault, syntax.nDefaultLen, ";");
        EXPECT_EQ(Set(tree, item("Mark", kItemSyntax), syntax), 1);
        ASSERT_EQ(SaveTypeDB(tree, Path().c_str(), 0, 0), 1);
    }
    std::string Path() const { return folder_ / "trade.qtt"; }
    int Convert(std::vector<std::string> words) {
        words.insert(words.begin(), {WEFT_ATTRCONVERT, "trade.qtt"});
        const Outcome outcome = Start(words, folder_.Path());
        output_ = outcome.output;
        return outcome.status;
    }
    std::string ShowTree() const {
        const OpenTree tree = OpenTree::Open(Path());
        Texts<char> texts;
        StructTextAttributes text{};
        StructNumberAttributes number{};
        StructSyntaxAttributes syntax{};
        // The records need room for their texts before Get can fill them in.
        texts.Rooms(text);
        texts.Rooms(number);
        texts.Rooms(syntax);
        EXPECT_EQ(Get(tree, tree.At("Name"), text), 1);
        EXPECT_EQ(Get(tree, tree.At("Amount"), number), 1);
        EXPECT_EQ(Get(tree, tree.At("Mark"), syntax), 1);
        const auto padOf = [](const StructPadAttributes& pad) {
            return Show(pad.lpbyPad, pad.wLength, pad.byJustify, pad.byPadUsing);
        };
        return Show(text.wMinBytes, text.wMaxBytes, text.wMinChars, text.wMaxChars, text.lpbyDefault,
                    text.lpbyBuildNone) +
               padOf(text.paPad) + "| " +
               Show(number.wMin, number.wMax, number.lpbyDefault, number.ssSignMinus.lpbyLeading) +
               padOf(number.paPad) + "| " +
               Show(syntax.wMin, syntax.wMax, syntax.wMinChars, syntax.wMaxChars, syntax.lpbyDefault);
    }
    ScratchFolder folder_;
    std::string output_;
};

TEST_F(AttrConvert, ChangesSizesAndWithPPaddingAndNothingElse) {
    SaveTree();
    // The numbers of the text item are its sizes in bytes, 3 and 20, then those in characters,
    // still 0. A padding shows its character, length, justification and unit.
    EXPECT_EQ(ShowTree(), "3 20 0 0 none yet nichts * 20 1 1 | 1 9 17 - * 20 1 1 | 1 2 0 0 ; ");
    EXPECT_EQ(Convert({"-log", "*-conv", "-verbose"}), 0) << ReadTextFile(folder_ / "trade.dbe").value_or("");
    // The text item keeps its sizes in bytes and gets the same in characters. Those of the syntax
    // item move: 1 2 0 0 becomes 0 0 1 2. The number item stays as it was.
    EXPECT_EQ(ShowTree(), "3 20 3 20 none yet nichts * 20 1 1 | 1 9 17 - * 20 1 1 | 0 0 1 2 ; ");
    // The star in the log's name stands for the name of the tree, and -verbose prints the same
    // lines that the log gets.
    EXPECT_EQ(ReadTextFile(folder_ / "trade-conv.log"), output_);
    const size_t name = output_.find("Changed: Name Trade: sizes of a text item\n");
    EXPECT_NE(name, output_.npos) << output_;
    // Fails as well if the line for Mark is missing, because npos is larger than any position.
    EXPECT_LT(output_.find("Changed: Mark Trade: "), name) << "in their order in the tree";

    // The sizes are converted already, so this run changes just the unit of both paddings, from 1
    // to 2.
    EXPECT_EQ(Convert({"-P", "-nolog"}), 0);
    EXPECT_EQ(output_, "");
    EXPECT_EQ(ShowTree(), "3 20 3 20 none yet nichts * 20 1 2 | 1 9 17 - * 20 1 2 | 0 0 1 2 ; ");
}

TEST_F(AttrConvert, ATreeWithErrorsIsSavedOnlyWhenAsked) {
    SaveTree();
    {
        // The block closes the tree before the program opens the same file.
        OpenTree tree = OpenTree::Open(Path(), kTreeReadWrite);
        // A group without members is the error that the program finds.
        tree.Add("", "Empty", kClassGroup);
        ASSERT_EQ(SaveTypeDB(tree, Path().c_str(), 0, 0), 1);
    }
    const std::string before = ShowTree();
    EXPECT_EQ(Convert({}), 2) << output_;
    EXPECT_EQ(ShowTree(), before);
    // With -S the status is still 2, but the converted tree is written.
    EXPECT_EQ(Convert({"-S"}), 2);
    EXPECT_NE(ShowTree(), before);
}

TEST_F(AttrConvert, SaysWhatIsWrongWithTheCommandLine) {
    SaveTree();
    // Options are read in either case and reported in capitals, and -L is the same option as -log,
    // hence "given twice". The word after -p is refused because that option takes no value.
    const struct {
        std::vector<std::string> words;
        const char* output;
    } cases[] = {
        {{"-verbose"}, "\n-VERBOSE needs -LOG.\n"},
        {{"-log", "a.log", "-L", "b.log"}, "\n-L was given twice.\n"},
        {{"-nolog", "-log"}, "\n-NOLOG goes without -LOG, -FAIL, -APPEND and -VERBOSE.\n"},
        {{"-p", "more"}, "\nmore is no option of this program.\n"},
        {{"-log", "none/x.log"}, "\nThe log file cannot be written.\n"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Convert(c.words), 1);
        EXPECT_EQ(output_, c.output);
    }
    // Without a tree's name the program shows its version.
    EXPECT_NE(Start({WEFT_ATTRCONVERT}, folder_.Path()).output.find("version 8.2.0.4(178)"), std::string::npos);
    EXPECT_EQ(Start({WEFT_ATTRCONVERT, "none.qtt"}, folder_.Path()).status, 1);
    // A tree that does not exist is not created by the failed call.
    EXPECT_FALSE(FileExists(folder_ / "none.qtt"));
}

}  // namespace
}  // namespace weft::test
