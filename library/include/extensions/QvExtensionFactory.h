#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "extensions/QvFactoryKey.h"

#include <cstdint>
#include <typeinfo>

namespace QvSim {

class QvExtension;

/// The types of extensions that plug-ins provide, and the one place where extensions are made from factory keys. A type
/// that is not registered has its plug-in loaded.
///
/// Any thread may call. The functions of types run one at a time; they may call back into the factory, while plug-ins
/// that other threads load go on registering their types.
class QvExtensionFactory
{
public:
    enum eType : std::int32_t
    {
        /// The node is a QvObject.
        kObject = 0,
        /// The node is a QvSimulatorModule.
        kSimulatorModule = 1,
        /// The node is a plain QvExtension.
        kExtension = 2
    };

    /// Makes an extension that carries the registered key, with its implementation; null when it cannot.
    using CreateFunction = QvExtension* (*)(QvFactoryKey const& key);
    /// Gives an existing extension the type's implementation.
    using InitFunction = void (*)(QvExtension* extension, QvFactoryKey const& key);

    QvExtensionFactory() = delete;

    /// Null when no plug-in provides the type.
    static Qv::QvSmartPtr<QvExtension> create(QvFactoryKey const& key);
    /// For content that has to stay when it cannot be made. An exception from the type's function is reported as an
    /// error, and the result is null, as without the plug-in.
    static Qv::QvSmartPtr<QvExtension> tryCreate(QvFactoryKey const& key);

    /// A key without uuid gets the one derived from its names. False for an incomplete key and a taken uuid.
    static bool _registerType(
        QvFactoryKey const& key, CreateFunction create, InitFunction init, eType type, std::type_info const& typeInfo);
    /// False while extensions live that the factory made of this type.
    static bool unregisterType(QvFactoryKey const& key);

    static bool isValid(QvFactoryKey const& key);
    /// By category, type and uuid.
    static Qv::QvArray<QvFactoryKey> getAvailableTypes(eType type);
    /// The living extensions that the factory made for the uuid, oldest first. Holds no references.
    static Qv::QvArray<QvExtension*> getInstances(QvFactoryKey const& key);

    // By the key's uuid, or by its category and type. `registeredKey` receives the key of the type that was found. The
    // new extension has no owner yet.
    static QvExtension* _create(QvFactoryKey const& key, QvFactoryKey* registeredKey);
    static QvExtension* _createFromName(QvFactoryKey const& key, QvFactoryKey* registeredKey);
    static bool _pluginInit(QvExtension* extension, QvFactoryKey const& key);
    static bool _pluginInitFromName(QvExtension* extension, QvFactoryKey const& key);
};

} // namespace QvSim
