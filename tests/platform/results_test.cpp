/*
 * Checks how failures become codes and how the last error is kept. Enter runs a callable and turns
 * its outcome into a code, and an error is stored for the calling thread together with a function
 * name. ReadLastError fetches both and thereby resets them, so each check must read once and keep
 * the result.
 */
#include "platform/results.h"

#include <gtest/gtest.h>

#include <new>
#include <thread>

#include "platform/base/entry.h"

namespace {

using weft::platform::Enter;
using weft::platform::Refuse;

struct LastError {
    std::string text, function;
};

// With a code given, the text is that code's and the stored function name is not used. The stored
// error is reset all the same.
LastError ReadLastError(const int* code = nullptr) {
    const char *text, *function;
    qpiGetLastError(&text, &function, code);
    return {text, function};
}

TEST(Results, TextsOfOwnTablesNeverReplaceTheBuiltInOnes) {
    // -5 has a built-in text, so mine is never shown, whereas -500 is known only here. The table
    // serves the exception it is passed to, and qpiErrorGetText does not learn from it.
    constexpr QPI_ERR_MSG kOwn[] = {{-5, "mine"}, {-500, "Disk on fire"}};
    const struct {
        int code;
        const char* text;
    } kCases[] = {{-1, "Unknown error code"},     {3, "Unknown error code"},
                  {2, "All data was retrieved"},  {-31, "Buffer too small - data trucated"},
                  {-5, "Property type mismatch"}, {-500, "Disk on fire"},
                  {-209, "XML: Invalid end tag"}, {-39, "Invalid property type specified"}};
    for (const auto& c : kCases) EXPECT_STREQ(CQpiException(c.code, "f", kOwn, 2).GetText(), c.text) << c.code;
    EXPECT_STREQ(qpiErrorGetText(-500), "Unknown error code");
}

TEST(Results, LastErrorIsReadOnceAndSurvivesSuccess) {
    EXPECT_EQ(Enter("first", [] { Refuse(QPI_CONNECTION_FAILED); }), -13);
    // Success returns 0 but does not clear the error left by the first call.
    EXPECT_EQ(Enter("second", [] {}), 0);
    LastError error = ReadLastError();
    EXPECT_EQ(error.text + "/" + error.function, "Connection failed/first");
    error = ReadLastError();
    EXPECT_EQ(error.text + "/" + error.function, "Unknown error code/");

    qpiSetLastError(-8, "third", nullptr, 0);
    const int kOther = -10;
    error = ReadLastError(&kOther);
    EXPECT_EQ(error.text + "/" + error.function, "Failed to allocate memory/Not available");
    EXPECT_EQ(ReadLastError().text, "Unknown error code") << "reset by the reading";
}

TEST(Results, EveryExceptionBecomesACode) {
    // The name inside the exception wins over the one given to Enter.
    EXPECT_EQ(Enter("f", []() -> int { throw CQpiException(-32, "CQpiCard::GetMap"); }), -32);
    EXPECT_EQ(ReadLastError().function, "CQpiCard::GetMap");
    EXPECT_EQ(Enter("f", []() -> int { throw std::bad_alloc(); }), -10);
    EXPECT_EQ(Enter("f", []() -> int { throw std::runtime_error("x"); }), -2);
    // A callable's own result passes through, so positive codes such as 2 reach the caller.
    EXPECT_EQ(Enter("f", [] { return 2; }), 2);
}

TEST(Results, EachThreadHasItsOwnLastError) {
    qpiSetLastError(-7, "here", nullptr, 0);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([i] {
            // A new thread starts without an error, although -7 was set before it began.
            EXPECT_EQ(ReadLastError().text, "Unknown error code");
            for (int round = 0; round < 1000; ++round) {
                // The codes run from -20 to -23 by thread, so an error from another thread can be
                // told apart.
                qpiSetLastError(-20 - i, "there", nullptr, 0);
                EXPECT_EQ(ReadLastError().text, qpiErrorGetText(-20 - i));
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // Read only after the join, so the first thread's error has outlasted all the writing
    // elsewhere.
    EXPECT_EQ(ReadLastError().text, "Invalid index");
}

}  // namespace
