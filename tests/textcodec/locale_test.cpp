/*
 * Writes an installation's settings file for each locale and checks, in a new process, the
 * locale's name, its code page and the language of a text that follow from it.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "textcodec/bundle.h"

namespace {

struct LocaleCase {
    const char* setting;
    int32_t codePage;
    const char16_t* text;
};

// Makes failure messages show the setting instead of the raw bytes of the struct.
void PrintTo(const LocaleCase& locale, std::ostream* out) {
    *out << locale.setting;
}

/// The locale is read once a process, so each case begins a process of its own.
class Locale : public testing::TestWithParam<LocaleCase> {};

TEST_P(Locale, ComesFromTheInstallation) {
    // This style starts the test program anew for the child instead of only forking it, so nothing
    // read earlier is inherited. The child runs the lines before EXPECT_EXIT again, which just
    // writes the same file once more.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto home = std::filesystem::path(testing::TempDir()) / ("home_" + std::string(GetParam().setting));
    std::filesystem::create_directories(home);
    // The temporary stream closes at the end of this statement, so the file is complete before the
    // child reads it.
    std::ofstream(home / "vrx.ini") << "[Execution]\r\nlocale=" << GetParam().setting << "\r\n";
    EXPECT_EXIT(
        {
            setenv("VRX_HOME", home.c_str(), 1);
            const weft::TextSource texts("testtexts");
            const weft::TextSource again("testtexts");
            const bool right = textcodec_getUserLocale(nullptr, nullptr) == std::string(GetParam().setting) &&
                               textcodec_getCodePage() == GetParam().codePage &&
                               texts.Get("MapCompleted") == GetParam().text &&
                               again.Get("MapCompleted") == GetParam().text;
            exit(right ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
    std::filesystem::remove_all(home);
}

INSTANTIATE_TEST_SUITE_P(
    Settings, Locale,
    testing::Values(LocaleCase{"en_US", 1252, u"Map completed"}, LocaleCase{"ja_JP@calendar=japanese", 932, u"完了"},
                    LocaleCase{"pt_PT", 1252, u"Map completed"}, LocaleCase{"zh_Hant_TW", 950, u"Map completed"},
                    LocaleCase{"zh_HK", 936, u"Map completed"}, LocaleCase{"sv_SE", 1252, u"Map completed"}),
    [](const auto& info) {
        // Test names may not hold characters such as "@" or "=". The code page keeps both Chinese
        // cases apart: zh950 and zh936.
        return std::string(info.param.setting).substr(0, 2) + std::to_string(info.param.codePage);
    });

}  // namespace
