#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvID.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvData/Field.h"
#include "QvData/InterfaceFieldArray.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "stations/IRoleFeature.h"

#include <string>
#include <vector>

namespace QvSim {

/// What one operator needs to do his work: a list of role features, the control interfaces of a machine for instance,
/// which go together to the seat on which the role is played. Belongs to the simulation thread.
class QvRole : public IExtension
{
public:
    using Features = Qv::QvArray<Qv::QvSmartPtr<QvExtension>>;

    static QvFactoryKey const kFactoryKey;

    explicit QvRole(QvExtension* proxy);
    ~QvRole() override;

    void onAddToOwner(QvObject* owner) override;
    void onRemoveFromOwner(QvObject* owner) override;
    void onSynchronized(IExtension const& other) override;

    /// False for an empty handle. A feature that is listed already is listed once more.
    bool add(QvSmartInterface<IRoleFeature> const& feature);
    /// Takes out all its places in the list.
    void remove(QvSmartInterface<IRoleFeature> const& feature);
    void removeAt(unsigned long index);
    void clear();
    unsigned long getExtensionCount() const;
    /// In the order of the list, null for those that are missing.
    Qv::QvArray<QvExtension*> getAll() const;
    /// The same, and keeps them alive.
    Features getAllExtensions() const;
    /// What seats are given: all that is in the application, but for the objects in which the role itself lies, with
    /// which it would go.
    Features _getFeaturesForSeats() const;

    /// "owner.role", by which seats prefer a role.
    std::string getPreferredName() const;
    /// That of the name with the names of its owners: the same in every process.
    Qv::QvID getID() const;
    /// Those whose names these are, the outermost first.
    std::vector<QvExtension const*> _getNamedInID() const;

    QvData::Field<std::string> m_preferredName;
    QvData::FieldArray<QvData::Field<IRoleFeature*>> m_extensions;

private:
    void _updatePreferredName();
    void _updateErrors();

    QvData::DelegateConnection m_extensionsObserver;
    QvData::DelegateConnection m_nameObserver;
    QvData::DelegateConnection m_ownerNameObserver;
};

} // namespace QvSim
