#pragma once

#include "Qv/QvBase.h"

namespace QvPersistence {

class QvFile;

/// A part of a file with payload of its own. The file owns it and calls it around saving and loading. Files refer to
/// sections by the names of their classes (see archives/Storable.h); each stores this part as its base.
class QvFileSection : public Qv::QvBase
{
public:
    /// Registers with the file every object to which references in the file may point.
    virtual void declareReferencableObjects(QvFile* file) = 0;
    /// Called before anything is written.
    virtual void prepareBeforeSaving(QvFile* file, int flags);
    /// Called after the whole file has been read and its functions have run.
    virtual void cleanupAfterLoading(QvFile* file);

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);
};

} // namespace QvPersistence
