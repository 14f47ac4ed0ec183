// What many commands want of the place where the person is. Each answers with a sentence when it is not so; empty: it
// is.
#pragma once

#include "designer/model/source/map_focus.h"

namespace weft::designer {

QString WhyNoSource(const MapFocus&);
QString WhyNotOneMap(const MapFocus&);
/// One that lives in this source.
QString WhyNotOwnMap(const MapFocus&);
/// Of an output card.
QString WhyNoOutputObject(const MapFocus&);

}  // namespace weft::designer
