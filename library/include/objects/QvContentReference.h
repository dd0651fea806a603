#pragma once

#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "objects/QvContentID.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"

#include <functional>

namespace QvSim {

/// Names an extension by its content id and stays resolved to it while content comes, goes, is replaced or gets new
/// ids. It never keeps the extension alive.
///
/// A weak reference, the default, treats an ignored extension as absent. A strong one does not, and looks its id up
/// whenever it is unresolved. Belongs to the thread that changes the content.
class QvContentReference : public QvContentRegistry::Listener
{
public:
    QvContentReference() = default;
    QvContentReference(QvExtension* extension);
    QvContentReference(Qv::QvSmartPtr<QvExtension> const& extension);
    explicit QvContentReference(QvContentID const& id);
    /// Follows the extension on its own; the callback is not copied.
    QvContentReference(QvContentReference const& other);
    ~QvContentReference() override;

    /// Assignments never call the callback, which stays, except where the new target is ignored.
    QvContentReference& operator=(QvContentID const& id);
    /// An extension that is not registered yet is found when it is. Null clears the reference.
    QvContentReference& operator=(QvExtension* extension);
    QvContentReference& operator=(Qv::QvSmartPtr<QvExtension> const& extension);
    QvContentReference& operator=(QvContentReference const& other);

    /// Null while the reference is unresolved and for an extension that is being destroyed.
    Qv::QvSmartPtr<QvExtension> getExtension() const;

    /// The same without taking a reference: for extensions that nobody owns yet.
    QvExtension* getTarget() const { return m_liveTarget.valid() ? m_target : nullptr; }

    QvContentID const& getContentID() const { return m_id; }

    /// The reference names an extension, whether that is there or not.
    bool isSet() const { return !m_id.isNull(); }

    /// Where the target is, or was when it was last asked for.
    QvContentPath const& getContentPath() const;

    void enableStrongReference(bool strong);

    bool isStrongReference() const { return m_strong; }

    /// Stores the id; defined with the archives.
    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

    void onExtensionRegistered(QvExtension* extension) override;
    void onExtensionIDChanged(QvExtension* extension, QvContentID const& previousID) override;
    void onExtensionUnregistered(QvExtension* extension) override;
    void onIgnoreChanged(QvExtension* extension, bool ignored) override;
    void onExtensionReplaced(QvExtension* replaced, QvExtension* replacing) override;

    void _updateBaseReference() const;

protected:
    /// The target by its address, also while it dies and must not be used any more: tells a change from none.
    QvExtension* _getTargetAddress() const { return m_target; }

private:
    /// False when the callback has destroyed this reference.
    bool _updateExtension(QvExtension* extension);
    /// Takes the target while disconnected from the registry, and connects.
    void resolveTo(QvExtension* extension);
    void _connectToRegistry();
    void _disconnectFromRegistry();
    void setTarget(QvExtension* extension);
    QvExtension* findTarget() const;

    // The last known target, also while it dies: the news of its end is told by address. Only the weak pointer beside
    // it tells whether the extension may be used.
    QvExtension* m_target = nullptr;
    Qv::QvWeakPtr<QvExtension> m_liveTarget;
    QvContentID m_id;
    mutable QvContentPath m_path;
    bool m_strong = false;

public:
    /// Called with the old and the new target when the reference resolves to another one by itself.
    std::function<void(QvExtension* oldTarget, QvExtension* newTarget)> extensionChangedCallback;
};

} // namespace QvSim
