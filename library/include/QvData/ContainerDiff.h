#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/Reference.h"

#include <string>

namespace QvData {

/// Records how one field tree differs from another, and replays the difference on a tree of the first shape. A diff is
/// a field tree itself: it is copied and stored like any other.
class ContainerDiff : public Container
{
public:
    /// The path of an added or modified field and a copy of the field.
    class Item : public Container
    {
    public:
        Item(Qv::QvID const& id, Container* parent);
        ~Item() override;

        bool initializeFrom(FieldBase const& source) override;

        void set(FieldBase const& field, std::string const& prefix);
        /// The stored copy, or null.
        FieldBase* getField() const;

        std::string getFieldPath() const { return m_fieldPath.getValue(); }

    private:
        void store(FieldBase const& field);

        Field<std::string> m_fieldPath;
        mutable Reference<FieldBase> m_storedField;
    };

    ContainerDiff(Qv::QvID const& id, Container* parent);
    ~ContainerDiff() override;

    /// Replaces the content by what turns `from` into `to`.
    void diff(Container const& from, Container const& to);
    /// Attempts every entry; false when one could not be applied.
    bool apply(Container& target) const;

    FieldArray<Item> const& getAddedFields() const { return m_addedFields; }

    FieldArray<Field<std::string>> const& getRemovedFields() const { return m_removedFields; }

    FieldArray<Item> const& getModifiedFields() const { return m_modifiedFields; }

    void _diff(Container const& from, Container const& to, std::string const& fromPrefix, std::string const& toPrefix);
    void _addFieldRemoved(FieldBase const& field, std::string const& prefix);
    void _addFieldAdded(FieldBase const& field, std::string const& prefix);
    void _addFieldModified(FieldBase const& field, std::string const& prefix);

private:
    FieldArray<Item> m_addedFields;
    FieldArray<Field<std::string>> m_removedFields;
    FieldArray<Item> m_modifiedFields;
};

extern template class FieldArray<ContainerDiff::Item>;

} // namespace QvData
