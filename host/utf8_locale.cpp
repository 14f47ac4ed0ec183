/*
 * Switches the calling thread to a UTF-8 locale and back, so the same thread must make and end the
 * object.
 */
#include "host/utf8_locale.h"

#include <locale.h>

namespace weft {

Utf8Locale::Utf8Locale() : own_(newlocale(LC_ALL_MASK, "C.UTF-8", nullptr)) {
    if (own_) before_ = uselocale(static_cast<locale_t>(own_));
}

Utf8Locale::~Utf8Locale() {
    if (!own_) return;
    // Put back first, as a locale in use must not be freed.
    uselocale(static_cast<locale_t>(before_));
    freelocale(static_cast<locale_t>(own_));
}

}  // namespace weft
