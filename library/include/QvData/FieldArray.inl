#pragma once

#include "Qv/FindFromEnds.h"
#include "QvData/FieldArray.h"
#include "QvData/NotificationScope.h"
#include "QvData/TransferValueConverter.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <utility>

/// The bodies of FieldArray<T>, for the one source file that instantiates the array of a T.
namespace QvData {

namespace implementation {

template <class T>
constexpr Types::DataTypeEnum itemTypeOf()
{
    if constexpr (std::derived_from<T, Container>) {
        return Types::kContainerType;
    } else {
        return ValueTraits<typename T::ValueType>::kDataType;
    }
}

/// The copy as a T; one of another class is deleted.
template <class T>
std::unique_ptr<T> cloneAs(T const& prototype, Qv::QvID const& id, Container* parent)
{
    std::unique_ptr<FieldBase> copy(prototype.clone(id, parent));
    T* const typed = dynamic_cast<T*>(copy.get());
    if (typed) {
        copy.release();
    }
    return std::unique_ptr<T>(typed);
}

template <class F>
void copyRange(F const& from, F& to)
{
    if constexpr (requires { to.clearValidRange(); }) {
        typename F::ValueType minimum;
        typename F::ValueType maximum;
        if (from.getValidRange(minimum, maximum)) {
            to.setValidRange(minimum, maximum);
        }
    }
}

/// Makes room for all the elements at once; elements that come one by one find room for half as many again.
template <class List>
void reserveFor(List& list, std::size_t count)
{
    if (count > list.capacity()) {
        list.reserve(std::max(count, list.size() + list.size() / 2));
    }
}

} // namespace implementation

template <class T>
FieldArray<T>::FieldArray(Qv::QvID const& id, Container* parent)
    : FieldArrayBase(id, implementation::itemTypeOf<T>(), parent)
{
}

template <class T>
FieldArray<T>::~FieldArray()
{
    FieldArrayBase::_clearObservers();
    updateNames();
    // Reversed, so that the elements die in the order of their index and each is the last child, whose removal shifts
    // no others.
    std::reverse(m_children.begin(), m_children.end());
    // Observers that hear of their end find an empty array.
    auto const elements = std::move(m_items);
    for (T* const element : elements) {
        m_removing = element;
        delete element;
    }
}

template <class T>
FieldArray<T>& FieldArray<T>::operator=(Container const& source)
{
    copyElements(source);
    return *this;
}

template <class T>
FieldArray<T>& FieldArray<T>::operator=(FieldArray const& source)
{
    copyElements(source);
    return *this;
}

template <class T>
bool FieldArray<T>::copyValue(FieldBase const& source)
{
    if (source.getType() == Types::kContainerType) {
        copyElements(static_cast<Container const&>(source));
        return true;
    }
    if (TransferValueConverter(source, *this)) {
        return true;
    }
    if (Qv::LogGetLevel() >= Qv::eLogDebug) {
        Qv::LogDebug(
            "QvData::FieldArray: unable to copy value from %s to %s.\n", source.getPath().c_str(), getPath().c_str());
    }
    return false;
}

// Access

template <class T>
std::size_t FieldArray<T>::size() const
{
    return m_items.size();
}

template <class T>
bool FieldArray<T>::empty() const
{
    return m_items.empty();
}

template <class T>
T& FieldArray<T>::at(std::size_t index)
{
    return *m_items[index];
}

template <class T>
T const& FieldArray<T>::at(std::size_t index) const
{
    return *m_items[index];
}

template <class T>
T& FieldArray<T>::operator[](std::size_t index)
{
    return *m_items[index];
}

template <class T>
T const& FieldArray<T>::operator[](std::size_t index) const
{
    return *m_items[index];
}

template <class T>
void FieldArray<T>::reset()
{
    NotificationScope const scope(this);
    WholeWork work;
    for (std::size_t i = 0; scope.goesOn() && i < m_items.size(); ++i) {
        m_items[i]->reset();
    }
    work.finish();
}

// Elements that come

template <class T>
T* FieldArray<T>::makeElement(Qv::QvID const& id)
{
    T* const element = m_prototype ? implementation::cloneAs(*m_prototype, id, this).release() : new T(id, this);
    if (element) {
        this->bindElement(*element);
        this->prepareElement(*element);
    }
    return element;
}

template <class T>
bool FieldArray<T>::_insertEnd()
{
    T* const element = makeElement(indexId(m_items.size()));
    if (!element) {
        return false;
    }
    m_items.push_back(element);
    // Children that are no elements yet, or no longer, stay behind the elements.
    moveChild(m_children.size() - 1, m_items.size());
    return tellItemObservers(kItemAdded, element, m_items.size() - 1);
}

template <class T>
bool FieldArray<T>::resize(std::size_t count)
{
    if (count > std::numeric_limits<unsigned int>::max() || !m_size.isInRange(static_cast<unsigned int>(count))) {
        return false;
    }
    if (count == m_items.size()) {
        return true;
    }
    NotificationScope const scope(this);
    WholeWork work;
    bool complete = true;
    try {
        implementation::reserveFor(m_children, count + 1);
        implementation::reserveFor(m_items, count);
        // The steps are counted: an observer may undo each of them, and a loop up to the wanted size would never end.
        std::size_t const oldCount = m_items.size();
        for (std::size_t i = oldCount; i < count && complete; ++i) {
            complete = _insertEnd();
        }
        for (std::size_t i = oldCount; i > count && complete && m_items.size() > count; --i) {
            std::size_t index = m_items.size() - 1;
            complete = dropElement(index) && tellItemObservers(kItemRemoved, nullptr, index);
        }
    } catch (...) {
        // An element could not be made: the count has to agree with those that there are.
        if (scope.goesOn()) {
            updateCount();
        }
        throw;
    }
    complete = scope.goesOn() && updateCount() && complete;
    work.finish();
    return complete;
}

template <class T>
T& FieldArray<T>::add()
{
    std::size_t const index = m_items.size();
    // An observer may have removed the element again.
    if (!admitsChange(1) || !resize(index + 1) || m_items.size() <= index) {
        throw std::out_of_range("Trying to exceed FieldArray range");
    }
    return *m_items[index];
}

template <class T>
T* FieldArray<T>::insert(std::size_t index)
{
    if (index > m_items.size() || !admitsChange(1)) {
        return nullptr;
    }
    static auto const& temporaryId = *new Qv::QvID("tmp");
    T* const element = makeElement(temporaryId);
    if (!element) {
        return nullptr;
    }
    // An observer may have removed the element again.
    return place(*element, index) && index < m_items.size() && m_items[index] == element ? element : nullptr;
}

template <class T>
T** FieldArray<T>::insert(T** position)
{
    auto const index = static_cast<std::size_t>(position - m_items.begin());
    NotificationScope const scope(this);
    bool const inserted = insert(index);
    if (!scope.goesOn()) {
        return nullptr;
    }
    return inserted ? positionOf(index) : m_items.end();
}

template <class T>
T** FieldArray<T>::give(T* element, T** position)
{
    if (!element || isElement(*element) || position < m_items.begin() || position > m_items.end() || !admitsChange(1)) {
        return m_items.end();
    }
    auto const index = static_cast<std::size_t>(position - m_items.begin());
    NotificationScope const scope(this);
    bool const isTaken = takeOver(*element, index);
    if (!scope.goesOn()) {
        return nullptr;
    }
    return isTaken ? positionOf(index) : m_items.end();
}

template <class T>
bool FieldArray<T>::give(FieldBase* element, std::size_t index)
{
    T* const typed = dynamic_cast<T*>(element);
    return typed && !isElement(*typed) && index <= m_items.size() && admitsChange(1) && takeOver(*typed, index);
}

template <class T>
bool FieldArray<T>::takeOver(T& element, std::size_t index)
{
    NotificationScope const scope(this, &element);
    WholeWork work;
    bool const isTaken = adoptElement(element);
    if (isTaken && scope.goesOn()) {
        place(element, index);
    }
    work.finish();
    return isTaken;
}

template <class T>
bool FieldArray<T>::place(T& element, std::size_t index)
{
    NotificationScope const scope(this, &element);
    // An observer that heard of the element's arrival may have changed the array already.
    index = std::min<std::size_t>(index, m_items.size());
    auto const child = std::find(m_children.rbegin(), m_children.rend(), &element);
    if (child == m_children.rend()) {
        return true;
    }
    m_items.insert(m_items.begin() + index, &element);
    moveChild(m_children.rend() - child - 1, index + 1);
    WholeWork work;
    // Nobody needs to hear of an element that is gone again.
    bool const isWhole = settleFrom(index) && (!scope.subjectLives() || tellItemObservers(kItemAdded, &element, index));
    work.finish();
    return isWhole;
}

template <class T>
bool FieldArray<T>::renumber(std::size_t first, std::size_t last)
{
    if (!mustRename(first, last)) {
        return true;
    }
    NotificationScope const scope(this);
    for (std::size_t index = first; scope.goesOn(); index += first < last ? 1 : -1) {
        if (index < m_items.size()) {
            nameByIndex(*m_items[index], index);
        }
        if (index == last) {
            break;
        }
    }
    return scope.goesOn();
}

template <class T>
bool FieldArray<T>::settleFrom(std::size_t index)
{
    return (index >= m_items.size() || renumber(index, m_items.size() - 1)) && updateCount();
}

/// The element at the index or, when observers have removed so many, the end.
template <class T>
T** FieldArray<T>::positionOf(std::size_t index)
{
    return m_items.begin() + std::min<std::size_t>(index, m_items.size());
}

// Elements that go

template <class T>
std::unique_ptr<T> FieldArray<T>::release(std::size_t& index)
{
    T* const element = m_items[index];
    if (!releaseElement(*element, index)) {
        return nullptr;
    }
    // A listener that heard of the end of its connections may have changed the array.
    T** const position = Qv::findFromEnds(m_items.begin(), m_items.end(), element);
    index = static_cast<std::size_t>(position - m_items.begin());
    m_items.erase(position);
    return std::unique_ptr<T>(element);
}

template <class T>
bool FieldArray<T>::dropElement(std::size_t& index)
{
    NotificationScope const scope(this);
    release(index).reset();
    return scope.goesOn();
}

template <class T>
void FieldArray<T>::replaceElements(std::vector<std::unique_ptr<T>> elements)
{
    NotificationScope const scope(this);
    updateNames();
    for (std::size_t i = m_items.size(); scope.goesOn() && i-- > 0;) {
        if (i < m_items.size() && (i >= elements.size() || elements[i])) {
            std::size_t index = i;
            dropElement(index);
        }
    }
    for (std::size_t i = 0; scope.goesOn() && i < elements.size(); ++i) {
        if (!elements[i]) {
            continue;
        }
        std::size_t const index = std::min<std::size_t>(i, m_items.size());
        T* const element = elements[i].get();
        if (!element->getID().isValid()) {
            nameByIndex(*element, index);
        }
        bindElement(*element);
        m_items.insert(m_items.begin() + index, element);
        elements[i].release();
        this->_addField(element);
        if (scope.goesOn()) {
            moveChild(m_children.size() - 1, index + 1);
        }
    }
    // The count comes last: its range may remove elements again.
    if (scope.goesOn()) {
        m_size = static_cast<unsigned int>(m_items.size());
    }
}

template <class T>
bool FieldArray<T>::removeElement(std::size_t index)
{
    WholeWork work;
    bool const isWhole = dropElement(index) && settleFrom(index) && tellItemObservers(kItemRemoved, nullptr, index);
    work.finish();
    return isWhole;
}

template <class T>
T** FieldArray<T>::erase(T** position)
{
    if (position < m_items.begin() || position >= m_items.end() || !admitsChange(-1)) {
        return m_items.end();
    }
    auto const index = static_cast<std::size_t>(position - m_items.begin());
    return removeElement(index) ? positionOf(index) : nullptr;
}

template <class T>
bool FieldArray<T>::remove(std::size_t index)
{
    if (index >= m_items.size() || !admitsChange(-1)) {
        return false;
    }
    removeElement(index);
    return true;
}

template <class T>
T* FieldArray<T>::take(std::size_t index)
{
    if (index >= m_items.size() || !admitsChange(-1)) {
        return nullptr;
    }
    std::unique_ptr<T> element = release(index);
    if (!element) {
        return nullptr;
    }
    // The caller gets the element, whatever an observer throws.
    WholeWork const work;
    if (settleFrom(index)) {
        tellItemObservers(kItemRemoved, nullptr, index);
    }
    element->_notifyPathChanged();
    return element.release();
}

template <class T>
void FieldArray<T>::clear()
{
    // Setting the count resizes the array, to the least that the range of the count allows.
    m_size = 0u;
}

// Order

template <class T>
bool FieldArray<T>::moveElement(std::size_t from, std::size_t to)
{
    T* const element = m_items[from];
    NotificationScope const scope(this, element);
    WholeWork work;
    moveChild(from + 1, to + 1);
    T** const first = m_items.begin() + std::min(from, to);
    T** const last = m_items.begin() + std::max(from, to) + 1;
    std::rotate(first, from < to ? first + 1 : last - 1, last);

    // Renames the shifted elements first, each to the name that the one before it has given up. updateCount() then
    // makes connected arrays copy the new order.
    if (renumber(from, to)) {
        updateCount();
    }
    if (scope.goesOn()) {
        tellItemObservers(kItemMoved, element, from);
    }
    work.finish();
    return scope.ownerLives();
}

template <class T>
T** FieldArray<T>::move(T** from, T** to)
{
    if (from == to) {
        return from;
    }
    if (from < m_items.begin() || from >= m_items.end() || to < m_items.begin() || to > m_items.end()) {
        return m_items.end();
    }
    auto const oldIndex = static_cast<std::size_t>(from - m_items.begin());
    auto const newIndex = static_cast<std::size_t>(to - m_items.begin()) - (from < to ? 1 : 0);
    return moveElement(oldIndex, newIndex) ? positionOf(newIndex) : nullptr;
}

template <class T>
bool FieldArray<T>::move(std::size_t from, std::size_t to)
{
    if (from == to) {
        return true;
    }
    if (from >= m_items.size() || to >= m_items.size()) {
        return false;
    }
    moveElement(from, to);
    return true;
}

// Copies

template <class T>
FieldBase* FieldArray<T>::clone(Container* parent) const
{
    return clone(getID(), parent);
}

template <class T>
FieldBase* FieldArray<T>::clone(Qv::QvID const& id, Container* parent) const
{
    if (parent && parent->_isSelfOrBelow(*this)) {
        return nullptr;
    }
    auto copy = std::make_unique<FieldArray>(id, nullptr);
    copy->_cloneFrom(*this);
    copy->m_itemType = m_itemType;
    static_cast<_IFieldArray<T>&>(*copy) = *this;
    if (m_prototype) {
        copy->m_prototype = implementation::cloneAs(*m_prototype, m_prototype->getID(), nullptr);
    }
    copy->resize(size());
    copyFieldsTo(copy.get());
    implementation::copyRange(m_size, copy->m_size);
    for (std::size_t i = 0; i < size(); ++i) {
        implementation::copyRange(*m_items[i], *copy->m_items[i]);
    }
    return finishClone(std::move(copy), parent);
}

template <class T>
FieldArrayBase* FieldArray<T>::_cloneForSerialization(Qv::QvID const& id, Container* parent) const
{
    if constexpr (!std::derived_from<T, Container>) {
        return static_cast<FieldArray*>(clone(id, parent));
    } else {
        if (parent && parent->_isSelfOrBelow(*this)) {
            return nullptr;
        }
        auto copy = std::make_unique<FieldArray<Container>>(id, nullptr);
        copy->_cloneFrom(*this);
        if (m_prototype) {
            // The prototype's own clone() would make its class again.
            FieldBase* const plain = m_prototype->Container::clone(m_prototype->getID(), nullptr);
            copy->setPrototype(std::unique_ptr<Container>(static_cast<Container*>(plain)));
        }
        copy->resize(size());
        for (std::size_t i = 0; i < size(); ++i) {
            m_items[i]->copyFieldsTo(&copy->at(i));
        }
        return finishClone(std::move(copy), parent);
    }
}

} // namespace QvData
