// Runs type-tree scripts and keeps what the maker says.

#pragma once

#include <gtest/gtest.h>

#include <string>

#include "design/treesmith/treesmith.h"
#include "design/treestore/treestore.h"
#include "host/files.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {

/// A folder for scripts, trees and the log of the maker.
class MakerFolder : public ScratchFolder {
  public:
    MakerFolder() { SetVariable("VRX_HOME", Path()); }
    ~MakerFolder() { SetVariable("VRX_HOME", std::nullopt); }

    struct Outcome {
        uint16_t errors = 0, warnings = 0;
        std::string treePath;
        std::string messages;
        std::string numbers;  ///< "6@3 2@5": number and line of each
    };
    /// New trees are tree.qtt whatever the script calls them.
    Outcome Run(std::string_view script, const std::string& options = "") {
        EXPECT_FALSE(WriteFileSafely(*this / "script.qts", script));
        return RunCommand("'" + *this / "script.qts" + "'" + options, *this / "tree.qtt");
    }
    static Outcome RunCommand(const std::string& command, const std::string& treeName) {
        Outcome outcome;
        char tree[300] = {};
        CopyText(tree, sizeof tree, treeName);
        SetTreeMakerCallback(Listen, &outcome);
        EXPECT_EQ(ImportMts(command.c_str(), &outcome.errors, &outcome.warnings, tree), 1);
        SetTreeMakerCallback(nullptr, nullptr);
        outcome.treePath = tree;
        return outcome;
    }

    /// The tree as a script whose tree is called tree.qtt; lines end in LF.
    std::string Export(const std::string& type = "") const {
        const std::string path = *this / "tree.qtt";
        const TypeTreeHandle tree = OpenTypeDB(path.c_str(), kTreeReadWrite);
        EXPECT_NE(tree, 0u);
        File file(*this / "export.qts", FileMode::Create);
        EXPECT_EQ(MakeMTS(file.Handle(), tree, type.empty() ? 1 : GetTypeHandle(tree, type.c_str())), 1);
        EXPECT_TRUE(file.Close());
        CloseTypeDB(tree);
        std::string text = ReadTextFile(*this / "export.qts").value();
        for (size_t at = 0; (at = text.find("\r\n", at)) != text.npos;) text.erase(at, 1);
        return text.replace(text.find(path), path.size(), "tree.qtt");
    }

  private:
    static void Listen(const TreeMakerProgress* progress, void* data) {
        auto& outcome = *static_cast<Outcome*>(data);
        if (!progress->message) return;
        outcome.messages += progress->message;
        int number = 0;
        unsigned line = 0;
        const char* text = progress->message;
        if (std::sscanf(text, *text == 'E' ? "Error %d, line %u" : "Warning %d, line %u", &number, &line) != 2) return;
        outcome.numbers += (outcome.numbers.empty() ? "" : " ") + std::to_string(number) + "@" + std::to_string(line);
    }
};

}  // namespace weft::test
