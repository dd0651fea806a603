#pragma once

#include "Qv/QvString.h"
#include "QvData/FilenameField.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

namespace QvSim {

/// A script that runs as part of the dynamics content. The script plug-in derives the class that runs it and registers
/// it under kFactoryKey.
class DynamicsScript : public IExtension
{
public:
    static QvFactoryKey const kFactoryKey;

    DynamicsScript(QvExtension* proxy, int version);
    ~DynamicsScript() override;

    virtual void run() = 0;

private:
    QvData::Field<Qv::QvString<512>> m_scriptPath;
};

} // namespace QvSim
