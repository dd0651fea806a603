/*
 * Implements the field that holds a file name. The name lives in m_value, while the name filters
 * and the directory flag are metadata in the field's FieldInternal, so a field that uses neither
 * needs no storage for them. Copying from a file name field and raw writes pass through
 * setValue(), which notifies observers when the value differs. The getters test hasInternal()
 * first, so that reading does not allocate metadata.
 */
#include "QvData/FilenameField.h"

#include "QvData/Container.h"
#include "QvData/FieldArray.inl"
#include "QvData/FieldInternal.h"
#include "QvData/FieldVisitor.h"
#include "QvData/TransferValueConverter.h"
#include "QvData/Vector.h"
#include "QvPlatform/Log.h"

#include <memory>

namespace QvData {

namespace {

Qv::QvID const& nameFiltersId()
{
    static auto const& id = *new Qv::QvID("NameFilters");
    return id;
}

Qv::QvID const& directoryId()
{
    static auto const& id = *new Qv::QvID("Directory");
    return id;
}

} // namespace

Field<Qv::QvString<512>>::Field()
    : FieldBase(Types::kFilenameType)
{
}

Field<Qv::QvString<512>>::Field(Qv::QvID const& id, Container* parent)
    : FieldBase(id, Types::kFilenameType, parent)
{
}

Field<Qv::QvString<512>>::Field(Qv::QvID const& id, ValueType const& value, Container* parent)
    : FieldBase(id, Types::kFilenameType, parent)
    , m_value(value)
{
}

Field<Qv::QvString<512>>::~Field()
{
    // Has to happen here, while m_value still exists; the base class destructor runs after it is
    // gone.
    _clearObservers();
}

void Field<Qv::QvString<512>>::setValue(ValueType const& value)
{
    // An equal value ends here, so two fields that copy from each other come to rest.
    if (!(m_value == value)) {
        m_value = value;
        _notifyChanged(*this);
    }
}

void Field<Qv::QvString<512>>::setNameFilters(Qv::QvArray<std::string> const& filters)
{
    Container& metadata = *getInternal()->get();
    // The vector enters the metadata through its parent argument, which is why the lookup below
    // finds it.
    if (metadata.find(nameFiltersId()) == metadata.end()) {
        (new Vector<std::string>(nameFiltersId(), &metadata))->_setDeletable(true);
    }
    // A metadata field of the same name but another class is left as it is, and the filters are
    // not stored.
    if (auto* const vector = dynamic_cast<Vector<std::string>*>(&metadata[nameFiltersId()])) {
        vector->setElements(filters);
    }
}

// Returns a reference into the metadata, or to a shared empty array if there are no filters, so
// the caller must not keep it beyond the life of the field.
Qv::QvArray<std::string> const& Field<Qv::QvString<512>>::getNameFilters() const
{
    if (hasInternal()) {
        FieldBase const& filters = getInternal()->getField(nameFiltersId());
        if (auto const* const vector = dynamic_cast<Vector<std::string> const*>(&filters)) {
            return vector->getElements();
        }
    }
    static auto const& none = *new Qv::QvArray<std::string>;
    return none;
}

void Field<Qv::QvString<512>>::enableDirectory(bool enable)
{
    // The qualification is needed because the setValue() of this class hides the template in the
    // base class.
    getInternal()->addField(directoryId(), Types::kBooleanType)->FieldBase::setValue<bool>(enable);
}

bool Field<Qv::QvString<512>>::isDirectory() const
{
    return hasInternal() && getInternal()->getField(directoryId()).toBoolean();
}

void Field<Qv::QvString<512>>::accept(FieldVisitor& visitor)
{
    visitor.visit(*this);
}

bool Field<Qv::QvString<512>>::copyValue(FieldBase const& source)
{
    if (source.getType() == Types::kFilenameType) {
        setValue(static_cast<Field const&>(source).m_value);
        return true;
    }
    // Other types are converted if possible; the converter tells by its truth value whether it has
    // written the target.
    if (TransferValueConverter(source, *this)) {
        return true;
    }
    // The level is tested first so that the two paths are not built for a message nobody sees.
    if (Qv::LogGetLevel() >= Qv::eLogDebug) {
        Qv::LogDebug(
            "Field::copyValue: unable to copy value from %s to %s.\n", source.getPath().c_str(), getPath().c_str());
    }
    return false;
}

FieldBase* Field<Qv::QvString<512>>::clone(Container* parent) const
{
    return clone(getID(), parent);
}

FieldBase* Field<Qv::QvString<512>>::clone(Qv::QvID const& id, Container* parent) const
{
    // The unique_ptr frees the copy if _cloneFrom() throws.
    auto copy = std::make_unique<Field>(id, m_value, parent);
    copy->_cloneFrom(*this);
    return copy.release();
}

bool Field<Qv::QvString<512>>::isEqual(FieldBase const& other) const
{
    if (other.getType() == Types::kFilenameType) {
        return m_value == static_cast<Field const&>(other).m_value;
    }
    // With a proxy the comparison is turned round, so that the proxy decides what it stands for.
    return other.getType() == Types::kProxyType && other.isEqual(*this);
}

void Field<Qv::QvString<512>>::reset()
{
    // Assigns directly, without telling observers; refreshObservers() is the separate call for
    // that.
    m_value = ValueType();
}

void Field<Qv::QvString<512>>::refreshObservers() const
{
    _notifyChanged(*this);
}

// The pointer has to lead to a ValueType: the type is lost in void*, so just null can be detected.
bool Field<Qv::QvString<512>>::getRawValue(void* value) const
{
    if (!value) {
        return false;
    }
    *static_cast<ValueType*>(value) = m_value;
    return true;
}

bool Field<Qv::QvString<512>>::setRawValue(void const* value)
{
    if (!value) {
        return false;
    }
    // Goes through setValue(), so a raw write notifies like any other.
    setValue(*static_cast<ValueType const*>(value));
    return true;
}

// Generates the array code here from the included .inl, so other sources can link to it.
template class FieldArray<Field<Qv::QvString<512>>>;

} // namespace QvData
