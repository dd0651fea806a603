#pragma once

#include "QvData/FieldBase.h"
#include "QvData/NotificationScope.h"
#include "QvData/WholeWork.h"

#include <cstddef>
#include <vector>

namespace QvData {

/// Calls the function with each child and its position. Observers may add and remove children meanwhile. Stops when the
/// container is destroyed, or its partner: the field that it is copied from or into.
template <class Call>
void forEachChild(FieldBase const& container, FieldBase const& partner, Call call)
{
    NotificationScope const scope(&container, &partner);
    WholeWork work;
    std::vector<FieldBase*> const& children = container.getChildren();
    for (std::size_t i = 0; scope.goesOn() && i < children.size(); ++i) {
        call(*children[i], i);
    }
    work.finish();
}

} // namespace QvData
