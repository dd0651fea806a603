#pragma once

#include "QvData/Container.h"
#include "QvData/FieldInternal.h"
#include "QvData/NotificationScope.h"
#include "QvData/TransferValueConverter.h"
#include "QvData/Vector.h"
#include "QvPlatform/Log.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

/// The bodies of Vector<T>, for the one source file that instantiates the vector of a T.
namespace QvData {

/// Lets the item stand for an element while observers hear of it. An observer may set another element meanwhile: the
/// item then goes back to the first one, for the observers that still have to hear of that.
template <class T>
class Vector<T>::ItemFocus : NotificationScope
{
public:
    ItemFocus(Vector& vector, std::size_t index)
        : NotificationScope(&vector)
        , m_vector(vector)
        , m_isNested(std::exchange(vector.m_isTellingOfItem, true))
        , m_outerIndex(std::exchange(vector.m_item.m_index, index))
    {
        vector.m_item._setParentLink(vector.getParent());
    }

    ~ItemFocus()
    {
        if (goesOn()) {
            m_vector.m_isTellingOfItem = m_isNested;
            if (m_isNested) {
                m_vector.m_item.m_index = m_outerIndex;
            }
        }
    }

private:
    Vector& m_vector;
    bool const m_isNested;
    std::size_t const m_outerIndex;
};

template <class T>
Vector<T>::Vector()
    : m_item(this)
{
}

template <class T>
Vector<T>::Vector(Qv::QvID const& id, Container* parent)
    : VectorBase(id, parent)
    , m_item(this)
{
}

template <class T>
Vector<T>::~Vector() = default;

template <class T>
Vector<T>& Vector<T>::operator=(Vector const& other)
{
    if (this != &other) {
        setElements(other.m_elements);
    }
    return *this;
}

template <class T>
void Vector<T>::setElements(Qv::QvArray<T> const& elements)
{
    m_elements = elements;
    _disableTracking();
    _notifyChanged(*this);
}

template <class T>
void Vector<T>::resize(std::size_t count)
{
    if (count != size()) {
        m_elements.resize(count, ValueTraits<T>::defaultValue());
        _disableTracking();
        _notifyChanged(*this);
    }
}

template <class T>
void Vector<T>::reset()
{
    resize(0);
}

template <class T>
Types::DataTypeEnum Vector<T>::getDataType() const
{
    return ValueTraits<T>::kDataType;
}

template <class T>
void* Vector<T>::getRawMemory()
{
    return m_elements.begin();
}

template <class T>
std::size_t Vector<T>::getRawMemorySize() const
{
    return size() * sizeof(T);
}

template <class T>
void Vector<T>::setValue(std::size_t index, T const& value)
{
    if (!ValueTraits<T>::isEqual(m_elements[index], value)) {
        m_elements[index] = value;
        _addChange(index, index + 1);
        ItemFocus const focus(*this, index);
        _notifyChanged(m_item);
    }
}

template <class T>
bool Vector<T>::copyValue(FieldBase const& source)
{
    if (source.getType() == Types::kVectorType) {
        if (auto const* const vector = dynamic_cast<Vector const*>(&source)) {
            *this = *vector;
            return true;
        }
    } else if (source.getType() == Types::kVectorItemType) {
        auto const* const item = dynamic_cast<VectorItem const*>(&source);
        if (item && item->m_index < size() && item->m_index < item->m_vector->size()) {
            setValue(item->m_index, item->m_vector->m_elements[item->m_index]);
            return true;
        }
    } else if (source.getType() == Types::kProxyType) {
        return TransferValueConverter(source, *this);
    }
    if (Qv::LogGetLevel() >= Qv::eLogDebug) {
        Qv::LogDebug(
            "QvData::Vector: unable to copy value from %s to %s.\n", source.getPath().c_str(), getPath().c_str());
    }
    return false;
}

/// The elements of a vector that was made for a JSON object file. These do not tell vectors of other integers from
/// vectors of int, nor what an empty one is for.
template <class T>
std::optional<Qv::QvArray<T>> elementsFromJson(FieldBase const& source)
{
    auto const* const vector = dynamic_cast<VectorBase const*>(&source);
    if (vector && vector->size() == 0 && !dynamic_cast<Vector<T> const*>(vector)) {
        return Qv::QvArray<T>();
    }
    if constexpr (std::is_integral_v<T> && !std::is_same_v<T, int> && !std::is_same_v<T, bool>) {
        if (auto const* const integers = dynamic_cast<Vector<int> const*>(vector)) {
            Qv::QvArray<T> elements;
            elements.reserve(integers->size());
            for (int const element : integers->getElements()) {
                elements.push_back(static_cast<T>(element));
            }
            return elements;
        }
    }
    return std::nullopt;
}

template <class T>
bool Vector<T>::initializeFrom(FieldBase const& source)
{
    auto const elements = elementsFromJson<T>(source);
    if (!elements) {
        return VectorBase::initializeFrom(source);
    }
    NotificationScope const scope(this, &source);
    setElements(*elements);
    if (scope.goesOn()) {
        FieldInternal::copyFieldInternals(&source, this, false);
    }
    return true;
}

template <class T>
bool Vector<T>::isEqual(FieldBase const& other) const
{
    if (other.getType() == Types::kProxyType) {
        return other.isEqual(*this);
    }
    auto const* const vector = dynamic_cast<Vector const*>(&other);
    return vector && std::equal(m_elements.begin(), m_elements.end(), vector->m_elements.begin(),
                         vector->m_elements.end(), ValueTraits<T>::isEqual);
}

template <class T>
FieldBase* Vector<T>::clone(Container* parent) const
{
    return clone(getID(), parent);
}

template <class T>
FieldBase* Vector<T>::clone(Qv::QvID const& id, Container* parent) const
{
    auto copy = std::make_unique<Vector>(id, parent);
    copy->_cloneFrom(*this);
    copy->m_elements = m_elements;
    copy->_disableTracking();
    // An observer of the parent may destroy the copy.
    Vector* const complete = copy.release();
    NotificationScope const scope(complete);
    complete->_notifyChanged(*complete);
    return scope.goesOn() ? complete : nullptr;
}

} // namespace QvData
