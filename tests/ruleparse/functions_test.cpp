// Signatures of built-in functions and of those in outside libraries.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "design/ruleparse/ruleparse.h"
#include "formats/opcodes.h"
#include "host/blocks.h"
#include "host/process.h"
#include "host/texts.h"

namespace weft {
namespace {

// Writes a signature as name, kind of the result and kinds of the parameters: "ROUND:8 8 7" gives
// kind 8 and takes 8 and 7. It also expects that each of these has a text for people.
std::string Describe(const FunctionSignature& signature) {
    std::string text = ToUtf8(signature.name) + ":" + std::to_string(signature.returnKind);
    for (int i = 0; i < signature.parameterCount; ++i) {
        text += " " + std::to_string(signature.parameterKinds[i]);
        EXPECT_GT(TextView(signature.parameterTexts[i]).size(), 0u) << text;
    }
    EXPECT_GT(TextView(signature.returnText).size(), 0u) << text;
    return text;
}

std::string Signature(Opcode function) {
    FunctionSignature* signature = nullptr;
    // A call that fails must leave the pointer null; "?" shows that it did not.
    if (!GetFType(static_cast<int32_t>(function), &signature)) return signature ? "?" : "none";
    std::string text = Describe(*signature);
    BlockFree(signature);
    return text;
}

// Signatures from libraries have no name, so the text begins with the colon.
std::string LibrarySignature(const char16_t* call) {
    FunctionSignature* signature = nullptr;
    if (!GetExtFType(0, &signature, call)) return signature ? "?" : "none";
    std::string text = Describe(*signature);
    BlockFree(signature);
    return text;
}

TEST(RuleFunctions, HaveSignatures) {
    EXPECT_EQ(Signature(Opcode::Round), "ROUND:8 8 7");
    EXPECT_EQ(Signature(Opcode::JExit), "JEXIT:11 11 11 15 15");
    EXPECT_EQ(Signature(Opcode::CurrentDate), "CURRENTDATE:4");
    EXPECT_EQ(Signature(Opcode::MaxOp), "MAX:9 1");
    EXPECT_EQ(Signature(Opcode::None), "none");
    EXPECT_EQ(Signature(Opcode::ExternalFunc), "none");
    for (const OpcodeInfo& info : kOpcodes) {
        // Each opcode is tried, and a signature must be there exactly when this holds. A new
        // keyword that is no function has to be excluded here.
        const bool isFunction = info.isKeyword && !IsReserved(static_cast<int32_t>(info.code)) &&
                                info.code != Opcode::Last && info.code != Opcode::ExternalFunc &&
                                info.code != Opcode::BindAbs;
        EXPECT_EQ(Signature(info.code) != "none", isFunction) << info.name;
    }
}

TEST(RuleFunctions, KeywordsHaveNumbers) {
    // Case does not matter for keywords. Any name that is no keyword gives 261, and so does text
    // that is not valid UTF-8.
    EXPECT_EQ(NameType(u"abs"), 294);
    EXPECT_EQ(NameTypeEx("Member"), 312);
    EXPECT_EQ(NameType(u"BASE64TOTEXT"), 437);
    EXPECT_EQ(NameType(u"Customer"), 261);
    EXPECT_EQ(NameTypeEx("\xFF"), 261);
    EXPECT_EQ(IsReserved(NameType(u"None")), 1);
    EXPECT_EQ(IsReserved(NameType(u"ABS")), 0);
    EXPECT_EQ(std::u16string(GetPrintabletoken(312)), u"MEMBER_OP");
    EXPECT_EQ(std::u16string(GetPrintabletoken('(')), u"'('");
    // An unknown number gives empty text, not null, which could not be made into a string.
    EXPECT_EQ(std::u16string(GetPrintabletoken(999)), u"");
}

class LibraryFunctions : public testing::Test {
  protected:
    // Set before each test, so that the libraries are looked for in the home of the tests.
    void SetUp() override { SetVariable("VRX_HOME", TEST_HOME); }

    static int32_t Parse(const char* rule) {
        ParsedRule* parsed = nullptr;
        const int32_t result = ParseMapRuleA(rule, &parsed);
        BlockFree(parsed);
        return result;
    }
};

TEST_F(LibraryFunctions, TellTheirParameters) {
    EXPECT_EQ(LibrarySignature(u"rulefunctions->join"), ":11 11 11");
    // The library counts 0 parameters for "now", yet the signature lists one of kind 8. So a
    // function without parameters does not show an empty list.
    EXPECT_EQ(LibrarySignature(u"rulefunctions->now"), ":11 8");
    // The library answers -1 for this name, which ends in no signature at all.
    EXPECT_EQ(LibrarySignature(u"rulefunctions->other"), "none");
    EXPECT_EQ(LibrarySignature(u"missing->join"), "none");
    EXPECT_EQ(LibrarySignature(u"../function_libs/rulefunctions->join"), "none") << "a path is no library";
}

TEST_F(LibraryFunctions, AreCheckedInRules) {
    EXPECT_EQ(Parse("= rulefunctions->join(A, \"b\")"), 0);
    EXPECT_EQ(Parse("= rulefunctions->now()"), 0);
    // A library that is not found cannot be asked, so its calls pass unchecked.
    EXPECT_EQ(Parse("= missing->join(A)"), 0) << "it may be there when the rule runs";
    for (const char* rule : {"= rulefunctions->join(A)", "= rulefunctions->join(A, B, C)", "= rulefunctions->now(A)",
                             "= rulefunctions->other()"}) {
        // The error stands at position 1 with code 1, whether the count is wrong or the function
        // unknown, and does not point to the argument.
        EXPECT_EQ(Parse(rule), 1) << rule;
        EXPECT_EQ(GetParserSuggestion().errorCode, 1) << rule;
    }
}

}  // namespace
}  // namespace weft
