/*
 * Lets the path system of Qv descend from a QvFile to the objects it has registered as
 * referencable. Any other kind of object adds no children here.
 */
#include "files/FilePathInterface.h"

#include "Qv/QvNamePathBaseInterfaceRegistry.h"
#include "files/QvFile.h"

namespace QvPersistence {

namespace {

Qv::QvNamePathBaseInterfaceRegistry::Registration<QvFile, FilePathInterface> const sRegistration;

} // namespace

void FilePathInterface::getChildren(Qv::QvBase* object, Qv::QvArray<Qv::QvBase*>& children)
{
    if (auto const* const file = dynamic_cast<QvFile*>(object)) {
        Qv::QvArray<Qv::QvBase*> const& objects = file->getReferencableObjects();
        children.insert(children.end(), objects.begin(), objects.end());
    }
}

} // namespace QvPersistence
