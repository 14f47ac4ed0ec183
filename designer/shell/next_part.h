// The way by keys from one part of the main window to the next: docks, card windows, results. Tab stays within a part.
#pragma once

class QMainWindow;

namespace weft::designer {

enum class PartStep { Next, Previous };
/// From left to right, from top to bottom.
void GoToPart(QMainWindow&, PartStep);

/// Who closes a dock has the keys where they were before he came into it.
void ReturnKeys(QMainWindow&);

}  // namespace weft::designer
