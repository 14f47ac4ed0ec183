// What clients send to the Launcher's ports.
#include <gtest/gtest.h>

#include "tests/fuzz/driver.h"
#include "tests/launcher/status_fixture.h"

namespace weft {
namespace {

class LauncherPorts : public test::StatusFixture, public testing::Test {
  protected:
    // Each input gets a Session of its own, so nothing that one input leaves behind can change how
    // the next is taken. The client arguments are captured by copy because the lambda builds a
    // session from them again for each input.
    template <class Session, class... Client>
    void Fuzz(std::initializer_list<std::string> messages, Client... client) {
        std::vector<fuzz::Bytes> seeds;
        for (const std::string& message : messages) seeds.emplace_back(message.begin(), message.end());
        fuzz::Run(seeds, [this, client...](ByteView data) {
            Session session(sources, client...);
            std::string out;
            // Pieces of seven bytes cut across message boundaries, so a session has to go on with
            // a message begun in an earlier call: 16 bytes arrive as 7, 7 and 2.
            for (size_t at = 0; at < data.size(); at += 7) {
                const ByteView piece = data.subspan(at, std::min<size_t>(7, data.size() - at));
                // A session that refuses a piece gets no more of that input.
                if (!session.Take(AsText(piece), out)) return;
            }
        });
    }
};

TEST_F(LauncherPorts, StatusClientsMaySendAnything) {
    using test::Words;
    Fuzz<launcher::StatusSession>({Words({8, 0}), Words({8, 1, 8, 2, 8, 3, 8, 7, 8, 12, 8, 13}),
                                   Words({24, 109, 1, 4, 2, 9}), Words({520, 8, 13})});
}

TEST_F(LauncherPorts, ControlClientsMaySendAnything) {
    using test::Words;
    const std::string traces = Words({5, 12 + 268, 1}) + launcher::AdapterTraceRecord(0, {3, 1, "/trace"});
    Fuzz<launcher::ControlSession>({traces, Words({7, 20, 0, 0, 0}), Words({2, 3, 4, 6, 8, 9, 1})}, Peer::OwnUser);
}

}  // namespace
}  // namespace weft
