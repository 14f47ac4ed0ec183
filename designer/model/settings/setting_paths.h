// Folder and name in one text, as map settings keep them: "log/run.txt", "%LOGS%run.txt".
//
// What stands between "%" is a name for a folder and needs no separator behind it. Where the map's folder is taken,
// the whole text is the name.
#pragma once

#include <QString>

namespace weft::designer {

struct SettingPath {
    QString folder, name;  ///< the folder with its separator

    static SettingPath Of(const QString& text, bool isMapFolder);
    QString Text() const { return folder + name; }

    /// Gets a separator when it needs one.
    void SetFolder(const QString& folder);
    /// A folder given with the name is dropped.
    void SetName(const QString& name);
};

/// Why the text does not fit into so many bytes of a file in the system code page; empty: it does.
QString WhyNotStored(const QString& text, int bytes);

}  // namespace weft::designer
