/*
 * Checks sockets on the local machine: connections with time limits, the reuse of a port, and
 * waiting for several sockets at once. Each test opens a Listener on port 0, so the system picks a
 * free port, and connects a client to the port it reports. Client and server ends then act against
 * each other, with a second thread where one side alone would block.
 */
#include "host/sockets.h"

#include <gtest/gtest.h>

#include <array>
#include <thread>

#include "tests/support/client_socket.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

// A limit for slow machines, not a delay: calls return as soon as they have succeeded.
constexpr auto kLong = 60s;

TEST(Sockets, CarryDataBothWaysUnderLimits) {
    for (const char* host : {"127.0.0.1", "localhost", ""}) {
        Listener listener(host, 0);
        ASSERT_TRUE(listener) << host << ": " << listener.Error().message();
        EXPECT_FALSE(listener.Accept(0ms));
        EXPECT_EQ(listener.Error(), std::errc::timed_out);
        Socket client = test::ConnectTo(listener.Port(), *host ? host : "127.0.0.1");
        ASSERT_TRUE(client) << client.Error().message();
        Socket server = listener.Accept(kLong);
        ASSERT_TRUE(server);
        EXPECT_EQ(server.Peer().port, client.Own().port);
        EXPECT_EQ(client.Peer().host, server.Own().host);
        EXPECT_EQ(server.Own().port, listener.Port());

        std::array<char, 8> text = {};
        EXPECT_EQ(server.Read(text.data(), text.size(), 10ms), std::nullopt);
        EXPECT_EQ(server.Error(), std::errc::timed_out);
        const std::string much(20'000'000, 'x');
        // So much data does not fit into the buffers of the connection, so writing can only finish
        // while the server reads.
        std::jthread writer([&] {
            EXPECT_TRUE(client.Write(much, kLong));
            // Only this direction ends: the server reads 0 bytes at the end but can still answer.
            client.FinishWriting();
        });
        std::string got(much.size(), ' ');
        EXPECT_TRUE(test::ReadExactly(server, got.data(), got.size(), kLong));
        EXPECT_TRUE(got == much);
        EXPECT_EQ(server.Read(text.data(), text.size(), kLong), 0u) << "the peer has finished";
        EXPECT_TRUE(server.Write("ok", kLong)) << "but still listens";
        EXPECT_EQ(client.Read(text.data(), text.size(), kLong), 2u);
        EXPECT_FALSE(client.Write(much, 10ms)) << "nobody reads";
        EXPECT_TRUE(client.Error());
    }
}

TEST(Sockets, APortIsFreeAgainAtOnceAndTakenOnlyOnce) {
    Listener listener("localhost", 0);
    const uint16_t port = listener.Port();
    EXPECT_EQ(Listener("localhost", port).Error(), std::errc::address_in_use);
    Socket client = test::ConnectTo(port, "localhost");
    // The server's end closes first, so the system may still remember the connection at this port
    // when the new Listener asks for it.
    listener.Accept(kLong).Close();
    // Assigning an empty Listener gives up the port, hence the refused connection below.
    listener = Listener();
    EXPECT_FALSE(test::ConnectTo(port, "localhost"));
    EXPECT_TRUE(Listener("localhost", port));
    EXPECT_TRUE(Listener("no.such.host.invalid", 0).Error());
}

TEST(SocketWaiter, WaitsForManyAndForAnotherThread) {
    Listener listener("127.0.0.1", 0);
    Socket client = test::ConnectTo(listener.Port());
    Socket server = listener.Accept(kLong);
    SocketWaiter waiter;
    std::vector<SocketPlace> places = {{.handle = listener.Handles()[0]},
                                       {.handle = server.Handle()},
                                       {.handle = server.Handle(), .writes = true},
                                       {}};
    // An idle connection can be written to at once, so this returns long before the limit, and the
    // empty place is no obstacle.
    waiter.Wait(places, kLong);
    EXPECT_TRUE(!places[0].canRead && !places[1].canRead && !places[2].canRead && places[2].canWrite);
    places.resize(2);
    // A wake that comes before the wait must be remembered, or the wait without a limit would
    // never end.
    waiter.Wake();
    waiter.Wait(places, std::nullopt);
    waiter.Wait(places, 1ms);
    EXPECT_FALSE(places[0].canRead || places[1].canRead);
    // This wake may come before or during the wait; either must end it.
    std::jthread other([&] { waiter.Wake(); });
    waiter.Wait(places, std::nullopt);
    client.Close();
    waiter.Wait(places, kLong);
    EXPECT_TRUE(places[1].canRead) << "its end, too";
}

}  // namespace
}  // namespace weft
