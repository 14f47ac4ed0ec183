// Natives of Typesdb: type trees, their types and what these are made of.

#include <array>

#include "com_korvane_skyloom_vrx_typesdb_Typesdb.h"
#include "design/mapcheck/mapcheck.h"
#include "design/treestore/treestore.h"
#include "host/texts.h"
#include "java/studiolink/native.h"
#include "java/studiolink/records.h"

using namespace weft;
using namespace weft::studio;

// Gives Java the type tree library: simple calls are forwarded, and the others convert texts and
// records on the way. Texts come back through TextOf, which lends the library a buffer and makes a
// Java string of what it finds there. Records go through GetRecord and SetRecord, which copy
// between a native structure and a Java object by a table of RecordField entries and a set of
// starting values. ValidateTypeDB works the other way round: the library calls back, and a Java
// listener hears of the progress.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_typesdb_Typesdb_##name

// ----------------------------------------------------------------------------------------------------------- Passed on

FORWARD(CreateTypeDB)
FORWARD(OpenTypeDB)
FORWARD(SaveTypeDB)
FORWARD_TO(MakeMTS, WriteTreeScript)
FORWARD(CloseTypeDB)
FORWARD(JustCompress)
FORWARD(GetDBChangedFlag)
FORWARD(DBAnalyzedOK)
FORWARD(GetPartitionInfo)

FORWARD(GetRootTypeHandle)
FORWARD(GetTypeCount)
FORWARD(GetMaxHType)
FORWARD(GetFirstSubType)
FORWARD(GetNextSiblingType)
FORWARD(GetPrevSiblingType)
FORWARD(GetParentType)
FORWARD(GetSubTypeCount)
FORWARD(GetTypeHandle)
FORWARD(GetCommentHandle)

FORWARD(IsSubTypeLegal)
FORWARD(AddType)
FORWARD(InsertType)
FORWARD(CopyType)
FORWARD(MergeType)
FORWARD(MoveType)
FORWARD(RenameType)
FORWARD(DeleteType)
FORWARD(ToggleType)
FORWARD(FreeGroup)
FORWARD(FreeItem)
FORWARD(GetTypeStringLen)
FORWARD(SetTypeString)
FORWARD(TestINFunc)
FORWARD(DTLength)

FORWARD(GetComponentCount)
FORWARD(DeleteComponent)
FORWARD(DeleteComponentList)
FORWARD(IsComponentLegal)
FORWARD(GetTypeHandleFromComponent)
FORWARD(GetMemberCount)
FORWARD(DeleteMember)
FORWARD(DeleteMemberList)

FORWARD(ClearSyntax)
FORWARD(IsSyntaxLegal)
FORWARD(GetSyntaxLength)
FORWARD(SetFixedAttributes)
FORWARD(GetbyLocale)
FORWARD(GetbyCharSet)

// ------------------------------------------------------------------------------------------------ Texts that come back

namespace {

// In characters, without the closing zero. It's the largest value of a jshort, so a length up to
// it fits the natives that answer with one, and also the uint16_t in which the library takes
// sizes.
constexpr size_t kLongest = 32'767;

/// What `fill` puts into a buffer of UTF-16; empty when it puts nothing.
template <class Fill>
jstring TextOf(JNIEnv* env, Fill fill) {
    // The buffer starts as zeros and is one longer than the size that fill is told. So a call that
    // writes nothing gives an empty text, and one that uses all 32,767 places still has a zero
    // behind it.
    return InNative([&] {
        std::u16string buffer(kLongest + 1, u'\0');
        fill(buffer.data(), static_cast<uint16_t>(kLongest));
        return ToJavaText(env, TextView(buffer.c_str()));
    });
}

// Handles have 16 bits in the library but come from Java as jint. The upper bits are dropped, so
// 65,537 would become 1.
uint16_t TypeOf(jint type) {
    return static_cast<uint16_t>(type);
}
TypeTreeHandle TreeOf(jlong tree) {
    return TypeTreeHandle(tree);
}

}  // namespace

jstring NATIVE(GetTreeFileName)(JNIEnv* env, jclass, jlong tree, jint, jint) {
    return TextOf(env, [&](char16_t* text, uint16_t size) { GetTreeFileNameEx(TreeOf(tree), text, size); });
}

jboolean NATIVE(IsTreeXMLSchema)(JNIEnv*, jclass, jlong tree) {
    return InNative([&]() -> jboolean {
        // Zeros, so that after a refused GetTypeInfo the answer rests on document type 0 and not
        // on whatever the stack held.
        StructTypeInfo root{};
        GetTypeInfo(TreeOf(tree), GetRootTypeHandle(TreeOf(tree)), &root);
        return root.wDocumentType >= kFirstSchemaDocument;
    });
}

namespace {
// Links the two natives that follow: TDBGetLastError is given a tree but TDBGetErrorMessage isn't,
// so the error is kept from one call to the next. It's kept for each thread, so both calls have to
// come on the same one to belong together.
thread_local uint16_t toldError = kTreeErrorNone;
}

jint NATIVE(TDBGetLastError)(JNIEnv*, jclass, jlong tree) {
    // kTreeErrorNone is kept as well; it makes the next TDBGetErrorMessage ask for the error that
    // belongs to no tree.
    return InNative([&] { return jint(toldError = TDBGetLastError(TreeOf(tree))); });
}

/// The text of the error that this thread was told last, else of the last one that belongs to no tree.
jstring NATIVE(TDBGetErrorMessage)(JNIEnv* env, jclass) {
    return TextOf(env, [](char16_t* text, uint16_t size) {
        const uint16_t error = toldError != kTreeErrorNone ? toldError : TDBGetLastError(0);
        // The size goes over in bytes here and not in characters: 32,767 times 2 is 65,534.
        TDBGetErrorMessageEx(error, text, size * sizeof *text);
    });
}

jstring NATIVE(GetTypeName)(JNIEnv* env, jclass, jlong tree, jint type, jint, jint) {
    return TextOf(env, [&](char16_t* text, uint16_t size) { GetTypeNameEx(TreeOf(tree), TypeOf(type), text, size); });
}

jstring NATIVE(GetPathName)(JNIEnv* env, jclass, jlong tree, jint type, jint, jint) {
    return TextOf(env, [&](char16_t* text, uint16_t size) { GetPathNameEx(TreeOf(tree), TypeOf(type), text, size); });
}

jstring NATIVE(GetReversePathName)(JNIEnv* env, jclass, jlong tree, jint type, jint, jint) {
    return TextOf(env,
                  [&](char16_t* text, uint16_t size) { GetReversePathNameEx(TreeOf(tree), TypeOf(type), text, size); });
}

jstring NATIVE(GetRelativeTypeName)(JNIEnv* env, jclass, jlong tree, jint reference, jint type, jint) {
    // The library isn't told a size here, so what it writes has to fit the buffer of TextOf.
    // length is only there because the call wants it; the text is read up to its closing zero.
    return TextOf(env, [&](char16_t* text, uint16_t) {
        uint16_t length = 0;
        GetRelativeTypeNameEx(TreeOf(tree), TypeOf(reference), TypeOf(type), text, &length);
    });
}

jstring NATIVE(GetTypeString)(JNIEnv* env, jclass, jlong tree, jint type, jshort which, jint, jint) {
    return TextOf(env, [&](char16_t* text, uint16_t size) {
        GetTypeStringEx(TreeOf(tree), TypeOf(type), static_cast<uint16_t>(which), text, size);
    });
}

jstring NATIVE(GetStringLocale)(JNIEnv* env, jclass, jbyte code) {
    // A jbyte is signed: code 200 arrives as -56, and the cast makes it 200 again.
    return TextOf(env, [&](char16_t* text, uint16_t) { GetStringLocaleW(static_cast<uint8_t>(code), text); });
}

jstring NATIVE(GetStringCharSet)(JNIEnv* env, jclass, jbyte code) {
    return TextOf(env, [&](char16_t* text, uint16_t) { GetStringCharSetW(static_cast<uint8_t>(code), text); });
}

/// Only how long the name is.
jshort NATIVE(GetComponentName)(JNIEnv*, jclass, jlong tree, jint group, jshort component, jint, jshort size) {
    return InNative([&] {
        std::string buffer(kLongest + 1, '\0');
        // The size from Java is cut to what the buffer holds. The cast to unsigned comes first, so
        // a negative size counts as a large one: -1 becomes 65,535 and then 32,767.
        return jshort(GetComponentName(TreeOf(tree), TypeOf(group), static_cast<uint16_t>(component), buffer.data(),
                                       std::min(static_cast<uint16_t>(size), static_cast<uint16_t>(kLongest))));
    });
}

jshort NATIVE(GetMemberIndex)(JNIEnv* env, jclass, jlong tree, jint type, jstring member) {
    return InNative([&] {
        const std::string text = FromJavaText(env, member);
        // The size is that of the converted text in bytes, which can differ from the number of
        // characters in the Java string.
        return jshort(GetMemberIndex(TreeOf(tree), TypeOf(type), text.c_str(), static_cast<uint32_t>(text.size())));
    });
}

jstring NATIVE(ShortenTypeName)(JNIEnv* env, jclass, jstring name, jlong tree, jint, jint cardType) {
    return InNative([&]() -> jstring {
        if (!name) return nullptr;
        // The library hands the text over, and the Block owns it until the native returns, after
        // the Java string was made. When no text comes, Java gets null.
        const Block text =
            Block::Adopt(ShortenObjectName(TreeOf(tree), FromJavaText(env, name).c_str(), TypeOf(cardType), nullptr));
        return text ? ToJavaText(env, text.As<char>()) : nullptr;
    });
}

// Makes the same library call as ShortenTypeName, but for the type that is reported through the
// last argument; the text is taken over only to be let go. The answer is 0 without a name, and
// when the call reports no type.
jint NATIVE(ShortenType)(JNIEnv* env, jclass, jstring name, jlong tree, jint, jint cardType) {
    return InNative([&]() -> jint {
        uint16_t found = 0;
        if (name)
            Block::Adopt(ShortenObjectName(TreeOf(tree), FromJavaText(env, name).c_str(), TypeOf(cardType), &found));
        return found;
    });
}

/// The first type of this name and how many there are; null when there is none.
jintArray NATIVE(GetTypeHandleFromString)(JNIEnv* env, jclass, jlong tree, jstring path) {
    return InNative([&]() -> jintArray {
        uint16_t first = 0;
        // The 1 is the room for handles, while the count covers all matches: with three types of
        // this name Java gets the first handle and 3.
        const uint16_t count = GetTypeHandleFromString(TreeOf(tree), JavaTextArgument(env, path), &first, 1);
        if (count == 0) return nullptr;
        const std::array<jint, 2> found = {first, count};
        const jintArray answer = env->NewIntArray(jsize(found.size()));
        // NewIntArray gives null when memory runs out, with a Java exception pending. The array
        // must not be filled then, and the null goes back to Java.
        if (answer) env->SetIntArrayRegion(answer, 0, jsize(found.size()), found.data());
        return answer;
    });
}

// -------------------------------------------------------------------------------- Those that are there for old callers

jint NATIVE(GetLastSubType)(JNIEnv*, jclass, jlong, jint) {
    return 0;
}
jbyte NATIVE(GetbyLocaleW)(JNIEnv*, jclass, jint) {
    return 0;
}
jbyte NATIVE(GetbyCharSetW)(JNIEnv*, jclass, jint) {
    return 0;
}
jstring NATIVE(GetStringLocaleW)(JNIEnv*, jclass, jint, jint) {
    return nullptr;
}
jstring NATIVE(GetStringCharSetW)(JNIEnv*, jclass, jint, jint) {
    return nullptr;
}

// ------------------------------------------------------------------------------------------------------------ Analysis

namespace {

// What Java hears with each status; kFinding is added only when there is an error text. They are
// two tables so that a status without a finding leaves hType, wCompIndex and lpszError of the new
// Java object as its constructor set them.
constexpr RecordField kProgress[] = {
    NUMBER(AnalyzeState, nWarnings), NUMBER(AnalyzeState, nErrors),
    NUMBER(AnalyzeState, wCurTask),  NUMBER(AnalyzeState, wTaskCount),
    NUMBER(AnalyzeState, wCurItem),  NUMBER(AnalyzeState, wItemCount),
    FLAG(AnalyzeState, bError),      WIDE_TEXT(AnalyzeState, lpszCurrentTask),
};
constexpr RecordField kFinding[] = {NUMBER(AnalyzeState, hType), NUMBER(AnalyzeState, wCompIndex),
                                    WIDE_TEXT(AnalyzeState, lpszError)};

// What the analysis carries along as callback data. It holds the JNIEnv and a local reference from
// the call of ValidateTypeDB, so it's good only on that thread and until that call returns.
struct Listener {
    JNIEnv* env;
    jobject object;

    /// Stops the analysis unless the object says that it goes on; whatever fails afterwards changes nothing.
    bool Hears(AnalyzeState& state) const {
        // The analysis runs inside InNative. The lock is let go while Java is told, so that the
        // listener and other threads can call natives that need it.
        const Unlocked unlocked;
        // Starts as true, so that an exception before bStopAnalysis was read counts as a stop.
        bool stops = true;
        try {
            JavaFrame java(env);
            stops = java.Get<bool>(object, "bStopAnalysis", "Z");
            if (stops) return false;
            const jmethodID show =
                java.Method(object, "showStatus", "(Lcom/korvane/skyloom/vrx/typesdb/AnalyzeState;)V");
            const jobject told = java.New(java.Class("com/korvane/skyloom/vrx/typesdb/AnalyzeState"), "()V");
            RecordTexts::Write(java, told, &state, kProgress);
            if (state.lpszError) RecordTexts::Write(java, told, &state, kFinding);
            if (state.lpszError) state.lpszError = u"";  // told once
            java.Call(object, show, told);
        } catch (const JavaError&) {
        }
        return !stops;
    }
};

// The library calls a plain function, so the Listener has to come through pCallbackData. The bool
// becomes 1 to go on and 0 to stop.
int TellListener(AnalyzeState* state) {
    return static_cast<Listener*>(state->pCallbackData)->Hears(*state);
}

}  // namespace

jboolean NATIVE(ValidateTypeDB)(JNIEnv* env, jclass, jlong tree, jobject listener, jint options) {
    return InNative([&]() -> jboolean {
        // Stays on the stack for the whole analysis, which is why its address can serve as
        // callback data. Without a listener both the callback and the data are null, and the
        // analysis runs to its end unheard.
        Listener told{env, listener};
        return ValidateTypeDB(TreeOf(tree), listener ? TellListener : nullptr, static_cast<uint32_t>(options),
                              listener ? &told : nullptr) != 0;
    });
}

// ------------------------------------------------------------------------------------------------------------- Records

namespace {

// Starts with the L of a JNI type signature; each use adds the class and the semicolon, as in
// TYPESDB "Padattrib;".
#define TYPESDB "Lcom/korvane/skyloom/vrx/typesdb/"

// The tables from here on say which members are copied between a structure and its Java object. A
// getter and its setter use the same table, so a line that is added or taken away changes both
// directions.
constexpr RecordField kTypeInfo[] = {
    FLAG(StructTypeInfo, bOpen),         FLAG(StructTypeInfo, bReadOnly),       FLAG(StructTypeInfo, bPartitioned),
    BYTE(StructTypeInfo, byClass),       BYTE(StructTypeInfo, byGroupSubClass), NUMBER(StructTypeInfo, wGroupFormat),
    NUMBER(StructTypeInfo, wItemFormat), BYTE(StructTypeInfo, byItemType),      BYTE(StructTypeInfo, byRestrictionType),
    BYTE(StructTypeInfo, byTypeOrder),   FLAG(StructTypeInfo, bIgnoreCase),     FLAG(StructTypeInfo, bRuleExclude),
    FLAG(StructTypeInfo, bAddTrack),     NUMBER(StructTypeInfo, wDocumentType), NUMBER(StructTypeInfo, wMetadata),
    FLAG(StructTypeInfo, bXmlType),
};
// Only GetTypeInfo starts from these; SetTypeInfo starts from zeros.
constexpr StructTypeInfo kTypeInfoStart{.wGroupFormat = kFormatFixed, .byTypeOrder = kOrderAscending};

constexpr RecordField kXmlAttributes[] = {
    BYTE(StructXmlAttributes, byMixed),
    BYTE(StructXmlAttributes, byFlags),
    BYTE(StructXmlAttributes, byElementForm),
    BYTE(StructXmlAttributes, byAttribForm),
};
constexpr RecordField kWhereUsed[] = {NUMBER(StructWhereUsed, hType), NUMBER(StructWhereUsed, byUsage)};
constexpr RecordField kLanguage[] = {NUMBER(StructLanguageAttributes, byLanguage),
                                     NUMBER(StructLanguageAttributes, byCharSet)};

// The lengths of byInput and byOutput have no lines of their own: TEXT names each length beside
// the text that it belongs to.
constexpr RecordField kControl[] = {
    TEXT(StructControlChar, byInput, nInputLen),
    TEXT(StructControlChar, byOutput, nOutputLen),
    NUMBER(StructControlChar, hType),
    NUMBER(StructControlChar, byLanguage),
    NUMBER(StructControlChar, byCharSet),
    FLAG(StructControlChar, bTypeName),
    FLAG(StructControlChar, bFind),
    FLAG(StructControlChar, bIgnorecase),
    BYTE(StructControlChar, byEmptyFlags),
};
constexpr StructControlChar kControlStart{.byEmptyFlags = 4};

// ccDelimiter is an object of its own in Java, a Controlchar, and is copied by kControl, the same
// table that GetControl and SetControl use for a separate one.
constexpr RecordField kDelimited[] = {
    NESTED(StructDelimitedAttributes, ccDelimiter, TYPESDB "Controlchar;", kControl),
    BYTE(StructDelimitedAttributes, byDelimiterLoc),
    TEXT(StructDelimitedAttributes, lpszComment, nCommentLen),
    NUMBER(StructDelimitedAttributes, hCommentType),
    FLAG(StructDelimitedAttributes, bPlaceHolder),
};
// The nested record needs its starting values named here. Left out, ccDelimiter wouldn't take
// those of kControlStart, such as byEmptyFlags = 4.
constexpr StructDelimitedAttributes kDelimitedStart{
    .ccDelimiter = kControlStart, .byDelimiterLoc = 1, .bPlaceHolder = 1};

constexpr RecordField kImplied[] = {
    TEXT(StructImpliedAttributes, lpszComment, nCommentLen),
    NUMBER(StructImpliedAttributes, hCommentType),
    FLAG(StructImpliedAttributes, bWhiteSpace),
    TEXT(StructImpliedAttributes, lpszWhiteSpace, nWhiteSpaceLen),
    NUMBER(StructImpliedAttributes, byWSCharSet),
};

// The fields of a padding record, written once for the two tables that follow. These differ only
// in the text at the end of the lpbyPad entry: kNumberPad serves number attributes, kPad those of
// texts and dates.
#define PAD_FIELDS(text)                                                                                               \
    {"lpbyPad",                                                                                                        \
     RecordField::Kind::Text,                                                                                          \
     RECORD_PLACE(StructPadAttributes, lpbyPad),                                                                       \
     "nPadLen",                                                                                                        \
     RECORD_PLACE(StructPadAttributes, nPadLen),                                                                       \
     text},                                                                                                            \
        NUMBER(StructPadAttributes, wLength), BYTE(StructPadAttributes, byJustify), BYTE(StructPadAttributes, byFill), \
        NUMBER(StructPadAttributes, byPadFlags), BYTE(StructPadAttributes, byPadUsing)
constexpr RecordField kPad[] = {PAD_FIELDS("<SP>")};
constexpr RecordField kNumberPad[] = {PAD_FIELDS("")};
constexpr StructPadAttributes kPadStart{.byJustify = 2, .byFill = 0x10, .byPadFlags = 0x20, .byPadUsing = 1};
// Differs from kPadStart only in byJustify, which is 1 for numbers and 2 for texts and dates.
constexpr StructPadAttributes kNumberPadStart{.byJustify = 1, .byFill = 0x10, .byPadFlags = 0x20, .byPadUsing = 1};

constexpr RecordField kText[] = {
    NUMBER(StructTextAttributes, wMin),
    NUMBER(StructTextAttributes, wMax),
    NUMBER(StructTextAttributes, wMinBytes),
    NUMBER(StructTextAttributes, wMaxBytes),
    NUMBER(StructTextAttributes, wMinChars),
    NUMBER(StructTextAttributes, wMaxChars),
    NUMBER(StructTextAttributes, byLanguage),
    NUMBER(StructTextAttributes, byCharSet),
    NUMBER(StructTextAttributes, wPresent),
    TEXT(StructTextAttributes, lpbyBuildNone, nBuildNoneLen),
    FLAG(StructTextAttributes, bNoneRequired),
    FLAG(StructTextAttributes, bRelease),
    NUMBER(StructTextAttributes, hReleaseItem),
    TEXT(StructTextAttributes, lpbyReleaseName, nReleaseLen),
    TEXT(StructTextAttributes, lpbyDefault, nDefaultLen),
    NESTED(StructTextAttributes, paPad, TYPESDB "Padattrib;", kPad),
    BYTE(StructTextAttributes, byBidiFlags),
    BYTE(StructTextAttributes, byBidiProperties),
};
constexpr StructTextAttributes kTextStart{.paPad = kPadStart};

constexpr RecordField kSyntax[] = {
    NUMBER(StructSyntaxAttributes, wMin),
    NUMBER(StructSyntaxAttributes, wMax),
    NUMBER(StructSyntaxAttributes, wMinBytes),
    NUMBER(StructSyntaxAttributes, wMaxBytes),
    NUMBER(StructSyntaxAttributes, wMinChars),
    NUMBER(StructSyntaxAttributes, wMaxChars),
    NUMBER(StructSyntaxAttributes, byLanguage),
    NUMBER(StructSyntaxAttributes, byCharSet),
    TEXT(StructSyntaxAttributes, lpbyDefault, nDefaultLen),
};

constexpr RecordField kDateTime[] = {
    NUMBER(StructDateTimeAttributes, byLanguage),
    NUMBER(StructDateTimeAttributes, byCharset),
    {"byDTDString", RecordField::Kind::Codes, RECORD_PLACE(StructDateTimeAttributes, byDTDString), "nDTLen",
     RECORD_PLACE(StructDateTimeAttributes, nDTLen), "\2\6\11"},
    NUMBER(StructDateTimeAttributes, nPresent),
    TEXT(StructDateTimeAttributes, byBuildZero, nBuildZeroLen),
    FLAG(StructDateTimeAttributes, bZeroRequired),
    TEXT(StructDateTimeAttributes, byBuildNone, nBuildNoneLen),
    FLAG(StructDateTimeAttributes, bNoneRequired),
    TEXT(StructDateTimeAttributes, byDefault, nDefaultLen),
    NESTED(StructDateTimeAttributes, padattrib, TYPESDB "Padattrib;", kPad),
};
constexpr StructDateTimeAttributes kDateTimeStart{.padattrib = kPadStart};

// kNumber uses this three times, for ssSignPlus, ssSignMinus and ssSignZero, each of them a
// Signstring object of its own in Java.
constexpr RecordField kSign[] = {TEXT(StructSignString, lpbyLeading, nLeadingLen),
                                 TEXT(StructSignString, lpbyTrailing, nTrailingLen)};
constexpr RecordField kNumber[] = {
    NUMBER(StructNumberAttributes, wMin),
    NUMBER(StructNumberAttributes, wMax),
    NUMBER(StructNumberAttributes, wLeftMin),
    NUMBER(StructNumberAttributes, wLeftMax),
    NUMBER(StructNumberAttributes, wRightMin),
    NUMBER(StructNumberAttributes, wRightMax),
    NUMBER(StructNumberAttributes, wPresent),
    NUMBER(StructNumberAttributes, byLanguage),
    NUMBER(StructNumberAttributes, byCharSet),
    BYTE(StructNumberAttributes, bySign),
    NESTED(StructNumberAttributes, ssSignPlus, TYPESDB "Signstring;", kSign),
    NESTED(StructNumberAttributes, ssSignMinus, TYPESDB "Signstring;", kSign),
    NESTED(StructNumberAttributes, ssSignZero, TYPESDB "Signstring;", kSign),
    BYTE(StructNumberAttributes, bySignFlags),
    TEXT(StructNumberAttributes, lpbyBuildZero, nBuildZeroLen),
    FLAG(StructNumberAttributes, bZeroRequired),
    TEXT(StructNumberAttributes, lpbyBuildNone, nBuildNoneLen),
    FLAG(StructNumberAttributes, bNoneRequired),
    NUMBER(StructNumberAttributes, wNumSepItem),
    NUMBER(StructNumberAttributes, wDecSepItem),
    TEXT(StructNumberAttributes, lpbyNumSep, nNumSepLen),
    TEXT(StructNumberAttributes, lpbyDecSep, nDecSepLen),
    TEXT(StructNumberAttributes, lpbyNumDefault, nNumDefLen),
    TEXT(StructNumberAttributes, lpbyDecDefault, nDecDefLen),
    BYTE(StructNumberAttributes, byNumSepFlags),
    BYTE(StructNumberAttributes, byDecSepFlags),
    TEXT(StructNumberAttributes, lpbyDefault, nDefaultLen),
    NESTED(StructNumberAttributes, paPad, TYPESDB "Padattrib;", kNumberPad),
    BYTE(StructNumberAttributes, byBidiFlags),
};
// The starting values of paPad have to be those for numbers, as kNumber copies that record by
// kNumberPad.
constexpr StructNumberAttributes kNumberStart{.bySign = 4, .paPad = kNumberPadStart};

// For texts whose Java names differ from the members, such as byMember and member; so the names
// and the places are given separately.
#define MEMBER_TEXT(name, member, lengthName, length)                                        \
    {                                                                                        \
        name, RecordField::Kind::InlineText, RECORD_PLACE(StructMember, member), lengthName, \
            RECORD_PLACE(StructMember, length)                                               \
    }
constexpr RecordField kMember[] = {
    MEMBER_TEXT("byMember", member, "nMemberLen", memberLen),
    MEMBER_TEXT("byMember2", member2, "nMember2Len", member2Len),
    MEMBER_TEXT("byDesc", desc, "nDescLen", descLen),
    {"bExcludeLowLimit", RecordField::Kind::Flag, RECORD_PLACE(StructMember, excludeLowLimit)},
    {"bExcludeHighLimit", RecordField::Kind::Flag, RECORD_PLACE(StructMember, excludeHighLimit)},
};

// Shared by the natives that get, add, set and insert a component. nMaxComponent, nMaxRule and
// nMaxPathName are the lengths that go with the three texts.
constexpr RecordField kComponent[] = {
    NUMBER(StructComponent, lMin),
    NUMBER(StructComponent, lMax),
    TEXT(StructComponent, lpszComponent, nMaxComponent),
    TEXT(StructComponent, lpszRule, nMaxRule),
    NUMBER(StructComponent, hType),
    FLAG(StructComponent, bIDFlag),
    FLAG(StructComponent, bRecover),
    FLAG(StructComponent, bSized),
    FLAG(StructComponent, bIncludeSelf),
    FLAG(StructComponent, bInitDistinguish),
    FLAG(StructComponent, bContDistinguish),
    TEXT(StructComponent, lpszPathName, nMaxPathName),
};

/// Java gets the record's starting values even when the library refuses.
template <class Record, class Get>
jboolean GetRecord(JNIEnv* env, jobject object, std::span<const RecordField> fields, const Record& start, Get get) {
    return InNative([&]() -> jboolean {
        JavaRecord<Record> record(fields, start);
        // The answer is kept and not returned at once, since the record is written to the Java
        // object in either case.
        const bool done = get(&record) != 0;
        JavaFrame java(env);
        record.Write(java, object);
        return done;
    });
}

// The way from Java to the library. The record begins with start and Read then takes the object's
// fields, so members that the table doesn't list keep their starting values. lengths tells Read
// where the lengths of the texts come from; only SetMember asks for something other than the
// default.
template <class Record, class Set>
jboolean SetRecord(JNIEnv* env, jobject object, std::span<const RecordField> fields, const Record& start, Set set,
                   TextLengths lengths = TextLengths::OfTexts) {
    return InNative([&]() -> jboolean {
        JavaRecord<Record> record(fields, start);
        JavaFrame java(env);
        // The order matters: when Read fails, set isn't called, and the tree stays as it was.
        return record.Read(java, object, lengths) && set(&record) != 0;
    });
}

}  // namespace

// The natives that get and set the properties of a type.
#define GET_OF_TYPE(native, fields, start)                                                                            \
    jboolean NATIVE(native)(JNIEnv * env, jclass, jlong tree, jint type, jobject object) {                            \
        return GetRecord(env, object, fields, start, [&](auto* r) { return native(TreeOf(tree), TypeOf(type), r); }); \
    }
// Within the body, native names the library's function, because the JNI function itself has the
// longer name that NATIVE makes. auto* lets one macro serve all the record types. There's no way
// to choose the text lengths here, so a setter that needs other ones has to be written out.
#define SET_OF_TYPE(native, fields, start)                                                                            \
    jboolean NATIVE(native)(JNIEnv * env, jclass, jlong tree, jint type, jobject object) {                            \
        return SetRecord(env, object, fields, start, [&](auto* r) { return native(TreeOf(tree), TypeOf(type), r); }); \
    }

// Getter and setter of a pair share their table and starting values, except for StructTypeInfo,
// whose setter starts from zeros. AddMember fits the macro because it needs no index; GetMember
// and SetMember take one and are written out further down.
GET_OF_TYPE(GetTypeInfo, kTypeInfo, kTypeInfoStart)
SET_OF_TYPE(SetTypeInfo, kTypeInfo, StructTypeInfo{})
GET_OF_TYPE(GetTextAttributes, kText, kTextStart)
SET_OF_TYPE(SetTextAttributes, kText, kTextStart)
GET_OF_TYPE(GetSyntaxAttributes, kSyntax, StructSyntaxAttributes{})
SET_OF_TYPE(SetSyntaxAttributes, kSyntax, StructSyntaxAttributes{})
GET_OF_TYPE(GetDateTimeAttributes, kDateTime, kDateTimeStart)
SET_OF_TYPE(SetDateTimeAttributes, kDateTime, kDateTimeStart)
GET_OF_TYPE(GetNumberAttributes, kNumber, kNumberStart)
SET_OF_TYPE(SetNumberAttributes, kNumber, kNumberStart)
GET_OF_TYPE(GetDelimitedAttributes, kDelimited, kDelimitedStart)
SET_OF_TYPE(SetDelimitedAttributes, kDelimited, kDelimitedStart)
GET_OF_TYPE(GetImpliedAttributes, kImplied, StructImpliedAttributes{})
SET_OF_TYPE(SetImpliedAttributes, kImplied, StructImpliedAttributes{})
GET_OF_TYPE(GetXmlAttributes, kXmlAttributes, StructXmlAttributes{})
SET_OF_TYPE(SetXmlAttributes, kXmlAttributes, StructXmlAttributes{})
SET_OF_TYPE(AddMember, kMember, StructMember{})

/// The object stays as it is when there is no such syntax object.
jboolean NATIVE(GetControl)(JNIEnv* env, jclass, jlong tree, jint type, jshort which, jobject object) {
    return InNative([&]() -> jboolean {
        JavaRecord<StructControlChar> record(kControl, kControlStart);
        // Returns before Java is touched. GetRecord wouldn't do here, as it writes the starting
        // values to the object even after a refusal.
        if (!GetControl(TreeOf(tree), TypeOf(type), static_cast<uint16_t>(which), &record)) return false;
        JavaFrame java(env);
        record.Write(java, object);
        return true;
    });
}

jboolean NATIVE(SetControl)(JNIEnv* env, jclass, jlong tree, jint type, jshort which, jobject object) {
    return SetRecord(env, object, kControl, kControlStart, [&](StructControlChar* record) {
        // which goes over unsigned, as the indexes of members and components do: -1 from Java
        // arrives as 65,535.
        return SetControl(TreeOf(tree), TypeOf(type), static_cast<uint16_t>(which), record);
    });
}

jboolean NATIVE(GetMember)(JNIEnv* env, jclass, jlong tree, jint type, jshort index, jobject object) {
    return GetRecord(env, object, kMember, StructMember{}, [&](StructMember* record) {
        return GetMember(TreeOf(tree), TypeOf(type), static_cast<uint16_t>(index), record);
    });
}

jboolean NATIVE(SetMember)(JNIEnv* env, jclass, jlong tree, jint type, jobject object, jshort index) {
    // Uses the same table as AddMember but takes the lengths of the texts from the Java object, so
    // nMemberLen, nMember2Len and nDescLen have to be right there.
    return SetRecord(
        env, object, kMember, StructMember{},
        [&](StructMember* record) {
            return SetMember(TreeOf(tree), TypeOf(type), static_cast<uint16_t>(index), record);
        },
        TextLengths::FromJava);
}

jboolean NATIVE(GetComponent)(JNIEnv* env, jclass, jlong tree, jint group, jshort index, jobject object) {
    return GetRecord(env, object, kComponent, StructComponent{}, [&](StructComponent* record) {
        return GetComponent(TreeOf(tree), TypeOf(group), static_cast<uint16_t>(index), record);
    });
}

jboolean NATIVE(AddComponent)(JNIEnv* env, jclass, jlong tree, jint group, jobject object, jbyte resolve) {
    // Takes no index, unlike SetComponent and InsertComponent; resolve goes to the library as it
    // came.
    return SetRecord(env, object, kComponent, StructComponent{}, [&](StructComponent* record) {
        return AddComponent(TreeOf(tree), TypeOf(group), record, resolve);
    });
}

jboolean NATIVE(SetComponent)(JNIEnv* env, jclass, jlong tree, jint group, jshort index, jobject object) {
    return SetRecord(env, object, kComponent, StructComponent{}, [&](StructComponent* record) {
        return SetComponent(TreeOf(tree), TypeOf(group), static_cast<uint16_t>(index), record);
    });
}

jboolean NATIVE(InsertComponent)(JNIEnv* env, jclass, jlong tree, jint group, jshort index, jobject object) {
    return SetRecord(env, object, kComponent, StructComponent{}, [&](StructComponent* record) {
        return InsertComponent(TreeOf(tree), TypeOf(group), static_cast<uint16_t>(index), record);
    });
}

/// The object carries the search from one call to the next.
jboolean NATIVE(GetWhereUsed)(JNIEnv* env, jclass, jlong tree, jint type, jobject object, jbyte wanted) {
    return InNative([&]() -> jboolean {
        // No starting values are given, because the Java object brings them: the hType and byUsage
        // that the last call wrote there are what this one goes on from.
        JavaRecord<StructWhereUsed> record(kWhereUsed);
        JavaFrame java(env);
        if (!record.Read(java, object)) return false;
        const bool found = GetWhereUsed(TreeOf(tree), TypeOf(type), &record, static_cast<uint8_t>(wanted)) != 0;
        // Written back also when nothing was found, so the object shows the state in which the
        // library left the search.
        record.Write(java, object);
        return found;
    });
}

jboolean NATIVE(GetLanguageAttributes)(JNIEnv* env, jclass, jlong tree, jobject object) {
    // These attributes are asked of the tree alone, so no type is passed.
    return GetRecord(env, object, kLanguage, StructLanguageAttributes{},
                     [&](StructLanguageAttributes* record) { return GetLanguageAttributes(TreeOf(tree), record); });
}
