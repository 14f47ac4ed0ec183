// Where the docks of the main window stand, as a line of text: "navigatorDock=left 250x360, ruleDock=bottom 1112x110".
#pragma once

#include <QString>

class QMainWindow;

namespace weft::designer {

QString PlacesOfDocks(const QMainWindow&);
/// Docks that the text does not name stay where they are.
void PlaceDocks(QMainWindow&, const QString& places);

}  // namespace weft::designer
