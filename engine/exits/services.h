// What the engine offers to exits while they run inside a map: the callbacks of a ServiceTable
// (formats/calls/service_table.h). Questions about types and the stream of the current card are answered here. Two
// kinds of calls belong to other stages; these say who answers before they call an exit:
//
//     class SchemaObjects : public ObjectReceiver { ... };        // engine/input
//     SchemaObjects objects(run, card);
//     ExitCall call(run, EXIT_CALL_XML_SCHEMA);                   // exit_call.h
//     call.About(card, XML_EXIT_VALIDATE_SCHEMA, &objects);
//     call.Send();

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "formats/calls/map_environment.h"
#include "formats/calls/service_table.h"
#include "formats/compiled_map.h"

namespace weft::engine {

struct Card;
class Run;

/// The exit that serves a type: its number for the family that the type belongs to. `exit` is that of the first family.
uint16_t ExitFor(const TypeRecord& type, uint16_t exit);

/// Takes the objects that an outside parser recognises in an input card. Implemented by engine/input.
class ObjectReceiver {
  public:
    virtual ~ObjectReceiver() = default;
    /// Whether an object of the type may stand at the current place.
    virtual bool Accepts(TypeId type) = 0;
    /// A whole item, whose value is what the card holds at this place.
    virtual bool AddItem(TypeId type, std::string_view value, uint32_t position) = 0;
    virtual bool Begin(TypeId type, uint32_t position) = 0;
    /// The value of the item that has begun, when it is not what the card holds there. False when it is refused; with
    /// `checkNow` its restrictions are tested at once.
    virtual bool TakeValue(std::string_view value, bool checkNow) = 0;
    /// The object that began last is invalid; `fault` is a SERVICE_FAULT_...
    virtual bool Mark(uint16_t fault) = 0;
    /// For the object that began last; see ObjectNotes.
    virtual bool Note(std::string_view) { return false; }
    virtual bool End(TypeId type, uint32_t length) = 0;
};

/// Walks over the objects of an output card for an exit that writes them itself. Implemented by engine/output.
class ObjectWalker {
  public:
    virtual ~ObjectWalker() = default;
    virtual bool Walk(DataHandler& handler) = 0;
};

/// One for each run instance: exits may keep their data in its table from run to run.
class Services {
    struct Call;

  public:
    explicit Services(InstanceContext* instance = nullptr);
    ~Services();
    Services(const Services&) = delete;
    Services& operator=(const Services&) = delete;

    /// For EXITPARAM::lpInternal and MapEnvironment::serviceTable.
    ServiceTable* Table();

    /// Says for the length of one call to an exit which card it is about and who answers.
    class Session {
      public:
        Session(Run& run, Card& card, ObjectReceiver* receiver, ObjectWalker* walker = nullptr);
        ~Session();
        Session(const Session&) = delete;
        Session& operator=(const Session&) = delete;

      private:
        Services& services_;
        Call* outer_;
        std::unique_ptr<Call> call_;
    };

    /// For every call to an XML library: it is told when the instance goes.
    void NoteXmlExit(bool bySchema);
    bool CalledXmlExits() const { return calledXml_; }
    bool CalledSchemaExits() const { return calledSchema_; }
    /// Tells them.
    void NotifyExits(ExitHook hook, void* user);

  private:
    struct Callbacks;
    struct Tables;

    std::unique_ptr<Tables> tables_;
    Call* call_ = nullptr;
    bool calledXml_ = false;
    bool calledSchema_ = false;
};

/// Those of the run's instance; a run without one gets its own.
Services& ServicesOf(Run& run);

}  // namespace weft::engine
