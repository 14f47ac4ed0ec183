// Databases and queries of the files that database cards name. A file is read once, and again when it has changed:
// rows ask at each refresh. Passwords are never handed out.
#pragma once

#include <QDateTime>
#include <QHash>
#include <QStringList>

namespace weft::designer {

class QueryFiles {
  public:
    struct Query {
        QString name, database;
    };
    struct Contents {
        QStringList databases;
        QList<Query> queries;
        QString error;  ///< why there is nothing, a sentence
        QStringList QueriesOf(const QString& database) const;
    };
    /// By full path.
    const Contents& Read(const QString& path);

  private:
    struct Known {
        QDateTime time;
        qint64 size = -1;
        Contents contents;
    };
    QHash<QString, Known> known_;
};

}  // namespace weft::designer
