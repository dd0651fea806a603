#include "Counterparts.h"

#include "QvData/ExtensionField.h"
#include "QvData/Reference.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/ExtensionTree.h"

#include <vector>

namespace QvSim {

namespace {

using PointerField = QvData::Field<QvExtension*>;

void collectPointers(QvData::Container const& container, std::vector<QvData::Reference<PointerField>>& pointers)
{
    for (QvData::FieldBase* const field : container) {
        if (auto* const pointer = dynamic_cast<PointerField*>(field)) {
            pointers.emplace_back(pointer);
        } else if (field->getType() == QvData::Types::kContainerType) {
            collectPointers(static_cast<QvData::Container&>(*field), pointers);
        }
    }
}

} // namespace

void redirectPointers(QvExtension* top, Counterparts const& counterparts)
{
    // References, because observers of one pointer may destroy others.
    std::vector<QvData::Reference<PointerField>> pointers;
    visitExtensions(top, [&](QvExtension* extension) {
        collectPointers(*extension->getInputContainer(), pointers);
        collectPointers(*extension->getParameterContainer(), pointers);
    });
    for (auto const& pointer : pointers) {
        auto const counterpart = pointer ? counterparts.find(pointer->getValue()) : counterparts.end();
        if (counterpart != counterparts.end()) {
            *pointer = counterpart->second.get();
        }
    }
}

} // namespace QvSim
