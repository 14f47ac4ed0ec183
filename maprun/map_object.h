// The map object of the platform API that stands for a run, when the caller has one: it hears of every step and may
// ask the run to stop.

#pragma once

#include <cstdint>
#include <string>

namespace weft::maprun {

enum class MapEvent : int32_t {
    InputCard = 1,
    InputCardDone = 2,
    OutputCard = 4,
    OutputCardDone = 8,
    BurstBegins = 16,
    BurstDone = 32,
    RunBegins = 64,
    RunDone = 128,
};

/// The platform API's functions, found by name when the first map object comes.
struct MapObjectCalls {
    int32_t (*reportEvent)(void* map, int32_t event, int32_t first, int32_t second);
    int32_t (*goesOn)(void* map);  ///< 0: the run is to stop
    int32_t (*getNumber)(void* object, int32_t property, int32_t index, int32_t* value);
    int32_t (*setNumber)(void* object, int32_t property, int32_t index, int32_t value);
    int32_t (*getInput)(void* map, int32_t number, void** card);
    int32_t (*getOutput)(void* map, int32_t number, void** card);
    int32_t (*setError)(void* object, int32_t code, const char* text);
    int32_t (*isAborted)(void* map);
};
MapObjectCalls& PlatformCalls();

class MapObject {
  public:
    explicit MapObject(void* object = nullptr) : object_(object) {}

    explicit operator bool() const { return object_ != nullptr; }
    void* Handle() const { return object_; }
    void Report(MapEvent event, uint32_t first = 0, uint32_t second = 0) const {
        if (object_ && PlatformCalls().reportEvent)
            PlatformCalls().reportEvent(object_, static_cast<int32_t>(event), static_cast<int32_t>(first),
                                        static_cast<int32_t>(second));
    }
    bool GoesOn() const { return !object_ || !PlatformCalls().goesOn || PlatformCalls().goesOn(object_) != 0; }

    /// The same at once, also while the run is to pause.
    bool IsAborted() const { return object_ && PlatformCalls().isAborted && PlatformCalls().isAborted(object_) != 0; }

    /// Of its run; 0 for none.
    int32_t Instance() const;
    /// Gives it this number unless it has one.
    void NumberInstance(int32_t number) const;
    /// That data of a burst that failed come again, or no longer do.
    void TellRestart(bool restarts) const;
    /// What is wrong with a card, by its number among the input or the output cards: its object keeps it.
    void TellError(bool input, uint16_t card, int32_t code, const std::string& text) const;

    /// A status call of the engine: tells which card is being worked on when that is another one than before.
    void Follow(uint32_t burst, bool input, uint32_t card) {
        if (!object_) return;
        if (card_ == 0) Report(MapEvent::BurstBegins, burst, 1);
        if (card == card_ && input == input_) return;
        Report(input ? MapEvent::InputCard : MapEvent::OutputCard, burst, card);
        card_ = card;
        input_ = input;
    }
    void EndBurst() { card_ = 0; }

  private:
    void* object_;
    uint32_t card_ = 0;  ///< told last in this burst
    bool input_ = false;
};

}  // namespace weft::maprun
