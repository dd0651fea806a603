#pragma once

#include "Qv/LivePointer.h"
#include "Qv/QvSmartPtr.h"
#include "QvPlatform/Mutex.h"
#include "objects/QvContentID.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

namespace QvSim {

/// Names an extension by its content id and stays resolved to it while content comes, goes, is replaced or gets new
/// ids. It never keeps the extension alive.
///
/// A weak reference, the default, treats an ignored extension as absent. A strong one does not, and looks its id up
/// whenever it is unresolved. One thread at a time uses a reference, while others may make its target or drop it: the
/// callback runs on the thread that does so. Assigning to a reference or destroying it waits for such a call.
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

    /// Assignments keep the callback, and call it only when the new target is ignored.
    QvContentReference& operator=(QvContentID const& id);
    /// An extension that is not registered yet is found when it is. Null clears the reference.
    QvContentReference& operator=(QvExtension* extension);
    QvContentReference& operator=(Qv::QvSmartPtr<QvExtension> const& extension);
    QvContentReference& operator=(QvContentReference const& other);

    /// Null while the reference is unresolved and for an extension that is being destroyed.
    Qv::QvSmartPtr<QvExtension> getExtension() const;

    /// The same without taking a reference: for extensions that nobody owns yet.
    QvExtension* getTarget() const
    {
        std::lock_guard const lock(m_targetMutex);
        return m_target.get();
    }

    QvContentID const& getContentID() const { return m_id; }

    /// The reference names an extension, whether that is there or not.
    bool isSet() const { return !m_id.isNull(); }

    /// The path of the target or, when that is gone, the path that the last call found.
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

    /// Notes the present path of the target, which getContentPath() still answers when the target has gone.
    void _updateBaseReference() const;
    /// For an owner that is about to end: when this returns, no other thread tells the reference of anything.
    void _disconnectFromRegistry();

    // For the content registry: until there is news of the extension, the reference takes no place among the listeners.

    /// A strong reference to a registered extension. Until _connectToRegistry() the reference hears nothing.
    static std::shared_ptr<QvContentReference> _makeUnconnected(QvExtension& extension);
    void _connectToRegistry();

protected:
    /// The target by its address, also while it dies and must not be used any more: tells a change from none.
    QvExtension* _getTargetAddress() const
    {
        std::lock_guard const lock(m_targetMutex);
        return m_target.getAddress();
    }

private:
    template <class Change>
    void update(Change const& change);
    void follow(QvContentID const& previousID, QvContentID const& presentID);
    void setTarget(QvExtension* extension);
    QvExtension* findRegistered() const;
    QvContentID getAwaitedID() const;
    bool isKeptWaiting(QvContentID const& presentID);

    /// Guards the target, and nothing is called under it: another thread may load or drop content while this one reads
    /// the target.
    mutable QvPlatform::Mutex m_targetMutex;
    /// The last known target, also while it is being destroyed: the registry then tells of its end by address.
    Qv::LivePointer<QvExtension> m_target;
    QvContentID m_id;
    mutable QvContentPath m_path;
    bool m_strong = false;
    /// What isKeptWaiting() has decided, and for which LentIDs.
    bool m_isKeptWaiting = false;
    std::uint32_t m_lentIDs = 0;
    /// The reference follows the instances in its id, too: one with the missing extension inside may come.
    bool m_isWaiting = false;

public:
    /// Called with the old and the new target when the reference resolves to another one by itself.
    std::function<void(QvExtension* oldTarget, QvExtension* newTarget)> extensionChangedCallback;
};

} // namespace QvSim
