#pragma once

#include "Qv/QvRefCount.h"
#include "QvData/FieldBase.h"

#include <memory>

namespace QvSim {

/// Points at a field until that dies. Frames pass over thousands of fields: unlike a reference it knows whether its
/// field lives without looking at any other memory. Belongs to the thread of the field.
class WatchedField : private Qv::QvRefCount::Subscriber
{
public:
    WatchedField() = default;
    WatchedField(WatchedField const&) = delete;
    WatchedField& operator=(WatchedField const&) = delete;

    ~WatchedField() override { watch(nullptr); }

    void watch(QvData::FieldBase const* field)
    {
        if (m_life) {
            m_life->removeQvRefCountSubscriber(this);
            m_life = nullptr;
        }
        m_field = nullptr;
        // One that is on its way down has no token any more.
        if (field && field->_getRefCheck()) {
            m_life = field->_getRefCheck()->_getRefCountData();
            m_field = m_life->addQvRefCountSubscriber(this) ? const_cast<QvData::FieldBase*>(field) : nullptr;
        }
    }

    /// Null once the field has started to die.
    QvData::FieldBase* get() const { return m_field; }

protected:
    void notifyDeleted() override { m_field = nullptr; }

private:
    QvData::FieldBase* m_field = nullptr;
    std::shared_ptr<Qv::QvRefCount::RefCountData> m_life;
};

} // namespace QvSim
