// Map sources that older revisions wrote: their records were smaller, and their texts were not in UTF-8.

#include <gtest/gtest.h>

#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"
#include "tests/support/hex.h"

namespace weft {
namespace {

using test::Bytes;
using test::Hex;
using test::OpenSource;

/// A file with pools of records of four bytes.
class OldFile {
  public:
    OldFile(uint8_t revision, uint8_t flags = 0) : revision_(revision), header_(revision == 0 ? 80 : 128) {
        const std::string_view magic = "QUILSRC.MAP";
        std::copy(magic.begin(), magic.end(), header_.begin());
        header_[12] = 2;
        header_[13] = revision;
        header_[14] = flags;
    }

    void Count(size_t at, uint16_t number) { StoreLe16(&header_[at], number); }

    /// The pool of that kind, 1 to 7, in this order; entries in hexadecimal, shorter ones first.
    void AddPool(int kind, const std::vector<const char*>& entries) {
        Bytes area, index;
        for (const char* text : entries) {
            const Bytes entry = Hex(text);
            AppendLe(index, static_cast<uint16_t>(area.size() / 4));
            if (kind <= 2) AppendLe(area, uint16_t{0});
            AppendLe(area, uint16_t{1});
            AppendLe(area, static_cast<uint16_t>(entry.size()));
            area.insert(area.end(), entry.begin(), entry.end());
            do area.push_back(0);
            while (area.size() % 4 != 0);
        }
        Count(kind == 7 ? 104 : 24 + 4 * kind, static_cast<uint16_t>(entries.size()));
        const size_t sizes = revision_ == 0 ? 48 : 64, shifts = revision_ == 0 ? 72 : 112;
        StoreLe32(&header_[kind == 7 ? 108 : sizes + 4 * (kind - 1)], static_cast<uint32_t>(area.size()));
        header_[shifts + (kind > 5 ? kind : kind - 1)] = 2;
        Add(area);
        Add(index);
    }
    void AddLists(const char* hex) {
        const Bytes lists = Hex(hex);
        StoreLe32(&header_[revision_ == 0 ? 68 : 88], static_cast<uint32_t>(lists.size()));
        Add(lists);
    }
    void Add(const Bytes& bytes) { body_.insert(body_.end(), bytes.begin(), bytes.end()); }

    OpenSource Open(const std::string& path) const {
        Bytes file = header_;
        file.insert(file.end(), body_.begin(), body_.end());
        WriteFileSafely(path, ByteView(file));
        return OpenSource::Open(path, kSourceReadWrite);
    }

  private:
    uint8_t revision_;
    Bytes header_, body_;
};

struct ReadCard : SourceCardEx {
    ReadCard(const OpenSource& source, bool isInput, uint16_t number = 1) : SourceCardEx{} {
        EXPECT_EQ(isInput ? GetInputCardEx(source, 1, number, this) : GetOutputCardEx(source, 1, number, this), 1);
    }
    ~ReadCard() { FreeTexts(*this); }
};

std::string Text(const char16_t* text) {
    return ToUtf8(TextView(text));
}

TEST(OlderSource, FirstRevision) {
    const ScratchFolder folder;
    OldFile file(0);
    file.Count(16, 1);           // maps
    file.Count(22, 2);           // cards
    file.AddPool(1, {"4D E9"});  // "Mé" in windows-1252
    file.AddPool(2, {"01 00 49 E9", "01 00 4F 75 74"});
    file.AddPool(3, {"54"});
    file.AddPool(4, {"74", "66 E9"});
    file.AddPool(5, {"01 00 4F 03 00 3D E9 49"});
    file.AddLists("00 00 00 00 00 00 00 00  01 00 00 00 00 00 00 00  01 00 00 00 00 00 00 00");
    file.Add(Hex("01 00 01 00  01 00 01 00  01 00 02 00  01 00 03 00"));
    file.Add(Hex("01 00 01 00 00 00 01 00 03 00 01 09 00 00 00 00"));
    file.Add(Hex("04 00 01 00 00 00 01 00 03 00 32 00 00 00 00 00"));
    const std::string path = folder / "old.qms";
    const OpenSource source = file.Open(path);
    ASSERT_NE(source, 0u);
    EXPECT_EQ(GetMSFChangedFlag(source), 1);
    const auto check = [&] {
        EXPECT_EQ(GetMapNumber(source, "Mé"), 1);
        EXPECT_EQ(source.RuleAt(1, 1), "O =éI");
        const ReadCard in(source, true), out(source, false);
        EXPECT_EQ(Text(in.lpszName) + Text(in.lpszTypeName) + Text(in.lpszTreeName) + Text(in.lpszFileName), "IéTtfé");
        EXPECT_EQ(in.wMapSuccessAction, 1);
        EXPECT_EQ(in.wScope, 1);
        EXPECT_EQ(in.byUpdateNo, 9);
        EXPECT_TRUE(in.bIntegralMode && in.bBackupAlways && in.bMapDirectory && !in.bReuseWorkArea);
        EXPECT_TRUE(in.bRollbackOnFailure && in.bIgnoreAdapterWarnings && !in.bRetrySwitch);
        EXPECT_EQ(out.wMapSuccessAction, 8);
        EXPECT_EQ(out.bReuseWorkArea, 1);
    };
    check();
    ASSERT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
    check();
    const Bytes saved = ReadBinaryFile(path).value();
    EXPECT_EQ(Bytes(saved.begin() + 12, saved.begin() + 24), Hex("02 11 00 00  01 00 00 00 00 00  02 00"));
}

TEST(OlderSource, DatabaseUpdatesBecomeCommands) {
    const ScratchFolder folder;
    OldFile file(2);
    file.Count(16, 1);
    file.Count(22, 1);
    file.AddPool(1, {"4D"});
    file.AddPool(2, {"01 00 4F"});
    file.AddPool(6, {"51"});
    file.AddLists("00 00 00 00 00 00 00 00");
    file.Add(Hex("01 00 01 00  00 00 00 00  01 00 01 00  00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"));
    file.Add(Hex("01 00 00 00 00 00 00 00  00 00 01 00 00 00 00 00  00 05 42 00 00 00 00 00"));
    const ReadCard card(file.Open(folder / "old.qms"), false);
    EXPECT_EQ(Text(card.lpszDBQName), "Q");
    EXPECT_EQ(Text(card.lpszDBCommand), "-UP");
    EXPECT_EQ(card.byIOType, 5);
}

TEST(OlderSource, JapaneseTextsAndNarrowOptions) {
    struct Case {
        uint8_t revision;
        uint16_t runtime;
        uint32_t auditLog, burstAudit;
        int32_t restrictions;
        uint32_t fetchUnit;
    };
    for (const Case& expected :
         {Case{3, 0, 1, 1, 1, 6}, Case{8, 0, 1, 1, 1, 5}, Case{9, 0, 1, 1, 1, 5}, Case{10, 0, 1, 1, 2, 5},
          Case{12, 0, 3, 2, 2, 5}, Case{13, 0, 3, 2, 2, 5}, Case{14, 2, 3, 2, 2, 5}, Case{15, 2, 3, 2, 2, 5}}) {
        SCOPED_TRACE(int{expected.revision});
        const ScratchFolder folder;
        OldFile file(expected.revision, 0x04);
        const bool isUtf8 = expected.revision >= 13;
        file.Count(16, 1);
        file.Count(22, 1);
        file.Count(92, 1);
        file.AddPool(1, {isUtf8 ? "E6 B3 A8" : "92 8D"});
        file.AddPool(2, {isUtf8 ? "01 00 E6 B3 A8" : "01 00 92 8D"});
        file.AddPool(4, {"66 C3 A9"});  // a card's file is in the system code page
        file.AddPool(7, {isUtf8 ? "04 00 E6 B3 A8 00 01 00 00" : "03 00 92 8D 00 01 00 00"});
        file.AddLists("00 00 00 00 00 00 00 00  01 00 00 00 00 00 00 00");
        file.Add(
            Hex("01 00 11 00  01 00 01 00  00 00 00 00  00 00 00 00  01 00 02 00  00 00 00 00  01 00 00 00"
                "00 00 00 00"));
        file.Add(
            Hex("01 00 00 00 00 00 00 00 00 00 00 00 00 00 01 00  07 00 01 00 00 00 00 00 06 00 01 00 00 00 00 00"
                "00 00 00 00 00 00 00 00  05 00 00 00 00 00 00 00"));
        file.Add(
            Hex("00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00  9E 07 00 00"
                "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00  03 02  10 C0 01 00  02 00 00 00"));
        const OpenSource source = file.Open(folder / "old.qms");
        ASSERT_NE(source, 0u);
        EXPECT_EQ(GetMapNumber(source, "注"), 1);
        const ReadCard card(source, true);
        EXPECT_EQ(Text(card.lpszName) + " " + Text(card.lpszFileName), "注 fé");
        EXPECT_EQ(card.wMapSuccessAction, expected.revision < 8 ? 1 : 7);
        EXPECT_EQ(card.dwFetchUnit, expected.fetchUnit);
        SourceRemarkEx remark = {};
        EXPECT_EQ(GetRemarkEx(source, 1, 1, &remark), 1);
        EXPECT_EQ(Text(remark.lpszTopic), "注");
        FreeTexts(remark);
        EXEOPTS options;
        ASSERT_EQ(GetExecOptions(source, 1, &options), 1);
        EXPECT_EQ(options.wDateResolution, 1950);
        EXPECT_EQ(options.dwAuditLog, expected.auditLog);
        EXPECT_EQ(options.dwBurstAudit, expected.burstAudit);
        EXPECT_EQ(options.nRestrictions, expected.restrictions);
        EXPECT_EQ(GetMapRuntime(source, 1), expected.runtime);
    }
}

}  // namespace
}  // namespace weft
