// Damaged type-tree scripts: the maker reports what is wrong, and the tree that it saves is a tree.

#include <gtest/gtest.h>

#include "tests/fuzz/driver.h"
#include "tests/treesmith/run_script.h"

namespace weft {
namespace {

/// A script for each type of a large one, below the root.
std::vector<fuzz::Bytes> SmallScripts(const std::string& script) {
    std::vector<fuzz::Bytes> scripts;
    const std::string start = "<PI>UTF-8\n<NEWTREE>x,[<ROOT>All,DEFAULT,DELETE,,,ASCENDING]\n<ITEM>All,Mark,,,,,NO\n";
    const auto typeAt = [&script](size_t from) {
        return std::min(
            {script.find("\n<ITEM>", from), script.find("\n<GROUP>", from), script.find("\n<CATEGORY>", from)});
    };
    for (size_t at = typeAt(0); at != script.npos;) {
        const size_t next = typeAt(++at), parent = script.find('>', at) + 1;
        const std::string text = start + script.substr(at, parent - at) + "All" +
                                 script.substr(script.find(',', at), next - script.find(',', at)) + "\n";
        scripts.emplace_back(text.begin(), text.end());
        at = next;
    }
    return scripts;
}

TEST(Fuzz, TypeTreeScripts) {
    test::MakerFolder folder;
    const std::string everything = ReadTextFile(WEFT_TESTS "/treesmith/everything.qts").value();
    const std::vector<fuzz::Bytes> seeds = SmallScripts(everything);
    size_t made = 0;
    fuzz::Run(seeds, [&](ByteView data) {
        RemoveFile(folder / "tree.qtt");
        folder.Run(AsText(data), data.size() % 4 == 0 ? " -a" : "");
        if (!FileExists(folder / "tree.qtt")) return;
        ++made;
        EXPECT_FALSE(folder.Export().empty());
    });
    EXPECT_GE(made, seeds.size());
}

}  // namespace
}  // namespace weft
