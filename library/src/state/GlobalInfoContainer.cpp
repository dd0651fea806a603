/*
 * Builds the field containers that describe a loading request: its file and object, whether it is
 * valid or canceled, its overall status and a list of statuses by process. Texts start empty,
 * flags false and statuses unknown until other code fills them in.
 */
#include "state/GlobalInfoContainer.h"

#include "QvData/FieldArray.inl"

// The member definitions come from the .inl file, so both element types are instantiated here for
// other source files to link against.
template class QvData::FieldArray<QvSim::ProcessAndStatus>;
template class QvData::FieldArray<QvSim::GlobalInfoContainer>;

namespace QvSim {

using eLoadingStatus = QvSimulationFileManager::eLoadingStatus;

ProcessAndStatus::ProcessAndStatus(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_process("Process", std::string(), this)
    , m_status("Status", eLoadingStatus::kUnknown, this)
{
}

ProcessAndStatus::~ProcessAndStatus() = default;

GlobalInfoContainer::GlobalInfoContainer(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_requestID("Request ID", std::string(), this)
    , m_file("File", std::string(), this)
    , m_objectName("Object Name", std::string(), this)
    , m_instanceValid("Instance Valid", false, this)
    , m_canceled("Canceled", false, this)
    , m_globalStatus("Global Status", eLoadingStatus::kUnknown, this)
    , m_statusPerProcess("Status Per Process", this)
{
    m_statusPerProcess.setMetadata(QvData::kMetadataFieldArray, true);
}

GlobalInfoContainer::~GlobalInfoContainer() = default;

} // namespace QvSim
