// A folder with the compiled map Main.qmc, which turns orders ("A1,3,12.25\n" in Source.txt) into invoices
// ("A1,36.75\n" in Target.txt), and runs of it.

#pragma once

#include <gtest/gtest.h>

#include <string>

#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/files.h"
#include "maprun/maprun.h"
#include "tests/engine_whole/orders.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {

/// A map of single fields in place of the usual one.
inline std::string CompiledField(const std::string& rule, int least = 2, int most = 2) {
    Mill mill;
    mill.Text("Field", least, most);
    mill.Map("Main", {{"Source", "Field"}}, {{"Target", "Field"}}, {{"Target", rule}});
    const Workshop::Result result = mill.TryCompile("Main");
    EXPECT_EQ(result.status, kCompiled) << result.object;
    return {result.file.begin(), result.file.end()};
}

class RunFolder : public testing::Test {
  protected:
    struct Result {
        int32_t code;
        std::string message;
        std::string echo;
    };

    RunFolder() {
        Write("Main.qmc", OrdersMap());
        Write("Source.txt", "A1,3,12.25\nA2,2,1.00\n");
    }

    static const std::string& OrdersMap() {
        static const std::string map = CompiledOrders();
        return map;
    }

    std::string Path(const std::string& name) const { return folder / name; }
    void Write(const std::string& name, const std::string& content) {
        ASSERT_FALSE(WriteFileSafely(Path(name), content)) << name;
    }
    std::string Read(const std::string& name) const { return ReadTextFile(Path(name)).value_or("(no file)"); }
    std::vector<std::string> Names() const { return ListFolder(folder.Path()).value(); }

    /// The text as it is, "Main" in it standing for the map's path.
    Result RunLine(std::string line) const {
        EXITPARAM call{};
        call.dwSize = EXITPARAM_SIZE;
        call.lpDataToApp = line.data();
        call.dwToLen = static_cast<uint32_t>(line.size());
        const uint32_t size = RunMap(&call);
        EXPECT_EQ(size, call.dwFromLen);
        const Block echo = Block::Adopt(call.lpDataFromApp);
        return {call.nReturn, call.szErrMsg, {echo.As<char>(), echo.As<char>() + size}};
    }
    Result Run(const std::string& options = "") const { return RunLine("'" + Path("Main") + "' " + options); }

    ScratchFolder folder;
    const std::string kInvoices = "A1,36.75\nA2,2.00\n";
};

}  // namespace weft::test
