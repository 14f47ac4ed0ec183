// The library of an adapter with a connection, as designers use it.
//
//     AskedLibrary library("odbcadapter");
//     ASSERT_EQ(library.Connect(), 0);
//     library.Call<decltype(DBS_TestConnection)>("DBS_TestConnection")(library.connection)

#pragma once

#include <string>
#include <utility>

#include "host/blocks.h"
#include "host/libraries.h"
#include "tests/databases/source_of_card.h"

namespace weft::test {

// Set changes the adapter in source, Connect opens a connection with it, and Call reaches the
// library's other entries. There is at most one connection at a time, and this object owns it, so
// it cannot be copied: two copies would free the same one.
class AskedLibrary {
  public:
    explicit AskedLibrary(const std::string& name) : library_(name) {}
    AskedLibrary(const AskedLibrary&) = delete;
    // The library is still loaded here, since members go after this body, and DBS_FreeConnection
    // is one of its entries.
    ~AskedLibrary() { Disconnect(); }

    int Connect() {
        // A connection from an earlier call is freed first, as its pointer is about to be
        // overwritten.
        Disconnect();
        return Call<decltype(GetDatabaseConnection)>("GetDatabaseConnection")(nullptr, &source.adapter, &connection,
                                                                              nullptr, nullptr);
    }
    void Disconnect() {
        // The pointer is cleared before the entry is called, so a second Disconnect does nothing.
        if (connection) Call<decltype(DBS_FreeConnection)>("DBS_FreeConnection")(std::exchange(connection, nullptr));
    }
    // Connect passes this same adapter on, so what a connection needs is set before it.
    void Set(int property, const std::string& text) {
        qpiPropertySetText(&source.adapter, property, 0, text.c_str(), static_cast<int>(text.size()));
    }

    // Function is the type of the entry's declaration, taken with decltype. Nothing compares it
    // with the name, so the two must match at the call.
    template <class Function>
    Function* Call(const std::string& entry) const {
        return library_.Find<Function>(entry);
    }

    static std::string Names(DBNAME* list) {
        std::string text;
        while (list) {
            text.append(text.empty() ? "" : " ").append(list->lpszName);
            // The list is used up while it is read: the step to the next element is taken before
            // the current block is freed. The caller must not touch the list afterwards.
            BlockFree(std::exchange(list, list->lpNext));
        }
        return text;
    }
    /// "id 1 11, name 3 40": name, kind and width, and what is special.
    static std::string Columns(DBCOLUMN* list) {
        std::string text;
        while (list) {
            // A column that may not be null, of kind 1 and width 11, reads "id 1 11 filled".
            text += (text.empty() ? "" : ", ") + std::string(list->lpszName) + " " + std::to_string(list->nKind) + " " +
                    std::to_string(list->dwWidth) + (list->bNullable ? "" : " filled") +
                    (list->bNotLoaded ? " own" : "") + (list->dwFlags & DB_COLUMN_OUT ? " out" : "") +
                    (list->dwFlags & DB_COLUMN_RETURN ? " result" : "");
            BlockFree(std::exchange(list, list->lpNext));
        }
        return text;
    }

    SourceOfCard source;
    DBCONN* connection = nullptr;

  private:
    Library library_;
};

}  // namespace weft::test
