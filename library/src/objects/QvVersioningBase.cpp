#include "objects/QvVersioningBase.h"

namespace QvSim {

QvVersioningBase::~QvVersioningBase() = default;

void QvVersioningBase::onLoadingPreviousVersion(QvExtension*, QvData::Container&, int) {}

std::pair<QvData::FieldBase*, QvData::FieldBase*> QvVersioningBase::restoreConnection(
    QvExtension*, std::string const&, int, QvExtension*, std::string const&, int)
{
    return {nullptr, nullptr};
}

} // namespace QvSim
