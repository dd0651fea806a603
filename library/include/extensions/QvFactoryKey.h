#pragma once

#include "QvPlatform/QvUuid.h"

#include <string>

namespace QvSim {

/// Names one extension type: its uuid is the type's identity, category and type name it for people (and stand in for a
/// missing uuid), and the plug-in name tells the factory which plug-in provides it.
///
/// A plain value. The plug-in name comes from files and other processes too: whoever loads a plug-in by it checks first
/// that it is a bare name.
struct QvFactoryKey
{
    QvUuid uuid = QvUuid::NullUuid();
    std::string category;
    std::string type;
    std::string pluginName;

    /// A key that names nothing.
    QvFactoryKey() = default;

    QvFactoryKey(
        const QvUuid& uuid, const std::string& category, const std::string& type, const std::string& pluginName);

    /// True when the key can be registered: it has a uuid, a category and a type.
    bool isComplete() const;

    /// "Category.Type {uuid}"
    std::string toString() const;

    /// By category, then type, then uuid. Not the order of the equality below: equal uuids may sort apart.
    bool operator<(const QvFactoryKey& other) const;

    /// The same type: the same uuid, whatever the names.
    bool operator==(const QvFactoryKey& other) const;
};

/// The uuid that stands for a category and a type when nobody gave one: the same in every process and every run.
QvUuid deriveKeyUuid(const std::string& category, const std::string& type);

/// The same for keys that were written for simulator modules in their own right.
QvUuid deriveModuleKeyUuid(const std::string& category, const std::string& type);

/// Gives a key without uuid its derived one, provided that it has both a category and a type.
void completeKeyUuid(QvFactoryKey& key);

} // namespace QvSim
