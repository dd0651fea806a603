#pragma once

#include "Qv/QvArray.h"
#include "QvData/DelegateConnection.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "QvData/InterfaceField.h"
#include "application/ApplicationConfig.h"
#include "application/SimulatorApplication.h"
#include "application/SimulatorNetwork.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"
#include "objects/TypedChildren.h"

#include <string>

namespace QvSim {

/// Describes how a simulator is made of several applications, for hosts and tools: it starts nothing itself. Its
/// children are the applications and instances of their setups. What is wrong with it shows as errors of its extension,
/// always up to date. Belongs to the thread that edits the description.
class Simulator : public IObject
{
public:
    static QvFactoryKey const kFactoryKey;
    /// The folder of a simulator's data, unless the description names another one.
    static std::string const kDefaultDataStorePath;

    explicit Simulator(QvObject* proxy, int version = 0);
    ~Simulator() override;

    /// Accepts setups only as instances whose definitions lie in files of their own.
    bool isCompatible(QvExtension* extension) const override;
    bool onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    void setDataProviderPath(std::string const& path);
    std::string getDataProviderPath() const;
    void validateDataProviderPath();

    /// Null leaves the choice to the system.
    QvData::Field<SimulatorApplication*> m_dataProvider;
    SimulatorNetwork m_preferredNetwork;
    QvData::Field<bool> m_enableCustomSplashScreen;
    QvData::Field<Qv::QvString<512>> m_customSplashScreenImage;
    QvData::Field<Qv::QvString<512>> m_dataProviderPath;

private:
    void _validate();

    template <class T>
    using Children = TypedChildren<T, Qv::QvArray<QvSmartInterface<T>>>;

    Children<ApplicationConfig> m_setups;
    Children<SimulatorApplication> m_applications;
    QvData::DelegateConnection m_dataProviderObserver;
    QvData::DelegateConnection m_dataProviderPathObserver;
};

} // namespace QvSim
