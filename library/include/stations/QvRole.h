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

/// A list of role features that one operator needs for his work, for instance the control interfaces of a machine. A
/// seat that gets the role gets all of them. Belongs to the simulation thread.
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
    /// The features in the order of the list, null for features that are missing.
    Qv::QvArray<QvExtension*> getAll() const;
    /// The same as getAll(), with handles that keep the features alive.
    Features getAllExtensions() const;
    /// The features that seats are given: those in the application. An object in which the role itself lies is left
    /// out: if the role hid that object, the role would be hidden with it.
    Features _getFeaturesForSeats() const;

    /// "owner.role", by which seats prefer a role.
    std::string getPreferredName() const;
    /// Made from the names of the role and of its owners: the same in every process.
    Qv::QvID getID() const;
    /// The extensions whose names make up the id, the outermost owner first.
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
