// The adapter with the real gpg: two people, each with a home and a key of their own.

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <sstream>
#include <thread>

#include "host/blocks.h"
#include "host/files.h"
#include "host/process.h"
#include "host/settings.h"
#include "platform/platform.h"
#include "tests/host/scratch_folder.h"

extern "C" {
// Tests the adapter through its two public tables: pgpadapter_encoder_config turns a block of data
// into another, and pgpadapter_config sends data from an output card to a file. Encode and Put
// wrap these calls and give the outcome as text, so that a test compares one string. The keys in
// People are made once for all tests, while each test has its own folder and settings. GNUPGHOME
// decides whose keys are used and belongs to the whole process, so the fixture sets it anew each
// time. Some tests put a shell script in gpg's place to steer what the adapter sees.
WEFT_EXPORT extern QPI_ADAPTER_CONFIG pgpadapter_config;
WEFT_EXPORT extern QPI_ENCODER pgpadapter_encoder_config;
}

namespace weft {
namespace {

// A failure is reported with the command's output, but the caller goes on, since ASSERT cannot be
// used in a function that returns a value.
std::string Execute(const std::vector<std::string>& command) {
    std::string output;
    EXPECT_EQ(RunCommand(command, {.output = &output}), 0) << output;
    return output;
}

/// Anna and Bert know each other's public key. Anna's passphrase is "geheim eins", Bert's "geheim zwei".
class People {
  public:
    // The order matters: Make leaves its own person's home in use, so after the second one Anna's
    // public key goes into Bert's home. Only then is Anna's home chosen for the import of Bert's
    // key.
    People() {
        Make("anna", "geheim eins");
        Make("bert", "geheim zwei");
        Execute({"gpg", "--batch", "--import", folder_ / "anna.pub"});
        Use("anna");
        Execute({"gpg", "--batch", "--import", folder_ / "bert.pub"});
    }
    // Each home can have an agent of its own that outlives the gpg calls. Both are ended here,
    // while folder_ still exists, as members go only after this body.
    ~People() {
        for (const char* name : {"anna", "bert"}) {
            Use(name);
            RunCommand({"gpgconf", "--kill", "gpg-agent"});
        }
    }
    // Holds for every gpg started from here on, until the variable is set again.
    void Use(const std::string& name) { SetVariable("GNUPGHOME", folder_ / name); }
    /// The agent forgets the passphrases that it was told.
    static void Forget() { Execute({"gpgconf", "--reload", "gpg-agent"}); }
    std::string Path(const std::string& name) const { return folder_ / name; }

  private:
    // Makes the home and the key pair, and exports the public key to a file beside the home.
    // GNUPGHOME still points to this home afterwards, on which the constructor relies.
    void Make(const std::string& name, const std::string& passphrase) {
        const std::string home = folder_ / name;
        std::filesystem::create_directory(home);
        // gpg warns about a home that others can enter.
        std::filesystem::permissions(home, std::filesystem::perms::owner_all);
        // Nobody has certified the imported keys; without this line gpg in batch mode would refuse
        // to encrypt to them.
        WriteFileSafely(home + "/gpg.conf", std::string_view("trust-model always\n"));
        WriteFileSafely(home + "/key",
                        "Key-Type: RSA\nKey-Length: 2048\nSubkey-Type: RSA\nSubkey-Length: 2048\n"
                        "Name-Email: " +
                            name + "@x\nPassphrase: " + passphrase + "\n%commit\n");
        Use(name);
        Execute({"gpg", "--batch", "--generate-key", home + "/key"});
        Execute({"gpg", "--batch", "--output", folder_ / (name + ".pub"), "--export", name + "@x"});
    }
    ScratchFolder folder_;
};

// Tests share the people, and with them the passphrases that the agents remember. A test that
// expects a wrong passphrase to fail has to call Forget first.
class Pgp : public testing::Test {
  protected:
    static void SetUpTestSuite() { people = std::make_unique<People>(); }
    static void TearDownTestSuite() { people.reset(); }
    // A settings file of its own keeps a program chosen with UseProgram from the next test. The
    // home is set back to Anna's, since tests leave Bert's or another one behind.
    Pgp() {
        SetVariable("VRX_SETTINGS", folder_ / "settings.ini");
        people->Use("anna");
    }

    /// What the encoder makes of the data, or its code.
    static std::string Encode(const std::string& command, std::string_view data) {
        void* result = nullptr;
        int length = 0;
        const QPI_ENCODER& encoder = pgpadapter_encoder_config;
        const int code = encoder.Execute(data.data(), static_cast<int>(data.size()), command.c_str(), &result, &length);
        // Any code other than 0 comes back as its digits, such as "-1013", and the result is not
        // touched.
        if (code) return std::to_string(code);
        std::string text(static_cast<char*>(result), static_cast<size_t>(length));
        // The encoder made the block, so it goes back to the encoder, after the copy was taken.
        encoder.FreeData(result);
        return text;
    }
    /// An output card of a map in the folder sends the data. The code, and the message of the adapter.
    std::string Put(const std::string& command, const std::string& data) {
        // Builds by hand what a running map would give the adapter: one output card whose file
        // name field carries the command. The map is named in folder_, so a relative -FILE lands
        // where Content looks for it.
        CARDINFO record{};
        record.wCard = 1;
        CopyText(record.szFileName, sizeof record.szFileName, command);
        const EXEOPTS options{};
        CQpiMap map((folder_ / "m").c_str(), &options, &record, 1, nullptr, nullptr);
        qpiPropertySetInteger(&map, QPI_MAP_COMMON_TRACE, 0, 1);
        QPIOBJ *adapter = nullptr, *connection = nullptr;
        EXPECT_EQ(pgpadapter_config.CreateAdapterInstance(&adapter, map.GetOutputCardObject(1)), 0);
        EXPECT_EQ(pgpadapter_config.CreateConnectionInstance(&connection), 0);
        QPIOBJ* stream = nullptr;
        qpiAdaptGetInputStreamObject(adapter, &stream);
        // The data must lie in the stream before qpiAdaptPut is called.
        qpiStreamWrite(stream, data.data(), static_cast<int>(data.size()));
        // A command that is refused here is never carried out, and its code is the outcome.
        int code = qpiAdaptValidateProperties(adapter);
        if (code == 0) code = qpiAdaptPut(adapter, connection);
        const char* message = nullptr;
        qpiPropertyGetText(adapter, QPI_ERROR_MSG, 0, &message, nullptr);
        // Copied before the adapter is destroyed, as the message is only borrowed from it. Success
        // without a message gives "0 ", with the blank.
        std::string outcome = std::to_string(code) + " " + std::string(TextView(message));
        pgpadapter_config.DestroyConnectionInstance(connection);
        pgpadapter_config.DestroyAdapterInstance(adapter);
        return outcome;
    }
    std::string Content(const std::string& name) { return ReadTextFile(folder_ / name).value_or("none"); }
    void UseProgram(const std::string& program) {
        ASSERT_FALSE(SetSetting("Software/GNU/GnuPG", "gpgProgram", program));
    }
    /// In place of gpg.
    void UseScript(const std::string& script) {
        // A call with --version ends at once with success, so only the other calls run the given
        // script.
        ASSERT_FALSE(WriteFileSafely(folder_ / "gpg", "#!/bin/sh\ntest \"$1\" = --version && exit\n" + script));
        std::filesystem::permissions(folder_ / "gpg", std::filesystem::perms::owner_all);
        UseProgram(folder_ / "gpg");
    }

    static std::unique_ptr<People> people;
    ScratchFolder folder_;
};

std::unique_ptr<People> Pgp::people;

TEST_F(Pgp, EachOfTwoPeopleCanReadIt) {
    // -ADDCMD hands gpg a second recipient, so either secret key alone opens the file.
    EXPECT_EQ(Put("-ACTION ENCRYPT -R anna@x -ADDCMD \"-r bert@x\" -FILE \"for two.gpg\"", "for both"), "0 ");
    const std::string secret = Content("for two.gpg");
    EXPECT_EQ(secret.find("for both"), secret.npos);
    EXPECT_EQ(Encode("-ACTION DECRYPT -PW \"geheim eins\"", secret), "for both");
    people->Use("bert");
    EXPECT_EQ(Encode("-ACTION DECRYPT -PW \"geheim zwei\"", secret), "for both");
    // Otherwise the agent could still know the right passphrase from the call above, and the wrong
    // one would do no harm.
    People::Forget();
    EXPECT_EQ(Encode("-ACTION DECRYPT -PW wrong", secret), "-1013");
}

TEST_F(Pgp, CardsAndRulesUseIt) {
    std::string output;
    EXPECT_EQ(RunCommand({WEFT_MAPTEST, WEFT_CASE}, {.output = &output}), 0) << output;
}

TEST_F(Pgp, AWrongPassphraseLeavesTheOldTarget) {
    const std::string sign = "-ACTION SIGN -SIGTYPE CLEAR -FILE signed.txt -TRACE p.qtr -PW ";
    ASSERT_FALSE(WriteFileSafely(folder_ / "signed.txt", std::string_view("old")));
    // A neighbour with a likely name for a temporary file; it must be the same after the refused
    // and the successful call.
    ASSERT_FALSE(WriteFileSafely(folder_ / "signed.txt.tmp", std::string_view("another file")));
    People::Forget();
    const std::string refused = Put(sign + "falsch", "text");
    EXPECT_TRUE(refused.starts_with("-1013 GnuPG error encountered: gpg: ")) << refused;
    EXPECT_TRUE(refused.ends_with(": Bad passphrase")) << refused;
    EXPECT_EQ(Content("signed.txt"), "old");
    EXPECT_EQ(Put(sign + "\"geheim eins\"", "text"), "0 ");
    const std::string signedText = Content("signed.txt");
    // A clear signature leaves the text readable on a line of its own.
    EXPECT_NE(signedText.find("\ntext\n"), signedText.npos);
    EXPECT_EQ(Content("signed.txt.tmp"), "another file");
    const std::string trace = Content("p.qtr");
    // The trace repeats the command, but with stars for the passphrase.
    EXPECT_NE(trace.find("-TRACE p.qtr -PW *** "), trace.npos) << trace;
    EXPECT_EQ(trace.find("geheim"), trace.npos);

    people->Use("bert");
    // Bert's home has only Anna's public key, which is enough to verify.
    EXPECT_EQ(Encode("-ACTION VERIFY", signedText), "text\n");
    // One changed letter in the signed text must break the signature. The line break in the search
    // keeps it to the start of a line.
    EXPECT_EQ(Encode("-ACTION VERIFY", std::string(signedText).replace(signedText.find("\ntext"), 5, "\ntaxt")),
              "-1013");
}

TEST_F(Pgp, DamagedDataAreNoSuccess) {
    std::string much(3'000'000, 'x');
    // Byte i is the low eight bits of i * i / 128: 16 gives 2, and 200 gives 312, less 256, so 56.
    // Zero bytes occur too. At three million bytes the data do not fit into a pipe, so they must
    // be written and the result read at the same time.
    for (size_t i = 0; i < much.size(); ++i) much[i] = static_cast<char>(i * i >> 7);
    const std::string secret = Encode("-ACTION ENCRYPT -ENCTYPE SYMMETRIC -R x -PW \"a b\" -ENCALG TWOFISH", much);
    // Not EXPECT_EQ, which would print the megabytes on a failure.
    EXPECT_TRUE(Encode("-ACTION DECRYPT -PW \"a b\"", secret) == much);
    for (const std::string& data : {std::string("no secret"), secret.substr(0, secret.size() / 2), secret.substr(0, 3)})
        EXPECT_EQ(Encode("-ACTION DECRYPT -PW \"a b\"", data), "-1013");
    // It goes before it has read the data.
    EXPECT_EQ(Encode("-ACTION ENCRYPT -R anna@x -ADDCMD \"--no-such-option\"", much), "-1013");
}

TEST_F(Pgp, TheOlderGpgWorksToo) {
    // Made with the usual gpg and Anna's usual home, before both are exchanged.
    const std::string secret = Encode("-ACTION ENCRYPT -R anna@x", "for anna");
    const std::string home = folder_ / "old";
    std::filesystem::create_directory(home);
    std::filesystem::permissions(home, std::filesystem::perms::owner_all);
    // The loopback mode takes the passphrase from the command line, where gpg would otherwise open
    // a dialog. The exported file carries the secret key to the new home.
    Execute({"gpg", "--batch", "--pinentry-mode", "loopback", "--passphrase", "geheim eins", "--output",
             folder_ / "key", "--export-secret-keys", "anna@x"});
    SetVariable("GNUPGHOME", home);
    Execute({"gpg1", "--batch", "--import", folder_ / "key"});
    UseProgram("gpg1");
    EXPECT_EQ(Encode("-ACTION DECRYPT -PW \"geheim eins\"", secret), "for anna");
    EXPECT_EQ(Encode("-ACTION DECRYPT -PW wrong", secret), "-1013");
}

TEST_F(Pgp, Commands) {
    const std::pair<std::string, std::string> cases[] = {
        {"-DIGEST", "900150983cd24fb0d6963f7d28e17f72"},
        {"-digest -sigalg sha1", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {"-DIGEST -SIGALG RIPEMD160", "-1015"},
        {"-DIGEST -ACTION SIGN -PW x", "-1015"},
        {"-ACTION ENCRYPT -ENCTYPE SYMMETRIC", "-1002"},
        {"-ACTION SIGN", "-1002"},
        {"-ACTION BURN", "-1008"},
        {"-ACTION DECRYPT -TO 0", "-1002"},
        {"-ACTION DECRYPT -BS -5", "-1002"},
        {"-ACTION DECRYPT -ADDCMD --verbose", "-1002"},
        {"-ENCALG ROT13", "-1003"},
        {"-SIGALG X", "-1004"},
        {"-COMALG 9", "-1005"},
        {"-SIGTYPE X", "-1006"},
        {"-ENCTYPE X", "-1007"},
        {"-ACTION DECRYPT what", "-1002"},
        {"-T /none/x -DIGEST", "-1001"},
    };
    for (const auto& [command, expected] : cases) {
        std::string result = Encode(command, "abc");
        // Codes stay as they are; a digest comes as raw bytes and is written in hexadecimal, so 16
        // bytes give 32 digits.
        if (!result.starts_with("-1")) {
            std::string digits;
            // Unsigned, since a byte such as 0x90 could otherwise be widened to a negative number
            // and print as ffffff90.
            for (const unsigned char c : result) digits += FormatTemplate("%02x", static_cast<int>(c));
            result = digits;
        }
        EXPECT_EQ(result, expected) << command;
    }
    EXPECT_EQ(Encode("-DIGEST", ""), "-20");
    const std::string incomplete = "-1002 Adapter command is in error or incomplete: ";
    // These go through Put, because only the adapter gives a message. It also needs -FILE, which
    // the encoder does without. In the case with single quotes the blank splits the passphrase;
    // its second half is taken for a command and must not show in the message.
    const std::pair<std::string, std::string> refusals[] = {
        {"-ACTION SIGN -FILE x", incomplete + "Password must be provided (-PW)"},
        {"-ACTION ENCRYPT -FILE x", incomplete + "Recipient must be provided (-R)"},
        {"-ACTION SIGN -PW 'top secret' -FILE x",
         incomplete +
             "Unknown adapter command: *** has been detected. It stands behind the password, which needs double "
             "quotes when it has blanks"},
        {"-ACTION SIGN -FILE", incomplete + "-FILE has no value"},
        {"-ACTION BURN -FILE x", "-1008 Invalid action was specified: -ACTION BURN"},
        {"-ACTION DECRYPT",
         "-1009 Filename not specified or invalid or file operation error: File name must be provided (-FILE)"},
    };
    for (const auto& [command, outcome] : refusals) EXPECT_EQ(Put(command, "x"), outcome);
    EXPECT_EQ(Put("-ACTION ENCRYPT -R anna@x -FILE x", ""), "-20 There are no data to work on.");
    EXPECT_STREQ(pgpadapter_encoder_config.ErrorText(-1014), "GnuGP_executable_path_cannot_be_obtained");
    EXPECT_EQ(pgpadapter_encoder_config.ErrorText(-1000), nullptr);
    EXPECT_EQ(Encode("", "text"), "-20");
}

TEST_F(Pgp, WhatGpgsLinesMean) {
    // With two recipients, one missing secret key is no failure if the other one opened the data.
    // With a single recipient the same line is an error, even after GOOD_PASSPHRASE.
    const std::string two = "[GNUPG:] ENC_TO A\n[GNUPG:] ENC_TO B\n", missing = "[GNUPG:] NO_SECKEY A\n";
    const std::pair<std::string, const char*> cases[] = {
        {"", "done"},
        {"gpg: fatal: it burns\n", "-1013"},
        {"[GNUPG:] GOODSIG\r\n\r\n[GNUPG:] ERRSIG x", "-1013"},
        {"[GNUPG:] REVKEYSIG 9D14 anna\n", "-1013"},
        {two + "[GNUPG:] GOOD_PASSPHRASE\n" + missing, "done"},
        {two + "[GNUPG:] DECRYPTION_KEY\n" + missing, "done"},
        {two + missing, "-1013"},
        {"[GNUPG:] ENC_TO A\n[GNUPG:] GOOD_PASSPHRASE\n" + missing, "-1013"},
        {"[GNUPG:] SIGEXPIRED\n[GNUPG:] EXPSIG\n[GNUPG:] BEGIN_DECRYPTION\n", "done"},
        {"[GNUPG:] BEGIN_DECRYPTION\n[GNUPG:] EXPSIG\n", "-1013"},
    };
    // The script reads all input, sends the prepared lines to stderr, prints "done" and exits with
    // 1. "done" as the outcome thus shows that the lines decide and not the exit code. The expired
    // signature counts only when it comes after BEGIN_DECRYPTION.
    UseScript("cat > /dev/null; cat " + (folder_ / "status") + " >&2; printf done; exit 1\n");
    for (const auto& [status, outcome] : cases) {
        ASSERT_FALSE(WriteFileSafely(folder_ / "status", status));
        EXPECT_EQ(Encode("-ACTION VERIFY", "x"), outcome) << status;
    }
    // Where it would ask somebody, the line before says why it did not go on.
    UseScript("cat > /dev/null; echo \"gpg: no assurance\ngpg: cannot open '/dev/tty': none\" >&2; exit 2\n");
    EXPECT_EQ(Put("-ACTION ENCRYPT -R bert@x -FILE out", "x"), "-1013 GnuPG error encountered: gpg: no assurance");
}

/// Each writes down how many there are.
TEST_F(Pgp, ManyAtOnceTakeTurnsAtTheSecretKeys) {
    const std::string folder = folder_ / "";
    // Each run makes a folder named by its process id, counts such folders, itself included, and
    // takes its own away. A line in counts is therefore the number of runs at that moment.
    UseScript("cd " + folder +
              "\ncat >/dev/null\nmkdir at.$$\nls -d at.* | wc -l >>counts\nrmdir at.$$\nprintf done\n");
    std::vector<std::jthread> threads;
    for (int i = 0; i < 16; ++i)
        threads.emplace_back([] { EXPECT_EQ(Encode("-ACTION SIGN -U anna@x -PW x", "text"), "done"); });
    // Destroying a jthread joins it, so the file is complete when it is read.
    threads.clear();
    std::istringstream counts(Content("counts"));
    int lines = 0;
    // At most four may run together; the sixteen lines below prove that no call was dropped.
    for (int count = 0; counts >> count; ++lines) EXPECT_LE(count, 4);
    EXPECT_EQ(lines, 16);
}

TEST_F(Pgp, OneThatStallsIsEnded) {
    // It never reads its input, and a million bytes do not fit into the pipe, so the time limit
    // has to hold while the adapter is still writing.
    UseScript("sleep 600\n");
    EXPECT_EQ(Encode("-ACTION VERIFY -TO 200", std::string(1'000'000, 'x')), "-1012");
    UseProgram("/none/gpg");
    EXPECT_EQ(Encode("-ACTION VERIFY", "x"), "-1014");
}

}  // namespace
}  // namespace weft
