#pragma once

#include <iosfwd>
#include <string>
#include <utility>

namespace QvData {

class Container;
class FieldBase;

} // namespace QvData

namespace QvSim {

class ApplicationContext;
class IObject;
class QvExtension;
class QvObject;
template <class T>
class QvSmartInterface;

/// What a plug-in implements to give an extension its behaviour. The implementation attaches itself to its extension,
/// the proxy, while it is constructed; the proxy owns it and deletes it.
///
/// The proxy calls the hooks, as a rule on the simulation thread; onStateSave may run on a worker. An exception that
/// leaves a hook is logged and ends there.
class IExtension
{
public:
    /// The version of the implementation that stands in for a missing plug-in. No other may use it.
    static constexpr int kUnknownVersion = -2147483647 - 1;

    /// The version is that of the data which the implementation stores.
    IExtension(QvExtension* proxy, int version);
    IExtension(IExtension const&) = delete;
    IExtension& operator=(IExtension const&) = delete;
    virtual ~IExtension() = 0;

    virtual void onActive();
    virtual void onInactive();
    virtual void onAddToOwner(QvObject* owner);
    virtual void onRemoveFromOwner(QvObject* owner);
    /// Reads the private data that onSaving of that version wrote.
    virtual void onLoaded(std::istream& stream, int version);
    virtual void onSaving(std::ostream& stream);
    /// May change the field values that are about to be loaded, such as container["Parameters"]["Speed"].
    virtual void onLoading(QvData::Container& container, int version);
    /// The fields that take the place of the source and the sink of a stored connection; null where the stored path
    /// still holds. Not asked for the links of control interfaces: those to a renamed field are lost.
    virtual std::pair<QvData::FieldBase*, QvData::FieldBase*> onRestoringConnection(QvExtension* source,
        std::string const& sourcePath, int sourceVersion, QvExtension* sink, std::string const& sinkPath,
        int sinkVersion);
    virtual void onStateSave(std::ostream& stream);
    virtual void onStateRestore(std::istream& stream);
    /// The extension has taken over the data of another one, whose implementation this is.
    virtual void onSynchronized(IExtension const& other);

    std::string const& getName() const;
    void setName(std::string const& name);
    /// False for the implementation that stands in for a missing plug-in.
    bool hasImplementation() const;
    ApplicationContext getApplicationContext() const;
    /// The implementation of the object that owns the extension; empty when there is none.
    QvSmartInterface<IObject> getParent() const;

    QvExtension* getProxy() const { return m_proxy; }

    int getInterfaceVersion() const { return m_interfaceVersion; }

private:
    QvExtension* m_proxy;
    int m_interfaceVersion;
};

} // namespace QvSim
