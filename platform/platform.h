/* The platform API: what adapters, bindings and the system's own programs share. Usable from C and C++.
 *
 *     results.h       result codes, last error, CQpiException
 *     objects.h       handles and their kinds, CQpiBase, CQpiObject
 *     properties.h    properties by id (property_ids.h), CQpiProperty, CQpiVariant
 *     strings.h       memory blocks and texts
 *     lists.h         lists; key_lists.h: tables by number or text
 *     threads.h       threads, locks, semaphores, values of one thread
 *     trace.h         trace files
 *     ini.h           settings in INI files; xml_ini.h: in XML; xml.h: the reader and writer below it
 *     libraries.h     loading libraries, wildcards; bytes.h: searching in bytes
 *
 *     api.h           beginning and end of a program's use of maps
 *     maps.h          loading and running maps; cards.h: their sources and targets
 *     adapters.h      what an adapter offers; streams.h: the data that it moves; messages.h: what it reports
 *     encoders.h      encoding data through plug-ins
 */
#pragma once

#include "platform/adapters.h"
#include "platform/api.h"
#include "platform/bytes.h"
#include "platform/cards.h"
#include "platform/encoders.h"
#include "platform/ini.h"
#include "platform/key_lists.h"
#include "platform/libraries.h"
#include "platform/lists.h"
#include "platform/maps.h"
#include "platform/messages.h"
#include "platform/objects.h"
#include "platform/properties.h"
#include "platform/property_ids.h"
#include "platform/results.h"
#include "platform/streams.h"
#include "platform/strings.h"
#include "platform/threads.h"
#include "platform/trace.h"
#include "platform/xml.h"
#include "platform/xml_ini.h"
