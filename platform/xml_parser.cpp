#include "platform/xml_parser.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <string_view>
#include <xercesc/util/PanicHandler.hpp>
#include <xercesc/util/PlatformUtils.hpp>
#include <xercesc/util/TransENameMap.hpp>
#include <xercesc/util/XMLUTF8Transcoder.hpp>
#include <xercesc/util/XMLUni.hpp>

#include "host/immortal.h"
#include "host/threads.h"

namespace {

using namespace weft;
using namespace xercesc;

/// The parser's own handler ends the process.
struct NoStart : PanicHandler {
    void panic(PanicReasons) override { throw std::bad_alloc(); }
};

/// The parser's own reader of UTF-8 drops what lies beyond the last character of Unicode, unless a text begins with it.
class Utf8Reader : public XMLUTF8Transcoder {
  public:
    using XMLUTF8Transcoder::XMLUTF8Transcoder;

    XMLSize_t transcodeFrom(const XMLByte* bytes, XMLSize_t size, XMLCh* target, XMLSize_t room, XMLSize_t& taken,
                            unsigned char* sizes) override {
        const XMLSize_t count = XMLUTF8Transcoder::transcodeFrom(bytes, size, target, room, taken, sizes);
        const std::string_view read(reinterpret_cast<const char*>(bytes), taken);
        const size_t wrong = std::min({read.find('\xF5'), read.find('\xF6'), read.find('\xF7')});
        if (wrong == read.npos) return count;
        return XMLUTF8Transcoder::transcodeFrom(bytes, wrong, target, room, taken, sizes);
    }
};

void Start() {
    static Immortal<NoStart> handler;
    XMLPlatformUtils::Initialize(XMLUni::fgXercescDefaultLocale, nullptr, &*handler);
    for (const XMLCh* name : {XMLUni::fgUTF8EncodingString, XMLUni::fgUTF8EncodingString2})
        XMLTransService::addEncoding(name, new ENameMapFor<Utf8Reader>(name));
}

}  // namespace

void StartXmlParser() {
    static Once once;
    static std::atomic<bool> isStarted = false;
    once.Run([] {
        try {
            Start();
            isStarted = true;
        } catch (...) {
            // It cannot be tried again: the parser takes itself for started.
        }
    });
    if (!isStarted) throw std::bad_alloc();
}
