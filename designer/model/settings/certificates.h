// The certificates that Java trusts, and new ones: what `keytool` of any Java does with a store.
#pragma once

#include <QStringList>

#include "designer/model/base/long_work.h"

namespace weft::designer {

enum class CertificateAction { Add, Create, Delete, Update, List, Show };

/// Whom a new certificate is about, and where its key goes.
struct NewCertificate {
    QString commonName, organisation, unit, locality, state, country;
    QString keyStore;
    int days = 365;  ///< 1 to 36500
};

struct CertificateTask {
    CertificateAction action = CertificateAction::List;
    QString store, password;  ///< of what Java trusts; a new key store gets the same password
    QString file;             ///< of the certificate
    QString alias;            ///< its name in the store
    NewCertificate made;      ///< Create
};

/// The certificates that the Java of this system trusts.
QString StoreOfJava();

/// Names of fields that the action needs; empty: it can run.
QStringList MissingFor(const CertificateTask&);

struct CertificateReport {
    bool isDone = false;
    QString text;  ///< what the tool said
};
CertificateReport Run(const CertificateTask&, LongWork&);

/// "CN=shop.example, O=Smith\, Sons": empty parts are left out.
QString NameOf(const NewCertificate&);

}  // namespace weft::designer
