#include "designer/model/types/tree_import.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QRegularExpression>
#include <algorithm>
#include <array>

#include "design/treesmith/treesmith.h"
#include "design/treestore/treestore.h"
#include "host/files.h"

namespace weft::designer {
namespace {

constexpr qsizetype kNameRoom = 261;  ///< of the maker, with the end

struct Import {
    TreeImport& result;
    LongWork& work;
    int findings = 0;  ///< the last messages that the maker does not count: the next one says how grave they are
    uint16_t errors = 0, warnings = 0;  ///< that the maker has counted
};

/// The list has columns for the line and for how grave it is. What the analysis finds names the line of the type
/// itself.
ScriptMessage MessageOf(const TreeMakerProgress& now, const QString& text, bool isError) {
    static const QRegularExpression kAtLine("^(?:\\w+ \\d+, line|Line) (\\d+): ");
    const QRegularExpressionMatch place = kAtLine.match(text);
    if (!place.hasMatch()) return {int(now.line), isError, text};
    return {place.captured(1).toInt(), isError, text.mid(place.capturedLength())};
}

void Hear(const TreeMakerProgress* now, void* data) {
    auto& [result, work, findings, errors, warnings] = *static_cast<Import*>(data);
    const bool isCounted = now->errors != errors || now->warnings != warnings;
    const QString text = QString::fromUtf8(now->message).trimmed();
    if (now->message && !isCounted) {
        result.messages.append(MessageOf(*now, text, false));
        ++findings;
    } else if (now->message) {
        const bool isError = now->errors > errors;
        for (; findings > 0; --findings) result.messages[result.messages.size() - findings].isError = isError;
        result.messages.append(MessageOf(*now, text, isError));
    }
    errors = now->errors;
    warnings = now->warnings;
    if (result.isStopped || work.Step(0, 0, QString("Line %1").arg(now->line))) return;
    result.isStopped = true;
    CancelImportMts();
}

}  // namespace

Outcome MayImport(const QString& script, const QString& tree) {
    const QFileInfo from(script), to(tree), folder(to.absolutePath());
    if (script.isEmpty()) return Refused("Choose a script.");
    if (!from.isFile() || !from.isReadable()) return Refused(QString("%1 cannot be read.").arg(script));
    if (from.suffix().compare("xsd", Qt::CaseInsensitive) == 0)
        return Refused("A schema needs no import: cards take it as their type tree.");
    if (tree.isEmpty()) return Refused("Name the file of the type tree.");
    if (to.isDir()) return Refused(QString("%1 is a folder.").arg(tree));
    if (to == from) return Refused("This is the script itself.");
    if (!folder.isDir()) return Refused(QString("There is no folder %1.").arg(folder.filePath()));
    if (!(to.exists() ? to : folder).isWritable()) return Refused(QString("%1 cannot be written.").arg(tree));
    if (tree.toUtf8().size() >= kNameRoom) return Refused("The path of the type tree is too long.");
    return Done();
}

TreeImport ImportTree(const QString& script, const QString& tree, LongWork& work) {
    TreeImport result;
    Import import{result, work};
    std::array<char, kNameRoom> name{};
    const QByteArray wanted = tree.toUtf8();
    std::copy(wanted.begin(), wanted.end(), name.begin());
    const QByteArray command = '"' + QString(script).replace('"', "\"\"").toUtf8() + '"';
    SetTreeMakerCallback(Hear, &import);
    int32_t isOldKept = 0;
    ImportMtsInPlace(command.constData(), nullptr, nullptr, name.data(), &isOldKept);
    SetTreeMakerCallback(nullptr, nullptr);
    // A person compares the numbers with the list, which has what the analysis found line by line.
    result.errors = int(std::ranges::count(result.messages, true, &ScriptMessage::isError));
    result.warnings = int(result.messages.size()) - result.errors;
    // A script that only opens a tree keeps that one's file.
    const QString made = QString::fromUtf8(name.data());
    if (QFileInfo(made).isFile()) result.tree = made;
    result.isOldKept = isOldKept != 0;
    return result;
}

}  // namespace weft::designer
