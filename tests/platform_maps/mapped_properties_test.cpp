// Properties that tell a setting in words of their own: what each reads, writes and refuses.

#include <gtest/gtest.h>

#include <span>

#include "platform/adapters.h"
#include "platform/maps.h"
#include "tests/platform_maps/option_fields.h"

namespace weft::test {
namespace {

// Stands in the tables for a refused read. It must differ from the values that the properties can
// return.
constexpr int kRefused = -999;

// One read: the record is built from the text, and the property must then give the value or be
// refused.
struct Read {
    int id;
    const char* record;
    int value;
};
// One write: the value is set on the record described by before, and the whole record must then
// equal the one described by after.
struct Write {
    int id;
    const char* before;
    int value;
    const char* after;  ///< null: refused, and nothing changes
};

// Turns a refusal into kRefused, so that refused and successful reads compare alike. A code other
// than 0 and the expected refusal fails the test here, as it would otherwise pass for a refusal.
int ReadValue(QPIOBJ& object, int id, int refusal) {
    int value = 0;
    const int code = qpiPropertyGetInteger(&object, id, 0, &value);
    EXPECT_TRUE(code == 0 || code == refusal) << code;
    return code == 0 ? value : kRefused;
}

/// `put` sets the object's record, `get` reads it.
template <class Record, size_t kFieldCount, size_t kReads, size_t kWrites, class Put, class Get>
void Check(const Field (&fields)[kFieldCount], const Read (&reads)[kReads], const Write (&writes)[kWrites],
           CQpiObject& object, int refusal, Put put, Get get) {
    // The record is replaced for each row, so the rows don't depend on their order.
    for (const Read& row : reads) {
        put(RecordWith<Record>(fields, row.record));
        EXPECT_EQ(ReadValue(object, row.id, refusal), row.value)
            << object.LookupPropertyName(row.id) << " of " << row.record;
    }
    for (const Write& row : writes) {
        put(RecordWith<Record>(fields, row.before));
        const int code = qpiPropertySetInteger(&object, row.id, 0, row.value);
        EXPECT_EQ(code, row.after ? 0 : refusal) << object.LookupPropertyName(row.id) << " = " << row.value;
        // Both sides are printed from whole records, so a write that also touches another known
        // field shows up. For a refused write the expected record is the one from before.
        EXPECT_EQ(TextOf(fields, get()), TextOf(fields, RecordWith<Record>(fields, row.after ? row.after : row.before)))
            << object.LookupPropertyName(row.id) << " = " << row.value;
    }
}

// Several properties share one field. In dwDataLog the low half is the burst data and bit 0x10000
// the size validation, so 0x10003 reads as 3 and 1. dwTraceFlags holds the input content in its
// low half and the rules content in its high half, and both read 0 while their switch is off. A
// warning has a bit in the low half of dwFailFlags for 32 and the same bit 16 places higher for 0;
// with neither it reads 16, and the low bit wins when both are set. The CV errors swap 0 and 1.
constexpr Read kMapReads[] = {
    {QPI_MAP_AUDIT_BURST_DATA, "dwDataLog=0x10003", 3},
    {QPI_MAP_AUDIT_BURST_DATA, "dwDataLog=4", kRefused},
    {QPI_MAP_AUDIT_BURST_DATA_SIZE_VALIDATION, "dwDataLog=0x10002", 1},
    {QPI_MAP_AUDIT_BURST_DATA_SIZE_VALIDATION, "dwDataLog=2", 0},
    {QPI_MAP_AUDIT_FILENAME, "", 0},
    {QPI_MAP_AUDIT_FILENAME, "bDefaultAuditFileName=5", 1},
    {QPI_MAP_AUDIT_FILENAME, "bUniqueLog=1 bDefaultAuditFileName=1", 2},
    {QPI_MAP_AUDIT_FILENAME_ACTION, "", 0},
    {QPI_MAP_AUDIT_FILENAME_ACTION, "bAppendLog=7", 2},
    {QPI_MAP_TRACE_INPUT_CONTENT, "dwTraceFlags=2", 0},
    {QPI_MAP_TRACE_INPUT_CONTENT, "bTraceIn=1 dwTraceFlags=0x20003", 3},
    {QPI_MAP_TRACE_INPUT_CONTENT, "bTraceIn=1 dwTraceFlags=4", kRefused},
    {QPI_MAP_TRACE_INPUT_CONTENT, "bTraceIn=1 dwTraceFlags=0x10000", kRefused},
    {QPI_MAP_TRACE_RULES_CONTENT, "dwTraceFlags=0x20000", 0},
    {QPI_MAP_TRACE_RULES_CONTENT, "bTraceOut=1 dwTraceFlags=0x20003", 2},
    {QPI_MAP_TRACE_RULES_CONTENT, "bTraceOut=1 dwTraceFlags=0x30000", kRefused},
    {QPI_MAP_WORKSPACE_LOCATION, "", 0},
    {QPI_MAP_WORKSPACE_LOCATION, "nWorkFileType=1", 0},
    {QPI_MAP_WORKSPACE_LOCATION, "nWorkFileType=2", 1},
    {QPI_MAP_WORKSPACE_LOCATION, "nWorkFileType=3", kRefused},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "bUniqueWorkFilePrefix=1", 0},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "nWorkFileType=1", 1},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "nWorkFileType=2 bUniqueWorkFilePrefix=4", 1},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "nWorkFileType=2", 0},
    {QPI_MAP_CV_RESTRICTION_ERROR, "", 1},
    {QPI_MAP_CV_RESTRICTION_ERROR, "nRestrictions=1", 0},
    {QPI_MAP_CV_RESTRICTION_ERROR, "nRestrictions=2", 2},
    {QPI_MAP_CV_SIZE_ERROR, "bOmitSize=5", 2},
    {QPI_MAP_CV_PRESENTATION_ERROR, "bOmitPresentation=1", 0},
    {QPI_MAP_WARNINGS14, "", 16},
    {QPI_MAP_WARNINGS14, "dwFailFlags=0x10001", 32},
    {QPI_MAP_WARNINGS18, "dwFailFlags=0x20000", 0},
    {QPI_MAP_WARNINGS21, "dwFailFlags=4", 32},
    {QPI_MAP_WARNINGS26, "dwFailFlags=8", 32},
    {QPI_MAP_WARNINGS27, "dwFailFlags=0x10", 32},
    {QPI_MAP_WARNINGS28, "dwFailFlags=0x20", 32},
    {QPI_MAP_WARNINGS29, "dwFailFlags=0x40", 32},
    {QPI_MAP_WARNINGS34, "dwFailFlags=0x800000", 0},
};
// A write must leave its neighbours in the same field alone: 32 for QPI_MAP_WARNINGS21 turns
// 0x40001 into 5, because bit 0x40000 goes, bit 4 comes and bit 1 stays. The value 7 is accepted
// there and changes nothing. Trace content sets its switch too, while 0 clears just the switch and
// keeps the flags. The workspace rows depend on each other: leaving type 2 goes to type 1 if a
// unique prefix is set, else to 0, and asking for a unique prefix raises type 0 to 1.
constexpr Write kMapWrites[] = {
    {QPI_MAP_AUDIT_BURST_DATA, "dwDataLog=0x10001", 3, "dwDataLog=0x10003"},
    {QPI_MAP_AUDIT_BURST_DATA, "dwDataLog=1", 4, nullptr},
    {QPI_MAP_AUDIT_BURST_DATA, "dwDataLog=1", -1, nullptr},
    {QPI_MAP_AUDIT_BURST_DATA_SIZE_VALIDATION, "dwDataLog=2", 1, "dwDataLog=0x10002"},
    {QPI_MAP_AUDIT_BURST_DATA_SIZE_VALIDATION, "dwDataLog=0x10002", 0, "dwDataLog=2"},
    {QPI_MAP_AUDIT_BURST_DATA_SIZE_VALIDATION, "", 2, nullptr},
    {QPI_MAP_AUDIT_FILENAME, "", 2, "bUniqueLog=1"},
    {QPI_MAP_AUDIT_FILENAME, "bUniqueLog=1 bDefaultAuditFileName=1", 0, "bUniqueLog=1"},
    {QPI_MAP_AUDIT_FILENAME, "", 1, "bDefaultAuditFileName=1"},
    {QPI_MAP_AUDIT_FILENAME, "", 3, nullptr},
    {QPI_MAP_AUDIT_FILENAME_ACTION, "", 2, "bAppendLog=1"},
    {QPI_MAP_AUDIT_FILENAME_ACTION, "bAppendLog=1", 0, ""},
    {QPI_MAP_AUDIT_FILENAME_ACTION, "bAppendLog=1", 1, nullptr},
    {QPI_MAP_TRACE_INPUT_CONTENT, "dwTraceFlags=0x20001", 2, "bTraceIn=1 dwTraceFlags=0x20002"},
    {QPI_MAP_TRACE_INPUT_CONTENT, "bTraceIn=1 dwTraceFlags=2", 0, "dwTraceFlags=2"},
    {QPI_MAP_TRACE_INPUT_CONTENT, "", 4, nullptr},
    {QPI_MAP_TRACE_RULES_CONTENT, "dwTraceFlags=3", 2, "bTraceOut=1 dwTraceFlags=0x20003"},
    {QPI_MAP_TRACE_RULES_CONTENT, "", 3, nullptr},
    {QPI_MAP_WORKSPACE_LOCATION, "", 1, "nWorkFileType=2"},
    {QPI_MAP_WORKSPACE_LOCATION, "nWorkFileType=2", 0, ""},
    {QPI_MAP_WORKSPACE_LOCATION, "nWorkFileType=2 bUniqueWorkFilePrefix=1", 0,
     "nWorkFileType=1 bUniqueWorkFilePrefix=1"},
    {QPI_MAP_WORKSPACE_LOCATION, "", 2, nullptr},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "", 1, "nWorkFileType=1 bUniqueWorkFilePrefix=1"},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "nWorkFileType=2", 1, "nWorkFileType=2 bUniqueWorkFilePrefix=1"},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "nWorkFileType=1 bUniqueWorkFilePrefix=1", 0, ""},
    {QPI_MAP_WORKSPACE_FILE_PREFIX, "", 2, nullptr},
    {QPI_MAP_CV_RESTRICTION_ERROR, "", 0, "nRestrictions=1"},
    {QPI_MAP_CV_RESTRICTION_ERROR, "nRestrictions=1", 1, ""},
    {QPI_MAP_CV_SIZE_ERROR, "", 2, "bOmitSize=2"},
    {QPI_MAP_CV_SIZE_ERROR, "bOmitSize=5", 3, nullptr},
    {QPI_MAP_CV_PRESENTATION_ERROR, "", -1, nullptr},
    {QPI_MAP_WARNINGS21, "dwFailFlags=0x40001", 32, "dwFailFlags=5"},
    {QPI_MAP_WARNINGS21, "dwFailFlags=4", 0, "dwFailFlags=0x40000"},
    {QPI_MAP_WARNINGS21, "dwFailFlags=4", 16, ""},
    {QPI_MAP_WARNINGS21, "dwFailFlags=4", 7, "dwFailFlags=4"},
    {QPI_MAP_WARNINGS34, "", 32, "dwFailFlags=0x80"},
};

TEST(MappedProperties, OfMaps) {
    // A map without a file is enough, since its options exist without one.
    CQpiMap map(nullptr);
    // Records go in and come out through the map's own options, so the properties are tested
    // against what the map really holds.
    Check<EXEOPTS>(
        kOptionFields, kMapReads, kMapWrites, map, QPI_INVALID_ARGUMENT,
        [&](const EXEOPTS& options) { map.UpdateMapOptions(&options); }, [&] { return *map.GetMapOptions(); });
}

// The number is wCard itself for 1 and one less for 3. In byFlag bit 1 is the direction and bit 2
// the reuse of the work area, so 3 reads as 1 and as 2. The backup properties turn a flag into one
// of two codes: bBackupAlways reads 11 when zero and 10 for another value such as 4.
constexpr Read kCardReads[] = {
    {QPI_CARD_NUMBER, "wCard=1", 1},
    {QPI_CARD_NUMBER, "wCard=3", 2},
    {QPI_CARD_DIRECTION, "byFlag=3", 1},
    {QPI_CARD_DIRECTION, "byFlag=2", 0},
    {QPI_CARD_BACKUP_WHEN, "", 11},
    {QPI_CARD_BACKUP_WHEN, "bBackupAlways=4", 10},
    {QPI_CARD_BACKUP_FILE_NAME, "", 0},
    {QPI_CARD_BACKUP_FILE_NAME, "bUniqueBackup=1", 2},
    {QPI_CARD_BACKUP_ACTION, "", 1},
    {QPI_CARD_BACKUP_ACTION, "bAppendBackup=1", 8},
    {QPI_CARD_REUSE_WORK_AREA, "byFlag=1", 0},
    {QPI_CARD_REUSE_WORK_AREA, "byFlag=3", 2},
};
// Writing the card number reports success and changes nothing. The direction takes the lowest bit
// of the value, so 5 sets it and 4 clears it, and the other bit of byFlag stays. The backup
// properties and the reuse of the work area accept just their two codes.
constexpr Write kCardWrites[] = {
    {QPI_CARD_NUMBER, "wCard=3", 7, "wCard=3"},
    {QPI_CARD_DIRECTION, "byFlag=2", 5, "byFlag=3"},
    {QPI_CARD_DIRECTION, "byFlag=3", 4, "byFlag=2"},
    {QPI_CARD_BACKUP_WHEN, "", 10, "bBackupAlways=1"},
    {QPI_CARD_BACKUP_WHEN, "bBackupAlways=1", 11, ""},
    {QPI_CARD_BACKUP_WHEN, "bBackupAlways=1", 12, nullptr},
    {QPI_CARD_BACKUP_FILE_NAME, "", 2, "bUniqueBackup=1"},
    {QPI_CARD_BACKUP_FILE_NAME, "", 1, nullptr},
    {QPI_CARD_BACKUP_ACTION, "", 8, "bAppendBackup=1"},
    {QPI_CARD_BACKUP_ACTION, "bAppendBackup=1", 1, ""},
    {QPI_CARD_BACKUP_ACTION, "", 0, nullptr},
    {QPI_CARD_REUSE_WORK_AREA, "byFlag=1", 2, "byFlag=3"},
    {QPI_CARD_REUSE_WORK_AREA, "byFlag=3", 0, "byFlag=1"},
    {QPI_CARD_REUSE_WORK_AREA, "byFlag=3", 1, nullptr},
};

// The success action is read as it stands, while the other two turn a flag into a code: a nonzero
// bRollBackOnFailure gives 1 and zero gives 2.
constexpr Read kAdapterReads[] = {
    {QPI_ADAPT_ON_SUCCESS, "wMapSuccessAction=16", 16},  {QPI_ADAPT_ON_FAILURE, "", 2},
    {QPI_ADAPT_ON_FAILURE, "bRollBackOnFailure=3", 1},   {QPI_ADAPT_WARNINGS, "", 32},
    {QPI_ADAPT_WARNINGS, "bIgnoreAdapterWarnings=1", 0},
};
// Success action 8 also sets bit 4 of byFlag, and action 4 clears it again: 1 becomes 5 and then
// 1. A 16 can be read from a record, as above, but not written.
constexpr Write kAdapterWrites[] = {
    {QPI_ADAPT_ON_SUCCESS, "byFlag=1", 8, "byFlag=5 wMapSuccessAction=8"},
    {QPI_ADAPT_ON_SUCCESS, "byFlag=5 wMapSuccessAction=8", 4, "byFlag=1 wMapSuccessAction=4"},
    {QPI_ADAPT_ON_SUCCESS, "wMapSuccessAction=16", 16, nullptr},
    {QPI_ADAPT_ON_FAILURE, "", 1, "bRollBackOnFailure=1"},
    {QPI_ADAPT_ON_FAILURE, "bRollBackOnFailure=1", 2, ""},
    {QPI_ADAPT_ON_FAILURE, "", 0, nullptr},
    {QPI_ADAPT_WARNINGS, "", 0, "bIgnoreAdapterWarnings=1"},
    {QPI_ADAPT_WARNINGS, "bIgnoreAdapterWarnings=1", 32, ""},
    {QPI_ADAPT_WARNINGS, "", 16, nullptr},
};

TEST(MappedProperties, OfCardsAndAdapters) {
    const CARDINFO cards[] = {{.wCard = 1, .byFlag = CARD_INPUT}, {.wCard = 2}};
    const EXEOPTS options{};
    CQpiMap map("two cards", &options, cards, 2, nullptr, nullptr);
    CARDINFO record{};
    // The card works on this very record and not on a copy. Assigning to record therefore changes
    // the card, and what a property writes can be read back from it. The record must stay alive as
    // long as the card is used.
    CQpiCard& card = *map.AttachCard(&record);
    const auto put = [&](const CARDINFO& changed) { record = changed; };
    const auto get = [&] { return record; };
    Check<CARDINFO>(kCardFields, kCardReads, kCardWrites, card, QPI_INVALID_ARGUMENT, put, get);

    static const QPI_ADAPTER_VTABLE operations{};
    QPIOBJ* adapter = nullptr;
    // An empty table of operations will do, since no adapter function is needed for reading and
    // writing properties.
    ASSERT_EQ(qpiAdapterCreate(&adapter, &card, &operations), 0);
    // The adapter has no record of its own for these settings; they lie in the record of its card,
    // so the same put and get serve. It refuses with another code than maps and cards do.
    Check<CARDINFO>(kCardFields, kAdapterReads, kAdapterWrites, static_cast<CQpiObject&>(*adapter),
                    QPI_INVALID_PROPERTY, put, get);
    qpiObjectDestroy(adapter);
}

/// A path in the record, and its two parts as properties.
TEST(MappedProperties, OfPaths) {
    // The separator for a new folder follows the path: "/x/y" is joined with a slash, while "x" in
    // front of "a.log", where nothing tells, gets a backslash. A file directly under the root has
    // an empty folder but keeps its slash, so writing that empty folder back changes nothing. A
    // folder that ends in a separator gets no second one.
    struct Case {
        const char* path;
        const char *folder, *file;
        const char* newFolder;
        const char* withFolder;
        const char* withFile;  ///< after writing the file name "new"
    } const cases[] = {
        {"C:\\logs\\a.log", "C:\\logs", "a.log", "D:\\x", "D:\\x\\a.log", "C:\\logs\\new"},
        {"/logs/a.log", "/logs", "a.log", "/x/y", "/x/y/a.log", "/logs/new"},
        {"a.log", "", "a.log", "x", "x\\a.log", "new"},
        {"", "", "", "", "", "new"},
        {"/a.log", "", "a.log", "", "/a.log", "/new"},
        {"/logs/", "/logs", "", "/", "/", "/logs/new"},
    };
    CQpiMap map(nullptr);
    CQpiCard card;
    // The path points straight into the record of the object. The test can so set a path behind
    // the back of the properties and see at once what they wrote. The size is that of the whole
    // text field with its terminator.
    const struct {
        CQpiObject& object;
        char* path;
        int folder, file;
        size_t size;
    } places[] = {
        {map, map.GetMapOptions()->szAuditDir, QPI_MAP_AUDIT_DIRECTORY_CUSTOM_VALUE,
         QPI_MAP_AUDIT_FILENAME_CUSTOM_VALUE, EXEOPTS_TEXT_SIZE},
        {map, map.GetMapOptions()->szTraceDir, QPI_MAP_TRACE_DIRECTORY_CUSTOM_VALUE,
         QPI_MAP_TRACE_FILENAME_CUSTOM_VALUE, EXEOPTS_TEXT_SIZE},
        {card, card.GetCardInfo().szBackupFile, QPI_CARD_BACKUP_DIRECTORY_CUSTOM_VALUE,
         QPI_CARD_BACKUP_FILE_NAME_CUSTOM_VALUE, CARDINFO_TEXT_SIZE},
    };
    for (const auto& place : places) {
        for (const Case& c : cases) {
            std::strcpy(place.path, c.path);
            const char* text = nullptr;
            EXPECT_EQ(qpiPropertyGetText(&place.object, place.folder, 0, &text, nullptr), 0);
            EXPECT_STREQ(text, c.folder);
            EXPECT_EQ(qpiPropertyGetText(&place.object, place.file, 0, &text, nullptr), 0);
            EXPECT_STREQ(text, c.file);
            EXPECT_EQ(qpiPropertySetText(&place.object, place.folder, 0, c.newFolder, 0), 0);
            EXPECT_STREQ(place.path, c.withFolder);
            // Writing the folder has changed the path, so it is restored before the file name is
            // written.
            std::strcpy(place.path, c.path);
            EXPECT_EQ(qpiPropertySetText(&place.object, place.file, 0, "new", 0), 0);
            EXPECT_STREQ(place.path, c.withFile);
        }
        std::strcpy(place.path, "/a");
        // The field must hold the slash, the name and the terminator, which leaves size - 2 for
        // the name: 8 characters in a field of 10 bytes.
        const std::string fits(place.size - 2, 'x');
        // One character too many is refused as a whole. The path must stay "/a" and not be cut.
        EXPECT_EQ(qpiPropertySetText(&place.object, place.file, 0, (fits + "x").c_str(), 0), QPI_NOT_RESIZABLE);
        EXPECT_STREQ(place.path, "/a");
        EXPECT_EQ(qpiPropertySetText(&place.object, place.file, 0, fits.c_str(), 0), 0);
        EXPECT_EQ(place.path, "/" + fits);
    }
}

/// The others are fields of the records themselves, at the places that every module knows.
TEST(BoundProperties, AreFieldsOfTheRecords) {
    // The place of a property's field: its first byte in the record and its width in bytes.
    struct Row {
        int id;
        size_t offset;
        int width;
    };
    // A wrong offset or width here means that the layout has moved, and modules that share the
    // record would read other fields. Change the table just when the layout is meant to change.
    constexpr Row kMapRows[] = {
        {QPI_MAP_AUDIT_SWITCH, 20, 4},
        {QPI_MAP_AUDIT_BURST_EXECUTION, 48, 4},
        {QPI_MAP_AUDIT_SUMMARY_EXECUTION, 36, 4},
        {QPI_MAP_AUDIT_SETTINGS_MAP, 40, 4},
        {QPI_MAP_AUDIT_SETTINGS_DATA, 44, 4},
        {QPI_MAP_AUDIT_LOCATION, 112, 4},
        {QPI_MAP_AUDIT_DIRECTORY, 52, 4},
        {QPI_MAP_AUDIT_MEMORY_SIZED, 116, 4},
        {QPI_MAP_TRACE_SWITCH, 56, 4},
        {QPI_MAP_TRACE_LOCATION, 68, 4},
        {QPI_MAP_TRACE_DIRECTORY, 60, 4},
        {QPI_MAP_TRACE_FILENAME, 140, 4},
        {QPI_MAP_TRACE_INPUT_CARD_NUMBER, 146, 2},
        {QPI_MAP_TRACE_INPUT_CARD_START, 4, 4},
        {QPI_MAP_TRACE_INPUT_CARD_END, 8, 4},
        {QPI_MAP_TRACE_RULES_CARD_NUMBER, 148, 2},
        {QPI_MAP_TRACE_SUMMARY_CONTENT, 80, 4},
        {QPI_MAP_WORKSPACE_DIRECTORY, 104, 4},
        {QPI_MAP_WORKSPACE_FILE_ACTION, 100, 4},
        {QPI_MAP_WORKSPACE_PAGING_SIZE, 154, 2},
        {QPI_MAP_WORKSPACE_PAGING_COUNT, 156, 2},
        {QPI_MAP_SLIDING_CENTURY, 128, 4},
        {QPI_MAP_SLIDING_CENTURY_CC_LOOKUP, 144, 2},
        {QPI_MAP_CUSTOM_VALIDATION, 124, 4},
        {QPI_MAP_CV_VALIDATION_ERROR, 84, 4},
        {QPI_MAP_MAP_RETRY, 120, 4},
        {QPI_MAP_MAP_RETRY_ATTEMPTS, 150, 2},
        {QPI_MAP_MAP_RETRY_INTERVAL, 152, 2},
        {QPI_MAP_BURST_RESTART, 108, 4},
        {QPI_MAP_BURST_RESTART_ERROR_LIMIT, 158, 2},
        {QPI_MAP_WARNINGS_EVERY, 132, 4},
        {QPI_MAP_COMMON_TRACE, 1216, 2},
        {QPI_MAP_COMMON_TRACE_ACTION, 1218, 2},
    };
    constexpr Row kCardRows[] = {
        {QPI_CARD_BACKUP, 2120, 4},         {QPI_CARD_BACKUP_DIRECTORY, 2128, 4},
        {QPI_CARD_MODE, 2112, 4},           {QPI_CARD_DOCUMENT_VERIFICATION, 2168, 1},
        {QPI_CARD_IS_XDS_ENABLED, 8064, 1},
    };
    CQpiMap map(nullptr);
    CQpiCard card;
    // Writes each property into a zeroed record and compares the whole memory, which proves both
    // that the right bytes change and that the others don't. QPI_MAP_AUDIT_SWITCH must change
    // bytes 20 to 23 and nothing else.
    const auto check = [](CQpiObject& object, std::span<const Row> rows, void* record, size_t size) {
        for (const Row& row : rows) {
            std::vector<unsigned char> expected(size), bytes(size);
            std::memset(record, 0, size);
            std::fill_n(expected.begin() + static_cast<long>(row.offset), row.width, 0xFE);
            // The four bytes are equal, so the result doesn't depend on byte order, and fields of
            // 1 or 2 bytes get the same pattern from the cut value.
            EXPECT_EQ(qpiPropertySetInteger(&object, row.id, 0, static_cast<int>(0xFEFEFEFE)), 0);
            std::memcpy(bytes.data(), record, size);
            EXPECT_EQ(bytes, expected) << object.LookupPropertyName(row.id);
        }
    };
    check(map, kMapRows, map.GetMapOptions(), sizeof(EXEOPTS));
    // Cards are compared over CARDINFO_WIRE_SIZE bytes, not over the size of the C++ type.
    check(card, kCardRows, &card.GetCardInfo(), CARDINFO_WIRE_SIZE);
    // A name that is too long is refused. The shorter one behind it must then be stored whole.
    EXPECT_EQ(qpiPropertySetText(&card, QPI_CARD_NAME, 0, std::string(33, 'x').c_str(), 0), QPI_NOT_RESIZABLE);
    EXPECT_EQ(qpiPropertySetText(&card, QPI_CARD_NAME, 0, "Orders", 0), 0);
    EXPECT_STREQ(card.GetCardInfo().szCardName, "Orders");
}

}  // namespace
}  // namespace weft::test
