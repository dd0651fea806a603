#pragma once

#include "QvData/FieldBase.h"

#include <memory>
#include <string>
#include <typeinfo>
#include <vector>

namespace QvData {

class ChildIndex;

/// A field that holds an ordered list of named fields; the inner node of every field tree.
///
/// The container deletes the deletable children that leave it or that it still holds when it dies; other children
/// belong to the code that declared them and are only detached. A removal is reported to the observers at once, an
/// addition later, through the root of the tree. An operation that answers a position answers an empty one when an
/// observer has destroyed the container. A tree is changed by one thread at a time.
class Container : public FieldBase
{
public:
    using iterator = std::vector<FieldBase*>::iterator;
    using const_iterator = std::vector<FieldBase*>::const_iterator;

    Container();
    Container(Qv::QvID const& id, Container* parent);
    Container(Qv::QvID const& id, Container* parent, Types::FieldTypeEnum type);
    Container(Container const&) = delete;
    ~Container() override;

    /// Copies the values of the children that both have, by name; adds and removes none.
    Container& operator=(Container const& other);

    void accept(FieldVisitor& visitor) override;
    bool copyValue(FieldBase const& source) override;
    bool initializeFrom(FieldBase const& source) override;
    std::vector<FieldBase*> const& getChildren() const override;
    Types::FieldTypeEnum getFieldType() const override;
    FieldBase* clone(Container* parent) const override;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    bool isEqual(FieldBase const& other) const override;
    void reset() override;
    void refreshObservers() const override;
    FieldBase const& operator[](Qv::QvID const& id) const override;
    FieldBase& operator[](Qv::QvID const& id) override;
    void _clearObservers() override;

    virtual void clear();
    // By position or name: the invalid field when there is no such child.
    virtual FieldBase& operator[](std::size_t index);
    virtual FieldBase const& operator[](std::size_t index) const;
    virtual FieldBase& at(std::size_t index);
    virtual FieldBase const& at(std::size_t index) const;
    virtual std::size_t size() const;
    virtual bool empty() const;
    /// Answers end() when no field of that type can be made, as the two operations that follow.
    virtual iterator insert(iterator position, Qv::QvID const& id, Types::DataTypeEnum const& type);
    virtual iterator insert(iterator position, Qv::QvID const& id, std::type_info const& type);
    virtual iterator insertExtensionField(iterator position, Qv::QvID const& id, Qv::QvID const& interfaceId);
    /// Moves the child of that name to the position of another one.
    virtual iterator moveField(iterator position, Qv::QvID const& id);
    virtual iterator erase(iterator position);
    virtual iterator find(Qv::QvID const& id);
    virtual const_iterator find(Qv::QvID const& id) const;
    /// Has the field's observers called later, on the simulation thread, when the tree belongs to an extension.
    virtual void _notifyLater(FieldBase const& field) const;

    iterator begin() { return m_children.begin(); }

    iterator end() { return m_children.end(); }

    const_iterator begin() const { return m_children.begin(); }

    const_iterator end() const { return m_children.end(); }

    const_iterator findField(Qv::QvID const& id) const;
    iterator _findField(Qv::QvID const& id);
    /// The descendant whose getPath() is that text, or null.
    FieldBase* findFieldFromPath(std::string const& path);
    FieldBase* getFieldByInternalIdentifier(unsigned int identifier) const;
    /// The child of that name, or null. Looked for at the given index first, where it mostly is in trees of the same
    /// kind.
    FieldBase* findLike(Qv::QvID const& id, std::size_t index) const;
    /// The wanted id, or a variant of it that no child has.
    Qv::QvID getUniqueFieldId(Qv::QvID const& wanted) const;

    /// Appends a new field; null when no field of that type can be made.
    FieldBase* addField(Qv::QvID const& id, Types::DataTypeEnum const& type);
    /// Appends an extension pointer that is limited to an interface.
    FieldBase* addExtensionField(Qv::QvID const& id, Qv::QvID const& interfaceId);
    bool removeField(Qv::QvID const& id);
    /// Merges the children into the target: values of those that it has, copies of the others. No value goes from one
    /// proxy to another.
    void copyFieldsTo(Container* target) const;

    /// Whether the observers of the field are called also while its extension is inactive.
    static void _setAlwaysCallObservers(FieldBase& field, bool on);
    /// Gives the field another internal identifier when it has none, or when another child has the same.
    void _validateInternalIdentifier(FieldBase* field);
    bool _addField(FieldBase* field);
    iterator _addField(FieldBase* field, iterator position);
    void _removeField(FieldBase* field);
    void _removeField(iterator position);

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

protected:
    /// Ends the connections of a deletable field and takes it out of the children. Answers false when the field has
    /// left already: a listener that hears of the end of its connections may remove it.
    bool detach(FieldBase* field, std::size_t index);

    /// For arrays: the name of an element is its position, so that it is found without an index.
    void nameChildrenByPosition() { setFlag(kNamesArePositions, true); }

    /// Merges a container into a container; any other field takes the value.
    static void mergeField(FieldBase const& from, FieldBase& to);

    /// Only arrays change this list themselves: any other container with many children has an index of them, which
    /// would go wrong.
    std::vector<FieldBase*> m_children;

private:
    friend class FieldBase;

    /// For a field under construction, which cannot be a child yet.
    void appendNewField(FieldBase* field);
    /// For a field under destruction: what an observer throws ends here.
    void removeDyingField(FieldBase* field) noexcept;
    void adopt(FieldBase* field, iterator position);
    void countOutputs(FieldBase const& field, int change) const;
    FieldBase* findChild(Qv::QvID const& id) const;
    const_iterator searchField(Qv::QvID const& id) const;
    void indexNewChild(FieldBase& child);
    /// Takes the child off the list and does nothing else.
    void dropChild(iterator position);
    void dropChild(FieldBase* child);
    void onChildRenamed(FieldBase& child, Qv::QvID const& formerName);
    /// The child gets the identifier unless another one has it.
    void changeInternalIdentifier(FieldBase& child, std::uint32_t identifier);

    Types::FieldTypeEnum m_fieldType = Types::kUndefined;
    std::uint32_t m_nextInternalIdentifier = 1;
    /// Of containers with many children; null for others and for arrays.
    std::unique_ptr<ChildIndex> m_index;
};

} // namespace QvData
