// What programs with a QApplication call of the map designer: the library DG. Texts are UTF-16. Windows are shown and
// modeless, and go when they are closed or their parent goes.
//
//     SourceCardEx card = {};                                       // or one that the caller keeps
//     DisplaySystemInputCardDlg(this, u"/maps/trade.qms", u"MakeInvoices", &card, 0, nullptr, nullptr);
#pragma once

#include "design/sourcestore/sourcestore.h"
#include "formats/system_file.h"
#include "host/export.h"

class QDialog;
class QWidget;

extern "C" {

/// Does nothing. That it is there tells a host that this library edits maps.
WEFT_EXPORT void RegisterMapEditor(void);

/// The settings of the record's card, which is one of this map and side; without a name a new one. With OK the record
/// changes, whose texts are blocks (host/blocks.h); the map source never does. `title` and `where` may be null. Null:
/// there is no such source, map or card, or a new one would be read-only.
WEFT_EXPORT QDialog* DisplaySystemInputCardDlg(QWidget* parent, const char16_t* source, const char16_t* map,
                                               SourceCardEx* card, int isReadOnly, const char16_t* title,
                                               const char16_t* where);
WEFT_EXPORT QDialog* DisplaySystemOutputCardDlg(QWidget* parent, const char16_t* source, const char16_t* map,
                                                SourceCardEx* card, int isReadOnly, const char16_t* title,
                                                const char16_t* where);

/// How the Launcher runs a compiled map; with OK the record changes, which outlives the window.
WEFT_EXPORT QDialog* ConfigureQMCEx(QWidget* parent, weft::WatchDefinition* watch);

/// The same for a map that a system runs as one of its members.
struct SystemMember {
    weft::WatchDefinition watch;
    std::vector<std::string> servers;  ///< that the system has
    int32_t server;                    ///< which of them runs the map, from 0
    int32_t isEventDriven;
};
WEFT_EXPORT QDialog* ConfigureSystemEx(QWidget* parent, SystemMember* member);

/// Both records have texts of their own then. What `to` had is freed.
WEFT_EXPORT void CopyCardTo(const SourceCardEx* from, SourceCardEx* to);

}  // extern "C"
