#pragma once

#include "QvData/Field.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"
#include "objects/TypedChildren.h"
#include "training/SubEquipment.h"

#include <string>
#include <vector>

namespace QvContent {

/// Parts of an equipment that take each other's place. Changes on the thread that changes its object.
class SubEquipmentType : public QvSim::IObject
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    explicit SubEquipmentType(QvSim::QvObject* proxy);
    ~SubEquipmentType() override;

    bool isCompatible(QvSim::QvExtension* extension) const override;
    bool onExtensionAdded(QvSim::QvExtension* extension) override;
    void onExtensionRemoved(QvSim::QvExtension* extension) override;

    /// In the order of the object's children.
    std::vector<QvSim::QvSmartInterface<SubEquipment>> const& getSubEquipments() const { return m_subEquipments.get(); }

    /// False when the object refuses the part.
    bool addSubEquipment(QvSim::QvSmartInterface<SubEquipment> const& subEquipment);
    void removeSubEquipment(QvSim::QvSmartInterface<SubEquipment> const& subEquipment);

    /// The name to show: the object's own when the content gives no other.
    std::string const& getDisplayName() const;

    QvData::Field<std::string> displayName;

private:
    QvSim::TypedChildren<SubEquipment> m_subEquipments;
};

} // namespace QvContent
