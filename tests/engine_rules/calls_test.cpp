// Calls that leave a rule: of maps and of the caller's hook. And component rules, asked while a group is being read.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "engine/engine.h"
#include "engine/rules/debugger.h"
#include "engine/rules/state.h"
#include "engine/rules/value_forms.h"
#include "host/blocks.h"
#include "tests/engine_rules/bench.h"

namespace weft::engine::test {
namespace {

// The Order in the middle has no Line, so rules over Code or Qty meet a missing value between two
// present ones.
constexpr char kOrders[] = "Order{Id=A1 Line{Code=x Qty=3}} Order{Id=A2} Order{Id=A3 Line{Code=y Qty=4}}";

// The first argument changes fastest: three Orders and two Ids give six calls. Parts of one Order
// stay together, so Order:Src with Id:Order:Src gives three calls, not nine. Order[4] is not
// there, yet F is called with NONE in its place, while G without its only argument is not called.
TEST(MapCalls, ArgumentsAreBound) {
    Bench bench;
    bench.In(kOrders);
    bench.Other("Id=p Id=q");
    Check(bench, {
                     {"F(Order:Src, Id:Other)", "F(A1,x,3|p) F(A2|p) F(A3,y,4|p) F(A1,x,3|q) F(A2|q) F(A3,y,4|q)"},
                     {"F(Order:Src, \"t\" + Id:Order:Src)", "F(A1,x,3|tA1) F(A2|tA2) F(A3,y,4|tA3)"},
                     {"F(Order[4]:Src, \"x\")", "F(NONE|x)"},
                     {"G(Code:Line:Order:Src)", "G(x) NONE G(y)"},
                     // A function that selects gives its next member each time; its end makes no call.
                     {"F(EXTRACT(Order:Src, PRESENT(Line:Order:Src)), \"x\")", "F(A1,x,3|x) F(A3,y,4|x)"},
                     {"F(EXTRACT(Order:Src, Id:Order:Src = \"no\"), \"x\")", "NONE"},
                     {"F(LOOKUP(Order:Src, Id:Order:Src = Id:Other), Id:Other)", "F(NONE|p) F(NONE|q)"},
                     {"IF(Id:Order:Src = \"A2\", G(\"two\"), F(Order:Src, 1))", "F(A1,x,3|1) G(two) F(A3,y,4|1)"},
                     {"EITHER(G(Code:Line:Order:Src), G(Id:Order:Src))", "G(x) G(A2) G(y)"},
                 });
}

// Binds the inputs of F by hand and lets a rule written for that map read them. The last Order is
// A3 with Code y, so the text is y!, and with one object and one value bound there is a single
// combination.
TEST(MapCalls, CalledMapsSeeTheirArguments) {
    Bench bench;
    bench.In(kOrders);
    Bench::Trial trial = bench.Start(CompileMapRule(bench.names, "Code:Line:OrderIn + TextIn"));
    engine::Run& run = *trial.run;
    Scope scope;
    scope.map = MapId{1};
    scope.inputs.resize(2);
    scope.inputs[0].card = run.cards[0].get();
    scope.inputs[0].object = run.cards[0]->objects.Last(bench.Type("Order"));
    const Value text = MakeText("!", kCharsetAscii);
    // The scope holds only the address, so `text` has to live as long as the walk.
    scope.inputs[1].value = &text;
    RuleWalk walk(run, trial.rule, scope);
    ASSERT_TRUE(walk.Next());
    EXPECT_EQ(Show(run, walk.Evaluate()), "y!");
    EXPECT_FALSE(walk.Next());
}

TEST(MapCalls, InsideExpressionsTheyAreBuiltAside) {
    Bench bench;
    bench.In(kOrders);
    EXPECT_EQ(bench.CodeOf("G(\"a\") + \"b\""), kMapInternalError);
    // Gives the call's own text in angle brackets instead of running the map. Keep puts it into
    // the arena of the run, because the string made here is gone when the lambda returns. In the
    // last rule below only the inner G is built; F, being outermost, stays a call.
    bench.builder = [](engine::Run& run, Scope& called) {
        return MakeText(run.arena.Keep("<" + Show(run, {{}, &called}) + ">"), kConverterUtf8);
    };
    Check(bench, {
                     {"G(Id:Order:Src) + \"b\"", "<G(A1)>b <G(A2)>b <G(A3)>b"},
                     {"F(Order[1]:Src, G(\"in\"))", "F(A1,x,3|<G(in)>)"},
                 });
}

TEST(MapCalls, TheirCardsGoWithTheMemberOfASeries) {
    Bench bench;
    bench.In(kOrders);
    // Static, so that the lambda reaches it without a capture. The assignment that follows sets it
    // back if the test is repeated in the same process.
    static size_t mostCards;
    mostCards = 0;
    bench.builder = [](engine::Run& run, Scope&) {
        // Each call takes a card and notes how many are held at that moment. The fixed answer 7
        // makes SUM over three Orders 21 and lets all three Ids pass the condition > 6.
        CalledCards& cards = RulesOf(run).calledCards;
        cards.Take(CardId{0}, [&] {
            return std::make_shared<CalledCard>(CardId{0}, run.map.file.Cards()[CardId{0}], run.pages,
                                                run.map.file.Types().size(), CardObjects::OpenWorkFile());
        });
        mostCards = std::max(mostCards, cards.Count());
        return MakeWholeNumber(7);
    };
    Check(bench, {
                     {"SUM(G(Id:Order:Src))", "21"},
                     {"SERIESTOTEXT(IF(G(Id:Order:Src) > 6, Id:Order:Src))", "A1A2A3"},
                     {"EXTRACT(Id:Order:Src, G(Id:Order:Src) > 6)", "A1 A2 A3"},
                     {"COUNT(EXTRACT(Id:Order:Src, MEMBER(7, G(Id:Line:Order:Src))))", "0"},
                 });
    // The rules went through several members, yet no two cards were held at once: the card of one
    // member is given back before the next member takes its own.
    EXPECT_EQ(mostCards, 1);
}

// EvaluateOther goes on behind the operand that was given last, for the case that a call handed
// out by the rule brings no result. It passes over Id:Order:Other, which has no value, and gives
// NONE once "3" has been used.
TEST(MapCalls, AnEmptyResultMakesRoomForTheNextOperand) {
    Bench bench;
    bench.In(kOrders);
    Bench::Trial trial = bench.Start(CompileMapRule(bench.names, "EITHER(G(\"1\"), Id:Order:Other, G(\"2\"), \"3\")"));
    const Scope scope = OwnScope(*trial.run);
    RuleWalk walk(*trial.run, trial.rule, scope);
    ASSERT_TRUE(walk.Next());
    EXPECT_EQ(Show(*trial.run, walk.Evaluate()), "G(1)");
    EXPECT_EQ(Show(*trial.run, walk.EvaluateOther()), "G(2)");
    EXPECT_EQ(Show(*trial.run, walk.EvaluateOther()), "3");
    EXPECT_EQ(Show(*trial.run, walk.EvaluateOther()), "NONE");
}

// ----------------------------------------------------------------------------------------------------- external calls

std::string lastCall;

/// Notes the call and answers with the data in brackets; "fail" fails.
int32_t Hook(void*, uint16_t type, const char* command, const char* dataName, EXITPARAM* parameters) {
    // dwToLen counts 256 bytes more than the data. The length is used and not a terminator,
    // because the arguments of a library function are divided by zero bytes.
    const std::string data = parameters->lpDataToApp
                                 ? std::string(static_cast<char*>(parameters->lpDataToApp), parameters->dwToLen - 256)
                                 : "null";
    lastCall = std::to_string(type) + " " + command + " " + (dataName ? dataName : "null") + " " + data;
    if (std::strcmp(command, "fail") == 0) {
        parameters->nReturn = -7;
        std::strcpy(parameters->szErrMsg, "no luck");
        return 0;
    }
    const std::string answer = "[" + data + "]";
    // Release gives up the block, so it outlives this function and is left to the caller of the
    // hook.
    parameters->lpDataFromApp = Block::CopyOf(answer.data(), answer.size()).Release();
    parameters->dwFromLen = static_cast<uint32_t>(answer.size());
    return 1;
}

TEST(ExternalCalls, GoThroughTheHook) {
    Bench bench;
    bench.In("Id=%C3%A4");
    EXPECT_EQ(bench.Value("EXIT(\"lib\", \"entry\", \"data\")"), "NONE");
    bench.hook = Hook;
    struct {
        const char* rule;
        const char* value;
        const char* call;
    } const cases[] = {
        {"EXIT(\"lib\", \"entry\", \"data\")", "[data]", "1 lib entry data"},
        {"EXIT(\"lib\", \"entry\", Id:Src)", "[ä]", "1 lib entry ä"},
        {"EXIT(Id:Other, \"entry\", \"data\")", "NONE", ""},
        {"GET(\"FILE\", \"x.txt\")", "[null]", "6 FILE x.txt null"},
        {"PUT(\"FILE\", \"x.txt\", Id:Other)", "NONE", ""},
        {"DBLOOKUP(\"select 1\", \"base\")", "[base]", "5 select 1 null base"},
        {"lib->f(1, \"b\")", "[1%b]", "9 lib f 1%b"},
        {"EXIT(\"fail\", \"entry\", \"data\")", "NONE", "1 fail entry data"},
        {"VALID(EXIT(\"fail\", \"a\", \"b\"), LASTERRORCODE() + LASTERRORMSG())", "-7no luck", "1 fail a b"},
        {"VALID(EXIT(\"fine\", \"a\", \"b\"), \"other\")", "[b]", "1 fine a b"},
    };
    // The expected texts are C strings and would end at a zero byte, so zero bytes are shown as %:
    // lib->f(1, "b") hands over 1, a zero byte and b.
    const auto show = [](std::string text) {
        for (char& c : text)
            if (c == '\0') c = '%';
        return text;
    };
    for (const auto& test : cases) {
        // Cases with a missing argument make no call and expect an empty text, so the call of the
        // case before must not linger.
        lastCall.clear();
        EXPECT_EQ(show(bench.Value(test.rule)), test.value) << test.rule;
        EXPECT_EQ(show(lastCall), test.call) << test.rule;
    }
    // The hook adds two brackets, so a size of 268 means that it was given 266 bytes.
    EXPECT_EQ(bench.Value("RUN(\"sub\", \"-A\")").size(), 264 + 4);
}

TEST(ExternalCalls, AreToldToCallersThatDoNotTakeThem) {
    Bench bench;
    static std::string told;
    bench.callback = [](void*, const char* text, MAPSTATUS*) -> int32_t {
        if (text) told.append(text) += '|';
        return 1;
    };
    EXPECT_EQ(bench.CodeOf("EXIT(\"a\", \"b\", \"c\")"), kMapCompleted);
    EXPECT_EQ(told, "Exit not implemented||");  // no call has failed before
}

TEST(ExternalCalls, TheCallerMayEndTheRun) {
    Bench bench;
    // Answers 0 to this one message, which ends the run with kMapUserAborted. FAIL ends it with a
    // code of its own, although the callback agrees to everything else.
    bench.callback = [](void*, const char* text, MAPSTATUS*) -> int32_t {
        return !text || std::strcmp(text, "Exit not implemented") != 0;
    };
    EXPECT_EQ(bench.CodeOf("EXIT(\"a\", \"b\", \"c\")"), kMapUserAborted);
    EXPECT_EQ(bench.CodeOf("FAIL(\"enough\")"), kMapFailFunction);
}

// The debug slots write an opening bracket when an expression begins, and its value with a closing
// one when it ends. ABS(1 - 3) + 5 gives ((((1)(3)-2)2)(5)7): 1 and 3 make -2, ABS makes 2, and
// with 5 that is 7. For the IF and for called maps the outermost bracket stays open.
TEST(Debuggers, SeeEveryExpressionAndItsValue) {
    Bench bench;
    // The types have to be changed before Start copies the map. In EBCDIC %C1%82 is Ab, and as a
    // binary coded date the bytes 20 24 02 29 are shown as 2/29/2024.
    bench.map.types[bench.Type("Name")].item.charset = kCharsetEbcdic;
    TypeRecord& day = bench.map.types[bench.Type("Day")];
    day.classes.Set(TypeClass::Binary);
    day.item.flags.bits = static_cast<uint8_t>(BinaryKind::BinaryCoded);
    day.item.maxSize = 8;
    bench.In(
        "Binary=%00%C8 Total=7.50 Packed=%12%34%5D Day=%20%24%02%29 Order{Id=a Name=%C1%82} Order{Id=c} Order{Id=b}");
    static std::string seen;
    static Debugger* debugger;
    bench.files.Slots().debugCall = [](void*, int16_t, InstanceContext*) -> int32_t {
        seen += "(";
        return 1;
    };
    bench.files.Slots().debugResult = [](void*, uint16_t value, int16_t, InstanceContext*) -> int32_t {
        // The length goes in as 100 and is read afterwards as that of the shown text. A differing
        // size is added behind a slash: 200/2 is three characters for a value of two bytes.
        ObjectData wanted{.value = value, .length = 100};
        if (value != 0 && debugger->Show(wanted)) {
            seen.append(static_cast<const char*>(wanted.data), wanted.length);
            if (wanted.size != wanted.length) seen += "/" + std::to_string(wanted.size);
        }
        seen += ")";
        return 1;
    };
    for (const auto& [rule, expected] :
         {std::pair("ABS(1 - 3) + 5", "((((1)(3)-2)2)(5)7)"),
          {"1 + 2 - 3", "(((1)(2)3)(3)0)"},
          {"Binary:Src", "(200/2)"},
          {"Packed:Src", "(-12345)"},
          {"Total:Src", "(7.50)"},
          {"Day:Src", "(2/29/2024 )"},
          {"Price:Src", "()"},
          {"Name:Src", "(Ab)"},
          {"IF(ABSENT(Total:Src) | PRESENT(Total:Src), 1, 2)", "((FALSE)(TRUE)(1)"},
          {"G(Total:Src)", "((7.50)"},
          {"COUNT(SORTDOWN(Id:Order:Src))", "(((a)(c)(b)c | b | a)3)"},
          {"SERIESTOTEXT(SORTDOWN(EXTRACT(Id:Order:Src, Id:Order:Src > \"a\")))", "((((a)(c)(c)(b)(b)c | b)c | b)cb)"},
          {"COUNT(EXTRACT(Id:Order:Src, Id:Order:Src > \"x\"))", "(((a)(c)(b))0)"},
          // A called map gets one member after the other. What they are told by comes before.
          {"G(SORTDOWN(Id:Order:Src))", "(a)(c)(b)((c)((b)((a)"},
          {"G(EXTRACT(Order:Src, Id:Order:Src > \"a\"))", "(a)(c)((c)(b)((b)"},
          {"TODATETIME(\"20240305\", \"{CCYYMMDD}\")", "((20240305)({CCYYMMDD})3/5/2024 )"},
          {"TODATETIME(\"1405\", \"{HH24MM}\")", "((1405)({HH24MM})14:5)"}}) {
        seen.clear();
        Bench::Trial trial = bench.Start(CompileMapRule(bench.names, rule));
        Debugger ofRun(*trial.run, {});
        // The run and the debugResult slot need the same Debugger. It lives for one rule only, so
        // both pointers are set anew before anything is evaluated.
        trial.run->debugger = debugger = &ofRun;
        const Scope scope = OwnScope(*trial.run);
        RuleWalk walk(*trial.run, trial.rule, scope);
        ASSERT_TRUE(walk.Next());
        walk.Evaluate();
        while (walk.Next()) walk.Evaluate();
        EXPECT_EQ(seen, expected) << rule;
    }
}

// ---------------------------------------------------------------------------------------------------- component rules

TEST(ComponentRules, LookAtTheGroupAsFarAsItWasRead) {
    // Only the last Order counts: Total is 3 + 4 = 7, and the Qty of A1 would make it 14. There
    // are two Lines, yet INDEX and COUNT of $ give 3, the occurrence that ComponentHolds passes.
    // The last Line has Code y, so the rule on Code:$ fails.
    Bench bench;
    bench.In("Order{Id=A1 Line{Qty=7}} Order{Id=A2 Name=b Line{Code=x Qty=3} Line{Code=y Qty=4} Total=7}");
    struct {
        const char* component;
        const char* rule;
        bool holds;
    } const cases[] = {
        {"Total", "Total = SUM(Qty:Line)", true},
        {"Total", "$ = 7", true},
        {"Total", "COUNT(Line) = 2", true},
        {"Total", "COUNT(Qty IN COMPONENT) = 2", true},
        {"Total", "Qty:Line = 4", true},  // the last one read
        {"Total", "Code:Line[1] = \"x\"", true},
        {"Total", "Id = \"A2\"", true},
        {"Total", "ABSENT(Day)", true},
        {"Line", "COUNT(Code:Line) = 1", true},  // only the component itself
        {"Line", "INDEX($) = 3 & COUNT($) = 3", true},
        {"Line", "Code:$ = \"x\"", false},
    };
    for (const auto& test : cases)
        EXPECT_EQ(bench.ComponentHolds("Order", test.component, test.rule), test.holds) << test.rule;
}

// The message is an expression that can look at the group as the condition does, so Id gives A1. A
// rule that holds leaves the text empty.
TEST(ComponentRules, SayWhatIsWrong) {
    Bench bench;
    bench.In("Order{Id=A1 Total=5}");
    EXPECT_TRUE(bench.ComponentHolds("Order", "Total", "ONERROR(Total = 5, \"never\")"));
    EXPECT_EQ(bench.errorText, "");
    EXPECT_FALSE(bench.ComponentHolds("Order", "Total", "ONERROR(Total > 5, \"too little in \" + Id)"));
    EXPECT_EQ(bench.errorText, "too little in A1");
}

// The quantities are 7 and 3: both are above 2, but the 3 of the last Line is not above 3.
TEST(ComponentRules, MayHaveToHoldForEveryCombination) {
    Bench bench;
    bench.In("Order{Id=A1 Line{Qty=7} Line{Qty=3}}");
    EXPECT_TRUE(bench.ComponentHolds("Order", "Line", "BINDABS(Qty:Line > 2)"));
    EXPECT_FALSE(bench.ComponentHolds("Order", "Line", "BINDABS(Qty:Line > 3)"));
}

}  // namespace
}  // namespace weft::engine::test
