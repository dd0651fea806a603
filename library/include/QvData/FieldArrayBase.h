#pragma once

#include "QvData/Container.h"
#include "QvData/Delegate.h"
#include "QvData/ReportingField.h"

#include <cstddef>
#include <memory>

namespace QvData {

/// The part of a field array that does not depend on its elements; see FieldArray.
///
/// The children are the count, a field named "size" that resizes the array when it is set, then the elements, named by
/// the decimal text of their index. A valid range of the count bounds every operation.
class FieldArrayBase : public Container
{
public:
    enum eItemEventType : int
    {
        kItemAdded = 0,
        kItemRemoved = 1,
        kItemMoved = 2
    };

    struct ItemEvent
    {
        FieldArrayBase* array;
        eItemEventType type;
        /// Null for a removed element.
        FieldBase* element;
        /// Where the element is, or where it was before it was removed or moved.
        std::size_t position;
    };

    FieldArrayBase(Qv::QvID const& id, Types::DataTypeEnum itemType, Container* parent);
    ~FieldArrayBase() override;

    using Container::operator=;
    using Container::erase;
    using Container::insert;

    void accept(FieldVisitor& visitor) override;
    bool initializeFrom(FieldBase const& source) override;
    FieldBase* clone(Container* parent) const override = 0;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override = 0;
    void _notifyChanged(FieldBase const& source) const override;
    void _clearObservers() override;
    FieldBase& at(std::size_t index) override = 0;
    FieldBase const& at(std::size_t index) const override = 0;
    std::size_t size() const override = 0;

    /// False when the range of the count forbids it; nothing changes then. The other operations return false or null
    /// too when they are refused.
    virtual bool resize(std::size_t count) = 0;
    virtual bool remove(std::size_t index) = 0;
    /// Throws std::out_of_range when the range of the count forbids one more element.
    virtual FieldBase& add() = 0;
    virtual FieldBase* insert(std::size_t index) = 0;
    /// Hands the element over to the caller.
    virtual FieldBase* take(std::size_t index) = 0;
    /// Takes over the caller's element; a refused one stays with the caller, untouched. An element of an array belongs
    /// to that array until it is taken out.
    virtual bool give(FieldBase* element, std::size_t index) = 0;
    virtual bool move(std::size_t from, std::size_t to) = 0;
    /// A copy whose elements are plain containers where these are of a class derived from one.
    virtual FieldArrayBase* _cloneForSerialization(Qv::QvID const& id, Container* parent) const = 0;

    Field<unsigned int>& getSizeField() { return m_size; }

    Field<unsigned int> const& getSizeField() const { return m_size; }

    Types::DataTypeEnum getItemType() const { return m_itemType; }

    /// The observer is told of every element that comes, goes or moves, even while the owner is inactive.
    DelegateConnection addItemObserver(std::function<void(ItemEvent)> observer);

    /// Where the element is, or size() when it is none of this array. Seldom has to search all elements.
    std::size_t indexOf(FieldBase const& element) const;

    /// Takes as many elements as the source has, and merges those that are containers.
    void _mergeElements(Container const& source);
    /// Copies the array's own metadata and, when recursive, that of the elements that both have.
    void _copyFieldInternalsTo(FieldArrayBase& target, bool recursive) const;

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

protected:
    /// The count may change by that much without leaving its range.
    bool admitsChange(int change) const;
    /// Tells connections, parents and observers, past the filter of _notifyChanged().
    void notifyArrayChanged(FieldBase const& source) const { FieldBase::_notifyChanged(source); }

    // Both call observers, and return false when one of these destroyed the array.

    /// Sets the count field to the number of elements and tells the observers of the new count and of the array.
    bool updateCount();
    bool tellItemObservers(eItemEventType type, FieldBase* element, std::size_t position);

    /// The decimal text of an index.
    static Qv::QvID const& indexId(std::size_t index);
    /// Some array owns the field.
    static bool isElement(FieldBase const& field) { return field.m_isElement; }
    /// From now on only the array can delete, name or move the child.
    static void bindElement(FieldBase& child);
    // These two make an element deletable while they run: setID() and setParent() refuse other fields.
    void nameByIndex(FieldBase& element, std::size_t index);
    bool adoptElement(FieldBase& element);
    /// To be called when the elements from `first` to `last` need other names. True: rename that range now; it was
    /// widened to the elements whose new names were postponed before. False: no observer needs the new names, and
    /// getID() makes them later.
    bool mustRename(std::size_t& first, std::size_t& last);
    void updateNames() const;
    /// Takes an element out of the children, for the caller. Only listeners to the end of its connections are called
    /// meanwhile. False when one of them took the element away or destroyed the array.
    bool releaseElement(FieldBase& element, std::size_t index);
    /// Moves an element among the children as it was moved among the elements.
    void moveChild(std::size_t from, std::size_t to);
    /// Takes the values of a container that has a "size" child and children named by index.
    void copyElements(Container const& source);
    /// Completes a copy that has the elements with what lies beside these, and with the metadata. Then puts it into its
    /// parent, when there is one. Null when an observer has destroyed the copy.
    FieldArrayBase* finishClone(std::unique_ptr<FieldArrayBase> copy, Container* parent) const;

    ReportingField<unsigned int, FieldArrayBase> m_size;
    Types::DataTypeEnum m_itemType;
    /// Null until there is an item observer.
    std::unique_ptr<Delegate<ItemEvent>> m_itemDelegate;
    /// The element that the destructor of the array is deleting. Its notifications are not passed on.
    FieldBase* m_removing = nullptr;

private:
    friend class FieldBase;

    class Unlocked;

    static constexpr std::size_t kNone = static_cast<std::size_t>(-1);

    /// Resizes the array to the value of the count field.
    void followCount() { resize(m_size.getValue()); }

    /// Calls the function with each element of the source and the one that takes it.
    void takeElements(Container const& source, void (*take)(FieldBase const& from, FieldBase& to));
    bool takeComponents(FieldBase const& source);
    /// Logs an error when a copy of this array has lost or gained children.
    void checkClone(FieldArrayBase const& copy) const;

    /// The elements from this index on need other names.
    mutable std::size_t m_firstOutdatedName = kNone;
};

extern template class Delegate<FieldArrayBase::ItemEvent>;

} // namespace QvData
