#include "designer/model/types/tree_import.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <array>

#include "design/treesmith/treesmith.h"

namespace weft::designer {
namespace {

constexpr qsizetype kNameRoom = 261;  ///< of the maker, with the end

QString Tr(const char* text) {
    return QCoreApplication::translate("weft::designer::TreeImport", text);
}

struct Import {
    TreeImport& result;
    LongWork& work;
};

void Hear(const TreeMakerProgress* now, void* data) {
    auto& [result, work] = *static_cast<Import*>(data);
    if (now->message) {
        const bool isError = now->errors > result.errors;
        result.messages.append({int(now->line), isError, QString::fromUtf8(now->message).trimmed()});
    }
    result.errors = now->errors;
    result.warnings = now->warnings;
    if (result.isStopped || work.Step(0, 0, Tr("Line %1").arg(now->line))) return;
    result.isStopped = true;
    CancelImportMts();
}

}  // namespace

Outcome MayImport(const QString& script, const QString& tree) {
    const QFileInfo from(script), to(tree), folder(to.absolutePath());
    if (script.isEmpty()) return Refused(Tr("Choose a script."));
    if (!from.isFile() || !from.isReadable()) return Refused(Tr("%1 cannot be read.").arg(script));
    if (tree.isEmpty()) return Refused(Tr("Name the file of the type tree."));
    if (to.isDir()) return Refused(Tr("%1 is a folder.").arg(tree));
    if (to == from) return Refused(Tr("This is the script itself."));
    if (!folder.isDir()) return Refused(Tr("There is no folder %1.").arg(folder.filePath()));
    if (!(to.exists() ? to : folder).isWritable()) return Refused(Tr("%1 cannot be written.").arg(tree));
    if (tree.toUtf8().size() >= kNameRoom) return Refused(Tr("The path of the type tree is too long."));
    return Done();
}

TreeImport ImportTree(const QString& script, const QString& tree, LongWork& work) {
    TreeImport result;
    Import import{result, work};
    std::array<char, kNameRoom> name{};
    const QByteArray wanted = tree.toUtf8();
    std::copy(wanted.begin(), wanted.end(), name.begin());
    const QByteArray command = '"' + QString(script).replace('"', "\"\"").toUtf8() + '"';
    uint16_t errors = 0, warnings = 0;
    SetTreeMakerCallback(Hear, &import);
    ImportMts(command.constData(), &errors, &warnings, name.data());
    SetTreeMakerCallback(nullptr, nullptr);
    result.errors = errors;
    result.warnings = warnings;
    // A script that only opens a tree keeps that one's file.
    const QString made = QString::fromUtf8(name.data());
    if (QFileInfo(made).isFile()) result.tree = made;
    return result;
}

}  // namespace weft::designer
