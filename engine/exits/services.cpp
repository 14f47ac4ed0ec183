/*
 * Gives exits a table of functions through which they ask about types, read the card and hand over
 * objects while they are being called. A Session makes a call current; each callback gets from the
 * table back to its Services, finds that call there and works on its run, card, receiver or
 * walker. Outside a session the callbacks answer with their failure value. Aborts do not pass
 * through the exit: they are held in the run, and ExitCall::Send raises them afterwards. Services
 * also remembers which kinds of XML exits were used, so that NotifyExits tells just those that the
 * instance goes.
 */
#include "engine/exits/services.h"

#include <algorithm>
#include <new>
#include <utility>

#include "engine/exits/exit_call.h"
#include "engine/run/run.h"

namespace weft::engine {

// Picks the schema variant of an exit for a type of a schema: XML_EXIT_SYNTAX becomes
// XML_EXIT_SCHEMA_SYNTAX. Other types, and exits without a pair in the list, keep the number they
// came with.
uint16_t ExitFor(const TypeRecord& type, uint16_t exit) {
    constexpr std::pair<uint16_t, uint16_t> kFamilies[] = {
        {XML_EXIT_VALIDATE, XML_EXIT_VALIDATE_SCHEMA},       {XML_EXIT_ITEM_DATA, XML_EXIT_SCHEMA_ITEM_DATA},
        {XML_EXIT_GROUP_START, XML_EXIT_SCHEMA_GROUP_START}, {XML_EXIT_GROUP_END, XML_EXIT_SCHEMA_GROUP_END},
        {XML_EXIT_SYNTAX, XML_EXIT_SCHEMA_SYNTAX},           {XML_EXIT_ERROR_TEXT, XML_EXIT_SCHEMA_ERROR_TEXT},
    };
    const auto family = std::ranges::find(kFamilies, exit, &std::pair<uint16_t, uint16_t>::first);
    return type.IsOfSchema() && family != std::end(kFamilies) ? family->second : exit;
}

/// What the exit that is being called right now may see.
struct Services::Call {
    Run& run;
    Card& card;
    // Receiver and walker may be null; the callbacks that need them then answer 0 or null.
    ObjectReceiver* receiver;
    ObjectWalker* walker;
};

/// The table that exits know, with what the callbacks remember between two calls.
struct Services::Tables {
    // Has to stay the first member: exits hold a pointer to it, and Own turns that pointer into
    // one to the whole Tables.
    ServiceTable table{};
    Services* owner = nullptr;
    std::span<const ComponentRecord> components;  // of the walk that firstComponent began
    size_t component = 0;
    // Where the walk of FirstPartition and NextPartition stands; kNoType when there is none or it
    // has ended.
    TypeId partition{};
};

/// Every callback answers `failure` when no exit is being called, when the type does not exist, and when the run has to
/// end; the abort is raised again when the exit has returned.
struct Services::Callbacks {
    static Tables& Own(ServiceTable* table) { return *reinterpret_cast<Tables*>(table); }

    template <class Result, class Function>
    static Result Guarded(ServiceTable* table, Result failure, Function&& function) {
        Call* call = table ? Own(table).owner->call_ : nullptr;
        if (!call) return failure;
        try {
            return function(*call, Own(table));
        } catch (const RunAbort& abort) {
            // Held instead of thrown on, because the frames of the exit lie between here and Send.
            // MustStop tells the exit that something is held.
            call->run.Hold(abort);
        } catch (const std::bad_alloc&) {
            call->run.Hold({kMapNoMemory});
        }
        return failure;
    }

    template <class Function>
    static int32_t OfType(ServiceTable* table, uint16_t type, int32_t failure, Function&& function) {
        return Guarded(table, failure, [&](Call& call, Tables& own) -> int32_t {
            const CompiledMap& file = call.run.map.file;
            // The number comes from the exit, so it is checked before it serves as an index.
            return type < file.Types().size() ? function(file, file.Types()[type], own) : failure;
        });
    }

    // Copies a text with its closing zero and returns the length without it. "ABC" needs a size of
    // at least 4 and gives 3; with size 3 nothing is copied, wError says that the buffer is too
    // small, and the answer is -1. An empty text counts as missing and sets `errorWithout`.
    static int32_t Hand(ServiceTable& table, std::string_view text, uint16_t errorWithout, char* buffer, int32_t size) {
        if (text.empty()) {
            table.wError = errorWithout;
            return -1;
        }
        if (!buffer || size < 0 || text.size() >= static_cast<size_t>(size)) {
            table.wError = SERVICE_ERROR_BUFFER_TOO_SMALL;
            return -1;
        }
        std::ranges::copy(text, buffer);
        buffer[text.size()] = '\0';
        return static_cast<int32_t>(text.size());
    }

    // Objects.
    static int32_t AddItem(ServiceTable* table, uint16_t type, const void* data, uint32_t position, uint32_t length) {
        return Guarded(table, 0, [&](Call& call, Tables&) -> int32_t {
            // Null data make an empty value, whatever the length says.
            const std::string_view value(static_cast<const char*>(data), data ? length : 0);
            return call.receiver && call.receiver->AddItem(TypeId{type}, value, position);
        });
    }
    static int32_t BeginObject(ServiceTable* table, uint16_t type, uint32_t position, int32_t) {
        return Guarded(table, 0, [&](Call& call, Tables&) -> int32_t {
            return call.receiver && call.receiver->Begin(TypeId{type}, position) ? type : 0;
        });
    }
    // Success is told by giving back the caller's own pointer, not a copy. Null means refused,
    // with the reason in wError; when no exit is being called, null comes back and wError stays as
    // it was.
    static void* ItemData(ServiceTable* table, const void* data, uint32_t, uint32_t length, int32_t checkNow,
                          uint32_t) {
        return Guarded(table, static_cast<void*>(nullptr), [&](Call& call, Tables& own) -> void* {
            const std::string_view value(static_cast<const char*>(data), data ? length : 0);
            if (call.receiver && call.receiver->TakeValue(value, checkNow != 0)) return const_cast<void*>(data);
            own.table.wError = SERVICE_ERROR_ITEM_REFUSED;
            return nullptr;
        });
    }
    static int32_t EndObject(ServiceTable* table, uint16_t type, uint32_t length, int32_t) {
        return Guarded(table, 0, [&](Call& call, Tables&) -> int32_t {
            return call.receiver && call.receiver->End(TypeId{type}, length);
        });
    }
    static int32_t MarkObject(ServiceTable* table, uint16_t fault) {
        return Guarded(table, 0,
                       [&](Call& call, Tables&) -> int32_t { return call.receiver && call.receiver->Mark(fault); });
    }
    static int32_t NoteObject(ServiceTable* table, const char* note, uint32_t length) {
        return Guarded(table, 0, [&](Call& call, Tables&) -> int32_t {
            return call.receiver && call.receiver->Note({note, note ? length : 0});
        });
    }
    // Faults go to the card and not to the receiver, so an exit that was given no receiver can
    // tell them too.
    static int32_t TellFault(ServiceTable* table, uint32_t position, const char* text) {
        return Guarded(table, 0, [&](Call& call, Tables&) -> int32_t {
            call.card.outsideFaults.Add(position, text);
            return 1;
        });
    }
    // The failure value is 1 here, unlike in the other callbacks: without a current call, or when
    // counting the time raises an abort, the exit is told to stop. Otherwise the answer depends on
    // whether an earlier callback left an abort in the run.
    static int32_t MustStop(ServiceTable* table) {
        return Guarded(table, 1, [&](Call& call, Tables&) -> int32_t {
            call.run.CountTime();
            return call.run.HoldsAbort();
        });
    }
    static int64_t WalkOutput(ServiceTable* table, DataHandler* receiver) {
        return Guarded(table, int64_t{0}, [&](Call& call, Tables&) -> int64_t {
            // The walker pushes the output into the exit's handler; if either is null, nothing is
            // walked and the answer is 0.
            return call.walker && receiver && call.walker->Walk(*receiver);
        });
    }
    static int32_t CanAdd(ServiceTable* table, uint16_t type) {
        return Guarded(table, 0, [&](Call& call, Tables&) -> int32_t {
            return call.receiver && call.receiver->Accepts(TypeId{type});
        });
    }

    // Texts.
    static int32_t TypeName(ServiceTable* table, uint16_t type, char* buffer, int32_t size) {
        return OfType(table, type, -1, [&](const CompiledMap& file, const TypeRecord& record, Tables& own) {
            return Hand(own.table, file.Text(Pool::XmlNames, record.xmlNames), SERVICE_ERROR_NO_NAME, buffer, size);
        });
    }
    static int32_t TypeText(ServiceTable* table, uint16_t type, char* buffer, int32_t size) {
        return OfType(table, type, -1, [&](const CompiledMap& file, const TypeRecord& record, Tables& own) {
            return Hand(own.table, file.Text(Pool::XmlTexts, record.xmlText), SERVICE_ERROR_NO_TEXT, buffer, size);
        });
    }
    // Takes the namespace from the record of the current card; the second argument is not used.
    static int32_t CardNamespace(ServiceTable* table, const void*, char* buffer, int32_t size) {
        return Guarded(table, -1, [&](Call& call, Tables& own) {
            const uint32_t id = call.card.record.xmlNamespaces;
            return Hand(own.table, call.run.map.file.Text(Pool::XmlTexts, id), SERVICE_ERROR_NO_TEXT, buffer, size);
        });
    }
    static int32_t TypeShortName(ServiceTable* table, uint16_t type, char* buffer, int32_t size) {
        return OfType(table, type, -1, [&](const CompiledMap& file, const TypeRecord&, Tables& own) {
            return Hand(own.table, file.TypeName(TypeId{type}), SERVICE_ERROR_NO_NAME, buffer, size);
        });
    }

    // Types.
    template <class Fact>
    static int32_t FactOf(ServiceTable* table, uint16_t type, Fact&& fact) {
        // An unknown type answers 0, just like a type for which the fact does not hold, so the
        // exit cannot tell the two apart.
        return OfType(table, type, 0,
                      [&](const CompiledMap&, const TypeRecord& record, Tables&) -> int32_t { return fact(record); });
    }
    static int32_t HasRanges(ServiceTable* table, uint16_t type) {
        return FactOf(table, type, [](const TypeRecord& record) {
            return record.IsItem() && record.item.restrictionFlags.Has(RestrictionFlag::Ranges);
        });
    }
    static int32_t HasCharacterRule(ServiceTable* table, uint16_t type) {
        return FactOf(table, type, [](const TypeRecord& record) {
            return record.IsItem() && record.item.restrictionFlags.Has(RestrictionFlag::Characters);
        });
    }
    static int32_t XmlKind(ServiceTable* table, uint16_t type) {
        return FactOf(table, type, [](const TypeRecord& record) { return record.documentType; });
    }
    static int32_t XmlValue(ServiceTable* table, uint16_t type) {
        return FactOf(table, type, [](const TypeRecord& record) { return record.metadata; });
    }
    static int32_t HasComponents(ServiceTable* table, uint16_t type) {
        return FactOf(table, type, [](const TypeRecord& record) {
            return record.IsGroup() && record.state.Has(TypeState::HasComponents);
        });
    }
    static int32_t IsPartitioned(ServiceTable* table, uint16_t type) {
        return FactOf(table, type, [](const TypeRecord& record) { return record.classes.Has(TypeClass::Partitioned); });
    }
    static int32_t HasDefault(ServiceTable* table, uint16_t type) {
        return FactOf(table, type, [](const TypeRecord& record) { return record.xmlProperty1 != 0; });
    }

    // Packs the place in the walk and the type into one number: the type in the low 16 bits, the
    // count of full 4096 places above them. Type 12 at place 5 gives 12; at place 5000 it gives 1
    // << 16 | 12, which is 65548. Behind the last component the answer is 0.
    static int32_t CurrentComponent(const Tables& own) {
        constexpr size_t kPlacesOfStep = 4096;
        if (own.component >= own.components.size()) return 0;
        return static_cast<int32_t>(own.component / kPlacesOfStep << 16 |
                                    static_cast<size_t>(own.components[own.component].type));
    }
    // Begins a walk whose place is kept in the table, so there is one at a time and a second call
    // replaces the first. An item has no components: its walk is empty and answers 0 at once.
    static int32_t FirstComponent(ServiceTable* table, uint16_t type) {
        return OfType(table, type, 0, [](const CompiledMap& file, const TypeRecord& record, Tables& own) {
            own.components = record.IsGroup() ? file.ComponentsOf(record) : std::span<const ComponentRecord>();
            own.component = 0;
            return CurrentComponent(own);
        });
    }
    static int32_t NextComponent(ServiceTable* table, uint16_t) {
        return Guarded(table, 0, [](Call&, Tables& own) {
            // Stops one behind the last component, so further calls keep answering 0. The type
            // argument plays no part; the walk goes on in the group that FirstComponent was given.
            if (own.component < own.components.size()) ++own.component;
            return CurrentComponent(own);
        });
    }
    // Speaks of the component where the walk stands, not of the type in the argument. Before a
    // walk and after its end the answer is -1, which a real minimum of 0 cannot be mistaken for.
    static int32_t ComponentMinimum(ServiceTable* table, uint16_t) {
        return Guarded(table, -1, [](Call&, Tables& own) {
            return own.component < own.components.size() ? own.components[own.component].minimum : -1;
        });
    }
    static int32_t ComponentMaximum(ServiceTable* table, uint16_t) {
        return Guarded(table, -1, [](Call&, Tables& own) {
            return own.component < own.components.size() ? own.components[own.component].maximum : -1;
        });
    }
    // Partitions are the subtypes of a partitioned type, linked as siblings: the walk starts at
    // the first subtype, and NextPartition follows nextSibling. Any other type sets the walk to
    // its end.
    static int32_t FirstPartition(ServiceTable* table, uint16_t type) {
        return OfType(table, type, 0, [](const CompiledMap&, const TypeRecord& record, Tables& own) -> int32_t {
            own.partition = record.classes.Has(TypeClass::Partitioned) ? record.firstSubtype : kNoType;
            return static_cast<int32_t>(own.partition);
        });
    }
    static int32_t NextPartition(ServiceTable* table, uint16_t) {
        return Guarded(table, 0, [](Call& call, Tables& own) -> int32_t {
            // At the end the walk stays where it is, as kNoType must not be used as an index.
            if (own.partition != kNoType) own.partition = call.run.map.file.Types()[own.partition].nextSibling;
            return static_cast<int32_t>(own.partition);
        });
    }

    // The card as a stream.
    static int32_t Read(ServiceTable* table, void* buffer, int32_t size) {
        return Guarded(table, -1, [&](Call& call, Tables& own) -> int32_t {
            // Nothing to fill is no failure: the answer is 0, while -1 is kept for a call that
            // could not be served.
            if (size <= 0 || !buffer) return 0;
            const std::string_view ahead = call.card.data.Ahead(own.table.dwStreamPos, static_cast<size_t>(size));
            // What lies ahead may be shorter or longer than asked for. The smaller size is copied,
            // and the position moves by exactly that, so the next Read goes on behind the last
            // byte delivered.
            const size_t count = std::min(ahead.size(), static_cast<size_t>(size));
            std::copy_n(ahead.data(), count, static_cast<char*>(buffer));
            own.table.dwStreamPos += static_cast<uint32_t>(count);
            return static_cast<int32_t>(count);
        });
    }
    // Moves the position that Read uses and returns the new one. From position 100 an offset of
    // -100 leads to 0, while -101 gives -1 and leaves the position alone. Places behind the end of
    // the card are accepted up to UINT32_MAX.
    static int64_t Seek(ServiceTable* table, int64_t offset, int32_t origin) {
        return Guarded(table, int64_t{-1}, [&](Call& call, Tables& own) -> int64_t {
            const int64_t from = origin == ENV_SEEK_START     ? 0
                                 : origin == ENV_SEEK_CURRENT ? own.table.dwStreamPos
                                 : origin == ENV_SEEK_END     ? call.card.data.Size()
                                                              : -1;
            // An unknown origin has become -1 and fails here. The offset is compared with the room
            // on both sides before anything is added, so an extreme offset cannot overflow the
            // sum.
            if (from < 0 || offset < -from || offset > int64_t{UINT32_MAX} - from) return -1;
            return own.table.dwStreamPos = static_cast<uint32_t>(from + offset);
        });
    }
    static int64_t Tell(ServiceTable* table) {
        return Guarded(table, int64_t{-1}, [](Call&, Tables& own) -> int64_t { return own.table.dwStreamPos; });
    }

    // C++ wants designated initializers in the order of the members, so a new callback goes where
    // ServiceTable declares it. Members not named here get their default value; each Session fills
    // in those about map and card.
    static ServiceTable MakeTable(InstanceContext* instance) {
        return {
            .instance = instance,
            .addItem = AddItem,
            .beginObject = BeginObject,
            .itemData = ItemData,
            .endObject = EndObject,
            .walkOutput = WalkOutput,
            .canAdd = CanAdd,
            .tellFault = TellFault,
            .markObject = MarkObject,
            .mustStop = MustStop,
            .typeName = TypeName,
            .typeText = TypeText,
            .cardNamespace = CardNamespace,
            .typeShortName = TypeShortName,
            .restrictionFlag1 = HasRanges,
            .restrictionFlag2 = HasCharacterRule,
            .xmlKind = XmlKind,
            .xmlValue = XmlValue,
            .hasComponents = HasComponents,
            .firstComponent = FirstComponent,
            .nextComponent = NextComponent,
            .componentMinimum = ComponentMinimum,
            .componentMaximum = ComponentMaximum,
            .isPartitioned = IsPartitioned,
            .firstPartition = FirstPartition,
            .nextPartition = NextPartition,
            .hasDefault = HasDefault,
            .read = Read,
            .seek = Seek,
            .tell = Tell,
            .noteObject = NoteObject,
        };
    }
};

Services::Services(InstanceContext* instance) : tables_(std::make_unique<Tables>()) {
    // A plain pointer back, through which callbacks find the current call; it holds as long as
    // this object stays at its address.
    tables_->owner = this;
    tables_->table = Callbacks::MakeTable(instance);
}

// Defined here because destroying the unique_ptr needs the complete Tables, which the header does
// not have.
Services::~Services() = default;

ServiceTable* Services::Table() {
    return &tables_->table;
}

// Sessions may nest: `outer_` keeps the call that was current, and the destructor puts it back.
// They therefore have to end in the reverse order of their beginning. The references to run and
// card must outlive the session.
Services::Session::Session(Run& run, Card& card, ObjectReceiver* receiver, ObjectWalker* walker)
    : services_(ServicesOf(run)), outer_(services_.call_), call_(new Call{run, card, receiver, walker}) {
    services_.call_ = call_.get();
    ServiceTable& table = services_.tables_->table;
    table.lpMap = &run.map.file;
    table.lpszMap = run.map.path.c_str();
    table.wCard = static_cast<uint16_t>(card.index);
    table.wNativeCharset = run.texts.native;
    // Each session reads its card from the start and has no walk under way; the spans and types of
    // an earlier one may belong to another map.
    services_.tables_->table.dwStreamPos = 0;
    services_.tables_->components = {};
    services_.tables_->partition = kNoType;
}

Services::Session::~Session() {
    // With no outer session this is null, and callbacks that an exit makes too late get their
    // failure value.
    services_.call_ = outer_;
}

void Services::NoteXmlExit(bool bySchema) {
    (bySchema ? calledSchema_ : calledXml_) = true;
}

// An instance that used both kinds of exits gives two notices, the XML one first; one that used
// neither gives none. NotifyXmlExit opens no session for them.
void Services::NotifyExits(ExitHook hook, void* user) {
    if (!hook) return;
    if (calledXml_) NotifyXmlExit(hook, user, XML_EXIT_FREE_INSTANCE, Table());
    if (calledSchema_) NotifyXmlExit(hook, user, XML_EXIT_SCHEMA_FREE_INSTANCE, Table());
}

// Made at first need and then kept in the run, so all its calls share one table and the notes
// about exits used.
Services& ServicesOf(Run& run) {
    if (!run.services) run.services = std::make_shared<Services>(run.instance);
    return *run.services;
}

}  // namespace weft::engine
