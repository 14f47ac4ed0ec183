// Paths as a map source keeps them: seen from its folder, with "/" or "\", with "%NAME%" for resource names.
#pragma once

#include <QString>

namespace weft::designer {

/// The file that says what stands for "%NAME%", for the whole designer; empty: nothing does. False when it cannot be
/// read.
bool UseResourceNames(const QString& file);

/// What a file that a person has chosen is stored as: seen from the source's folder, where that is shorter. One with
/// "%" stays as it is. What is typed is stored as it stands.
QString StoredPath(const QString& sourceFile, const QString& file);
/// The same for a source that is being saved there.
QString PathWhenSaved(const QString& sourceFile, const QString& file);
/// The file of this machine that a stored path leads to.
QString FullPath(const QString& sourceFile, const QString& stored);
using PathKeeper = QString (*)(const QString& sourceFile, const QString& file);
/// What a path is stored as in another source, so that it leads to the same file; as it was when it led to none, or
/// leads somewhere from there, too.
QString MovedPath(const QString& stored, const QString& fromSource, const QString& toSource,
                  PathKeeper keep = StoredPath);
/// The same for data, of which each copy of a map has its own: only what was chosen before the source had a place
/// changes.
QString MovedDataPath(const QString& stored, const QString& fromSource, const QString& toSource,
                      PathKeeper keep = StoredPath);

}  // namespace weft::designer
