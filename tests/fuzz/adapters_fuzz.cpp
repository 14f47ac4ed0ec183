// What adapters read: commands, what gpg says, and journals that a crash has left.
#include <gtest/gtest.h>

#include "adapters/common/options.h"
#include "adapters/common/run_context.h"
#include "adapters/file/journal.h"
#include "adapters/pgp/gpg_status.h"
#include "tests/fuzz/driver.h"

namespace weft {
namespace {

fuzz::Bytes Seed(std::string_view text) {
    return fuzz::Bytes(text.begin(), text.end());
}

TEST(Fuzz, AdapterCommands) {
    fuzz::Run({Seed("-trace -v 'a b' -echo \"x\""), Seed("<trace><v/></trace><keep>s</keep>"), Seed("-tv9 f -as")},
              [](ByteView data) {
                  adapters::RunContext run({"adapter", "1", "Adapter"}, {});
                  std::vector<adapters::OptionEntry> options;
                  AddCommonOptions(options, run);
                  adapters::ParseOptions(AsText(data), options);
                  ASSERT_LE(run.traceFile.size() + run.echoData.size(), data.size());
              });
}

TEST(Fuzz, JournalsComeBackAsWritten) {
    using fileadapter::Journal;
    Journal seed;
    seed.inputs = {{"/in/a", 3, 4}};
    seed.outputs = {{"/out/a", "/out/a.tmp"}, {"/out/b", "/out/b.tmp", fileadapter::OutputStatus::BeingPlaced, 4}};
    fuzz::Run({Seed(seed.Write() + fileadapter::SizeBeforeEntry(1, 17))}, [](ByteView data) {
        std::optional<Journal> journal = Journal::Read(data);
        if (!journal) return;
        const std::string written = journal->Write();
        ASSERT_LE(written.size(), data.size());
        ASSERT_TRUE(std::equal(written.begin(), written.end(), AsText(data).begin()));
    });
}

TEST(Fuzz, WhatGpgSays) {
    fuzz::Run({Seed("[GNUPG:] ENC_TO A\r\n[GNUPG:] NO_SECKEY A\ngpg: fatal: x"), Seed("\n\n[GNUPG:] EXPSIG\n")},
              [](ByteView data) {
                  size_t seen = 0;
                  pgp::FindFailure(AsText(data), [&seen](std::string_view line) { seen += line.size(); });
                  ASSERT_LE(seen, data.size());
                  ASSERT_FALSE(pgp::LastMessage(AsText(data)).empty());
              });
}

}  // namespace
}  // namespace weft
