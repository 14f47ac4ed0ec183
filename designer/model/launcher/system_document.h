// A system file in the system window: systems and their maps, which the Launcher runs by itself.
#pragma once

#include <QDateTime>
#include <QHash>
#include <QObject>
#include <map>

#include "designer/model/base/outcome.h"
#include "designer/model/launcher/event_trigger.h"

namespace weft::designer {

class SystemDocument : public QObject {
    Q_OBJECT
  public:
    /// Numbers stay while others come and go.
    enum class MapId : int { None };
    struct Map {
        MapId id;
        WatchDefinition watch;
    };
    struct System {
        QString name;
        std::vector<Map> maps;
    };

    /// A new one, with one system to begin with.
    SystemDocument();
    /// Null: `why` is a sentence.
    static std::unique_ptr<SystemDocument> Open(const QString& path, QString* why);

    const QString& Path() const { return path_; }  ///< empty until it is saved
    QString Name() const;
    bool IsChanged() const { return isChanged_; }
    /// Older Launchers cannot read what is saved.
    bool IsOlder() const { return isOlder_; }
    Outcome MayBeSaved() const;
    Outcome SaveAs(const QString& path);

    const std::vector<System>& Systems() const { return systems_; }
    /// Null: it is gone.
    const Map* Find(MapId) const;

    QString WhyNotSystemName(const QString& name) const;
    void AddSystem(const QString& name);
    void RenameSystem(size_t system, const QString& name);
    void RemoveSystem(size_t system);
    /// As the map was built. Refused: there is no such compiled map.
    Outcome AddMap(size_t system, const QString& path, MapId* added = nullptr);
    void RemoveMap(MapId);
    void Change(MapId, const WatchDefinition&);

    /// What the compiled map says now; read again when its file has changed.
    const CompiledCards& Compiled(const WatchDefinition&);
    /// Why the Launcher would refuse the map, or empty.
    QString Problem(const Map&);
    QString Remark(const Map&);
  signals:
    void Changed();

  private:
    struct Known {
        QDateTime time;
        CompiledCards cards;
    };
    Map* FindMap(MapId);
    void Touch();

    QString path_;
    QDateTime saved_;  ///< when the file was written
    bool isChanged_ = false, isOlder_ = false;
    int lastId_ = 0;
    std::vector<System> systems_;
    QHash<QString, Known> compiled_;
};

/// Where the Launcher looks for all that it runs when nobody names a file.
QString FolderOfSystems();

}  // namespace weft::designer
