#pragma once

#include "Qv/QvArray.h"
#include "QvData/FieldArrayBase.h"

#include <concepts>
#include <memory>
#include <utility>
#include <vector>

namespace QvData {

/// What a FieldArray<T> offers beyond every other array: nothing, except for pointers to extensions.
template <class T>
class _IFieldArray
{
protected:
    /// Called with every element that the array makes.
    void prepareElement(T&) const {}
};

/// See ExtensionFieldArray.h.
template <>
class _IFieldArray<Field<QvSim::QvExtension*>>;

/// A variable number of fields of one class, addressed by index. T is a Field<X> or a class derived from Container.
///
/// Its children are the count and then the elements: a loop over the array itself starts with the field "size", one
/// over items() meets the elements only.
///
/// The array owns its elements: it makes them, deletes those that it removes and keeps them from being renamed or moved
/// by others; take() and give() hand elements out and in. Positions point into items().
///
/// FieldArray.inl holds the bodies, for the one source file that instantiates the array of a T.
template <class T>
class FieldArray : public FieldArrayBase, public _IFieldArray<T>
{
public:
    FieldArray(Qv::QvID const& id, Container* parent);
    ~FieldArray() override;

    /// Takes the values of a container that has a "size" child and elements named by index.
    FieldArray& operator=(Container const& source);
    FieldArray& operator=(FieldArray const& source);

    using FieldArrayBase::erase;
    using FieldArrayBase::insert;
    using FieldArrayBase::operator[];

    bool copyValue(FieldBase const& source) override;
    FieldBase* clone(Container* parent) const override;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    void reset() override;
    void clear() override;
    // The index has to be below size().
    T& operator[](std::size_t index) override;
    T const& operator[](std::size_t index) const override;
    T& at(std::size_t index) override;
    T const& at(std::size_t index) const override;
    std::size_t size() const override;
    bool empty() const override;

    bool resize(std::size_t count) override;
    bool remove(std::size_t index) override;
    T& add() override;
    T* insert(std::size_t index) override;
    T* take(std::size_t index) override;
    bool give(FieldBase* element, std::size_t index) override;
    bool move(std::size_t from, std::size_t to) override;
    FieldArrayBase* _cloneForSerialization(Qv::QvID const& id, Container* parent) const override;

    Qv::QvArray<T*>& items() { return m_items; }

    Qv::QvArray<T*> const& items() const { return m_items; }

    // The operations on positions answer the end position when they are refused, null when an observer has destroyed
    // the array.
    T** give(T* element, T** position);
    /// `to` is the place before which the element goes.
    T** move(T** from, T** to);
    T** erase(T** position);
    T** insert(T** position);

    // An index of any integer type, so that a literal 0 is no null position.
    template <std::integral Index>
    bool erase(Index index)
    {
        return remove(static_cast<std::size_t>(index));
    }

    template <std::integral Index>
    T* insert(Index index)
    {
        return insert(static_cast<std::size_t>(index));
    }

    template <std::integral Index>
    bool give(T* element, Index index)
    {
        return give(static_cast<FieldBase*>(element), static_cast<std::size_t>(index));
    }

    template <std::integral Index>
    bool move(Index from, Index to)
    {
        return move(static_cast<std::size_t>(from), static_cast<std::size_t>(to));
    }

    /// New elements become copies of the prototype.
    void setPrototype(std::unique_ptr<T> prototype) { m_prototype = std::move(prototype); }

    T* getPrototype() const { return m_prototype.get(); }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    T* makeElement(Qv::QvID const& id);
    T** positionOf(std::size_t index);
    /// False when the element stays the caller's.
    bool takeOver(T& element, std::size_t index);
    /// Takes the element out, whole; `index` becomes the place where it was. The caller brings names and count up to
    /// date. Null when a listener that heard of the end of the element's connections has removed it or destroyed the
    /// array.
    std::unique_ptr<T> release(std::size_t& index);

    // Observers hear of each of these. False when one of them destroyed the array.

    /// False also when no element could be made.
    bool _insertEnd();
    /// Makes a child an element.
    bool place(T& element, std::size_t index);
    /// Deletes the element; `index` becomes the place where it was. The caller brings names and count up to date.
    bool dropElement(std::size_t& index);
    bool removeElement(std::size_t index);
    bool moveElement(std::size_t from, std::size_t to);
    /// Names the elements from one index to the other, in that order. To be called within a WholeWork.
    bool renumber(std::size_t first, std::size_t last);
    /// Names the elements from the index on and counts them.
    bool settleFrom(std::size_t index);

    /// Puts elements that have been read in the places of the present ones, and removes all behind them. Null keeps the
    /// present element.
    void replaceElements(std::vector<std::unique_ptr<T>> elements);

    Qv::QvArray<T*> m_items;
    std::unique_ptr<T> m_prototype;
};

/// See InterfaceFieldArray.h.
template <class I>
requires(!std::is_same_v<I, QvSim::QvExtension> && !std::is_same_v<I, Qv::QvMaterial>) class FieldArray<Field<I*>>;

extern template class FieldArray<Container>;
extern template class FieldArray<Field<int>>;
extern template class FieldArray<Field<unsigned int>>;
extern template class FieldArray<Field<short>>;
extern template class FieldArray<Field<unsigned short>>;
extern template class FieldArray<Field<bool>>;
extern template class FieldArray<Field<double>>;
extern template class FieldArray<Field<std::string>>;
extern template class FieldArray<Field<Qv::QvEnum>>;
extern template class FieldArray<Field<Qv::QvColor>>;
extern template class FieldArray<Field<Qv::QvTransform>>;
extern template class FieldArray<Field<QvMath::Vector2T<double>>>;
extern template class FieldArray<Field<QvMath::Vector3T<double>>>;
extern template class FieldArray<Field<QvMath::Vector4T<double>>>;
extern template class FieldArray<Field<QvMath::QuaternionT<double>>>;
extern template class FieldArray<Field<QvMath::Matrix44T<double>>>;

} // namespace QvData
