// What two map sources differ in, as a text for people: maps and cards that the other one lacks, or has otherwise.
#pragma once

#include <QByteArray>

#include "designer/model/base/outcome.h"
#include "designer/model/compare/source_copy.h"

namespace weft::designer {

/// Exactly "No Difference" when they are the same. Blanks in rules count, and maps belong together by name.
QByteArray DifferenceReport(const SourceCopy& first, const SourceCopy& second);
bool AreSame(const SourceCopy&, const SourceCopy&);  ///< the report says so
/// Where it is written when nobody says otherwise: beside the first source, ending in ".qmd".
QString DifferenceReportPath(const QString& firstSource);
/// Never over one of the sources.
Outcome WriteDifferenceReport(const SourceCopy& first, const SourceCopy& second, const QString& path);

}  // namespace weft::designer
