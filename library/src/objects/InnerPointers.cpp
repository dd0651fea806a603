/*
 * Records which pointers, links and definitions of a tree lead into that same tree, and sets them
 * again later. The constructor must run while they still lead to their targets; restore() follows
 * once the extensions have their other ids. In between, smart pointers hold the targets.
 */
#include "InnerPointers.h"

#include "QvData/ExtensionField.h"
#include "QvData/Proxy.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/ExtensionTree.h"

#include <algorithm>
#include <utility>

namespace QvSim {

using PointerField = QvData::Field<QvExtension*>;

InnerPointers::InnerPointers(QvExtension& top)
{
    visitExtensions(&top, [&](QvExtension* extension) {
        collect(*extension->getInputContainer(), top);
        collect(*extension->getOutputContainer(), top);
        collect(*extension->getParameterContainer(), top);
        if (QvObject* const object = extension->toObject()) {
            auto const definition = object->getDefinition().getExtension();
            if (definition && isAtOrBelow(definition.get(), &top)) {
                m_instances.push_back({object, definition});
            }
        }
    });
}

void InnerPointers::collect(QvData::Container const& container, QvExtension const& top)
{
    for (QvData::FieldBase* const field : container) {
        std::vector<Qv::QvSmartPtr<QvExtension>> targets;
        auto const add = [&](QvExtension* target) {
            // A target outside the tree is entered as null, which keeps the places equal to those
            // of the links. Of three links with only the second leading inside, restore() renews
            // just that one.
            targets.emplace_back(isAtOrBelow(target, &top) ? target : nullptr);
        };
        if (auto const* const pointer = dynamic_cast<PointerField const*>(field)) {
            add(pointer->getValue());
        } else if (auto const* const proxy = dynamic_cast<QvData::Proxy const*>(field)) {
            for (QvData::Link const& link : proxy->getLinks()) {
                add(link.getReference().getTarget());
            }
        } else if (field->getType() == QvData::Types::kContainerType) {
            collect(static_cast<QvData::Container&>(*field), top);
        }
        // With at least one inner target required, the single target of a recorded pointer field
        // is not null.
        if (std::any_of(targets.begin(), targets.end(), [](auto const& target) { return target.get(); })) {
            m_pointers.push_back({QvData::Reference<QvData::FieldBase>(field), std::move(targets)});
        }
    }
}

void InnerPointers::restore() const
{
    for (auto const& [object, definition] : m_instances) {
        object->_setDefinition(QvContentReference(definition.get()));
    }
    for (auto const& [field, targets] : m_pointers) {
        // For a field that was destroyed meanwhile both casts give null, and it is skipped.
        if (auto* const pointer = dynamic_cast<PointerField*>(field.get())) {
            pointer->setValue(targets.front().get());
        } else if (auto* const proxy = dynamic_cast<QvData::Proxy*>(field.get())) {
            Qv::QvArray<QvData::Link> links = proxy->getLinks();
            // The proxy may have more or fewer links by now, so both sizes limit the loop.
            for (std::size_t i = 0; i < links.size() && i < targets.size(); ++i) {
                if (targets[i]) {
                    links[i] = QvData::Link(QvContentReference(targets[i]), links[i].getFieldPath());
                }
            }
            proxy->_setLinks(std::move(links));
        }
    }
}

} // namespace QvSim
