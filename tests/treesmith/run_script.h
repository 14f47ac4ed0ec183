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
        std::string messages;  ///< "6@3 2@5": number and line of each
    };
    /// The tree is always tree.qtt.
    Outcome Run(std::string_view script, const std::string& options = "") {
        EXPECT_FALSE(WriteFileSafely(*this / "script.qts", script));
        Outcome outcome;
        char tree[300] = {};
        CopyText(tree, sizeof tree, *this / "tree.qtt");
        messages_.clear();
        SetTreeMakerCallback(Listen, this);
        EXPECT_EQ(
            ImportMts(("'" + *this / "script.qts" + "'" + options).c_str(), &outcome.errors, &outcome.warnings, tree),
            1);
        SetTreeMakerCallback(nullptr, nullptr);
        outcome.messages = messages_;
        return outcome;
    }

  private:
    static void Listen(const TreeMakerProgress* progress, void* self) {
        if (progress->message) static_cast<MakerFolder*>(self)->messages_ += progress->message;
    }
    std::string messages_;
};

}  // namespace weft::test
