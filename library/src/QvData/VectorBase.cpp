/*
 * Implements what vectors of all element types share: notification, raw access and a record of
 * changed ranges. The record is a list of ranges, sorted and with gaps between them, which
 * _addChange() extends and clearChanges() empties.
 */
#include "QvData/VectorBase.h"

#include "QvData/FieldVisitor.h"

#include <algorithm>

namespace QvData {

VectorBase::VectorBase()
    : FieldBase(Types::kVectorType)
{
}

VectorBase::VectorBase(Qv::QvID const& id, Container* parent)
    : FieldBase(id, Types::kVectorType, parent)
{
}

VectorBase::~VectorBase() = default;

void VectorBase::accept(FieldVisitor& visitor)
{
    visitor.visit(static_cast<FieldBase&>(*this));
}

void VectorBase::refreshObservers() const
{
    _notifyChanged(*this);
}

bool VectorBase::getRawValue(void* value) const
{
    if (!value) {
        // On success the caller's pointer variable receives the address of this vector, not a copy
        // of its elements.
        return false;
    }
    *static_cast<VectorBase const**>(value) = this;
    return true;
}

void VectorBase::_notifyChanged(FieldBase const& source) const
{
    // A notification that comes while they are suspended is dropped, not kept for later.
    if (m_notifySuspendCount == 0) {
        FieldBase::_notifyChanged(source);
    }
}

void VectorBase::enableIncrementalDataTransfer(bool enable)
{
    m_incrementalDataTransfer = enable;
    clearChanges();
}

void VectorBase::clearChanges()
{
    m_changes.clear();
    m_tracking = m_incrementalDataTransfer;
}

void VectorBase::_disableTracking()
{
    m_changes.clear();
    // Ranges are ignored from here until clearChanges() turns tracking on again.
    m_tracking = false;
}

void VectorBase::_addChange(std::size_t start, std::size_t end)
{
    if (!m_incrementalDataTransfer || !m_tracking) {
        return;
    }
    // Most writers go from the first element to the last.
    if (m_changes.empty() || m_changes.back().end < start) {
        m_changes.push_back({start, end});
        return;
    }
    // The changes that the new one overlaps or touches become one with it.
    auto const first = std::partition_point(
        m_changes.begin(), m_changes.end(), [&](Change const& change) { return change.end < start; });
    auto const last =
        std::partition_point(first, m_changes.end(), [&](Change const& change) { return change.start <= end; });
    if (first == last) {
        m_changes.insert(first, {start, end});
        return;
    }
    // With 0-2, 5-7 and 9-10 recorded, adding 2-5 finds the first two, which become 0-7; 9-10
    // stays.
    first->start = std::min(first->start, start);
    first->end = std::max((last - 1)->end, end);
    m_changes.erase(first + 1, last);
}

} // namespace QvData
