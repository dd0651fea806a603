#pragma once

#include "QvData/Field.h"
#include "extensions/IExtension.h"
#include "extensions/IExtensionState.h"
#include "extensions/QvFactoryKey.h"

namespace QvContent {

/// Names a set of extensions and says what happens to each of them while it is active. Belongs to the simulation
/// thread.
class Configuration : public QvSim::IExtension, public QvSim::IExtensionState
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    explicit Configuration(QvSim::QvExtension* proxy);
    ~Configuration() override;

    void onLoading(QvData::Container& data, int version) override;
    void onStateRestore(std::istream& stream) override;
    void onSynchronized(QvSim::IExtension const& definition) override;
    /// Before all content but the one that loads the others.
    int getRestoreStatePriority() const override;

    /// Set it to ask for activation or deactivation.
    QvData::Field<bool>& getActivateField() { return m_activate; }

    QvData::Field<bool>& getActivatedField() { return m_activated; }

private:
    QvData::Field<bool> m_activate;
    QvData::Field<bool> m_activated;
};

} // namespace QvContent
