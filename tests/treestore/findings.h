// What the analysis tells about a tree.

#pragma once

#include <gtest/gtest.h>

#include <string>

#include "design/treestore/treestore.h"
#include "host/texts.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {

struct Findings {
    std::string messages;
    int result = 0;
};

/// The messages that the analysis gives its caller. Of a tree without a file the report is in the current folder.
inline Findings Watch(TypeTreeHandle tree, uint32_t flags) {
    Findings findings;
    const auto watch = [](AnalyzeState* state) {
        auto& found = *static_cast<Findings*>(state->pCallbackData);
        if (state->lpszError) found.messages += ToUtf8(state->lpszError);
        return 1;
    };
    findings.result = ValidateTypeDB(tree, watch, flags, &findings);
    return findings;
}

/// The same for a tree that is saved before.
inline Findings Analyze(TypeTreeHandle tree, uint32_t flags = kAnalyzeCheck) {
    static const ScratchFolder folder;
    EXPECT_EQ(SaveTypeDB(tree, (folder / "tree.qtt").c_str(), 0, 0), 1);
    return Watch(tree, flags);
}

inline constexpr const char* kClean = "No errors or warnings were found.\n";

}  // namespace weft::test
