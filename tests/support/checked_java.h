// A Java machine that checks every call of it, for test programs made by weft_java_test. Include this in one of their
// sources; the machine starts when a test first needs it, and what it has to object fails the program. When
// WEFT_TEST_JAR names a jar file, its classes are there, too.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "host/files.h"
#include "platform/api.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {

class CheckedJava : public testing::Environment {
  public:
    void SetUp() override {
        std::string settings =
            "[JVM Options]\noption1=-Xcheck:jni\noption2=-Xmx64m\n"
            "[JNI Layer Trace]\nswitch=On\nlevel=20\nfile=" +
            TracePath() + "\n";
#ifdef WEFT_TEST_JAR
        settings += "[External Jar Files]\njar2=" WEFT_TEST_JAR "\n";
#endif
        ASSERT_FALSE(WriteFileSafely(folder_ / "vrx.ini", settings));
        ASSERT_EQ(qpiSetVRXINI((folder_ / "vrx.ini").c_str()), 0);
    }
    void TearDown() override {
        const std::string said = ReadTextFile(TracePath()).value_or("");
        const size_t warning = said.find("WARNING in native method");
        EXPECT_EQ(warning, said.npos) << said.substr(warning == said.npos ? 0 : warning, 1000);
    }

  private:
    std::string TracePath() const {
        return folder_ / "java.log";
    }
    ScratchFolder folder_;
};

inline testing::Environment* const checkedJava = testing::AddGlobalTestEnvironment(new CheckedJava);

}  // namespace weft::test
