#pragma once

#include "Qv/QvArray.h"

#include <string>

namespace Qv {

class QvBase;

/// Tells the parent and the children of one kind of named object, so that objects can be found by a path of names. Each
/// kind registers its own with QvNamePathBaseInterfaceRegistry. One thread at a time builds or resolves paths.
class QvNamePathBaseInterface
{
public:
    virtual ~QvNamePathBaseInterface() = default;

    /// Null when the object has none.
    virtual QvBase* getParent(QvBase* object);

    /// Appends the children in their order.
    virtual void getChildren(QvBase* object, QvArray<QvBase*>& children);

    /// Answers for any object; one of an unregistered kind has neither parent nor children.
    static QvNamePathBaseInterface* find(QvBase* object);

    /// The child of that name and class, else one of that name whose class stands for the other (see below), or null.
    QvBase* findChild(QvBase* parent, std::string const& className, std::string const& name);

    /// Searches the whole tree below the parent. Appends the target and then its ancestors below the parent.
    bool findChild(QvArray<QvBase*>& chain, QvBase* parent, QvBase* target);

    /// Whether an object of the second class may be what a path calls by the first: files name some classes by former
    /// names.
    static bool getAlternateClassName(std::string const& searched, std::string const& found);
};

/// For the objects of kinds that have registered no interface: they have neither parent nor children.
class QvNameBaseBaseUnknownInterface : public QvNamePathBaseInterface
{
};

} // namespace Qv
