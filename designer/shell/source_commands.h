// What leaves the designer with a whole map source: its text, and its revisions under source control.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> SourceCommands();
/// For edits of a source that is checked in. True: it can be saved now.
bool OfferCheckOut(MapFocus&, CMapEditDoc&, QWidget* parent);

}  // namespace weft::designer
