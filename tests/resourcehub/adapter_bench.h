// A map object whose cards use the test adapters, and the log of what they were asked to do.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "host/files.h"
#include "host/process.h"
#include "platform/platform.h"
#include "resources/resourcehub.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {

// MakeMap copies these numbers unchanged into wIOType of a card record, and that field is how a
// card picks its adapter.
enum : uint16_t { kObjectAdapter = 150, kOldAdapter = 151, kQueueAdapter = 152 };

// A test calls Open first, then MakeMap, and works on the returned adapters until EndMaps or the
// destructor ends their maps.
class AdapterBench : public testing::Test {
  protected:
    // Both variables are set before a test can call Open. The log lies in the scratch folder, so
    // the calls of one test don't mix with those of another.
    AdapterBench() {
        SetVariable("VRX_HOME", TEST_ADAPTERS);
        SetVariable("ADAPTER_LOG", folder / "log");
    }
    ~AdapterBench() override { Close(); }

    /// The settings of section [Connections Manager].
    void Open(const std::string& settings = {}) {
        // The settings are pasted behind the section's heading, so a text that starts with a
        // heading of its own, such as "[Adapter Manager]", leaves this section empty and fills
        // another.
        WriteFileSafely(folder / "vrx.ini", "[Connections Manager]\n" + settings);
        table = InitTable((folder / "vrx.ini").c_str(), nullptr);
        ASSERT_NE(table, nullptr) << RMGetLastError();
    }

    /// Nobody listens any more. For tests whose own members hear of events, before those go.
    void Close() {
        // The maps go while the table still exists. RollBackWhatNobodySettles covers the opposite
        // order.
        EndMaps();
        // The pointer is cleared along with the table, so the destructor can call Close again
        // after a test has done so.
        if (table) DestroyTable(std::exchange(table, nullptr));
    }

    struct Card {
        uint16_t adapter;
        bool isInput;
        std::string command;
        int onFailure = 1;  ///< 1 rolls back
        uint16_t scope = 1;
        bool inBursts = false;
        bool listens = false;
    };
    /// The adapter objects of the cards, inputs first.
    std::vector<QPIOBJ*> MakeMap(const std::vector<Card>& cards, int instance) {
        // Its data() is taken only after the loop, because emplace_back may move the records.
        std::vector<CARDINFO> records;
        for (const Card& card : cards) {
            CARDINFO& record = records.emplace_back();
            // The size is read after the record has been added, so cards are numbered from 1.
            record.wCard = static_cast<uint16_t>(records.size());
            record.wIOType = card.adapter;
            record.byFlag = card.isInput ? CARD_INPUT : 0;
            record.wScope = card.scope;
            record.bIntegralMode = !card.inBursts;
            record.bSourceEvent = card.listens;
            CopyText(record.szFileName, sizeof record.szFileName, card.command);
        }
        const EXEOPTS options{};
        auto map = std::make_unique<CQpiMap>("map", &options, records.data(), static_cast<uint16_t>(records.size()),
                                             nullptr, nullptr);
        // Different instances make maps count as different runs, which matters when connections
        // are shared or reused.
        qpiPropertySetInteger(map.get(), QPI_MAP_INSTANCE, 0, instance);
        std::vector<QPIOBJ*> adapters;
        int inputs = 0, outputs = 0;
        for (const Card& card : cards) {
            // Inputs and outputs are counted apart: for input, output, input the numbers are 1, 1,
            // 2.
            CQpiCard* object = card.isInput ? map->GetInputCardObject(++inputs) : map->GetOutputCardObject(++outputs);
            QPIOBJ* adapter = nullptr;
            EXPECT_EQ(qpiCardGetAdapterObject(object, &adapter), 0) << card.command;
            // The result is then shorter than the argument, which is why tests use at() or check
            // the size before indexing.
            if (!adapter) break;
            qpiPropertySetInteger(adapter, QPI_ADAPT_ON_FAILURE, 0, card.onFailure);
            adapters.push_back(adapter);
        }
        // Tests may make maps on several threads. Only the shared list needs the lock. Moving the
        // pointer leaves the map in place, so the adapters stay valid.
        const std::lock_guard guard(lock_);
        maps_.push_back(std::move(map));
        return adapters;
    }
    // Adapters returned by MakeMap dangle afterwards. No lock is taken, so threads that make maps
    // must have been joined.
    void EndMaps() { maps_.clear(); }

    static QPIOBJ* MapOf(QPIOBJ* adapter) {
        QPIOBJ *card = nullptr, *map = nullptr;
        qpiAdaptGetCardObject(adapter, &card);
        qpiCardGetMapObject(card, &map);
        return map;
    }
    /// Ends the map of an adapter with this code, as far as the adapter can tell.
    static void SetOutcome(QPIOBJ* adapter, int code) {
        qpiPropertySetInteger(MapOf(adapter), QPI_ERROR_CODE, 0, code);
    }

    // The flags carry the request in and the state out, so they must be set again before the next
    // call.
    int32_t Get(QPIOBJ* adapter, uint8_t& flags) { return RMGetResource(table, adapter, &flags); }
    int32_t Put(QPIOBJ* adapter, uint8_t& flags) { return RMPutResource(table, adapter, &flags); }

    static void Send(QPIOBJ* adapter, const std::string& data) {
        QPIOBJ* stream = nullptr;
        qpiAdaptGetInputStreamObject(adapter, &stream);
        // Without this, what an earlier Send left could reach the adapter too.
        qpiStreamSetSize(stream, 0);
        qpiStreamWrite(stream, data.data(), static_cast<int>(data.size()));
    }
    static std::string Received(QPIOBJ* adapter) {
        QPIOBJ* stream = nullptr;
        int size = 0, count = 0;
        qpiAdaptGetOutputStreamObject(adapter, &stream);
        qpiStreamGetSize(stream, &size);
        std::string data(static_cast<size_t>(size), '\0');
        qpiStreamRead(stream, data.data(), size, &count);
        // Cuts the buffer to what was really read, which may be less than the size asked for.
        data.resize(static_cast<size_t>(count));
        return data;
    }

    std::string Content(const std::string& name) { return ReadTextFile(folder / name).value_or("(none)"); }
    /// The calls since the last look, without the folder's name.
    std::string Calls() {
        // When nothing was logged the result is "(none)", not an empty string.
        std::string log = Content("log");
        RemoveFile(folder / "log");
        const std::string path = folder.Path() + "/";
        // The search starts again from the front after an erase, so paths that occur several times
        // in one line all go.
        for (size_t at; (at = log.find(path)) != std::string::npos;) log.erase(at, path.size());
        return log;
    }

    // Declared first, so it exists before the constructor's body uses it and is removed after the
    // other members are gone.
    const ScratchFolder folder;
    RMTable* table = nullptr;

  private:
    std::mutex lock_;
    std::vector<std::unique_ptr<CQpiMap>> maps_;
};

}  // namespace weft::test
