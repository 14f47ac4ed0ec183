/*
 * Checks the property objects through the C-style qpi functions as well as the C++ classes they
 * work on. Thing offers properties of several types and answers two of them itself through its
 * mapper overrides. Card and Map hang Things into a tree, which the XML functions walk by way of
 * CardBelow and AdapterBelow. Most tests make a call, compare its code with 0 or an error, then
 * read back the value or the name of the function that failed. The last error is shared by all
 * calls of a thread, so that name has to be asked for before another call fails.
 */
#include "platform/objects.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "platform/trace.h"

namespace {

// A null third argument asks for the thread's stored error. Reading it also resets it, so a second
// call in a row no longer gives the same name.
std::string LastFunction() {
    const char *text, *function;
    qpiGetLastError(&text, &function, nullptr);
    return function ? function : "";
}

// Keeps these ids apart from those of the common properties. When two sets hold the same id the
// earlier one answers, so an overlap would hide a property of Thing.
constexpr int kFirst = 1000;
// An id is kFirst plus the position in this list, so the order must match the enum below.
// QPI_OBJECT, for example, stands at position 3 and belongs to kObject, 1003.
constexpr int kTypes[] = {QPI_INTEGER,
                          QPI_TEXT,
                          QPI_BINARY,
                          QPI_OBJECT,
                          QPI_POINTER,
                          QPI_INTEGER | QPI_INDEXED,
                          QPI_POINTER | QPI_INDEXED,
                          QPI_INTEGER | QPI_MAPPED,
                          QPI_TEXT | QPI_MAPPED};
enum { kInteger = kFirst, kText, kBinary, kObject, kPointer, kIntegers, kPointers, kMappedInteger, kMappedText };

/// Keeps two values of its own; the integer accepts only even numbers.
class Thing : public CQpiObject {
  public:
    // The kind is a parameter because the functions judge an object by it. One test passes
    // QPI_KIND_CONNECTION to get a Thing that is refused as XML.
    explicit Thing(int kind = QPI_KIND_ADAPTER) : CQpiObject(kind) {
        NewPropertySet(kFirst, std::size(kTypes), kTypes);
    }
    // Serves reading and writing alike and returns the value that now holds. An odd value throws
    // before number is assigned, so a refused write leaves the old value in place. Other ids go on
    // to the base class.
    int IntegerMapper(int id, int write, int value) override {
        if (id != kMappedInteger) return CQpiObject::IntegerMapper(id, write, value);
        if (write && value % 2) throw CQpiException(QPI_INVALID_ARGUMENT, "Thing::IntegerMapper");
        return write ? number = value : number;
    }
    // The id is ignored because kMappedText is the only mapped text. A write goes to own and
    // leaves store alone; a read fills store from own. On a write text must not be null, as a
    // std::string is assigned from it.
    void TextMapper(int, int write, CQpiString<char>& store, const char* text) override {
        if (write) own = text;
        if (!write) store = own.c_str();
    }
    // The test of mapped properties expects this 7 before anything has been written.
    int number = 7;
    std::string own = "mapped";
};

TEST(Objects, HaveCommonPropertiesAndIds) {
    CQpiObject first(QPI_KIND_MAP), second(QPI_KIND_CARD);
    // Nothing else is created between the two objects, so their ids are neighbours.
    EXPECT_EQ(second.GetID(), first.GetID() + 1);
    EXPECT_STREQ(first.LookupPropertyName(QPI_ERROR_MSG), "ErrorMsg");
    // Ids without a name of their own are called Property. The card's ids 201 and 202 appear under
    // the same name in the XML below.
    EXPECT_STREQ(first.LookupPropertyName(QPI_PARENT), "Property");

    int value;
    EXPECT_EQ(qpiObjectSetError(&first, -13, "x"), 0);
    EXPECT_EQ(qpiPropertyGetInteger(&first, QPI_ERROR_CODE, 0, &value), 0);
    EXPECT_EQ(value, -13);
    EXPECT_EQ(qpiPropertyGetInteger(&first, 7, 0, &value), QPI_INVALID_PROPERTY);
    EXPECT_EQ(LastFunction(), "CQpiObject::FindProperty");

    // Earlier sets and names answer first.
    constexpr int kFive[] = {QPI_TEXT, QPI_TEXT, QPI_TEXT, QPI_TEXT, QPI_TEXT};
    // Id 1 already has a name, so Other is never given out, while id 4 had none and becomes Four.
    constexpr QPI_PROPNAME_ENTRY kNames[] = {{1, "Other"}, {4, "Four"}};
    // The new set covers ids 1 to 5, all texts. QPI_PARENT nevertheless stays an object, and id 5,
    // which the common properties lack, is answered by the new set.
    EXPECT_EQ(qpiObjectNewPropColl(&first, 1, 5, kFive), 0);
    EXPECT_EQ(qpiObjectNewPropNameLookup(&first, kNames, 2), 0);
    EXPECT_EQ(first[QPI_PARENT].GetType(), QPI_OBJECT);
    EXPECT_EQ(first[5].GetType(), QPI_TEXT);
    EXPECT_STREQ(first.LookupPropertyName(1), "ErrorMsg");
    EXPECT_STREQ(first.LookupPropertyName(4), "Four");
}

TEST(Objects, AreCheckedByKind) {
    Thing thing;
    CQpiTrace trace;
    int value;
    EXPECT_EQ(qpiPropertySetInteger(&trace, 0, 0, 1), QPI_INVALID_OBJECT);
    // A null object has two codes: the property functions report QPI_NULL_OBJECT, while the object
    // functions below treat it as a null argument.
    EXPECT_EQ(qpiPropertySetInteger(nullptr, 0, 0, 1), QPI_NULL_OBJECT);
    EXPECT_EQ(qpiObjectGetType(nullptr, &value), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiObjectDestroy(nullptr), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiPropertyGetInteger(&thing, 0, 0, nullptr), QPI_NULL_ARGUMENT);
    // Kind 0 does not narrow the check, so the trace passes here although the property function
    // above refuses it. With a kind given, as in the next line, the kind must match.
    EXPECT_EQ(QpiCheckObjectValid(&trace, 0), 0);
    EXPECT_EQ(QpiCheckObjectValid(&thing, QPI_KIND_CARD), QPI_INVALID_OBJECT);
}

TEST(Properties, KeepValuesOfTheirKind) {
    Thing thing;
    const char* text;
    int length, number;
    void* data;
    QPIOBJ* object;
    // A text that was never set reads as empty, not as null, and the length may be left out.
    EXPECT_EQ(qpiPropertyGetText(&thing, kText, 0, &text, nullptr), 0);
    EXPECT_STREQ(text, "");
    // The count limits what is taken from the source: 3 of the 6 characters. A count of 0, used
    // further down, takes the whole text.
    EXPECT_EQ(qpiPropertySetText(&thing, kText, 0, "abcdef", 3), 0);
    EXPECT_EQ(qpiPropertyGetText(&thing, kText, 0, &text, &length), 0);
    EXPECT_EQ(std::string(text) + std::to_string(length), "abc3");
    // The value begins with a zero byte, so it survives only if the length is used and not a
    // terminator.
    EXPECT_EQ(qpiPropertySetBinary(&thing, kBinary, 0, "\0\1", 2), 0);
    EXPECT_EQ(qpiPropertyGetBinary(&thing, kBinary, 0, &data, &length), 0);
    // Equal bytes make memcmp 0, and the sum is then the length alone.
    EXPECT_EQ(std::memcmp(data, "\0\1", 2) + length, 2);
    // The property gives back the very pointer it was given, even when that is the object holding
    // it.
    EXPECT_EQ(qpiPropertySetObject(&thing, kObject, 0, &thing), 0);
    EXPECT_EQ(qpiPropertyGetObject(&thing, kObject, 0, &object), 0);
    EXPECT_EQ(object, &thing);

    // Values are not converted between types. The function name tells whether the writing or the
    // reading side refused.
    EXPECT_EQ(qpiPropertySetInteger(&thing, kText, 0, 5), QPI_TYPE_MISMATCH);
    EXPECT_EQ(LastFunction(), "CQpiVariant::Set");
    EXPECT_EQ(qpiPropertyGetText(&thing, kInteger, 0, &text, nullptr), QPI_TYPE_MISMATCH);
    EXPECT_EQ(LastFunction(), "CQpiVariant::Get");
    EXPECT_EQ(qpiPropertyGetInteger(&thing, kPointer, 0, &number), QPI_TYPE_MISMATCH);
}

TEST(Properties, AreIndexedByAnyNumber) {
    Thing thing;
    int value = 1, count;
    void* pointer;
    // An index is a key and not a position, so negative and distant numbers need no entries
    // between them.
    EXPECT_EQ(qpiPropertySetInteger(&thing, kIntegers, -4, 9), 0);
    // value starts as 1, so the 0 expected next must have been written by this call. Reading index
    // 600 adds an entry with the default, which together with -4 makes the count 2.
    EXPECT_EQ(qpiPropertyGetInteger(&thing, kIntegers, 600, &value), 0);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(qpiPropertyGetCount(&thing, kIntegers, &count), 0);
    EXPECT_EQ(count, 2) << "reading made one";
    EXPECT_EQ(thing[kIntegers].GetType(), QPI_INTEGER | QPI_INDEXED);
    // Pointers differ from integers here: reading an index that was never set is an error.
    EXPECT_EQ(qpiPropertyGetPtr(&thing, kPointers, 600, &pointer), QPI_INVALID_INDEX);
    // A property without indices counts 0 entries.
    EXPECT_EQ(qpiPropertyGetCount(&thing, kText, &count), 0);
    EXPECT_EQ(count, 0);

    // The copy takes the indexed values along. std::as_const selects the const operator[], and Get
    // without an index throws because an indexed property has no single value.
    CQpiProperty copy = thing[kIntegers];
    EXPECT_EQ(std::as_const(copy)[-4].GetInt(), 9);
    EXPECT_THROW(copy.Get(), CQpiException);
}

TEST(Properties, MayLiveInACallersRecord) {
    Thing thing;
    // The numbers have all bits set, so a wrong width or sign shows at once: 255 for the unsigned
    // byte, -1 for the signed one, 65535 for the word.
    struct {
        uint8_t byte = 255;
        int8_t letter = -1;
        uint16_t word = 0xFFFF;
        char name[4] = "Joe";
    } record;
    CQpiProperty& number = thing[kInteger];
    number.AttachExternalInteger(record.byte);
    EXPECT_EQ(number.GetInt(), 255);
    // The record's byte keeps the low 8 bits: 300 - 256 = 44.
    number.Set(300);
    EXPECT_EQ(record.byte, 44);
    number.AttachExternalInteger(record.letter);
    EXPECT_EQ(static_cast<int>(number), -1);
    // Taken while number is attached to letter. Attaching number to word afterwards must not
    // change what the copy reads.
    CQpiProperty copy = number;
    number.AttachExternalInteger(record.word);
    EXPECT_EQ(number.GetInt(), 0xFFFF);
    EXPECT_EQ(copy.GetInt(), -1) << "on its own";

    const char* text;
    // The buffer has 4 bytes, so three characters and the terminator fill it. Anna would need 5
    // and is refused, since a caller's buffer cannot grow; Bo needs 3 and lands in the record
    // itself.
    EXPECT_EQ(qpiPropertyAttachExternalText(&thing, kText, record.name, sizeof record.name), 0);
    EXPECT_EQ(qpiPropertyGetText(&thing, kText, 0, &text, nullptr), 0);
    EXPECT_STREQ(text, "Joe");
    EXPECT_EQ(qpiPropertySetText(&thing, kText, 0, "Anna", 0), QPI_NOT_RESIZABLE);
    EXPECT_EQ(qpiPropertySetText(&thing, kText, 0, "Bo", 0), 0);
    EXPECT_STREQ(record.name, "Bo");
}

TEST(Properties, MayBeKeptByTheirObject) {
    Thing thing;
    int value;
    const char* text;
    EXPECT_EQ(qpiPropertyGetInteger(&thing, kMappedInteger, 0, &value), 0);
    EXPECT_EQ(value, 7);
    // 3 is odd, so IntegerMapper throws, and the function hands the exception's code to its
    // caller.
    EXPECT_EQ(qpiPropertySetInteger(&thing, kMappedInteger, 0, 3), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiPropertySetText(&thing, kMappedText, 0, "new", 0), 0);
    EXPECT_EQ(qpiPropertyGetText(&thing, kMappedText, 0, &text, nullptr), 0);
    // One new comes from the member and one through the property, so the write reached the object
    // and the read came from it.
    EXPECT_EQ(thing.own + text, "newnew");
}

/// A map with one input card and two output cards, each with an adapter.
class Card : public CQpiObject {
  public:
    // One set of two ids covers both properties, so the id of the direction must directly follow
    // that of the number. Direction 1 means input and 0 output.
    Card(int number, int direction) : CQpiObject(QPI_KIND_CARD) {
        constexpr int kCardTypes[] = {QPI_INTEGER, QPI_INTEGER};
        NewPropertySet(QPI_CARD_NUMBER, 2, kCardTypes);
        (*this)[QPI_CARD_NUMBER] = number;
        (*this)[QPI_CARD_DIRECTION] = direction;
    }
    CQpiObject& AdapterBelow() override { return adapter; }
    Thing adapter;
};

class Map : public CQpiObject {
  public:
    Map() : CQpiObject(QPI_KIND_MAP) {}
    int CountCards(bool isInput) override { return isInput ? 1 : 2; }
    // Numbers start at 1 for each direction. Input 1 is element 0, and outputs 1 and 2 are
    // elements 1 and 2, so the order of cards below must stay as it is. Output 3 throws, which the
    // reading test sees as QPI_NO_SUCH_ITEM.
    CQpiObject& CardBelow(bool isInput, int number) override {
        if (number < 1 || number > CountCards(isInput)) throw CQpiException(QPI_NO_SUCH_ITEM, "Map::CardBelow");
        return cards[isInput ? 0 : number];
    }
    Card cards[3] = {{1, 1}, {1, 0}, {2, 0}};
};

// With recursive 0 the text holds the object alone; with 1 it holds the cards and adapters below
// as well.
std::string ToXml(CQpiObject& object, int recursive) {
    CQpiString<char> text;
    object.GetAllPropertiesXML(text, recursive);
    return text.GetPtr();
}

TEST(PropertiesAsXml, ComeBackTheSame) {
    Map map;
    // Chosen to be hard to carry: markup characters, letters outside ASCII, control characters, a
    // trailing blank and an empty text. XML parsers turn CR LF into LF and XML 1.0 forbids U+0001,
    // so these come back only if they are written in a special form.
    const std::string kTexts[] = {"<a> & \"b\"", "Grüße €\r\n\x01\x7F\u0080\u0085\u2028 end ", ""};
    for (int i = 0; i < 3; ++i) {
        Thing& adapter = map.cards[i].adapter;
        // Gives -1, 0 and 1, so a negative number is written too.
        adapter[kInteger] = i - 1;
        adapter[kText] = kTexts[i].c_str();
        // Set past the property, so the XML gets this value only through TextMapper.
        adapter.own = kTexts[i];
    }
    std::string xml = ToXml(map, 1);
    Map other;
    other.SetPropertiesXML(xml.c_str());
    EXPECT_EQ(ToXml(other, 1), xml);
    // The values are compared one by one as well, because something missing from both texts would
    // not show when the two are compared.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(other.cards[i].adapter[kText].GetText().GetView(), kTexts[i]);
        EXPECT_EQ(other.cards[i].adapter.own, kTexts[i]);
    }
}

TEST(PropertiesAsXml, ServeManyThreadsAtOnce) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // i is captured by value, since the loop changes it while the threads run. Each thread has
        // its own maps, so only state behind the functions is shared.
        threads.emplace_back([i] {
            Map map, other;
            for (int round = 0; round < 20; ++round) {
                EXPECT_EQ(qpiPropertySetInteger(&map, QPI_ERROR_CODE, 0, round * i), 0);
                EXPECT_EQ(qpiPropertySetPropertiesXML(&other, ToXml(map, 1).c_str()), 0);
                EXPECT_EQ(other[QPI_ERROR_CODE].GetInt(), round * i);
                // The element is never closed. The failure must appear as this thread's last error
                // while other threads fail at the same time.
                EXPECT_EQ(qpiPropertySetPropertiesXML(&other, "<Map>"), QPI_XML_LIBRARY_FAILED);
                EXPECT_EQ(LastFunction(), "CQpiObject::SetPropertiesXML");
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST(PropertiesAsXml, HaveOneElementAProperty) {
    Map map;
    // Objects start with these two elements. QPI_PARENT, whose value is an object, gets none.
    constexpr const char* kCommon =
        "<ErrorCode id=\"0\" type=\"int\">0</ErrorCode><ErrorMsg id=\"1\" type=\"text\"></ErrorMsg>";
    EXPECT_EQ(ToXml(map, 0), std::string("<Map>") + kCommon + "</Map>");
    EXPECT_EQ(ToXml(map.cards[2], 0), std::string("<Card direction=\"output\" number=\"2\">") + kCommon +
                                          "<Property id=\"201\" type=\"int\">2</Property>"
                                          "<Property id=\"202\" type=\"int\">0</Property></Card>");
    // The calls pass a start and a count: 1 and 2 choose ids 0 and 1, while 0 and 2 choose 5 and
    // 0, and a map has no property 5.
    constexpr int kIds[] = {5, 0, 1};
    char buffer[200];
    unsigned size = 10;
    qpiSetLastError(-7, "earlier", nullptr, 0);
    // 10 bytes are too few. The call fails but reports the size needed, terminator included, and
    // leaves the last error as it was. The next call passes that size back, which proves it
    // sufficient.
    EXPECT_EQ(qpiPropertyGetPropertiesXML(&map, kIds, 1, 2, buffer, &size), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(LastFunction(), "earlier");
    EXPECT_EQ(size, std::strlen(kCommon) + std::strlen("<Map></Map>") + 1);
    EXPECT_EQ(qpiPropertyGetPropertiesXML(&map, kIds, 1, 2, buffer, &size), 0);
    EXPECT_EQ(buffer, ToXml(map, 0));
    EXPECT_EQ(qpiPropertyGetPropertiesXML(&map, kIds, 0, 2, buffer, &size), QPI_INVALID_PROPERTY);
    Thing connection(QPI_KIND_CONNECTION);
    EXPECT_EQ(qpiPropertyGetAllPropertiesXML(&connection, buffer, &size, 0), QPI_NOT_SUPPORTED);
}

TEST(PropertiesAsXml, AreCheckedWhenRead) {
    Map map;
    // The cases run in this order on one map. Element names match in any case, but the words for
    // direction and type do not. The id picks the property, so a name such as x will do, and a
    // card may be sent to the map without the map around it.
    const struct {
        const char* xml;
        int code;
    } kCases[] = {
        {"<card number='2' direction='output'><x id='0' type='int'>7</x></card>", 0},
        {"<Map><Card number='1' direction='Input'/></Map>", QPI_INVALID_CARD_DIRECTION},
        {"<Card number='-1' direction='input'/>", QPI_INVALID_CARD_NUMBER},
        {"<Card number='3' direction='output'/>", QPI_NO_SUCH_ITEM},
        {"<Adapter/>", QPI_XML_OTHER_OBJECT},
        {"<x id='-1' type='int'>7</x>", QPI_INVALID_PROPERTY_ID},
        {"<x id='0' type='Int'>7</x>", QPI_INVALID_PROPERTY_TYPE},
        {"<x id='0' type='int'>seven</x>", QPI_XML_LIBRARY_FAILED},
        {"<x type='int'>7</x>", QPI_XML_LIBRARY_FAILED},
        {"<x id='99' type='int'>7</x>", QPI_INVALID_PROPERTY},
        {"<Map><x id='0' type='int'>8</x>", QPI_XML_LIBRARY_FAILED},
        {"<!DOCTYPE x [<!ENTITY e '8'>]><x id='0' type='int'>&e;</x>", QPI_XML_LIBRARY_FAILED},
        {"", QPI_XML_LIBRARY_FAILED},
    };
    for (const auto& c : kCases) EXPECT_EQ(qpiPropertySetPropertiesXML(&map, c.xml), c.code) << c.xml;
    // The first case wrote this 7 to output card 2, and none of the refused ones changed it.
    EXPECT_EQ(map.cards[2][QPI_ERROR_CODE].GetInt(), 7);
    // The unclosed text carried an 8 for this property, so it must be found damaged before a value
    // is applied.
    EXPECT_EQ(map[QPI_ERROR_CODE].GetInt(), 0) << "nothing is set from a damaged text";
}

}  // namespace
