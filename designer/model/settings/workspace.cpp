#include "designer/model/settings/workspace.h"

#include "host/settings.h"

namespace weft::designer {
namespace {

constexpr char kPlaces[] = "Designer/Remembered";

}  // namespace

CMapEditWorkSpace::CMapEditWorkSpace() = default;

CMapEditWorkSpace& CMapEditWorkSpace::GetItsInstance() {
    static CMapEditWorkSpace workspace;
    return workspace;
}

QString CMapEditWorkSpace::Remembered(const QString& name) {
    return QString::fromStdString(GetSetting(kPlaces, name.toStdString()).value_or(""));
}

void CMapEditWorkSpace::Remember(const QString& name, const QString& value) {
    if (value != Remembered(name)) SetSetting(kPlaces, name.toStdString(), value.toStdString());
}

}  // namespace weft::designer

#include "moc_workspace.cpp"
