// A map source under test, with short ways to fill it and to tell what it holds.

#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "design/sourcestore/sourcestore.h"
#include "host/files.h"
#include "host/texts.h"

namespace weft::test {

/// A card whose texts live as long as it.
struct TestCard {
    std::string name, type = "OrderFile Trade", tree = "trade.qtt", file;
    SourceCard record = {};

    const SourceCard* Record() {
        record.lpszName = name.data();
        record.lpszTypeName = type.data();
        record.lpszTreeName = tree.data();
        record.lpszFileName = file.data();
        return &record;
    }
};

class OpenSource {
  public:
    static OpenSource Create(const std::string& path) { return OpenSource(CreateMapFile(path.c_str())); }
    static OpenSource Open(const std::string& path, int access = kSourceRead) {
        return OpenSource(OpenMapFile(path.c_str(), access));
    }
    explicit OpenSource(MapSourceHandle handle) : handle_(handle) {}
    OpenSource(OpenSource&& other) noexcept : handle_(std::exchange(other.handle_, 0)) {}
    ~OpenSource() { CloseMapFile(handle_); }

    operator MapSourceHandle() const { return handle_; }

    uint16_t AddMap(const std::string& name) const {
        const uint16_t map = CreateMap(handle_, name.c_str());
        EXPECT_NE(map, 0) << name;
        return map;
    }
    uint16_t AddInput(uint16_t map, const std::string& name, const std::string& file = "") const {
        TestCard card{.name = name, .file = file};
        return CreateInputCard(handle_, map, card.Record());
    }
    uint16_t AddOutput(uint16_t map, const std::string& name, const std::string& file = "") const {
        TestCard card{.name = name, .file = file};
        return CreateOutputCard(handle_, map, card.Record());
    }
    uint16_t AddRule(uint16_t map, std::string object, std::string text) const {
        const SourceRule rule = {object.data(), text.data()};
        return CreateRule(handle_, map, &rule);
    }
    uint16_t AddRemark(uint16_t map, std::string topic, std::string text) const {
        const SourceRemark remark = {topic.data(), text.data()};
        return CreateRemark(handle_, map, &remark);
    }
    uint16_t AddAudit(uint16_t map, std::string type, uint16_t forEach = 1, uint16_t detail = 2) const {
        const SourceAudit audit = {type.data(), forEach, detail, 3};
        return CreateAudit(handle_, map, &audit);
    }
    /// "object text", or "" for a rule that there is not.
    std::string RuleAt(uint16_t map, uint16_t number) const {
        SourceRuleEx rule = {};
        if (!GetRuleEx(handle_, map, number, &rule)) return "";
        const std::string text = ToUtf8(TextView(rule.lpszLValue)) + " " + ToUtf8(TextView(rule.lpszRValue));
        FreeTexts(rule);
        return text;
    }

    /// Everything that the maps hold, as XML.
    std::string Describe() const {
        File file = File::CreateUnique(TemporaryFolder(), "weft_source_");
        const std::string path = file.Path();
        EXPECT_EQ(ExportMap(file.Detach(), handle_), 1);
        const std::string text = ReadTextFile(path).value_or("");
        RemoveFile(path);
        return text.substr(text.find("<Map "));
    }

  private:
    MapSourceHandle handle_;
};

/// Two maps with some of everything.
inline OpenSource TradeSource(const std::string& path) {
    OpenSource source = OpenSource::Create(path);
    const uint16_t main = source.AddMap("MakeInvoices"), called = source.AddMap("Größe");
    for (uint16_t map : {main, called}) {
        source.AddInput(map, "OrdersIn", "orders.txt");
        source.AddOutput(map, "InvoicesOut", "rechnungen-für-é.txt");
        source.AddRule(map, "Invoice:InvoicesOut", "=Größe(Order:OrdersIn)");
    }
    source.AddRule(main, "Lost:Nowhere", "=\"注文\"");
    source.AddRemark(main, "Why", "R&D wants it");
    source.AddAudit(main, "Order:OrdersIn");
    source.AddAudit(main, "Invoice:InvoicesOut", 4);
    EXEOPTS options;
    EXPECT_EQ(GetExecOptions(source, main, &options), 1);
    options.bUseQMCforAudit = options.bDefaultAuditFileName = 0;
    CopyText(options.szAuditDir, sizeof options.szAuditDir, "C:\\R&D\\audit.log");
    EXPECT_EQ(SetExecOptions(source, main, &options), 1);
    return source;
}

}  // namespace weft::test
