// Importers that a host program offers to its users, and the one for type-tree scripts.
//
//     std::unique_ptr<CImporter> importer(CreateImporter(u"Scripts"));
//     static_cast<CTreewizard&>(*importer).SetSourceFile("/home/me/trade.qts");
//     importer->GetCommandLineW();      // puts the script where the maker finds it
//     ... load importer->GetTTMakerDllName() and run it on Importer.qts beside the library ...
//
// Wizard pages come with a graphical shell; until then an importer has none.

#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/export.h"

class CImportWizardPage;

// Of jni.h, which importers that use Java include themselves.
struct JavaVM_;
struct JNIEnv_;

/// A word that an importer understands on its command line.
struct CImporterCommandInfo {
    std::string word;
    bool takesValue = false;
    std::string value = {};
    bool isGiven = false;
};

/// Texts are UTF-8. The order of the virtual functions is part of the interface.
class WEFT_EXPORT CImporter {
  public:
    explicit CImporter(std::string_view name) : name_(name) {}
    CImporter(const CImporter&) = delete;
    virtual ~CImporter() = default;

    /// Prepares the import; null when it needs no command.
    virtual const char* GetCommandLineW() = 0;
    virtual const std::string& GetCommandStringUsage() const { return usage_; }
    /// Words and values, parted by "|". Messages go to standard output, or to the file.
    virtual bool ValidateCommandLine(std::string_view line, std::FILE* log, bool toConsole);
    virtual bool GenerateMTSFile(std::string_view) { return true; }
    /// The page behind this one, null for the first one; null when there is none.
    virtual CImportWizardPage* GetNextPage(CImportWizardPage*) { return nullptr; }
    virtual std::string GetDescription() = 0;
    virtual const char* GetTypeTreeName() = 0;
    virtual void DeleteFiles() = 0;
    virtual bool CheckForPostRunMapErrors(std::string&, uint32_t&) { return false; }
    virtual void PostTypeTreeCleanUp(uint32_t, uint32_t) {}
    /// The library that runs the import.
    virtual std::string GetTTMakerDllName() = 0;
    virtual void SetClassPath(std::string_view path) { classPath_ = path; }
    virtual const std::string& GetClassPath() const { return classPath_; }
    virtual void LogMessage(const std::string& text) const;
    virtual bool IsInternational() const { return true; }

    const std::string& GetName() const { return name_; }
    bool IsCommandLine() const { return isCommandLine_; }
    CImporterCommandInfo* IsCommand(std::string_view word);
    void DeleteAllCommandLines() { commands_.clear(); }
    static std::string GetVersion();  ///< major.minor
    /// Gives the Java machine of this process, which is started with the class path when there is none yet, and the
    /// calling thread's environment. 0 when there is no Java.
    static int CreateJavaVirtualMachine(const char16_t* classPath, JavaVM_** machine, JNIEnv_** env);

  protected:
    std::string usage_;
    std::vector<CImporterCommandInfo> commands_;

  private:
    std::string name_, classPath_;
    std::FILE* log_ = nullptr;
    bool toConsole_ = false;
    bool isCommandLine_ = false;  ///< a command line was validated
};

/// Offers the script that was chosen last, whoever chose it.
class WEFT_EXPORT CTreewizard : public CImporter {
  public:
    explicit CTreewizard(std::string_view name);
    ~CTreewizard() override;

    const char* GetCommandLineW() override;
    std::string GetDescription() override;
    const char* GetTypeTreeName() override { return nullptr; }
    void DeleteFiles() override {}
    std::string GetTTMakerDllName() override { return "treesmith.dll"; }

    void SetSourceFile(std::string_view path) { source_ = path; }
    void SetDestinationFile(std::string_view path) { destination_ = path; }
    const std::string& GetSourceFile() const { return source_; }
    const std::string& GetDestinationFile() const { return destination_; }

  private:
    std::string source_, destination_;
};

/// The caller deletes it.
extern "C" WEFT_EXPORT CImporter* CreateImporter(const char16_t* name);
