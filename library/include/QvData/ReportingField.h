#pragma once

#include "QvData/Field.h"
#include "QvData/NotificationScope.h"
#include "QvData/WholeWork.h"

namespace QvData {

/// A field that tells its owner of each change before the connections and observers hear of the new value. Every array
/// and every extension has such fields: an observer would take more memory than the field.
///
/// It tells nothing more after _clearObservers(), which owners call when they are being destroyed.
template <class T, class Owner>
class ReportingField final : public Field<T>
{
public:
    ReportingField(Qv::QvID const& id, Container* parent, Owner& owner, void (Owner::*onChanged)())
        : Field<T>(id, parent)
        , m_owner(&owner)
        , m_onChanged(onChanged)
    {
    }

    using Field<T>::operator=;

    void _notifyChanged(FieldBase const& source) const override
    {
        NotificationScope const scope(this, &source);
        WholeWork work;
        if (m_owner) {
            (m_owner->*m_onChanged)();
        }
        if (scope.goesOn()) {
            Field<T>::_notifyChanged(source);
        }
        work.finish();
    }

    void _clearObservers() override
    {
        m_owner = nullptr;
        Field<T>::_clearObservers();
    }

private:
    Owner* m_owner;
    void (Owner::*m_onChanged)();
};

} // namespace QvData
