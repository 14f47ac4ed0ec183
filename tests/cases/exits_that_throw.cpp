// What functions of libraries in C++ may do.
#include <stdexcept>

#include "formats/calls/exit_param.h"

extern "C" void Throw(EXITPARAM*) {
    throw std::runtime_error("out of paper");
}
