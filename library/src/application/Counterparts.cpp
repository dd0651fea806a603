/*
 * Makes pointers and proxy links between extensions lead to replacements or copies. Redirecting
 * has two phases: the fields of the whole tree are gathered first and changed afterwards, so that
 * no change happens during the walk. Copying has two passes as well, which share one map of
 * clones: all copies are made before any of them is synchronised with its original.
 */
#include "Counterparts.h"

#include "QvData/ExtensionField.h"
#include "QvData/Proxy.h"
#include "QvData/Reference.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"

#include <utility>
#include <vector>

namespace QvSim {

namespace {

using PointerField = QvData::Field<QvExtension*>;

// Descends into nested containers, so a pointer inside a group of fields is found too. Other kinds
// of fields are passed over.
void collectPointers(QvData::Container const& container, std::vector<QvData::Reference<QvData::FieldBase>>& pointers)
{
    for (QvData::FieldBase* const field : container) {
        if (dynamic_cast<PointerField const*>(field) || field->getType() == QvData::Types::kProxyType) {
            pointers.emplace_back(field);
        } else if (field->getType() == QvData::Types::kContainerType) {
            collectPointers(static_cast<QvData::Container&>(*field), pointers);
        }
    }
}

void redirectLinks(QvData::Proxy& proxy, Counterparts const& counterparts)
{
    Qv::QvArray<QvData::Link> links = proxy.getLinks();
    bool isChanged = false;
    for (QvData::Link& link : links) {
        auto const counterpart = counterparts.find(link.getReference().getTarget());
        if (counterpart != counterparts.end()) {
            // The field path is kept, so a link to a field of the old extension leads to the field
            // with the same path in its counterpart.
            link = QvData::Link(QvContentReference(counterpart->second), link.getFieldPath());
            isChanged = true;
        }
    }
    // Links are written back only after a real change, so proxies that have nothing to do with the
    // counterparts are left untouched.
    if (isChanged) {
        proxy._setLinks(std::move(links));
    }
}

} // namespace

void redirectPointers(QvExtension* top, Counterparts const& counterparts)
{
    // References, because observers of one pointer may destroy others.
    std::vector<QvData::Reference<QvData::FieldBase>> pointers;
    visitExtensions(top, [&](QvExtension* extension) {
        collectPointers(*extension->getInputContainer(), pointers);
        collectPointers(*extension->getParameterContainer(), pointers);
    });
    // A dynamic_cast of null gives null, so a reference that has become empty falls through both
    // branches.
    for (auto const& field : pointers) {
        if (auto* const proxy = dynamic_cast<QvData::Proxy*>(field.get())) {
            redirectLinks(*proxy, counterparts);
        } else if (auto* const pointer = dynamic_cast<PointerField*>(field.get())) {
            auto const counterpart = counterparts.find(pointer->getValue());
            if (counterpart != counterparts.end()) {
                *pointer = counterpart->second.get();
            }
        }
    }
}

std::vector<Qv::QvSmartPtr<QvExtension>> cloneTogether(std::vector<Qv::QvSmartPtr<QvExtension>> const& originals)
{
    QvExtension::CloneMap clones;
    std::vector<Qv::QvSmartPtr<QvExtension>> copies;
    for (auto const& original : originals) {
        copies.push_back(original->_clone(QvContentID::createUnique(), nullptr, true, clones, {}, false, false));
    }
    // Starts only when all copies exist. If A points to B, B has not been cloned yet while A is
    // being cloned; here the map has been through both calls.
    for (std::size_t i = 0; i < copies.size(); ++i) {
        // The null stays in the result, so that index i means the same extension in both lists.
        if (!copies[i]) {
            continue;
        }
        QvObject::FieldList instanceFields;
        QvObject::FieldList connectedFields;
        QvObject::_syncDataRecursively(
            originals[i].get(), copies[i].get(), false, clones, instanceFields, connectedFields);
        QvObject::_synchronizeImplementations(copies[i].get(), originals[i].get(), clones);
        QvObject* const object = copies[i]->toObject();
        if (object && !object->getDefinition().isSet()) {
            // A new definition, which no file holds yet.
            object->_setDefinitionFileName("");
        }
    }
    return copies;
}

} // namespace QvSim
