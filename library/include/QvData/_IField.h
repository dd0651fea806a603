#pragma once

namespace QvData {

/// What a Field<T> offers beyond every other field: nothing, except for pointers to extensions and to materials.
template <class T>
class _IField
{
};

} // namespace QvData
