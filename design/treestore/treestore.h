// The type-tree store: type trees, kept in files, asked and edited through handles.
//
//     TypeTreeHandle tree = OpenTypeDB("trade.qtt", kTreeRead);
//     uint16_t order = GetTypeHandle(tree, "Trade:OrderFile:Order");
//     CloseTypeDB(tree);
//
// A handle is a number that the store hands out and looks up at every call; 0 is no tree, and 1 to 597 are kept for
// trees that an XML schema backs. A type is a 1-based number, 1 the root, 0 none. Positions of components and
// restriction values count from 0. Entries whose names end in Ex take UTF-16 texts, the others UTF-8; texts end with a
// zero. Most entries answer 0 or null when they refuse; TDBGetLastError tells more. One thread at a time may use the
// store. Blocks that an entry hands out are freed with BlockFree.

#pragma once

#include <cstdint>

#include "host/export.h"

using TypeTreeHandle = uint32_t;

enum TreeAccess : uint8_t { kTreeRead = 1, kTreeWrite = 2, kTreeReadWrite = 3, kTreeExclusive = 4 };

/// What TDBGetLastError answers.
enum TreeError : uint16_t {
    kTreeErrorNone = 0,
    kTreeErrorMemory = 1,
    kTreeErrorCopy = 3,       ///< the properties of a new type could not be copied
    kTreeErrorDuplicate = 4,  ///< a sibling has this name
    kTreeErrorNotATree = 6,   ///< the file could not be read as a type tree
    kTreeErrorWrite = 7,
    kTreeErrorOpen = 8,   ///< the file could not be opened or created
    kTreeErrorInUse = 9,  ///< the tree is open in a conflicting mode
    kTreeErrorDelimiterLength = 10,
    kTreeErrorMergeMemory = 11,
    kTreeErrorTableFull = 12,
    kTreeErrorComponentsFull = 13,
    kTreeErrorComponentName = 16,  ///< the name is that of a component of the parent
    kTreeErrorOlder = 17,          ///< the file has an earlier revision, which is not read
    kTreeErrorNoJava = 18,         ///< an XML schema, which only Java can read
    kTreeErrorSchema = 19,         ///< an XML schema with errors; a notice told them
    kTreeErrorOther = 0x8000,
    kTreeErrorBadHandle = 0x8001,
    kTreeErrorArgument = 0x8002,
};

enum TypeClass : uint8_t { kClassCategory = 0, kClassItem = 1, kClassGroup = 2 };
enum TypeOrder : uint8_t { kOrderAscending = 1, kOrderDescending = 2, kOrderAddFirst = 3, kOrderAddLast = 4 };
enum GroupSubClass : uint8_t { kSequence = 0, kChoice = 1, kUnordered = 2 };
enum GroupFormat : uint16_t { kFormatImplicit = 0, kFormatFixed = 1, kFormatDelimited = 2 };
enum ItemKind : uint8_t { kItemNumber = 0, kItemText = 1, kItemDateTime = 2, kItemSyntax = 3 };
enum RestrictionKind : uint8_t { kRestrictValues = 0, kRestrictRanges = 1, kRestrictCharacters = 2 };

/// The syntax objects of a type, as GetControl, SetControl and ClearSyntax number them.
enum ControlKind : uint16_t { kControlInitiator = 0, kControlTerminator = 1, kControlRelease = 2, kControlEmpty = 3 };

/// The syntax objects, as IsSyntaxLegal numbers them.
enum LegalSyntaxKind : uint16_t { kLegalDelimiter = 1, kLegalRelease = 2, kLegalTerminator = 3, kLegalInitiator = 4 };

/// The texts of a type, as GetTypeString and SetTypeString number them.
enum TypeStringKind : uint16_t {
    kStringDescription = 10,
    kStringLocation = 11,  ///< of the schema or document type definition
    kStringXmlFirst = 12,  ///< 12 to 15: the four XML texts of a type made from a schema
    kStringXmlLast = 15,
};

/// How a type uses another one; bits of GetWhereUsed.
enum TypeUsage : uint8_t {
    kUsedAsComponent = 0x01,
    kUsedAsDelimiter = 0x02,
    kUsedAsInitiator = 0x04,
    kUsedAsTerminator = 0x08,
    kUsedAsRelease = 0x10,
    kUsedAsComment = 0x20,
    kUsedAsSeparator = 0x40,
};

// ---- Records of the callers -------------------------------------------------------------------------------------
// One layout for both text forms; the wide form of a record has the ending Ex, as the entries that take it. Booleans
// are 32 bits wide.
//
// A text is a buffer of the caller with a length. A setter takes the text up to its zero, and none when the length is
// 0 (comments and white space go without their length). A getter writes no text where the type has none, so empty the
// buffers before; it tells the length, negated when the text was cut. Where a comment says so, the length gives the
// buffer's size in bytes before a Get; all other buffers are blocks or hold as much as TreeBufferSize says. Narrow
// lengths are bytes, wide ones characters where nothing else is said.

enum TreeBufferSize : uint16_t { kTreeTextBuffer = 6000, kTreePadBuffer = 4096, kTreeSeparatorBuffer = 480 };

struct StructTypeInfo {
    int32_t bOpen, bReadOnly, bPartitioned;
    uint8_t byClass;          ///< TypeClass
    uint8_t byGroupSubClass;  ///< GroupSubClass
    uint16_t wGroupFormat;    ///< GroupFormat
    uint16_t wItemFormat;     ///< 0 character, 1 binary
    uint8_t byItemType;       ///< ItemKind
    uint8_t byRestrictionType;
    uint8_t byTypeOrder;
    int32_t bIgnoreCase, bRuleExclude, bAddTrack;
    uint16_t wDocumentType, wMetadata;
    int32_t bXmlType;
};

/// wDocumentType of a type that an XML schema describes, or more.
constexpr uint16_t kFirstSchemaDocument = 0x100;

struct StructWhereUsed {
    uint16_t hType;   ///< in: go on after this type; out: the using type, 0 none
    uint8_t byUsage;  ///< TypeUsage bits
};

struct StructLanguageAttributes {
    uint8_t byLanguage, byCharSet;
};

struct StructXmlAttributes {
    uint8_t byMixed, byFlags, byElementForm, byAttribForm;
};

namespace weft::treestore {

template <class Char>
struct Member {
    static constexpr int kCapacity = 2048 / sizeof(Char);
    Char member[kCapacity];
    int16_t memberLen;  ///< characters of the record's form, without the zero
    Char member2[kCapacity];
    int16_t member2Len;  ///< 0: a single value, else the end of a range
    Char desc[kCapacity];
    int16_t descLen;
    int32_t excludeLowLimit, excludeHighLimit;
};

template <class Char>
struct Component {
    int32_t lMin, lMax;   ///< lMax 0: no upper bound
    Char* lpszComponent;  ///< narrow getters give texts without buffers in new blocks
    int32_t
        nMaxComponent;  ///< bytes of the buffer, narrow also 0 for 2048; after a Get negated for a text that was cut
    Char* lpszRule;
    int32_t nMaxRule;
    uint16_t hType;
    int32_t bIDFlag, bRecover, bSized, bIncludeSelf, bInitDistinguish, bContDistinguish;
    Char* lpszPathName;
    int32_t nMaxPathName;
};

template <class Char>
struct ControlChar {
    Char *byInput, *byOutput;
    int32_t nInputLen, nOutputLen;  ///< bytes; before a Get the buffer's size, 0 when the text is not wanted
    uint16_t hType;                 ///< the type that gives the value, else 0
    uint8_t byLanguage, byCharSet;
    int32_t bTypeName, bFind, bIgnorecase;
    uint8_t byEmptyFlags;  ///< 1 on input, 2 on output, 3 always, 4 never
};

template <class Char>
struct PadAttributes {
    Char* lpbyPad;  ///< without a buffer, a getter tells nothing of the padding
    int16_t nPadLen, wLength;
    uint8_t byJustify;   ///< 1 right, 2 left
    uint8_t byFill;      ///< of a number with a sign: 16 behind it, else before it
    uint8_t byPadFlags;  ///< 0x80: there is padding
    uint8_t byPadUsing;  ///< 1 bytes, 2 characters
};

template <class Char>
struct SignString {
    Char *lpbyLeading, *lpbyTrailing;
    int16_t nLeadingLen, nTrailingLen;
};

template <class Char>
struct TextAttributes {
    uint16_t wMin, wMax, wMinBytes, wMaxBytes, wMinChars, wMaxChars;
    uint8_t byLanguage, byCharSet;
    uint16_t wPresent;
    // Narrow getters leave out a text of length 0, and give one without a buffer in a new block.
    Char* lpbyBuildNone;
    int16_t nBuildNoneLen;  ///< before a Get the buffer's size
    int32_t bNoneRequired, bRelease;
    uint16_t hReleaseItem;
    Char* lpbyReleaseName;
    int16_t nReleaseLen;  ///< bytes without the closing zero, so that a setter takes the record as a getter gave it
    Char* lpbyDefault;
    int16_t nDefaultLen;  ///< before a Get the buffer's size
    PadAttributes<Char> paPad;
    uint8_t byBidiFlags, byBidiProperties;
};

template <class Char>
struct SyntaxAttributes {
    uint16_t wMin, wMax, wMinBytes, wMaxBytes, wMinChars, wMaxChars;
    uint8_t byLanguage, byCharSet;
    Char* lpbyDefault;
    int16_t nDefaultLen;  ///< before a Get the buffer's size
};

template <class Char>
struct DateTimeAttributes {
    uint8_t byLanguage, byCharset;
    uint8_t* byDTDString;  ///< the compiled format, bytes in both forms
    int16_t nDTLen, nPresent;
    // Wide lengths are bytes here. Narrow getters give a text without a buffer in a new block.
    Char* byBuildZero;
    int16_t nBuildZeroLen;
    int32_t bZeroRequired;
    Char* byBuildNone;
    int16_t nBuildNoneLen;
    int32_t bNoneRequired;
    Char* byDefault;
    int16_t nDefaultLen;
    PadAttributes<Char> padattrib;
};

template <class Char>
struct NumberAttributes {
    uint16_t wMin, wMax, wLeftMin, wLeftMax, wRightMin, wRightMax, wPresent;
    uint8_t byLanguage, byCharSet, bySign;
    SignString<Char> ssSignPlus, ssSignMinus, ssSignZero;
    uint8_t bySignFlags;
    Char* lpbyBuildZero;
    int16_t nBuildZeroLen;
    int32_t bZeroRequired;
    Char* lpbyBuildNone;
    int16_t nBuildNoneLen;
    int32_t bNoneRequired;
    uint16_t wNumSepItem, wDecSepItem;
    Char *lpbyNumSep, *lpbyDecSep;
    int16_t nNumSepLen, nDecSepLen;
    Char *lpbyNumDefault, *lpbyDecDefault;
    int16_t nNumDefLen, nDecDefLen;
    /// 1 a text, 2 the value of an item, 3 that of an item given by its name, 4 the predefined separator whose number
    /// stands in place of the item; 8 required, 0x40 the item's value where the number stands. Items have a text for
    /// the time without a value, the "default".
    uint8_t byNumSepFlags, byDecSepFlags;
    Char* lpbyDefault;
    int16_t nDefaultLen;
    PadAttributes<Char> paPad;
    uint8_t byBidiFlags;
};

// The texts of groups: before a Get the length is the buffer's size, and it counts bytes.

template <class Char>
struct ImpliedAttributes {
    Char* lpszComment;  ///< narrow getters give a text without a buffer in a new block
    int32_t nCommentLen;
    uint16_t hCommentType;
    int32_t bWhiteSpace;
    Char* lpszWhiteSpace;
    int32_t nWhiteSpaceLen;
    uint8_t byWSCharSet;
};

template <class Char>
struct DelimitedAttributes {
    ControlChar<Char> ccDelimiter;
    uint8_t byDelimiterLoc;  ///< 0 prefix, 1 infix, 2 postfix
    Char* lpszComment;       ///< never null in the narrow form
    int32_t nCommentLen;
    uint16_t hCommentType;
    int32_t bPlaceHolder;
};

template <class Char>
struct RuleTest {
    const Char* lpszRule;
    const uint8_t* lpbyParsedRule;  ///< the stream that the rule parser returned
    uint16_t hType;                 ///< the group
    uint16_t wComponent;            ///< the component's position
    uint16_t wErrorStart;           ///< out: the faulty name within the rule text, in characters
    int16_t wErrorEnd;
};

}  // namespace weft::treestore

using StructMember = weft::treestore::Member<char>;
using StructMemberEx = weft::treestore::Member<char16_t>;
using StructComponent = weft::treestore::Component<char>;
using StructComponentEx = weft::treestore::Component<char16_t>;
using StructControlChar = weft::treestore::ControlChar<char>;
using StructControlCharEx = weft::treestore::ControlChar<char16_t>;
using StructPadAttributes = weft::treestore::PadAttributes<char>;
using StructPadAttributesEx = weft::treestore::PadAttributes<char16_t>;
using StructSignString = weft::treestore::SignString<char>;
using StructSignStringEx = weft::treestore::SignString<char16_t>;
using StructTextAttributes = weft::treestore::TextAttributes<char>;
using StructTextAttributesEx = weft::treestore::TextAttributes<char16_t>;
using StructSyntaxAttributes = weft::treestore::SyntaxAttributes<char>;
using StructSyntaxAttributesEx = weft::treestore::SyntaxAttributes<char16_t>;
using StructDateTimeAttributes = weft::treestore::DateTimeAttributes<char>;
using StructDateTimeAttributesEx = weft::treestore::DateTimeAttributes<char16_t>;
using StructNumberAttributes = weft::treestore::NumberAttributes<char>;
using StructNumberAttributesEx = weft::treestore::NumberAttributes<char16_t>;
using StructImpliedAttributes = weft::treestore::ImpliedAttributes<char>;
using StructImpliedAttributesEx = weft::treestore::ImpliedAttributes<char16_t>;
using StructDelimitedAttributes = weft::treestore::DelimitedAttributes<char>;
using StructDelimitedAttributesEx = weft::treestore::DelimitedAttributes<char16_t>;
using RuleTestRecord = weft::treestore::RuleTest<char>;
using RuleTestRecordEx = weft::treestore::RuleTest<char16_t>;

/// What the analysis tells its caller while it runs. Texts live until the callback returns.
struct AnalyzeState {
    int32_t nWarnings, nErrors;
    const char16_t* lpszCurrentTask;
    uint16_t wCurTask, wTaskCount, wCurItem, wItemCount;
    void* pCallbackData;
    uint16_t hType, wCompIndex;  ///< the type and the component's type that a message is about, 0 none
    const char16_t* lpszError;   ///< the message just written, else null
    int32_t bError;              ///< 1 for an error, 0 for a warning
};

/// Answers 0 to stop the analysis.
using AnalyzeCallback = int (*)(AnalyzeState*);

enum AnalyzeFlags : uint32_t { kAnalyzeRepair = 1, kAnalyzeCheck = 2 };

extern "C" {

// ---- Opening, saving, the tree as a whole -----------------------------------------------------------------------

WEFT_EXPORT TypeTreeHandle CreateTypeDBEx(const char16_t* rootName);
WEFT_EXPORT TypeTreeHandle CreateTypeDB(const char* rootName);
WEFT_EXPORT TypeTreeHandle OpenTypeDBEx(const char16_t* path, uint32_t access);
WEFT_EXPORT TypeTreeHandle OpenTypeDB(const char* path, uint32_t access);
/// backup: 0 writes the file in place, 1 keeps the previous one as ".bak", 2 as ".old". A file of another kind at the
/// path stays as it is, and the answer is 1.
WEFT_EXPORT int SaveTypeDBEx(TypeTreeHandle, const char16_t* path, uint32_t backup, uint32_t compact);
WEFT_EXPORT int SaveTypeDB(TypeTreeHandle, const char* path, uint32_t backup, uint32_t compact);
WEFT_EXPORT int CloseTypeDB(TypeTreeHandle);

/// capacity: characters without the zero.
WEFT_EXPORT char16_t* GetTreeFileNameEx(TypeTreeHandle, char16_t* buffer, uint32_t capacity);
WEFT_EXPORT char* GetTreeFileName(TypeTreeHandle, char* buffer, uint32_t capacity);
WEFT_EXPORT int GetDBChangedFlag(TypeTreeHandle);
WEFT_EXPORT int JustCompress(TypeTreeHandle);  ///< 1 when a save would only make the tables smaller
WEFT_EXPORT int DBAnalyzedOK(TypeTreeHandle);
WEFT_EXPORT void ToggleType(TypeTreeHandle, uint16_t type, int open);
WEFT_EXPORT int IsXmlTypeTree(TypeTreeHandle);

WEFT_EXPORT uint16_t TDBGetLastError(TypeTreeHandle);
WEFT_EXPORT void TDBGetErrorMessageEx(uint32_t code, char16_t* buffer, uint32_t bytes);
WEFT_EXPORT void TDBGetErrorMessage(uint32_t code, char* buffer, uint32_t bytes);
WEFT_EXPORT char16_t* LoadTypeDBMessage(uint32_t number, char16_t* buffer);  ///< at most 500 characters and a zero
WEFT_EXPORT int IsAnalysisError(uint32_t number);

// ---- Finding types ----------------------------------------------------------------------------------------------
// Sizes are characters of the form, so bytes of UTF-8 in the narrow one; buffers hold one more for the zero.

WEFT_EXPORT uint16_t GetTypeCount(TypeTreeHandle);
WEFT_EXPORT uint16_t GetMaxHType(TypeTreeHandle);
WEFT_EXPORT uint16_t GetSubTypeCount(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t GetRootTypeHandle(TypeTreeHandle);
WEFT_EXPORT uint16_t GetFirstSubType(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t GetNextSiblingType(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t GetPrevSiblingType(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t GetParentType(TypeTreeHandle, uint16_t type);

WEFT_EXPORT char16_t* GetTypeNameEx(TypeTreeHandle, uint16_t type, char16_t* buffer, uint16_t size);
WEFT_EXPORT char* GetTypeName(TypeTreeHandle, uint16_t type, char* buffer, uint16_t size);
/// "Root:Group:Item"; null when the path was cut.
WEFT_EXPORT char16_t* GetPathNameEx(TypeTreeHandle, uint16_t type, char16_t* buffer, uint16_t size);
WEFT_EXPORT char* GetPathName(TypeTreeHandle, uint16_t type, char* buffer, uint16_t size);
/// "Item Group Root"
WEFT_EXPORT char16_t* GetReversePathNameEx(TypeTreeHandle, uint16_t type, char16_t* buffer, uint16_t size);
WEFT_EXPORT char* GetReversePathName(TypeTreeHandle, uint16_t type, char* buffer, uint16_t size);
WEFT_EXPORT uint16_t GetTypeHandleEx(TypeTreeHandle, const char16_t* path);
WEFT_EXPORT uint16_t GetTypeHandle(TypeTreeHandle, const char* path);

/// Answers the bytes of the text's UTF-8 form, negated when it was cut; the buffer holds size + 1 characters.
WEFT_EXPORT int32_t GetTypeStringEx(TypeTreeHandle, uint16_t type, uint16_t kind, char16_t* buffer, uint16_t size);
WEFT_EXPORT int32_t GetTypeString(TypeTreeHandle, uint16_t type, uint16_t kind, char* buffer, uint16_t size);
WEFT_EXPORT uint16_t GetTypeStringLen(TypeTreeHandle, uint16_t type, uint16_t kind);  ///< bytes in UTF-16
WEFT_EXPORT int SetTypeStringEx(TypeTreeHandle, uint16_t type, uint16_t kind, const char16_t* text);
WEFT_EXPORT int SetTypeString(TypeTreeHandle, uint16_t type, uint16_t kind, const char* text);
/// The XML texts of types that a schema backs, as they are stored: the first one as bytes (formats/xml_type_info.h), in
/// the wanted order, the others as characters of UTF-16. Sizes are bytes, the length to set counts characters.
WEFT_EXPORT int __GetTypeXmlString(TypeTreeHandle, uint16_t type, uint16_t kind, void* buffer, uint16_t capacity,
                                   uint8_t isBigEndian);
WEFT_EXPORT int __SetTypeXmlString(TypeTreeHandle, uint16_t type, uint16_t kind, const void* text, uint16_t length);

WEFT_EXPORT int GetTypeInfo(TypeTreeHandle, uint16_t type, StructTypeInfo*);
WEFT_EXPORT int SetTypeInfo(TypeTreeHandle, uint16_t type, const StructTypeInfo*);
WEFT_EXPORT int GetWhereUsed(TypeTreeHandle, uint16_t type, StructWhereUsed*, uint8_t wanted);
WEFT_EXPORT uint16_t GetCommentHandle(TypeTreeHandle, uint16_t type);

/// 2: the partitions are told apart by their initiators, 1: by their restriction values, 0: neither.
WEFT_EXPORT uint8_t GetPartitionInfo(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t TestINFuncEx(TypeTreeHandle, const char16_t* path, uint16_t context);
WEFT_EXPORT uint16_t TestINFunc(TypeTreeHandle, const char* path, uint16_t context);
/// How many types TestINFuncEx could give; the first `room` of them are written, the one that it gives in front.
WEFT_EXPORT uint16_t FindTypesInsideEx(TypeTreeHandle, const char16_t* path, uint16_t context, uint16_t* types,
                                       uint16_t room);
WEFT_EXPORT uint16_t TestEllipsisEx(TypeTreeHandle, const char16_t* path, uint16_t context);
WEFT_EXPORT uint16_t TestEllipsis(TypeTreeHandle, const char* path, uint16_t context);
/// A new block of words: [2] the type found, [4] the number n of types on the way, [5] to [4 + n] these types, and
/// behind them the position of the component at which the type was met.
WEFT_EXPORT uint16_t* GetEllipsisWorkAreaEx(TypeTreeHandle, const char16_t* path, uint16_t context);
WEFT_EXPORT uint16_t* GetEllipsisWorkArea(TypeTreeHandle, const char* path, uint16_t context);

/// A new block: the name of an object, from the innermost one out to its card, without the parts in its middle that
/// rules can do without, as in "Amount:.:In" for "Amount:Line:Order:In". `found`, unless null, gets the object's type
/// when something was left out, else that of the group that it is a component of.
WEFT_EXPORT char16_t* ShortenObjectNameEx(TypeTreeHandle, const char16_t* name, uint16_t cardType, uint16_t* found);
WEFT_EXPORT char* ShortenObjectName(TypeTreeHandle, const char* name, uint16_t cardType, uint16_t* found);

// ---- Editing types ----------------------------------------------------------------------------------------------

WEFT_EXPORT uint16_t IsSubTypeLegalEx(TypeTreeHandle, uint16_t parent, const char16_t* name);
WEFT_EXPORT uint16_t IsSubTypeLegal(TypeTreeHandle, uint16_t parent, const char* name);
WEFT_EXPORT uint16_t AddTypeEx(TypeTreeHandle, uint16_t parent, const char16_t* name, uint8_t typeClass);
WEFT_EXPORT uint16_t AddType(TypeTreeHandle, uint16_t parent, const char* name, uint8_t typeClass);
/// With byOrder the target is the parent, else a sibling of the new type.
WEFT_EXPORT uint16_t InsertTypeEx(TypeTreeHandle, uint16_t target, TypeTreeHandle modelTree, uint16_t model,
                                  const char16_t* name, int byOrder, int before);
WEFT_EXPORT uint16_t InsertType(TypeTreeHandle, uint16_t target, TypeTreeHandle modelTree, uint16_t model,
                                const char* name, int byOrder, int before);
/// mode: 0 the type, 1 with its subtypes, 2 the subtypes and components only, else the components only.
WEFT_EXPORT uint16_t CopyType(TypeTreeHandle, uint16_t target, TypeTreeHandle sourceTree, uint16_t source,
                              uint16_t mode, int byOrder, int before);
WEFT_EXPORT uint16_t MergeType(TypeTreeHandle target, TypeTreeHandle sourceTree, uint16_t source, uint8_t subtypes);
/// Answers the moved type's number less one.
WEFT_EXPORT uint16_t MoveType(TypeTreeHandle, uint16_t destination, uint16_t moved, int into, int before);
WEFT_EXPORT uint16_t RenameTypeEx(TypeTreeHandle, uint16_t type, const char16_t* name);
WEFT_EXPORT uint16_t RenameType(TypeTreeHandle, uint16_t type, const char* name);
WEFT_EXPORT uint16_t DeleteType(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t FreeItem(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t FreeGroup(TypeTreeHandle, uint16_t type);

// ---- Components -------------------------------------------------------------------------------------------------

WEFT_EXPORT uint16_t GetComponentCount(TypeTreeHandle, uint16_t group);
WEFT_EXPORT int GetComponentEx(TypeTreeHandle, uint16_t group, uint16_t position, StructComponentEx*);
WEFT_EXPORT int GetComponent(TypeTreeHandle, uint16_t group, uint16_t position, StructComponent*);
WEFT_EXPORT int SetComponentEx(TypeTreeHandle, uint16_t group, uint16_t position, const StructComponentEx*);
WEFT_EXPORT int SetComponent(TypeTreeHandle, uint16_t group, uint16_t position, const StructComponent*);
/// resolve: a name that fits no type near the group may be the full name of a type.
WEFT_EXPORT int AddComponentEx(TypeTreeHandle, uint16_t group, const StructComponentEx*, int resolve);
WEFT_EXPORT int AddComponent(TypeTreeHandle, uint16_t group, const StructComponent*, int resolve);
WEFT_EXPORT int InsertComponentEx(TypeTreeHandle, uint16_t group, uint16_t position, const StructComponentEx*);
WEFT_EXPORT int InsertComponent(TypeTreeHandle, uint16_t group, uint16_t position, const StructComponent*);
WEFT_EXPORT int DeleteComponent(TypeTreeHandle, uint16_t group, uint16_t position);
WEFT_EXPORT int DeleteComponentList(TypeTreeHandle, uint16_t group);
WEFT_EXPORT int IsComponentLegal(TypeTreeHandle, uint16_t group, uint16_t candidate);
/// Answers the bytes of the name with its zero, negated when it was cut; the buffer holds capacity + 1 characters.
WEFT_EXPORT int32_t GetComponentNameEx(TypeTreeHandle, uint16_t group, uint16_t type, char16_t* buffer,
                                       uint16_t capacity);
WEFT_EXPORT int32_t GetComponentName(TypeTreeHandle, uint16_t group, uint16_t type, char* buffer, uint16_t capacity);
WEFT_EXPORT uint16_t GetTypeHandleFromComponentEx(TypeTreeHandle, uint16_t group, const char16_t* name, int check);
WEFT_EXPORT uint16_t GetTypeHandleFromComponent(TypeTreeHandle, uint16_t group, const char* name, int check);
WEFT_EXPORT uint16_t GetTypeHandleFromStringEx(TypeTreeHandle, const char16_t* fullName, uint16_t* types,
                                               uint16_t capacity);
WEFT_EXPORT uint16_t GetTypeHandleFromString(TypeTreeHandle, const char* fullName, uint16_t* types, uint16_t capacity);
/// The buffer holds at least 8192 characters; the length out counts characters (bytes in the narrow form).
WEFT_EXPORT int GetRelativeTypeNameEx(TypeTreeHandle, uint16_t reference, uint16_t type, char16_t* buffer,
                                      uint16_t* length);
WEFT_EXPORT int GetRelativeTypeName(TypeTreeHandle, uint16_t reference, uint16_t type, char* buffer, uint16_t* length);

/// Answers the size of the compiled rule and hands out a block that holds it.
WEFT_EXPORT uint16_t GetParsedRule(TypeTreeHandle, uint16_t group, uint16_t position, uint8_t** rule);
/// 0: every name of the rule denotes a type; 1: no parsed rule; 2 to 4: a name does not.
WEFT_EXPORT uint16_t TestRuleEx(TypeTreeHandle, RuleTestRecordEx*);
WEFT_EXPORT uint16_t TestRule(TypeTreeHandle, RuleTestRecord*);

// ---- Syntax objects and properties ------------------------------------------------------------------------------

WEFT_EXPORT int GetControlEx(TypeTreeHandle, uint16_t type, uint16_t kind, StructControlCharEx*);
WEFT_EXPORT int GetControl(TypeTreeHandle, uint16_t type, uint16_t kind, StructControlChar*);
WEFT_EXPORT int SetControlEx(TypeTreeHandle, uint16_t type, uint16_t kind, const StructControlCharEx*);
WEFT_EXPORT int SetControl(TypeTreeHandle, uint16_t type, uint16_t kind, const StructControlChar*);
WEFT_EXPORT int ClearSyntax(TypeTreeHandle, uint16_t type, uint16_t kind);
WEFT_EXPORT int IsSyntaxLegal(TypeTreeHandle, uint16_t type, uint16_t candidate, uint16_t kind);
WEFT_EXPORT uint16_t GetSyntaxLengthEx(char16_t* text, uint16_t count);
WEFT_EXPORT uint16_t GetSyntaxLength(const char* text, uint16_t count);

WEFT_EXPORT int GetTextAttributesEx(TypeTreeHandle, uint16_t type, StructTextAttributesEx*);
WEFT_EXPORT int GetTextAttributes(TypeTreeHandle, uint16_t type, StructTextAttributes*);
WEFT_EXPORT int SetTextAttributesEx(TypeTreeHandle, uint16_t type, const StructTextAttributesEx*);
WEFT_EXPORT int SetTextAttributes(TypeTreeHandle, uint16_t type, const StructTextAttributes*);
WEFT_EXPORT int GetNumberAttributesEx(TypeTreeHandle, uint16_t type, StructNumberAttributesEx*);
WEFT_EXPORT int GetNumberAttributes(TypeTreeHandle, uint16_t type, StructNumberAttributes*);
WEFT_EXPORT int SetNumberAttributesEx(TypeTreeHandle, uint16_t type, const StructNumberAttributesEx*);
WEFT_EXPORT int SetNumberAttributes(TypeTreeHandle, uint16_t type, const StructNumberAttributes*);
WEFT_EXPORT int GetDateTimeAttributesEx(TypeTreeHandle, uint16_t type, StructDateTimeAttributesEx*);
WEFT_EXPORT int GetDateTimeAttributes(TypeTreeHandle, uint16_t type, StructDateTimeAttributes*);
WEFT_EXPORT int SetDateTimeAttributesEx(TypeTreeHandle, uint16_t type, const StructDateTimeAttributesEx*);
WEFT_EXPORT int SetDateTimeAttributes(TypeTreeHandle, uint16_t type, const StructDateTimeAttributes*);
WEFT_EXPORT uint16_t DTLength(TypeTreeHandle, uint16_t type);
WEFT_EXPORT int GetSyntaxAttributesEx(TypeTreeHandle, uint16_t type, StructSyntaxAttributesEx*);
WEFT_EXPORT int GetSyntaxAttributes(TypeTreeHandle, uint16_t type, StructSyntaxAttributes*);
WEFT_EXPORT int SetSyntaxAttributesEx(TypeTreeHandle, uint16_t type, const StructSyntaxAttributesEx*);
WEFT_EXPORT int SetSyntaxAttributes(TypeTreeHandle, uint16_t type, const StructSyntaxAttributes*);
WEFT_EXPORT int GetDelimitedAttributesEx(TypeTreeHandle, uint16_t type, StructDelimitedAttributesEx*);
WEFT_EXPORT int GetDelimitedAttributes(TypeTreeHandle, uint16_t type, StructDelimitedAttributes*);
WEFT_EXPORT int SetDelimitedAttributesEx(TypeTreeHandle, uint16_t type, const StructDelimitedAttributesEx*);
WEFT_EXPORT int SetDelimitedAttributes(TypeTreeHandle, uint16_t type, const StructDelimitedAttributes*);
WEFT_EXPORT int GetImpliedAttributesEx(TypeTreeHandle, uint16_t type, StructImpliedAttributesEx*);
WEFT_EXPORT int GetImpliedAttributes(TypeTreeHandle, uint16_t type, StructImpliedAttributes*);
WEFT_EXPORT int SetImpliedAttributesEx(TypeTreeHandle, uint16_t type, const StructImpliedAttributesEx*);
WEFT_EXPORT int SetImpliedAttributes(TypeTreeHandle, uint16_t type, const StructImpliedAttributes*);
WEFT_EXPORT int SetFixedAttributes(TypeTreeHandle, uint16_t type);
WEFT_EXPORT int GetLanguageAttributes(TypeTreeHandle, StructLanguageAttributes*);
WEFT_EXPORT int GetXmlAttributes(TypeTreeHandle, uint16_t type, StructXmlAttributes*);
WEFT_EXPORT int SetXmlAttributes(TypeTreeHandle, uint16_t type, const StructXmlAttributes*);

// ---- Restriction values -----------------------------------------------------------------------------------------

WEFT_EXPORT uint16_t GetMemberCount(TypeTreeHandle, uint16_t type);
WEFT_EXPORT int GetMemberEx(TypeTreeHandle, uint16_t type, uint16_t position, StructMemberEx*);
WEFT_EXPORT int GetMember(TypeTreeHandle, uint16_t type, uint16_t position, StructMember*);
WEFT_EXPORT int SetMemberEx(TypeTreeHandle, uint16_t type, uint16_t position, const StructMemberEx*);
WEFT_EXPORT int SetMember(TypeTreeHandle, uint16_t type, uint16_t position, const StructMember*);
WEFT_EXPORT int AddMemberEx(TypeTreeHandle, uint16_t type, const StructMemberEx*);
WEFT_EXPORT int AddMember(TypeTreeHandle, uint16_t type, const StructMember*);
WEFT_EXPORT int DeleteMember(TypeTreeHandle, uint16_t type, uint16_t position);
WEFT_EXPORT int DeleteMemberList(TypeTreeHandle, uint16_t type);
/// The position of the value, 0xFFFF when the type has no such value.
WEFT_EXPORT uint16_t GetMemberIndexEx(TypeTreeHandle, uint16_t type, const char16_t* value, uint32_t unused);
WEFT_EXPORT uint16_t GetMemberIndex(TypeTreeHandle, uint16_t type, const char* value, uint32_t unused);

// ---- Names of languages and character sets; buffers take the whole name -----------------------------------------

WEFT_EXPORT uint8_t GetbyLocale(const char* name);
WEFT_EXPORT char16_t* GetStringLocaleW(uint8_t code, char16_t* buffer);
WEFT_EXPORT char* GetStringLocale(uint8_t code, char* buffer);
WEFT_EXPORT uint8_t GetbyCharSet(const char* name);
WEFT_EXPORT char16_t* GetStringCharSetW(uint8_t code, char16_t* buffer);
WEFT_EXPORT char* GetStringCharSet(uint8_t code, char* buffer);

// ---- Analysis and scripts ---------------------------------------------------------------------------------------

/// 1 when no error was found. The report lies beside the tree, with the extension ".dbe".
WEFT_EXPORT int ValidateTypeDB(TypeTreeHandle, AnalyzeCallback, uint32_t flags, void* callbackData);
/// Writes the type and all below it, type 1 the whole tree, as a script. The file is the number of an open file
/// (weft::File::Handle), which stays open.
WEFT_EXPORT int MakeMTS(int file, TypeTreeHandle, uint16_t type);

// ---- XML schemas ------------------------------------------------------------------------------------------------
// A schema opens like any tree. The registry that reads schemas may keep a tree itself, under a handle below 598. The
// entries above come here for such a tree. Sizes are characters with the zero, or bytes.

WEFT_EXPORT TypeTreeHandle __OpenTypeDBEx(const char16_t* path, uint32_t unused);
WEFT_EXPORT int __CloseTypeDB(TypeTreeHandle);
WEFT_EXPORT uint16_t __TDBGetLastError(TypeTreeHandle);
WEFT_EXPORT uint16_t __TDBGetLastWarning(TypeTreeHandle);
WEFT_EXPORT void __TDBGetErrorMessage(uint32_t code, char16_t* buffer, uint32_t bytes);
WEFT_EXPORT void __TDBGetWarningMessage(uint32_t code, char16_t* buffer, uint32_t bytes);
WEFT_EXPORT uint16_t __GetRootTypeHandle(TypeTreeHandle);
WEFT_EXPORT uint16_t __GetMaxHType(TypeTreeHandle);
WEFT_EXPORT uint16_t __GetTypeCount(TypeTreeHandle);
WEFT_EXPORT uint16_t __GetSubTypeCount(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t __GetCommentHandle(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t __GetComponentCount(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t __GetParentType(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t __GetFirstSubType(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t __GetNextSiblingType(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t __GetMemberCount(TypeTreeHandle, uint16_t type);
WEFT_EXPORT uint16_t __GetTypeHandleEx(TypeTreeHandle, const char16_t* path);
WEFT_EXPORT uint16_t __GetTypeHandleFromComponentEx(TypeTreeHandle, uint16_t group, const char16_t* name, int check);
/// Answers the bytes of the name with its zero.
WEFT_EXPORT int32_t __GetComponentName(TypeTreeHandle, uint16_t type, uint16_t position, char16_t* buffer);
WEFT_EXPORT char16_t* __GetTypeNameEx(TypeTreeHandle, uint16_t type, char16_t* buffer, uint16_t capacity);
WEFT_EXPORT char16_t* __GetPathNameEx(TypeTreeHandle, uint16_t type, char16_t* buffer, uint16_t capacity);
WEFT_EXPORT char16_t* __GetReversePathNameEx(TypeTreeHandle, uint16_t type, char16_t* buffer, uint16_t capacity);
/// Answers the bytes of the text, negated when it was cut.
WEFT_EXPORT int32_t __GetTypeStringEx(TypeTreeHandle, uint16_t type, uint16_t kind, char16_t* buffer, uint32_t bytes,
                                      uint8_t isBigEndian);
/// A block that is too small, or null, becomes one that holds the bytes (formats/xml_type_info.h); answers how many.
WEFT_EXPORT int32_t __GetTypeXmlNames(TypeTreeHandle, uint16_t type, uint8_t** block, uint32_t capacity,
                                      uint8_t isBigEndian);
WEFT_EXPORT int __GetTypeInfo(TypeTreeHandle, uint16_t type, StructTypeInfo*);
WEFT_EXPORT int __GetComponentEx(TypeTreeHandle, uint16_t type, uint16_t position, StructComponentEx*);
WEFT_EXPORT int __GetMemberEx(TypeTreeHandle, uint16_t type, uint16_t position, StructMemberEx*);
WEFT_EXPORT int __GetTextAttributesEx(TypeTreeHandle, uint16_t type, StructTextAttributesEx*);
WEFT_EXPORT int __GetNumberAttributesEx(TypeTreeHandle, uint16_t type, StructNumberAttributesEx*);
WEFT_EXPORT int __GetDateTimeAttributesEx(TypeTreeHandle, uint16_t type, StructDateTimeAttributesEx*);
WEFT_EXPORT int __GetImpliedAttributesEx(TypeTreeHandle, uint16_t type, StructImpliedAttributesEx*);
WEFT_EXPORT int __GetControlEx(TypeTreeHandle, uint16_t type, uint16_t kind, StructControlCharEx*);  ///< always 0

}  // extern "C"
