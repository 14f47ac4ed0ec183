// Records of settings as texts: the fields that are not 0, for tables of cases.

#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>
#include <string>

#include "formats/calls/card_info.h"
#include "formats/calls/exec_options.h"

namespace weft::test {

// Turns settings records into short texts and back, so that a table of cases can name just the
// fields that matter. Two tables list the name, offset and size of the fields of EXEOPTS and
// CARDINFO; RecordWith and TextOf walk such a table and copy bytes at those offsets, so neither
// knows the record's type. What TextOf writes, RecordWith can read again. Both copy through an
// unsigned long, so a listed field must be an integer no wider than that, and the low byte must
// come first in memory.
struct Field {
    const char* name;
    size_t offset, size;
};

// The text name and the member come from the same token, so they cannot drift apart.
#define FIELD(Record, name) \
    { #name, offsetof(Record, name), sizeof(Record::name) }
inline constexpr Field kOptionFields[] = {FIELD(EXEOPTS, dwTraceFlags),
                                          FIELD(EXEOPTS, dwFailFlags),
                                          FIELD(EXEOPTS, nWorkFileType),
                                          FIELD(EXEOPTS, bUniqueLog),
                                          FIELD(EXEOPTS, dwDataLog),
                                          FIELD(EXEOPTS, bAppendLog),
                                          FIELD(EXEOPTS, bTraceIn),
                                          FIELD(EXEOPTS, bTraceOut),
                                          FIELD(EXEOPTS, bDefaultAuditFileName),
                                          FIELD(EXEOPTS, nRestrictions),
                                          FIELD(EXEOPTS, bOmitPresentation),
                                          FIELD(EXEOPTS, bOmitSize),
                                          FIELD(EXEOPTS, bUniqueWorkFilePrefix)};
inline constexpr Field kCardFields[] = {FIELD(CARDINFO, wCard),
                                        FIELD(CARDINFO, byFlag),
                                        FIELD(CARDINFO, bBackupAlways),
                                        FIELD(CARDINFO, bAppendBackup),
                                        FIELD(CARDINFO, bRollBackOnFailure),
                                        FIELD(CARDINFO, bIgnoreAdapterWarnings),
                                        FIELD(CARDINFO, wMapSuccessAction),
                                        FIELD(CARDINFO, bUniqueBackup)};
#undef FIELD

/// The record with these fields: "bTraceIn=1 dwTraceFlags=0x20002".
template <class Record, size_t kCount>
Record RecordWith(const Field (&fields)[kCount], const std::string& text) {
    // Zeroed first, so fields that the text does not name are 0.
    Record record{};
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        const size_t equals = word.find('=');
        // Base 0 lets the prefix decide: "0x20002" is read as hexadecimal, "1" as decimal. Each
        // word needs its '=', since the number is taken from behind it.
        const unsigned long value = std::stoul(word.substr(equals + 1), nullptr, 0);
        // The whole name in front of '=' has to match; a mere beginning such as "bTrace" finds
        // nothing.
        const Field* field =
            std::find_if(fields, fields + kCount, [&](const Field& f) { return word.compare(0, equals, f.name) == 0; });
        // An unknown name fails the test but does not stop the loop, so the remaining words are
        // still applied.
        if (field == fields + kCount) {
            ADD_FAILURE() << "no field " << word;
        } else {
            std::memcpy(reinterpret_cast<char*>(&record) + field->offset, &value, field->size);
        }
    }
    return record;
}

/// Equal records have equal texts, in whatever order the fields were named.
template <class Record, size_t kCount>
std::string TextOf(const Field (&fields)[kCount], const Record& record) {
    std::ostringstream text;
    for (const Field& field : fields) {
        // Set to 0 for each field, because a field of 1 or 2 bytes overwrites just the low bytes
        // and the rest must not be left over.
        unsigned long value = 0;
        std::memcpy(&value, reinterpret_cast<const char*>(&record) + field.offset, field.size);
        // The order is that of the table: "bTraceIn=1 dwTraceFlags=0x20002" comes back as
        // "dwTraceFlags=0x20002 bTraceIn=0x1 ", with a space at the end.
        if (value) text << field.name << "=0x" << std::hex << value << " ";
    }
    return text.str();
}

}  // namespace weft::test
