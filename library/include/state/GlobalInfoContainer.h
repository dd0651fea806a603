/*
 * A data container that pairs a request's overall status with a nested array of per-process
 * entries, and can itself be an element of a field array.
 */
#pragma once

#include "state/ProcessAndStatus.h"

namespace QvSim {

/// Shows one request to the simulation file manager.
class GlobalInfoContainer : public QvData::Container
{
public:
    GlobalInfoContainer(Qv::QvID const& id, QvData::Container* parent);
    ~GlobalInfoContainer() override;

    using Container::operator=;

    QvData::Field<std::string> m_requestID;
    QvData::Field<std::string> m_file;
    QvData::Field<std::string> m_objectName;
    QvData::Field<bool> m_instanceValid;
    QvData::Field<bool> m_canceled;
    QvData::Field<QvSimulationFileManager::eLoadingStatus> m_globalStatus;
    QvData::FieldArray<ProcessAndStatus> m_statusPerProcess;
};

} // namespace QvSim

// Including files do not instantiate this array implicitly; one source file must hold the explicit
// instantiation, or linking can fail.
extern template class QvData::FieldArray<QvSim::GlobalInfoContainer>;
