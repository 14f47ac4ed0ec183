// Where classes come from when a host of the process has loaders of its own. Most have none, and the machine's own
// search is all there is; see platformjni.h for the rest.
#pragma once

#include <jni.h>

namespace weft::binding {

/// Classes come from the design studio's loader, so that the variable CLASSPATH means nothing.
bool UsesStudioLoader();

}  // namespace weft::binding
