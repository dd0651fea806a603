#pragma once

#include "Qv/QvNamePathBaseInterface.h"

namespace QvPersistence {

/// Lets references to objects in a file be paths below the file: its children are the objects that it declares
/// referencable.
class FilePathInterface : public Qv::QvNamePathBaseInterface
{
public:
    void getChildren(Qv::QvBase* object, Qv::QvArray<Qv::QvBase*>& children) override;
};

} // namespace QvPersistence
