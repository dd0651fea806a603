/*
 * Walks a tree of objects through interfaces chosen for each object, to find a child by class and
 * name or the path to a target. The base version has no parent and no children; find() picks a
 * registered interface and falls back to a shared one for unknown objects.
 */
#include "Qv/QvNamePathBaseInterface.h"

#include "Qv/QvBase.h"
#include "Qv/QvNamePathBaseInterfaceRegistry.h"

#include <algorithm>

namespace Qv {

QvBase* QvNamePathBaseInterface::getParent(QvBase*)
{
    return nullptr;
}

void QvNamePathBaseInterface::getChildren(QvBase*, QvArray<QvBase*>&) {}

QvNamePathBaseInterface* QvNamePathBaseInterface::find(QvBase* object)
{
    static auto& unknown = *new QvNameBaseBaseUnknownInterface;
    QvNamePathBaseInterface* const found = QvNamePathBaseInterfaceRegistry::instance()._find(object);
    return found ? found : &unknown;
}

bool QvNamePathBaseInterface::getAlternateClassName(std::string const& searched, std::string const& found)
{
    // Not symmetric for ConfigNode: a search for it accepts a QvObject, but not the reverse.
    return (searched == "QvExtension" && found == "QvObject") || (searched == "QvObject" && found == "QvExtension") ||
           (searched == "ConfigNode" && found == "QvObject");
}

QvBase* QvNamePathBaseInterface::findChild(QvBase* parent, std::string const& className, std::string const& name)
{
    QvArray<QvBase*> children;
    getChildren(parent, children);
    children.eraseAll(nullptr);

    // Exact matches go first, so a looser match earlier in the list cannot hide one.
    for (QvBase* child : children) {
        if (child->getName() == name && className == child->getClassName()) {
            return child;
        }
    }
    // An object holds one file at most, and its name may have changed since.
    bool const anyFile = className == "QvFile";
    for (QvBase* child : children) {
        std::string const childClass = child->getClassName();
        if ((anyFile && childClass == "QvFile") ||
            (child->getName() == name && getAlternateClassName(className, childClass))) {
            return child;
        }
    }
    return nullptr;
}

// Fills the chain from the target upwards, without the parent: if P holds A and A holds T, the
// chain is T, A. It stays unchanged if nothing is found.
bool QvNamePathBaseInterface::findChild(QvArray<QvBase*>& chain, QvBase* parent, QvBase* target)
{
    QvArray<QvBase*> children;
    getChildren(parent, children);
    if (std::find(children.begin(), children.end(), target) != children.end()) {
        chain.push_back(target);
        return true;
    }
    for (QvBase* child : children) {
        // Each child may need another interface to list its children.
        if (child && find(child)->findChild(chain, child, target)) {
            chain.push_back(child);
            return true;
        }
    }
    return false;
}

} // namespace Qv
