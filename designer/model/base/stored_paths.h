// Paths as a map source keeps them: seen from its folder, with "/" or "\", with "%NAME%" for resource names.
#pragma once

#include <QString>

namespace weft::designer {

/// The file that says what stands for "%NAME%", for the whole designer; empty: nothing does. False when it cannot be
/// read.
bool UseResourceNames(const QString& file);

/// What a new path is stored as: relative where the file lies on the same disk; one with "%" stays as it is.
QString StoredPath(const QString& sourceFile, const QString& file);
/// The file of this machine that a stored path leads to.
QString FullPath(const QString& sourceFile, const QString& stored);
/// What a path is stored as in another source, so that it leads to the same file; as it was when it led to none, or
/// leads somewhere from there, too.
QString MovedPath(const QString& stored, const QString& fromSource, const QString& toSource);

}  // namespace weft::designer
