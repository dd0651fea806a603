#pragma once

#include "Qv/QvString.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/FilenameField.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

#include <string>

namespace QvContent {

class SubEquipmentType;

/// One of the parts that an equipment can be fitted with. It names the configurations that belong to it; the tool that
/// fits the part applies them. Belongs to the simulation thread.
class SubEquipment : public QvSim::IExtension
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    explicit SubEquipment(QvSim::QvExtension* proxy);
    ~SubEquipment() override;

    /// Empty while the part is of no type.
    QvSim::QvSmartInterface<SubEquipmentType> getParentSubEquipmentType() const;

    /// The name to show: the extension's own when the content gives no other.
    std::string const& getDisplayName() const;

    QvData::Field<std::string> displayName;
    QvData::Field<std::string> description;
    QvData::Field<Qv::QvString<512>> thumbnail;
    QvData::Field<Qv::QvString<512>> scriptFile;
    QvData::FieldArray<QvData::Field<std::string>> activatedConfigurations;
    QvData::FieldArray<QvData::Field<std::string>> deactivatedConfigurations;
};

} // namespace QvContent
