// The input cards that wait for events: files through the file adapter, all others through listeners of their own.
#pragma once

#include <list>
#include <mutex>
#include <vector>

#include "formats/triggers.h"
#include "resources/resourcehub/listener.h"

namespace weft::resources {

class OldAdapterType;

class Listeners {
  public:
    explicit Listeners(Hub& hub) : hub_(hub) {}
    ~Listeners() { Free(); }

    /// Of the maps' input cards. Cards that listen already go on as they do.
    int32_t Start(const std::vector<QPIOBJ*>& maps);
    int32_t Free();
    /// Of a map's cards, or of all for null.
    int32_t Pause(QPIOBJ* map);
    int32_t GoOn(QPIOBJ* map);
    /// As Listener::Finish, for all.
    bool Finish();
    /// The adapter is about to go.
    void Remove(QPIOBJ* adapter);

    void AddTo(DetailsBlock& block, bool isWorking);

  private:
    struct FileWatch {
        QPIOBJ* adapter;
        uint16_t watch, card;
        std::string pattern;
        uint32_t low, high;
        bool isTaken;

        TriggerEntry Entry() const { return {pattern.c_str(), watch, card, low, high, isTaken}; }
    };

    int32_t AddCard(QPIOBJ* map, QPIOBJ* card, uint16_t index, std::vector<FileWatch>& files);
    int32_t StartFiles(const std::vector<FileWatch>& files);
    void RemoveFiles(QPIOBJ* adapter);
    int32_t StartAdapter(std::unique_ptr<Watch> watch);
    bool IsListening(QPIOBJ* adapter) const;
    int32_t SetPaused(QPIOBJ* map, bool isPaused);
    /// Ends listeners without watches, unless this is one of their threads.
    void Sweep();

    Hub& hub_;
    /// Held while listeners come and go, but never while anyone waits for a callback. Cards that end may end others.
    CriticalSection changing_;
    mutable std::mutex lock_;  ///< of the fields below
    std::list<Listener> listeners_, finished_;
    bool isPaused_ = false;
    std::vector<FileWatch> files_;
    std::shared_ptr<AdapterType> fileType_;  ///< once files are watched
};

}  // namespace weft::resources
