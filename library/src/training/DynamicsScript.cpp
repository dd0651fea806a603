#include "training/DynamicsScript.h"

#include "QvData/Container.h"
#include "extensions/QvExtension.h"
#include "extensions/TypeUuids.h"

namespace QvSim {

QvFactoryKey const DynamicsScript::kFactoryKey{
    QvUuid(TypeUuids::kDynamicsScript), "Scripting", "Dynamics Script Extension", "QuorinPythonPlugin"};

DynamicsScript::DynamicsScript(QvExtension* proxy, int version)
    : IExtension(proxy, version)
    , m_scriptPath("Script Path", proxy->getParameterContainer())
{
    m_scriptPath.setDescription("Path to the Python 3 script file to execute.");
    m_scriptPath.setNameFilters({"Python 3 script (*.py)"});
}

DynamicsScript::~DynamicsScript() = default;

} // namespace QvSim
