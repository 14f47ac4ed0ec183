// The name spaces of a card with their prefixes. Stored as one text: each name space, "&", its prefix and a blank.
// Addresses may have a "&" of their own, so the prefix stands behind the last one.
#pragma once

#include <QList>
#include <QString>
#include <optional>

namespace weft::designer {

struct NameSpace {
    QString address, prefix;
    bool operator==(const NameSpace&) const = default;
};

inline constexpr int kMostNameSpaceText = 2049;  ///< letters of the stored text

QList<NameSpace> ReadNameSpaces(const QString& stored);
QString WriteNameSpaces(const QList<NameSpace>&);
/// What the schema declares; null when it cannot be read.
std::optional<QList<NameSpace>> NameSpacesOfSchema(const QString& path);
/// Empty: the address can be added.
QString WhyNotNameSpace(const QList<NameSpace>&, const QString& address);

}  // namespace weft::designer
