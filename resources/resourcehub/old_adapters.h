// The bridge to adapters of the old form: objects whose operations call the plug-in's entries with a parameter record.
// What each call finds in the record stands in formats/adapter_config50.h.
#pragma once

#include <array>
#include <memory>

#include "formats/adapter_config50.h"
#include "host/libraries.h"
#include "resources/resourcehub/adapter_types.h"

namespace weft::resources {

/// The entries of a plug-in; those that it lacks are null.
struct OldAdapterEntries {
    OldAdapterEntry initialise, destroy, get, put, pause, goOn, parse, queryReuse, connect, disconnect, check, free;
};

class OldAdapterType final : public AdapterType {
  public:
    OldAdapterType(uint16_t id, std::string name, const QPI_ADAPTER_CONFIG& config, const OldAdapterEntries& entries)
        : AdapterType(id, std::move(name), config, false), entries_(entries) {}
    ~OldAdapterType() override;

    const OldAdapterEntries& Entries() const { return entries_; }

    int Start() override;
    int CreateAdapter(QPIOBJ*& adapter, QPIOBJ* card) override;
    int DestroyAdapter(QPIOBJ* adapter) override;
    int CreateConnection(QPIOBJ*& connection) override;
    int DestroyConnection(QPIOBJ* connection) override;
    int Get(QPIOBJ* adapter, QPIOBJ* connection, bool isBurst) override;
    /// A warning of the adapter is handed on.
    int Put(QPIOBJ* adapter, QPIOBJ* connection, bool isBurst) override;
    bool IsOpen(QPIOBJ* adapter) const override;
    int CombinedListen(QPIOBJ*, QPIOBJ*) override { return QPI_ILLEGAL_CALL; }

  private:
    const OldAdapterEntries entries_;
    bool isStarted_ = false;
};

/// Null when the library lacks an entry that it needs. `recordName` is the plug-in's name in front of "_config50".
std::shared_ptr<OldAdapterType> LoadOldAdapters(uint16_t id, const std::string& name, const QPI_ADAPTER_CONFIG& config,
                                                const Library& library, const std::string& recordName);

}  // namespace weft::resources
