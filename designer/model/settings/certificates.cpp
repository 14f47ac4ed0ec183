#include "designer/model/settings/certificates.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QTemporaryDir>

#include "host/child_process.h"
#include "host/files.h"
#include "host/process.h"

namespace weft::designer {
namespace {

constexpr char kUsualPassword[] = "changeit";  ///< of the store that comes with every Java

/// As for the Java that runs maps: that of the system itself, of the variable, of the machine.
QStringList JavaFolders() {
    return {QString::fromStdString(HomeFolder()) + "/java",
            QString::fromStdString(GetVariable("JAVA_HOME").value_or("")), "/usr/lib/jvm/default-java"};
}

QString KeyTool() {
    for (const QString& folder : JavaFolders())
        if (const QString tool = folder + "/bin/keytool"; QFileInfo(tool).isExecutable()) return tool;
    return "keytool";
}

/// The steps of one task; after one that failed none is done.
class Steps {
  public:
    Steps(const CertificateTask& task, LongWork& work) : task_(task), work_(work) {}

    /// A store is opened with the password, which no list of processes shows.
    bool Do(const QStringList& arguments, const QString& store = {}) {
        if (!report_.isDone) return false;
        std::vector<std::string> command{KeyTool().toStdString()};
        for (const QString& argument : arguments) command.push_back(argument.toStdString());
        const QString password = task_.password.isEmpty() ? kUsualPassword : task_.password;
        if (!store.isEmpty())
            command.insert(command.end(), {"-keystore", store.toStdString(), "-storepass:file", "/dev/fd/3"});
        std::string said;
        ChildProcess tool(command, {.commands = ChildText(password.toStdString() + '\n'),
                                    .output = AppendTo(said),
                                    .joinsOutputs = true,
                                    .ownSession = true});
        if (!tool) return Fail("Java's program keytool is needed, and is not here.");
        std::optional<int> code;
        while (!(code = tool.Wait({.time = std::chrono::milliseconds(50)})) && tool.Error() == std::errc::timed_out)
            if (!work_.Step(0, 0)) return Fail("Stopped.");
        report_.text += QString::fromStdString(said);
        report_.isDone = code == 0;
        return report_.isDone;
    }
    CertificateReport Report() && { return std::move(report_); }

  private:
    bool Fail(const QString& why) {
        report_.isDone = false;
        report_.text += why;
        return false;
    }

    const CertificateTask& task_;
    LongWork& work_;
    CertificateReport report_{.isDone = true, .text = {}};
};

QStringList Import(const CertificateTask& task, const QString& file) {
    return {"-importcert", "-noprompt", "-alias", task.alias, "-file", file};
}

CertificateReport Create(const CertificateTask& task, LongWork& work) {
    Steps steps(task, work);
    steps.Do({"-genkeypair", "-alias", task.alias, "-dname", NameOf(task.made), "-validity",
              QString::number(task.made.days), "-keyalg", "RSA"},
             task.made.keyStore);
    steps.Do({"-exportcert", "-rfc", "-alias", task.alias, "-file", task.file}, task.made.keyStore);
    steps.Do(Import(task, task.file), task.store);
    return std::move(steps).Report();
}

/// There is no way to replace a certificate but to delete it: the old one comes back when the new one does not go in.
CertificateReport Update(const CertificateTask& task, LongWork& work) {
    const QTemporaryDir folder;
    const QString old = folder.filePath("old.pem");
    Steps steps(task, work);
    const bool isOut = steps.Do({"-exportcert", "-rfc", "-alias", task.alias, "-file", old}, task.store) &&
                       steps.Do({"-delete", "-alias", task.alias}, task.store);
    if (!isOut || steps.Do(Import(task, task.file), task.store)) return std::move(steps).Report();
    UnwatchedWork toTheEnd;  // also when the person has stopped the work
    const bool isBack = Steps(task, toTheEnd).Do(Import(task, old), task.store);
    CertificateReport failed = std::move(steps).Report();
    if (isBack) {
        failed.text += '\n' + QString("The old certificate stays.");
        return failed;
    }
    const QString kept = QFileInfo(task.file).absolutePath() + '/' + task.alias + ".old.pem";
    CopyFile(old.toStdString(), kept.toStdString());
    failed.text += '\n' + QString("The old certificate is no longer in the store. It lies in %1.").arg(kept);
    return failed;
}

}  // namespace

QString StoreOfJava() {
    constexpr char kStore[] = "/lib/security/cacerts";
    for (const QString& folder : JavaFolders())
        if (!folder.isEmpty() && QFileInfo::exists(folder + kStore)) return folder + kStore;
    return JavaFolders().front() + kStore;
}

QStringList MissingFor(const CertificateTask& task) {
    const bool creates = task.action == CertificateAction::Create;
    const bool needsBoth = creates || task.action == CertificateAction::Add || task.action == CertificateAction::Update;
    QStringList missing;
    if ((needsBoth || task.action == CertificateAction::Delete) && task.alias.isEmpty()) missing.append("Alias");
    if ((needsBoth || task.action == CertificateAction::Show) && task.file.isEmpty())
        missing.append("Certificate file");
    if (creates && task.made.keyStore.isEmpty()) missing.append("Key store file");
    if (creates && task.made.commonName.isEmpty()) missing.append("Common name");
    return missing;
}

CertificateReport Run(const CertificateTask& task, LongWork& work) {
    if (task.action == CertificateAction::Create) return Create(task, work);
    if (task.action == CertificateAction::Update) return Update(task, work);
    Steps steps(task, work);
    switch (task.action) {
        case CertificateAction::Add:
            steps.Do(Import(task, task.file), task.store);
            break;
        case CertificateAction::Delete:
            steps.Do({"-delete", "-alias", task.alias}, task.store);
            break;
        case CertificateAction::Show:
            steps.Do({"-printcert", "-file", task.file});
            break;
        default:
            steps.Do(task.alias.isEmpty() ? QStringList{"-list"} : QStringList{"-list", "-v", "-alias", task.alias},
                     task.store);
    }
    return std::move(steps).Report();
}

QString NameOf(const NewCertificate& made) {
    const std::pair<const char*, const QString&> kParts[] = {{"CN", made.commonName}, {"O", made.organisation},
                                                             {"OU", made.unit},       {"L", made.locality},
                                                             {"S", made.state},       {"C", made.country}};
    QStringList name;
    for (const auto& [key, value] : kParts) {
        QString escaped;
        for (const QChar letter : value) {
            if (QStringView(u",+\"\\<>;=#").contains(letter)) escaped += '\\';
            escaped += letter;
        }
        if (!value.isEmpty()) name.append(QString("%1=%2").arg(key, escaped));
    }
    return name.join(", ");
}

}  // namespace weft::designer
