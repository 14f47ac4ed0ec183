// Entries of a menu that have no letter of their own, such as windows and files, get one that no other entry has.
#pragma once

class QMenu;

namespace weft::designer {

/// After the menu is filled.
void GiveLetters(const QMenu&);

}  // namespace weft::designer
