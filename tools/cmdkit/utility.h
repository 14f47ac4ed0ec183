// What the console tools have in common: a source file and options on the command line, messages, usage text and log.
//
//     class Converter : public CUtility { ... };
//     int main(int count, char** words) {
//         Converter tool;
//         if (int fault = tool.InitalizeUtility({words + 1, words + count})) return fault;
//         return tool.Run();
//     }
//
// The first word is the source file, options follow in any order and case. All texts come from the bundle cmdkitRes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tools/cmdkit/log_file.h"

/// An option that a tool knows. Several names may have one id.
struct CCommandInfo {
    std::string text;  ///< "-LOG"
    unsigned id = 0;
    int value = 0;  ///< what SetCommandOptionInfo made of a given one
};

enum UtilityOption : unsigned {
    kOptionLog = 1,
    kOptionFail = 2,
    kOptionVerbose = 3,
    kOptionAppend = 4,
    kOptionNoLog = 5,
};

class CUtility {
  public:
    virtual ~CUtility() = default;

    /// 0 when the tool may do its work, else its exit code; the user was told why.
    int InitalizeUtility(const std::vector<std::string>& words);

    /// The text of the tools' bundle.
    static std::string GetStringFromID(const std::string& key);

  protected:
    virtual std::string UsageText() const = 0;  ///< with %s for the version
    virtual std::string InvalidSourceText() const = 0;
    virtual std::string LogSuffix() const = 0;  ///< what follows the source's name in that of the log
    virtual bool IsValidSourceFile(const std::string& path) = 0;
    virtual void LoadAllCommandOptions();
    /// Applies an option that was given. False when it is misused; the user was told.
    virtual bool SetCommandOptionInfo(CCommandInfo& option);

    void AddOption(std::string_view text, unsigned id) { known_.push_back({std::string(text), id}); }
    bool IsGiven(unsigned id) const;
    /// 0 for an option that was not given.
    int GetCommandInfoValue(unsigned id) const;

    void PrintErrorMsg(const std::string& key) const;
    std::string GetHeaderString(const std::string& toolName) const;
    std::string GetSeparator() const { return GetStringFromID("OptionSeparator"); }
    CLogFile& Log() { return log_; }
    const std::string& SourcePath() const { return source_; }  ///< absolute

  private:
    bool CollectOptions(const std::vector<std::string>& words);
    bool ParseCommandOptions();
    const CCommandInfo* FindKnown(std::string_view word) const;
    bool StartLog();
    std::string LogPath(const std::string& given) const;

    std::string source_;
    std::vector<std::string> words_;  ///< behind the source file
    size_t next_ = 0;
    std::vector<CCommandInfo> known_, given_;
    CLogFile log_;
};
