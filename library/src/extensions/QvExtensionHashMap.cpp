/*
 * Keeps an index between extensions and the raw ids of their content ids that can be searched from
 * either side. Two maps hold it, and registering and unregistering change both together, so that
 * each entry has its counterpart in the other. The raw id is the one from the time of
 * registration: a later change of the content id is not followed, so an extension should be
 * unregistered before its id changes. Nothing here takes a lock.
 */
#include "extensions/QvExtensionHashMap.h"

#include "Qv/QvEnumTable.h"
#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"

#include <string>
#include <typeinfo>

namespace QvSim {
namespace {

std::string pathOf(QvExtension const& extension)
{
    return QvContentPath(const_cast<QvExtension*>(&extension), nullptr).getPath();
}

// For a reference, typeid gives the dynamic type, so the log names the derived class.
char const* typeOf(QvExtension const& extension)
{
    return Qv::getTypeName(typeid(extension));
}

} // namespace

QvExtensionHashMap::QvExtensionHashMap() = default;

QvExtensionHashMap::~QvExtensionHashMap() = default;

// The first registration wins. Null and a repeated call with the same id do nothing; a known
// extension with a changed id is logged and keeps its old entry. If another extension holds the
// id, the new one is logged and enters neither map.
void QvExtensionHashMap::registerExtension(QvExtension* extension)
{
    if (!extension) {
        return;
    }
    RawID const rawID = extension->getContentID().getRawIDAsWords();
    if (auto const known = m_rawIDs.find(extension); known != m_rawIDs.end()) {
        if (known->second != rawID) {
            Qv::LogErrorNoThrow("QvExtensionHashMap: Inconsistency detected for '%s (%s)', was it added previously "
                                "under a different name?\n",
                pathOf(*extension).c_str(), typeOf(*extension));
        }
        return;
    }
    auto const [holder, isNew] = m_extensions.emplace(rawID, extension);
    if (isNew) {
        m_rawIDs.emplace(extension, rawID);
        return;
    }
    QvExtension const& other = *holder->second;
    Qv::LogErrorNoThrow("QvExtensionHashMap: An extension with the same hash code already exists, added: '%s (%s)', "
                        "conflicts with: '%s (%s)'\n",
        pathOf(*extension).c_str(), typeOf(*extension), pathOf(other).c_str(), typeOf(other));
}

// Erases by the stored raw id, not the current one, so the right entry goes even if the content id
// has changed since. An unknown extension is ignored.
void QvExtensionHashMap::unregisterExtension(QvExtension* extension)
{
    if (auto const known = m_rawIDs.find(extension); known != m_rawIDs.end()) {
        m_extensions.erase(known->second);
        m_rawIDs.erase(known);
    }
}

bool QvExtensionHashMap::isRegistered(QvExtension* extension) const
{
    return m_rawIDs.contains(extension);
}

// A value-initialised RawID stands for an extension that is not registered.
QvExtensionHashMap::RawID QvExtensionHashMap::operator[](QvExtension* extension) const
{
    auto const known = m_rawIDs.find(extension);
    return known != m_rawIDs.end() ? known->second : RawID();
}

QvExtension* QvExtensionHashMap::operator[](RawID const& rawID) const
{
    auto known = m_extensions.find(rawID);
    if (known == m_extensions.end()) {
        // An id that is not found as given is tried once more in the other form that the registry
        // derives from it.
        known = m_extensions.find(QvContentRegistry::getOtherRawID(rawID));
    }
    return known != m_extensions.end() ? known->second : nullptr;
}

} // namespace QvSim
