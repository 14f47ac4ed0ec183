// What adapters read: commands, what gpg and servers say, and journals that a crash has left.
#include <gtest/gtest.h>

#include "adapters/common/options.h"
#include "adapters/common/run_context.h"
#include "adapters/file/journal.h"
#include "adapters/ftp/ftp_url.h"
#include "adapters/links/dialogue.h"
#include "adapters/links/transfer.h"
#include "adapters/pgp/gpg_status.h"
#include "tests/fuzz/driver.h"
#include "tests/support/client_socket.h"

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
    seed.outputs = {{"/out/a", "/out/a.tmp"}, {"/out/b", "/out/b.tmp", JOURNAL_BEING_PLACED, 4}};
    // The length is given because the ten bytes contain zeros, at which a plain literal would end.
    // They stand behind a whole journal, so that Read also meets a tail.
    fuzz::Run({Seed(seed.Write() + std::string("\1\0\x11\0\0\0\0\0\0\0", 10))}, [](ByteView data) {
        std::optional<Journal> journal = Journal::Read(data);
        if (!journal) return;
        const std::string written = journal->Write();
        // What is written may be shorter than the data, as Read can stop before a damaged tail,
        // but it must be their beginning. The sizes are compared first because std::equal reads as
        // many bytes of the data as written has.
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
                  // There must be a message even if gpg said nothing, and mutation can leave the
                  // data empty.
                  ASSERT_FALSE(pgp::LastMessage(AsText(data)).empty());
              });
}

/// The client's end of a connection whose other end has sent the data and gone.
links::Link Received(ByteView data) {
    // One listener serves all inputs, on a port that the system picks. Connecting comes before
    // accepting in the same thread, which works because the system completes the connection while
    // it waits in the queue. Nothing is read until Write returns, so the data must fit into the
    // sockets' buffers.
    static Listener listener("127.0.0.1", 0);
    links::Link link(test::ConnectTo(listener.Port()));
    listener.Accept(std::chrono::seconds(9)).Write(AsText(data), std::chrono::seconds(9));
    return link;
}

TEST(Fuzz, RepliesOfServers) {
    fuzz::Run({Seed("220-Welcome\r\nx\r\n220 ready\r\n331 more\r\n230 in\r\n215 UNIX Type: L8\r\n")},
              [](ByteView data) {
                  links::Dialogue server(Received(data), std::make_shared<adapters::TraceLog>());
                  server.failureCodes = {215};
                  size_t seen = 0;
                  // Only an unusable dialogue ends this loop, so Receive must make progress or
                  // give up on any reply, at the latest when the connection ends.
                  while (server.IsUsable()) {
                      server.Receive("23");
                      seen += server.Last().Text().size();
                  }
                  ASSERT_LE(seen, data.size());
              });
}

TEST(Fuzz, LinesOfServers) {
    fuzz::Run({Seed("one\r\ntwo\r\n\r\nthree"), Seed("\r\r\n\n")}, [](ByteView data) {
        adapters::TraceLog trace;
        links::Link link = Received(data);
        size_t size = 0;
        const links::TransferForm records{.isText = true, .recordLength = 5, .hasFixedRecords = true};
        const auto count = [&size](std::string_view text) {
            size += text.size();
            return true;
        };
        ASSERT_TRUE(ReceiveData(link, records, count, trace));
        // A record has five bytes however short its line, so the output may be longer than the
        // data. The bound is one record for each byte received: 7 bytes may give up to 35.
        ASSERT_EQ(size % records.recordLength, 0u);
        ASSERT_LE(size / records.recordLength, data.size());
    });
}

TEST(Fuzz, FtpUrls) {
    fuzz::Run({Seed("ftps://anna:geheim@[::1]:2121/in/a%20b;type=A0x10:0d0a+"), Seed("h/x;type=A80!")},
              [](ByteView data) {
                  const ftp::FtpUrl url = ftp::SplitFtpUrl(AsText(data));
                  // Decoding can only shorten a part, as %20 becomes a single blank, and the
                  // delimiters between the parts drop out.
                  ASSERT_LE(url.user.size() + url.password.size() + url.host.size() + url.path.size(), data.size());
                  ASSERT_LE(ftp::ReadTransferType(url.type).form.terminator.size(), 4u);
              });
}

}  // namespace
}  // namespace weft
