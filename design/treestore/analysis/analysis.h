// What the checks of a tree's structure have at hand: the tree, the report of what they find, and the caller who
// watches and may stop them.
//
//     void CheckSomething(Analysis& analysis) {
//         analysis.BeginTask(1309, analysis.tree.types.used);
//         analysis.ForEachType([&](uint16_t type) {
//             if (IsWrong(analysis.tree, type)) analysis.Error(3999, type);
//         });
//     }
//
// A message is a text of the store by its number. Its values are those given and, at the end, the full name of the type
// that it is about. Each one is a line of the report, which lies beside the tree with the extension ".dbe".

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "design/treestore/tree/messages.h"
#include "design/treestore/tree/tree.h"
#include "host/files.h"
#include "host/texts.h"

namespace weft::treestore {

/// What a message is about, as record numbers.
struct Subject {
    Subject() = default;
    Subject(uint16_t type) : typeHandle(type + 1) {}
    Subject(uint16_t type, uint16_t component) : typeHandle(type + 1), componentHandle(component + 1) {}

    uint16_t typeHandle = 0;       ///< 0: none
    uint16_t componentHandle = 0;  ///< the type of a component
};

class Analysis {
  public:
    /// The caller asked to stop, or the report cannot be written any more.
    struct Stopped {};

    Analysis(Tree& tree, AnalyzeCallback callback, void* callbackData, uint16_t taskCount);
    Analysis(const Analysis&) = delete;
    ~Analysis();

    Tree& tree;

    // ---- Progress

    void BeginTask(uint32_t title, size_t itemCount);
    void ReachItem(size_t item);
    /// Calls `work` with each type but the root, a type before its subtypes. `reached` counts as items done before.
    template <class Work>
    void ForEachType(Work&& work, size_t reached = 0) {
        size_t count = 0;
        for (uint16_t type : TypesInOrder()) {
            if (count++ % kProgressStep == 0) ReachItem(reached + count);
            work(type);
        }
    }
    static constexpr size_t kProgressStep = 50;

    // ---- Findings

    template <class... Values>
    void Error(uint32_t message, Subject subject, const Values&... values) {
        ++state_.nErrors;
        Note(message, subject, values...);
    }
    template <class... Values>
    void Warning(uint32_t message, Subject subject, const Values&... values) {
        ++state_.nWarnings;
        Note(message, subject, values...);
    }
    /// Without counting it.
    template <class... Values>
    void Note(uint32_t message, Subject subject, const Values&... values) {
        const std::string type = TypeName(subject);
        Write(message, subject, FormatTemplate(WideMessageText(message), values..., type));
    }
    int32_t Errors() const { return state_.nErrors; }
    bool HasFindings() const { return state_.nErrors != 0 || state_.nWarnings != 0; }

    /// Findings are counted and mended, but nobody hears of them.
    void KeepNoReport() { report_ = Report::None; }

    // ---- The end

    void Finish(bool isStopped);
    /// Tells the caller, whatever the answer.
    void Announce(uint32_t title);

  private:
    enum class Report : uint8_t { NotOpen, Open, Failed, None };

    std::vector<uint16_t> TypesInOrder() const;
    std::string TypeName(Subject subject) const;
    bool Call();
    void OpenReport();
    void Write(uint32_t message, Subject subject, std::u16string text);

    AnalyzeCallback callback_;
    AnalyzeState state_{};
    std::u16string title_;
    Report report_ = Report::NotOpen;
    File file_;
};

}  // namespace weft::treestore
