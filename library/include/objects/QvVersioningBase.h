#pragma once

#include <string>
#include <utility>

namespace QvData {
class Container;
class FieldBase;
} // namespace QvData

namespace QvSim {

class QvExtension;

/// Brings content that was saved with an older version of an interface up to the current one. An interface registers
/// its handler with the QvVersioningRegistry; the handler has one instance and no state. Called by the thread that
/// loads.
class QvVersioningBase
{
public:
    virtual ~QvVersioningBase();

    /// Upgrades the field data that is being loaded into the extension, before its implementation sees it.
    virtual void onLoadingPreviousVersion(
        QvExtension* extension, QvData::Container& container, int previousVersion) = 0;

    /// The fields of the current version that stand for the two ends of a stored connection; null for an end that the
    /// handler does not recognise, the invalid field for one that no longer exists.
    virtual std::pair<QvData::FieldBase*, QvData::FieldBase*> restoreConnection(QvExtension* source,
        std::string const& sourcePath, int sourceVersion, QvExtension* sink, std::string const& sinkPath,
        int sinkVersion);
};

} // namespace QvSim
