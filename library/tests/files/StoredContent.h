/*
 * Supplies two small extension types and the helpers that create, save and load them for tests of
 * object files. Tank contributes ordinary fields and accepts children, while Gauge takes part in
 * saving and loading through hooks. The hooks report to static functions that a test can set, so a
 * test can watch the order of calls or swap an extension while a file loads. make registers both
 * types before it creates anything; load does not, so registerTypes has to have run before it.
 */
#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/RegisterType.h"
#include "files/IObsolete.h"
#include "files/QvObjectSerializer.h"
#include "objects/IObject.h"

#include <functional>
#include <istream>
#include <ostream>
#include <string>

/// Content for object files: a tank that holds anything, and a gauge with data that no field shows.
namespace StoredContent {

class Tank : public QvSim::IObject
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b01"), "Test", "Tank", ""};

    explicit Tank(QvSim::QvObject* proxy)
        : IObject(proxy, 4)
        , level("level", 0.0, proxy->getInputContainer())
        , size("size", 0.0, proxy->getParameterContainer())
    {
        // Has to follow the construction of level, as it is given the field itself.
        QvSim::QvObject::setInstanceData(level);
    }

    ~Tank() override = default;

    // Accepting any extension lets tests nest tanks and gauges freely.
    bool isCompatible(QvSim::QvExtension*) const override { return true; }

    /// Instances have their own value of this field.
    QvData::Field<double> level;
    QvData::Field<double> size;
};

class Gauge : public QvSim::IExtension, public QvSim::IObsolete
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b02"), "Test", "Gauge", ""};

    explicit Gauge(QvSim::QvExtension* proxy)
        : IExtension(proxy, 7)
        , scale("scale", 1.0, proxy->getParameterContainer())
        , marks("marks", proxy->getParameterContainer())
    {
        // Paired with the decrement in the destructor, so a test can tell whether each gauge that
        // was created has gone.
        ++sAlive;
    }

    ~Gauge() override { --sAlive; }

    void onSaving(std::ostream& stream) override
    {
        call("onSaving");
        // The text is written without an end mark, and onLoaded reads up to a line break or the
        // end of the stream. A serial therefore has to be a single line to come back whole.
        stream << serial;
    }

    void onLoading(QvData::Container&, int) override { call("onLoading"); }

    void onLoaded(std::istream& stream, int version) override
    {
        call("onLoaded");
        std::getline(stream, serial, '\n');
        // Kept so that a test can compare it with the version 7 that the constructor passes on.
        loadedVersion = version;
    }

    Qv::QvSmartPtr<QvSim::QvExtension> replaceObsoleteExtension(QvSim::QvExtension* obsolete) override
    {
        // Without a replacement function the extension is returned as it is, so it stays in place.
        return sReplace ? sReplace(obsolete) : obsolete;
    }

    QvData::Field<double> scale;
    /// The elements have only fields that are added at run time.
    QvData::FieldArray<QvData::Container> marks;
    std::string serial;
    int loadedVersion = 0;

    // The static members are shared by all gauges and outlast a test, so functions set here remain
    // until they are reset.
    static inline int sAlive = 0;
    /// Called by the hooks, with the extension and the name of the hook.
    static inline std::function<void(QvSim::QvExtension*, std::string const&)> sOnHook;
    static inline std::function<Qv::QvSmartPtr<QvSim::QvExtension>(QvSim::QvExtension*)> sReplace;

private:
    void call(char const* hook)
    {
        // Calling an empty std::function would throw, and most uses need no hook.
        if (sOnHook) {
            sOnHook(getProxy(), hook);
        }
    }
};

inline void registerTypes()
{
    // The two types are registered together, so the key of Tank answers for both and repeated
    // calls do nothing.
    if (!QvSim::QvExtensionFactory::isValid(Tank::kKey)) {
        QvSim::registerType<QvSim::QvObject, Tank>(Tank::kKey);
        QvSim::registerType<QvSim::QvExtension, Gauge>(Gauge::kKey);
    }
}

template <class Type>
Qv::QvSmartPtr<QvSim::QvExtension> make(char const* name)
{
    // The factory can create only types whose key it knows.
    registerTypes();
    auto extension = QvSim::QvExtensionFactory::create(Type::kKey);
    extension->setName(name);
    return extension;
}

// The extension must be implemented by a Gauge, as the result is dereferenced without a check.
inline Gauge& gaugeOf(QvSim::QvExtension* extension)
{
    return *QvSim::implementationAs<Gauge>(extension);
}

/// Null when the file has none.
inline Qv::QvSmartPtr<QvSim::QvObject> load(std::string const& path)
{
    QvSim::QvObjectSerializer serializer;
    return serializer.load(path, 0) ? serializer.getObject() : nullptr;
}

// The flags select the format, for example QvArchive::eXml.
inline bool save(Qv::QvSmartPtr<QvSim::QvExtension> const& object, std::string const& path, int flags = 0)
{
    return QvSim::QvObjectSerializer(object->toObject()).save(path, flags);
}

} // namespace StoredContent
