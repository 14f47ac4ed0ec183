/* What is known of one card of a compiled map before and during a run: its name, source or target, and settings.
 *
 * The engine builds one record a card, input cards first, in one block from BlockAlloc that the receiver frees. The
 * same record, changed by a caller, overrides the card's settings of a run. (In records that only a command line's card
 * options made, wCard counts within the direction; the run library merges those before it calls the engine.)
 * Numbers and texts keep their offsets, as the Launcher sends the first CARDINFO_WIRE_SIZE bytes over the network.
 */
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#include <span>
#include <string_view>
#endif

#define CARDINFO_NAME_SIZE 33 /* sizes of texts include their NUL */
#define CARDINFO_FILE_NAME_SIZE 2051
#define CARDINFO_TEXT_SIZE 256
#define CARDINFO_NAMESPACE_SIZE 5120
#define CARDINFO_WIRE_SIZE 8072

/* Adapter ids that the engine and the run library know; ids from 100 up are adapters by number. */
enum {
    CARD_ADAPTER_FILE = 0,
    CARD_ADAPTER_MEMORY = 4,
    CARD_ADAPTER_DATABASE = 5,
    CARD_ADAPTER_APPLICATION = 6,
    CARD_ADAPTER_HANDLE = 22,
    CARD_ADAPTER_NUMBER = 24,
    CARD_ADAPTER_STREAM = 31,
    CARD_ADAPTER_STREAM_ADAPTER = 32,
    CARD_ADAPTER_FIRST_BY_NUMBER = 100,
    CARD_ADAPTER_NONE = 0xFFFF
};

/* Bits of byFlag. */
enum {
    CARD_INPUT = 0x01,
    CARD_REUSE_WORK_FILE = 0x02,
    CARD_APPEND_TO_TARGET = 0x04,
    CARD_FLAG_3 = 0x08,       /* bit 6 of the compiled card's flags, handed on */
    CARD_ALSO_WRITTEN = 0x10, /* an input card whose resource is written too */
    CARD_CONTINUES = 0x20     /* of a run: the target that it appends to has data */
};

/* Bits of wSettingsGiven: which settings a card option of the command line named. */
enum {
    CARD_GIVEN_ROLLBACK = 0x001,
    CARD_GIVEN_IGNORE = 0x002,
    CARD_GIVEN_RETRY = 0x004,
    CARD_GIVEN_MODE = 0x008,
    CARD_GIVEN_SCOPE = 0x010,
    CARD_GIVEN_FETCH_UNIT = 0x020,
    CARD_GIVEN_FETCH_AS = 0x040,
    CARD_GIVEN_BACKUP = 0x080,
    CARD_GIVEN_VERIFICATION = 0x100
};

typedef struct CARDINFO {
    uint16_t wCard;   /* card number from 1, over all cards with input cards first */
    uint16_t wIOType; /* adapter id */
    uint8_t byFlag;   /* CARD_INPUT ... */
    char szCardName[CARDINFO_NAME_SIZE];
    char szFileName[CARDINFO_FILE_NAME_SIZE]; /* file name or adapter command */
    uint8_t reserved1[3];
    int32_t nOptionRetryCount;    /* this and the next five: set by a card option of the command line only */
    int32_t nOptionRetryInterval; /* seconds */
    int32_t bOptionRollback;
    uint16_t wOptionIgnore;
    uint8_t bOptionWarnings;
    uint8_t reserved2;
    uint8_t reserved3[4];
    int32_t bIntegralMode; /* read the whole card at once, else in bursts of dwFetchUnit */
    int32_t bSourceEvent;  /* the card starts the map (Launcher, listeners) */
    int32_t bBackupSwitch; /* keep a backup of the source or target */
    int32_t bBackupAlways; /* the backup is always made, else on error only */
    int32_t bMapDirectory; /* the backup goes to the map's folder, else to szBackupFile */
    int32_t bAppendBackup; /* append to the backup, else begin it anew */
    int32_t bRollBackOnFailure;
    int32_t bRetrySwitch; /* wRetryAttempts and wRetryInterval hold */
    int32_t bIgnoreAdapterWarnings;
    /* After success a source is 1 kept, 2 deleted, 4 kept when it had content; a target is 1 created, 2 not created,
     * 4 created when it has content, 8 appended to: OnSuccess in C++. */
    uint16_t wMapSuccessAction;
    uint16_t wScope; /* of the adapter's transaction: 1 map, 2 burst, 4 card; CardScope in C++ */
    uint16_t wRetryAttempts;
    uint16_t wRetryInterval; /* seconds */
    uint32_t dwFetchUnit;    /* records of a burst, 0 all */
    int32_t bUniqueBackup;   /* the backup gets a unique name */
    uint16_t wBackupIOType;  /* adapter id of the backup */
    uint16_t reserved4;
    uint8_t byDocVer;        /* verification of an XML document: 0 none ... 4 the data is not validated */
    uint8_t byCharset;       /* that all texts of the card have; 0 when they differ, and of documents, which tell it */
    uint16_t wSettingsGiven; /* CARD_GIVEN_ROLLBACK ...; of a card option of the command line only */
    int32_t nFetchAs;        /* likewise: 0 or 1, how an adapter fetches */
    char szBackupFile[CARDINFO_TEXT_SIZE];
    char szMetaDataLocation[CARDINFO_TEXT_SIZE]; /* where the schema of an XML card lies */
    char szRootTypeName[CARDINFO_TEXT_SIZE];
    char szXmlNameSpace[CARDINFO_NAMESPACE_SIZE]; /* entries "URI&prefix" with blanks between them */
    uint8_t bXmlSchema;                           /* the card's type comes from an XML schema */
    uint8_t bHoldsBytes;                          /* some of its items are no texts, but bytes */
    uint8_t reserved6[6];
    void* lpCardData; /* data that belongs to the card while it lives in memory: the block of a
                         card in memory, the database information of a database card; else null */
} CARDINFO;

#ifdef __cplusplus
static_assert(offsetof(CARDINFO, szCardName) == 5 && offsetof(CARDINFO, szFileName) == 38 &&
                  offsetof(CARDINFO, bIntegralMode) == 2112 && offsetof(CARDINFO, wMapSuccessAction) == 2148 &&
                  offsetof(CARDINFO, dwFetchUnit) == 2156 && offsetof(CARDINFO, wBackupIOType) == 2164 &&
                  offsetof(CARDINFO, byDocVer) == 2168 && offsetof(CARDINFO, szBackupFile) == 2176 &&
                  offsetof(CARDINFO, szXmlNameSpace) == 2944 && offsetof(CARDINFO, bXmlSchema) == 8064 &&
                  offsetof(CARDINFO, lpCardData) == CARDINFO_WIRE_SIZE,
              "the record is sent over the network");

namespace weft {

/// What becomes of a card when the map succeeds: one of these. What an adapter offers are several.
struct OnSuccess {
    enum Action : uint16_t {
        Keep = 1,         ///< a target is created
        Delete = 2,       ///< a target is not created
        WithContent = 4,  ///< a source is kept, a target created, when it has content
        Append = 8,       ///< a target only; cards whose data are in files have CARD_APPEND_TO_TARGET as well
        Update = 16       ///< a target only: its data are those of an input card
    };
};

/// What becomes of a card when the map fails.
struct OnFailure {
    enum Action : uint16_t { RollBack = 1, Commit = 2 };
};

/// When an XML document is held against its schema: CARDINFO::byDocVer.
struct DocumentCheck {
    enum When : uint8_t { Never = 0, Always = 1, OnFailure = 2, OnSuccess = 3, FormOnly = 4 /* a source only */ };
};

/// When the work of a card with its adapter, or a new file, counts for good: at the end of the map, the burst, the
/// card.
struct CardScope {
    enum End : uint16_t { Map = 1, Burst = 2, Card = 4 };
};

/// Their words in map sources as XML and in audit logs, in the order of the bits.
inline constexpr std::string_view kSourceActionWords[] = {"Keep", "Delete", "KeepOnContent"};
inline constexpr std::string_view kTargetActionWords[] = {"Create", "!Create", "CreateOnContent", "Append"};
inline constexpr std::string_view kScopeWords[] = {"Map", "Burst", "Card"};

/// Empty when `bit` is not one of those that have a word.
constexpr std::string_view WordOfBit(std::span<const std::string_view> words, unsigned bit) {
    for (size_t i = 0; i < words.size(); ++i)
        if (bit == 1u << i) return words[i];
    return {};
}

/// 0 for other words.
constexpr uint16_t BitOfWord(std::span<const std::string_view> words, std::string_view word) {
    for (size_t i = 0; i < words.size(); ++i)
        if (word == words[i]) return static_cast<uint16_t>(1u << i);
    return 0;
}

}  // namespace weft
#endif
