// Some libraries take texts for whatever the process's locale says, which may be plain ASCII for a service.
//
//     const Utf8Locale utf8;    // this thread's locale is UTF-8 as long as it lives; others keep theirs

#pragma once

#include "host/export.h"

namespace weft {

class WEFT_EXPORT Utf8Locale {
  public:
    Utf8Locale();
    Utf8Locale(const Utf8Locale&) = delete;
    ~Utf8Locale();

  private:
    void *own_ = nullptr, *before_ = nullptr;  ///< as the C library has them
};

}  // namespace weft
