// A folder with a schema, and a map that copies the documents of its element "root" from the card Source to Target.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "design/compiler/compiler.h"
#include "design/sourcestore/sourcestore.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "maprun/maprun.h"

namespace weft::test {

// Writes the document to the source file, runs the map with both cards directed to the given
// files, and returns the code of the run. The quotes let paths contain blanks.
inline int RunCopying(const std::string& map, const std::string& source, const std::string& target,
                      const std::string& document) {
    EXPECT_FALSE(WriteFileSafely(source, document));
    std::string command = "'" + map + "' -IF1 '" + source + "' -OF1 '" + target + "'";
    EXITPARAM parameters{};
    parameters.dwSize = EXITPARAM_SIZE;
    parameters.lpDataToApp = command.data();
    // The length includes the zero that ends the command.
    parameters.dwToLen = static_cast<uint32_t>(command.size() + 1);
    RunMap(&parameters);
    // The run's output block is released here, so only the code reaches the caller.
    BlockFree(parameters.lpDataFromApp);
    return parameters.nReturn;
}

// Owns a temporary folder and removes it with its contents at the end. The process number keeps
// test programs that run at the same time apart; within one process, two of these with the same
// name would share a folder.
class Workplace {
  public:
    explicit Workplace(const std::string& name = "schemahandler_test_")
        : folder_(JoinPath(TemporaryFolder(), name + std::to_string(::getpid()))) {
        (void)CreateFolder(folder_);
    }
    ~Workplace() { std::filesystem::remove_all(folder_); }
    std::string Path(const std::string& name) const { return JoinPath(folder_, name); }

    // Writes the schema, makes a map source with two cards and one rule, and compiles it to
    // Copying.qmc. A failed ASSERT leaves only this function, so the caller continues without a
    // finished map.
    void MakeMap(const std::string& schema, std::string namespaces = {}) {
        ASSERT_FALSE(WriteFileSafely(Path("tree.xsd"), schema));
        const MapSourceHandle source = CreateMapFile(Path("maps.qms").c_str());
        const uint16_t map = CreateMap(source, "Copying");
        // The texts are copies because the card takes pointers to writable characters; they live
        // until the card is created at the end of the round.
        for (std::string name : {"Source", "Target"}) {
            std::string tree = "tree.xsd", type = "Document_root XSD";
            SourceCard card{};
            card.lpszName = card.lpszFileName = name.data();
            card.lpszTreeName = tree.data();
            card.lpszTypeName = type.data();
            if (!namespaces.empty()) card.lpszXmlNameSpacePairs = namespaces.data();
            card.bIntegralMode = card.wMapSuccessAction = card.wScope = 1;
            ASSERT_NE(name == "Source" ? CreateInputCard(source, map, &card) : CreateOutputCard(source, map, &card), 0);
        }
        // The single rule copies the whole root from Source to Target. It names both cards and is
        // therefore made after them.
        std::string object = "root:Target", value = "=root:Source";
        SourceRule rule{};
        rule.lpszLValue = object.data();
        rule.lpszRValue = value.data();
        ASSERT_NE(CreateRule(source, map, &rule), 0);
        // CompileMap gets the path and not the open source, so the map has to be in the file
        // before that call.
        ASSERT_NE(SaveMapFile(source, "", kSourceInPlace), 0);
        CloseMapFile(source);
        // Room for a message of 2000 units, the same number that CompileMap is told; it is shown
        // if the map is refused.
        std::u16string refused(2000, u'\0');
        constexpr uint32_t kLinuxPlatform = 23;
        ASSERT_EQ(CompileMap(ToUtf16(Path("maps.qms")).c_str(), u"Copying", ToUtf16(Path("Copying.qmc")).c_str(),
                             nullptr, refused.data(), kLinuxPlatform, 2000, 0),
                  kCompiled)
            << ToUtf8(TextView(refused.c_str()));
    }

    int Run(const std::string& document, const std::string& source = "Source", const std::string& target = "Target") {
        return RunCopying(Path("Copying.qmc"), Path(source), Path(target), document);
    }

    // True if xmllint ends with 0, that is, if the file is well-formed and valid against tree.xsd.
    bool IsOfSchema(const std::string& file) const {
        return RunCommand({"xmllint", "--noout", "--nonet", "--schema", Path("tree.xsd"), Path(file)}) == 0;
    }

  private:
    const std::string folder_;
};

}  // namespace weft::test
