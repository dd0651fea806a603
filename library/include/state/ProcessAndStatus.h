#pragma once

#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "state/QvSimulationFileManager.h"

#include <string>

namespace QvSim {

/// Shows how far one process has come with a request to the simulation file manager.
class ProcessAndStatus : public QvData::Container
{
public:
    ProcessAndStatus(Qv::QvID const& id, QvData::Container* parent);
    ~ProcessAndStatus() override;

    using Container::operator=;

    QvData::Field<std::string> m_process;
    QvData::Field<QvSimulationFileManager::eLoadingStatus> m_status;
};

} // namespace QvSim

extern template class QvData::FieldArray<QvSim::ProcessAndStatus>;
