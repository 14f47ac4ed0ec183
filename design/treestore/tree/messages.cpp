/*
 * Looks up the store's messages, with the number in decimal digits as the key.
 */
#include "design/treestore/tree/messages.h"

#include "design/treestore/treestore.h"
#include "host/immortal.h"
#include "host/texts.h"
#include "textcodec/bundle.h"

namespace weft::treestore {

std::u16string WideMessageText(uint32_t number) {
    // Built at the first call and shared by later ones.
    static Immortal<TextSource> texts(std::string("treestoreres"));
    return texts->Get(std::to_string(number));
}

std::string MessageText(uint32_t number) {
    return ToUtf8(WideMessageText(number));
}

}  // namespace weft::treestore
