// A schema of some hundred elements, and documents of it, half of them damaged: a card is valid exactly when another
// parser says so, and what is written from a valid one is a document of the schema.

#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "tests/host/scratch_folder.h"
#include "tests/schemahandler/workplace.h"
#include "tests/support/checked_java.h"

namespace weft::test {
namespace {

using Random = std::minstd_rand;

// Gives a number from 0 to limit - 1. The limit must not be 0, because it is a divisor.
size_t Below(Random& random, size_t limit) {
    return random() % limit;
}

/// Complex types whose elements are texts or of another of these types.
class RandomSchema {
  public:
    // Draws the whole schema at once: about a third of the types are choices, about half have a
    // group that repeats, and a type has 3 + 0 to 3 + 3, so three to six, elements.
    explicit RandomSchema(Random& random) {
        for (size_t i = 0; i < kTypes; ++i) {
            Type type{Below(random, 3) == 0, Below(random, 2) == 0, {}};
            for (size_t n = 3 + Below(random, 4); n != 0; --n) {
                // About a third of the elements have a complex type, which may be a later one or
                // the type that is being made, so types can contain themselves.
                const size_t inner = Below(random, 3) == 0 ? Below(random, kTypes) : kText;
                const bool isOptional = inner != kText || Below(random, 3) == 0;  // so that documents may end
                // The name joins the number of the type and the position in it: the third element
                // of type 4 is "e4_2". Names are thus unique in the schema, and they begin with
                // "e", by which Damage finds them.
                type.elements.push_back({"e" + std::to_string(i) + "_" + std::to_string(type.elements.size()), inner,
                                         isOptional, Below(random, 3) == 0});
            }
            types_.push_back(std::move(type));
        }
    }

    // Writes type i as "t" and its number, with root being of type t0; Document starts from the
    // same type 0, which keeps the two in step.
    std::string Text() const {
        std::string text =
            "<xs:schema xmlns:xs=\"http://www.w3.org/2001/XMLSchema\">\n<xs:element name=\"root\" type=\"t0\"/>\n";
        for (size_t i = 0; i < types_.size(); ++i) {
            const Type& type = types_[i];
            const std::string group = type.isChoice ? "xs:choice" : "xs:sequence";
            text += "<xs:complexType name=\"t" + std::to_string(i) + "\"><" + group +
                    (type.repeats ? " maxOccurs=\"unbounded\">" : ">");
            for (const Element& element : type.elements) {
                const std::string inner = element.type == kText ? "xs:string" : "t" + std::to_string(element.type);
                text += "<xs:element name=\"" + element.name + "\" type=\"" + inner + "\"" +
                        (element.isOptional ? " minOccurs=\"0\"" : "") +
                        (element.repeats ? " maxOccurs=\"unbounded\"" : "") + "/>";
            }
            // The attribute is named as an element beside it.
            text += "</" + group + "><xs:attribute name=\"" + type.elements[0].name +
                    "\" use=\"required\"/></xs:complexType>\n";
        }
        return text + "</xs:schema>\n";
    }

    std::string Document(Random& random) const {
        std::string text;
        Write("root", 0, 0, random, text);
        return text + "\n";
    }

  private:
    // Types are numbered 0 to 59, so the largest size_t can't be one of them and marks an element
    // that holds text.
    static constexpr size_t kTypes = 60, kText = SIZE_MAX;

    struct Element {
        std::string name;
        size_t type;
        bool isOptional, repeats;
    };
    struct Type {
        bool isChoice, repeats;
        std::vector<Element> elements;
    };

    // Writes one element and calls itself for those inside. It follows the rules that Text puts
    // into the schema, so that a document is valid until Damage changes it.
    void Write(const std::string& name, size_t number, int depth, Random& random, std::string& text) const {
        // From this depth on optional elements are left out. Elements of complex types are always
        // optional, so only required texts remain and the recursion ends.
        constexpr int kDeepest = 6;
        if (number == kText) {
            // Various ways to write text: plain, with an entity, as a character reference, in a
            // CDATA section, divided by a comment, and empty.
            const char* const kTexts[] = {"text", "a &lt; b", "&#233;", "<![CDATA[<x>]]>", "one<!-- -->two", ""};
            text += "<" + name + ">" + kTexts[Below(random, std::size(kTexts))] + "</" + name + ">";
            return;
        }
        const Type& type = types_[number];
        text += "<" + name + " " + type.elements[0].name + "='" + std::to_string(Below(random, 100)) + "'>\n";
        for (size_t round = type.repeats ? 1 + Below(random, 2) : 1; round != 0; --round) {
            // Drawn anew in each round, so a repeated choice may take different elements. If the
            // chosen element is optional and left out, the round is empty, which the schema
            // allows.
            const size_t chosen = Below(random, type.elements.size());
            for (size_t i = 0; i < type.elements.size(); ++i) {
                const Element& element = type.elements[i];
                if (type.isChoice && i != chosen) continue;
                const bool isLeftOut = element.isOptional && (Below(random, 2) == 0 || depth == kDeepest);
                if (isLeftOut) continue;
                for (size_t n = element.repeats ? 1 + Below(random, 2) : 1; n != 0; --n)
                    Write(element.name, element.type, depth + 1, random, text);
            }
        }
        text += "</" + name + ">";
    }

    std::vector<Type> types_;
};

/// Takes away or doubles a text element, or gives one another name.
std::string Damage(std::string document, Random& random) {
    // Searches from a random place on, so that the damage may fall anywhere in the document.
    const size_t from = Below(random, document.size());
    const size_t begin = document.find("<e", from);
    // No element starts behind that place: half of the document is cut off, which leaves root
    // without its end.
    if (begin == document.npos) return document.substr(0, document.size() / 2);
    // The name ends at a blank if the attribute follows, as in complex elements, and at ">" in
    // text elements.
    const size_t nameEnd = document.find_first_of(" >", begin);
    const std::string name = document.substr(begin + 1, nameEnd - begin - 1);
    // The 3 counts the characters of "</" and ">": for "e4_0" the end lies 4 + 3 = 7 characters
    // behind the start of its end tag.
    const size_t end = document.find("</" + name + ">", begin) + name.size() + 3;
    const std::string element = document.substr(begin, end - begin);
    // The first two cases may leave a valid document, if the element was optional or may repeat,
    // so the caller asks xmllint instead of expecting a failure. No type declares "other".
    switch (Below(random, 3)) {
        case 0:
            return document.erase(begin, element.size());
        case 1:
            return document.insert(begin, element);
        default:
            return document.replace(begin, element.size(), "<other/>");
    }
}

TEST(SchemaCards, AreValidWhenAnotherParserSaysSo) {
    constexpr int kDocuments = 100;
    // A fixed seed, so that schema, documents and damage are the same in each run of the test. The
    // one generator serves all three, and one more draw anywhere changes what follows.
    Random random(7);
    const RandomSchema schema(random);
    Workplace place;
    place.MakeMap(schema.Text());
    int valid = 0;
    for (int i = 0; i < kDocuments; ++i) {
        std::string document = schema.Document(random);
        if (i % 2 == 1) document = Damage(std::move(document), random);
        const int code = place.Run(document);
        // Judges the file that place.Run has just written as Source, so it has to come after the
        // run.
        const bool isValid = place.IsOfSchema("Source");
        valid += isValid;
        ASSERT_EQ(code == 0, isValid) << code << "\n" << document;
        if (isValid) {
            ASSERT_TRUE(place.IsOfSchema("Target")) << document;
        }
    }
    // With 100 documents, 34 to 89 must be valid. Outside these bounds the test would hardly have
    // tried one of the two outcomes.
    EXPECT_GT(valid, kDocuments / 3);
    EXPECT_LT(valid, kDocuments * 9 / 10);
}

TEST(SchemaCards, FindTheirSchemaBesideTheMap) {
    const ScratchFolder other;
    Random random(5);
    const RandomSchema schema(random);
    const std::string document = schema.Document(random);
    {
        // The folder is removed at the end of this block, so the map run afterwards can't read the
        // schema from where it was built. The blanks in its name also test paths that need quotes.
        Workplace place("schema handler test");
        place.MakeMap(schema.Text());
        ASSERT_EQ(place.Run(document), 0);
        for (const char* name : {"Copying.qmc", "tree.xsd"}) std::filesystem::copy(place.Path(name), other / name);
    }
    EXPECT_EQ(RunCopying(other / "Copying.qmc", other / "Source", other / "Target", document), 0);
}

TEST(SchemaCards, AreReadSideBySide) {
    constexpr int kThreads = 4, kDocuments = 10;
    Random random(3);
    const RandomSchema schema(random);
    Workplace place;
    place.MakeMap(schema.Text());
    const std::string document = schema.Document(random);
    ASSERT_EQ(place.Run(document), 0);
    // The result of a run by itself is the measure for the runs in threads.
    const std::optional<std::string> expected = ReadTextFile(place.Path("Target"));
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
        // The name is copied into the thread because i changes while the thread runs. It gives
        // each thread its own Source and Target, while all of them share the one map file.
        threads.emplace_back([&, name = std::to_string(i)] {
            for (int n = 0; n < kDocuments; ++n) {
                EXPECT_EQ(place.Run(document, "Source" + name, "Target" + name), 0);
                EXPECT_EQ(ReadTextFile(place.Path("Target" + name)), expected);
            }
        });
    }
    // The threads use place, document and expected by reference, so they must end before these are
    // destroyed and the folder is removed.
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace weft::test
