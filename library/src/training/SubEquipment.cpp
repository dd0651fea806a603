/*
 * Sets up a sub-equipment whose fields all live in the parameter container of its proxy, with the
 * descriptions and file filters that go with them. The object keeps no link to its parent: it asks
 * for its owner each time.
 */
#include "training/SubEquipment.h"

#include "ContentTexts.h"
#include "extensions/TypeUuids.h"
#include "training/SubEquipmentType.h"

namespace QvContent {

QvSim::QvFactoryKey const SubEquipment::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kSubEquipment), "Content", "SubEquipment", "QvFoundationPlugin"};

namespace {

// Shared by the two configuration fields, so that both get the field-array metadata, which the
// other fields here do not have.
void describeNames(QvData::FieldBase& names, char const* description)
{
    names.setDescription(description);
    names.setMetadata(QvData::kMetadataFieldArray, true);
}

} // namespace

SubEquipment::SubEquipment(QvSim::QvExtension* proxy)
    : IExtension(proxy, 0)
    , displayName("Display Name", proxy->getParameterContainer())
    , description("Description", proxy->getParameterContainer())
    , thumbnail("Thumbnail Image File", proxy->getParameterContainer())
    , scriptFile("Script File", proxy->getParameterContainer())
    , activatedConfigurations("Activated Configurations", proxy->getParameterContainer())
    , deactivatedConfigurations("Deactivated Configurations", proxy->getParameterContainer())
{
    describeDisplayName(displayName);
    describeShownText(description, "Description of the sub-equipment.");
    thumbnail.setDescription("Path to the thumbnail image file to be used to represent this sub-equipment.");
    filterImages(thumbnail);
    scriptFile.setDescription("Reserved for internal use");
    filterScripts(scriptFile);
    describeNames(
        activatedConfigurations, "Name of configurations that will be activated when this sub-equipment is used.");
    describeNames(
        deactivatedConfigurations, "Name of configurations that will be deactivated when this sub-equipment is used.");
}

SubEquipment::~SubEquipment() = default;

QvSim::QvSmartInterface<SubEquipmentType> SubEquipment::getParentSubEquipmentType() const
{
    // Looked up through the owner on each call, so the answer follows the current owner instead of
    // a stored pointer.
    return ownerAs<SubEquipmentType>(*this);
}

std::string const& SubEquipment::getDisplayName() const
{
    // Returns a reference, so the text must not be a temporary made for this call.
    return chooseDisplayName(displayName, *this);
}

} // namespace QvContent
