#pragma once

#include "archives/ClassVersion.h"
#include "archives/QvArchive.h"
#include "files/ExtensionData.h"
#include "files/QvFile.h"

/// For every source file that stores snapshots.

QV_CLASS_VERSION(QvSim::ExtensionData, 620180808)
QV_CLASS_VERSION(QvSim::QvObject::InstanceDataItem, 620190618)

namespace QvSim {

/// True when the content belongs to the archive's file from now on. Content that is written to a stream or read from
/// one keeps its file: the QvFile of a stream has no name.
inline bool isInFile(QvPersistence::QvArchive const& archive)
{
    QvPersistence::QvFile const* const file = archive.getCurrentFile();
    return !file || !file->getCurrentFilename().empty();
}

} // namespace QvSim
