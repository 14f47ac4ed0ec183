// A type tree under test, with short ways to build it and to tell what it holds.

#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "design/treestore/treestore.h"
#include "host/texts.h"

namespace weft::test {

// Owns the handle of a tree and closes it at the end of its life. The move constructor rules out
// copies, so two objects do not come to close the same tree by copying.
class OpenTree {
  public:
    static OpenTree Create(const char* root = "Trade") { return OpenTree(CreateTypeDB(root)); }
    static OpenTree Open(const std::string& path, uint8_t access = kTreeRead) {
        return OpenTree(OpenTypeDB(path.c_str(), access));
    }
    explicit OpenTree(TypeTreeHandle handle) : handle_(handle) {}
    // The source is left with 0, so its destructor does not close the tree that has moved on.
    OpenTree(OpenTree&& other) noexcept : handle_(std::exchange(other.handle_, 0)) {}
    ~OpenTree() { CloseTypeDB(handle_); }

    // Lets the object stand wherever the functions of the tree store want a handle, and lets tests
    // compare it with 0.
    operator TypeTreeHandle() const { return handle_; }

    /// Below the type of that path, "" for the root.
    uint16_t Add(const std::string& parent, const std::string& name, uint8_t typeClass) {
        // Type 1 is the root, which has no path below itself and so cannot be looked up by At.
        const uint16_t type = AddType(handle_, parent.empty() ? 1 : At(parent), name.c_str(), typeClass);
        EXPECT_NE(type, 0) << name;
        return type;
    }
    /// The type whose path below the root is "Group:Item".
    uint16_t At(const std::string& path) const {
        // Full paths begin with the name of the root, which differs between trees: "Groups:Order"
        // becomes "Trade:Groups:Order". An unknown path fails the test and gives 0.
        char root[256];
        GetTypeName(handle_, 1, root, 255);
        const uint16_t type = GetTypeHandle(handle_, (std::string(root) + ":" + path).c_str());
        EXPECT_NE(type, 0) << path;
        return type;
    }

    // The texts are taken by value because the component needs pointers to characters that are not
    // const.
    bool AddPart(const std::string& group, std::u16string name, std::u16string rule = u"", int32_t min = 1,
                 int32_t max = 1) {
        StructComponentEx component{};
        component.lMin = min;
        component.lMax = max;
        component.lpszComponent = name.data();
        component.lpszRule = rule.data();
        return AddComponentEx(handle_, At(group), &component, 1) != 0;
    }

    struct Part {
        std::string name, rule;
        uint16_t type;
        int32_t min, max;
    };
    Part PartAt(uint16_t group, uint16_t position) const {
        char16_t name[500], rule[5000];
        StructComponentEx component{};
        component.lpszComponent = name;
        // Sizes are given in bytes, so the 500 characters of name count as 1000.
        component.nMaxComponent = sizeof name;
        component.lpszRule = rule;
        component.nMaxRule = sizeof rule;
        EXPECT_EQ(GetComponentEx(handle_, group, position, &component), 1);
        return {ToUtf8(name), ToUtf8(rule), component.hType, component.lMin, component.lMax};
    }

    /// "Name(Subtype,Subtype)[component component]" of the type and all below it.
    std::string Describe(uint16_t type = 1) const {
        char name[256];
        if (!GetTypeName(handle_, type, name, 255)) return "?";
        std::string text = name;
        std::string inside;
        // A type number of 0 ends the chain of siblings.
        for (uint16_t child = GetFirstSubType(handle_, type); child; child = GetNextSiblingType(handle_, child)) {
            inside += (inside.empty() ? "" : ",") + Describe(child);
        }
        if (!inside.empty()) text += "(" + inside + ")";
        const uint16_t count = GetComponentCount(handle_, type);
        if (count == 0) return text;
        text += "[";
        for (uint16_t i = 0; i < count; ++i) {
            const Part part = PartAt(type, i);
            text += (i ? "|" : "") + part.name + (part.type ? "" : "?") + (part.rule.empty() ? "" : " if " + part.rule);
        }
        return text + "]";
    }

  private:
    TypeTreeHandle handle_;
};

/// Items, and groups made of them:
///   Trade(Fields(Amount,Note,OrderId),Groups(File,Order))
inline OpenTree TradeTree() {
    // Parts name a type from the inside out: "Amount Fields" is the item at the path
    // "Fields:Amount". The parts cover rules, a comment inside a rule and ranges other than the
    // usual 1 to 1.
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Fields", kClassCategory);
    tree.Add("", "Groups", kClassCategory);
    for (const char* name : {"OrderId", "Amount", "Note"}) tree.Add("Fields", name, kClassItem);
    for (const char* name : {"Order", "File"}) tree.Add("Groups", name, kClassGroup);
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"OrderId Fields"));
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Amount Fields", u"Amount Fields > 0 & Amount Fields < 100"));
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Note Fields", u"PRESENT(OrderId Fields)", 0, 5));
    EXPECT_TRUE(tree.AddPart("Groups:File", u"Order", u"COUNT($) < 10 /* Order */", 0, 0));
    return tree;
}

}  // namespace weft::test
