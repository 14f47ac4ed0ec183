// The way by keys from one part of the main window to the next: docks, card windows, results.
#pragma once

class QMainWindow;

namespace weft::designer {

enum class PartStep { Next, Previous };
/// From left to right, from top to bottom.
void GoToPart(QMainWindow&, PartStep);
/// To what comes next in the same part, and from its end to the next one: so Tab leads through the whole window. False:
/// nobody pressed it. What has the keys is being hidden, or an empty window, and Qt asks in the same way who takes
/// them.
bool GoToStop(QMainWindow&, PartStep);

/// Who closes a dock has the keys where they were before he came into it.
void ReturnKeys(QMainWindow&);

}  // namespace weft::designer
