#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvData/Reference.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"

#include <vector>

namespace QvData {
class Container;
class FieldBase;
} // namespace QvData

namespace QvSim {

/// What leads from a tree to the tree itself: pointers and links in its fields, and the definitions of its instances.
/// These belong to the tree, unlike all others: they go on meaning the same extensions when these get other ids while
/// they are not registered.
class InnerPointers
{
public:
    explicit InnerPointers(QvExtension& top);

    /// Lets all lead to their extensions again.
    void restore() const;

private:
    /// References, because observers of one field may destroy others.
    struct Pointer
    {
        QvData::Reference<QvData::FieldBase> field;
        /// Those of the links of a proxy in their order, null for one that leads elsewhere.
        std::vector<Qv::QvSmartPtr<QvExtension>> targets;
    };

    struct Instance
    {
        Qv::QvSmartPtr<QvObject> object;
        Qv::QvSmartPtr<QvExtension> definition;
    };

    void collect(QvData::Container const& container, QvExtension const& top);

    std::vector<Pointer> m_pointers;
    std::vector<Instance> m_instances;
};

} // namespace QvSim
