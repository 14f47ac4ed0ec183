// Programs that listen on an adapter by way of the run library.

#include "host/paths.h"
#include "maprun/maprun.h"
#include "tests/resourcehub/adapter_bench.h"
#include "tests/resourcehub/arrivals.h"

namespace weft::test {
namespace {

// The callbacks capture nothing, so this pointer is their only way to the queue of the running
// test.
Arrivals* arrivals = nullptr;

class AdapterListeners : public AdapterBench {
  protected:
    AdapterListeners() {
        // Set before a listener can be registered, so a callback never finds it null.
        arrivals = &arrived;
        Open("PollWaitTimeMin=10\n");
        EXPECT_EQ(InitListeners(), 0);
    }
    // Runs before the member `arrived` is destroyed and before the base class closes the table, so
    // no event reaches a queue that is gone.
    ~AdapterListeners() override { ExitListeners(); }
    int32_t Listen(const std::string& queue) {
        return RegisterAdapterListener("QUEUE", ("-queue " + (folder / queue)).c_str(),
                                       [](int32_t listener, const char* adapter, const char* event) {
                                           // The listener on "once" ends itself inside its own
                                           // callback, and does so before Add. When Next returns,
                                           // its number is therefore already free.
                                           if (std::string_view(event).ends_with("once -event 3"))
                                               UnregisterAdapterListener(listener);
                                           arrivals->Add(std::to_string(listener) + " " + adapter);
                                       });
    }
    void Add(const std::string& queue) { File(folder / queue, FileMode::Append).Write("message\n"); }

    Arrivals arrived;
};

TEST_F(AdapterListeners, HearOfEvents) {
    EXPECT_EQ(Listen("a"), 1);
    EXPECT_EQ(Listen("b"), 2);
    EXPECT_EQ(RegisterAdapterListener("NOBODY", "-x", [](int32_t, const char*, const char*) {}), 0);
    EXPECT_EQ(RegisterAdapterListener("QUEUE", "", [](int32_t, const char*, const char*) {}), 0) << "it refuses";
    Add("b");
    EXPECT_EQ(arrived.Next(), "2 QUEUE");

    // An event that comes during the pause is held back, not lost: it arrives after the resume.
    EXPECT_EQ(PauseAdapterListener(1), 0);
    Add("a");
    EXPECT_EQ(ResumeAdapterListener(1), 0);
    EXPECT_EQ(arrived.Next(), "1 QUEUE");

    EXPECT_EQ(UnregisterAdapterListener(1), 0);
    // Too low, zero, just released and never given. Number 2 is left out because that listener is
    // still registered.
    for (const int32_t nobody : {-1, 0, 1, 3}) {
        EXPECT_EQ(UnregisterAdapterListener(nobody), -1);
        EXPECT_EQ(PauseAdapterListener(nobody), -1);
        EXPECT_EQ(ResumeAdapterListener(nobody), -1);
    }
    // Number 2 is still taken, but 1 was released above.
    EXPECT_EQ(Listen("once"), 1) << "the lowest free number";
    Add("once");
    EXPECT_EQ(arrived.Next(), "1 QUEUE");
    EXPECT_EQ(UnregisterAdapterListener(1), -1) << "it ended itself";
}

TEST_F(AdapterListeners, OfFilesEndByThemselves) {
    const auto listen = [this](const char* pattern) {
        return RegisterAdapterListener("FILE", (folder / pattern).c_str(), [](int32_t, const char*, const char* file) {
            arrivals->Add(std::string(SplitPath(std::string_view(file)).Name()));
        });
    };
    // Ends before a.txt is written, so that file goes unreported until a later listener finds it.
    EXPECT_EQ(UnregisterAdapterListener(listen("*.txt")), 0);
    WriteFileSafely(folder / "a.txt", "data");
    EXPECT_EQ(listen("*.dat"), 1);
    WriteFileSafely(folder / "b.dat", "data");
    EXPECT_EQ(arrived.Next(), "b.dat");
    // The listener for "*.dat" still holds number 1.
    EXPECT_EQ(listen("*.txt"), 2);
    EXPECT_EQ(arrived.Next(), "a.txt") << "nobody was told of it";
}

}  // namespace
}  // namespace weft::test
