#include "designer/model/source/unsaved_copies.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>

#include "designer/model/settings/workspace.h"
#include "designer/model/source/stored_source.h"
#include "host/settings.h"

namespace weft::designer {
namespace {

constexpr char kKnown[] = "unsaved copies";
constexpr QLatin1String kEnding(".unsaved");
constexpr QChar kLine = u'|', kPart = u'*';  ///< between copies, and between the parts of one

QString Beside(const QString& source) {
    return source + kEnding;
}

/// Of this process alone.
QString BesideSettings(const QString& source) {
    const QDir folder(QFileInfo(QString::fromStdString(SettingsPath())).absolutePath() + "/unsaved");
    folder.mkpath(".");
    const QString name = QFileInfo(source).fileName();
    return folder.filePath(QString("%1.%2%3").arg(name).arg(QCoreApplication::applicationPid()).arg(kEnding));
}

File Lock(const QString& copy) {
    return File(copy.toStdString(), FileMode::Read, FileLock::Exclusive);
}

/// Where copies lie, for the next start. Two designers may share the list, so it is read each time.
QList<LeftCopy> Known() {
    QList<LeftCopy> known;
    for (const QString& line : CMapEditWorkSpace::Remembered(kKnown).split(kLine, Qt::SkipEmptyParts)) {
        const QStringList parts = line.split(kPart);
        if (parts.size() == 3) known.append({parts[0], parts[1], parts[2] == "file"});
    }
    return known;
}

void Keep(const QList<LeftCopy>& copies) {
    QStringList lines;
    for (const LeftCopy& copy : copies)
        lines.append(QStringList{copy.source, copy.copy, copy.hasFile ? "file" : "new"}.join(kPart));
    CMapEditWorkSpace::Remember(kKnown, lines.join(kLine));
}

bool IsLeft(const LeftCopy& left) {
    const QFileInfo copy(left.copy), source(left.source);
    const bool isNewer = !left.hasFile || !source.exists() || copy.lastModified() > source.lastModified();
    return copy.isFile() && isNewer && Lock(left.copy);
}

}  // namespace

UnsavedCopies& UnsavedCopies::Of(MapSources& sources) {
    auto* const made = sources.findChild<UnsavedCopies*>({}, Qt::FindDirectChildrenOnly);
    return made ? *made : *new UnsavedCopies(sources);
}

UnsavedCopies::UnsavedCopies(MapSources& sources) : QObject(&sources), sources_(sources) {
    connect(&sources, &MapSources::Opened, this, [this](CMapEditDoc* source) {
        connect(source, &CMapEditDoc::Saved, this, [this, source] {
            if (!source->IsChanged()) Drop(source);
        });
    });
    connect(&sources, &MapSources::Closing, this, &UnsavedCopies::Drop);
}

UnsavedCopies::~UnsavedCopies() {
    while (!copies_.empty()) Drop(copies_.begin()->first);
}

void UnsavedCopies::Write() {
    if (CMapEditWorkSpace::GetItsInstance().Options().minutesBetweenSaves == 0) return;
    for (CMapEditDoc* const source : sources_.All()) {
        const auto known = copies_.find(source);
        if (!source->IsChanged()) {
            Drop(source);
            continue;
        }
        const bool isOld = known == copies_.end() || known->second.edit != source->LastEdit();
        if (isOld && !WriteOne(*source))
            Q_EMIT Failed(QString("No copy could be made of the edits in %1. Save them.").arg(source->Name()));
    }
}

bool UnsavedCopies::WriteOne(CMapEditDoc& source) {
    const QString path = source.Source().Path();
    const bool isOwn = copies_.contains(&source);
    // Another designer may work on the same source.
    const bool isBeside =
        source.HasFile() && (isOwn || !QFileInfo::exists(Beside(path)) || Lock(Beside(path)).IsOpen());
    QString file = Beside(path);
    if (!isBeside || !source.WriteCopy(file)) {
        file = BesideSettings(path);
        if (!source.WriteCopy(file)) return false;
    }
    const LeftCopy place{path, file, source.HasFile()};
    if (isOwn && copies_[&source].place != place) Drop(&source);
    // One of a source that can only be read is written again all the same.
    QFile::setPermissions(file, QFile::permissions(file) | QFile::WriteOwner | QFile::ReadOwner);
    copies_[&source] = {place, source.LastEdit(), Lock(file)};
    QList<LeftCopy> known = Known();
    if (!known.contains(place)) Keep(known << place);
    return true;
}

void UnsavedCopies::Drop(CMapEditDoc* source) {
    const auto copy = copies_.extract(source);
    if (!copy.empty()) Remove(copy.mapped().place);
}

void UnsavedCopies::Remove(const LeftCopy& left) {
    QFile::remove(left.copy);
    QList<LeftCopy> known = Known();
    if (known.removeAll(left) > 0) Keep(known);
}

QList<LeftCopy> UnsavedCopies::AllLeft() {
    QList<LeftCopy> left = Known();
    left.removeIf([](const LeftCopy& copy) { return !IsLeft(copy); });
    return left;
}

std::optional<LeftCopy> UnsavedCopies::LeftFor(const QString& source) {
    if (const LeftCopy beside{source, Beside(source)}; IsLeft(beside)) return beside;
    for (const LeftCopy& left : AllLeft())
        if (left.hasFile && left.source == source) return left;
    return {};
}

QString UnsavedCopies::CopyOf(CMapEditDoc& source) const {
    const auto copy = copies_.find(&source);
    return copy == copies_.end() ? QString() : copy->second.place.copy;
}

Outcome UnsavedCopies::Take(CMapEditDoc& source, const LeftCopy& left) {
    if (const Outcome end = source.TakeCopy(left.copy); !end) return end;
    copies_[&source] = {left, source.LastEdit(), Lock(left.copy)};
    return Done();
}

}  // namespace weft::designer

#include "moc_unsaved_copies.cpp"
