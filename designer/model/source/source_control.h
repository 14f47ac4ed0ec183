// A map source and the files that its maps need, under source control: old revisions are kept by the library sourcectl.
// A file that is checked out may be written by this person, all others can only be read.
#pragma once

#include <QStringList>

#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

enum class ControlStep { GetLatest, CheckOut, CheckIn, UndoCheckOut, Add, Remove };

/// Empty when the step can be taken now. What is known of a file is kept until a step or ForgetControlStates.
QString WhyNot(ControlStep, const CMapEditDoc&);
/// Edits that are not saved are lost: the source is read again. The other steps save them before, or keep them.
bool DropsEdits(ControlStep);
/// The source first, then what its cards need, each once; for GetLatest the sources of referenced maps, too.
QStringList ControlledFiles(const CMapEditDoc&, ControlStep);

/// The source is read again after it, as its content or its access is another one; the undo list is gone. Only a check
/// out leaves edits that are not saved as they are. Then IsFileNewer tells whether the file is another revision than
/// the one that they belong to.
Outcome TakeStep(CMapEditDoc&, ControlStep);

QString HistoryOf(const CMapEditDoc&);
QString PropertiesOf(const CMapEditDoc&);

/// After other programs have checked files in or out.
void ForgetControlStates();

}  // namespace weft::designer
