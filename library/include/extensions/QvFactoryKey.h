#pragma once

#include "QvPlatform/QvUuid.h"

#include <string>

namespace QvSim {

/// Names one extension type: its uuid is the type's identity, category and type name it for people (and stand in for a
/// missing uuid), and the plug-in name tells the factory which plug-in provides it.
///
/// A plain value. The plug-in name comes from files and other processes too: before a plug-in is loaded by it, check
/// that it is a bare name without a path.
struct QvFactoryKey
{
    QvUuid uuid = QvUuid::NullUuid();
    std::string category;
    std::string type;
    std::string pluginName;

    /// A key that names nothing.
    QvFactoryKey() = default;

    QvFactoryKey(
        QvUuid const& uuid, std::string const& category, std::string const& type, std::string const& pluginName);

    /// True when the key can be registered: it has a uuid, a category and a type.
    bool isComplete() const;

    /// "Category.Type {uuid}"
    std::string toString() const;

    /// By category, then type, then uuid. Not the order of the equality below: equal uuids may sort apart.
    bool operator<(QvFactoryKey const& other) const;

    /// The same type: the same uuid, whatever the names.
    bool operator==(QvFactoryKey const& other) const;
};

/// The uuid that stands for a category and a type when nobody gave one: the same in every process and every run.
QvUuid deriveKeyUuid(std::string const& category, std::string const& type);

/// The other uuid that the type of a simulator module may have. The factory tries both for a key without uuid.
QvUuid deriveModuleKeyUuid(std::string const& category, std::string const& type);

/// Gives a key without uuid its derived one, provided that it has both a category and a type.
void completeKeyUuid(QvFactoryKey& key);

} // namespace QvSim
