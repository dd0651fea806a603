#pragma once

#include "Qv/QvString.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "QvData/Metadata.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "extensions/QvSmartInterface.h"

#include <string>

namespace QvContent {

/// Describes a text that tools show to the user.
inline void describeShownText(QvData::FieldBase& field, char const* description)
{
    field.setDescription(description);
    field.setMetadata(QvData::kMetadataContentInformation, true);
}

inline void describeDisplayName(QvData::FieldBase& field)
{
    describeShownText(field, "Name to be used when displayed to the user.");
}

inline void filterImages(QvData::Field<Qv::QvString<512>>& field)
{
    field.setNameFilters({"Image Files (*.png *.xpm *.jpg *.jpeg *.bmp)", "All Files (*.*)"});
}

inline void filterScripts(QvData::Field<Qv::QvString<512>>& field)
{
    field.setNameFilters({"Python Script (*.py)", "All Files (*.*)"});
}

inline std::string const& chooseDisplayName(
    QvData::Field<std::string> const& displayName, QvSim::IExtension const& content)
{
    return displayName.getValue().empty() ? content.getName() : displayName.getValue();
}

/// The owner's implementation; empty when there is no owner or it is something else.
template <class T>
QvSim::QvSmartInterface<T> ownerAs(QvSim::IExtension const& content)
{
    return QvSim::QvSmartInterface<T>(content.getProxy()->getOwner());
}

} // namespace QvContent
