// Walks a type tree and rewrites its items' attributes: sizes of texts stand where characters are counted, and with -P
// paddings count characters, too. Nothing else of an item changes.
#pragma once

#include <string>

#include "design/treestore/treestore.h"
#include "tools/cmdkit/utility.h"

namespace weft {

class AttrConvertUtility : public CUtility {
  public:
    ~AttrConvertUtility() override;

    /// The program's exit code: 0 converted and saved, 2 errors were found or the tree was not saved.
    int Run();

  protected:
    std::string UsageText() const override;
    std::string InvalidSourceText() const override;
    std::string LogSuffix() const override;
    bool IsValidSourceFile(const std::string& path) override;
    void LoadAllCommandOptions() override;
    bool SetCommandOptionInfo(CCommandInfo& option) override;

  private:
    void ConvertFrom(uint16_t type);
    void ConvertItem(uint16_t type, const StructTypeInfo& info);
    /// Reads the attributes, lets `change` work on them, and writes them back when it says so.
    template <class Attributes, class Change>
    void Rewrite(uint16_t type, int (*get)(TypeTreeHandle, uint16_t, Attributes*),
                 int (*set)(TypeTreeHandle, uint16_t, const Attributes*), Change&& change);
    void Tell(uint16_t type, const char* what);
    bool Save();

    TypeTreeHandle tree_ = 0;
    bool convertsPadding_ = false;
    bool isVerbose_ = false;
    bool isWhole_ = true;  ///< no item was left out
};

}  // namespace weft
