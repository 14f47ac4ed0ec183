// The loop over the statements, and those that concern whole trees.

#include <cerrno>
#include <system_error>

#include "design/treesmith/maker/maker.h"
#include "design/treesmith/maker/script.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/texts.h"

namespace weft::treesmith {

namespace {

constexpr size_t kPathSize = 260;  ///< as much as callers take back

}  // namespace

// Each keyword includes its closing '>', so "<CHARTEXT>" does not match a line that starts with
// "<CHARTEXTWESTERN>", and the order of the rows does not matter. <ADDRESTRICTION> and
// <ADDCOMPONENT> only name a type to go on with, so both run Continue.
const Maker::Statement Maker::kStatements[] = {
    {"<NEWTREE>", &Maker::NewTree, Needs::Nothing},
    {"<OPENTREE>", &Maker::OpenTree, Needs::Nothing},
    {"<PI>", &Maker::SetOptions, Needs::Nothing},
    {"<PROPAGATE>", &Maker::Propagate, Needs::Tree},
    {"<ITEM>", &Maker::AddItem, Needs::Tree},
    {"<GROUP>", &Maker::AddGroup, Needs::Tree},
    {"<CATEGORY>", &Maker::AddCategory, Needs::Tree},
    {"<ADDRESTRICTION>", &Maker::Continue, Needs::Tree},
    {"<ADDCOMPONENT>", &Maker::Continue, Needs::Tree},
    {"<SEQUENCE>", &Maker::SetSequence},
    {"<CHOICE>", &Maker::SetChoice},
    {"<UNORDERED>", &Maker::SetUnordered},
    {"<SEQUENCECOMPONENT>", &Maker::AddSequencePart},
    {"<CHOICECOMPONENT>", &Maker::AddChoicePart},
    {"<UNORDEREDCOMPONENT>", &Maker::AddUnorderedPart},
    {"<BINARYTEXT>", &Maker::SetBinaryText},
    {"<BINARYNUMBER>", &Maker::SetBinaryNumber},
    {"<BINARYDATETIME>", &Maker::SetBinaryDate},
    {"<CHARTEXTWESTERN>", &Maker::SetText},
    {"<CHARTEXTJAPANESE>", &Maker::SetText},
    {"<CHARTEXT>", &Maker::SetText},
    {"<CHARNUMBER>", &Maker::SetNumber},
    {"<CHARDATETIME>", &Maker::SetDate},
    {"<SYNTAXITEM>", &Maker::SetSyntaxItem},
    {"<VALUERESTRICTIONS>", &Maker::RestrictToValues},
    {"<RANGERESTRICTIONS>", &Maker::RestrictToRanges},
    {"<CHARRESTRICTIONS>", &Maker::RestrictToCharacters},
    {"<VALUE>", &Maker::AddValue},
    {"<RANGE>", &Maker::AddRange},
    {"<INCLUDECHAR>", &Maker::BeginCharacter},
    {"<INCLUDEFIRST>", &Maker::SetFirstCharacter},
    {"<INCLUDEAFTER>", &Maker::AddCharacter},
    {"<EXCLUDECHAR>", &Maker::AddExclusion},
    {"<ASCTYPE_XML>", &Maker::SetXmlAttributes},
};

// A run that is cancelled still goes through FinishTree, which completes and saves the open tree
// but skips the analysis once cancelled_ is set.
void Maker::Run(std::string text) {
    Script script(std::move(text));
    while (!script.AtEnd()) {
        if (cancelled_ || !Pump()) {
            log_.Report(kCancelled);
            break;
        }
        const std::string_view statement = script.Next();
        // Taken after Next, when the count stands at the end of the statement just cut.
        log_.line = script.Line();
        // A statement of 24575 bytes runs; one of 24576 is reported and not run, as it may be only
        // the first piece of a longer one.
        if (statement.size() < Script::kMaxStatement) {
            RunStatement(statement);
        } else {
            log_.Report(kTooLong);
        }
        log_.TellProgress();
    }
    FinishTree();
    // FinishTree leaves treePath_ set, so it still tells whether the run had a tree. An error
    // counted earlier keeps this message back.
    if (treePath_.empty() && log_.Errors() == 0 && !cancelled_) log_.Report(kNoTree);
}

void Maker::RunStatement(std::string_view text) {
    const size_t start = text.find_first_not_of(" \t\r\n\v\f");
    if (start == text.npos || text[start] == ';') return;
    const std::string_view line = text.substr(start);
    const auto* statement = std::find_if(std::begin(kStatements), std::end(kStatements), [&](const Statement& row) {
        return EqualFolded(line.substr(0, row.keyword.size()), row.keyword);
    });
    // For "<FOO> x" the message shows "<FOO"; without a '>' it shows the whole line.
    if (statement == std::end(kStatements)) return log_.Report(kMisplaced, line.substr(0, line.find('>')));
    // No message is needed here: NewTree and OpenTree report their own failures, and Run reports a
    // script that had no tree.
    if (statement->needs != Needs::Nothing && tree_ == 0) return;
    // hasFailed_ keeps statements that belong to a type that could not be defined from reaching
    // another type.
    if (statement->needs == Needs::Type && (hasFailed_ || current_.type == 0)) return;

    statement_ = text;
    Fields fields(line.substr(statement->keyword.size()), log_);
    const uint16_t errors = log_.Errors();
    (this->*statement->run)(fields);
    // Set after the call, because the statement may have reset current_ through Complete. The next
    // Complete reports its failures under this line.
    current_.line = log_.line;
    // Leftover fields are looked for only when the statement counted no error, since one that gave
    // up early has left fields unread.
    if (log_.Errors() == errors) fields.End();
}

void Maker::SetOptions(Fields& in) {
    constexpr int kMaxWords = 5;
    for (int i = 0; i < kMaxWords; ++i) {
        switch (in.NextWord()) {
            case Word::Analyze:
                analyzes_ = true;
                break;
            case Word::Replace:
                replaces_ = true;
                break;
            case Word::AutoClose:
            case Word::HideTree:
            case Word::Empty:
                break;
            case Word::ScriptEncoding:
                if (i == 0) break;  // scripts are read as UTF-8 whatever they say
                [[fallthrough]];
            default:
                // Ends the statement at the first word that does not fit; flags set by the words
                // before it stay set.
                return log_.Report(kUnknownOption);
        }
    }
}

// Both flags start afresh with each tree. The first Save is told to keep the previous file, and
// Save clears keepsPrevious_ once it has succeeded.
std::string Maker::ReadTreePath(Fields& in) {
    hasFailed_ = false;
    keepsPrevious_ = true;
    return in.Name(Fields::kLongNameSize);
}

void Maker::NewTree(Fields& in) {
    FinishTree();
    std::string path = ReadTreePath(in);
    const bool isTooLong = treeName_.empty() && path.size() > kPathSize;
    if (!treeName_.empty()) {
        // treeName_ stands in for the path of the script, so a second tree would be saved over the
        // first.
        if (!treePath_.empty()) return log_.Report(kSecondTree, path);
        path = treeName_;
        keepsPrevious_ = false;
    }
    if (SplitPath(std::string_view(path)).Name().find_first_of("*?") != path.npos) return log_.Report(kWildcards);
    if (path.empty() || isTooLong) return log_.Report(kTreeNotCreated);

    const auto readRoot = [&] {
        const std::string name = in.Name();
        // Two words are read and dropped so that the description is taken from its own field.
        in.NextWord();
        in.NextWord();
        const std::string description = in.Text(Fields::kDescriptionSize);
        if (name.find_first_of(" :") != name.npos) log_.Report(kTypeName, name);  // no path could have it
        tree_ = CreateTypeDB(name.c_str());
        lines_.clear();
        if (tree_ == 0) return log_.Report(kTreeNotCreated);
        treePath_ = path;
        const uint16_t root = GetRootTypeHandle(tree_);
        if (root == 0) return log_.Report(kNoRoot);
        BeginType(root, kClassCategory);
        ReadTypeSyntax(in);
        ReadOrder(in);
        ReadDocumentType(in);
        WriteInfo();
        if (!SetTypeString(tree_, root, kStringDescription, description.c_str())) log_.Report(kDescription);
    };
    // When the group is missing, the same fields are read all the same after the report, so that
    // later statements have a tree to work on.
    if (in.Group(Word::RootGroup, readRoot)) return;
    log_.Report(kMisplaced);
    readRoot();
}

void Maker::OpenTree(Fields& in) {
    FinishTree();
    const std::string path = ReadTreePath(in);
    // A path of more than 260 bytes is not passed to the store and counts as not opened.
    tree_ = path.size() > kPathSize ? 0 : OpenTypeDB(path.c_str(), kTreeReadWrite);
    if (tree_ == 0) return log_.Report(kTreeNotOpened);
    treePath_ = path;
    // The root is the current type until a statement names another. Its info is loaded but not
    // marked as new, so Complete does not write it back unchanged.
    current_.type = GetRootTypeHandle(tree_);
    if (current_.type == 0) return log_.Report(kNoRoot);
    if (!GetTypeInfo(tree_, current_.type, &current_.info)) log_.Report(kTypeInfo);
}

// Does nothing without an open tree, so Run, NewTree and OpenTree can call it at any time.
// Complete comes first, because the last type may still have an item or group waiting to be
// written.
void Maker::FinishTree() {
    if (tree_ == 0) return;
    Complete();
    SettleFarParts();
    const bool isSaved = Save();  // the report of the analysis lies beside the file
    // The first Save has cleared keepsPrevious_, so the second is told to write in place and does
    // not ask for another copy of the previous file.
    if (isSaved && analyzes_ && !cancelled_) {
        Analyze();
        Save();
    }
    CloseTypeDB(tree_);
    tree_ = 0;
}

/// What the file held before the run is kept beside it.
bool Maker::Save() {
    constexpr uint32_t kInPlace = 0, kKeepPrevious = 1;
    // Calls that succeed need not reset errno, so a value left from earlier would be shown as the
    // reason for this failure.
    errno = 0;
    if (!SaveTypeDB(tree_, treePath_.c_str(), keepsPrevious_ ? kKeepPrevious : kInPlace, true)) {
        const std::string reason = errno == 0 ? "" : std::generic_category().message(errno);
        log_.Report(kNotSaved, FormatTemplate(reason.empty() ? "%s" : "%s: %s", treePath_, reason));
        return false;
    }
    // The store leaves files of another kind alone.
    const TypeTreeHandle saved = OpenTypeDB(treePath_.c_str(), kTreeRead);
    CloseTypeDB(saved);
    if (saved == 0) {
        log_.Report(kForeignFile, treePath_);
        return false;
    }
    keepsPrevious_ = false;
    hasSaved_ = true;
    return true;
}

void Maker::Analyze() {
    struct Findings {
        const Maker& maker;
        int32_t errors = 0, warnings = 0;
    } findings{*this};
    // Without a capture the lambda converts to a plain function pointer; the findings travel
    // through pCallbackData instead. It returns 0 once the run is cancelled.
    const auto listen = [](AnalyzeState* state) -> int {
        auto& found = *static_cast<Findings*>(state->pCallbackData);
        // Overwritten, not summed, so the counts of the last call stand.
        found.errors = state->nErrors;
        found.warnings = state->nWarnings;
        // A text with neither a type nor an error mark is not passed on.
        const bool isFinding = state->lpszError && (state->hType != 0 || state->bError);
        if (!isFinding) return !found.maker.cancelled_;
        const auto line = found.maker.lines_.find(state->hType);
        const std::string text = ToUtf8(TextView(state->lpszError));
        found.maker.log_.PassOn(
            line == found.maker.lines_.end() ? text : FormatTemplate(MessageText("AtLine"), line->second, text));
        return !found.maker.cancelled_;
    };
    const bool isSound = ValidateTypeDB(tree_, listen, kAnalyzeCheck, &findings) != 0;
    // A zero result is reported as errors even when the listener has counted none.
    if (!isSound || findings.errors != 0) log_.Report(kAnalysisErrors);
    if (findings.warnings != 0) log_.Report(kAnalysisWarnings);
}

}  // namespace weft::treesmith
